// The system ends a lock with its process, so a crash leaves none behind.

#include "platform/folder_lock.h"

#include "platform/process_wide.h"

#include <algorithm>
#include <cerrno>
#include <condition_variable>
#include <fcntl.h>
#include <mutex>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>
#include <vector>

namespace zelk {
namespace {

struct LockedFolders {
    std::mutex mutex;
    std::condition_variable changed;
    std::vector<std::pair<dev_t, ino_t>> list;
};
ProcessWide<LockedFolders> lockedFolders; // by threads of this process

} // namespace

FolderLock::FolderLock(const std::string& filePath)
{
    const std::string path = filePath.substr(0, filePath.rfind('/') + 1) + '.';
    struct stat status = {}; // stays 0 for a folder that isn't there
    stat(path.c_str(), &status);
    folder = {status.st_dev, status.st_ino};
    {
        std::unique_lock lock(lockedFolders->mutex);
        lockedFolders->changed.wait(lock, [this] { return std::ranges::count(lockedFolders->list, folder) == 0; });
        lockedFolders->list.push_back(folder);
    }

    descriptor = open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (descriptor == -1) return;
    while (flock(descriptor, LOCK_EX) != 0 && errno == EINTR) {
    }
}

FolderLock::~FolderLock()
{
    if (descriptor != -1) {
        flock(descriptor, LOCK_UN); // closing alone would leave the lock to a process that was forked meanwhile
        close(descriptor);
    }
    const std::lock_guard lock(lockedFolders->mutex);
    std::erase(lockedFolders->list, folder);
    lockedFolders->changed.notify_all();
}

} // namespace zelk
