#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include <tavrik/exception.h>
#include <tavrik/object.h>
#include <tavrik/service/logger.h>

// What a journal consists of: a header, then entries. Serialize returns the bytes that it wrote,
// and throws when they don't fit or a path, name or id is empty. Deserialize throws for all that a
// damaged file can hold; bytes that are left over, an entry without its time stamp and an id of
// length 0 are "Record is corrupt -- journal might be corrupt". An object is used by one thread at
// a time.
namespace Tavrik::Service {

// Every failure of the journal.
TAVRIK_EXCEPTION(JrnlException, Exception, "");

class TAVRIK_API JrnlHeader {
public:
   JrnlHeader() = default;
   JrnlHeader(JrnlHeader const&) = default;
   JrnlHeader(JrnlHeader&&) = default;
   JrnlHeader& operator=(JrnlHeader const&) = default;
   JrnlHeader& operator=(JrnlHeader&&) = default;
   virtual ~JrnlHeader() = default;

   virtual unsigned Serialize(char* buffer, unsigned bufferLen);
   // Returns the bytes read. After a failure the header has no data.
   virtual unsigned Deserialize(char* buffer, unsigned len);
   virtual bool CheckIntegrity();
   virtual bool CheckIntegrity(unsigned version, unsigned type);

   uint32_t _version = 0;
   uint32_t _type = 0;
   // The application's own.
   uint32_t _tag = 0;
   std::vector<char> _data;

   std::string _jrnlId;
};

// Each kind's CreateObject reads an entry from what follows the operation code in its record; the
// caller's first Ref owns it.
class TAVRIK_API BaseJrnlEntry : public virtual Object {
public:
   virtual ~BaseJrnlEntry() = default;

   virtual int GetOp() const = 0;
   virtual unsigned Serialize(char* buffer, unsigned bufferLen) = 0;
   // Whether the values make sense. Neither writing nor reading asks.
   virtual bool CheckIntegrity() = 0;
   // One line to the entry's logger, at level info.
   virtual void PrintEntry() = 0;
   virtual void Deserialize(char* buffer, unsigned len) = 0;

   // When the entry was first made, in seconds since 1970.
   uint32_t GetTimestamp() const { return _timestamp; }

protected:
   explicit BaseJrnlEntry(Logger* logger);

   // Each returns the bytes that it wrote or read. The first two are for the time stamp.
   unsigned BaseSerialize(char* buffer, unsigned bufferLen);
   unsigned BaseDeserialize(char* buffer, unsigned len);
   static unsigned SerializePrimitive(char* buffer, unsigned bufferLen, void const* value,
                                      unsigned size);
   static unsigned DeserializePrimitive(char* buffer, unsigned len, void* value, unsigned size);
   static unsigned SerializeString(char* buffer, unsigned bufferLen, std::string const& s);
   static unsigned DeserializeString(char* buffer, unsigned len, std::string& s);

   uint32_t _timestamp;
   Ref<Logger> _logger;
};

// Read, but never written by the library.
class TAVRIK_API JrnlBeginEntry : public BaseJrnlEntry, public ObjectImpl {
public:
   static constexpr int kOp = 1;
   explicit JrnlBeginEntry(Logger* logger) : BaseJrnlEntry(logger) {}
   static BaseJrnlEntry* CreateObject(Logger* logger, char* data, unsigned len);

   int GetOp() const override { return kOp; }
   // The buffer has exactly 4 bytes.
   unsigned Serialize(char* buffer, unsigned bufferLen) override;
   bool CheckIntegrity() override { return true; }
   void PrintEntry() override;
   void Deserialize(char* buffer, unsigned len) override;
};

class TAVRIK_API JrnlEndEntry : public BaseJrnlEntry, public ObjectImpl {
public:
   static constexpr int kOp = 2;
   explicit JrnlEndEntry(Logger* logger) : BaseJrnlEntry(logger) {}
   static BaseJrnlEntry* CreateObject(Logger* logger, char* data, unsigned len);

   int GetOp() const override { return kOp; }
   unsigned Serialize(char* buffer, unsigned bufferLen) override;
   bool CheckIntegrity() override { return true; }
   void PrintEntry() override;
   void Deserialize(char* buffer, unsigned len) override;

   bool _success = false;
};

// Cancels an earlier field entry.
class TAVRIK_API JrnlUndoFormerEntry : public BaseJrnlEntry, public ObjectImpl {
public:
   static constexpr int kOp = 3;
   explicit JrnlUndoFormerEntry(Logger* logger) : BaseJrnlEntry(logger) {}
   static BaseJrnlEntry* CreateObject(Logger* logger, char* data, unsigned len);

   int GetOp() const override { return kOp; }
   unsigned Serialize(char* buffer, unsigned bufferLen) override;
   bool CheckIntegrity() override { return _formerIndex >= 0; }
   void PrintEntry() override;
   void Deserialize(char* buffer, unsigned len) override;

   int32_t _formerIndex = -1;
};

class TAVRIK_API JrnlDirEntry : public BaseJrnlEntry, public ObjectImpl {
public:
   static constexpr int kOp = 4;
   explicit JrnlDirEntry(Logger* logger) : BaseJrnlEntry(logger) {}
   static BaseJrnlEntry* CreateObject(Logger* logger, char* data, unsigned len);

