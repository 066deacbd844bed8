/*
 * Parses and rewrites a store file held in memory. The file is a run of sections, each a 256-byte
 * tag field, a 32-bit size and a payload; a key's payload is one blob, a certificate's one chain
 * of blobs, and a trusted list's a run of chains. The constructor reads everything, Get decodes
 * the section with its tag, and Put replaces that section in _contents without touching the disk.
 * Save then writes _contents to a temporary file and renames it over the target, so a Put without
 * a Save has no effect on the file.
 */
#include "crypto/keystoreFile.h"

#include <fcntl.h>

#include <bit>
#include <cerrno>
#include <cstdio>

#include <tavrik/finally.h>
#include <tavrik/system/file.h>
#include <tavrik/system/systemFactory.h>

#include "crypto/fileForms.h"
#include "posix/descriptor.h"
#include "posix/file/fileError.h"
#include "posix/file/permissions.h"

namespace Tavrik::Crypto {

namespace {

constexpr std::string_view kKeyTag = "--BEGIN PRIVATE KEY--";
constexpr std::string_view kCertificateTag = "--BEGIN CERTIFICATE--";
constexpr std::string_view kTrustedTag = "--BEGIN TRUSTED CERTIFICATE--";
constexpr size_t kTagSize = 256;

static_assert(std::endian::native == std::endian::little, "the order of the file's integers");

// Sections, chains and blobs all are a size and that many bytes. Takes one from the front; nothing
// when it doesn't fit.
std::optional<std::string_view> TakeSized(std::string_view& rest) {
   int32_t size;
   if (rest.size() < sizeof(size)) return std::nullopt;
   // Copied because a size can start at an address that isn't aligned for an int32_t.
   std::memcpy(&size, rest.data(), sizeof(size));
   // Compares with what is left behind the size: with 7 bytes in rest and a size of 4, 4 > 3 gives
   // nothing. rest isn't moved then.
   if (size < 0 || size_t(size) > rest.size() - sizeof(size)) return std::nullopt;
   // The result points into the caller's buffer and is good just as long as that is.
   std::string_view const taken = rest.substr(sizeof(size), size);
   rest.remove_prefix(sizeof(size) + size);
   return taken;
}

void AppendSized(Lib::Secret& out, void const* bytes, size_t length) {
   // TakeSized reads a signed size, so a longer record couldn't be read back. The check comes
   // before anything is appended.
   if (length > INT32_MAX) throw InvalidArgumentException();
   int32_t const size = length;
   out.Append(&size, sizeof(size));
   out.Append(bytes, length);
}

// Views into the file's contents. whole spans tag field, size and payload, so a section can be
// copied on unchanged, including bytes that tag cuts off.
struct Section {
   std::string_view tag, payload, whole;
};

Section TakeSection(std::string_view& rest) {
   // Near the end of the file field may be shorter than 256 bytes. Nothing is left for the size
   // then, so a cut tag ends in the same exception as a bad size.
   std::string_view const before = rest, field = rest.substr(0, kTagSize);
   rest.remove_prefix(field.size());
   std::optional<std::string_view> const payload = TakeSized(rest);
   if (!payload) throw FileFormatException("");
   return {field.substr(0, field.find('\0')), *payload,
           before.substr(0, before.size() - rest.size())};
}

// For records inside a payload. A bad one is an invalid argument, whereas a bad section frame is a
// file format error.
std::string_view TakeRecord(std::string_view& rest) {
   if (std::optional<std::string_view> const record = TakeSized(rest)) return *record;
   throw InvalidArgumentException();
}

Ref<Blob> UnmarshalBlob(std::string_view& rest) {
   std::string_view const bytes = TakeRecord(rest);
   return MakeRef<BlobImpl>(reinterpret_cast<unsigned char const*>(bytes.data()), bytes.size());
}

// Takes one chain from rest. The first blob goes to the given certificate and each further one to
// a new parent of the one before. An empty chain leaves the certificate unchanged.
void UnmarshalCertificate(CertificateImpl* certificate, std::string_view& rest) {
   std::string_view chain = TakeRecord(rest);
   if (chain.empty()) return;
   certificate->SetBlob(UnmarshalBlob(chain).Get());
   // The certificate may still have parents from an earlier load, and a chain of one blob would
   // otherwise keep them.
   certificate->SetParent(nullptr);
   while (!chain.empty()) {
      Ref<CertificateImpl> const parent = MakeRef<CertificateImpl>();
      parent->SetBlob(UnmarshalBlob(chain).Get());
      certificate->SetParent(parent.Get());
      certificate = parent.Get();
   }
}

void MarshalBlob(Blob& blob, Lib::Secret& out) {
   AppendSized(out, blob.GetData(), blob.GetDataLen());
}

// Collects the blobs first because the size of the whole chain goes in front: blobs of 4 and 6
// bytes take 8 and 10 with their sizes, so the chain's size is 18. Certificates without a blob are
// skipped, and if none has one, nothing is written.
void MarshalCertificate(Certificate* certificate, Lib::Secret& out) {
   Lib::Secret chain;
   for (; certificate; certificate = certificate->GetParent())
      if (Blob* const blob = certificate->GetBlob()) MarshalBlob(*blob, chain);
   if (!chain.empty()) AppendSized(out, chain.data(), chain.size());
}

template <class Part>
void SavePart(std::string const& path, Part& part) {
   // Starts from the file as it is, so the sections of other parts are kept; the file has to exist
   // already.
   KeystoreFile file(path);
   file.Put(part);
   file.Save();
}

}

KeystoreFile::KeystoreFile(std::string const& path) : _path(path) {
   Ref<Reader> reader;
   System::GetSystemFactory()->CreateFileReader(path, reader);
   Lib::Secret piece(4096);
   // A negative count ends the loop; a count of zero doesn't.
   for (int count;
        (count = reader->Read(reinterpret_cast<char*>(piece.data()), piece.size())) >= 0;)
      _contents.Append(piece.data(), count);
}

// The first section with the tag wins, and what follows it isn't examined. The view points into
// _contents, so the next WriteKeystoreSection ends its life.
std::optional<std::string_view> KeystoreFile::ReadKeystoreSection(std::string_view tag) const {
   for (std::string_view rest = _contents.View(); !rest.empty();)
      if (Section const section = TakeSection(rest); section.tag == tag) return section.payload;
   return std::nullopt;
}

// Leaves out every section with this tag, duplicates included, and appends the new one at the end.
// The order of Put calls is therefore the order in the file. _contents is replaced last, so an
// exception on the way leaves it as it was.
void KeystoreFile::WriteKeystoreSection(std::string_view tag, Lib::Secret const& payload) {
   Lib::Secret contents;
   for (std::string_view rest = _contents.View(); !rest.empty();)
      if (Section const section = TakeSection(rest); section.tag != tag)
         contents.Append(section.whole);
   contents.Append(tag);
   // Fills the tag field up to its fixed width: the 21 characters of kKeyTag get 235 more.
   contents.Resize(contents.size() + kTagSize - tag.size());
   AppendSized(contents, payload.data(), payload.size());
   _contents = std::move(contents);
}

void KeystoreFile::Get(PrivateKeyImpl& key) const {
   if (auto payload = ReadKeystoreSection(kKeyTag)) key.SetBlob(UnmarshalBlob(*payload).Get());
}

void KeystoreFile::Get(CertificateImpl& certificate) const {
   if (auto payload = ReadKeystoreSection(kCertificateTag))
      UnmarshalCertificate(&certificate, *payload);
}

void KeystoreFile::Get(TrustedCertificatesImpl& list) const {
   // A missing section and an empty one both mean no rounds. Each round takes one chain off rest,
   // which is how the loop ends.
   for (std::string_view rest = ReadKeystoreSection(kTrustedTag).value_or(""); !rest.empty();) {
      Ref<CertificateImpl> const chain = MakeRef<CertificateImpl>();
      UnmarshalCertificate(chain.Get(), rest);
      list.SetCert(chain.Get());
   }
}

void KeystoreFile::Put(PrivateKeyImpl& key) {
   if (!key.GetBlob()) return;
   Lib::Secret payload;
   MarshalBlob(*key.GetBlob(), payload);
   WriteKeystoreSection(kKeyTag, payload);
}

void KeystoreFile::Put(CertificateImpl& certificate) {
   if (!certificate.GetBlob()) return;
   Lib::Secret payload;
   MarshalCertificate(&certificate, payload);
   WriteKeystoreSection(kCertificateTag, payload);
}

// An empty list is written too, as a tag field and a zero size (260 bytes). Otherwise the old
// entries would stay in the file.
void KeystoreFile::Put(TrustedCertificatesImpl& list) {
   Lib::Secret payload;
   for (Ref<Certificate> const& chain : list.GetCertList())
      MarshalCertificate(chain.Get(), payload);
   WriteKeystoreSection(kTrustedTag, payload);
}

void KeystoreFile::Save() const {
   Ref<System::File> file;
   System::GetSystemFactory()->GetFile(_path, file);
   std::string const target = file->GetAbsolutePath();
   // The rename would put a regular file in place of whatever has this name, even a device, so
   // this comes before anything is created.
   System::CheckReplaceable(target);
   // Beside the target, because rename can't cross file systems. mkostemp replaces the X
   // characters in this string, and the later calls need the resulting name.
   std::string temporary = target + ".XXXXXX";
   System::Descriptor const written(mkostemp(temporary.data(), O_CLOEXEC));  // mode 0600
   if (!written.IsOpen()) System::ThrowFileErrnoException(_path, errno);
   Finally remove([&] { unlink(temporary.c_str()); });
   System::Permissions old;
   // The new file belongs to the running user, so a save by root would otherwise take the store
   // away from its owner.
   if (old.ReadFile(target.c_str())) old.GiveOwner(written.Get());
   if (int const error = System::WriteAll(written.Get(), _contents.c_str(), int(_contents.size())))
      System::ThrowFileErrnoException(_path, error);
   // The data has to reach the disk before the name changes hands, or a crash could leave the
   // target's name on an incomplete file.
   if (fsync(written.Get()) != 0 || rename(temporary.c_str(), target.c_str()) != 0)
      System::ThrowFileErrnoException(_path, errno);
   // After the rename the temporary name is gone, so there is nothing to unlink.
   remove.Dismiss();
}

// This form has no use for the password. The parts copy their bytes, so they outlive the temporary
// KeystoreFile.
void PrivateKeyReadWriteKeystoreImpl::Read(std::string const& path, std::string const&,
                                           PrivateKeyImpl* key) {
   KeystoreFile(path).Get(*key);
}

void PrivateKeyReadWriteKeystoreImpl::Write(std::string const& path, std::string const&,
                                            PrivateKeyImpl* key) {
   SavePart(path, *key);
}

void CertificateReadWriteKeystoreImpl::Read(std::string const& path, std::string const&,
                                            CertificateImpl* certificate) {
   KeystoreFile(path).Get(*certificate);
}

void CertificateReadWriteKeystoreImpl::Write(std::string const& path, std::string const&,
                                             CertificateImpl* certificate) {
   SavePart(path, *certificate);
}

void TrustedCertificatesReadWriteKeystoreImpl::Read(std::string const& path, std::string const&,
                                                    TrustedCertificatesImpl* list) {
   KeystoreFile(path).Get(*list);
}

void TrustedCertificatesReadWriteKeystoreImpl::Write(std::string const& path, std::string const&,
                                                     TrustedCertificatesImpl* list) {
   SavePart(path, *list);
}

}
