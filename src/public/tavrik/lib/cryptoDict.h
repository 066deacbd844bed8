#pragma once

#include <tavrik/lib/crypto.h>

// Named texts in the order of their first setting, with the text form "a=1:b=2" that all formats of
// the cryptography library are built on. Names are compared exactly. Everything is wiped when it
// goes.
struct CryptoDict;
struct CryptoDictIterator;

extern "C" {

// An empty text that stands for "no such name": compare addresses.
extern TAVRIK_API char const CryptoDict_NotFound[1];

TAVRIK_API CryptoError CryptoDict_Create(CryptoDict** dict);
// Takes null.
TAVRIK_API void CryptoDict_Free(CryptoDict* dict);

TAVRIK_API CryptoError CryptoDict_Set(CryptoDict* dict, char const* name, char const* value);
TAVRIK_API CryptoError CryptoDict_SetUint32(CryptoDict* dict, char const* name, uint32_t value);
TAVRIK_API CryptoError CryptoDict_SetBase64(CryptoDict* dict, char const* name, void const* data,
                                            size_t size);
// Whether setting or importing ever ran out of memory.
TAVRIK_API Bool CryptoDict_HadSetError(CryptoDict const* dict);

// The dictionary's own text, or CryptoDict_NotFound.
TAVRIK_API char const* CryptoDict_Get(CryptoDict const* dict, char const* name);
// A missing name gives CRYPTO_ERROR_NAME. Numbers are decimal, hexadecimal after "0x" or octal
// after "0"; the data is new.
TAVRIK_API CryptoError CryptoDict_GetUint32(CryptoDict const* dict, char const* name,
                                            uint32_t* value);
TAVRIK_API CryptoError CryptoDict_GetBase64(CryptoDict const* dict, char const* name, void** data,
                                            size_t* size);

// A new text: one line, or a line for each entry. `size` doesn't count the NUL.
TAVRIK_API CryptoError CryptoDict_Export(CryptoDict const* dict, Bool newlines, char** text,
                                         size_t* size);
// Reads either form; of two entries with one name the later wins.
TAVRIK_API CryptoError CryptoDict_Import(CryptoDict* dict, char const* text, size_t size);
TAVRIK_API CryptoError CryptoDict_CreateAndImport(char const* text, size_t size, CryptoDict** dict);

// Null when memory ran out. Names and values stay the dictionary's.
TAVRIK_API CryptoDictIterator* CryptoDictIterator_Create(CryptoDict const* dict);
TAVRIK_API Bool CryptoDictIterator_HasNext(CryptoDictIterator const* iterator);
TAVRIK_API Bool CryptoDictIterator_Next(CryptoDictIterator* iterator, char const** name,
                                        char const** value);
TAVRIK_API void CryptoDictIterator_Destroy(CryptoDictIterator* iterator);
}
