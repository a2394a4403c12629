// An advisory lock on a folder. Processes use it to take turns at the folder's files, and need no lock file for that.

#pragma once

#include <string>

namespace zelk {

class FolderLock {
public:
    // Waits until it can lock the folder that contains the file. Locks nothing when the folder can't be opened or its
    // file system has no locks.
    explicit FolderLock(const std::string& filePath);
    ~FolderLock();
    FolderLock(const FolderLock&) = delete;
    FolderLock& operator=(const FolderLock&) = delete;

private:
    int descriptor;
};

} // namespace zelk
