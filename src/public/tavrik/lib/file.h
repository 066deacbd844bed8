#pragma once

#include <tavrik/lib/fileIo.h>

// Whole files and their paths. Texts are new, or null on failure; failures of changes are appended
// as messages.
extern "C" {

TAVRIK_API char* File_FindLastSlash(char const* path);
TAVRIK_API Bool File_IsFullPath(char const* path);
// Each part may be null.
TAVRIK_API void File_SplitName(char const* path, char** volume, char** directory, char** base);
// As SplitName, without the directory's final slash.
TAVRIK_API void File_GetPathName(char const* path, char** directory, char** base);
// `count` extensions follow; the first that the path ends with goes.
TAVRIK_API char* File_ReplaceExtension(char const* path, char const* newExtension, size_t count,
                                       ...);
TAVRIK_API char* File_FullPath(char const* path);
TAVRIK_API char* File_Cwd(char const* drive);
// `searchPath` is separated by ";"; `result` may be null.
TAVRIK_API Bool File_FindFileInSearchPath(char const* file, char const* searchPath,
                                          char const* currentDirectory, char** result);

// File_Exists tells what the real user sees, whoever the thread acts as.
TAVRIK_API Bool File_Exists(char const* path);
TAVRIK_API Bool File_IsFile(char const* path);
TAVRIK_API Bool File_IsDirectory(char const* path);
TAVRIK_API Bool File_IsSymLink(char const* path);
TAVRIK_API Bool File_IsRemote(char const* path);
TAVRIK_API Bool File_OnQUFS(char const* path);
TAVRIK_API Bool File_IsWritableDir(char const* path);
TAVRIK_API Bool File_IsSameFile(char const* path1, char const* path2);
TAVRIK_API char* File_GetUniqueFileSystemID(char const* path);

// -1 when unknown.
TAVRIK_API int64_t File_GetSize(char const* path);
TAVRIK_API int64_t File_GetSizeAlternate(char const* path);
TAVRIK_API int64_t File_GetSizeByPath(char const* path);
TAVRIK_API int64_t File_GetModTime(char const* path);
TAVRIK_API char* File_GetModTimeString(char const* path);
// Of the file system, in bytes; -1 when unknown.
TAVRIK_API int64_t File_GetCapacity(char const* path);
TAVRIK_API int64_t File_GetFreeSpace(char const* path);
TAVRIK_API Bool File_SupportsFileSize(char const* path, uint64_t size);
TAVRIK_API Bool File_SupportsLargeFiles(char const* path);

TAVRIK_API Bool File_CreateDirectory(char const* path);
TAVRIK_API Bool File_DeleteEmptyDirectory(char const* path);
// Follows no links.
TAVRIK_API Bool File_DeleteDirectoryTree(char const* path);
// The number of entries, with a new array of new texts; -1 on failure.
TAVRIK_API int File_ListDirectory(char const* path, char*** names);

// 0, or -1. The file behind a symbolic link goes with the link.
TAVRIK_API int File_Unlink(char const* path);
TAVRIK_API int File_UnlinkIfExists(char const* path);
TAVRIK_API int File_UnlinkDelayed(char const* path);
// Copies where it can't rename. Across file systems, and on a full one, a file at `newPath` stays
// until the copy is whole. The copy gets its owner, group and permissions, at a new name those of
// `oldPath`, as far as the caller may give them, and no set-id bits.
TAVRIK_API Bool File_Rename(char const* oldPath, char const* newPath);
// Puts `newPath`, with the old file's permissions, in the place of `oldPath`. It keeps its own
// owner and group; where they differ from the old ones, it gets no set-id bits.
TAVRIK_API Bool File_Replace(char const* oldPath, char const* newPath);

// The open descriptor and its path, or -1.
TAVRIK_API int File_MakeTempEx(char const* directory, char const* base, char** path);
TAVRIK_API int File_MakeTemp(char const* tag, char** path);
TAVRIK_API char* File_GetTmpDir(Bool usePreferences);

// What to do when a file exists already.
enum FileAnswer { FileAsk = -1, FileRetry = 0, FileOverwrite = 1, FileCancel = 2 };

TAVRIK_API FileIOResult File_CreatePrompt(FileIODescriptor* file, char const* path, int flags,
                                          int answer);
TAVRIK_API Bool File_CopyFromFdToFd(FileIODescriptor* source, FileIODescriptor* destination);
TAVRIK_API Bool File_CopyFromFdToName(FileIODescriptor* source, char const* destination,
                                      int answer);
TAVRIK_API Bool File_CopyFromNameToName(char const* source, char const* destination, int answer);

// Counters that a host program may attach to the file module, and their log lines.
struct StatsInstance {
   char const* name;
   uint32_t* counters;
   StatsInstance* next;
};
struct StatsBlock {
   uint32_t count;
   uint32_t* counters;
   StatsInstance* instances;
};
extern TAVRIK_API StatsBlock _stats_file_Blk;
TAVRIK_API void file_StatsLog(uint32_t epoch);
}
