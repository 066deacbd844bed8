/*
 * Plays random histories of writes, mounts and unmounts on a chain of three databases, each
 * mounting paths of the one above, and checks that the copies end equal to their sources. Each
 * round takes random steps, mounts again what is unmounted, runs the poll objects until none has
 * work left, and only then compares. One generator per seed feeds all decisions, so the number and
 * order of draws are part of a history.
 */
#include <list>
#include <map>
#include <random>

#include "lib/qudbcnx/testPeers.h"

namespace Tavrik::Qudb {
namespace {

struct MountedPath {
   std::string remote, local;
   bool isMounted = false;
};

// A database that mounts from the one above it. All run on one thread, so that a seed repeats its
// history: while one waits for its peer, it moves those above it on.
class Chained : public TestPeer {
public:
   Chained(std::mt19937& dice, Chained* above, std::vector<MountedPath> mounts)
      : TestPeer(0), _dice(dice), _above(above), _mounts(std::move(mounts)) {
      // Without captures, so that it converts to a plain function pointer; it therefore finds the
      // waiting peer through _mounting, which Toggle sets before it mounts or unmounts.
      QudbWaitFn const wait = [](uint32_t* left) {
         _mounting->poll.Run();
         return int(--*left);
      };
      Qudb_SetCtxParam(ctx, QUDB_CTXPARAM_WAIT_FN, uintptr_t(wait));
      if (!above) return;
      RawPeer pair;
      above->Serve(std::move(pair.otherEnd));
      QudbPipe* const pipe = QudbPipe_AllocOnStreams(pair.socket.Release(), false);
      // Must be there before Qudb_AddConnectionEx, whose greeting already waits in BlockTimeout: a
      // missing key would give a null peer.
      _owners[pipe] = this;
      pipe->BlockTimeout = [](QudbPipe* pipe, int which, uint32_t) {
         unsigned const awaited = which == QUDB_BLOCK_READ ? QUDB_IO_READABLE : QUDB_IO_WRITE_IDLE;
         // A broken pipe ends the loop too, as it would never get ready.
         for (; !(pipe->GetIoState(pipe) & (awaited | QUDB_IO_BROKEN)); pipe->ProcessIO(pipe))
            _owners[pipe]->MoveOnAbove();
         return 0;
      };
      EXPECT_EQ(Qudb_AddConnectionEx(db, false, pipe, &poll, "peer", 0, _connection), 0);
      MountAll();
   }

   void Step() {
      if (Roll(3) == 0) {
         poll.Run();
      } else if (_above && Roll(20) == 0) {
         Toggle(_mounts[Roll(_mounts.size())]);
      } else {
         Write();
      }
   }

   void MountAll() {
      for (MountedPath& each : _mounts) {
         if (!each.isMounted) Toggle(each);
      }
   }

   void ExpectCopiesToBeTrue() const {
      for (MountedPath const& each : _mounts) {
         // No peer can be told of an element that is there, but not set.
         std::string theirs;
         std::istringstream lines(Contents(*_above, each.remote));
         for (std::string line; std::getline(lines, line);) {
            if (!line.ends_with("not set") || !IsElement(line.substr(0, line.find(' '))))
               theirs += line + '\n';
         }
         ASSERT_EQ(Contents(*this, each.local), theirs) << each.local;
      }
   }

private:
   size_t Roll(size_t sides) { return _dice() % sides; }

   // Picks the peer directly above, or with even chances one further up: from the bottom of three,
   // half the draws reach the top. A write there may wait in turn, but such nesting only climbs
   // the chain, so it ends.
   void MoveOnAbove() {
      Chained* other = _above;
      while (other->_above && Roll(2)) other = other->_above;
      Roll(8) ? void(other->poll.Run()) : other->Write();
   }

   void Toggle(MountedPath& mount) {
      _mounting = this;
      char const* const local = mount.local.c_str();
      ASSERT_EQ(mount.isMounted ? Qudb_Unmount(ctx, _connection, local, Roll(2))
                                : Qudb_Mount(ctx, _connection, mount.remote.c_str(), local, 30000),
                0);
      mount.isMounted = !mount.isMounted;
   }

   // Some of this is stale, or doesn't fit the schema here.
   void Write() {
      static constexpr char const* kPaths[] = {
         "", "x", "#1", "#1/x", "#1/wheel", "#1/wheel/#2", "#2/x", "#2", "wheel/#1"};
      // With a mount at hand, three of four transactions go below one of them, the others to
      // /car/.
      std::string const root =
         Roll(4) == 0 || !_above ? "/car/" : _mounts[Roll(_mounts.size())].local;
      Qudb_BeginTransaction(ctx);
      do {
         std::string const path = root + kPaths[Roll(std::size(kPaths))];
         if (Roll(2)) {
            Qudb_Unset(ctx, path.c_str());
         } else {
            Qudb_Set(ctx, path.c_str(), Roll(3) ? std::to_string(Roll(1000)).c_str() : nullptr);
         }
      } while (Roll(3) == 0);
      Roll(2) ? Qudb_EndTransaction(ctx, true) : Qudb_EndTransactionAsync(ctx, true, 1);
   }

   static inline std::map<QudbPipe*, Chained*> _owners;
   static inline Chained* _mounting;

   std::mt19937& _dice;
   Chained* const _above;
   std::vector<MountedPath> _mounts;
   char _connection[QUDB_MAX_PATH] = "";
};

TEST(RandomHistories, LeaveEveryCopyTrue) {
   std::vector<std::vector<MountedPath>> const chains[] = {
      // Mounts that overlap.
      {{{"/car/", "/m/"}, {"/car/#1/", "/n/"}}, {{"/m/", "/m/"}, {"/m/#1/wheel/", "/n/"}}},
      // A plain path at an element, and an element at a plain path.
      {{{"/a/", "/car/#1/"}, {"/car/#2/", "/n/"}}, {{"/car/", "/m/"}, {"/n/", "/n/"}}}};
   for (int seed = 1; seed <= 100 && !HasFailure(); ++seed) {
      SCOPED_TRACE(seed);
      std::mt19937 dice(seed);
      // A list never moves its elements, and each peer keeps a pointer to the one above.
      std::list<Chained> chain;
      chain.emplace_back(dice, nullptr, std::vector<MountedPath>());
      for (auto const& mounts : chains[seed % 2]) chain.emplace_back(dice, &chain.back(), mounts);
      for (int round = 0; round < 10 && !HasFailure(); ++round) {
         for (int i = 0; i < 30; ++i) std::next(chain.begin(), dice() % chain.size())->Step();
         for (Chained& each : chain) each.MountAll();
         // One peer's work can make work for another, so only a whole pass without a call shows
         // that all is told.
         for (int calls = 1; calls > 0;) {
            calls = 0;
            for (Chained& each : chain) calls += each.poll.Run();
         }
         for (Chained const& each : chain) each.ExpectCopiesToBeTrue();
      }
      while (chain.size() > 1) chain.pop_back();
   }
}

}
}
