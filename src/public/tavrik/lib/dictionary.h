#pragma once

#include <cstdio>

#include <tavrik/lib/dynBuf.h>

// Named, typed values, read from and written back to a text file whose other lines stay as they
// are. Names are compared without regard to case. A dictionary is used by one thread at a time.
struct Dictionary;

struct KeyLocatorState;
struct KeySafe;
struct KeySafeUserRing;

extern "C" {

enum DictType {
   DictAny = 0,  // the text of the file, not yet read as a type
   DictString = 1,
   DictBool = 2,
   DictLong = 3,  // int32_t
   // With a point in every locale. A comma, as earlier versions wrote it in some, is read as one
   // only in those.
   DictDouble = 4,
   DictTristate = 5,  // int32_t: -1 default, 0 false, 1 true
   // Marks for Dictionary_Set: written ahead of the lines, left in clear text by encryption.
   DictHeaderMark = 0x1000,
   DictClearTextMark = 0x2000,
};

// A dictionary saves the values of level 0; the others are only read.
enum DictLevel { DictExplicit = 0, DictDefault = 1 };

TAVRIK_API Dictionary* Dictionary_Create();
TAVRIK_API void Dictionary_Free(Dictionary* dict);
TAVRIK_API void Dictionary_Clear(Dictionary* dict);
TAVRIK_API void Dictionary_ClearPreserveKeys(Dictionary* dict);

// Failures append messages and return false. The path "-" is standard input.
TAVRIK_API Bool Dictionary_Load(Dictionary* dict, char const* path, int level);
TAVRIK_API Bool Dictionary_Append(Dictionary* dict, char const* path, int level);
TAVRIK_API Bool Dictionary_LoadFromBuffer(Dictionary* dict, char const* text, int level,
                                          Bool append);
// The file is replaced whole or not at all; only one that can't be replaced, such as a device, is
// overwritten. Values whose names no file can hold are left out with a warning.
TAVRIK_API Bool Dictionary_Write(Dictionary* dict, char const* path);
TAVRIK_API Bool Dictionary_NeedSave(Dictionary const* dict);

// A pointer to the stored value (for texts, to the char*), valid until the entry changes. A missing
// name gets the default, which is passed as Dictionary_Set takes its value.
TAVRIK_API void* Dictionary_Get(Dictionary* dict, void const* defaultValue, int type,
                                char const* name);
// `value` points to the value; for texts it is the text.
TAVRIK_API void Dictionary_Set(Dictionary* dict, void const* value, int typeAndMarks,
                               char const* name);
TAVRIK_API void Dictionary_SetAll(Dictionary* dict, char const* prefix, int type,
                                  void const* value);
TAVRIK_API void Dictionary_Unset(Dictionary* dict, char const* name);
TAVRIK_API void Dictionary_Update(Dictionary* dict, Dictionary* source);
// "name=value"
TAVRIK_API void* Dictionary_SetFromString(Dictionary* dict, char const* assignment);
TAVRIK_API void* Dictionary_RestoreFromString(Dictionary* dict, char const* assignment);

TAVRIK_API Bool Dictionary_IsDefined(Dictionary const* dict, char const* name);
TAVRIK_API Bool Dictionary_NotSet(Dictionary const* dict, char const* name);
TAVRIK_API void Dictionary_MarkModified(Dictionary* dict, char const* name);
// Null when the name is missing. A number's text is valid until the thread's next such call.
TAVRIK_API char const* Dictionary_GetAsString(Dictionary const* dict, char const* name);
// The number of calls made.
TAVRIK_API int Dictionary_Iterate(Dictionary const* dict,
                                  void (*callback)(char const* name, char const* value, int index,
                                                   void* clientData),
                                  void* clientData, Bool includeDefaults);
TAVRIK_API void Dictionary_LogNotDefault(Dictionary const* dict);
TAVRIK_API Bool Dictionary_StringToBool(char const* text, Bool* error);

// One new buffer of names and values; left alone when there is nothing to pack.
TAVRIK_API void Dictionary_Marshall(Dictionary const* dict, char** buffer, size_t* size);
TAVRIK_API void Dictionary_MarshallModified(Dictionary const* dict, char** buffer, size_t* size);

// `headerLines` ends with null.
TAVRIK_API void Dictionary_SetFileHeader(char const* const* headerLines, Dictionary* dict);
TAVRIK_API char* Dictionary_DeriveFileName(Dictionary* dict, char const* baseFile,
                                           char const* prefix, char const* suffix);

// The interpreter line ("#!") of an executable dictionary. False when there is one already.
TAVRIK_API Bool Dictionary_SetExecPath(Dictionary* dict, char const* interpreter);
// Where the interpreter is no program and the user agrees, empties that line and keeps its
// arguments for Dictionary_SetExecPath. True then, and when the user was told to edit the file.
TAVRIK_API Bool Dictionary_PatchPathName(Dictionary* dict, char const* fileName);
// For all who may read the file.
TAVRIK_API Bool Dictionary_MakeExecutable(char const* path);

// An encrypted dictionary is loaded, then unlocked, and from then on written encrypted. Its file
// shows the leading comments and a copy of the marked entries. See <tavrik/lib/keySafe.h>.
TAVRIK_API Bool Dictionary_IsEncrypted(Dictionary const* dict);
TAVRIK_API KeySafe* Dictionary_GetKeySafe(Dictionary const* dict);
// A new key for the ring's users; with null the dictionary becomes a plain one. A dictionary that
// is still locked loses its content. A failure or an empty ring changes nothing.
TAVRIK_API Bool Dictionary_Rekey(Dictionary* dict, KeySafeUserRing const* userRing);
// Replaces all that the dictionary holds by the decrypted content. Only entries that the program
// has marked since loading stay, and win; the others come back unmarked. A failure changes nothing.
// A plain dictionary gives true as it is: who expects encryption asks Dictionary_IsEncrypted.
TAVRIK_API Bool Dictionary_Unlock(Dictionary* dict, KeyLocatorState* locatorState,
                                  KeySafeUserRing const* userRing, int level);
TAVRIK_API Bool Dictionary_LoadAndUnlock(Dictionary* dict, char const* path,
                                         KeyLocatorState* locatorState,
                                         KeySafeUserRing const* userRing, int level);

// Typed access; the name is a printf format.
TAVRIK_API char const* Dict_GetAny(Dictionary* dict, char const* defaultValue,
                                   char const* nameFormat, ...) TAVRIK_PRINTF(3, 4);
// A new copy, or null.
TAVRIK_API char* Dict_GetString(Dictionary* dict, char const* defaultValue, char const* nameFormat,
                                ...) TAVRIK_PRINTF(3, 4);
TAVRIK_API Bool Dict_GetBool(Dictionary* dict, Bool defaultValue, char const* nameFormat, ...)
   TAVRIK_PRINTF(3, 4);
TAVRIK_API int32_t Dict_GetLong(Dictionary* dict, int32_t defaultValue, char const* nameFormat, ...)
   TAVRIK_PRINTF(3, 4);
TAVRIK_API double Dict_GetDouble(Dictionary* dict, double defaultValue, char const* nameFormat, ...)
   TAVRIK_PRINTF(3, 4);
TAVRIK_API void Dict_SetAny(Dictionary* dict, char const* value, char const* nameFormat, ...)
   TAVRIK_PRINTF(3, 4);
TAVRIK_API void Dict_SetString(Dictionary* dict, char const* value, char const* nameFormat, ...)
   TAVRIK_PRINTF(3, 4);
TAVRIK_API void Dict_SetBool(Dictionary* dict, Bool value, char const* nameFormat, ...)
   TAVRIK_PRINTF(3, 4);
TAVRIK_API void Dict_SetLong(Dictionary* dict, int32_t value, char const* nameFormat, ...)
   TAVRIK_PRINTF(3, 4);
TAVRIK_API void Dict_SetDouble(Dictionary* dict, double value, char const* nameFormat, ...)
   TAVRIK_PRINTF(3, 4);

// Single lines of a dictionary file: new texts for the line, the name and the value. Name and value
// are null unless the line is a definition.
TAVRIK_API char const* DictLL_UnmarshalLine(char const* buffer, size_t length, char** line,
                                            char** name, char** value);
// 2 a line, 1 the end, 0 an error in errno.
TAVRIK_API int DictLL_ReadLine(FILE* stream, char** line, char** name, char** value);
// With a null name the value is a verbatim line.
TAVRIK_API Bool DictLL_MarshalLine(DynBuf* output, char const* name, char const* value);
TAVRIK_API Bool DictLL_WriteLine(FILE* stream, char const* name, char const* value);
}
