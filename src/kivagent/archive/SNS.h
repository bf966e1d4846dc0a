#pragma once

#include <map>
#include <string>

#include "storage/s3/AWSService.h"

namespace kiv {

// AWS's notifications: a message that is published to a topic goes to all queues that have subscribed to the topic.
class SNS final {
 public:
  static constexpr std::string_view errorDomain = "SNSErrorDomain";

  SNS(const StorageLocation& location, const std::string& secretAccessKey, CloudServices& services)
      : service_("sns", location, secretAccessKey, services) {}

  // Both return the ARN of what they have made.
  Result<std::string> createTopic(const std::string& name, OpDelegate* opDelegate) const;
  Result<std::string> subscribe(const std::string& queueArn, const std::string& topicArn, OpDelegate* opDelegate) const;
  Result<> deleteTopic(const std::string& topicArn, OpDelegate* opDelegate) const;  // with its subscriptions

 private:
  // Returns the text in <{action}Response><{action}Result><{name}>.
  Result<std::string> send(const std::string& action, std::map<std::string, std::string> parameters,
                           const std::string& name, OpDelegate* opDelegate) const;

  const AWSService service_;
};

}  // namespace kiv
