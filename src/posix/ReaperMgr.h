#pragma once

namespace Tavrik::System {

// Collects the exit status of the process's children.
class ReaperMgr {
public:
   // Threads that the calling thread starts from now on never see SIGCHLD.
   static void BlockSigChild();
   // Stops collecting, once and for all.
   static void ShutdownSigHandler();
};

}
