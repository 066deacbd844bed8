#pragma once

#include <string>

#include <tavrik/lib/qudb/context.h>
#include <tavrik/qudb/error.h>

// Owns a context of a database, without a user. One thread at a time.
class TAVRIK_API QudbContext {
public:
   // Reads one value when it is converted, or throws QudbGetError. The context is borrowed.
   class TAVRIK_API ConstValue {
   public:
      ConstValue(QudbCtx* ctx, std::string path);
      operator int() const;

   private:
      QudbCtx* _ctx;
      std::string _path;
   };

   // Throws QudbError.
   explicit QudbContext(QudbDb* db);
   QudbContext(QudbContext const&) = delete;
   QudbContext& operator=(QudbContext const&) = delete;
   ~QudbContext();

   QudbCtx* Get() const { return _ctx; }
   ConstValue operator[](std::string const& path) const { return {_ctx, path}; }

private:
   QudbCtx* _ctx = nullptr;
};
