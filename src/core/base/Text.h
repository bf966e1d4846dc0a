#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>

#include "core/base/Result.h"

// Small operations on text and paths.
namespace kiv {

// --- Paths ---
// Repeated slashes count as one and a trailing one is dropped, except that the path of a network share keeps the two
// slashes it begins with.

std::string stringByAppendingPathComponent(std::string_view path, std::string_view component);
// "/a/b" gives "/a", "/a" gives "/", "a" gives nothing.
std::string stringByDeletingLastPathComponent(std::string_view path);
std::string lastPathComponent(std::string_view path);

std::string slashed(std::string_view path);                        // ends with a slash
std::string stringByDeletingTrailingSlash(std::string_view path);  // one at most; "/" stays
// Whether the path is the directory's, or leads to something in it, at any depth. A trailing slash doesn't matter.
bool isAtOrBelow(std::string_view path, std::string_view directory);

// --- URLs, XML, mail ---

bool isURLCharacter(char c);  // may stand somewhere in a URL without being escaped
// Escapes every byte but letters, digits and "-._~".
std::string stringByEscapingURLCharacters(std::string_view text);
// The body of an application/x-www-form-urlencoded request.
std::string wwwFormURLEncodedString(const std::map<std::string, std::string>& fields);
// Replaces the predefined entities and the character references. What is neither stays as it is.
std::string xmlUnescaped(std::string_view text);
bool isValidEmailAddress(std::string_view text);

// --- Others ---

// These three ignore or change the case of ASCII letters only.
std::string lowercase(std::string_view text);
bool equalIgnoringCase(std::string_view a, std::string_view b);
bool containsIgnoringCase(std::string_view text, std::string_view part);
bool compareByLength(std::string_view a, std::string_view b);  // orders shorter texts first
// A byte count for people, in their own number format: "1 byte", "1.5 MB". Units are powers of 1,000.
std::string descriptionForSize(uint64_t size);
// The ending of the noun that follows a count: "1 file", "2 files".
inline std::string_view plural(uint64_t count) {
  return count == 1 ? "" : "s";
}
Result<std::string> stringWithEnvironmentValue(const std::string& name);

}  // namespace kiv
