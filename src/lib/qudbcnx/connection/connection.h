#pragma once

#include <mutex>

#include "lib/qudb/context/context.h"
#include "lib/qudbcnx/connection/mountEntries.h"
#include "lib/qudbcnx/connection/record.h"
#include "lib/qudbcnx/protocol/sections.h"

namespace Tavrik::Qudb {

// One end of a connection, in the process that owns it: what both roles share. It is reached only
// through an Entered, whose mutex comes before the database's lock. A publisher's mutex may be held
// while a subscriber's is taken, when a peer writes what this database has mounted in its turn.
class Connection {
public:
   // Leaves nothing of itself in the database but the record.
   virtual ~Connection();

   // The whole of Qudb_AddConnection2Ex.
   static int Open(std::unique_ptr<Connection> connection, IQudbPipe2* pipe, IQudbPoll* poll,
                   char const* user, unsigned flags, char* outPath);
   // For the one who has taken it out of the table.
   static void Remove(std::unique_ptr<Connection> connection);

   QudbDb* Db() const { return _db.Get(); }
   ConnectionRecord& Record() const { return *_record; }

   // Any call but the removal.
   virtual int QudbCnxDoOp(Call& call) = 0;

   // Does all that can be done without waiting, and sees to it that it will be called again. A
   // failure closes the connection.
   int QudbCnxProcessIo();

protected:
   // A mount, or on a publisher a published path.
   struct Subscription {
      std::string local;
      std::string remote;         // the publisher's path
      bool awaitsSchema = false;  // what arrives for it until then is from an earlier mount
      bool hasContents = false;
      uint64_t mountId = 0;  // see ConnectionEntry
   };

   Connection(QudbDb* db, QudbCnx::Role role) : _db(db), _role(role) {}

   // The role's last step of opening.
   virtual int Start() = 0;
   // Just before the pipe goes.
   virtual void Stop() {}
   // Any section that the role accepts, except END.
   virtual int Receive(Section section, RowReader& reader) = 0;
   // Writes what has waited for the write side to be idle.
   virtual int WriteWhatWaits() = 0;
   // The two halves of a mount request.
   virtual int Mount(std::vector<MountEntry> const& entries) = 0;
   virtual int SendEnd(std::vector<std::string> const& remotePaths) = 0;
   // Undoes a subscription that has left the list. Under the database's lock.
   virtual void Withdraw(Subscription const& subscription, bool doUnset) = 0;

   void* Id() const { return reinterpret_cast<void*>(uintptr_t{_record->id}); }
   bool IsSending() const;

   // One section, which must be among `accepted`.
   int QudbCnxRecvSection(unsigned accepted, Section* received = nullptr);
   int QudbCnxStartSend();
   // Returns the code.
   int QudbCnxClose(int code);

   Subscription* FindSubscription(std::string_view local);
   void QudbCnxRemoveSubscriptions(PathSet const& localPaths, bool doUnset);
   void QudbCnxUpdateMountStateVal();

   // Runs `edit` in a transaction of `_admin`, within one hold of the lock, so that it can't be
   // stale. 1 without doing so when the element is gone.
   int EditElement(std::function<int()> const& edit);

   DbRef const _db;
   QudbCnx::Role const _role;
   ConnectionRecord* _record = nullptr;
   OwnedContext _ctx;    // acts for the peer, and doesn't hear of its own commits
   OwnedContext _admin;  // keeps the element, which is its current path; the policy isn't asked
   IQudbPipe2* _pipe = nullptr;  // null once closed
   IQudbPoll* _poll = nullptr;
   std::vector<Subscription> _subscriptions;  // oldest first
   unsigned _watchdogCount = 0;               // ticks that have found this send in flight

private:
   friend class Entered;
   friend bool BeginServing(void* id);
   friend bool EndServing(void* id);

   static void QudbCnxRecvDoneCb(void* id);
   static void QudbCnxSendDoneCb(void* id);
   static void QudbCnxCallback(uintptr_t connection, uintptr_t, QudbUpdateInfo*);

   int MakeRecord(char const* user, unsigned flags);
   int JoinDatabase();
   bool HasElement() const;
   std::string MountState(std::string_view below) const;
   void UnsetElement();

   void Complete(QudbPipe2CompletionType type);
   int Pump();
   int SendWhatWaits();
   void LookAtElement();
   int ReceiveEnd(RowReader& reader);

   void ServeMountRequest();
   int CarryOut(std::vector<MountEntry> const& entries);
   int WriteMountState();

   std::mutex _operationMutex;
   bool _isServing = false;       // under the table's mutex, like the next
   bool _mustServeAgain = false;  // there was another wake-up meanwhile
   bool _hasElementChanged = false;
   size_t _listed = 0;     // the entries of "mountState/val"
   size_t _unchanged = 0;  // how many of them, from the first on, are still right
};

std::unique_ptr<Connection> NewPublisher(QudbDb* db);
std::unique_ptr<Connection> NewSubscriber(QudbDb* db);

// The process's connections by the ids that callbacks carry.
uint32_t QudbCnxTableInsert(std::unique_ptr<Connection> connection);
// Only for a connection without references.
std::unique_ptr<Connection> QudbCnxTableRemove(uint32_t id);
// The same, if another process has asked for it; else null.
std::unique_ptr<Connection> TakeIfRemovalRequested(void* id);
// One thread at a time serves the calls of other processes. False when there is one, which will be
// told by EndServing, or when the connection is gone.
bool BeginServing(void* id);
// True when others have wanted to begin meanwhile.
bool EndServing(void* id);

// The one way into a connection: a reference, then the operation mutex. False when the connection
// is gone, or about to go.
class Entered {
public:
   explicit Entered(uint32_t id);
   explicit Entered(void* id) : Entered(uint32_t(reinterpret_cast<uintptr_t>(id))) {}
   ~Entered();
   Entered(Entered const&) = delete;
   Entered& operator=(Entered const&) = delete;

   explicit operator bool() const { return _connection; }
   Connection& operator*() const { return *_connection; }
   Connection* operator->() const { return _connection; }

private:
   Connection* const _connection;
};

}