   int GetOp() const override { return kOp; }
   unsigned Serialize(char* buffer, unsigned bufferLen) override;
   bool CheckIntegrity() override { return !_dirpath.empty(); }
   void PrintEntry() override;
   void Deserialize(char* buffer, unsigned len) override;

   virtual void SetIsCreate(bool isCreate) { _isCreate = isCreate; }
   virtual bool IsCreate() const { return _isCreate; }
   virtual void SetDirpath(std::string const& dirpath) { _dirpath = dirpath; }
   virtual std::string GetDirpath() const { return _dirpath; }

private:
   std::string _dirpath;
   bool _isCreate = false;
};

// What the two stand for is up to the application. A file may hold any other number.
enum JrnlFileType : int32_t { kFirstJrnlFileType = 1, kSecondJrnlFileType = 2 };

class TAVRIK_API JrnlFileEntry : public BaseJrnlEntry, public ObjectImpl {
public:
   static constexpr int kOp = 5;
   // Takes any type.
   explicit JrnlFileEntry(Logger* logger, JrnlFileType type = {})
      : BaseJrnlEntry(logger), _filetype(type) {}
   static BaseJrnlEntry* CreateObject(Logger* logger, char* data, unsigned len);

   int GetOp() const override { return kOp; }
   unsigned Serialize(char* buffer, unsigned bufferLen) override;
   bool CheckIntegrity() override;
   void PrintEntry() override;
   void Deserialize(char* buffer, unsigned len) override;

   virtual JrnlFileType GetFiletype() const { return _filetype; }
   // One of the two; any other ends the process.
   virtual void SetFiletype(JrnlFileType type);
   virtual void SetFilepath(std::string const& filepath) { _filepath = filepath; }
   virtual std::string GetFilepath() const { return _filepath; }
   virtual void SetIsCreate(bool isCreate) { _isCreate = isCreate; }
   virtual bool IsCreate() const { return _isCreate; }

private:
   JrnlFileType _filetype;
   std::string _filepath;
   bool _isCreate = false;
};

// A value with a name.
class TAVRIK_API BaseJrnlFieldEntry : public BaseJrnlEntry {
public:
   unsigned Serialize(char* buffer, unsigned bufferLen) override;
   bool CheckIntegrity() override { return !_fieldname.empty(); }
   void PrintEntry() override;
   void Deserialize(char* buffer, unsigned len) override;

   virtual void SetFieldname(std::string const& fieldname) { _fieldname = fieldname; }
   virtual std::string GetFieldname() const { return _fieldname; }
   virtual unsigned SerializeValue(char* buffer, unsigned bufferLen) = 0;
   virtual unsigned DeserializeValue(char* buffer, unsigned len) = 0;
   virtual std::string FormatValue() = 0;

protected:
   using BaseJrnlEntry::BaseJrnlEntry;

private:
   std::string _fieldname;
};

class TAVRIK_API JrnlIntFieldEntry : public BaseJrnlFieldEntry, public ObjectImpl {
public:
   static constexpr int kOp = 6;
   explicit JrnlIntFieldEntry(Logger* logger) : BaseJrnlFieldEntry(logger) {}
   static BaseJrnlEntry* CreateObject(Logger* logger, char* data, unsigned len);

   int GetOp() const override { return kOp; }
   unsigned SerializeValue(char* buffer, unsigned bufferLen) override;
   unsigned DeserializeValue(char* buffer, unsigned len) override;
   std::string FormatValue() override { return std::to_string(_value); }

   virtual void SetIntValue(int value) { _value = value; }
   virtual int GetIntValue() const { return _value; }

private:
   int32_t _value = 0;
};

// Like every text of an entry, the value reads back up to its first NUL.
class TAVRIK_API JrnlStringFieldEntry : public BaseJrnlFieldEntry, public ObjectImpl {
public:
   static constexpr int kOp = 7;
   explicit JrnlStringFieldEntry(Logger* logger) : BaseJrnlFieldEntry(logger) {}
   static BaseJrnlEntry* CreateObject(Logger* logger, char* data, unsigned len);

   int GetOp() const override { return kOp; }
   bool CheckIntegrity() override {
      return BaseJrnlFieldEntry::CheckIntegrity() && !_value.empty();
   }
   unsigned SerializeValue(char* buffer, unsigned bufferLen) override;
   unsigned DeserializeValue(char* buffer, unsigned len) override;
   std::string FormatValue() override { return _value; }

   virtual void SetStringValue(std::string value) { _value = std::move(value); }
   virtual std::string GetStringValue() const { return _value; }

private:
   std::string _value;
};

class TAVRIK_API JrnlLongFieldEntry : public BaseJrnlFieldEntry, public ObjectImpl {
public:
   static constexpr int kOp = 8;
   explicit JrnlLongFieldEntry(Logger* logger) : BaseJrnlFieldEntry(logger) {}
   static BaseJrnlEntry* CreateObject(Logger* logger, char* data, unsigned len);

   int GetOp() const override { return kOp; }
   unsigned SerializeValue(char* buffer, unsigned bufferLen) override;
   unsigned DeserializeValue(char* buffer, unsigned len) override;
   std::string FormatValue() override { return std::to_string(_value); }

   virtual void SetLongValue(long long value) { _value = value; }
   virtual long long GetLongValue() const { return _value; }

private:
   int64_t _value = 0;
};

}
