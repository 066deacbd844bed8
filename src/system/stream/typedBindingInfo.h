#pragma once

#include <tavrik/system/stream.h>

namespace Tavrik::System {

// Both ends of a stream as one kind of information. True when the stream knows both.
template <class Info>
bool GetBindingInfo(Stream* stream, Ref<Info>& local, Ref<Info>& peer) {
   Ref<BindingInfo> anyLocal, anyPeer;
   stream->GetBindingInfo(typeid(Info), anyLocal, anyPeer);
   local = NarrowToType<Info>(anyLocal.Get());
   peer = NarrowToType<Info>(anyPeer.Get());
   return local && peer;
}

}
