#include "platform/file_access.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdint>
#include <fcntl.h>
#include <linux/posix_acl.h>
#include <linux/posix_acl_xattr.h>
#include <sys/xattr.h>
#include <tuple>
#include <unistd.h>
#include <utility>

namespace zelk {
namespace {

constexpr char accessListName[] = "system.posix_acl_access";

// Gives a new file the access list of the one that it will replace, or else one that says the same as its mode. If the
// new file has another owner or group, the list then names the old one. Returns false when it can't be set.
bool copyAccessList(int file, const char* replaced, const struct stat& old, const struct stat& own)
{
    using Entry = posix_acl_xattr_entry;
    struct {
        posix_acl_xattr_header header = {POSIX_ACL_XATTR_VERSION};
        std::array<Entry, 512> entries; // in the order of their tags
    } list;
    const bool hasNewOwner = own.st_uid != old.st_uid, hasNewGroup = own.st_gid != old.st_gid;
    const ssize_t size = getxattr(replaced, accessListName, &list, sizeof list - 2 * sizeof(Entry)); // it may grow
    if (size == -1 && errno != ENODATA) return false;

    auto end = list.entries.begin();
    // The system ignores a list while the mode gives the group no rights.
    if (size == -1 || ((hasNewOwner || hasNewGroup) && !(old.st_mode & S_IRWXG)))
        for (const auto& [tag, shift] : {std::pair(ACL_USER_OBJ, 6), {ACL_GROUP_OBJ, 3}, {ACL_MASK, 3}, {ACL_OTHER, 0}})
            *end++ = {uint16_t(tag), uint16_t(old.st_mode >> shift & 7), uint32_t(ACL_UNDEFINED_ID)};
    else
        end += size / sizeof(Entry);
    const auto find = [&](int tag) { return std::ranges::find(list.entries.begin(), end, tag, &Entry::e_tag); };
    const auto owner = find(ACL_USER_OBJ), group = find(ACL_GROUP_OBJ), mask = find(ACL_MASK), others = find(ACL_OTHER);
    if (owner == end || group == end || mask == end || others == end) return false;

    const auto name = [&](uint16_t tag, uint32_t id, uint16_t rights) {
        const auto isNamed = [&](const Entry& entry) { return entry.e_tag == tag && entry.e_id == id; };
        const auto named = std::find_if(list.entries.begin(), end, isNamed);
        if (named == end) *end++ = {tag, 0, id};
        named->e_perm |= rights;
    };
    if (hasNewOwner) {
        name(ACL_USER, old.st_uid, owner->e_perm);
        owner->e_perm |= ACL_READ; // the new one has read the file, maybe by another right
        mask->e_perm |= ACL_READ;  // an owner can read whatever the mask says, but a user who is named can't
    }
    if (hasNewGroup) {
        name(ACL_GROUP, old.st_gid, group->e_perm);
        group->e_perm = others->e_perm; // the new one's members were among them
        mask->e_perm |= others->e_perm;
    }
    std::ranges::sort(list.entries.begin(), end, {}, &Entry::e_tag);
    const size_t count = size_t(end - list.entries.begin());
    return fsetxattr(file, accessListName, &list, sizeof list.header + count * sizeof(Entry), 0) == 0;
}

// Only its owner and root may read a file without changing its time of access. Somebody may have put a link in its
// place, which we don't follow, as opening a device or a pipe can do harm.
bool isOwn(const char* path)
{
    const int file = ::open(path, O_RDONLY | O_NOATIME | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC);
    if (file == -1) return false;
    close(file);
    return true;
}

// A user namespace, such as a container's, shows users and groups that it doesn't know as "nobody". This turns them
// into -1, which no access list can name. A real "nobody" stays the owner of a file that it saves itself.
void forgetUnknownOwner(int file, const char* replaced, struct stat& old)
{
    constexpr uint32_t nobody = 65534;
    constexpr ino_t initialNamespace = 0xEFFFFFFD;
    struct stat own;
    if (stat("/proc/self/ns/user", &own) == 0 && own.st_ino == initialNamespace) return;
    if (old.st_uid == nobody && !isOwn(replaced)) old.st_uid = uid_t(-1);
    // If the new file shows such a group, too, we take it for the same one.
    if (old.st_gid == nobody && fstat(file, &own) == 0 && own.st_gid != nobody) old.st_gid = gid_t(-1);
}

} // namespace

void copyAccess(int file, const char* replaced, struct stat old)
{
    fremovexattr(file, accessListName); // the folder may have given it one
    fchmod(file, old.st_mode & 0777);   // the umask may have taken some away
    const bool isPrivate = !(old.st_mode & (S_IRGRP | S_IROTH));
    if (!isPrivate) forgetUnknownOwner(file, replaced, old); // only its owner or root can have read a private file
    // Only root may give a file away, but users can choose among their own groups.
    if (fchown(file, old.st_uid, old.st_gid) != 0) std::ignore = fchown(file, uid_t(-1), old.st_gid);
    struct stat own = {};
    fstat(file, &own);

    const bool hasSameOwner = own.st_uid == old.st_uid, hasSameGroup = own.st_gid == old.st_gid;
    const int failure = getxattr(replaced, accessListName, nullptr, 0) == -1 ? errno : 0;
    if (failure == ENODATA || failure == ENOTSUP) {
        if ((hasSameOwner && hasSameGroup) || (old.st_mode & 0444) == 0444) return;
        // Without access lists, we rely on the old owner being in the group.
        if (failure == ENOTSUP && hasSameGroup && (old.st_mode & 0440) == 0440) return;
    }
    if (copyAccessList(file, replaced, old, own) || (hasSameOwner && isPrivate)) return;
    fchmod(file, (old.st_mode & 0777) | 0444);
}

} // namespace zelk
