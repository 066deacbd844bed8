#pragma once

#include <map>
#include <string>
#include <vector>

#include "posix/pool/testPool.h"

// For tests that ask for names. The test program has a resolver of its own (tcpSocket_test.cpp).
namespace Tavrik::System {

// What the names of a test stand for: these addresses, when the gate is open.
struct Name {
   std::vector<char const*> addresses;
   Gate* gate = nullptr;
};
inline std::map<std::string, Name> names;

}
