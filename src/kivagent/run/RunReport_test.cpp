#include "kivagent/run/RunReport.h"

#include "kivagent/run/TestRun.h"

namespace kiv {
namespace {

using RunReport = TestRun;

TEST_F(RunReport, IsSentWhenThePlanWantsIt) {
  request.plan.emailReportJSON = {{"type", "smtp"}, {"hostname", "127.0.0.1"}};
  const struct {
    Json when;
    bool hadErrors, isSent;
  } cases[] = {{nullptr, true, false},
               {"never", true, false},
               {"always", false, true},
               {"errors", false, false},
               {"errors", true, true}};
  for (const auto& [when, hadErrors, isSent] : cases) {
    SCOPED_TRACE(when.dump() + (hadErrors ? " with errors" : ""));
    auto changed = request;
    changed.plan.emailReportJSON["when"] = when;
    kiv::Run run(changed, this->run().environment);
    sendReport(run, {}, now(), now(), hadErrors);
    // There is no address to send it to.
    EXPECT_EQ(run.errors.count() > 0, isSent);
  }
}

}  // namespace
}  // namespace kiv
