#include <tavrik/lib/dynArray.h>

#include <algorithm>
#include <cstdlib>

namespace {

unsigned constexpr kWordBits = 32;

size_t VectorBytes(uint32_t words) {
   return sizeof(BitVector) + words * sizeof(uint32_t);
}

uint32_t WordsFor(unsigned bits) {
   return bits / kWordBits + (bits % kWordBits != 0);
}

bool IsValid(DimArray const* array, unsigned index) {
   BitVector const* valid = array->valid;
   return index < valid->bits && valid->vector[index / kWordBits] >> index % kWordBits & 1;
}

}

Bool DynArray_Init(DynArray* array, unsigned count, unsigned width) {
   DynBuf_Init(&array->buffer);
   array->width = width;
   return DynArray_SetCount(array, count);
}

void DynArray_Destroy(DynArray* array) {
   DynBuf_Destroy(&array->buffer);
}

Bool DynArray_SetCount(DynArray* array, unsigned count) {
   uint64_t size = uint64_t(count) * array->width;
   if (size > UINT32_MAX) return false;
   if (size > array->buffer.allocated && !DynBuf_Enlarge(&array->buffer, size)) return false;
   array->buffer.size = size;
   return true;
}

unsigned DynArray_Count(DynArray const* array) {
   return array->buffer.size / array->width;
}

unsigned DynArray_AllocCount(DynArray const* array) {
   return array->buffer.allocated / array->width;
}

void* DynArray_AddressOf(DynArray const* array, unsigned index) {
   if (index >= DynArray_Count(array)) return nullptr;
   return array->buffer.data + size_t(index) * array->width;
}

Bool DynArray_Trim(DynArray* array) {
   return DynBuf_Trim(&array->buffer);
}

void DynArray_QSort(DynArray* array, int (*compare)(void const*, void const*)) {
   if (array->buffer.size == 0) return;
   qsort(array->buffer.data, DynArray_Count(array), array->width, compare);
}

Bool DynArray_Copy(DynArray const* source, DynArray* destination) {
   return DynBuf_Copy(&source->buffer, &destination->buffer);
}

BitVector* BitVector_Alloc(unsigned count) {
   BitVector* vector = nullptr;
   return BitVector_Resize(&vector, count) ? vector : nullptr;
}

void BitVector_Free(BitVector* vector) {
   free(vector);
}

Bool BitVector_Resize(BitVector** vector, unsigned count) {
   uint32_t words = WordsFor(count);
   uint32_t oldWords = *vector ? (*vector)->words : 0;
   if (*vector && words == oldWords) return true;
   if (words > UINT32_MAX / kWordBits) return false;
   auto resized = static_cast<BitVector*>(realloc(*vector, VectorBytes(words)));
   if (!resized) return false;
   if (words > oldWords) std::fill(resized->vector + oldWords, resized->vector + words, 0);
   resized->bits = words * kWordBits;
   resized->words = words;
   *vector = resized;
   return true;
}

Bool DimArray_Init(DimArray* array, unsigned count, unsigned width) {
   array->valid = nullptr;
   if (!DynArray_Init(&array->array, count, width)) return false;
   array->valid = BitVector_Alloc(count);
   if (array->valid) return true;
   DynArray_Destroy(&array->array);
   return false;
}

void DimArray_Destroy(DimArray* array) {
   DynArray_Destroy(&array->array);
   BitVector_Free(array->valid);
   *array = {};
}

Bool DimArray_SetCount(DimArray* array, unsigned count) {
   uint32_t oldSize = array->array.buffer.size;
   if (!DynArray_SetCount(&array->array, count)) return false;
   if (BitVector_Resize(&array->valid, DynArray_AllocCount(&array->array))) return true;
   array->array.buffer.size = oldSize;
   return false;
}

unsigned DimArray_Count(DimArray const* array) {
   return DynArray_Count(&array->array);
}

void* DimArray_AddressOf(DimArray const* array, unsigned index) {
   return IsValid(array, index) ? DynArray_AddressOf(&array->array, index) : nullptr;
}

void DimArray_SetValid(DimArray* array, unsigned index, Bool valid) {
   uint32_t& word = array->valid->vector[index / kWordBits];
   uint32_t bit = uint32_t(1) << index % kWordBits;
   word = valid ? word | bit : word & ~bit;
}

unsigned DimArray_GetAvailableEntry(DimArray* array, unsigned start) {
   unsigned count = DimArray_Count(array);
   unsigned index = start;
   while (index < count && IsValid(array, index)) ++index;
   if (index == count) DimArray_SetCount(array, count + 1);
   return index;
}

Bool DimArray_Trim(DimArray* array) {
   return DynArray_Trim(&array->array) && BitVector_Resize(&array->valid, DimArray_Count(array));
}
