#include <tavrik/lib/dynBuf.h>

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace {

uint32_t constexpr kFirstAllocation = 1024;

}

void DynBuf_Init(DynBuf* buffer) {
   *buffer = {};
}

void DynBuf_Destroy(DynBuf* buffer) {
   free(buffer->data);
   buffer->data = nullptr;
}

void DynBuf_Attach(DynBuf* buffer, size_t size, void* data) {
   free(buffer->data);
   *buffer = {static_cast<char*>(data), uint32_t(size), uint32_t(size)};
}

void* DynBuf_Detach(DynBuf* buffer) {
   return std::exchange(buffer->data, nullptr);
}

void* DynBuf_AllocGet(DynBuf const* buffer) {
   auto copy = static_cast<char*>(malloc(buffer->size));
   if (copy) std::copy_n(buffer->data, buffer->size, copy);
   return copy;
}

void* DynBuf_Get(DynBuf const* buffer) {
   return buffer->data;
}

size_t DynBuf_GetSize(DynBuf const* buffer) {
   return buffer->size;
}

size_t DynBuf_GetAllocatedSize(DynBuf const* buffer) {
   return buffer->allocated;
}

void DynBuf_SetSize(DynBuf* buffer, size_t size) {
   buffer->size = size;
}

Bool DynBuf_Enlarge(DynBuf* buffer, size_t minimum) {
   uint64_t doubled = buffer->allocated ? uint64_t(buffer->allocated) * 2 : kFirstAllocation;
   uint64_t wanted = std::max<uint64_t>(doubled, minimum);
   if (wanted > UINT32_MAX) return false;
   void* data = realloc(buffer->data, wanted);
   if (!data) return false;
   buffer->data = static_cast<char*>(data);
   buffer->allocated = wanted;
   return true;
}

Bool DynBuf_Append(DynBuf* buffer, void const* bytes, size_t count) {
   if (count == 0) return true;
   if (count > UINT32_MAX - buffer->size) return false;
   size_t size = buffer->size + count;
   if (size > buffer->allocated && !DynBuf_Enlarge(buffer, size)) return false;
   std::copy_n(static_cast<char const*>(bytes), count, buffer->data + buffer->size);
   buffer->size = size;
   return true;
}

Bool DynBuf_Trim(DynBuf* buffer) {
   if (buffer->size == 0) {
      free(buffer->data);
      DynBuf_Init(buffer);
      return true;
   }
   void* data = realloc(buffer->data, buffer->size);
   if (!data) return false;
   buffer->data = static_cast<char*>(data);
   buffer->allocated = buffer->size;
   return true;
}

Bool DynBuf_Copy(DynBuf const* source, DynBuf* destination) {
   auto data = static_cast<char*>(malloc(source->allocated));
   if (!data) return false;
   std::copy_n(source->data, source->size, data);
   *destination = {data, source->size, source->allocated};
   return true;
}
