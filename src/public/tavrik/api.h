#pragma once

// Marks what host programs and plug-ins may link to. Everything else is hidden in release builds.
#define TAVRIK_API __attribute__((visibility("default")))
