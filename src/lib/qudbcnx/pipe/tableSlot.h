#pragma once

namespace Tavrik::Qudb {

// A member function as an entry of the procedural table that its class derives from.
template <auto method>
inline constexpr auto kSlot = nullptr;

template <class Object, class Result, class... Arguments, Result (Object::*method)(Arguments...)>
inline constexpr auto kSlot<method> = [](auto* table, Arguments... arguments) -> Result {
   return (static_cast<Object*>(table)->*method)(arguments...);
};

}
