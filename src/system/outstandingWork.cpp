#include "system/outstandingWork.h"

namespace Tavrik::System {

constinit std::atomic<int> OutstandingWork::sCount = 0;
constinit std::atomic<bool> OutstandingWork::sIsRefused = false;

}
