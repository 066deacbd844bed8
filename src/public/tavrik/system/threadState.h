#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <list>
#include <map>
#include <string>
#include <vector>

#include <tavrik/weakLink.h>

namespace Tavrik::System {

// What one thread is doing, as a stack of short labels. Only that thread adds and removes labels;
// any thread may read them at any time, and neither ever waits for the other.
class TAVRIK_API ThreadState : public WeakLinkableImpl<ObjectImpl> {
public:
   static constexpr unsigned BufferSize = 4096;
   using Buffer = std::array<char, BufferSize>;

   ~ThreadState() override;
   void FirstIncRef(std::type_info const& type) override;

   // Returns the label's index. Labels beyond the buffer's size are counted, but not kept.
   unsigned Add(char const* label);
   void Remove(unsigned index);
   // Appends the labels to `out`, and "Overflow" when some were not kept. False when the thread
   // changed them during each of the tries.
   bool CopyState(std::list<std::string>& out, unsigned tries, Buffer& buffer) const;

private:
   struct Position {
      bool live;
      unsigned offset;
   };

   class Change;
   void Clear(unsigned begin, unsigned end);

   std::atomic<unsigned> _used = 0;
   std::atomic<unsigned> _started = 0;                      // counts the changes that began,
   std::atomic<unsigned> _ended = 0;                        // and those that are complete
   std::array<std::atomic<char>, BufferSize> _labels = {};  // each with its zero byte
   std::vector<Position> _positionPointers;
};

// The calling thread's own; it lives as long as the thread.
TAVRIK_API ThreadState* GetThreadState();
TAVRIK_API unsigned AddThreadState(char const* label);
TAVRIK_API void RemoveThreadState(unsigned index);
// The labels of every thread that has any, by GetThreadId.
TAVRIK_API void CopyThreadStates(std::map<int64_t, std::list<std::string>>& out, unsigned tries);

}
