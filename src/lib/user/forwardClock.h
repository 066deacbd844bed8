#pragma once

#include <cstdint>

namespace Tavrik::Lib {

// Makes a clock out of one that may be set back: time stands still for one tick and then goes on at
// the same speed.
class ForwardClock {
public:
   int64_t Read(int64_t now) {
      int64_t time = now - _base + _resultBase;
      if (time < _last) {
         _base = now;
         time = _resultBase = _last + 1;
      }
      return _last = time;
   }

private:
   int64_t _last = 0;
   int64_t _base = 0;
   int64_t _resultBase = 0;
};

}
