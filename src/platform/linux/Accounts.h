#pragma once

#include <cerrno>
#include <vector>

namespace kiv {

// Asks the system's user or group database: one of getpwuid_r, getpwnam_r, getgrgid_r and getgrnam_r. The entry's texts
// lie in `texts`. Gives 0 or the error's number, ENOENT when there is no such entry.
template <class Ask, class Key, class Entry>
int askAccounts(Ask ask, Key key, Entry& entry, std::vector<char>& texts) {
  texts.resize(1024);
  for (;;) {
    Entry* found = nullptr;
    const int error = ask(key, &entry, texts.data(), texts.size(), &found);
    if (error == 0) return found ? 0 : ENOENT;
    if (error == ERANGE)
      texts.resize(texts.size() * 4);  // a group with many members
    else if (error != EINTR)
      return error;
  }
}

}  // namespace kiv
