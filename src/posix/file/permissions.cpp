#include "posix/file/permissions.h"

#include <grp.h>
#include <linux/capability.h>
#include <linux/limits.h>
#include <linux/posix_acl.h>
#include <linux/posix_acl_xattr.h>
#include <sys/syscall.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

#include "posix/descriptor.h"

namespace Tavrik::System {

static char constexpr kList[] = "system.posix_acl_access";
// A user namespace shows all groups that it doesn't know as this one.
static gid_t constexpr kNogroup = 65534;

static bool HasNoList() {
   return errno == ENODATA || errno == EOPNOTSUPP;
}

// Also true where the system doesn't tell. A server asks for no capability, only for root.
static bool MayGiveAway(int descriptor) {
   __user_cap_header_struct header = {_LINUX_CAPABILITY_VERSION_3, 0};
   __user_cap_data_struct rights[_LINUX_CAPABILITY_U32S_3];
   return syscall(SYS_capget, &header, rights) != 0 || (rights[0].effective & 1u << CAP_CHOWN) ||
          (geteuid() == 0 && IsServed(descriptor));
}

// These two ask for nothing that is so already, or that the caller has no right to: a service whose
// system calls are limited may be ended for it.
static bool ChangeOwner(int descriptor, uid_t owner) {
   struct stat status;
   if (fstat(descriptor, &status) != 0) return false;
   return status.st_uid == owner || (MayGiveAway(descriptor) && fchown(descriptor, owner, -1) == 0);
}

static bool ChangeGroup(int descriptor, gid_t group, bool hasOwnRights) {
   struct stat status;
   if (fstat(descriptor, &status) != 0) return false;
   bool const isClear = group != kNogroup || group == getegid();
   if (status.st_gid == group && isClear) return true;
   // Others know more of groups than we do: the system, and a server. We ask them only for a group
   // that would lose something.
   bool const mayBeMember = group == getegid() || group_member(group) ||
                            (hasOwnRights && (!isClear || IsServed(descriptor)));
   return (mayBeMember || MayGiveAway(descriptor)) && fchown(descriptor, -1, group) == 0;
}

bool Permissions::Read(char const* path) {
   struct stat status;
   _list.resize(XATTR_SIZE_MAX);
   return stat(path, &status) == 0 &&
          Take(status, getxattr(path, kList, _list.data(), _list.size()));
}

bool Permissions::Read(int descriptor) {
   struct stat status;
   _list.resize(XATTR_SIZE_MAX);
   return fstat(descriptor, &status) == 0 &&
          Take(status, fgetxattr(descriptor, kList, _list.data(), _list.size()));
}

bool Permissions::ReadFile(char const* path) {
   if (!Read(path)) return false;
   if (_isFile) return true;
   errno = ENOENT;
   return false;
}

bool Permissions::Take(struct stat const& status, ssize_t listSize) {
   _owner = status.st_uid;
   _group = status.st_gid;
   _mode = status.st_mode & 07777;
   _isFile = S_ISREG(status.st_mode);
   _list.resize(listSize < 0 ? 0 : listSize);
   return listSize >= 0 || HasNoList();
}

void Permissions::DropSetIds() {
   _mode &= ~(S_ISUID | S_ISGID);
}

void Permissions::ForOtherGroup() {
   mode_t const others = _mode & S_IRWXO;
   _mode &= ~S_ISGID;
   if (_list.empty()) _mode &= ~S_IRWXG | others << 3;

   posix_acl_xattr_entry entry;
   for (size_t at = sizeof(posix_acl_xattr_header); at + sizeof entry <= _list.size();
        at += sizeof entry) {
      std::memcpy(&entry, &_list[at], sizeof entry);
      if (entry.e_tag == ACL_GROUP_OBJ) entry.e_perm &= others;
      std::memcpy(&_list[at], &entry, sizeof entry);
   }
}

void Permissions::GiveOwner(int descriptor) {
   if (!ChangeOwner(descriptor, _owner)) _mode &= ~S_ISUID;
   bool const groupHasOwnRights = !_list.empty() || (_mode >> 3 & ~_mode & S_IRWXO);
   if (!ChangeGroup(descriptor, _group, groupHasOwnRights)) ForOtherGroup();
}

// The mode comes last. A change of owner may clear some of its bits; and a new file may have
// inherited a list from its folder, which the mode would open.
bool Permissions::GiveRights(int descriptor) {
   bool const listed = _list.empty()
                          ? fremovexattr(descriptor, kList) == 0 || HasNoList()
                          : fsetxattr(descriptor, kList, _list.data(), _list.size(), 0) == 0;
   return listed && fchmod(descriptor, _mode) == 0;
}

bool Permissions::HandOver(int descriptor) {
   GiveOwner(descriptor);
   if (GiveRights(descriptor)) return true;
   // Some may give files away, but not change what is others'.
   if (errno != EPERM || !ChangeOwner(descriptor, geteuid())) return false;
   DropSetIds();
   return GiveRights(descriptor) && ChangeOwner(descriptor, _owner);
}

bool Permissions::GiveTo(char const* path) {
   struct stat status;
   if (stat(path, &status) != 0) return false;
   if (status.st_uid != _owner || status.st_gid != _group) DropSetIds();
   bool const listed = _list.empty() ? removexattr(path, kList) == 0 || HasNoList()
                                     : setxattr(path, kList, _list.data(), _list.size(), 0) == 0;
   return listed && chmod(path, _mode) == 0;
}

void CopyPermissions(std::string const& path, int original, int copy) {
   struct stat open, named;
   bool const isFileItself = fstat(original, &open) == 0 && lstat(path.c_str(), &named) == 0 &&
                             open.st_dev == named.st_dev && open.st_ino == named.st_ino;
   Permissions permissions;
   if (!isFileItself || !permissions.Read(original)) return;
   permissions.DropSetIds();
   permissions.HandOver(copy);
}

}
