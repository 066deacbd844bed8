#pragma once

#include <tavrik/system/fileRoller.h>

namespace Tavrik::System {

// The library's own kind of roller. It knows its files whoever writes to them.
class OwnFileRoller : public virtual FileRoller {
public:
   // True when somebody has removed or renamed the file that it made last.
   virtual bool HasLostItsFile() const = 0;
};

}
