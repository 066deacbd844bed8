#pragma once

#include <string>

#include <tavrik/object.h>
#include <tavrik/reader.h>
#include <tavrik/ref.h>
#include <tavrik/writer.h>

#include "posix/descriptor.h"

namespace Tavrik::Service {

// Where a configuration is stored. It reads or writes, one at a time: opening it while it is open
// throws InProgressException. One thread at a time.
class ConfigBackend : public ObjectImpl {
public:
   void Open(Ref<Reader>& out);
   void Open(Ref<Writer>& out);
   // Makes the written text the stored one. Until then the old text stays.
   virtual void Commit() = 0;
   virtual void Close();

protected:
   // What these throw leaves the back end closed.
   virtual void CreateReader(Ref<Reader>& out) = 0;
   virtual void CreateWriter(Ref<Writer>& out) = 0;

   Ref<Reader> _reader;
   Ref<Writer> _writer;
};

// A file. The new text is written beside it, into a file with ".tmp" behind the name, and takes its
// place when it is complete and on the disk. Owner, group and permissions stay as they were, as far
// as the caller may give them. What a killed process leaves there the next save removes, if it may
// open it. While another process saves the same file, opening it for writing waits; after half a
// minute it throws InProgressException.
class FileConfigBackend : public ConfigBackend {
public:
   // A relative path counts from the working directory of this moment.
   explicit FileConfigBackend(std::string const& path);

   void Commit() override;
   void Close() override;

private:
   void CreateReader(Ref<Reader>& out) override;
   void CreateWriter(Ref<Writer>& out) override;
   void WriteTemporary(std::string const& text);
   void DiscardTemporary();

   std::string const _path;
   std::string const _temporaryPath;
   System::Descriptor _temporary;  // holds the lock on it until it has its place or is removed
};

// The caller's text, which must live as long as the back end.
class StringConfigBackend : public ConfigBackend {
public:
   explicit StringConfigBackend(std::string* target) : _target(target) {}

   void Commit() override;

private:
   void CreateReader(Ref<Reader>& out) override;
   void CreateWriter(Ref<Writer>& out) override;

   std::string* const _target;
};

}
