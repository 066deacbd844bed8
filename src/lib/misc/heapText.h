#pragma once

#include <cstdlib>
#include <cstring>
#include <memory>
#include <string_view>

#include "lib/misc/fatal.h"

// Texts that cross the exported edge, where the caller releases them with free().
namespace Tavrik::Lib {

struct Free {
   void operator()(void* memory) const { std::free(memory); }
};

// Owns what an exported function returned as new.
using HeapText = std::unique_ptr<char, Free>;

// A new NUL-terminated copy; ends the process when memory runs out.
inline char* NewText(std::string_view text, Here here = Here::current()) {
   auto copy = static_cast<char*>(std::malloc(text.size() + 1));
   if (!copy) PanicUnrecoverableAllocation(here);
   std::memcpy(copy, text.data(), text.size());
   copy[text.size()] = '\0';
   return copy;
}

}
