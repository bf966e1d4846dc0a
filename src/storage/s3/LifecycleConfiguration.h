#pragma once

#include <string>
#include <vector>

namespace kiv {

// The rules by which a bucket moves and deletes objects by itself. They are their owner's: what nobody removes goes
// back as it came.
struct LifecycleConfiguration {
  struct Rule {
    std::string id;
    std::string prefix;  // of the keys that it is for
  };

  std::string document;           // the service's own; empty without rules
  std::string minimumObjectSize;  // goes with it, in a header

  std::vector<Rule> rules() const;
  void removeRule(const std::string& id);
};

}  // namespace kiv
