#pragma once

#include <optional>
#include <string>

#include <tavrik/service/logger.h>
#include <tavrik/system/guard.h>

#include "lib/ssl/owned.h"
#include "ssl/cipherText.h"
#include "ssl/handshakes.h"
#include "system/stream/streamBase.h"

namespace Tavrik::Ssl {

// One pump for handshakes, reads and writes: call OpenSSL under the lock, then move raw bytes
// without it. The wrapped stream's lock comes after ours.
//
// Private functions are called with the lock held, except the completions, which take it. Those
// that let it go for a while throw CanceledException when the stream has been closed meanwhile.
class SSLStreamImpl : public System::StreamBase, public virtual SSLStream {
public:
   SSLStreamImpl(Ref<System::Stream> stream, Lib::Owned<SSL> ssl, bool requestClientCert);

   std::string ToString() override;
   void GetBindingInfo(std::type_info const& type, Ref<System::BindingInfo>& local,
                       Ref<System::BindingInfo>& peer) override;
   void Close() override;
   void CloseNoLock() override;
   void EndOutput() override;
   void SendWithoutDelay() override;
   bool HasPeerLeft() override;
   size_t CountUnsent() override;
   std::shared_ptr<System::SharedDescriptor> HoldDescriptor() override;
   // For a debugger: prints the state to the standard output, without the lock.
   void DebugDump();

   int Read(char* buffer, int length) override;
   bool WaitReadable(int64_t microseconds) override;
   void AsyncRead(char* buffer, int length, ReadFunctor const& done) override;

   void Write(char const* buffer, int length) override;
   size_t WriteSome(std::span<std::string_view const> pieces) override;
   bool WaitWritable(int64_t microseconds) override;
   void AsyncWrite(char const* buffer, int length, WriteFunctor const& done) override;

   void SetVerifyPeer(std::string const& host, std::string const& thumbprint) override;
   void RequireChainCheck();
   void DoClientHandshake() override;
   void DoServerHandshake() override;
   void AsyncServerHandshake(System::LockableObject* stepLock, HandshakeFunctor const& done);

private:
   using Pieces = std::span<std::string_view const>;
   enum class Role { Client, Server };
   class AsyncHandshake;

   // The wrapped stream.
   static System::StreamBase* FindBase(System::Stream* stream);
   template <class Call>
   void CallWrapped(Call const& call);
   void CheckOpen() const;
   bool AwaitWrapped(AsyncState& direction, int64_t limit);
   void LimitIdleInput();
   void Receive();
   void SendSome();
   bool SendAll(int64_t limit);
   void Sent(size_t count);
   std::string ProcessError(Ref<Service::Logger> const& log, char const* function,
                            char const* operation, int result);

   // Reads and writes.
   void CheckOperation(AsyncState const& direction) const;
   template <class Work>
   auto RunSync(AsyncState& direction, Work const& work);
   void CheckRawResult(Exception* error) const;
   template <class Make>
   void FailSoon(Make const& make);
   void CompleteLater(bool isRead, int result, Exception* error, ReadFunctor const& read,
                      WriteFunctor const& write);

   std::optional<int> SSLRead(char* buffer, int length);
   std::optional<int> Decrypt(char* buffer, int length);
   void SendAnswers(size_t added);
   std::optional<int> ReadOrWait(char* buffer, int length, ReadFunctor const& done);
   void BIOReadDone(ReadFunctor& done, char* buffer, int length, Exception* error);

   void SSLWrite(Pieces pieces, size_t total);
   void TakeRestOfMessage();
   void PauseWriting(int64_t limit);
   bool PrepareOutput(Pieces pieces, size_t total);
   size_t CountWritten(size_t total);
   bool WriteOrWait(std::string_view data, WriteFunctor const& done);
   void BIOWriteDone(WriteFunctor& done, std::string_view data, size_t sent, Exception* error);

   // Handshakes.
   struct Progress {
      bool isOver = false;  // but for sending the output
      std::optional<std::string> failure;
   };
   void DoHandshake(Role role);
   void BeginHandshake(Role role);
   Progress StepHandshake(Role role);
   static Ref<Service::Logger> FailureLog(Role role);
   std::string DescribeFailure(Ref<Service::Logger> const& log, Role role, int result);
   bool ReceiveBefore(int64_t deadline);
   void TimeOutHandshake(Role role);
   void FailTransport(Role role, Progress& progress, char const* logFormat, Exception const& error);
   void EndHandshake(Role role, Progress const& progress);
   bool VerifiesServer() const;

   Ref<System::Stream> _stream;      // null once it is closed
   System::StreamBase* const _base;  // the same; null above a stream of the host's own kind
   CipherText _cipherText;
   Lib::Owned<SSL> _ssl;  // null once we are closed
   bool _hasFailed = false;
   bool _hasEndedOutput = false;  // quietly, which many peers answer with a fatal alert

   bool _bioReadCbRegistered = false;      // an asynchronous read waits for the wrapped stream
   std::optional<std::string> _readError;  // met behind bytes that had to be delivered first
   size_t _unsentAnswers = 0;              // output of reads
   int64_t _idleInput = 0;  // received since the last plain byte, less what was written
   int64_t _idleSince = 0;  // when that became more than nothing

   size_t _written = 0;     // plain bytes that are out, and that no write has reported yet
   int64_t _heldSince = 0;  // when OpenSSL first refused the next record; 0: it has not

   Role _role = Role::Client;  // in the last handshake
   bool const _requestClientCert;
   bool _requiresChain = false;
   bool _isHandshaking = false;
   bool _isEstablished = false;
   std::string _verifyHost;
   std::string _verifyThumbprint;
   std::string _handshakeTimeoutMsg;
   Ref<System::SSLBindingInfo> _peerBindingInfo;
};

template <class Call>
void SSLStreamImpl::CallWrapped(Call const& call) {
   CheckOpen();
   try {
      Ref<System::Stream> stream = _stream;
      System::Unguard unguard(*this);
      call(*std::exchange(stream, nullptr));
   } catch (Exception const&) {
      CheckOpen();
      throw;
   }
   CheckOpen();
}

}
