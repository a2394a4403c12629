// A lock on a folder. Threads and processes use it to take turns at the folder's files, and need no lock file for that.

#pragma once

#include <string>
#include <sys/types.h>
#include <utility>

namespace zelk {

class FolderLock {
public:
    // Waits until it can lock the folder that contains the file. Where the folder can't be opened or its file system
    // has no locks, only the threads of this process wait for one another.
    explicit FolderLock(const std::string& filePath);
    ~FolderLock();
    FolderLock(const FolderLock&) = delete;
    FolderLock& operator=(const FolderLock&) = delete;

private:
    std::pair<dev_t, ino_t> folder;
    int descriptor;
};

} // namespace zelk
