// For tests: a libcrypto that can do nothing but say that it is version 1.1.1.
extern "C" unsigned long OpenSSL_version_num() {
   return 0x10101000;
}
