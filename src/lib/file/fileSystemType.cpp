#include "lib/file/fileSystemType.h"

#include <sys/vfs.h>

namespace Tavrik::Lib {

struct FileSystemType::Traits {
   uint32_t number;
   bool hardLinks = false;
   bool remote = false;
   bool everySize = false;
};

FileSystemType::Traits const FileSystemType::kTraits[] = {
   {.number = 0x6969, .hardLinks = true, .remote = true},  // NFS
   {.number = 0x517B, .remote = true},                     // SMB
   {.number = 0xFF534D42, .remote = true},                 // the same on today's kernels
   {.number = 0xFE534D42, .remote = true},                 // and its second version
   {.number = 0x2FABF15E, .everySize = true},              // the clustered file system
   {.number = 0x4D44},                                     // MS-DOS
   {.number = 0x00011954, .hardLinks = true},              // UFS
   {.number = 0x01021994, .hardLinks = true},              // tmpfs
   {.number = 0x012FF7B4, .hardLinks = true},              // XENIX
   {.number = 0x012FF7B5, .hardLinks = true},              // SysV4
   {.number = 0x012FF7B6, .hardLinks = true},              // SysV2
   {.number = 0x012FF7B7, .hardLinks = true},              // Coherent
   {.number = 0x52654973, .hardLinks = true},              // ReiserFS
   {.number = 0x58465342, .hardLinks = true},              // XFS
   {.number = 0x3153464A, .hardLinks = true},              // JFS
   {.number = 0x137D, .hardLinks = true},                  // the first ext
   {.number = 0xEF51, .hardLinks = true},                  // old ext2
   {.number = 0xEF53, .hardLinks = true},                  // ext2 and its successors
   {.number = 0xADFF, .hardLinks = true},                  // AFFS
};

FileSystemType::FileSystemType(char const* path) {
   struct statfs system;
   _readable = statfs(path, &system) == 0;
   if (!_readable) return;
   _number = static_cast<uint32_t>(system.f_type);
   for (Traits const& traits : kTraits) {
      if (traits.number == _number) _traits = &traits;
   }
}

bool FileSystemType::IsRemote() const {
   return _traits && _traits->remote;
}

bool FileSystemType::SupportsHardLinks() const {
   return _traits && _traits->hardLinks;
}

bool FileSystemType::SupportsEverySize() const {
   return _traits && _traits->everySize;
}

}
