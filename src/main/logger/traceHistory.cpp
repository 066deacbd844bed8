/*
 * Keeps recent pairs of thread and code address in a ring and prints them as hexadecimal text.
 * AddInstTrace and Write take the same mutex, while DumpTraceMem reads without it, which is why
 * the fields of an entry are atomic. Both printing paths share WriteSample, so their lines look
 * alike.
 */
#include "main/logger/traceHistory.h"

#include <string_view>

#include <tavrik/system/guard.h>

namespace Tavrik::Service {

using System::Guard;

// Most significant byte first.
template <class T>
static void WriteBytes(T value, Writer* out) {
   // For eight bytes the shift runs 56, 48 and so on down to 0; the conversion to unsigned char
   // drops the higher bits.
   for (int shift = 8 * sizeof value; shift > 0;) ByteToHex(value >> (shift -= 8), out);
}

void ByteToHex(unsigned char byte, Writer* out) {
   constexpr char kDigits[] = "0123456789abcdef";
   char const text[] = {kDigits[byte >> 4], kDigits[byte & 15]};
   out->Write(text, sizeof text);
}

void WriteTid(int64_t threadId, Writer* out) {
   WriteBytes(uint64_t(threadId), out);
}

void WriteEIP(void* address, Writer* out) {
   WriteBytes(reinterpret_cast<uintptr_t>(address), out);
}

void TraceHistory::Entry::Set(Sample const& sample) {
   threadId.store(sample.threadId, std::memory_order_relaxed);
   address.store(sample.address, std::memory_order_relaxed);
}

TraceHistory::Sample TraceHistory::Entry::Get() const {
   return {threadId.load(std::memory_order_relaxed), address.load(std::memory_order_relaxed)};
}

void TraceHistory::AddInstTrace(int64_t threadId, void* address) {
   if (!address) return;
   Guard guard(_mutex);
   size_t const following = (_next + 1) % _entries.size();
   // The gap moves ahead before the new sample fills the old gap, so a reader without the lock
   // still finds a parting entry.
   _entries[following].Set({});
   _entries[_next].Set({threadId, address});
   _next = following;
}

void TraceHistory::Write(Writer* out) {
   std::vector<Sample> samples;
   samples.reserve(_entries.size());
   {
      Guard guard(_mutex);
      // Starts at 1 because _next is the gap. Adding the size first keeps the unsigned subtraction
      // from wrapping.
      for (size_t i = 1; i < _entries.size(); ++i) {
         Sample const sample = _entries[(_next + _entries.size() - i) % _entries.size()].Get();
         if (!sample.address) break;
         samples.push_back(sample);
      }
   }
   // Written after the lock is released, so a slow writer doesn't hold up recording threads.
   for (Sample const& sample : samples) WriteSample(sample, out);
}

void TraceHistory::DumpTraceMem(Writer* out) {
   static constexpr std::string_view kBanner = "\n****** EIP HISTORY ******\n";
   out->Write(kBanner.data(), kBanner.size());
   for (Entry const& entry : _entries) WriteSample(entry.Get(), out);
}

void TraceHistory::WriteSample(Sample const& sample, Writer* out) {
   out->Write("Thread: ", 8);
   WriteTid(sample.threadId, out);
   out->Write(" EIP : ", 7);
   WriteEIP(sample.address, out);
   out->Write("\n", 1);
}

}
