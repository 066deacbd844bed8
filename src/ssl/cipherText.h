#pragma once

#include <cstddef>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

struct bio_st;

namespace Tavrik::Ssl {

// The raw bytes between OpenSSL and a wrapped stream. OpenSSL's BIO takes from the input or asks to
// retry, and appends to the output; it does no I/O. What is empty holds no memory.
class CipherText {
public:
   // The caller owns it; it is of use while this object lives.
   bio_st* CreateBio();

   // Only when OpenSSL has taken all earlier input. No bytes: the stream has ended.
   void SetInput(std::unique_ptr<char[]> bytes, int length);
   bool HasInput() const { return _input != nullptr; }
   bool HasInputEnded() const { return _inputLength == 0; }
   // Both -1 without input, both 0 after the end.
   int GetInputPosition() const { return _inputPosition; }
   int GetInputLength() const { return _inputLength; }

   // Output collects in a batch, and only one batch is being sent at a time.
   size_t GetBatchSize() const { return _batch.size(); }
   void ReserveBatch(size_t more) { _batch.reserve(_batch.size() + more); }
   // Only while nothing is being sent: the batch ends with the record of so many plain bytes.
   void MarkRecord(size_t plainSize) { _records.push_back({_batch.size(), plainSize}); }

   bool IsSending() const { return !_sending.empty(); }
   // The rest of what is being sent, or else the batch, which is being sent from now on. The bytes
   // stay where they are until Sent, whatever OpenSSL adds.
   std::string_view GetUnsent();
   // Returns how many plain bytes were in the records that are out now.
   size_t Sent(size_t count);

private:
   struct Record {
      size_t end;
      size_t plainSize;
   };

   static int BioRead(bio_st* bio, char* buffer, int length);
   static int BioWrite(bio_st* bio, char const* data, int length);
   int CopyRawData(char* buffer, int length);

   std::unique_ptr<char[]> _input;
   int _inputPosition = -1;
   int _inputLength = -1;

   std::string _batch;
   std::string _sending;
   size_t _sent = 0;
   std::vector<Record> _records;  // those that aren't out yet
};

}
