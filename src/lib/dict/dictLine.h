#pragma once

#include <optional>
#include <string_view>

#include "lib/misc/secret.h"

// The lines of a dictionary file, without their newlines.
namespace Tavrik::Lib {

struct Definition {
   std::string_view name;
   Secret value;
};

std::optional<Definition> ParseDefinition(std::string_view line);
Secret DefinitionLine(std::string_view name, std::string_view value);
// With its newline.
void AppendLine(std::string_view line, Secret& file);
// Whether a line can define the name and nothing else.
bool IsDefinable(std::string_view name);

// Empty lines count as comments.
bool IsComment(std::string_view line);

}
