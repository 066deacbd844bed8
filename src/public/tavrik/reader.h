#pragma once

#include <string>

#include <tavrik/object.h>
#include <tavrik/ref.h>
#include <tavrik/writer.h>

namespace Tavrik {

// A source of bytes.
class TAVRIK_API Reader : public virtual Object {
public:
   // The number of bytes placed in the buffer, -1 at the end of the data, and 0 when nothing was
   // read yet although the data has not ended: call again.
   virtual int Read(char* buffer, int length) = 0;
   virtual void Close() = 0;
};

class TAVRIK_API StringReader : public virtual Reader {
public:
   // Reads the new text from its start.
   virtual void SetSource(std::string const& text) = 0;
};

class TAVRIK_API BufferedReader : public virtual Reader {
public:
   // The next line without its end, which is "\n", "\r" or "\r\n". False at the end of the data.
   virtual bool ReadLine(std::string* line) = 0;
};

// A buffer that is written first and then read. Writing after the first Read is refused with
// InvalidStateException.
class TAVRIK_API WriteReadBuffer : public virtual Writer, public virtual Reader {
public:
   virtual int GetSize() = 0;
   // Reads again from the first byte; refused while still writing.
   virtual void Rewind() = 0;
   void Close() override = 0;
};

TAVRIK_API void CreateStringReader(std::string const& text, Ref<StringReader>& out);
// A size below 1 means 1024. Holds a reference to the source until Close.
TAVRIK_API void CreateBufferedReader(Reader* source, int bufferSize, Ref<BufferedReader>& out);
TAVRIK_API void CreateWriteReadBuffer(Ref<WriteReadBuffer>& out);

}
