#include "http/httpSvc/servedFiles.h"

#include <algorithm>
#include <memory>
#include <vector>

#include <tavrik/reader.h>
#include <tavrik/stringUtil.h>
#include <tavrik/system/systemFactory.h>

#include "http/httpSvc/responseBuffer.h"
#include "http/httpSvc/responseImpl.h"

namespace Tavrik::Http {

NormalPath Normalize(std::string const& path) {
   NormalPath normal;
   normal.climbedInQuery = (path + '/').find("/../", path.find('?')) != path.npos;
   std::vector<std::string> segments, kept;
   StringUtil::Tokenize(path, segments, "/");
   for (std::string& segment : segments) {
      if (segment == ".") continue;
      if (segment != "..")
         kept.push_back(std::move(segment));
      else if (kept.empty())
         normal.climbedOut = true;
      else
         kept.pop_back();
   }
   for (std::string const& segment : kept) normal.path += '/' + segment;
   return normal;
}

namespace {

// Files are read in pieces of this size: large enough that system calls don't count, small enough
// that the memory is at hand.
constexpr size_t kPieceSize = 64 * 1024;

class FileCopy : public ObjectImpl {
public:
   FileCopy(std::string const& path, int64_t length, Response& response, Functor<void> const& done)
      : _left(length), _response(&response), _done(done) {
      System::GetSystemFactory()->CreateFileReader(path, _reader);
   }

   void Continue() {
      int64_t const pieceSize = std::min<int64_t>(std::min(kPieceSize, GetBlockSize()), _left);
      auto const piece = std::make_unique_for_overwrite<char[]>(pieceSize);
      while (_left > 0) {
         int const count = _reader->Read(piece.get(), int(std::min(_left, pieceSize)));
         if (count < 0) break;
         _left -= count;
         if (!WriteSome(*_response, piece.get(), count, MakeFunctor(this, &FileCopy::Continue)))
            return;
      }
      _done.Invoke();
   }

private:
   int64_t _left;
   Ref<Response> const _response;
   Functor<void> const _done;
   Ref<Reader> _reader;
};

}

void CopyFile(std::string const& path, int64_t length, Response& response,
              Functor<void> const& done) {
   if (length > 0)
      MakeRef<FileCopy>(path, length, response, done)->Continue();
   else
      done.Invoke();
}

}
