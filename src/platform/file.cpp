#include "platform/file.h"

#include "platform/file_access.h"

#include <algorithm>
#include <bit>
#include <cerrno>
#include <fcntl.h>
#include <limits>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <system_error>
#include <unistd.h>

namespace zelk {
namespace {

constexpr uint64_t smallestBlock = 512;
constexpr uint64_t largestBlock = 4096;

[[noreturn]] void fail(int code)
{
    throw std::system_error(code, std::system_category());
}

bool isSameFile(const struct stat& file, const struct stat& other)
{
    return file.st_dev == other.st_dev && file.st_ino == other.st_ino;
}

} // namespace

bool isSameFile(const char* path, const char* other)
{
    struct stat statuses[2];
    return stat(path, &statuses[0]) == 0 && stat(other, &statuses[1]) == 0 && isSameFile(statuses[0], statuses[1]);
}

uint64_t preferredBlockSize(uint64_t fileSystemBlock, uint64_t fragment)
{
    return std::bit_ceil(std::clamp(std::min(fileSystemBlock, fragment), smallestBlock, largestBlock));
}

void File::open(const char* path)
{
    close();
    struct stat status;
    if (stat(path, &status) != 0) fail(errno);
    if (!S_ISREG(status.st_mode)) fail(EINVAL); // opening a pipe would wait for its writer
    descriptor = ::open(path, O_RDONLY | O_CLOEXEC);
    if (descriptor == -1) fail(errno);
}

void createNewFile(File& file, const char* path, const char* replaced)
{
    file.close();
    struct stat old;
    const bool hasOld = replaced && stat(replaced, &old) == 0;
    file.descriptor = ::open(path, O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, hasOld ? old.st_mode & 0777 : 0664);
    if (file.descriptor == -1) fail(errno);
    if (hasOld) copyAccess(file.descriptor, replaced, old);
}

void File::close()
{
    if (descriptor != -1) ::close(descriptor);
    descriptor = -1;
    cachedBlockSize = 0;
}

void File::closeAndRemove(const char* path)
{
    // While the file is open, no other file can get its number.
    struct stat own, named;
    if (fstat(descriptor, &own) == 0 && lstat(path, &named) == 0 && isSameFile(own, named)) unlink(path);
    close();
}

uint64_t File::size() const
{
    struct stat status;
    if (fstat(descriptor, &status) != 0 || status.st_size < 0) fail(errno);
    return uint64_t(status.st_size);
}

uint64_t File::blockSize()
{
    if (cachedBlockSize == 0) {
        struct statvfs status;
        if (fstatvfs(descriptor, &status) != 0) fail(errno);
        cachedBlockSize = preferredBlockSize(status.f_bsize, status.f_frsize);
    }
    return cachedBlockSize;
}

void File::truncate(int64_t length)
{
    if (ftruncate(descriptor, length) != 0) fail(errno);
}

void File::sync()
{
    if (fsync(descriptor) != 0) fail(errno);
}

uint64_t File::readAt(void* buffer, uint64_t size, uint64_t offset)
{
    // The system refuses offsets that no file can have, but a damaged file may name one.
    if (offset > std::numeric_limits<int64_t>::max() - size) return 0;
    uint64_t done = 0;
    while (done < size) {
        const ssize_t count =
            pread(descriptor, static_cast<uint8_t*>(buffer) + done, size - done, off_t(offset + done));
        if (count == 0) break;
        if (count > 0)
            done += uint64_t(count);
        else if (errno != EINTR)
            fail(errno);
    }
    return done;
}

int64_t File::writeAt(const void* buffer, uint64_t size, int64_t offset)
{
    return pwrite(descriptor, buffer, size, offset);
}

int64_t File::writeAt(std::span<const iovec> buffers, int64_t offset)
{
    return pwritev(descriptor, buffers.data(), int(buffers.size()), offset);
}

} // namespace zelk
