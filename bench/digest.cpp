// How fast a file is hashed; `openssl speed -bytes 16384 md5 sha1 sha256` is the measure.

#include <benchmark/benchmark.h>

#include <vector>

#include <tavrik/lib/digest.h>

namespace {

template <class Context, auto init, auto update>
void Digest(benchmark::State& state) {
   std::vector<char> const data(16384, 'x');
   Context context;
   init(&context);
   for (auto _ : state) update(&context, data.data(), data.size());
   state.SetBytesProcessed(state.iterations() * data.size());
}
BENCHMARK(Digest<MD5Context, MD5Init, MD5Update>)->Name("MD5");
BENCHMARK(Digest<SHA1Context, SHA1Init, SHA1Update>)->Name("SHA1");
BENCHMARK(Digest<SHA256Context, SHA256_Init, SHA256_Update>)->Name("SHA256");

}
