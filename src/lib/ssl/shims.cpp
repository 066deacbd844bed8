/*
 * Turns each entry of TAVRIK_OPENSSL_FUNCTIONS into a function pointer and a `__wrap_` function
 * that forwards its arguments through it. The pointers start out null, so they must be filled
 * before the first call; until then a call panics with the OpenSSL name.
 */
#define OPENSSL_SUPPRESS_DEPRECATED

#include <type_traits>

#include <tavrik/lib/log.h>
#include <tavrik/lib/sslWrapper.h>

namespace {

[[noreturn, gnu::cold]] void PanicUninitialized(char const* name) {
   Panic("SSL wrapper: invoked uninitialized function %s!\n", name);
}

}

// EACH(M, A, B) is M(A, p2), M(B, p1), for up to eight types.
#define EACH(M, ...) \
   __VA_OPT__(NINTH(__VA_ARGS__, E8, E7, E6, E5, E4, E3, E2, E1, )(M, __VA_ARGS__))
// The types push the E names along: with two of them the ninth argument is E2.
#define NINTH(a, b, c, d, e, f, g, h, ninth, ...) ninth
#define E1(M, Type) M(Type, p1)
#define E2(M, Type, ...) M(Type, p2), E1(M, __VA_ARGS__)
#define E3(M, Type, ...) M(Type, p3), E2(M, __VA_ARGS__)
#define E4(M, Type, ...) M(Type, p4), E3(M, __VA_ARGS__)
#define E5(M, Type, ...) M(Type, p5), E4(M, __VA_ARGS__)
#define E6(M, Type, ...) M(Type, p6), E5(M, __VA_ARGS__)
#define E7(M, Type, ...) M(Type, p7), E6(M, __VA_ARGS__)
#define E8(M, Type, ...) M(Type, p8), E7(M, __VA_ARGS__)
// The alias lets a function pointer type stand in front of the name.
#define PARAMETER(Type, name) std::type_identity_t<Type> name
#define ARGUMENT(Type, name) name

#define SHIM(Result, shim, slot, text, ...)     \
   Result (*slot)(__VA_ARGS__);                 \
   Result shim(EACH(PARAMETER, __VA_ARGS__)) {  \
      if (!slot) PanicUninitialized(text);      \
      return slot(EACH(ARGUMENT, __VA_ARGS__)); \
   }

#define DEFINE(library, Result, name, ...)                   \
   SHIM(Result, __wrap_##name, name##Fn, #name, __VA_ARGS__) \
   static_assert(std::is_same_v<decltype(&name), decltype(name##Fn)>, "not OpenSSL's prototype");
// No prototype check here, unlike DEFINE: the slot's type may differ from the declaration of
// `name`.
#define DEFINE_REPLACED(library, replacement, Result, name, ...) \
   SHIM(Result, __wrap_##name, name##Fn, #name, __VA_ARGS__)

TAVRIK_OPENSSL_FUNCTIONS(DEFINE, DEFINE_REPLACED)
