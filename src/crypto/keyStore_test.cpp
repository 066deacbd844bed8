/*
 * Composes store files byte by byte, loads them through CreateKeyStore and compares what Save
 * leaves on disk. Sized and Tag build the nested format, and the fixture keeps its file under the
 * one name "store" in a scratch directory. The cases cover merging with existing sections, damaged
 * input, targets that can't be saved to, long chains and stores made from parts.
 */
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <unistd.h>

#include <tavrik/crypto/keyStore.h>
#include <tavrik/crypto/readWrite.h>

#include "lib/misc/scratchDirectory.h"

namespace Tavrik::Crypto {
namespace {

// The size is given apart from the bytes so that it can lie: Sized("abc", 4) claims one byte more
// than follows.
std::string Sized(std::string const& bytes, int32_t size) {
   return std::string(reinterpret_cast<char*>(&size), 4) + bytes;
}
std::string Sized(std::string const& bytes) {
   return Sized(bytes, int32_t(bytes.size()));
}
std::string Tag(std::string text) {
   text.resize(256);
   return text;
}

std::string const kKey = Tag("--BEGIN PRIVATE KEY--"), kCertificate = Tag("--BEGIN CERTIFICATE--"),
                  kTrusted = Tag("--BEGIN TRUSTED CERTIFICATE--");

std::string TextOf(Blob* blob) {
   return blob ? std::string(blob->GetData(), blob->GetData() + blob->GetDataLen()) : "none";
}

class WordSizeKeyStore : public testing::Test {
protected:
   Ref<KeyStore> Load(std::string const& contents) {
      Ref<KeyStore> store;
      CreateKeyStore(directory.Write("store", contents), KEYSTORE_FILE, store);
      return store;
   }
   // The contents are on disk before Save runs, since Save merges into the file it finds.
   std::string SaveOver(Ref<KeyStore> const& store, std::string const& contents) {
      store->Save(directory.Write("store", contents), KEYSTORE_FILE);
      return directory.Read("store");
   }

   Lib::ScratchDirectory const directory;
};

TEST_F(WordSizeKeyStore, SavesWhatItHasLoadedBehindForeignSections) {
   // The explicit length 10 keeps the bytes behind the NUL. They must survive a save although the
   // tag ends at the NUL.
   std::string const foreign = Tag(std::string("other\0junk", 10)) + Sized("payload");
   std::string const key = kKey + Sized(Sized("key"));
   std::string const chain = kCertificate + Sized(Sized(Sized("leaf") + Sized("issuer")));
   std::string const trusted = kTrusted + Sized(Sized(Sized("a")) + Sized(Sized("b") + Sized("c")));
   // Reading stops at the first section with a tag, and a save drops the later ones as well.
   std::string const second = kCertificate + Sized(Sized(Sized("never read")));
   std::string const before = trusted + chain + foreign + second + key;

   auto const store = Load(before);
   EXPECT_EQ(TextOf(store->GetPrivateKey()->GetBlob()), "key");
   EXPECT_EQ(TextOf(store->GetCertificate()->GetParent()->GetBlob()), "issuer");
   EXPECT_EQ(store->GetTrustedCertificates().size(), 2u);
   // Root can give the file to another user and so sees whether Save restores the owner; anyone
   // else gives it to themselves.
   uid_t const owner = geteuid() == 0 ? 1000 : geteuid();
   ASSERT_EQ(chown((directory / "store").c_str(), owner, -1), 0);
   EXPECT_EQ(SaveOver(store, before), foreign + key + chain + trusted);
   struct stat status;
   ASSERT_EQ(stat((directory / "store").c_str(), &status), 0);
   EXPECT_EQ(status.st_mode & 0777, 0600u);
   EXPECT_EQ(status.st_uid, owner);

   // Parts without bytes leave the file's own alone; an empty list is written, and read again.
   auto const empty = Load("");
   EXPECT_EQ(TextOf(empty->GetPrivateKey()->GetBlob()), "none");
   std::string const after = SaveOver(empty, trusted + key + chain);
   EXPECT_EQ(after, key + chain + kTrusted + Sized(""));
   EXPECT_EQ(SaveOver(Load(after), after), after);
}

TEST_F(WordSizeKeyStore, DamageIsRefused) {
   // Here the frame of the section is broken. Even an empty store walks all sections when it puts
   // its trusted list, so it throws before it touches the file.
   for (std::string const& file : {kKey.substr(0, 100), kKey + "\1", kKey + Sized("abc", 4),
                                   kKey + Sized("", -1), kKey + Sized("", INT32_MAX)}) {
      EXPECT_THROW(Load(file), FileFormatException);
      EXPECT_THROW(SaveOver(Load(""), file), FileFormatException);
      EXPECT_EQ(directory.Read("store"), file);
   }
   // These sections are framed well, but the records inside aren't. In the certificate case the
   // blob claims 3 bytes and its chain holds 2; the "c" behind the chain must not be borrowed.
   for (std::string const& file :
        {kKey + Sized(""), kKey + Sized(Sized("abc", INT32_MAX)), kKey + Sized(Sized("abc", -4)),
         kCertificate + Sized(Sized(Sized("ab", 3)) + "c"), kTrusted + Sized(Sized("") + "x")})
      EXPECT_THROW(Load(file), InvalidArgumentException);
   EXPECT_THROW(Load("")->Save(directory / "missing", KEYSTORE_FILE), FileIONotFoundException);
   // The one entry is the "store" that Load wrote, so no temporary file is left behind.
   EXPECT_EQ(std::distance(std::filesystem::directory_iterator(directory.Path()), {}), 1);
}

// It would be gone for the whole host.
TEST_F(WordSizeKeyStore, ADeviceIsNotReplaced) {
   std::string const device = directory / "null";
   if (mknod(device.c_str(), S_IFCHR | 0666, makedev(1, 3)) != 0) GTEST_SKIP() << "needs root";
   EXPECT_THROW(Load("")->Save(device, KEYSTORE_FILE), FileIOException);
   EXPECT_TRUE(std::filesystem::is_character_file(device));
}

TEST_F(WordSizeKeyStore, LongChainDoesNotOverflowTheStack) {
   // Four zero bytes are one empty blob, so this is a leaf with 199,999 parents, destroyed when
   // the statement ends.
   EXPECT_TRUE(Load(kCertificate + Sized(Sized(std::string(4 * 200'000, 0)))));
}

TEST_F(WordSizeKeyStore, StoreFromPartsCopiesThemWithoutTheChain) {
   auto const loaded = Load(kKey + Sized(Sized("key")) + kCertificate +
                            Sized(Sized(Sized("leaf") + Sized("issuer"))));
   Certificate* const leaf = loaded->GetCertificate();
   Ref<KeyStore> store;
   EXPECT_THROW(CreateKeyStore(nullptr, leaf, {}, store), InvalidArgumentException);
   CreateKeyStore(loaded->GetPrivateKey(), leaf, {leaf->GetParent()}, store);
   EXPECT_EQ(TextOf(store->GetCertificate()->GetBlob()), "leaf");
   EXPECT_FALSE(store->GetCertificate()->GetParent());
   // The key and the leaf are copies, but the trusted entries are the caller's own objects, hence
   // the equal pointers.
   EXPECT_EQ(store->GetTrustedCertificates().front(), leaf->GetParent());
}

}
}
