#pragma once

#include <tavrik/object.h>
#include <tavrik/reader.h>
#include <tavrik/ref.h>
#include <tavrik/writer.h>

namespace Tavrik::Service {

// Where a configuration is stored. It reads or writes, one at a time: opening it while it is open
// throws InProgressException.
class ConfigBackend : public virtual Object {
public:
   virtual void Open(Ref<Reader>& out) = 0;
   virtual void Open(Ref<Writer>& out) = 0;
   // Makes the written text the stored one. Until then the old text stays.
   virtual void Commit() = 0;
   virtual void Close() = 0;
};

}
