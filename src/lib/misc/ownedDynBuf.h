#pragma once

#include <tavrik/lib/dynBuf.h>

namespace Tavrik::Lib {

// A DynBuf that frees its storage.
struct OwnedDynBuf : DynBuf {
   OwnedDynBuf() { DynBuf_Init(this); }
   ~OwnedDynBuf() { DynBuf_Destroy(this); }
   OwnedDynBuf(OwnedDynBuf const&) = delete;
   OwnedDynBuf& operator=(OwnedDynBuf const&) = delete;
};

}
