#include "storage/s3/S3ItemFS.h"

#include "storage/ItemFSContract.h"
#include "storage/s3/TestS3Bucket.h"

namespace kiv {
namespace {

class S3Place final : public ItemFSPlace {
 public:
  explicit S3Place(TestS3Bucket::Kind kind) : kind_(kind), bucket_(kind) {}
  std::unique_ptr<ItemFS> open() override { return bucket_ ? bucket_.open() : nullptr; }
  std::string path() const override { return "/" + bucket_.name + "/a folder"; }
  bool losesReplacedObjects() const override { return kind_ == TestS3Bucket::Kind::versioned; }

 private:
  const TestS3Bucket::Kind kind_;
  TestS3Bucket bucket_;
};

INSTANTIATE_TEST_SUITE_P(S3ItemFS, ItemFSContract,
                         testing::Values([] { return std::make_unique<S3Place>(TestS3Bucket::Kind::plain); },
                                         [] { return std::make_unique<S3Place>(TestS3Bucket::Kind::versioned); }));

}  // namespace
}  // namespace kiv
