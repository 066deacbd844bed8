#pragma once

// The OpenSSL functions that the library reaches. Slots, shims and loading all come from this list
// (see <tavrik/lib/sslWrapper.h>), so one line adds a function:
//
//    F(library, result, name, parameters...)
//    R(library, replacement, result, name, parameters...)    for a name that OpenSSL 3 has dropped
//
// OpenSSL defines many of the dropped names as macros: F and R must paste or quote `name`
// themselves, and not hand it to another macro. No function that takes a time_t belongs here: in 32
// bits ours is wider than OpenSSL's.

// clang-format off
#define TAVRIK_OPENSSL_FUNCTIONS(F, R) \
   /* SSL objects and their I/O */ \
   F(ssl, SSL*, SSL_new, SSL_CTX*) \
   F(ssl, void, SSL_free, SSL*) \
   F(ssl, int, SSL_clear, SSL*) \
   F(ssl, int, SSL_set_fd, SSL*, int) \
   F(ssl, void, SSL_set_bio, SSL*, BIO*, BIO*) \
   F(ssl, void, SSL_set_connect_state, SSL*) \
   F(ssl, void, SSL_set_accept_state, SSL*) \
   F(ssl, int, SSL_connect, SSL*) \
   F(ssl, int, SSL_accept, SSL*) \
   F(ssl, int, SSL_read, SSL*, void*, int) \
   F(ssl, int, SSL_get_shutdown, SSL const*) \
   F(ssl, int, SSL_peek, SSL*, void*, int) \
   F(ssl, int, SSL_write, SSL*, void const*, int) \
   F(ssl, int, SSL_pending, SSL const*) \
   F(ssl, int, SSL_shutdown, SSL*) \
   F(ssl, int, SSL_get_error, SSL const*, int) \
   F(ssl, long, SSL_get_verify_result, SSL const*) \
   R(ssl, __wrap_SSL_get1_peer_certificate, X509*, SSL_get_peer_certificate, SSL const*) \
   F(ssl, SSL_CIPHER const*, SSL_get_current_cipher, SSL const*) \
   F(ssl, void, SSL_set_verify, SSL*, int, SSL_verify_cb) \
   R(ssl, NewSslIndex, int, SSL_get_ex_new_index, long, void*, CRYPTO_EX_new*, CRYPTO_EX_dup*, \
     CRYPTO_EX_free*) \
   F(ssl, void*, SSL_get_ex_data, SSL const*, int) \
   F(ssl, int, SSL_set_ex_data, SSL*, int, void*) \
   F(ssl, int, SSL_get_ex_data_X509_STORE_CTX_idx) \
   F(ssl, SSL_SESSION*, SSL_get1_session, SSL*) \
   F(ssl, int, SSL_set_session, SSL*, SSL_SESSION*) \
   F(ssl, int, SSL_use_certificate_ASN1, SSL*, unsigned char const*, int) \
   R(ssl, InitSsl<0>, int, SSL_library_init) \
   R(ssl, InitSsl<kAllErrorTexts>, int, SSL_load_error_strings) \
   F(ssl, X509*, SSL_get1_peer_certificate, SSL const*) \
   F(ssl, X509*, SSL_get0_peer_certificate, SSL const*) \
   F(ssl, int, SSL_do_handshake, SSL*) \
   F(ssl, int, SSL_is_init_finished, SSL const*) \
   F(ssl, int, SSL_has_pending, SSL const*) \
   F(ssl, long, SSL_ctrl, SSL*, int, long, void*) \
   F(ssl, int, OPENSSL_init_ssl, uint64_t, OPENSSL_INIT_SETTINGS const*) \
   \
   /* Contexts */ \
   F(ssl, SSL_CTX*, SSL_CTX_new, SSL_METHOD const*) \
   F(ssl, void, SSL_CTX_free, SSL_CTX*) \
   F(ssl, long, SSL_CTX_ctrl, SSL_CTX*, int, long, void*) \
   F(ssl, int, SSL_CTX_set_cipher_list, SSL_CTX*, char const*) \
   F(ssl, void, SSL_CTX_set_quiet_shutdown, SSL_CTX*, int) \
   F(ssl, int, SSL_CTX_set_session_id_context, SSL_CTX*, unsigned char const*, unsigned) \
   F(ssl, void, SSL_CTX_set_verify, SSL_CTX*, int, SSL_verify_cb) \
   F(ssl, void, SSL_CTX_set_verify_depth, SSL_CTX*, int) \
   F(ssl, void, SSL_CTX_set_default_passwd_cb, SSL_CTX*, pem_password_cb*) \
   F(ssl, void, SSL_CTX_set_default_passwd_cb_userdata, SSL_CTX*, void*) \
   F(ssl, int, SSL_CTX_load_verify_locations, SSL_CTX*, char const*, char const*) \
   F(ssl, int, SSL_CTX_set_default_verify_paths, SSL_CTX*) \
   F(ssl, int, SSL_CTX_set_default_verify_dir, SSL_CTX*) \
   F(ssl, int, SSL_CTX_set_default_verify_file, SSL_CTX*) \
   F(ssl, int, SSL_CTX_use_certificate, SSL_CTX*, X509*) \
   F(ssl, int, SSL_CTX_use_certificate_ASN1, SSL_CTX*, int, unsigned char const*) \
   F(ssl, int, SSL_CTX_use_certificate_file, SSL_CTX*, char const*, int) \
   F(ssl, int, SSL_CTX_use_certificate_chain_file, SSL_CTX*, char const*) \
   F(ssl, int, SSL_CTX_use_PrivateKey, SSL_CTX*, EVP_PKEY*) \
   F(ssl, int, SSL_CTX_use_PrivateKey_file, SSL_CTX*, char const*, int) \
   F(ssl, int, SSL_CTX_check_private_key, SSL_CTX const*) \
   F(ssl, uint64_t, SSL_CTX_set_options, SSL_CTX*, uint64_t) \
   F(ssl, int, SSL_CTX_set_num_tickets, SSL_CTX*, size_t) \
   F(ssl, void, SSL_CTX_set_security_level, SSL_CTX*, int) \
   F(ssl, int, SSL_CTX_set_ciphersuites, SSL_CTX*, char const*) \
   F(ssl, X509_STORE*, SSL_CTX_get_cert_store, SSL_CTX const*) \
   \
   /* Protocol methods */ \
   R(ssl, Gone, SSL_METHOD const*, SSLv2_method) \
   R(ssl, Gone, SSL_METHOD const*, SSLv3_method) \
   R(ssl, __wrap_TLS_method, SSL_METHOD const*, SSLv23_method) \
   F(ssl, SSL_METHOD const*, TLSv1_method) \
   F(ssl, SSL_METHOD const*, TLS_method) \
   \
   /* Ciphers and sessions */ \
   F(ssl, char const*, SSL_CIPHER_get_name, SSL_CIPHER const*) \
   F(ssl, int, SSL_CIPHER_get_bits, SSL_CIPHER const*, int*) \
   F(ssl, void, SSL_SESSION_free, SSL_SESSION*) \
   \
   /* Set-up and the error queue */ \
   R(crypto, OneLock, int, CRYPTO_num_locks) \
   R(crypto, Ignore, void, CRYPTO_set_locking_callback, void (*)(int, int, char const*, int)) \
   R(crypto, Ignore, void, CRYPTO_set_add_lock_callback, int (*)(int*, int, int, char const*, \
     int)) \
   F(crypto, unsigned long, ERR_get_error) \
   F(crypto, unsigned long, ERR_peek_error) \
   F(crypto, char*, ERR_error_string, unsigned long, char*) \
   F(crypto, void, ERR_error_string_n, unsigned long, char*, size_t) \
   F(crypto, void, ERR_clear_error) \
   F(crypto, void, ERR_remove_state, unsigned long) \
   R(crypto, InitCrypto<OPENSSL_INIT_LOAD_CRYPTO_STRINGS>, int, ERR_load_crypto_strings) \
   R(crypto, InitCrypto<OPENSSL_INIT_ADD_ALL_CIPHERS>, int, OpenSSL_add_all_ciphers) \
   R(crypto, InitCrypto<kAllAlgorithms>, int, OPENSSL_add_all_algorithms_noconf) \
   F(crypto, int, OPENSSL_init_crypto, uint64_t, OPENSSL_INIT_SETTINGS const*) \
   F(crypto, int, CRYPTO_get_ex_new_index, int, long, void*, CRYPTO_EX_new*, CRYPTO_EX_dup*, \
     CRYPTO_EX_free*) \
   F(crypto, void, CRYPTO_free, void*, char const*, int) \
   F(crypto, unsigned long, ERR_peek_last_error) \
   F(crypto, int, ERR_set_mark) \
   F(crypto, int, ERR_pop_to_mark) \
   \
   /* Random numbers and FIPS mode */ \
   F(crypto, int, RAND_status) \
   F(crypto, void, RAND_seed, void const*, int) \
   F(crypto, int, RAND_load_file, char const*, long) \
   F(crypto, int, RAND_set_rand_method, RAND_METHOD const*) \
   R(crypto, FipsMode, int, FIPS_mode) \
   R(crypto, SetFipsMode, int, FIPS_mode_set, int) \
   F(crypto, int, EVP_default_properties_is_fips_enabled, OSSL_LIB_CTX*) \
   F(crypto, int, EVP_default_properties_enable_fips, OSSL_LIB_CTX*, int) \
   F(crypto, int, OSSL_PROVIDER_available, OSSL_LIB_CTX*, char const*) \
   \
   /* I/O abstraction (BIO), buffers and stacks */ \
   F(crypto, BIO*, BIO_new, BIO_METHOD const*) \
   F(crypto, int, BIO_free, BIO*) \
   F(crypto, int, BIO_read, BIO*, void*, int) \
   F(crypto, int, BIO_write, BIO*, void const*, int) \
   F(crypto, long, BIO_ctrl, BIO*, int, long, void*) \
   F(crypto, BIO*, BIO_push, BIO*, BIO*) \
   F(crypto, void, BIO_set_flags, BIO*, int) \
   F(crypto, void, BIO_clear_flags, BIO*, int) \
   F(crypto, BIO_METHOD const*, BIO_s_mem) \
   F(crypto, BIO_METHOD const*, BIO_s_file) \
   F(crypto, BIO_METHOD const*, BIO_f_md) \
   F(crypto, BIO*, BIO_new_mem_buf, void const*, int) \
   F(crypto, BIO*, BIO_new_file, char const*, char const*) \
   F(crypto, BIO*, BIO_new_socket, int, int) \
   R(crypto, __wrap_OPENSSL_strlcpy, size_t, BUF_strlcpy, char*, char const*, size_t) \
   R(crypto, __wrap_OPENSSL_sk_pop_free, void, sk_pop_free, OPENSSL_STACK*, void (*)(void*)) \
   F(crypto, int, BIO_get_new_index) \
   F(crypto, BIO_METHOD*, BIO_meth_new, int, char const*) \
   F(crypto, void, BIO_meth_free, BIO_METHOD*) \
   F(crypto, int, BIO_meth_set_read, BIO_METHOD*, int (*)(BIO*, char*, int)) \
   F(crypto, int, BIO_meth_set_write, BIO_METHOD*, int (*)(BIO*, char const*, int)) \
   F(crypto, int, BIO_meth_set_ctrl, BIO_METHOD*, long (*)(BIO*, int, long, void*)) \
   F(crypto, int, BIO_meth_set_create, BIO_METHOD*, int (*)(BIO*)) \
   F(crypto, int, BIO_meth_set_destroy, BIO_METHOD*, int (*)(BIO*)) \
   F(crypto, void*, BIO_get_data, BIO*) \
   F(crypto, void, BIO_set_data, BIO*, void*) \
   F(crypto, void, BIO_set_init, BIO*, int) \
   F(crypto, BIO_METHOD const*, BIO_s_secmem) \
   F(crypto, size_t, OPENSSL_strlcpy, char*, char const*, size_t) \
   F(crypto, int, OPENSSL_sk_num, OPENSSL_STACK const*) \
   F(crypto, void*, OPENSSL_sk_value, OPENSSL_STACK const*, int) \
   F(crypto, void, OPENSSL_sk_pop_free, OPENSSL_STACK*, void (*)(void*)) \
   \
   /* X.509 certificates, names and stores */ \
   F(crypto, X509*, X509_new) \
   F(crypto, void, X509_free, X509*) \
   F(crypto, int, X509_digest, X509 const*, EVP_MD const*, unsigned char*, unsigned*) \
   F(crypto, EVP_PKEY*, X509_get_pubkey, X509*) \
   F(crypto, X509_NAME*, X509_get_subject_name, X509 const*) \
   F(crypto, X509_NAME*, X509_get_issuer_name, X509 const*) \
   F(crypto, char const*, X509_verify_cert_error_string, long) \
   F(crypto, int, X509_NAME_cmp, X509_NAME const*, X509_NAME const*) \
   F(crypto, char*, X509_NAME_oneline, X509_NAME const*, char*, int) \
   F(crypto, int, X509_NAME_get_text_by_NID, X509_NAME const*, int, char*, int) \
   F(crypto, int, X509_STORE_add_cert, X509_STORE*, X509*) \
   F(crypto, X509_LOOKUP*, X509_STORE_add_lookup, X509_STORE*, X509_LOOKUP_METHOD*) \
   F(crypto, int, X509_LOOKUP_ctrl, X509_LOOKUP*, int, char const*, long, char**) \
   F(crypto, X509*, X509_STORE_CTX_get_current_cert, X509_STORE_CTX const*) \
   F(crypto, int, X509_STORE_CTX_get_error, X509_STORE_CTX const*) \
   F(crypto, int, X509_STORE_CTX_get_error_depth, X509_STORE_CTX const*) \
   F(crypto, void*, X509_STORE_CTX_get_ex_data, X509_STORE_CTX const*, int) \
   F(crypto, int, X509_up_ref, X509*) \
   F(crypto, void*, X509_get_ext_d2i, X509 const*, int, int*, int*) \
   F(crypto, int, X509_check_host, X509*, char const*, size_t, unsigned, char**) \
   F(crypto, int, X509_check_ip_asc, X509*, char const*, unsigned) \
   F(crypto, int, X509_NAME_get_index_by_NID, X509_NAME const*, int, int) \
   F(crypto, X509_NAME_ENTRY*, X509_NAME_get_entry, X509_NAME const*, int) \
   F(crypto, ASN1_STRING*, X509_NAME_ENTRY_get_data, X509_NAME_ENTRY const*) \
   F(crypto, X509*, X509_STORE_CTX_get0_cert, X509_STORE_CTX const*) \
   F(crypto, void, GENERAL_NAMES_free, GENERAL_NAMES*) \
   F(crypto, int, ASN1_STRING_to_UTF8, unsigned char**, ASN1_STRING const*) \
   \
   /* PEM coding */ \
   F(crypto, int, PEM_read_bio, BIO*, char**, char**, unsigned char**, long*) \
   F(crypto, X509*, PEM_read_bio_X509, BIO*, X509**, pem_password_cb*, void*) \
   F(crypto, EVP_PKEY*, PEM_read_bio_PrivateKey, BIO*, EVP_PKEY**, pem_password_cb*, void*) \
   F(crypto, EVP_PKEY*, PEM_read_bio_PUBKEY, BIO*, EVP_PKEY**, pem_password_cb*, void*) \
   F(crypto, RSA*, PEM_read_bio_RSAPrivateKey, BIO*, RSA**, pem_password_cb*, void*) \
   F(crypto, RSA*, PEM_read_bio_RSAPublicKey, BIO*, RSA**, pem_password_cb*, void*) \
   F(crypto, DH*, PEM_read_bio_DHparams, BIO*, DH**, pem_password_cb*, void*) \
   F(crypto, int, PEM_write_bio_PUBKEY, BIO*, EVP_PKEY const*) \
   F(crypto, int, PEM_write_bio_PKCS8PrivateKey, BIO*, EVP_PKEY const*, EVP_CIPHER const*, \
     char const*, int, pem_password_cb*, void*) \
   F(crypto, int, PEM_write_bio_RSAPublicKey, BIO*, RSA const*) \
   \
   /* DER coding */ \
   F(crypto, int, i2d_X509, X509 const*, unsigned char**) \
   F(crypto, int, i2d_X509_AUX, X509 const*, unsigned char**) \
   F(crypto, int, i2d_PrivateKey, EVP_PKEY const*, unsigned char**) \
   F(crypto, int, i2d_PublicKey, EVP_PKEY const*, unsigned char**) \
   F(crypto, int, i2d_DSAPrivateKey, DSA const*, unsigned char**) \
   F(crypto, int, i2d_DSAPublicKey, DSA const*, unsigned char**) \
   F(crypto, X509*, d2i_X509, X509**, unsigned char const**, long) \
   F(crypto, EVP_PKEY*, d2i_PrivateKey, int, EVP_PKEY**, unsigned char const**, long) \
   F(crypto, DSA*, d2i_DSAPrivateKey, DSA**, unsigned char const**, long) \
   F(crypto, DSA*, d2i_DSAPublicKey, DSA**, unsigned char const**, long) \
   F(crypto, EVP_PKEY*, d2i_PublicKey, int, EVP_PKEY**, unsigned char const**, long) \
   F(crypto, X509*, d2i_X509_AUX, X509**, unsigned char const**, long) \
   \
   /* EVP digests and signatures */ \
   R(crypto, Gone, EVP_MD const*, EVP_sha) \
   F(crypto, EVP_MD const*, EVP_sha1) \
   F(crypto, EVP_MD const*, EVP_sha224) \
   F(crypto, EVP_MD const*, EVP_sha256) \
   F(crypto, EVP_MD const*, EVP_sha384) \
   F(crypto, EVP_MD const*, EVP_sha512) \
   F(crypto, EVP_MD const*, EVP_get_digestbyname, char const*) \
   R(crypto, __wrap_EVP_MD_CTX_reset, int, EVP_MD_CTX_init, EVP_MD_CTX*) \
   R(crypto, __wrap_EVP_MD_CTX_reset, int, EVP_MD_CTX_cleanup, EVP_MD_CTX*) \
   F(crypto, EVP_MD const*, EVP_MD_CTX_md, EVP_MD_CTX const*) \
   R(crypto, __wrap_EVP_MD_get_size, int, EVP_MD_size, EVP_MD const*) \
   F(crypto, int, EVP_DigestInit, EVP_MD_CTX*, EVP_MD const*) \
   F(crypto, int, EVP_DigestUpdate, EVP_MD_CTX*, void const*, size_t) \
   F(crypto, int, EVP_DigestFinal, EVP_MD_CTX*, unsigned char*, unsigned*) \
   F(crypto, int, EVP_DigestFinal_ex, EVP_MD_CTX*, unsigned char*, unsigned*) \
   F(crypto, int, EVP_SignFinal, EVP_MD_CTX*, unsigned char*, unsigned*, EVP_PKEY*) \
   F(crypto, int, EVP_VerifyFinal, EVP_MD_CTX*, unsigned char const*, unsigned, EVP_PKEY*) \
   F(crypto, EVP_MD_CTX*, EVP_MD_CTX_new) \
   F(crypto, void, EVP_MD_CTX_free, EVP_MD_CTX*) \
   F(crypto, int, EVP_MD_CTX_reset, EVP_MD_CTX*) \
   F(crypto, int, EVP_MD_get_size, EVP_MD const*) \
   \
   /* EVP symmetric ciphers */ \
   F(crypto, EVP_CIPHER const*, EVP_des_cbc) \
   F(crypto, EVP_CIPHER const*, EVP_des_ede3_cbc) \
   F(crypto, EVP_CIPHER const*, EVP_bf_cbc) \
   F(crypto, EVP_CIPHER const*, EVP_aes_128_cbc) \
   R(crypto, __wrap_EVP_CIPHER_CTX_reset, int, EVP_CIPHER_CTX_init, EVP_CIPHER_CTX*) \
   R(crypto, __wrap_EVP_CIPHER_CTX_reset, int, EVP_CIPHER_CTX_cleanup, EVP_CIPHER_CTX*) \
   R(crypto, __wrap_EVP_CIPHER_CTX_get_block_size, int, EVP_CIPHER_CTX_block_size, \
     EVP_CIPHER_CTX const*) \
   R(crypto, __wrap_EVP_CIPHER_get_iv_length, int, EVP_CIPHER_iv_length, EVP_CIPHER const*) \
   F(crypto, int, EVP_EncryptInit, EVP_CIPHER_CTX*, EVP_CIPHER const*, unsigned char const*, \
     unsigned char const*) \
   F(crypto, int, EVP_EncryptUpdate, EVP_CIPHER_CTX*, unsigned char*, int*, unsigned char const*, \
     int) \
   F(crypto, int, EVP_EncryptFinal, EVP_CIPHER_CTX*, unsigned char*, int*) \
   F(crypto, int, EVP_DecryptInit, EVP_CIPHER_CTX*, EVP_CIPHER const*, unsigned char const*, \
     unsigned char const*) \
   F(crypto, int, EVP_DecryptUpdate, EVP_CIPHER_CTX*, unsigned char*, int*, unsigned char const*, \
     int) \
   F(crypto, int, EVP_DecryptFinal, EVP_CIPHER_CTX*, unsigned char*, int*) \
   F(crypto, EVP_CIPHER_CTX*, EVP_CIPHER_CTX_new) \
   F(crypto, void, EVP_CIPHER_CTX_free, EVP_CIPHER_CTX*) \
   F(crypto, int, EVP_CIPHER_CTX_reset, EVP_CIPHER_CTX*) \
   F(crypto, int, EVP_CIPHER_CTX_get_block_size, EVP_CIPHER_CTX const*) \
   F(crypto, int, EVP_CIPHER_get_iv_length, EVP_CIPHER const*) \
   \
   /* EVP keys */ \
   F(crypto, EVP_PKEY*, EVP_PKEY_new) \
   F(crypto, void, EVP_PKEY_free, EVP_PKEY*) \
   R(crypto, __wrap_EVP_PKEY_get_size, int, EVP_PKEY_size, EVP_PKEY const*) \
   F(crypto, int, EVP_PKEY_set1_RSA, EVP_PKEY*, rsa_st*) \
   F(crypto, rsa_st*, EVP_PKEY_get1_RSA, EVP_PKEY*) \
   F(crypto, int, EVP_PKEY_get_size, EVP_PKEY const*) \
   F(crypto, int, EVP_PKEY_get_base_id, EVP_PKEY const*) \
   F(crypto, EVP_PKEY_CTX*, EVP_PKEY_CTX_new, EVP_PKEY*, ENGINE*) \
   F(crypto, void, EVP_PKEY_CTX_free, EVP_PKEY_CTX*) \
   F(crypto, int, EVP_PKEY_verify_init, EVP_PKEY_CTX*) \
   F(crypto, int, EVP_PKEY_verify, EVP_PKEY_CTX*, unsigned char const*, size_t, \
     unsigned char const*, size_t) \
   \
   /* One-call digests, HMAC and block ciphers */ \
   F(crypto, unsigned char*, SHA1, unsigned char const*, size_t, unsigned char*) \
   F(crypto, unsigned char*, SHA256, unsigned char const*, size_t, unsigned char*) \
   F(crypto, unsigned char*, SHA512, unsigned char const*, size_t, unsigned char*) \
   F(crypto, unsigned char*, HMAC, EVP_MD const*, void const*, int, unsigned char const*, size_t, \
     unsigned char*, unsigned*) \
   F(crypto, int, AES_set_encrypt_key, unsigned char const*, int const, AES_KEY*) \
   F(crypto, int, AES_set_decrypt_key, unsigned char const*, int const, AES_KEY*) \
   F(crypto, void, AES_encrypt, unsigned char const*, unsigned char*, AES_KEY const*) \
   F(crypto, void, AES_decrypt, unsigned char const*, unsigned char*, AES_KEY const*) \
   F(crypto, int, DES_set_key, const_DES_cblock*, DES_key_schedule*) \
   F(crypto, void, DES_ecb_encrypt, const_DES_cblock*, DES_cblock*, DES_key_schedule*, int) \
   \
   /* RSA */ \
   F(crypto, RSA*, RSA_new) \
   F(crypto, void, RSA_free, RSA*) \
   F(crypto, int, RSA_size, RSA const*) \
   F(crypto, RSA*, RSA_generate_key, int, unsigned long, void (*)(int, int, void*), void*) \
   F(crypto, int, RSA_public_encrypt, int, unsigned char const*, unsigned char*, RSA*, int) \
   F(crypto, int, RSA_private_encrypt, int, unsigned char const*, unsigned char*, RSA*, int) \
   F(crypto, int, RSA_public_decrypt, int, unsigned char const*, unsigned char*, RSA*, int) \
   F(crypto, int, RSA_private_decrypt, int, unsigned char const*, unsigned char*, RSA*, int) \
   F(crypto, int, RSA_sign, int, unsigned char const*, unsigned, unsigned char*, unsigned*, RSA*) \
   F(crypto, int, RSA_verify, int, unsigned char const*, unsigned, unsigned char const*, \
     unsigned, RSA*) \
   F(crypto, int, RSA_padding_add_PKCS1_OAEP, unsigned char*, int, unsigned char const*, int, \
     unsigned char const*, int) \
   \
   /* DSA, Diffie-Hellman and big numbers */ \
   F(crypto, void, DSA_free, DSA*) \
   F(crypto, int, DSA_size, DSA const*) \
   F(crypto, DSA*, DSA_generate_parameters, int, unsigned char*, int, int*, unsigned long*, \
     void (*)(int, int, void*), void*) \
   F(crypto, int, DSA_generate_key, DSA*) \
   F(crypto, int, DSA_sign, int, unsigned char const*, int, unsigned char*, unsigned*, DSA*) \
   F(crypto, int, DSA_verify, int, unsigned char const*, int, unsigned char const*, int, DSA*) \
   F(crypto, void, DH_free, DH*) \
   F(crypto, BIGNUM*, BN_bin2bn, unsigned char const*, int, BIGNUM*) \
   F(crypto, int, BN_bn2bin, BIGNUM const*, unsigned char*)
// clang-format on
