#pragma once

#include <string>

#include "core/io/FieldIO.h"
#include "platform/FileStatus.h"

// What the agent and the program kivreader say to each other, on the program's standard input and output:
//
//   start     log directory (StringIO), log level (UInt32), the user's id (UInt32)
//   request   command (UInt32) and its arguments; one at a time
//   reply     true (BooleanIO) and the result (DataIO), or false and an error (NSErrorIO)
//
// Paths and names are written like a StringIO, but may be any bytes.
namespace kiv::reader {

enum Command : uint32_t {
  kLstat = 0x100,                // path                         status, below
  kContentsOfDirectory = 0x200,  // path                         count (UInt64), names
  kACLText = 0x300,              // path                         StringIO
  kReadlink = 0x400,             // path, most bytes (UInt64)    the target
  kOpen = 0x500,                 // path                         number of the open file (Int32)
  kRead = 0x600,                 // number, most bytes (UInt64)  the next bytes, none at the end
  kClose = 0x700,                // number                       nothing
  kXattrs = 0x800,               // path                         XattrSet
  kHoleMap = 0xA00,              // path                         count, then offset and length of each (UInt64)
};

inline Result<std::string> readPath(BufferedInputStream& from) {
  if (!TRY(BooleanIO::read(from))) return fail("KivReaderExecutorErrorDomain", -1, "nil name");
  const Bytes bytes = TRY(DataIO::read(from));
  return std::string(textOf(bytes));
}

// Visits the fields of a status in the order in which they are sent. `field` gets an integer of the sent size, and the
// value.
template <class Status, class Field>
void visitStatus(Status& status, Field field) {
  constexpr uint32_t k32 = 0;
  constexpr uint64_t k64 = 0;
  uint64_t absent = 0;
  field(k32, status.dev);
  field(k64, status.ino);
  field(k32, status.mode);
  field(k32, status.nlink);
  field(k32, status.uid);
  field(k32, status.gid);
  field(k32, status.rdev);
  for (auto* time : {&status.accessTime, &status.modificationTime, &status.changeTime, &status.creationTime}) {
    field(k64, time->seconds);
    field(k64, time->nanoseconds);
  }
  field(k64, status.size);
  field(k64, status.blocks);
  field(k64, absent);  // block size
  field(k32, status.flags);
  field(k32, absent);  // generation
}

inline void writeStatus(const FileStatus& status, Bytes& to) {
  visitStatus(status, [&](auto wire, const auto& value) {
    IntegerField<decltype(wire)>::write(static_cast<decltype(wire)>(value), to);
  });
}

inline Result<FileStatus> readStatus(BufferedInputStream& from) {
  FileStatus status;
  Result<> result;
  visitStatus(status, [&](auto wire, auto& value) {
    const auto read = IntegerField<decltype(wire)>::read(from);
    if (read)
      value = static_cast<std::remove_reference_t<decltype(value)>>(*read);
    else
      result = fail(read.error());
  });
  TRY(std::move(result));
  return status;
}

}  // namespace kiv::reader
