#pragma once

#include <optional>
#include <string>
#include <string_view>

// The lines of a dictionary file, without their newlines.
namespace Tavrik::Lib {

struct Definition {
   std::string_view name;
   std::string value;
};

std::optional<Definition> ParseDefinition(std::string_view line);
std::string DefinitionLine(std::string_view name, std::string_view value);
// Whether a line can define the name and nothing else.
bool IsDefinable(std::string_view name);

// Empty lines count as comments.
bool IsComment(std::string_view line);

}
