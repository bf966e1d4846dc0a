/*
 * Joins and splits paths, escapes text for URLs and forms, replaces XML entities, checks mail
 * addresses, and compares and describes values, in free functions that keep no state. Joining a
 * path and cutting it to its parent reduce repeated slashes with withSingleSlashes; keepingShare
 * then gives a network share its second slash back. The functions that ignore case share one
 * conversion, which changes ASCII letters only, so the bytes of longer UTF-8 characters pass
 * through untouched.
 */
#include "core/base/Text.h"

#include <fmt/format.h>
#include <unicode/utf8.h>

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <tuple>

#include "core/base/LocalFormats.h"

namespace kiv {

namespace {

bool isLetter(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}
bool isDigit(char c) {
  return c >= '0' && c <= '9';
}
char lower(char c) {
  return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c;
}

// Makes "/a//b/" into "/a/b". The size test keeps a lone "/", so the root never becomes an empty
// path.
std::string withSingleSlashes(std::string path) {
  auto extra = std::ranges::unique(path, [](char a, char b) { return a == '/' && b == '/'; });
  path.erase(extra.begin(), extra.end());
  if (path.size() > 1 && path.ends_with('/')) path.pop_back();
  return path;
}

// Expects a path that has been through withSingleSlashes: "//server/share" has become
// "/server/share" there, and one more slash restores it.
std::string keepingShare(std::string_view original, std::string path) {
  return original.starts_with("//") ? "/" + path : path;
}

// The character that an entity such as "amp", "#65" or "#x41" stands for, in UTF-8; empty when there is none.
std::string characterForEntity(std::string_view entity) {
  if (entity == "amp") return "&";
  if (entity == "lt") return "<";
  if (entity == "gt") return ">";
  if (entity == "quot") return "\"";
  if (entity == "apos") return "'";
  if (!entity.starts_with('#')) return {};
  const bool hex = entity.starts_with("#x");
  const auto digits = entity.substr(hex ? 2 : 1);
  uint32_t code = 0;
  const auto [end, error] = std::from_chars(digits.begin(), digits.end(), code, hex ? 16 : 10);
  // An empty or overflowing number is an error of from_chars; the comparison with the end refuses
  // leftovers, as in "#65x".
  if (error != std::errc() || end != digits.end() || code == 0) return {};
  char utf8[U8_MAX_LENGTH];
  int32_t length = 0;
  UBool isNone = false;
  // Sets isNone for surrogates and for numbers above U+10FFFF, which then give an empty text like
  // an unknown name.
  U8_APPEND(utf8, length, U8_MAX_LENGTH, code, isNone);
  return isNone ? "" : std::string(utf8, length);
}

}  // namespace

std::string stringByAppendingPathComponent(std::string_view path, std::string_view component) {
  // Joining with a slash would make the relative "x" an absolute "/x".
  if (path.empty()) return withSingleSlashes(std::string(component));
  std::string joined;
  joined.reserve(path.size() + component.size() + 2);
  joined.append(path).append("/").append(component);
  return keepingShare(path, withSingleSlashes(std::move(joined)));
}

std::string stringByDeletingLastPathComponent(std::string_view path) {
  auto parent = withSingleSlashes(std::string(path));
  const auto slash = parent.rfind('/');
  // In "/a" the slash stands at 0; the maximum keeps that one character, so the parent is "/" and
  // not empty.
  parent.resize(slash == std::string::npos ? 0 : std::max<size_t>(slash, 1));
  return keepingShare(path, std::move(parent));
}

std::string lastPathComponent(std::string_view path) {
  while (path.size() > 1 && path.ends_with('/')) path.remove_suffix(1);
  // Without a slash rfind gives npos, and npos + 1 wraps to 0, so the whole text is the name.
  return std::string(path == "/" ? path : path.substr(path.rfind('/') + 1));
}

std::string slashed(std::string_view path) {
  std::string result(path);
  if (!result.ends_with('/')) result += '/';
  return result;
}

std::string stringByDeletingTrailingSlash(std::string_view path) {
  if (path.size() > 1 && path.ends_with('/')) path.remove_suffix(1);
  return std::string(path);
}

bool isAtOrBelow(std::string_view path, std::string_view directory) {
  // "/" becomes empty here, and the test for a slash at position 0 then accepts "/a" but not "a".
  // The same test keeps "/ab" out of "/a".
  if (directory.ends_with('/')) directory.remove_suffix(1);
  return path.starts_with(directory) && (path.size() == directory.size() || path[directory.size()] == '/');
}

bool isURLCharacter(char c) {
  return isLetter(c) || isDigit(c) || std::string_view("-._~!*'();:@&=+$,/?%#[]").contains(c);
}

std::string stringByEscapingURLCharacters(std::string_view text) {
  std::string escaped;
  for (char c : text) {
    if (isLetter(c) || isDigit(c) || std::string_view("-._~").contains(c)) {
      escaped += c;
    } else {
      // The cast makes the byte a number from 0 to 255 even where char is signed.
      escaped += fmt::format("%{:02X}", static_cast<uint8_t>(c));
    }
  }
  return escaped;
}

std::string wwwFormURLEncodedString(const std::map<std::string, std::string>& fields) {
  std::string form;
  for (const auto& [key, value] : fields) {
    if (!form.empty()) form += '&';
    form += stringByEscapingURLCharacters(key) + '=' + stringByEscapingURLCharacters(value);
  }
  return form;
}

std::string xmlUnescaped(std::string_view text) {
  std::string result;
  // Each turn consumes at least the "&", so the loop ends. Replacements are not searched again:
  // "&amp;lt;" gives "&lt;".
  for (size_t start; (start = text.find('&')) != text.npos;) {
    result += text.substr(0, start);
    text.remove_prefix(start);
    // No entity is longer than "&#x10FFFF;", save for leading zeros that nobody writes.
    const auto end = text.substr(0, 16).find(';');
    const auto character = end == text.npos ? "" : characterForEntity(text.substr(1, end - 1));
    // An unknown entity costs only its "&", and the search goes on right behind it. So in
    // "&unknown &lt;" the second entity is still replaced.
    result += character.empty() ? "&" : character;
    text.remove_prefix(character.empty() ? 1 : end + 1);
  }
  return result.append(text);
}

// Something, "@", and a host name of at least two labels whose last one is letters.
bool isValidEmailAddress(std::string_view text) {
  const auto at = text.rfind('@');
  // Apart from line breaks and being empty, nothing is checked in the part before the last "@".
  if (at == text.npos || at == 0 || text.find_first_of("\r\n") != text.npos) return false;
  const auto host = text.substr(at + 1);
  const auto dot = host.rfind('.');
  // A dot at the end needs no test here: the last label is then empty and fails the length test
  // below.
  if (dot == host.npos || host.starts_with('.') || host.contains("..")) return false;
  const auto last = host.substr(dot + 1);
  return last.size() >= 2 && std::ranges::all_of(last, isLetter) &&
         std::ranges::all_of(host, [](char c) { return isLetter(c) || isDigit(c) || c == '-' || c == '.'; });
}

std::string lowercase(std::string_view text) {
  std::string result(text);
  std::ranges::transform(result, result.begin(), lower);
  return result;
}

bool equalIgnoringCase(std::string_view a, std::string_view b) {
  return std::ranges::equal(a, b, {}, lower, lower);
}

bool containsIgnoringCase(std::string_view text, std::string_view part) {
  // The search reports an empty part as an empty range, just like no match, so that case is
  // decided first.
  return part.empty() || !std::ranges::search(text, part, {}, lower, lower).empty();
}

bool compareByLength(std::string_view a, std::string_view b) {
  // The characters decide only between equal lengths: "b" comes before "aa", and "aa" before "ab".
  return std::tuple(a.size(), a) < std::tuple(b.size(), b);
}

std::string descriptionForSize(uint64_t size) {
  // The limits belong to the smaller unit: 1,000,000 is still "1,000 KB", and one byte more is
  // counted in MB.
  if (size == 0) return "0";
  if (size <= 1'000) return fmt::format("{} byte{}", size, plural(size));
  const auto amount = [&](double unit, int digits) { return localText(static_cast<double>(size) / unit, digits); };
  if (size <= 1'000'000) return amount(1e3, 1) + " KB";
  if (size <= 1'000'000'000) return amount(1e6, 1) + " MB";
  return amount(1e9, 3) + " GB";
}

Result<std::string> stringWithEnvironmentValue(const std::string& name) {
  // A variable that is set but empty counts as found.
  if (const char* value = std::getenv(name.c_str())) return value;
  return fail("NSStringExtraErrorDomain", -1, fmt::format("env var {} not found", name));
}

}  // namespace kiv
