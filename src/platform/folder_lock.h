// An advisory lock on a folder, by which processes take turns at its files without a file of their own for that.

#pragma once

#include <string>

namespace zelk {

class FolderLock {
public:
    // Waits for the lock of the folder in which the file lies. Holds nothing where that folder can't be opened or its
    // file system has no locks.
    explicit FolderLock(const std::string& filePath);
    ~FolderLock();
    FolderLock(const FolderLock&) = delete;
    FolderLock& operator=(const FolderLock&) = delete;

private:
    int descriptor;
};

} // namespace zelk
