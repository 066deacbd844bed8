/*
 * Turns the journal header and the journal entries into flat byte records and back. An entry
 * record begins with a timestamp, followed by the fields of its type; the operation code is not
 * written here. For reading, a type's CreateObject makes an entry and has Deserialize fill it,
 * which throws if bytes are left over. A Serialize and its Deserialize must go through the fields
 * in the same order, since nothing in the bytes marks which field comes next.
 */
#include <tavrik/journal/entries.h>

#include <ctime>
#include <memory>

#include <tavrik/assert.h>
#include <tavrik/journal/basicFileOpsJournal.h>

#include "journal/recordBytes.h"

namespace Tavrik::Service {

namespace {

template <class Entry>
BaseJrnlEntry* Read(Logger* logger, char* data, unsigned len) {
   // The unique_ptr frees the entry if Deserialize throws; afterwards the caller owns the raw
   // pointer.
   auto entry = std::make_unique<Entry>(logger);
   entry->Deserialize(data, len);
   return entry.release();
}

void RefuseEmpty(std::string const& pathOrName) {
   // Runs before the first byte is written. Paths and field names come here; the value of a string
   // field is not checked.
   if (pathOrName.empty()) throw JrnlException("Serializing Invalid Journal Entry");
}

[[noreturn]] void ThrowShortHeader() {
   throw JrnlException("Buffer is too small to have a full record. Journal might be corrupt");
}

}

// The layout is version, type, tag, data length, data, id length, id and NUL. The buffer needs 21
// bytes more than data and id together.
unsigned JrnlHeader::Serialize(char* buffer, unsigned bufferLen) {
   TAVRIK_ASSERT(buffer && bufferLen > 0);
   if (_jrnlId.empty()) throw JrnlException("Serializing Invalid Header");
   RecordWriter out(buffer, bufferLen);
   out.Number(_version).Number(_type).Number(_tag);
   out.Number<uint32_t>(_data.size()).Bytes({_data.data(), _data.size()});
   return out.Text(_jrnlId).Used();
}

unsigned JrnlHeader::Deserialize(char* buffer, unsigned len) {
   TAVRIK_ASSERT(buffer && len > 0);
   constexpr unsigned kShortestHeader = 21;
   _data.clear();
   if (len < kShortestHeader) ThrowShortHeader();
   RecordReader in(buffer, len);
   _version = in.Number<uint32_t>();
   _type = in.Number<uint32_t>();
   _tag = in.Number<uint32_t>();

   auto const dataLength = in.Number<uint32_t>();
   // Compared by subtraction, which cannot wrap since len is at least 21, whereas dataLength + 21
   // could. With len 36 up to 15 bytes of data pass, which still leaves 5 for the id length and
   // one NUL.
   if (dataLength > len - kShortestHeader) ThrowShortHeader();
   std::string_view const data = in.Bytes(dataLength);

   auto const idLength = in.Number<uint32_t>();
   // The stored length includes the NUL, so a valid one is at least 1; 0 would make idLength - 1
   // wrap below.
   if (idLength == 0) ThrowCorruptRecord();
   if (idLength > in.Left()) ThrowShortHeader();
   std::string_view const id = in.Bytes(idLength);
   // The first NUL must be the last byte: abc is stored with length 4 and its NUL at index 3. This
   // lets the id be read as a C string below. A lone NUL passes and gives an empty id, which
   // CheckIntegrity rejects.
   if (id.find('\0') != idLength - 1)
      throw JrnlException("Unexpected character found in the header. Perhaps corrupt journal");
   in.ExpectEnd();

   _jrnlId = id.data();
   _data.assign(data.begin(), data.end());
   return in.Used();
}

bool JrnlHeader::CheckIntegrity() {
   return !_jrnlId.empty();
}

bool JrnlHeader::CheckIntegrity(unsigned version, unsigned type) {
   return CheckIntegrity() && _version == version && _type == type;
}

// The timestamp is the time of construction; for an entry that is read back, BaseDeserialize
// replaces it with the stored one.
BaseJrnlEntry::BaseJrnlEntry(Logger* logger) : _timestamp(time(nullptr)), _logger(logger) {
   TAVRIK_ASSERT(logger);
}

unsigned BaseJrnlEntry::BaseSerialize(char* buffer, unsigned bufferLen) {
   // A buffer that is too small is a caller's mistake and asserted; a short record in
   // BaseDeserialize is bad input and throws.
   TAVRIK_ASSERT(buffer && bufferLen >= sizeof _timestamp);
   return RecordWriter(buffer, bufferLen).Number(_timestamp).Used();
}

unsigned BaseJrnlEntry::BaseDeserialize(char* buffer, unsigned len) {
   TAVRIK_ASSERT(buffer);
   if (len < sizeof _timestamp) ThrowCorruptRecord();
   _timestamp = RecordReader(buffer, len).Number<uint32_t>();
   return sizeof _timestamp;
}

unsigned BaseJrnlEntry::SerializePrimitive(char* buffer, unsigned bufferLen, void const* value,
                                           unsigned size) {
   // Copies the value's bytes as they lie in memory, so they keep the machine's own byte order.
   return RecordWriter(buffer, bufferLen).Bytes({static_cast<char const*>(value), size}).Used();
}

unsigned BaseJrnlEntry::DeserializePrimitive(char* buffer, unsigned len, void* value,
                                             unsigned size) {
   return RecordReader(buffer, len).Bytes(size).copy(static_cast<char*>(value), size);
}

unsigned BaseJrnlEntry::SerializeString(char* buffer, unsigned bufferLen, std::string const& s) {
   return RecordWriter(buffer, bufferLen).Text(s).Used();
}

unsigned BaseJrnlEntry::DeserializeString(char* buffer, unsigned len, std::string& s) {
   RecordReader in(buffer, len);
   s = in.Text();
   return in.Used();
}

BaseJrnlEntry* JrnlBeginEntry::CreateObject(Logger* logger, char* data, unsigned len) {
   return Read<JrnlBeginEntry>(logger, data, len);
}

unsigned JrnlBeginEntry::Serialize(char* buffer, unsigned bufferLen) {
   // The timestamp is the whole record, so the caller must pass exactly its size.
   TAVRIK_ASSERT(bufferLen == sizeof _timestamp);
   return BaseSerialize(buffer, bufferLen);
}

void JrnlBeginEntry::Deserialize(char* buffer, unsigned len) {
   RecordReader(buffer, len, BaseDeserialize(buffer, len)).ExpectEnd();
}

void JrnlBeginEntry::PrintEntry() {
   TAVRIK_LOG(_logger, info, "\t\tPrinting JrnlBeginEntry");
}

BaseJrnlEntry* JrnlEndEntry::CreateObject(Logger* logger, char* data, unsigned len) {
   return Read<JrnlEndEntry>(logger, data, len);
}

unsigned JrnlEndEntry::Serialize(char* buffer, unsigned bufferLen) {
   // BaseSerialize runs first, as an argument, and its result sets the writer behind the
   // timestamp. The undo, directory and file entries do the same.
   RecordWriter out(buffer, bufferLen, BaseSerialize(buffer, bufferLen));
   return out.Flag(_success).Used();
}

void JrnlEndEntry::Deserialize(char* buffer, unsigned len) {
   RecordReader in(buffer, len, BaseDeserialize(buffer, len));
   _success = in.Flag();
   in.ExpectEnd();
}

void JrnlEndEntry::PrintEntry() {
   TAVRIK_LOG(_logger, info, "\t\tPrinting JrnlEndEntry: success: %1", _success);
}

BaseJrnlEntry* JrnlUndoFormerEntry::CreateObject(Logger* logger, char* data, unsigned len) {
   return Read<JrnlUndoFormerEntry>(logger, data, len);
}

unsigned JrnlUndoFormerEntry::Serialize(char* buffer, unsigned bufferLen) {
   RecordWriter out(buffer, bufferLen, BaseSerialize(buffer, bufferLen));
   return out.Number(_formerIndex).Used();
}

void JrnlUndoFormerEntry::Deserialize(char* buffer, unsigned len) {
   RecordReader in(buffer, len, BaseDeserialize(buffer, len));
   // Checked before reading so that a missing index gets this message.
   if (in.Left() < sizeof _formerIndex)
      throw JrnlException("Buffer is too small to have a valid entry");
   _formerIndex = in.Number<int32_t>();
   in.ExpectEnd();
}

void JrnlUndoFormerEntry::PrintEntry() {
   TAVRIK_LOG(_logger, info, "\t\tPrinting JrnlUndoFormerEntry: %1", _formerIndex);
}

BaseJrnlEntry* JrnlDirEntry::CreateObject(Logger* logger, char* data, unsigned len) {
   return Read<JrnlDirEntry>(logger, data, len);
}

unsigned JrnlDirEntry::Serialize(char* buffer, unsigned bufferLen) {
   RefuseEmpty(_dirpath);
   RecordWriter out(buffer, bufferLen, BaseSerialize(buffer, bufferLen));
   return out.Flag(_isCreate).Text(_dirpath).Used();
}

void JrnlDirEntry::Deserialize(char* buffer, unsigned len) {
   RecordReader in(buffer, len, BaseDeserialize(buffer, len));
   _isCreate = in.Flag();
   _dirpath = in.Text();
   in.ExpectEnd();
}

void JrnlDirEntry::PrintEntry() {
   TAVRIK_LOG(_logger, info, "\t\tPrinting JrnlDirEntry: dirpath: %1, isCreate: %2", _dirpath,
              _isCreate);
}

BaseJrnlEntry* JrnlFileEntry::CreateObject(Logger* logger, char* data, unsigned len) {
   return Read<JrnlFileEntry>(logger, data, len);
}

unsigned JrnlFileEntry::Serialize(char* buffer, unsigned bufferLen) {
   RefuseEmpty(_filepath);
   RecordWriter out(buffer, bufferLen, BaseSerialize(buffer, bufferLen));
   return out.Flag(_isCreate).Number<int32_t>(_filetype).Text(_filepath).Used();
}

void JrnlFileEntry::Deserialize(char* buffer, unsigned len) {
   RecordReader in(buffer, len, BaseDeserialize(buffer, len));
   _isCreate = in.Flag();
   // The cast accepts any number; whether it is a known file type is left to CheckIntegrity.
   _filetype = JrnlFileType(in.Number<int32_t>());
   _filepath = in.Text();
   in.ExpectEnd();
}

bool JrnlFileEntry::CheckIntegrity() {
   return BasicFileOpsJournal::IS_VALID_FILE_TYPE(_filetype) && !_filepath.empty();
}

void JrnlFileEntry::PrintEntry() {
   TAVRIK_LOG(_logger, info, "\t\tPrinting JrnlFileEntry: filetype: %1, filepath: %2, isCreate: %3",
              int32_t(_filetype), _filepath, _isCreate);
}

void JrnlFileEntry::SetFiletype(JrnlFileType type) {
   TAVRIK_ASSERT(BasicFileOpsJournal::IS_VALID_FILE_TYPE(type));
   _filetype = type;
}

// Writes what the field types have in common and leaves the value to SerializeValue. A field named
// count with the int 7 takes 4 bytes of timestamp, 4 + 6 for the name with its length and NUL, and
// 4 for the value: 18 in all.
unsigned BaseJrnlFieldEntry::Serialize(char* buffer, unsigned bufferLen) {
   RefuseEmpty(_fieldname);
   unsigned used = BaseSerialize(buffer, bufferLen);
   used += SerializeString(buffer + used, bufferLen - used, _fieldname);
   return used + SerializeValue(buffer + used, bufferLen - used);
}

void BaseJrnlFieldEntry::Deserialize(char* buffer, unsigned len) {
   unsigned used = BaseDeserialize(buffer, len);
   used += DeserializeString(buffer + used, len - used, _fieldname);
   // The value must use up the rest exactly. For an 18-byte int record used is 14 and the value
   // reports 4; with two stray bytes 4 is compared with 6 and the record is refused.
   if (DeserializeValue(buffer + used, len - used) != len - used) ThrowCorruptRecord();
}

void BaseJrnlFieldEntry::PrintEntry() {
   TAVRIK_LOG(_logger, info, "\t\tPrinting JrnlFieldEntry: fieldname: %1, value: %2", _fieldname,
              FormatValue());
}

BaseJrnlEntry* JrnlIntFieldEntry::CreateObject(Logger* logger, char* data, unsigned len) {
   return Read<JrnlIntFieldEntry>(logger, data, len);
}

unsigned JrnlIntFieldEntry::SerializeValue(char* buffer, unsigned bufferLen) {
   return RecordWriter(buffer, bufferLen).Number(_value).Used();
}

unsigned JrnlIntFieldEntry::DeserializeValue(char* buffer, unsigned len) {
   _value = RecordReader(buffer, len).Number<int32_t>();
   // Reports the fixed size and not len, so that Deserialize notices surplus bytes.
   return sizeof _value;
}

BaseJrnlEntry* JrnlStringFieldEntry::CreateObject(Logger* logger, char* data, unsigned len) {
   return Read<JrnlStringFieldEntry>(logger, data, len);
}

unsigned JrnlStringFieldEntry::SerializeValue(char* buffer, unsigned bufferLen) {
   return SerializeString(buffer, bufferLen, _value);
}

unsigned JrnlStringFieldEntry::DeserializeValue(char* buffer, unsigned len) {
   // The string carries its own length, so the result can be less than len, which Deserialize then
   // refuses.
   return DeserializeString(buffer, len, _value);
}

BaseJrnlEntry* JrnlLongFieldEntry::CreateObject(Logger* logger, char* data, unsigned len) {
   return Read<JrnlLongFieldEntry>(logger, data, len);
}

unsigned JrnlLongFieldEntry::SerializeValue(char* buffer, unsigned bufferLen) {
   return RecordWriter(buffer, bufferLen).Number(_value).Used();
}

// Takes 8 bytes, so a field named count with a long value makes a record of 22.
unsigned JrnlLongFieldEntry::DeserializeValue(char* buffer, unsigned len) {
   _value = RecordReader(buffer, len).Number<int64_t>();
   return sizeof _value;
}

}
