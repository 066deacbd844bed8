#include "system/outstandingWork.h"

#include "system/perProcessor.h"

namespace Tavrik::System {

static constinit PerProcessor<std::atomic<int>> sCounts;
static constinit std::atomic<bool> sIsRefused = false;

bool OutstandingWork::Begin() {
   if (!_count) ++*(_count = &sCounts.Get());
   if (sIsRefused) End();
   return _count;
}

void OutstandingWork::RefuseMore() {
   sIsRefused = true;
}

bool OutstandingWork::IsRefused() {
   return sIsRefused;
}

int OutstandingWork::GetCount() {
   int sum = 0;
   for (int count : sCounts.GetAll()) sum += count;
   return sum;
}

}
