#pragma once

#include <string>

#include "posix/socket/genericSocket.h"

namespace Tavrik::System {

// The parent's end of a pipe to or from a child process.
class AnonPipeStreamPosix : public GenericStreamPosix {
public:
   // Takes the descriptor, unless it throws.
   explicit AnonPipeStreamPosix(int descriptor);

   std::string ToString() override;
   void GetBindingInfo(std::type_info const& type, Ref<BindingInfo>& local,
                       Ref<BindingInfo>& peer) override;

private:
   int const _handle;
};

}
