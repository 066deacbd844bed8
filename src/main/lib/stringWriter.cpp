/*
 * Collects all that is written in one string and hands it out as a copy.
 */
#include <tavrik/writer.h>

namespace Tavrik {

class StringWriterImpl : public ObjectImpl, public virtual StringWriter {
public:
   void Write(char const* data, int length) override { _text.append(data, length); }
   // Drops the text, so fetch it before closing.
   void Close() override { Reset(); }
   // Swapping gives the memory back, which clear could keep.
   void Reset() override { std::string().swap(_text); }
   int GetLength() override { return int(_text.size()); }
   std::string ToString() override { return _text; }

private:
   std::string _text;
};

void CreateStringWriter(Ref<StringWriter>& out) {
   out = MakeRef<StringWriterImpl>();
}

}
