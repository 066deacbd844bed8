#include "lib/ssl/start.h"

#include <atomic>
#include <cerrno>
#include <climits>
#include <cstring>
#include <mutex>
#include <stdexcept>
#include <string>
#include <utility>

#include <tavrik/lib/log.h>
#include <tavrik/lib/ssl.h>

#include "lib/misc/heapText.h"
#include "lib/misc/rootRights.h"
#include "lib/ssl/context.h"

namespace Tavrik::Lib {
namespace {

struct ServerFiles {
   std::string certificate = "/etc/zarvel/ssl/server.crt";
   std::string key = "/etc/zarvel/ssl/server.key";
};

enum class Authorities { kUnread, kFileMissed, kRead };

struct Layer {
   std::atomic<bool> started = false;
   std::atomic<int> peerCheckIndex = -1;

   std::mutex lock;  // for what follows, and for changing what precedes
   Owned<SSL_CTX> context;
   ServerFiles serverFiles;
   Authorities authorities = Authorities::kUnread;
   bool serverCertificateLoaded = false;
};

Layer& TheLayer() {
   static Layer& layer = *new Layer;
   return layer;
}

char noPassPhrase[] = "";

Owned<SSL_CTX> NewDefaultContext() {
   Owned<SSL_CTX> context(__wrap_SSL_CTX_new(__wrap_TLS_method()));
   if (!context) {
      SSLPrintErrors();
      throw std::runtime_error("Error Starting Up SSL context");
   }
   __wrap_SSL_CTX_ctrl(context.get(), SSL_CTRL_MODE,
                       SSL_MODE_AUTO_RETRY | SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER, nullptr);
   __wrap_SSL_CTX_ctrl(context.get(), SSL_CTRL_SET_SESS_CACHE_MODE, SSL_SESS_CACHE_OFF, nullptr);
   // Sessions aren't resumed, and a ticket makes the client's descriptor readable without any data.
   __wrap_SSL_CTX_set_num_tickets(context.get(), 0);
   __wrap_SSL_CTX_set_quiet_shutdown(context.get(), 1);
   // Our peers shut down quietly too.
   __wrap_SSL_CTX_set_options(context.get(), SSL_OP_IGNORE_UNEXPECTED_EOF);
   __wrap_SSL_CTX_set_cipher_list(context.get(), "AES256-SHA,AES128-SHA");
   // Without one OpenSSL would ask on the terminal for an encrypted key, while we hold the lock.
   __wrap_SSL_CTX_set_default_passwd_cb_userdata(context.get(), noPassPhrase);
   return context;
}

// Throws std::runtime_error, and may be tried again.
void Start(char const* directory, bool useSystemLibraries, bool versionCheck) {
   Layer& layer = TheLayer();
   std::lock_guard guard(layer.lock);
   if (layer.started) return;
   LoadSslLibraries(directory, useSystemLibraries, versionCheck);
   // Must be the first call: OpenSSL else cleans up at exit, while threads still use it.
   __wrap_OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr);
   __wrap_SSL_library_init();
   __wrap_SSL_load_error_strings();
   __wrap_RAND_status();
   layer.context = NewDefaultContext();
   layer.peerCheckIndex = __wrap_SSL_get_ex_new_index(0, nullptr, nullptr, nullptr, nullptr);
   layer.started = true;
}

void StartOrPanic(char const* directory, bool useSystemLibraries, bool versionCheck) try {
   Start(directory, useSystemLibraries, versionCheck);
} catch (std::runtime_error const& error) {
   Panic("%s\n", error.what());
}

// OpenSSL reports success whatever became of the file. A moment without a free descriptor, or as
// another user, must not leave the process without its authorities for good.
void LoadAuthorities(Layer& layer) {
   // Only once: the list of directories must not change under the handshakes that have begun since.
   if (layer.authorities == Authorities::kUnread)
      __wrap_SSL_CTX_set_default_verify_dir(layer.context.get());
   errno = 0;
   __wrap_SSL_CTX_set_default_verify_file(layer.context.get());
   bool const missed = errno == EMFILE || errno == ENFILE || errno == ENOMEM || errno == EACCES;
   layer.authorities = missed ? Authorities::kFileMissed : Authorities::kRead;
}

void SetServerFiles(ServerFiles files) {
   Layer& layer = TheLayer();
   std::lock_guard guard(layer.lock);
   layer.serverFiles = std::move(files);
}

// Returns what to warn of, or null.
char const* UseServerFiles(SSL_CTX* context, ServerFiles const& files) {
   RootRights root;
   if (!__wrap_SSL_CTX_use_certificate_file(context, files.certificate.c_str(), SSL_FILETYPE_PEM) ||
       !__wrap_SSL_CTX_use_PrivateKey_file(context, files.key.c_str(), SSL_FILETYPE_PEM)) {
      return "Error loading server certificate\n";
   }
   if (!__wrap_SSL_CTX_check_private_key(context)) return "Error verifying server certificate\n";
   return nullptr;
}

Owned<BIO> SSLNewMemBIO(char const* data, size_t length) {
   Owned<BIO> bio(__wrap_BIO_new(__wrap_BIO_s_mem()));
   if (!bio) {
      Warning("Create BIO failed.\n");
   } else if (length > INT_MAX || __wrap_BIO_write(bio.get(), data, int(length)) < 1) {
      Warning("Unable to write to BIO.\n");
      bio.reset();
   }
   return bio;
}

// Certificate and key often share a file.
char const* FitForLog(char const* pem) {
   return std::strstr(pem, "PRIVATE KEY") ? "(not shown: the text contains a private key)" : pem;
}

bool UseInChain(SSL_CTX* context, int index, char const* pem) {
   Owned<BIO> const bio = SSLNewMemBIO(pem, std::strlen(pem) + 1);
   if (!bio) {
      Warning("SSL: Failed to create BIO");
      return false;
   }
   // Without a pass phrase OpenSSL would ask on the terminal for a block that says it is encrypted.
   Owned<X509> certificate(__wrap_PEM_read_bio_X509(bio.get(), nullptr, nullptr, noPassPhrase));
   if (index == 0) {
      if (!certificate) {
         Warning("SSL: Invalid certificate in chain (0):\n%s\n", FitForLog(pem));
      } else if (!__wrap_SSL_CTX_use_certificate(context, certificate.get())) {
         Warning("SSL: Failed to use certificate (0):\n%s\n", FitForLog(pem));
      } else {
         return true;
      }
   } else if (!certificate) {
      Warning("SSL: Invalid certificate in chain (%d):\n%s", index, FitForLog(pem));
   } else if (!__wrap_SSL_CTX_ctrl(context, SSL_CTRL_EXTRA_CHAIN_CERT, 0, certificate.get())) {
      Warning("SSL: Failed to use certificate (%d): %s", index, FitForLog(pem));
   } else {
      certificate.release();
      return true;
   }
   SSLPrintErrors();
   return false;
}

}

