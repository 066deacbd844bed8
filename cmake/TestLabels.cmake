# ctest reads this after each test program's list of cases. The name of a test suite may start with
# words that say when its cases run; each becomes their label:
#
#   Soak       takes long or depends on timing: left out unless asked for
#   WordSize   depends on the word size: CI runs it in the 32-bit build too
#   Native     can't run under user-mode emulation: left out of the 32-bit build

foreach(case IN LISTS TAVRIK_CASES)
   string(REGEX MATCH "/(Soak|WordSize|Native)+" words "${case}")
   set(labels "")
   foreach(word Soak WordSize Native)
      if(words MATCHES ${word})
         string(TOLOWER ${word} label)
         list(APPEND labels ${label})
      endif()
   endforeach()
   if(labels)
      set_tests_properties("${case}" PROPERTIES LABELS "${labels}")
   endif()
   if(labels MATCHES soak)
      set_tests_properties("${case}" PROPERTIES TIMEOUT 1800)
   endif()
endforeach()
