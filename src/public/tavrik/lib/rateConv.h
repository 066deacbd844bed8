#pragma once

#include <tavrik/lib/basicTypes.h>

// y = (x * mult) >> shift
struct RateConv_Ratio {
   uint32_t mult;
   uint32_t shift;
};

// y = ((x * mult) >> shift) + add, the product at full width
struct RateConv_Params {
   uint32_t mult;
   uint32_t shift;
   int64_t add;
};

// Linear conversion between two clocks; false when the rates lie too far apart.
extern "C" {

TAVRIK_API Bool RateConv_ComputeRatio(uint64_t rate1, uint64_t rate2, RateConv_Ratio* ratio);
TAVRIK_API Bool RateConv_ComputeParams(uint64_t rate1, uint64_t base1, uint64_t rate2,
                                       uint64_t base2, RateConv_Params* params);
TAVRIK_API void RateConv_LogParams(char const* prefix, uint64_t rate1, uint64_t base1,
                                   uint64_t rate2, uint64_t base2, RateConv_Params const* params);
}
