#pragma once

#include <tavrik/system/stream.h>

namespace Tavrik::Http {

// Closes a stream behind an answer. Closing a socket at once, while the client is still sending,
// resets the connection, and the client may never see the answer. So only our half is closed, and
// what still arrives is dropped: for a second, or until the client closes too. No thread waits
// meanwhile. The amount has no limit: a client may send all of a refused body before it reads.
void CloseAfterAnswer(Ref<System::Stream> const& stream);
// The same for a caller whose read is outstanding. The second runs from now; the dropping begins
// when the caller invokes the result, behind its read.
Functor<void> CloseAfterAnswerAndRead(Ref<System::Stream> const& stream);

}
