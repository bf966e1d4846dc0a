#pragma once

#include <string>
#include <vector>

#include "storage/s3/AWSService.h"

namespace kiv {

struct SQSMessage {
  std::string body;
  std::string receiptHandle;  // by which it is deleted
};

// AWS's message queues. A message that was received but not deleted comes again.
class SQS final {
 public:
  static constexpr std::string_view errorDomain = "SQSErrorDomain";

  SQS(const StorageLocation& location, const std::string& secretAccessKey, CloudServices& services)
      : service_("sqs", location, secretAccessKey, services) {}

  Result<std::string> createQueue(const std::string& name, OpDelegate* opDelegate) const;  // answers its URL
  Result<std::string> queueArn(const std::string& queueURL, OpDelegate* opDelegate) const;
  // Lets a topic send messages to the queue.
  Result<> setSendMessagePermission(const std::string& queueURL, const std::string& queueArn,
                                    const std::string& sourceArn, OpDelegate* opDelegate) const;
  Result<std::vector<SQSMessage>> receiveMessages(const std::string& queueURL, int maxMessages,
                                                  OpDelegate* opDelegate) const;
  Result<> deleteMessage(const std::string& queueURL, const std::string& receiptHandle, OpDelegate* opDelegate) const;
  Result<> deleteQueue(const std::string& queueURL, OpDelegate* opDelegate) const;

 private:
  Result<Json> send(const std::string& action, const Json& parameters, OpDelegate* opDelegate) const;

  const AWSService service_;
};

}  // namespace kiv
