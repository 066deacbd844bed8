#pragma once

namespace Tavrik::System {

// Closes all descriptors but the first three and the given ones. For a child between fork and exec:
// allocates nothing, however high the limit.
void CloseDescriptorsExcept(int const* kept, int count);

}
