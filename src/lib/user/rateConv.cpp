/*
 * Maps readings of one clock to another as ((x * mult) >> shift) + add, which needs no division
 * per reading. The ratio of the rates gives mult and shift, and the two bases, which must
 * correspond, give add.
 */
#include <tavrik/lib/rateConv.h>

#include <cmath>

#include <tavrik/lib/log.h>

namespace {

// (x * mult) >> shift at full width, without 128-bit integers.
uint64_t Scale(uint64_t x, uint32_t mult, uint32_t shift) {
   uint64_t const low = (x & 0xffffffff) * mult;
   // Neither sum nor product can overflow: (2^32 - 1)^2 + 2^32 - 1 is still below 2^64.
   uint64_t const high = (x >> 32) * mult + (low >> 32);
   if (shift >= 32) return high >> (shift - 32);
   return high << (32 - shift) | (low & 0xffffffff) >> shift;
}

}

Bool RateConv_ComputeRatio(uint64_t rate1, uint64_t rate2, RateConv_Ratio* ratio) {
   if (rate1 == 0) return false;
   int exponent;
   // The mantissa lies in [0.5, 1), so mult uses all 32 bits. Equal rates give 0.5 * 2^1: mult
   // 0x80000000, shift 31.
   double const mantissa = std::frexp(double(rate2) / double(rate1), &exponent);
   // Keeps shift between 0 and 63, as Scale needs.
   if (exponent > 32 || exponent < -31) return false;
   ratio->mult = uint32_t(std::ldexp(mantissa, 32));
   ratio->shift = uint32_t(32 - exponent);
   return true;
}

Bool RateConv_ComputeParams(uint64_t rate1, uint64_t base1, uint64_t rate2, uint64_t base2,
                            RateConv_Params* params) {
   RateConv_Ratio ratio;
   if (!RateConv_ComputeRatio(rate1, rate2, &ratio)) return false;
   params->mult = ratio.mult;
   params->shift = ratio.shift;
   // The unsigned difference may wrap; read as signed, it is the negative offset.
   params->add = int64_t(base2 - Scale(base1, ratio.mult, ratio.shift));
   return true;
}

void RateConv_LogParams(char const* prefix, uint64_t rate1, uint64_t base1, uint64_t rate2,
                        uint64_t base2, RateConv_Params const* params) {
   using Number = unsigned long long;
   Log("%s %llu @ %lluHz -> %llu @ %lluHz\n", prefix, Number(base1), Number(rate1), Number(base2),
       Number(rate2));
   Log("%s ((x * %u) >> %u) + %lld\n", prefix, params->mult, params->shift,
       static_cast<long long>(params->add));
}
