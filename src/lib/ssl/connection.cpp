/*
 * Carries a byte stream over a descriptor, as plain bytes until a handshake succeeds and through
 * TLS from then on. The record's state steers this: SslConnectWithin and SSL_Accept move it to
 * kEncrypted or kFailed, and SSL_Read and SSL_Write use the bare descriptor, use OpenSSL or refuse
 * accordingly. Handshakes, reads and writes go through Call, which keeps the result and errno
 * together, and SSLHandleError turns a failure into an errno for the caller. SSL_Shutdown ends the
 * record's life.
 */
#include "lib/ssl/connection.h"

#include <fcntl.h>
#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <new>
#include <optional>

#include <tavrik/lib/log.h>

#include "lib/misc/fatal.h"
#include "lib/ssl/certificate.h"
#include "lib/ssl/context.h"
#include "lib/ssl/peerCheck.h"
#include "lib/ssl/start.h"
#include "main/logger/loggedText.h"
#include "posix/descriptor.h"

using namespace Tavrik::Lib;

struct SSLSocketRecord {
   // Nothing leaves kFailed: after a broken handshake the stream must not fall back to plain
   // bytes.
   enum class State { kPlain, kEncrypted, kFailed };

   int const descriptor;
   bool const ownsDescriptor;
   // Set by SslConnectWithin; SSL_Shutdown needs it to decide about input that nobody has read.
   bool isClient = false;
   State state = State::kPlain;
   // Null until a handshake begins.
   Owned<SSL> ssl;
   int maxVersion = 0;  // 0: the context's
};

namespace {

using State = SSLSocketRecord::State;
using Clock = std::chrono::steady_clock;

// Bounds the whole client handshake, not each wait in it. SSL_Accept has no such limit.
constexpr std::chrono::seconds kHandshakeLimit{120};

// What became of one call that may read or write.
struct Outcome {
   int result;
   int kind;  // SSL_ERROR_...
   int systemError;

   // Either kind can follow any call, as TLS may have to write in order to read, and the reverse.
   bool MustWait() const { return kind == SSL_ERROR_WANT_READ || kind == SSL_ERROR_WANT_WRITE; }
};

// The argument types are deduced from the function and from the call, and both must agree exactly;
// a size_t length would not compile where OpenSSL takes an int.
template <class... Arguments>
Outcome Call(int (*function)(SSL*, Arguments...), SSL* ssl, Arguments... arguments) {
   // SSL_get_error would blame this call for whatever others have left in the thread's queue.
   __wrap_ERR_clear_error();
   // Makes a systemError of 0 mean that the system has reported nothing.
   errno = 0;
   int const result = function(ssl, arguments...);
   int const systemError = errno;
   return {result, result > 0 ? SSL_ERROR_NONE : __wrap_SSL_get_error(ssl, result), systemError};
}

// Logs the failure and says in errno what it was.
void SSLHandleError(Outcome const& outcome) {
   if (outcome.kind == SSL_ERROR_SSL) Warning("SSL: Unknown SSL Error\n");
   SSLPrintErrors();
   if (outcome.MustWait()) {
      // Callers such as OvlHostStartIo take EAGAIN as a sign to try again later.
      errno = EAGAIN;
   } else {
      // A reset connection keeps its ECONNRESET. A protocol error, or a failure without an errno,
      // becomes EIO.
      errno = outcome.kind != SSL_ERROR_SSL && outcome.systemError ? outcome.systemError : EIO;
   }
}

// Returns false so that callers can pass its result straight on.
bool FailHandshake(SSLSocketRecord& record, char const* warning) {
   SSLPrintErrors();
   Warning("%s", warning);
   record.state = State::kFailed;
   return false;
}

bool BindDescriptor(SSLSocketRecord& record) {
   return __wrap_SSL_set_fd(record.ssl.get(), record.descriptor) ||
          FailHandshake(record, "Error setting fd for SSL connection\n");
}

// Makes a descriptor non-blocking for as long as it lives.
class NonBlocking {
public:
   // The flag belongs to the open file, so duplicates of the descriptor, in other processes too,
   // are non-blocking until the destructor restores the flags.
   explicit NonBlocking(int descriptor)
      : _descriptor(descriptor), _flags(fcntl(descriptor, F_GETFL)) {
      if (WasBlocking()) fcntl(_descriptor, F_SETFL, _flags | O_NONBLOCK);
   }
   ~NonBlocking() {
      if (WasBlocking()) fcntl(_descriptor, F_SETFL, _flags);
   }
   NonBlocking(NonBlocking const&) = delete;
   NonBlocking& operator=(NonBlocking const&) = delete;

private:
   // False when the flags could not be read or already had O_NONBLOCK. The destructor thus undoes
   // only what the constructor did.
   bool WasBlocking() const { return _flags != -1 && !(_flags & O_NONBLOCK); }

