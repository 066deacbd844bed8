/*
 * Hands out a private copy of a string piece by piece; a new source starts again at its front.
 */
#include <tavrik/reader.h>

namespace Tavrik {

class StringReaderImpl : public ObjectImpl, public virtual StringReader {
public:
   void SetSource(std::string const& text) override {
      _text = text;
      _position = 0;
   }

   int Read(char* buffer, int length) override {
      // The end is -1, so an empty text gives -1 at the first call.
      if (_position == _text.size()) return -1;
      // Stops at the end of the text, so the last piece may be shorter.
      size_t count = _text.copy(buffer, length, _position);
      _position += count;
      return int(count);
   }

   void Close() override {}

private:
   std::string _text;
   size_t _position = 0;
};

void CreateStringReader(std::string const& text, Ref<StringReader>& out) {
   auto reader = MakeRef<StringReaderImpl>();
   reader->SetSource(text);
   out = reader;
}

}
