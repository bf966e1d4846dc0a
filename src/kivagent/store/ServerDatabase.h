#pragma once

#include <memory>
#include <string>

#include "core/sqlite/Database.h"

namespace kiv {

// "server.db": the only copy of plans, storage locations and activities. One object for the whole agent; any thread may
// use it, for short blocks that wait for nothing else.
class ServerDatabase final {
 public:
  explicit ServerDatabase(std::string path) : path_(std::move(path)) {}

  // Creates the tables or brings them up to date. A damaged file is moved aside and kept, and a new one takes its
  // place: still an error, which names the old one. Until this succeeded, every use fails.
  Result<> initializeDB();

  // As Database has them.
  template <class Block>
  auto inDatabase(Block&& block) -> std::invoke_result_t<Block, Connection&> {
    if (!database_) return fail(closed());
    return database_->inDatabase(std::forward<Block>(block));
  }
  template <class Block>
  auto inTransaction(Block&& block, Durability durability = Durability::normal)
      -> std::invoke_result_t<Block, Connection&> {
    if (!database_) return fail(closed());
    return database_->inTransaction(std::forward<Block>(block), durability);
  }

 private:
  Error closed() const;

  const std::string path_;
  std::unique_ptr<Database> database_;
};

}  // namespace kiv
