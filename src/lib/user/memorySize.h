#pragma once

#include <algorithm>
#include <cstdint>

namespace Tavrik::Lib {

uint64_t constexpr kPageSize = 4096;

// The memory that a host was fitted with: the kernel keeps some for itself.
constexpr uint32_t FittedPages(uint64_t totalBytes) {
   uint64_t constexpr kMiB = 1 << 20;
   uint64_t const step = totalBytes >= 128 * kMiB ? 32 * kMiB : 8 * kMiB;
   uint64_t const pages = (totalBytes + step - 1) / step * step / kPageSize;
   return uint32_t(std::min<uint64_t>(pages, UINT32_MAX));
}

}
