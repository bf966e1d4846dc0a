#include "kivagent/run/ExcludeExpressions.h"

#define PCRE2_CODE_UNIT_WIDTH 8
#include <fmt/format.h>
#include <pcre2.h>

#include <algorithm>
#include <atomic>

#include "core/base/Text.h"
#include "core/base/ZoLog.h"

namespace kiv {

namespace {

constexpr std::string_view kErrorDomain = "ExcludeExpressionErrorDomain";

// "*" is any run of characters, "?" one UTF-8 character.
bool matchesWildcards(std::string_view pattern, std::string_view text) {
  size_t p = 0, t = 0, afterStar = std::string_view::npos, retry = 0;
  while (t < text.size()) {
    if (p < pattern.size() && pattern[p] == '*') {
      afterStar = ++p;
      retry = t;
    } else if (p < pattern.size() && pattern[p] == '?') {
      ++p;
      do ++t;
      while (t < text.size() && (text[t] & 0xC0) == 0x80);
    } else if (p < pattern.size() && pattern[p] == text[t]) {
      ++p, ++t;
    } else if (afterStar != std::string_view::npos) {
      p = afterStar;
      t = ++retry;
    } else {
      return false;
    }
  }
  return pattern.find_first_not_of('*', p) == std::string_view::npos;
}

}  // namespace

struct ExcludeExpressions::Regex {
  std::string pattern;
  std::unique_ptr<pcre2_code, decltype(&pcre2_code_free)> code;
  mutable std::atomic_flag hasFailed;

  bool matches(const std::string& path) const {
    thread_local const std::unique_ptr<pcre2_match_data, decltype(&pcre2_match_data_free)> data(
        pcre2_match_data_create(1, nullptr), pcre2_match_data_free);
    const int result =
        pcre2_match(code.get(), reinterpret_cast<PCRE2_SPTR>(path.data()), path.size(), 0, 0, data.get(), nullptr);
    // Better a file too many in the backup than one too few.
    if (result < 0 && result != PCRE2_ERROR_NOMATCH && !hasFailed.test_and_set())
      LOG_WARN("regular expression \"{}\" takes too long for some paths; they are not excluded by it", pattern);
    return result >= 0;
  }
};

ExcludeExpressions::ExcludeExpressions() = default;
ExcludeExpressions::~ExcludeExpressions() = default;

bool ExcludeExpressions::Expression::matches(std::string_view subject) const {
  switch (kind) {
    case Kind::begins:
      return subject.starts_with(text);
    case Kind::ends:
      return subject.ends_with(text);
    case Kind::contains:
      return subject.find(text) != std::string_view::npos;
    case Kind::wildcard:
      return matchesWildcards(text, subject);
  }
  return false;
}

void ExcludeExpressions::addWildcardString(std::string_view pattern) {
  if (pattern.find_first_not_of("*/") == std::string_view::npos) return;

  if (!pattern.starts_with('/') && pattern.ends_with('/')) pattern.remove_suffix(1);  // "node_modules/"
  const bool hasSlash = pattern.find('/') != std::string_view::npos;
  const auto add = [&](Kind kind, std::string_view text) {
    (hasSlash ? forPaths_ : forNames_).push_back({kind, std::string(text)});
  };
  const auto addEnd = [&](std::string_view text, bool isWhole) {
    const size_t name = text.rfind('/') + 1;
    exact_[std::string(text.substr(name))].push_back({std::string(text.substr(0, name ? name - 1 : 0)), isWhole});
  };

  const auto stars = std::ranges::count(pattern, '*');
  const bool begins = pattern.starts_with('*'), ends = pattern.ends_with('*');
  const bool hasQuestionMark = pattern.find('?') != std::string_view::npos;
  if (hasQuestionMark || stars > begins + ends) {
    add(Kind::wildcard, pattern);
  } else if (begins && ends) {
    add(Kind::contains, pattern.substr(1, pattern.size() - 2));
  } else if (ends) {
    add(Kind::begins, pattern.substr(0, pattern.size() - 1));
  } else if (begins && !hasSlash) {
    add(Kind::ends, pattern.substr(1));
  } else if (begins) {
    addEnd(pattern.substr(1), false);
  } else if (pattern.starts_with('/')) {
    if (!pattern.ends_with('/')) addEnd(pattern, true);
    roots_.emplace_back(pattern);
  } else {
    addEnd(pattern, false);
  }
}

Result<> ExcludeExpressions::addRegex(const std::string& pattern) {
  if (pattern.empty()) return {};
  // The limit, for each place where a match may begin, keeps a careless expression from stopping the backup.
  const std::string limited = "(*LIMIT_MATCH=100000)" + pattern;
  int code = 0;
  size_t offset = 0;
  auto* compiled = pcre2_compile(reinterpret_cast<PCRE2_SPTR>(limited.data()), limited.size(),
                                 PCRE2_UTF | PCRE2_UCP | PCRE2_MATCH_INVALID_UTF, &code, &offset, nullptr);
  if (!compiled) {
    char text[256] = "";
    pcre2_get_error_message(code, reinterpret_cast<PCRE2_UCHAR*>(text), sizeof text);
    return fail(kErrorDomain, code, fmt::format("invalid regular expression \"{}\": {}", pattern, text));
  }
  std::unique_ptr<const Regex> regex(new Regex{pattern, {compiled, pcre2_code_free}});
  if (regex->matches(""))
    return fail(
        kErrorDomain, kMatchesAll,
        fmt::format("the regular expression \"{}\" matches an empty text, and so would exclude everything; please "
                    "remove its empty alternative, or let it match at least one character",
                    pattern));
  regexes_.push_back(std::move(regex));
  return {};
}

bool ExcludeExpressions::matches(std::string_view directory, std::string_view filename) const {
  if (directory == "/") directory = {};
  if (const auto found = exact_.find(filename); found != exact_.end())
    for (const auto& parent : found->second)
      if (parent.isWhole ? directory == parent.text : directory.ends_with(parent.text)) return true;
  if (std::ranges::any_of(roots_, [&](const auto& root) { return isAtOrBelow(directory, root); })) return true;
  if (std::ranges::any_of(forNames_, [&](const auto& expression) { return expression.matches(filename); })) return true;

  if (forPaths_.empty() && regexes_.empty()) return false;
  const std::string path = fmt::format("{}/{}", directory, filename);
  return std::ranges::any_of(forPaths_, [&](const auto& expression) { return expression.matches(path); }) ||
         std::ranges::any_of(regexes_, [&](const auto& regex) { return regex->matches(path); });
}

}  // namespace kiv