   int const _descriptor;
   int const _flags;
};

// Tries at least once, even when the deadline has passed. When time runs out, the last outcome
// still says that it must wait, which SslConnectWithin counts as a failure.
Outcome ConnectUntil(Clock::time_point deadline, SSLSocketRecord& record) {
   NonBlocking const nonBlocking(record.descriptor);
   for (;;) {
      Outcome const outcome = Call(__wrap_SSL_connect, record.ssl.get());
      // Rounded up: 0.4 ms left count as 1, where rounding down would give up early.
      auto const left = std::chrono::ceil<std::chrono::milliseconds>(deadline - Clock::now());
      if (!outcome.MustWait() || left.count() <= 0) return outcome;
      pollfd wanted{record.descriptor,
                    short(outcome.kind == SSL_ERROR_WANT_READ ? POLLIN : POLLOUT)};
      // The result doesn't matter. After a timeout, a signal or an error the next SSL_connect
      // finds out how things stand, and the fixed deadline keeps repeats from adding time.
      poll(&wanted, 1, int(left.count()));
   }
}

int AtMostIntMax(size_t length) {
   return int(std::min<size_t>(length, INT_MAX));
}

// Our peers shut down quietly. OpenSSL 3 takes that for a failure in the contexts of others.
bool HasPeerLeftQuietly() {
   // Only peeks, so that the error stays in the queue for SSLPrintErrors.
   return ERR_GET_REASON(__wrap_ERR_peek_error()) == SSL_R_UNEXPECTED_EOF_WHILE_READING;
}

// 0 is the end, except after a fatal alert.
ssize_t CountOf(Outcome const& outcome) {
   if (outcome.result >= 0 && (outcome.kind != SSL_ERROR_SSL || HasPeerLeftQuietly()))
      return outcome.result;
   SSLHandleError(outcome);
   return -1;
}

ssize_t RefuseAfterFailedHandshake() {
   errno = EPERM;
   return -1;
}

}

bool Tavrik::Lib::SslConnectWithin(std::chrono::milliseconds limit, SSLSocketRecord& record,
                                   SSLVerifyParam* param, SSL_CTX* context) {
   AssertBug(IsSslStarted(), 37562);
   if (record.state == State::kFailed) return false;
   record.ssl = NewSsl(context);
   if (!record.ssl) return FailHandshake(record, "Error creating sslCnx from ctx\n");
   record.isClient = true;
   __wrap_SSL_set_connect_state(record.ssl.get());
   // Set on this connection alone, not on the context, which others may share.
   if (record.maxVersion != 0) {
      __wrap_SSL_ctrl(record.ssl.get(), SSL_CTRL_SET_MAX_PROTO_VERSION, record.maxVersion, nullptr);
   }
   if (!BindDescriptor(record)) return false;

   std::optional<PeerCheck> check;
   // Set up before the handshake and confirmed after it. Without a param there is no check of the
   // peer here.
   if (param) check.emplace(record.ssl.get(), *param);
   Outcome const outcome = ConnectUntil(Clock::now() + limit, record);
   if (outcome.result < 0) SSLHandleError(outcome);
   // A handshake that OpenSSL accepts still fails when the check does not confirm the peer.
   if (outcome.kind != SSL_ERROR_NONE || (check && !check->Confirm())) {
      return FailHandshake(record, "SSL: connect failed\n");
   }
   record.state = State::kEncrypted;
   return true;
}

void Tavrik::Lib::LimitToTls12(SSLSocketRecord& record) {
   // Has an effect only before SslConnectWithin; SSL_Accept does not look at it.
   record.maxVersion = TLS1_2_VERSION;
}

SSLSocketRecord* SSL_New(int descriptor, Bool ownsDescriptor) {
   // Neither write() on a plain descriptor nor OpenSSL's own writes suppress SIGPIPE.
   Tavrik::System::IgnoreBrokenPipes();
   auto const record = new (std::nothrow) SSLSocketRecord{descriptor, bool(ownsDescriptor)};
   if (!record) PanicMemAlloc();
   return record;
}

int SSL_Shutdown(SSLSocketRecord* record) {
   // Frees the record on each way out, so the caller's pointer is dead afterwards.
   std::unique_ptr<SSLSocketRecord> const owner(record);
   if (record->state == State::kEncrypted) {
      // The error queue belongs to the thread, so it is emptied again after the call. SSL_shutdown
      // is called once, without waiting for the peer's answer.
      __wrap_ERR_clear_error();
      __wrap_SSL_shutdown(record->ssl.get());
      __wrap_ERR_clear_error();
   }
   record->ssl.reset();
   // A borrowed descriptor stays open with its input untouched. For an owned one unread input
   // matters: closing a TCP socket that still has some resets the connection, and the peer can
   // lose what was sent last.
   if (!record->ownsDescriptor) return 0;
   // Nobody else can know of the server's tickets, which only OpenSSL reads. But what clients send
   // may be for another process: a server can fork and leave the connection to its child.
   if (record->isClient && record->state == State::kEncrypted)
      Tavrik::System::DropArrived(record->descriptor);
   return close(record->descriptor);
}

