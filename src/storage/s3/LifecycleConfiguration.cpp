/*
 * Reads and edits a bucket's lifecycle rules in their XML text. Each call parses the document
 * anew, so the text is the only state.
 */
#include "storage/s3/LifecycleConfiguration.h"

#include <pugixml.hpp>
#include <sstream>

namespace kiv {
namespace {

constexpr const char* kRoot = "LifecycleConfiguration";

// The prefix may be in the rule, its Filter or the Filter's And; the first one found counts.
// Missing nodes are null handles in pugixml, and their children are null too.
std::string prefixOf(const pugi::xml_node& rule) {
  const pugi::xml_node filter = rule.child("Filter");
  for (const auto& node : {rule, filter, filter.child("And")})
    if (const auto prefix = node.child("Prefix")) return prefix.child_value();
  return "";
}

}  // namespace

std::vector<LifecycleConfiguration::Rule> LifecycleConfiguration::rules() const {
  pugi::xml_document xml;
  xml.load_string(document.c_str());
  std::vector<Rule> rules;
  for (const auto& rule : xml.child(kRoot).children("Rule")) rules.push_back({rule.child_value("ID"), prefixOf(rule)});
  return rules;
}

void LifecycleConfiguration::removeRule(const std::string& id) {
  pugi::xml_document xml;
  // The default parsing would drop comments and the declaration.
  xml.load_string(document.c_str(), pugi::parse_full);
  pugi::xml_node root = xml.child(kRoot);
  // The loop also removes further rules with the same id.
  while (const pugi::xml_node rule =
             root.find_child([&](const pugi::xml_node& node) { return node.child_value("ID") == id; }))
    root.remove_child(rule);
  std::ostringstream text;
  // Without any rule left, the document becomes empty.
  if (root.child("Rule")) xml.save(text, "", pugi::format_raw);
  document = text.str();
}

}  // namespace kiv
