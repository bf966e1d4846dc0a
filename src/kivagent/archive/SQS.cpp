/*
 * Public methods build a JSON object for one SQS action, and send() posts it with the action's
 * name in a header and parses the answer. The URL from createQueue() addresses the queue in all
 * later calls, while its ARN, which queueArn() asks for separately, is what the access policy
 * names. A message is handled by receiveMessages() and then deleteMessage() with the handle that
 * came with it.
 */
#include "kivagent/archive/SQS.h"

namespace kiv {

Result<Json> SQS::send(const std::string& action, const Json& parameters, OpDelegate* opDelegate) const {
  const std::string body = json::write(parameters);
  const CloudReply reply = TRY(service_.send(
      {.method = "POST",
       .url = "/",
       .headers = {{"Content-Type", "application/x-amz-json-1.0"}, {"X-Amz-Target", "AmazonSQS." + action}},
       .body = bytesOf(body)},
      opDelegate));
  // An empty body counts as an empty object, since parsing it would fail. A caller that needs a
  // field then reports that field as missing.
  if (reply.body.empty()) return Json::object();
  return reply.json();
}

// The period is in seconds: 1209600 / 86400 = 14 days, the longest that SQS allows.
Result<std::string> SQS::createQueue(const std::string& name, OpDelegate* opDelegate) const {
  // Messages stay for as long as they can: they may tell of archives that are needed days later.
  const Json reply = TRY(
      send("CreateQueue", {{"QueueName", name}, {"Attributes", {{"MessageRetentionPeriod", "1209600"}}}}, opDelegate));
  if (auto url = json::text(reply, "QueueUrl")) return *std::move(url);
  return fail(errorDomain, -1, "QueueURL not found in CreateQueue response");
}

Result<std::string> SQS::queueArn(const std::string& queueURL, OpDelegate* opDelegate) const {
  const Json reply =
      TRY(send("GetQueueAttributes", {{"QueueUrl", queueURL}, {"AttributeNames", {"QueueArn"}}}, opDelegate));
  const Json* const attributes = json::object(reply, "Attributes");
  if (auto arn = attributes ? json::text(*attributes, "QueueArn") : std::nullopt) return *std::move(arn);
  return fail(errorDomain, -1, "QueueArn not found in GetQueueAttributes response");
}

Result<> SQS::setSendMessagePermission(const std::string& queueURL, const std::string& queueArn,
                                       const std::string& sourceArn, OpDelegate* opDelegate) const {
  // The principal is everyone, so it is the condition that narrows the permission to messages
  // coming from sourceArn.
  const Json statement{{"Effect", "Allow"},
                       {"Principal", {{"AWS", "*"}}},
                       {"Action", "sqs:SendMessage"},
                       {"Resource", queueArn},
                       {"Condition", {{"ArnEquals", {{"aws:SourceArn", sourceArn}}}}}};
  const Json policy{{"Version", "2012-10-17"}, {"Statement", Json::array({statement})}};
  // The policy is itself a text attribute, so it is written as JSON inside the JSON of the
  // request. Setting it replaces the queue's earlier policy.
  TRY(send("SetQueueAttributes", {{"QueueUrl", queueURL}, {"Attributes", {{"Policy", json::write(policy)}}}},
           opDelegate));
  return {};
}

Result<std::vector<SQSMessage>> SQS::receiveMessages(const std::string& queueURL, int maxMessages,
                                                     OpDelegate* opDelegate) const {
  const Json reply =
      TRY(send("ReceiveMessage", {{"QueueUrl", queueURL}, {"MaxNumberOfMessages", maxMessages}}, opDelegate));
  std::vector<SQSMessage> messages;
  // An answer without "Messages" gives an empty vector, not an error. A missing field of a message
  // becomes an empty text.
  if (const Json* const received = json::array(reply, "Messages"))
    for (const Json& message : *received)
      messages.push_back({json::text(message, "Body").value_or(""), json::text(message, "ReceiptHandle").value_or("")});
  return messages;
}

Result<> SQS::deleteMessage(const std::string& queueURL, const std::string& receiptHandle,
                            OpDelegate* opDelegate) const {
  TRY(send("DeleteMessage", {{"QueueUrl", queueURL}, {"ReceiptHandle", receiptHandle}}, opDelegate));
  return {};
}

Result<> SQS::deleteQueue(const std::string& queueURL, OpDelegate* opDelegate) const {
  TRY(send("DeleteQueue", {{"QueueUrl", queueURL}}, opDelegate));
  return {};
}

}  // namespace kiv
