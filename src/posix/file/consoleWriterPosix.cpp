/*
 * Provides the Writer for standard output: a write goes out in full through WriteAll() or ends in
 * a SystemException with the error number, and Close() does nothing.
 */
#include <tavrik/system/systemException.h>

#include "posix/descriptor.h"
#include "system/factoryParts.h"

namespace Tavrik::System {

// Writes to standard output, which stays open.
class ConsoleWriterPosix : public ObjectImpl, public virtual Writer {
public:
   ConsoleWriterPosix() { IgnoreBrokenPipes(); }

   void Write(char const* data, int length) override {
      if (int error = WriteAll(STDOUT_FILENO, data, length)) throw SystemException(error);
   }

   void Close() override {}
};

void FactoryParts::MakeConsoleWriter(Ref<Writer>& out) {
   out = MakeRef<ConsoleWriterPosix>();
}

}
