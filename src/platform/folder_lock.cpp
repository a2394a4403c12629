// The system ends a lock with its process, so a crash leaves none behind.

#include "platform/folder_lock.h"

#include <cerrno>
#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

namespace zelk {

FolderLock::FolderLock(const std::string& filePath)
{
    const std::string folder = filePath.substr(0, filePath.rfind('/') + 1) + '.';
    descriptor = open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (descriptor == -1) return;
    while (flock(descriptor, LOCK_EX) != 0 && errno == EINTR) {
    }
}

FolderLock::~FolderLock()
{
    if (descriptor == -1) return;
    flock(descriptor, LOCK_UN); // closing alone would leave the lock to a process that was forked meanwhile
    close(descriptor);
}

} // namespace zelk
