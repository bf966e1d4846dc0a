#pragma once

#include <deque>

#include "storage/cloud/TestCloud.h"

namespace kiv {

// Glacier's vaults, with the topics and queues that tell of their jobs. All jobs end at once.
class TestVaults final : public TestCloudService {
 public:
  std::map<std::string, std::string> archives;  // contents by id
  std::set<std::string> failing, slow;          // archives whose jobs fail, or never end
  std::deque<std::string> notices;              // in the queue
  std::set<std::string> topics, queues;         // that exist
  std::map<std::string, int> jobs, downloads;   // of each archive

  bool hasHost(std::string_view host) const override {
    return host.ends_with(".us-east-1.amazonaws.com") && !host.starts_with("s3.");
  }
  std::string uploads() const override { return "no uploads"; }
  TestHTTPResponse refusal(int status) const override {
    return jsonResponse({{"code", "Sorry"}, {"message", "No."}}, status);
  }

  TestHTTPResponse reply(const TestHTTPRequest& request) override {
    const std::string host = headerOf(request, "Host");
    if (!headerOf(request, "Authorization").contains(fmt::format("/us-east-1/{}/", host.substr(0, host.find('.')))))
      return refusal(403);
    if (host.starts_with("glacier.")) return replyAsGlacier(request);
    return host.starts_with("sns.") ? replyAsSNS(request) : replyAsSQS(request);
  }

 private:
  TestHTTPResponse replyAsGlacier(const TestHTTPRequest& request) {
    const std::string prefix = "/-/vaults/photos/";
    if (!request.path.starts_with(prefix) || headerOf(request, "x-amz-glacier-version").empty()) return refusal(400);
    const std::string path = request.path.substr(prefix.size());
    if (request.method == "DELETE") return {.status = archives.erase(path.substr(path.find('/') + 1)) ? 204 : 404};
    if (request.method == "POST") {
      const auto job = json::parse(std::string_view(request.body)).value_or(Json());
      const std::string id = json::text(job, "ArchiveId").value_or("");
      if (!archives.contains(id) || !topics.contains(json::text(job, "SNSTopic").value_or(""))) return refusal(404);
      const std::string jobId = fmt::format("{}-{}", id, ++jobs[id]);
      const Json message{
          {"ArchiveId", id}, {"JobId", jobId}, {"StatusCode", failing.contains(id) ? "Failed" : "Succeeded"}};
      if (!slow.contains(id))
        notices.push_back(json::write({{"Type", "Notification"}, {"Message", json::write(message)}}));
      return {.status = 202, .headers = {{"x-amz-job-id", jobId}}};
    }
    const std::string id = path.substr(path.find('/') + 1, path.rfind('-') - path.find('/') - 1);
    if (!archives.contains(id)) return refusal(404);
    ++downloads[id];
    return {.body = archives[id]};
  }

  TestHTTPResponse replyAsSNS(const TestHTTPRequest& request) {
    const auto fields = formFields(request.body);
    const std::string action = fields.at("Action");
    const auto answer = [&](const std::string& name, const std::string& value) -> TestHTTPResponse {
      return {.body =
                  fmt::format("<{0}Response><{0}Result><{1}>{2}</{1}></{0}Result></{0}Response>", action, name, value)};
    };
    if (action == "CreateTopic") return answer("TopicArn", *topics.insert("arn:" + fields.at("Name")).first);
    if (!topics.contains(fields.at("TopicArn"))) return refusal(404);
    if (action == "Subscribe") return answer("SubscriptionArn", "arn:subscription");
    topics.erase(fields.at("TopicArn"));
    return answer("Nothing", "");
  }

  TestHTTPResponse replyAsSQS(const TestHTTPRequest& request) {
    const std::string action = headerOf(request, "X-Amz-Target");
    const auto parameters = json::parse(std::string_view(request.body)).value_or(Json());
    const auto url = json::text(parameters, "QueueUrl").value_or("");
    if (action == "AmazonSQS.CreateQueue")
      return jsonResponse(
          {{"QueueUrl", *queues.insert("https://" + json::text(parameters, "QueueName").value_or("")).first}});
    if (!queues.contains(url)) return refusal(400);
    if (action == "AmazonSQS.GetQueueAttributes") return jsonResponse({{"Attributes", {{"QueueArn", "arn:queue"}}}});
    if (action == "AmazonSQS.DeleteQueue") queues.erase(url);
    if (action == "AmazonSQS.DeleteMessage") std::erase(notices, json::text(parameters, "ReceiptHandle"));
    if (action != "AmazonSQS.ReceiveMessage") return {};
    Json messages = Json::array();
    for (const std::string& notice : notices) messages.push_back({{"Body", notice}, {"ReceiptHandle", notice}});
    return jsonResponse({{"Messages", messages}});
  }
};

}  // namespace kiv
