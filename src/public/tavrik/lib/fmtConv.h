#pragma once

#include <tavrik/lib/dynBuf.h>

// Converts format strings between the printf dialect ("%2$d") and the message dialect ("%2!d!").
enum FmtConvResult {
   FmtConvSuccess = 0,
   FmtConvNoMemory = -1,
   FmtConvMalformed = -2,
   FmtConvUnsupported = -3,  // a conversion that the message dialect does not take
};

// Receive a format piece by piece; a negative result ends the parse.
typedef int (*FmtConvVerbatim)(DynBuf* buffer, char const* text, size_t length);
typedef int (*FmtConvInsert)(DynBuf* buffer, char const* position, size_t positionLength,
                             char const* spec, size_t specLength);

extern "C" {

// Each returns a FmtConvResult and, on success, a new text.
TAVRIK_API int FmtConv_GlibcToWin32(char const* format, char** result);
TAVRIK_API int FmtConv_GlibcToGlibc(char const* format, char** result);
TAVRIK_API int FmtConv_Win32ToGlibc(char const* format, char** result);

TAVRIK_API int FmtConv_FromGlibc(FmtConvVerbatim verbatim, FmtConvInsert insert, DynBuf* buffer,
                                 char const* format);
TAVRIK_API int FmtConv_FromWin32(FmtConvVerbatim verbatim, FmtConvInsert insert, DynBuf* buffer,
                                 char const* format);

TAVRIK_API int FmtConv_VerbatimToWin32OrGlibc(DynBuf* buffer, char const* text, size_t length);
TAVRIK_API int FmtConv_VerbatimToNull(DynBuf* buffer, char const* text, size_t length);
TAVRIK_API int FmtConv_InsertToWin32(DynBuf* buffer, char const* position, size_t positionLength,
                                     char const* spec, size_t specLength);
TAVRIK_API int FmtConv_InsertToGlibc(DynBuf* buffer, char const* position, size_t positionLength,
                                     char const* spec, size_t specLength);
}
