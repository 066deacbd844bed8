#pragma once

namespace Tavrik::Lib {

// Learns the host's identifier for good where the firmware tells it. The other way may have to look
// up the host's name, which a silent name server delays for long: that waits for the first use.
void LearnHostUuid();

}
