#pragma once

#include <tavrik/lib/basicTypes.h>

// Messages to the user. A message id string is "@&!*@*@(", an id of at most 127 bytes, ")" and the
// English text, a printf format. The loaded catalogue may replace the text by one that takes the
// same arguments. Pending messages belong to the thread that appended them; all else here is shared
// by the process and safe on any thread.
extern "C" {

enum MsgType { MsgInfo = 1, MsgWarning = 2, MsgError = 3, MsgConfigEditor = 4, MsgHomePage = 8 };
// The title of each type, a message id string; null where there is no such type.
extern TAVRIK_API char const* const Msg_Severities[9];

enum MsgHintResult { MsgHintOK = 0, MsgHintCancel = 1, MsgHintNotShown = 2 };

// How messages reach the user. Null entries: the last three only.
struct MsgCallbackList {
   void (*post)(int type, char const* id, char const* text);
   // `buttons` ends with null; the result is the index of the chosen one.
   int (*question)(char const* const* buttons, int defaultAnswer, char const* id, char const* text);
   // `id` is null when there is no new text.
   int (*progress)(char const* id, char const* text, int percent, Bool cancelButton);
   int (*hint)(int hintType, char const* id, char const* text);
   void* (*lazyProgressStart)(char const* id, char const* text);
   void (*lazyProgress)(void* handle, int percent);
   void (*lazyProgressEnd)(void* handle);
};

TAVRIK_API void Msg_GetCallback(MsgCallbackList* callbacks);
TAVRIK_API void Msg_SetCallback(MsgCallbackList const* callbacks);
// Whether the built-in post callback waits for the Enter key at a terminal. In an application it
// never does.
TAVRIK_API void MsgSetPostStderrBlock(Bool block);

// Button sets for Msg_Question: message id strings, ended by null.
extern TAVRIK_API char const* const Msg_YesNoButtons[];
extern TAVRIK_API char const* const Msg_OKButtons[];
extern TAVRIK_API char const* const Msg_RetryCancelButtons[];
extern TAVRIK_API char const* const Msg_OKCancelButtons[];
extern TAVRIK_API char const* const Msg_RetryAbortButtons[];

// New texts, in the current code set unless the name says otherwise.
TAVRIK_API char* Msg_GetString(char const* idString);
TAVRIK_API char* Msg_GetUtf8String(char const* idString);
// Also takes plain text and null.
TAVRIK_API char* Msg_GetStringSafe(char const* text);
TAVRIK_API char* Msg_Format(char const* idString, ...) TAVRIK_PRINTF(1, 2);
TAVRIK_API char* Msg_VFormat(char const* idString, va_list arguments) TAVRIK_PRINTF(1, 0);
TAVRIK_API char* Msg_FormatFloat(double value, unsigned precision);
// 0 when the answer is the button's English text, whatever its case.
TAVRIK_API int Msg_CompareAnswer(char const* const* buttons, int index, char const* answer);

// A function that fails appends its reason; a caller higher up shows, fetches or drops it. Where
// nobody does, the oldest messages go after some 64 KiB.
TAVRIK_API void Msg_Append(char const* idString, ...) TAVRIK_PRINTF(1, 2);
TAVRIK_API Bool Msg_Present();
// Valid until the pending messages change.
TAVRIK_API char const* Msg_GetMessages();
// Valid until the thread's next call.
TAVRIK_API char const* Msg_GetMessagesAndReset();
TAVRIK_API void Msg_Reset(Bool log);

// These show the pending messages together with the new one and clear them.
TAVRIK_API void Msg_Post(int type, char const* idString, ...) TAVRIK_PRINTF(2, 3);
TAVRIK_API int Msg_Question(char const* const* buttons, int defaultAnswer, char const* idString,
                            ...) TAVRIK_PRINTF(3, 4);

TAVRIK_API int Msg_Hint(Bool defaultShow, int hintType, char const* idString, ...)
   TAVRIK_PRINTF(3, 4);
TAVRIK_API int Msg_Progress(int percent, Bool cancelButton, char const* idString, ...)
   TAVRIK_PRINTF(3, 4);
TAVRIK_API int Msg_ProgressScaled(int percent, int opsDone, int opsTotal, Bool cancelButton);
TAVRIK_API void* Msg_LazyProgressStart(char const* idString, ...) TAVRIK_PRINTF(1, 2);
TAVRIK_API void Msg_LazyProgress(void* handle, int percent);
TAVRIK_API void Msg_LazyProgressEnd(void* handle);

// A catalogue that cannot be loaded leaves the old one in place. A null locale unloads it.
TAVRIK_API void Msg_SetLocale(char const* locale, char const* programName);
TAVRIK_API Bool Msg_LoadMessageFile(char const* locale, char const* fileName);
// Null when no catalogue is loaded. Valid until the thread's next call.
TAVRIK_API char const* Msg_GetLocale();
TAVRIK_API char* Msg_GetMessageFilePath(char const* locale, char const* name,
                                        char const* extension);

// Back to the state before the first call.
TAVRIK_API void Msg_Exit();
}
