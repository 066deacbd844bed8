#pragma once

#include <atomic>
#include <cstdint>
#include <vector>

#include <tavrik/system/mutex.h>
#include <tavrik/writer.h>

namespace Tavrik::Service {

// The newest code addresses that threads have recorded, in a ring.
class TraceHistory : public System::LockableObjectImpl {
public:
   explicit TraceHistory(int size) : _entries(size) {}

   // A null address records nothing.
   void AddInstTrace(int64_t threadId, void* address);
   // The samples, newest first.
   void Write(Writer* out);
   // The ring as it lies in memory. Takes no lock and no memory: for a process in trouble.
   void DumpTraceMem(Writer* out);

private:
   struct Sample {
      int64_t threadId;
      void* address;
   };
   // The one at the next index is always empty: it parts the newest from the oldest.
   struct Entry {
      std::atomic<int64_t> threadId;
      std::atomic<void*> address;

      void Set(Sample const& sample);
      Sample Get() const;
   };

   static void WriteSample(Sample const& sample, Writer* out);

   std::vector<Entry> _entries;
   size_t _next = 0;
};

// Fixed numbers of lower-case hexadecimal digits, without a prefix.
void ByteToHex(unsigned char byte, Writer* out);
void WriteTid(int64_t threadId, Writer* out);
void WriteEIP(void* address, Writer* out);

}
