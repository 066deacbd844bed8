#pragma once

#include <string>

#include <tavrik/object.h>
#include <tavrik/ref.h>

namespace Tavrik {

// A sink of bytes. Lengths count bytes and are never negative; failures are exceptions.
class TAVRIK_API Writer : public virtual Object {
public:
   virtual void Write(char const* data, int length) = 0;
   // Releases what the writer holds on the outside.
   virtual void Close() = 0;
};

// Its ToString is the text written so far. Close discards the text.
class TAVRIK_API StringWriter : public virtual Writer {
public:
   virtual void Reset() = 0;
   virtual int GetLength() = 0;
};

// Keeps the newest text in a fixed buffer. No piece is split; ten "*" and a NUL mark its end.
class TAVRIK_API RingBufferWriter : public virtual Writer {
public:
   virtual void Reset() = 0;
   virtual char* GetCurrentWritePointer() = 0;
   virtual char* GetBufferStart() = 0;
};

TAVRIK_API void CreateStringWriter(Ref<StringWriter>& out);
TAVRIK_API void CreateRingBufferWriter(int size, Ref<RingBufferWriter>& out);
// Writes everything to both; with one null writer, the result is the other one itself.
TAVRIK_API void CreateDoubleWriter(Writer* first, Writer* second, Ref<Writer>& out);

}
