# One folder below src/ is one object library of libtavrik.so.
#
#   tavrik_folder(http USES core lib/file)
#
# compiles every *.cpp in the folder and its sub-folders. Private headers are included with their
# folder's name, "http/connection.h", and only those of the folders named after USES can be found:
# the build itself keeps the layers apart. src/public is open to all. `core` stands for the folders
# that need one another. The *_test.cpp files become one test program, `http_test`, which may
# also use the test helpers of `app`.

set(TAVRIK_CORE main system posix lib/string lib/misc)
set(TAVRIK_PRIVATE_HEADERS ${PROJECT_BINARY_DIR}/private)
set_property(GLOBAL PROPERTY TAVRIK_FOLDERS "")
configure_file(cmake/TestLabels.cmake.in TestLabels.cmake @ONLY)

# Makes `folder`'s headers, and no others, reachable through one include directory.
function(tavrik_private_include folder result)
   string(REPLACE / _ name ${folder})
   set(root ${TAVRIK_PRIVATE_HEADERS}/${name})
   get_filename_component(parent ${root}/${folder} DIRECTORY)
   file(MAKE_DIRECTORY ${parent})
   file(CREATE_LINK ${PROJECT_SOURCE_DIR}/src/${folder} ${root}/${folder} SYMBOLIC)
   set(${result} ${root} PARENT_SCOPE)
endfunction()

function(tavrik_folder folder)
   cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "USES")
   string(REPLACE / _ name ${folder})

   set(used ${folder} ${arg_USES})
   if("core" IN_LIST used OR folder IN_LIST TAVRIK_CORE)
      list(REMOVE_ITEM used core)
      list(APPEND used ${TAVRIK_CORE})
   endif()
   list(REMOVE_DUPLICATES used)
   set(includes ${PROJECT_SOURCE_DIR}/src/public)
   set(prefixes "")
   foreach(other IN LISTS used)
      tavrik_private_include(${other} include)
      list(APPEND includes ${include})
      string(REPLACE / _ directory ${other})
      list(APPEND prefixes -fmacro-prefix-map=private/${directory}/=)
   endforeach()

   set(sources ${PROJECT_SOURCE_DIR}/src/${folder})
   file(GLOB_RECURSE code CONFIGURE_DEPENDS ${sources}/*.cpp)
   set(tests ${code})
   list(FILTER tests INCLUDE REGEX "_test\\.cpp$")
   list(FILTER code EXCLUDE REGEX "_test\\.cpp$")

   if(code)
      add_library(tavrik_${name} OBJECT ${code})
      target_include_directories(tavrik_${name} PRIVATE ${includes})
      target_compile_options(tavrik_${name} PRIVATE ${prefixes})
      target_link_libraries(tavrik_${name} PRIVATE tavrik_options)
      set_property(GLOBAL APPEND PROPERTY TAVRIK_FOLDERS tavrik_${name})
   endif()

   if(tests AND TAVRIK_TESTS)
      add_executable(${name}_test ${tests})
      tavrik_private_include(app helpers)
      target_include_directories(${name}_test PRIVATE ${includes} ${helpers})
      target_compile_options(${name}_test PRIVATE ${prefixes})
      target_link_libraries(${name}_test PRIVATE tavrik tavrik_options GTest::gmock GTest::gtest_main)
      gtest_discover_tests(${name}_test DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 60
                           TEST_PREFIX ${folder}/ TEST_LIST TAVRIK_CASES NO_PRETTY_VALUES
                           PROPERTIES TIMEOUT 300)
      set_property(DIRECTORY APPEND PROPERTY
                   TEST_INCLUDE_FILES ${PROJECT_BINARY_DIR}/TestLabels.cmake)
   endif()
endfunction()
