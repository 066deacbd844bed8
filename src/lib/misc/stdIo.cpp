#include <tavrik/lib/stdIo.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstring>

#include "lib/misc/ownedDynBuf.h"

using namespace Tavrik::Lib;

namespace {

enum Result { Failed = 0, AtEnd = 1, GotLine = 2 };

int Fail(int error) {
   errno = error;
   return Failed;
}

// Appends what fgets() reads into the free space. Only the last NUL there ends the text: a line may
// hold others.
bool ReadMore(FILE* stream, DynBuf* buffer) {
   char* room = buffer->data + buffer->size;
   int size = std::min<uint32_t>(buffer->allocated - buffer->size, INT_MAX);
   memset(room, 0xFF, size);
   errno = 0;
   if (!fgets(room, size, stream)) return false;
   buffer->size += static_cast<char*>(memrchr(room, '\0', size)) - room;
   return true;
}

}

int StdIO_ReadNextLine(FILE* stream, char** line, size_t maxLength, size_t* length) {
   OwnedDynBuf buffer;
   for (bool complete = false; !complete;) {
      if (!DynBuf_Enlarge(&buffer, 2)) return Fail(ENOMEM);
      if (maxLength > 0 && buffer.size > maxLength) return Fail(E2BIG);
      if (!ReadMore(stream, &buffer)) {
         if (errno != 0) return Failed;
         if (buffer.size == 0) return AtEnd;
         break;
      }
      complete = buffer.data[buffer.size - 1] == '\n';
      if (complete && --buffer.size > 0 && buffer.data[buffer.size - 1] == '\r') --buffer.size;
   }
   size_t const size = buffer.size;
   if (!DynBuf_Append(&buffer, "", 1) || !DynBuf_Trim(&buffer)) return Fail(ENOMEM);
   *line = static_cast<char*>(DynBuf_Detach(&buffer));
   if (length) *length = size;
   return GotLine;
}
