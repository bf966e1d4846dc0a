#pragma once

#include <string>
#include <vector>

namespace kiv {

// The rules by which a bucket moves and deletes objects by itself. They belong to the bucket's owner: rules that aren't
// removed here are sent back unchanged.
struct LifecycleConfiguration {
  struct Rule {
    std::string id;
    std::string prefix;  // of the keys that the rule is for
  };

  std::string document;           // as the service sent it; empty without rules
  std::string minimumObjectSize;  // belongs to the document, and is sent in a header

  std::vector<Rule> rules() const;
  void removeRule(const std::string& id);
};

}  // namespace kiv
