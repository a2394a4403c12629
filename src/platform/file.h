// An open file that is read and written at given places.

#pragma once

#include <cstdint>
#include <span>
#include <sys/uio.h>

namespace zelk {

// Failures throw std::system_error.
class File {
public:
    File() = default;
    ~File() { close(); }
    File(const File&) = delete;
    File& operator=(const File&) = delete;

    // Opens a regular file for reading. Throws for pipes, folders and devices.
    void open(const char* path);
    void close();
    // Closes the file and removes it, unless the path now names another one.
    void closeAndRemove(const char* path);
    bool isOpen() const { return descriptor != -1; }

    uint64_t size() const;
    uint64_t blockSize(); // of the file system, between 512 and 4096
    void truncate(int64_t length);
    void sync();

    // Returns how many bytes it read: fewer than size only at the end of the file.
    uint64_t readAt(void* buffer, uint64_t size, uint64_t offset);
    // These return how many bytes were written, which may be fewer than asked for, or -1 with errno. They don't throw.
    int64_t writeAt(const void* buffer, uint64_t size, int64_t offset);
    int64_t writeAt(std::span<const iovec> buffers, int64_t offset);

private:
    friend void createNewFile(File& file, const char* path, const char* replaced);

    int descriptor = -1;
    uint64_t cachedBlockSize = 0;
};

// Returns whether both paths lead to one file.
bool isSameFile(const char* path, const char* other);

// Returns the block size that we use for a file system with these sizes.
uint64_t preferredBlockSize(uint64_t fileSystemBlock, uint64_t fragment);

// Opens a new file for reading and writing. Throws when the path already exists. With the path of a file that it will
// replace, the new one has the same owner, group and mode where the system allows that, and the same users can read it.
// Where that isn't possible, everybody can. Two may lose it: on a file system without access lists, an old owner who
// isn't in the file's group; in a container, a group that it doesn't know, if it also shows the new file's as "nobody".
void createNewFile(File& file, const char* path, const char* replaced = nullptr);

} // namespace zelk
