#pragma once

#include <tavrik/object.h>
#include <tavrik/ref.h>
#include <tavrik/writer.h>

namespace Tavrik::System {

// What the names of rolling log files end with.
extern TAVRIK_API char const* const sLogExtension;
// The characters that no part of a rolled file's name may hold, as a bracket expression.
extern TAVRIK_API char const* const sMetachar;

// Hands out numbered files of one directory, "agent-12.log", one after another, and keeps the
// newest of them: made by SystemFactory::CreateFileRoller for `maxFiles` files, -1 for all. One
// thread at a time. Numbers have seven digits at most.
//
// Processes may share the names. Each gets files of its own, and leaves those alone that others are
// writing to; the limit holds for all of them together. On NFS before version 4 each needs names of
// its own, since nothing there tells that a file is being written to.
class TAVRIK_API FileRoller : public virtual Object {
public:
   enum Flags : unsigned {
      Compress = 1,  // the older files, to "agent-11.log.gz" and so on
      Link = 2,      // "agent.log" leads to the newest file
   };

   // Makes the next file and opens it for writing. The caller closes the descriptor. A writer comes
   // from the host program's own SystemFactory, if there is one: that makes the new file by its
   // name, so nobody else should be able to write to the directory. The roller locks it afterwards
   // (fcntl): a writer that does so itself has to at once, and not for each line.
   virtual void Rotate(int& descriptor) = 0;
   virtual void Rotate(Ref<Writer>& writer) = 0;
};

}
