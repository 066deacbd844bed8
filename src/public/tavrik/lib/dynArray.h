#pragma once

#include <tavrik/lib/dynBuf.h>

// An array of elements of one size, chosen at run time.
struct DynArray {
   DynBuf buffer;
   uint32_t width;
};

// Bits, kept in words of 32; their number is rounded up to whole words.
struct BitVector {
   uint32_t bits;
   uint32_t words;
   uint32_t vector[];
};

// A DynArray that knows which of its entries are in use.
struct DimArray {
   DynArray array;
   BitVector* valid;
};

// Functions that return false ran out of memory.
extern "C" {

TAVRIK_API Bool DynArray_Init(DynArray* array, unsigned count, unsigned width);
TAVRIK_API void DynArray_Destroy(DynArray* array);
// New elements are not cleared.
TAVRIK_API Bool DynArray_SetCount(DynArray* array, unsigned count);
TAVRIK_API unsigned DynArray_Count(DynArray const* array);
TAVRIK_API unsigned DynArray_AllocCount(DynArray const* array);
// Null when `index` is not below the count.
TAVRIK_API void* DynArray_AddressOf(DynArray const* array, unsigned index);
TAVRIK_API Bool DynArray_Trim(DynArray* array);
TAVRIK_API void DynArray_QSort(DynArray* array, int (*compare)(void const*, void const*));
// Copies neither the width, nor frees what the destination held.
TAVRIK_API Bool DynArray_Copy(DynArray const* source, DynArray* destination);

// A vector of clear bits, or null.
TAVRIK_API BitVector* BitVector_Alloc(unsigned count);
TAVRIK_API void BitVector_Free(BitVector* vector);
TAVRIK_API Bool BitVector_Resize(BitVector** vector, unsigned count);

TAVRIK_API Bool DimArray_Init(DimArray* array, unsigned count, unsigned width);
TAVRIK_API void DimArray_Destroy(DimArray* array);
TAVRIK_API Bool DimArray_SetCount(DimArray* array, unsigned count);
TAVRIK_API unsigned DimArray_Count(DimArray const* array);
// Null unless the entry exists and is valid.
TAVRIK_API void* DimArray_AddressOf(DimArray const* array, unsigned index);
TAVRIK_API void DimArray_SetValid(DimArray* array, unsigned index, Bool valid);
// The first entry from `start` on that is not valid; the array grows when there is none.
TAVRIK_API unsigned DimArray_GetAvailableEntry(DimArray* array, unsigned start);
TAVRIK_API Bool DimArray_Trim(DimArray* array);
}
