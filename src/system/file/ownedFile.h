#pragma once

#include <tavrik/lib/fileIo.h>

namespace Tavrik::System {

// A file of the procedural layer that is closed, if still open, when its owner goes.
struct OwnedFile : FileIODescriptor {
   OwnedFile() { FileIO_Invalidate(this); }
   ~OwnedFile() {
      if (FileIO_IsValid(this)) FileIO_Close(this);
   }
   OwnedFile(OwnedFile const&) = delete;
   OwnedFile& operator=(OwnedFile const&) = delete;
};

}
