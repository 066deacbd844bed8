#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include <tavrik/system/authToken.h>

namespace Tavrik::System {

// Made from what the user database says at that moment. A user that it doesn't know is a
// SystemException with ENOENT.
class AuthTokenHelperPosix : public ObjectImpl, public virtual AuthTokenHelper {
public:
   explicit AuthTokenHelperPosix(uint32_t userId);
   explicit AuthTokenHelperPosix(std::string const& userName);

   passwd const* GetToken() override { return &_pwEntry; }

private:
   std::unique_ptr<char[]> _pwBuffer;  // the entry's texts
   passwd _pwEntry;
};

}
