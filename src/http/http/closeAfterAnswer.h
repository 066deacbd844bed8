#pragma once

#include <tavrik/system/stream.h>

#include "system/outstandingWork.h"

namespace Tavrik::Http {

// Closes a stream behind an answer. Closing a socket at once, while the client is still sending,
// resets the connection, and the client may never see the answer. So only our half is closed, and
// what still arrives is dropped: for a second, or until the client closes too. No thread waits
// meanwhile. The amount has no limit: a client may send all of a refused body before it reads.
//
// The answer's work goes on until then, so that an application that stops doesn't cut it off. For a
// client that is quiet and has got all of it, the work ends after a quarter of that time.
void CloseAfterAnswer(Ref<System::Stream> const& stream, System::OutstandingWork work = {});
// The same for a caller whose read is outstanding. The second runs from now; the dropping begins
// when the caller invokes the result, behind its read.
Functor<void> CloseAfterAnswerAndRead(Ref<System::Stream> const& stream,
                                      System::OutstandingWork work = {});

}
