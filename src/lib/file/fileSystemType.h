#pragma once

#include <cstdint>

namespace Tavrik::Lib {

// What kind of file system holds a path, by the number that the kernel gives it.
class FileSystemType {
public:
   // Sets errno when the file system cannot be asked.
   explicit FileSystemType(char const* path);

   bool IsReadable() const { return _readable; }
   uint32_t Number() const { return _number; }

   // Whether we know what this type can do; the answers below are "no" when we don't.
   bool IsFamiliar() const { return _traits; }
   bool IsRemote() const;
   bool SupportsHardLinks() const;
   bool SupportsEverySize() const;

private:
   struct Traits;
   static Traits const kTraits[];

   bool _readable;
   uint32_t _number = 0;
   Traits const* _traits = nullptr;
};

}
