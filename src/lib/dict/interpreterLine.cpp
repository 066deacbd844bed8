#include <sys/stat.h>

#include <tavrik/lib/err.h>
#include <tavrik/lib/log.h>
#include <tavrik/lib/msg.h>

#include "lib/dict/dictionary.h"

using namespace Tavrik::Lib;

namespace {

char constexpr kProduct[] = "Zarvel Pellmark";
size_t constexpr kMaxArgumentsLength = 99;

bool HasInterpreterLine(Dictionary const* dict) {
   return !dict->lines.empty() && dict->lines.front().text.View().starts_with("#!");
}

bool IsProgram(std::string const& path) {
   struct stat status;
   return stat(path.c_str(), &status) == 0 && S_ISREG(status.st_mode) && (status.st_mode & 0111);
}

}

Bool Dictionary_SetExecPath(Dictionary* dict, char const* interpreter) {
   if (HasInterpreterLine(dict)) return false;
   dict->lines.push_front({Secret("#!" + (interpreter + dict->execArguments))});
   return true;
}

Bool Dictionary_PatchPathName(Dictionary* dict, char const* fileName) {
   if (!HasInterpreterLine(dict)) return false;
   Secret& line = dict->lines.front().text;
   char const* path = reinterpret_cast<char const*>(line.data()) + std::strlen("#!");
   path += std::strspn(path, " \t");
   if (*path != '/') return false;
   char const* arguments = path + std::strcspn(path, " \t\n");

   dict->execArguments.assign(arguments, std::strcspn(arguments, "\n"));
   if (dict->execArguments.size() > kMaxArgumentsLength) {
      dict->execArguments.clear();
      Msg_Post(0,
               "@&!*@*@(msg.dictionary.usermustpatch)File \"%s\" contains an invalid path to the "
               "%s executable. You must manually edit the file and correct the path.\n",
               fileName, kProduct);
      return true;
   }
   if (IsProgram({path, arguments})) return false;

   int constexpr kYes = 0, kNo = 1;
   int const answer =
      Msg_Question(Msg_YesNoButtons, kNo,
                   "@&!*@*@(msg.dictionary.patchexecline)File \"%s\" contains an invalid path to "
                   "the %s executable. Do you want to correct the path?\n",
                   fileName, kProduct);
   if (answer != kYes) return false;
   line.Clear();
   dict->modified = true;
   return true;
}

Bool Dictionary_MakeExecutable(char const* path) {
   struct stat status;
   if (stat(path, &status) != 0) {
      Log("Cannot stat configuration file %s: %s\n", path, Err_ErrString());
      return false;
   }
   mode_t const executeBits = (status.st_mode & 0444) >> 2;
   if (chmod(path, (status.st_mode & ALLPERMS) | executeBits) != 0) {
      Log("Cannot change mode of file %s: %s\n", path, Err_ErrString());
      return false;
   }
   return true;
}
