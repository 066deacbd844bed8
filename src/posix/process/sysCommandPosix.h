#pragma once

#include <array>

#include <tavrik/service/logger.h>

#include "system/process/sysCommandBase.h"

namespace Tavrik::System {

class SysCommandPosix : public SysCommandBase {
public:
   SysCommandPosix();
   // For a child of this process that was started elsewhere: waits for it and signals its group,
   // but has no pipes.
   explicit SysCommandPosix(int pid);
   ~SysCommandPosix() override;

   bool Invoke(bool mergeOutput) override;
   bool WaitForExit(int seconds) override;
   bool IsDone() override;
   void GetReadStream(CommandStream stream, Ref<Stream>& out) override;
   void GetWriteStream(Ref<Stream>& out) override;
   std::string ToString() override;

   int GetPid() const { return _pid; }
   // The reaper calls it under its lock, once for each child: the child has ended.
   void SetStatus(int waitStatus);

protected:
   bool ReadInt(CommandStream stream, char* buffer, int size, int& count) override;
   void CloseInt(CommandStream stream) override;
   bool WriteInt(std::string const& text) override;
   bool KillInt() override;
   void SetBlockingStateInt(CommandStream stream, bool blocking) override;
   bool GetBlockingStateInt(CommandStream stream) override;
   void ReleaseResourcesInt() override;
   unsigned MaxPathLengthAllowed() const override { return 4096; }

private:
   class Pipe;
   // This process's ends, by the stream whose pipe it is.
   using Pipes = std::array<Ref<Pipe>, 3>;

   std::string FindObstacle() const;
   std::string Start(bool mergeOutput);
   pid_t Launch(std::array<int, 3> const& descriptors);
   // Null when there is none.
   Ref<Pipe> GetPipe(CommandStream stream) const;
   void SwapPipes(Pipes& pipes);

   Ref<Service::Logger> const _log;
   std::atomic<int> _pid = -1;
   mutable NativeMutex _pipesLock;
   Pipes _pipes;
};

}
