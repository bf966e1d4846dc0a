#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "core/base/Result.h"

namespace kiv {

// What a folder plan leaves out by name or path. Filled by one thread, then asked by all workers of a run, once for
// every file: so exact names lie in a hash table, and most other patterns need no path to be put together.
//
// A wildcard pattern without a slash is matched against the name, one with a slash against the path. "*" stands for any
// characters, slashes too, "?" for one. Without either, "/a" is that path and all below it, "a/b" the end of a path.
class ExcludeExpressions final {
 public:
  ExcludeExpressions();
  ~ExcludeExpressions();

  // Patterns that say nothing, such as "" and "/*", exclude nothing.
  void addWildcardString(std::string_view pattern);
  // The expression matches if it is found anywhere in the path. If it also matches an empty text, it would exclude
  // everything, and is refused with kMatchesAll.
  Result<> addRegex(const std::string& pattern);
  static constexpr int64_t kMatchesAll = -1;

  // The item's path is its directory ("/" or without a trailing slash), a slash and its name. "/" itself has no name.
  bool matches(std::string_view directory, std::string_view filename) const;

 private:
  struct Regex;
  enum class Kind { begins, ends, contains, wildcard };
  struct Expression {
    Kind kind;
    std::string text;
    bool matches(std::string_view subject) const;
  };
  struct Hash {
    using is_transparent = void;
    size_t operator()(std::string_view text) const { return std::hash<std::string_view>()(text); }
  };
  struct Parent {
    std::string text;
    bool isWhole;  // if not, `text` is the end of the directory's path
  };

  // Directories by name: an item with the name in one of its directories matches.
  std::unordered_map<std::string, std::vector<Parent>, Hash, std::equal_to<>> exact_;
  std::vector<std::string> roots_;  // all below them matches
  std::vector<Expression> forNames_, forPaths_;
  std::vector<std::unique_ptr<const Regex>> regexes_;
};

}  // namespace kiv
