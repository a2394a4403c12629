#include "platform/file.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cerrno>
#include <fcntl.h>
#include <limits>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/xattr.h>
#include <system_error>
#include <tuple>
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

constexpr char accessListName[] = "system.posix_acl_access";

// Gives a new file the access list of the one that it will replace, which lets further users and groups read it. If the
// new file has another owner or group, the list then names the old one. Returns false when there is no list.
bool copyAccessList(int file, const char* replaced, const struct stat& old, const struct stat& own)
{
    enum Kind : uint16_t { Owner = 1, User = 2, Group = 4, FurtherGroup = 8, Mask = 16 };
    struct Entry {
        uint16_t kind, rights;
        uint32_t id;
    };
    struct {
        uint32_t version;
        std::array<Entry, 512> entries; // in the order of their kinds
    } list;
    const ssize_t size = getxattr(replaced, accessListName, &list, sizeof list - 2 * sizeof(Entry));
    if (size <= 0) return false;

    auto end = list.entries.begin() + size_t(size) / sizeof(Entry);
    const auto find = [&](Kind kind) { return std::ranges::find(list.entries.begin(), end, kind, &Entry::kind); };
    if (find(Owner) == end || find(Group) == end || find(Mask) == end) return false;
    const auto name = [&](uint32_t id, Kind kind, Kind ownKind) {
        const auto isNamed = [&](const Entry& entry) { return entry.kind == kind && entry.id == id; };
        if (std::any_of(list.entries.begin(), end, isNamed)) return;
        const auto place = find(ownKind);
        std::copy_backward(place + 1, end, end + 1);
        place[1] = {kind, place->rights, id};
        ++end;
    };
    if (own.st_uid != old.st_uid) {
        name(old.st_uid, User, Owner);
        find(Mask)->rights |= 4; // an owner can read whatever the mask says, but a user who is named can't
    }
    if (own.st_gid != old.st_gid) name(old.st_gid, FurtherGroup, Group);
    const size_t count = size_t(end - list.entries.begin());
    return fsetxattr(file, accessListName, &list, sizeof list.version + count * sizeof(Entry), 0) == 0;
}

// Lets the same users read a new file as the one that it will replace. Where that isn't possible, everybody may.
void copyAccess(int file, const char* replaced, const struct stat& old)
{
    // Only root may give a file away, but users can choose among their own groups.
    if (fchown(file, old.st_uid, old.st_gid) != 0) std::ignore = fchown(file, uid_t(-1), old.st_gid);
    struct stat own = {};
    fstat(file, &own);
    if (copyAccessList(file, replaced, old, own)) return;
    fremovexattr(file, accessListName); // the folder may have given it one
    const bool losesReaders = old.st_mode & S_IRGRP ? own.st_gid != old.st_gid : own.st_uid != old.st_uid;
    fchmod(file, (old.st_mode & 0777) | (losesReaders ? 0444 : 0)); // the umask may have taken some away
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
