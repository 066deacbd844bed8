#include <tavrik/writer.h>

namespace Tavrik {

class DoubleWriterImpl : public ObjectImpl, public virtual Writer {
public:
   DoubleWriterImpl(Writer* first, Writer* second) : _first(first), _second(second) {}

   // The second writer gets the data whatever happens to the first, whose error is the one to
   // report.
   void Write(char const* data, int length) override {
      try {
         _first->Write(data, length);
      } catch (...) {
         try {
            _second->Write(data, length);
         } catch (...) {
         }
         throw;
      }
      _second->Write(data, length);
   }

   void Close() override {
      _first->Close();
      _second->Close();
   }

private:
   Ref<Writer> const _first, _second;
};

void CreateDoubleWriter(Writer* first, Writer* second, Ref<Writer>& out) {
   if (!first || !second) return out.Reset(first ? first : second);
   out = MakeRef<DoubleWriterImpl>(first, second);
}

}
