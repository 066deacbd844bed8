#include "lib/dict/savedFile.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <string>

#include <tavrik/finally.h>

#include "posix/descriptor.h"
#include "posix/file/permissions.h"

using Tavrik::System::Descriptor;
using Tavrik::System::Permissions;
using Tavrik::System::WriteAll;

namespace Tavrik::Lib {

namespace {

using Result = std::optional<SaveFailure>;

Result Failed(SaveStep step, int error = errno) {
   return SaveFailure{step, error};
}

Result Write(Descriptor const& file, std::string_view content) {
   int const error = WriteAll(file.Get(), content.data(), int(content.size()));
   return error ? Failed(SaveStep::Write, error) : Result();
}

// Devices have nothing to sync.
Result Sync(Descriptor const& file) {
   if (fsync(file.Get()) != 0 && errno != EINVAL && errno != EROFS) return Failed(SaveStep::Close);
   return {};
}

Result WriteAndSync(Descriptor const& file, std::string_view content) {
   Result const failure = Write(file, content);
   return failure ? failure : Sync(file);
}

// The file behind the links of a path, whether it exists or not.
std::string Resolve(std::filesystem::path path) {
   int constexpr kMaxLinks = 40;
   std::error_code error;
   for (int n = 0; n < kMaxLinks && std::filesystem::is_symlink(path, error); ++n) {
      path = path.parent_path() / std::filesystem::read_symlink(path, error);
   }
   return path;
}

// Whether no other file will ever take this one's place. A shortage passes, and is reported.
bool IsIrreplaceable(SaveFailure const& failure) {
   static constexpr int kForGood[] = {EACCES, EPERM, EROFS, EBUSY, EXDEV, ENAMETOOLONG, EOPNOTSUPP};
   return failure.step == SaveStep::Open && std::ranges::count(kForGood, failure.error) > 0;
}

// `old` is null when there is no file yet. Until the new file is ready and when it can't take its
// place, the failure is one of opening.
Result Replace(std::string const& target, Permissions* old, std::string_view content) {
   std::string name;
   Descriptor file;
   for (int n = 0; !file.IsOpen(); ++n) {
      name = target + ".new" + std::to_string(n);
      file.Reset(open(name.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, old ? 0600 : 0666));
      if (!file.IsOpen() && errno != EEXIST) return Failed(SaveStep::Open);
   }
   Finally removeNew([&] { unlink(name.c_str()); });

   if (old && !old->HandOver(file.Get())) return Failed(SaveStep::Open);
   if (Result failure = WriteAndSync(file, content)) return failure;
   if (rename(name.c_str(), target.c_str()) != 0) return Failed(SaveStep::Open);
   removeNew.Dismiss();
   return {};
}

Result Overwrite(Descriptor const& file, struct stat const& old, std::string_view content) {
   if (!S_ISREG(old.st_mode)) return WriteAndSync(file, content);
   // A full disk must show before the old content goes. Where no room can be reserved,
   // posix_fallocate() would try to read the file, which isn't open for that.
   if (TEMP_FAILURE_RETRY(fallocate(file.Get(), 0, 0, off_t(content.size()))) != 0 &&
       errno != EOPNOTSUPP && errno != ENOSYS) {
      int const error = errno;
      ftruncate(file.Get(), old.st_size);
      return Failed(SaveStep::Write, error);
   }
   if (Result failure = Write(file, content)) return failure;
   if (ftruncate(file.Get(), off_t(content.size())) != 0) return Failed(SaveStep::Write);
   return Sync(file);
}

}

Result SaveFile(char const* path, std::string_view content) {
   Descriptor const file(open(path, O_WRONLY | O_CLOEXEC | O_NOCTTY));
   if (!file.IsOpen() && errno == ENOENT) return Replace(Resolve(path), nullptr, content);

   struct stat old;
   if (!file.IsOpen() || fstat(file.Get(), &old) != 0) return Failed(SaveStep::Open);
   if (S_ISREG(old.st_mode)) {
      Permissions permissions;
      if (!permissions.Read(path)) return Failed(SaveStep::Open);
      Result const failure = Replace(Resolve(path), &permissions, content);
      if (!failure || !IsIrreplaceable(*failure)) return failure;
   }
   return Overwrite(file, old, content);
}

}
