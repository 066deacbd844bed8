#pragma once

#include <string>

#include <tavrik/object.h>
#include <tavrik/writer.h>

#include "system/log/logFileLock.h"

namespace Tavrik::System {

// Writes to a log file, and keeps it for its process until it is closed.
class RolledFileWriter : public ObjectImpl, public virtual Writer {
public:
   RolledFileWriter(std::string const& path, LogFileLock lock);
   ~RolledFileWriter() override { Close(); }

   void Write(char const* data, int length) override;
   void Close() override;

private:
   int GetFile() const { return (_ownFile.IsOpen() ? _ownFile : _lock.GetFile()).Get(); }

   std::string const _path;
   LogFileLock _lock;
   Descriptor _ownFile;  // where we can't rely on the lock's
};

}
