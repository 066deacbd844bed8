/*
 * Describes a counter as the base object's text plus its name.
 */
#include <tavrik/perfCounter/metadata.h>

namespace Tavrik::PerfCounter {

std::string Metadata::ToString() {
   return ObjectImpl::ToString() + " _name=" + _name;
}

}
