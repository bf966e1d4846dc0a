// Makes files cloud-only again, after a backup has read them. Linux knows no such files yet: every path is left alone.
#include <csignal>

#include "kivevicter/KivEvicter.h"

namespace kiv {
namespace {

class NoCloud final : public CloudProvider {
  Result<Item> identifierForUserVisibleFile(const std::string&) override { return noSuchItem(); }
  Result<std::vector<std::string>> domains() override { return std::vector<std::string>(); }
  bool hasManagerForDomain(const std::string&) override { return false; }
  Result<> evictItem(const std::string&, const std::string&) override { return noSuchItem(); }
  bool isUbiquitousItem(const std::string&) override { return false; }
  Result<bool> evictUbiquitousItem(const std::string&) override { return noSuchItem(); }

  static std::unexpected<Error> noSuchItem() {
    return fail(errorDomain, kNoSuchItem, "the file belongs to no cloud provider");
  }
};

}  // namespace
}  // namespace kiv

int main() {
  std::signal(SIGPIPE, SIG_IGN);  // an agent that is gone makes writes fail
  kiv::NoCloud cloud;
  return kiv::KivEvicter(cloud).run();
}
