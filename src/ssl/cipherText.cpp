#include "ssl/cipherText.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "lib/ssl/owned.h"

namespace Tavrik::Ssl {

static CipherText& OwnerOf(BIO* bio) {
   __wrap_BIO_clear_flags(bio, BIO_FLAGS_RWS | BIO_FLAGS_SHOULD_RETRY);
   return *static_cast<CipherText*>(__wrap_BIO_get_data(bio));
}

// Success for any other command would claim abilities, such as TLS in the kernel.
static long BioControl(BIO* bio, int command, long, void* owner) {
   if (command == BIO_C_SET_SSL && owner) {
      __wrap_BIO_set_data(bio, owner);
      __wrap_BIO_set_init(bio, 1);
   }
   return command == BIO_C_SET_SSL || command == BIO_CTRL_FLUSH;
}

BIO* CipherText::CreateBio() {
   static BIO_METHOD* const methodsSSLStream = [] {
      BIO_METHOD* const method = __wrap_BIO_meth_new(BIO_TYPE_SSL, "SSL Stream");
      if (!method) throw std::bad_alloc();
      __wrap_BIO_meth_set_read(method, BioRead);
      __wrap_BIO_meth_set_write(method, BioWrite);
      __wrap_BIO_meth_set_ctrl(method, BioControl);
      return method;
   }();
   BIO* const bio = __wrap_BIO_new(methodsSSLStream);
   if (!bio) throw std::bad_alloc();
   __wrap_BIO_ctrl(bio, BIO_C_SET_SSL, 0, this);
   return bio;
}

// OpenSSL never hears of the end: it would take it for an attack, and refuse to write any more.
int CipherText::BioRead(BIO* bio, char* buffer, int length) {
   if (!buffer) return 0;
   CipherText& self = OwnerOf(bio);
   if (self.HasInput()) return self.CopyRawData(buffer, length);
   __wrap_BIO_set_flags(bio, BIO_FLAGS_READ | BIO_FLAGS_SHOULD_RETRY);
   return -1;
}

int CipherText::BioWrite(BIO* bio, char const* data, int length) {
   try {
      OwnerOf(bio)._batch.append(data, length);
      return length;
   } catch (std::exception const&) {  // must not cross OpenSSL's frames
      return -1;
   }
}

void CipherText::SetInput(std::unique_ptr<char[]> bytes, int length) {
   if (length > 0) _input = std::move(bytes);
   _inputPosition = 0;
   _inputLength = length;
}

int CipherText::CopyRawData(char* buffer, int length) {
   int const count = std::min(length, _inputLength - _inputPosition);
   std::memcpy(buffer, &_input[_inputPosition], count);
   _inputPosition += count;
   if (_inputPosition == _inputLength) {
      _input.reset();
      _inputPosition = _inputLength = -1;
   }
   return count;
}

std::string_view CipherText::GetUnsent() {
   if (!IsSending()) _sending.swap(_batch);
   return std::string_view(_sending).substr(_sent);
}

size_t CipherText::Sent(size_t count) {
   _sent += count;
   size_t plainSize = 0;
   auto record = _records.begin();
   for (; record != _records.end() && record->end <= _sent; ++record)
      plainSize += record->plainSize;
   _records.erase(_records.begin(), record);
   if (_sent == _sending.size()) {
      std::string().swap(_sending);
      _sent = 0;
   }
   return plainSize;
}

}