int SSL_GetFd(SSLSocketRecord const* record) {
   return record->descriptor;
}

Bool SSL_ConnectAndVerifyWithContext(SSLSocketRecord* record, SSLVerifyParam* param,
                                     SSL_CTX* context) {
   return SslConnectWithin(kHandshakeLimit, *record, param, context);
}

Bool SSL_ConnectAndVerify(SSLSocketRecord* record, SSLVerifyParam* param) {
   return SSL_ConnectAndVerifyWithContext(record, param, SSL_DefaultContext());
}

Bool SSL_Connect(SSLSocketRecord* record) {
   Warning("SSL_Connect: SECURITY WARNING: Should use SSL_ConnectAndVerify instead\n");
   return SSL_ConnectAndVerify(record, nullptr);
}

Bool SSL_Accept(SSLSocketRecord* record) {
   // The certificate must be loaded before NewSsl, as an SSL takes over its context's certificate
   // when it is made.
   if (record->state == State::kFailed || !LoadServerCertificate()) {
      record->state = State::kFailed;
      return false;
   }
   record->ssl = NewSsl(SSL_DefaultContext());
   if (!record->ssl) return FailHandshake(*record, "Error Creating SSL connection structure\n");
   __wrap_SSL_set_accept_state(record->ssl.get());
   if (!BindDescriptor(*record)) return false;

   Outcome const outcome = Call(__wrap_SSL_accept, record->ssl.get());
   // There is no waiting here. On a non-blocking descriptor the handshake may still be under way
   // when this returns true, and the first SSL_Read or SSL_Write goes on with it.
   if (outcome.kind != SSL_ERROR_NONE && !outcome.MustWait()) {
      SSLHandleError(outcome);
      return FailHandshake(*record, "SSL: accept failed\n");
   }
   record->state = State::kEncrypted;
   return true;
}

Bool SSL_CheckCert(SSLSocketRecord* record, char const* hostName, Bool allowSelfSigned) {
   SSL* const ssl = record->ssl.get();
   // OpenSSL also reports X509_V_OK when the peer has sent no certificate, so the check for null
   // below is needed as well.
   if (long const result = ssl ? __wrap_SSL_get_verify_result(ssl) : X509_V_OK;
       result != X509_V_OK) {
      bool const selfSigned = result == X509_V_ERR_DEPTH_ZERO_SELF_SIGNED_CERT ||
                              result == X509_V_ERR_SELF_SIGNED_CERT_IN_CHAIN;
      // allowSelfSigned excuses these two results alone: an expired certificate still fails, and
      // the host must match in any case.
      if (!selfSigned || !allowSelfSigned) {
         Warning("SSL: Peer certificate does not verify (%d)\n", int(result));
         return false;
      }
      Warning("SSL: Self signed certificate in chain\n");
   }
   // A peer whose handshake failed has not shown that the certificate is its own.
   X509* const peer =
      record->state == State::kEncrypted ? __wrap_SSL_get0_peer_certificate(ssl) : nullptr;
   if (!peer) {
      Warning("SSL: Could not get the peer certificate\n");
      return false;
   }
   if (CertificateMatchesHost(peer, hostName)) return true;
   // The common name is the peer's own text and may contain NULs, hence LoggedText.
   Warning("SSL: Peer common name does not match host (%s != %s)!\n",
           Tavrik::LoggedText(CommonNameOf(peer)).c_str(), hostName);
   return false;
}

ssize_t SSL_Read(SSLSocketRecord* record, void* buffer, size_t length) {
   if (record->state == State::kFailed) return RefuseAfterFailedHandshake();
   // An interrupted read comes back as -1 with EINTR; the retry is the caller's, as in
   // OvlHostStartIo.
   if (record->state == State::kPlain) return read(record->descriptor, buffer, length);
   return CountOf(Call(__wrap_SSL_read, record->ssl.get(), buffer, AtMostIntMax(length)));
}

ssize_t SSL_Write(SSLSocketRecord* record, void const* buffer, size_t length) {
   if (record->state == State::kFailed) return RefuseAfterFailedHandshake();
   if (record->state == State::kPlain) return write(record->descriptor, buffer, length);
   return CountOf(Call(__wrap_SSL_write, record->ssl.get(), buffer, AtMostIntMax(length)));
}

// Counts bytes that OpenSSL has already decrypted. Polling the descriptor doesn't show them, so a
// caller that is about to wait has to ask here first.
int SSL_Pending(SSLSocketRecord const* record) {
   return record->state == State::kEncrypted ? __wrap_SSL_pending(record->ssl.get()) : 0;
}
