#include "platform/FullDiskAccess.h"

#include <linux/capability.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace kiv {

Result<bool> FullDiskAccess::granted() {
  if (::geteuid() != 0) return true;
  __user_cap_header_struct header{.version = _LINUX_CAPABILITY_VERSION_3, .pid = 0};
  __user_cap_data_struct data[_LINUX_CAPABILITY_U32S_3] = {};
  if (::syscall(SYS_capget, &header, data) != 0) return fail(posixError(errno, "failed to read own capabilities"));
  return (data[0].effective & (1u << CAP_DAC_READ_SEARCH | 1u << CAP_DAC_OVERRIDE)) != 0;
}

}  // namespace kiv