void EnsureSslStarted(char const* libraryDirectory, bool versionCheck) {
   if (!IsSslStarted()) StartOrPanic(libraryDirectory, true, versionCheck);
}

bool TryToStartSsl() try {
   if (!IsSslStarted()) Start(kSslLibraryDirectory, true, true);
   return true;
} catch (std::runtime_error const& error) {
   Warning("%s\n", error.what());
   return false;
}

bool IsSslStarted() {
   return TheLayer().started;
}

bool LoadServerCertificate() {
   Layer& layer = TheLayer();
   char const* failure;
   {
      std::lock_guard guard(layer.lock);
      if (layer.serverCertificateLoaded) return true;
      failure = UseServerFiles(layer.context.get(), layer.serverFiles);
      layer.serverCertificateLoaded = !failure;
   }
   if (failure) {
      SSLPrintErrors();
      Warning("%s", failure);
   }
   return !failure;
}

Owned<SSL> NewSsl(SSL_CTX* context) {
   std::lock_guard guard(TheLayer().lock);
   return Owned<SSL>(__wrap_SSL_new(context));
}

int PeerCheckIndex() {
   return TheLayer().peerCheckIndex;
}

}

using namespace Tavrik::Lib;

void SSL_InitEx(SSLLibraryDirectoryFn* getDirectory, char const* defaultDirectory, char const* key,
                Bool useSystemLibraries, Bool versionCheck) {
   if (!IsSslStarted()) {
      HeapText const chosen(getDirectory ? getDirectory(defaultDirectory, key) : nullptr);
      StartOrPanic(getDirectory ? chosen.get() : defaultDirectory, useSystemLibraries,
                   versionCheck);
   }
   SetServerFiles({});
}

void SSL_Init(SSLLibraryDirectoryFn* getDirectory, char const* defaultDirectory, char const* key) {
   SSL_InitEx(getDirectory, defaultDirectory, key, true, true);
}

void SSL_Exit() {
   Layer& layer = TheLayer();
   std::lock_guard guard(layer.lock);
   if (!layer.started.exchange(false)) return;
   layer.context.reset();
   layer.serverFiles = {};
   layer.authorities = Authorities::kUnread;
   layer.serverCertificateLoaded = false;
}

SSL_CTX* SSL_DefaultContext() {
   Layer& layer = TheLayer();
   std::lock_guard guard(layer.lock);
   // Not at start-up: they take longer to read than all the rest, and most programs start OpenSSL
   // for their keys or for contexts of their own.
   if (layer.context && layer.authorities != Authorities::kRead) LoadAuthorities(layer);
   return layer.context.get();
}

void SSL_SetCerts(char const* certificatePath, char const* keyPath) {
   SetServerFiles({certificatePath, keyPath});
}

void SSL_SetCertChain(char const* const* texts, int count) {
   for (int i = 0; i < count; ++i) {
      if (!UseInChain(SSL_DefaultContext(), i, texts[i])) return;
   }
}
