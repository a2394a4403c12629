/*
 * Sets values in a ZelkSidecarFile, saves them beside a clip in a temporary folder, and checks the
 * text or what a second object reads from it. An object must have tried to read its file before
 * save() may replace it, so the tests call refresh() or load() first. Later tests look at failed
 * writes, the rights of the new file, and several processes or threads that save at once. For
 * these, flock and fsync are replaced by versions that obey two variables of the whole process,
 * which a test has to reset when it is done.
 */
#include "file_size_limit.h"
#include "german_locale.h"
#include "sidecar/json_lexer.h"
#include "sidecar/sidecar_file.h"
#include "temporary_folder.h"
#include "test_clip.h"

#include <array>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <cmath>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <functional>
#include <future>
#include <grp.h>
#include <gtest/gtest.h>
#include <iterator>
#include <linux/posix_acl.h>
#include <linux/posix_acl_xattr.h>
#include <sched.h>
#include <sys/file.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <sys/xattr.h>
#include <tuple>
#include <unistd.h>
#include <vector>

// While this is false, flock fails as if there were no locks. It is no atomic variable, so it may
// change only while no other thread saves.
static bool hasLocks = true;
// Runs in the thread that calls fsync, and may run in several at once. It refers to variables of
// the test, so it must be cleared before these go.
static std::function<void()> onSync;

// These replace the system's functions, so that a test can pretend that the file system has no locks, or that the disk
// is slow.
extern "C" int flock(int descriptor, int operation) noexcept
{
    // Asks the kernel directly, as a call of flock would lead back here.
    if (hasLocks) return int(syscall(SYS_flock, descriptor, operation));
    errno = ENOLCK;
    return -1;
}
extern "C" int fsync(int descriptor)
{
    // Comes before the real sync, so a hook that waits holds the save at this point.
    if (onSync) onSync();
    return int(syscall(SYS_fsync, descriptor));
}

namespace zelk::test {
namespace {

using Key = ZelkMetadataKey;
using FrameKey = ZelkMetadataPerFrameKey;

class SidecarFile : public testing::Test {
protected:
    // The object keeps the pointer to reports and fills it in later calls, too, so it must not
    // outlive the test. What a second call returns knows just what the file holds, which makes it
    // the check of a save.
    ZelkSidecarFile open(const ZelkSidecarClip& clip = testClip())
    {
        ZelkSidecarFile sidecar((folder / "clip.zelk").string(), clip, &reports);
        sidecar.refresh();
        return sidecar;
    }

    std::string written() const { return textOf(path); }

    // path is built from this and so has to come after it.
    const TemporaryFolder folder;
    const std::string path = folder / "clip.sidecar";
    Reports reports;
};

// Each key that can be changed accepts one of these.
std::vector<MetadataEntry> candidates(ZelkMetadataType type)
{
    // The callers try the entries in order and keep the first that a key accepts. The first text
    // has a tab, a line break, a control character and a letter of two bytes, so that keys for
    // free text must bring these back unchanged; keys that refuse it get one of the other two.
    switch (type) {
    case ZelkMetadataType::U16:
        return {MetadataEntry(uint16_t(1)), MetadataEntry(uint16_t(4))};
    case ZelkMetadataType::U32:
        return {MetadataEntry(uint32_t(200)), MetadataEntry(uint32_t(5600))};
    case ZelkMetadataType::S16:
        return {MetadataEntry(int16_t(-15))};
    case ZelkMetadataType::Float:
        return {MetadataEntry(0.25f)};
    case ZelkMetadataType::FloatPair:
        return {MetadataEntry(std::array{90.f, -1.5f})};
    case ZelkMetadataType::Blob:
        return {MetadataEntry(std::array{0.25f, 0.5f, 1.f})};
    default:
        return {MetadataEntry("a\tb\n\x01/'\u00e9"), MetadataEntry("Disabled"), MetadataEntry("Rec.709")};
    }
}

TEST_F(SidecarFile, KeepsEveryValueThatCanBeSet)
{
    std::map<Key, MetadataEntry> clipValues;
    std::map<FrameKey, MetadataEntry> frameValues;
    ZelkSidecarFile sidecar = open();
    // Once a key has accepted an entry, the others are not tried, so the map holds what the object
    // should hold.
    for (const ZelkMetadataKeyInfo& info : clipMetadataKeyInfo())
        for (const MetadataEntry& entry : candidates(info.valueType))
            if (!clipValues.contains(info.key) && sidecar.setClipValue(info.key, entry)) clipValues[info.key] = entry;
    for (const ZelkMetadataPerFrameKeyInfo& info : frameMetadataKeyInfo())
        for (const MetadataEntry& entry : candidates(info.valueType))
            if (!frameValues.contains(info.key) && sidecar.setPerFrameValue(10, info.key, entry))
                frameValues[info.key] = entry;
    // Works in both directions: a key that is not writable must have refused all candidates, and a
    // writable one must have accepted one.
    for (const ZelkMetadataKeyInfo& info : clipMetadataKeyInfo())
        EXPECT_EQ(clipValues.contains(info.key), info.sidecarWritable) << info.name;
    for (const ZelkMetadataPerFrameKeyInfo& info : frameMetadataKeyInfo())
        EXPECT_EQ(frameValues.contains(info.key), info.editable) << info.name;
    ASSERT_TRUE(sidecar.save());

    // The values were set at frame 10, so frame 9 has none and frame 500 still has them. The check
    // runs on the object that was changed and on one that read the file, which tells an error in
    // setting from one in saving.
    const auto check = [&](const ZelkSidecarFile& file) {
        for (const auto& [key, entry] : clipValues) {
            ASSERT_NE(file.getClipValue(key), nullptr) << clipMetadataKeyInfo(key).name;
            EXPECT_EQ(*file.getClipValue(key), entry);
        }
        for (const auto& [key, entry] : frameValues) {
            EXPECT_EQ(file.getPerFrameValue(9, key), nullptr);
            ASSERT_NE(file.getPerFrameValue(500, key), nullptr) << frameMetadataKeyInfo(key).name;
            EXPECT_EQ(*file.getPerFrameValue(500, key), entry);
        }
    };
    check(sidecar);
    ZelkSidecarFile again = open();
    EXPECT_EQ(again.status(), ZelkSidecarReadStatus::Success);
    EXPECT_EQ(reports.text, "");
    check(again);

    // An empty entry removes a value of the clip. For a frame it ends the value from there on, so
    // after 20 is cleared, 19 still has what was set at 10, and this must survive saving as well.
    for (const auto& [key, entry] : clipValues) EXPECT_TRUE(again.setClipValue(key, {}));
    for (const auto& [key, entry] : frameValues) EXPECT_TRUE(again.setPerFrameValue(20, key, {}));
    ASSERT_TRUE(again.save());
    const ZelkSidecarFile last = open();
    for (const auto& [key, entry] : clipValues) EXPECT_EQ(last.getClipValue(key), nullptr);
    for (const auto& [key, entry] : frameValues) {
        EXPECT_EQ(*last.getPerFrameValue(19, key), entry);
        EXPECT_EQ(last.getPerFrameValue(20, key), nullptr);
    }
}

// A program that writes numbers with a comma must get the same text.
TEST_F(SidecarFile, WritesThisText)
{
    const GermanLocale locale;
    ZelkSidecarFile sidecar = open();
    ASSERT_TRUE(sidecar.save());
    EXPECT_EQ(written(), "{\n}");

    std::array<float, 24> triplets;
    // Channel 0 takes the highest bit, so blue runs fastest in memory. Triplet 4, which is 1 0 0,
    // becomes the second line of the text.
    for (int i = 0; i < 8; ++i)
        for (int channel = 0; channel < 3; ++channel) triplets[i * 3 + channel] = float(i >> (2 - channel) & 1);
    triplets.back() = 0.75f;
    // The order of these calls differs from that of the text, where reel_name comes first although
    // it is set after the LUT. The data may be set before the size it belongs to. The empty scene
    // leaves no line at all.
    EXPECT_TRUE(sidecar.setClipValue(Key::Post3DLutSidecarData, MetadataEntry(triplets)));
    EXPECT_TRUE(sidecar.setClipValue(Key::Post3DLutSidecarSize, MetadataEntry(uint16_t(2))));
    EXPECT_TRUE(sidecar.setClipValue(Key::Post3DLutMode, MetadataEntry("Sidecar")));
    EXPECT_TRUE(sidecar.setClipValue(Key::ToneCurveContrast, MetadataEntry(1.5f)));
    EXPECT_TRUE(sidecar.setClipValue(Key::SafeArea, MetadataEntry(std::array{90.f, 90.f})));
    EXPECT_TRUE(sidecar.setClipValue(Key::ReelName, MetadataEntry("A001")));
    EXPECT_TRUE(sidecar.setClipValue(Key::Scene, {}));
    EXPECT_TRUE(sidecar.setPerFrameValue(0, FrameKey::WhiteBalanceKelvin, MetadataEntry(uint32_t(5600))));
    // Frame 240 is written as ten seconds after the start, which makes 24 frames a second. Frame 9
    // repeats the value that holds since frame 0 and gets no line, and the frames come out sorted
    // although 240 is set first.
    for (const auto& [frame, iso] :
        std::initializer_list<std::pair<uint64_t, uint32_t>>{{240, 1600}, {0, 800}, {9, 800}})
        EXPECT_TRUE(sidecar.setPerFrameValue(frame, FrameKey::Iso, MetadataEntry(iso)));
    ASSERT_TRUE(sidecar.save());
    EXPECT_EQ(written(), R"({
	"reel_name": "A001",
	"safe_area": [90.000000, 90.000000],
	"tone_curve_contrast": 1.500000,
	"post_3dlut_mode": "Sidecar",
	"post_3dlut_sidecar_size": 2,
	"post_3dlut_sidecar_data": "0.000000 0.000000 0.000000
								1.000000 0.000000 0.000000
								0.000000 1.000000 0.000000
								1.000000 1.000000 0.000000
								0.000000 0.000000 1.000000
								1.000000 0.000000 1.000000
								0.000000 1.000000 1.000000
								1.000000 1.000000 0.750000",
	"iso": {
		"01:00:00:00": 800,
		"01:00:10:00": 1600
	},
	"white_balance_kelvin": {
		"01:00:00:00": 5600
	}
})");
    // Reading turns the order of the triplets back, so the array must equal the one that was set.
    const ZelkSidecarFile again = open();
    EXPECT_EQ(again.getClipValue(Key::Post3DLutSidecarData)->as<decltype(triplets)>(), triplets);
    EXPECT_EQ(again.getClipValue(Key::ToneCurveContrast)->as<float>(), 1.5f);
}

TEST_F(SidecarFile, RefusesWhatItCouldNotKeep)
{
    ZelkSidecarFile sidecar = open();
    // 4095 characters are the most that a text of the clip may have. Quotes and backslashes are
    // refused at any length.
    EXPECT_TRUE(sidecar.setClipValue(Key::Scene, MetadataEntry(std::string(4095, 'x'))));
    for (const std::string& text : {std::string(4096, 'x'), std::string("a\"b"), std::string("a\\")})
        EXPECT_FALSE(sidecar.setClipValue(Key::Scene, MetadataEntry(text)));
    // A refused entry leaves the earlier value in place.
    EXPECT_EQ(sidecar.getClipValue(Key::Scene)->data.size(), 4095u);
    // One number that is not finite is enough to refuse the pair.
    for (float number : {INFINITY, -INFINITY, NAN})
        EXPECT_FALSE(sidecar.setClipValue(Key::SafeArea, MetadataEntry(std::array{1.f, number})));
    EXPECT_FALSE(sidecar.setClipValue(Key::AnamorphicEnable, MetadataEntry(uint32_t(1)))); // it has two bytes
    // This key has a lower limit, 23 characters.
    EXPECT_TRUE(sidecar.setPerFrameValue(0, FrameKey::Aperture, MetadataEntry(std::string(23, 'x'))));
    EXPECT_FALSE(sidecar.setPerFrameValue(0, FrameKey::Aperture, MetadataEntry(std::string(24, 'x'))));
    EXPECT_THROW(sidecar.setClipValue(Key::Count, {}), std::out_of_range);

    // Without calibration data for the camera, nothing can be set and nothing is loaded.
    ZelkSidecarClip unknownCamera = testClip();
    unknownCamera.calibration = {};
    ZelkSidecarFile other = open(unknownCamera);
    EXPECT_FALSE(other.setClipValue(Key::Scene, MetadataEntry("1")));
    EXPECT_FALSE(other.load());
}

TEST_F(SidecarFile, TellsTextsOfOneHashApart)
{
    ZelkSidecarFile sidecar = open();
    // These two words have the same 32-bit FNV-1a hash. A comparison by that hash alone would see
    // no change and keep the first.
    EXPECT_TRUE(sidecar.setClipValue(Key::Scene, MetadataEntry("costarring")));
    EXPECT_TRUE(sidecar.setClipValue(Key::Scene, MetadataEntry("liquid")));
    EXPECT_EQ(sidecar.getClipValue(Key::Scene)->data, "liquid");
}

TEST_F(SidecarFile, HoldsAFramesValueUntilTheNext)
{
    ZelkSidecarFile sidecar = open();
    // Gives 0 where no value holds. It refers to the variable sidecar, so it also reads the object
    // that is assigned to it further down.
    const auto iso = [&](uint64_t frame) {
        const MetadataEntry* entry = sidecar.getPerFrameValue(frame, FrameKey::Iso);
        return entry ? entry->as<uint32_t>() : 0;
    };
    EXPECT_TRUE(sidecar.setPerFrameValue(10, FrameKey::Iso, MetadataEntry(uint32_t(200))));
    // This frame needs more than 32 bits. Cut to 32 bits it would be frame 0, and frame 9 would
    // then have the value 400.
    EXPECT_TRUE(sidecar.setPerFrameValue(1ull << 33, FrameKey::Iso, MetadataEntry(uint32_t(400))));
    EXPECT_TRUE(sidecar.setPerFrameValue(20, FrameKey::Iso, {}));
    EXPECT_EQ(iso(9), 0u);
    EXPECT_EQ(iso(10), 200u);
    EXPECT_EQ(iso(19), 200u);
    EXPECT_EQ(iso(20), 0u);
    EXPECT_EQ(iso(1ull << 40), 400u);

    // When a value applies to all frames, it replaces those that the file has for single frames.
    ASSERT_TRUE(sidecar.save());
    ZelkSidecarClip clip = testClip();
    clip.perFrameTimeline = false;
    sidecar = open(clip);
    EXPECT_EQ(iso(10), 200u);
    // The frame number no longer matters: the value set at 100 replaces the one set at 500 and
    // also holds at frame 0. The refused value 1 leaves 400 in place.
    EXPECT_TRUE(sidecar.setPerFrameValue(500, FrameKey::Iso, MetadataEntry(uint32_t(200))));
    EXPECT_TRUE(sidecar.setPerFrameValue(100, FrameKey::Iso, MetadataEntry(uint32_t(400))));
    EXPECT_FALSE(sidecar.setPerFrameValue(100, FrameKey::Iso, MetadataEntry(uint32_t(1))));
    EXPECT_EQ(iso(0), 400u);
    EXPECT_EQ(iso(10'000), 400u);
}

TEST_F(SidecarFile, LiesBesideTheClip)
{
    std::filesystem::create_directories(folder / "b.zelk");
    // Only the ending in small letters is dropped, and only from the name of the file, not from
    // that of its folder. In clip.zelk.old it is taken out of the middle, which leaves clip.old.
    for (const auto& [clip, sidecar] :
        std::initializer_list<std::pair<const char*, const char*>>{{"clip.zelk", "clip.sidecar"},
            {"b.zelk/clip.zelk", "b.zelk/clip.sidecar"}, {"clip.ZELK", "clip.ZELK.sidecar"},
            {"b.zelk/clip.ZELK", "b.zelk/clip.ZELK.sidecar"}, {"clip.zelk.old", "clip.old.sidecar"}}) {
        ZelkSidecarFile file((folder / clip).string(), testClip(), nullptr);
        file.refresh();
        ASSERT_TRUE(file.save());
        // remove() returns false if there is no such file, so this checks the name and clears the
        // folder for the next row.
        EXPECT_TRUE(std::filesystem::remove(folder / sidecar)) << sidecar;
    }
}

TEST_F(SidecarFile, IsReadOnceAndAgainOnRequest)
{
    ZelkSidecarFile sidecar = open();
    EXPECT_EQ(sidecar.status(), ZelkSidecarReadStatus::NoFile);
    EXPECT_EQ(reports.text, "");
    EXPECT_TRUE(sidecar.setClipValue(Key::Scene, MetadataEntry("1")));
    // The first refresh() found no file, and that counts as read. The second therefore leaves the
    // value 1 alone, while load() reads again and drops it.
    std::ofstream(path) << "{\"scene\": \"2\"}";
    sidecar.refresh();
    EXPECT_EQ(sidecar.getClipValue(Key::Scene)->data, "1");
    EXPECT_TRUE(sidecar.load());
    EXPECT_EQ(sidecar.getClipValue(Key::Scene)->data, "2");

    std::ofstream(path) << "{\"scene\": \"3\",\n]";
    EXPECT_FALSE(sidecar.load());
    EXPECT_EQ(sidecar.status(), ZelkSidecarReadStatus::ParseFailure);
    EXPECT_EQ(sidecar.getClipValue(Key::Scene), nullptr);
    EXPECT_EQ(reports.text, "error2 PARSE FAILURE\n");
    EXPECT_EQ(reports.path, path);
}

TEST_F(SidecarFile, IsNotReplacedUnlessItWasRead)
{
    const std::string target = folder / "target"; // can't be opened as long as it leads to itself
    std::filesystem::create_symlink(target, path);
    std::filesystem::create_symlink(target, target);
    ZelkSidecarFile sidecar((folder / "clip.zelk").string(), testClip(), &reports);
    // Nothing has been read yet, so nothing may be replaced.
    EXPECT_FALSE(sidecar.save());
    sidecar.refresh();
    EXPECT_EQ(reports.text, "error0 READ FAILURE\n");
    EXPECT_TRUE(sidecar.setClipValue(Key::Take, MetadataEntry("2")));
    EXPECT_FALSE(sidecar.save());
    // The link now leads to a proper file. Its unchanged text shows that the refused save did not
    // replace it, and a load that succeeds allows saving again.
    std::filesystem::remove(target);
    std::ofstream(target) << "{\"scene\": \"1\"}";
    EXPECT_EQ(written(), "{\"scene\": \"1\"}");
    EXPECT_TRUE(sidecar.load());
    EXPECT_TRUE(sidecar.save());

    const std::string longText(JsonLexer::longestToken + 1, 'x');
    // Each row puts something at the path that can't be read. Opening a FIFO for reading normally
    // waits for a writer, so load() has to give up on it without waiting. The last text is one
    // character longer than a token may be, which is reported with its line.
    for (const auto& [make, report] : std::initializer_list<std::pair<std::function<void()>, const char*>>{
             {[&] { std::filesystem::create_directory(path); }, "error0 READ FAILURE\n"},
             {[&] { std::filesystem::create_symlink(path, path); }, "error0 READ FAILURE\n"},
             {[&] { mkfifo(path.c_str(), 0600); }, "error0 READ FAILURE\n"},
             {[&] { std::ofstream(path) << '"' << longText << '"'; }, "error1 ALLOCATION FAILURE\n"},
         }) {
        std::filesystem::remove(path);
        make();
        reports.text.clear();
        EXPECT_FALSE(sidecar.load());
        EXPECT_EQ(reports.text, report);
        EXPECT_FALSE(sidecar.save());
    }
    // A missing file makes load() fail, too, but there is nothing to lose, so save() is allowed.
    std::filesystem::remove(path);
    EXPECT_FALSE(sidecar.load());
    EXPECT_TRUE(sidecar.save());
}

TEST_F(SidecarFile, ReplacesTheOldOneOrLeavesIt)
{
    ZelkSidecarFile sidecar = open();
    sidecar.setClipValue(Key::Scene, MetadataEntry("1"));
    // Leftovers of an earlier save. The 10,000 characters are longer than the new text, so writing
    // over them without emptying the file would leave a tail. Afterwards the sidecar must be the
    // only entry in the folder.
    std::ofstream(path + ".new") << std::string(10'000, 'x');
    std::ofstream(path + ".recover") << "x";
    ASSERT_TRUE(sidecar.save());
    const std::string old = written();
    EXPECT_EQ(old, "{\n\t\"scene\": \"1\"\n}");
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder / ""), {}), 1);

    // The file can't grow, as on a full disk.
    sidecar.setClipValue(Key::Scene, MetadataEntry(std::string(4000, '2')));
    {
        // The text has over 4000 characters and can't fit. The limit ends with this block, before
        // the files are looked at.
        const FileSizeLimit limit(1000);
        EXPECT_FALSE(sidecar.save());
    }
    EXPECT_EQ(written(), old);
    EXPECT_EQ(reports.text, "");
    EXPECT_FALSE(std::filesystem::exists(path + ".new"));

    // The new file can't be created, as in a folder that can't be written.
    std::filesystem::create_directories(path + ".new/x");
    EXPECT_FALSE(sidecar.save());
    EXPECT_EQ(written(), old);
    EXPECT_EQ(reports.text, "error0 FILE CREATION FAILURE\n");
    EXPECT_EQ(reports.path, path + ".new");
    std::filesystem::remove_all(path + ".new");

    // The old file can't be replaced.
    std::filesystem::remove(path);
    // A file can't be renamed over a folder. The new file was complete by then and still has to be
    // removed.
    std::filesystem::create_directories(path + "/x");
    EXPECT_FALSE(sidecar.save());
    EXPECT_TRUE(std::filesystem::exists(path + "/x"));
    EXPECT_FALSE(std::filesystem::exists(path + ".new"));
}

TEST_F(SidecarFile, CanBeReadByTheSameUsersOnceItIsSaved)
{
    const ZelkSidecarFile sidecar = open();
    // With this mask a new file would lose the rights of group and others, 0664 becoming 0600, so
    // save() has to set the mode itself. The mask belongs to the whole process and is restored at
    // the end.
    const mode_t usual = umask(077);
    for (const mode_t mode : {0664u, 0600u}) {
        std::ofstream(path) << "{}";
        chmod(path.c_str(), mode);
        std::ignore = chown(path.c_str(), 12, 34); // only root can
        // The comparison is with what the file really got, so the test also works for a user whose
        // chown failed.
        struct stat before = {}, after = {};
        stat(path.c_str(), &before);
        EXPECT_TRUE(sidecar.save());
        stat(path.c_str(), &after);
        EXPECT_EQ(after.st_mode, before.st_mode);
        EXPECT_EQ(after.st_uid, before.st_uid);
        EXPECT_EQ(after.st_gid, before.st_gid);
    }
    umask(usual);
}

TEST_F(SidecarFile, CanBeReadByTheSameUsersOnceAnotherSavesIt)
{
    constexpr uid_t owner = 12, saver = 56, listed = 90, stranger = 91, nobody = 65534;
    constexpr gid_t shared = 34, other = 78;
    // Goes back to root first, as only root may change the groups, and changes the user last for
    // the same reason. Just the effective user changes, which is why root can be regained.
    const auto become = [](uid_t user, gid_t group) {
        return seteuid(0) == 0 && setgroups(1, &group) == 0 && setegid(group) == 0 && seteuid(user) == 0;
    };
    // Opens the file as four users and returns the letters of those who could: the owner, a member
    // of the shared group, the user on the list, and a stranger. "ol" means the owner and the
    // listed user. It ends as root.
    const auto readers = [&] {
        std::string found;
        for (const auto& [name, user, group] :
            {std::tuple('o', owner, other), {'s', stranger, shared}, {'l', listed, other}, {'x', stranger, other}}) {
            become(user, group);
            if (std::ifstream(path)) found += name;
        }
        become(0, 0);
        return found;
    };
    // The folder gives this list to new files: besides the owner, one more user may read.
    const struct {
        // The kernel takes the list as one block, the header directly followed by the entries.
        // Each entry has a tag, its rights and a number; 6 is read and write, 4 is read, and ~0u
        // stands where no number applies.
        posix_acl_xattr_header header = {POSIX_ACL_XATTR_VERSION};
        posix_acl_xattr_entry entries[5] = {{ACL_USER_OBJ, 6, ~0u}, {ACL_USER, 4, listed}, {ACL_GROUP_OBJ, 0, ~0u},
            {ACL_MASK, 4, ~0u}, {ACL_OTHER, 0, ~0u}};
    } accessList;
    // The file belongs to owner and group, and before and after are the letters that readers()
    // must return around the save. With a list, the middle digit of the mode is the mask, so 0640
    // does not let the group in, and 0600 shuts out the listed user. The two differ only in rows
    // where the saver is in a namespace and the file belongs to somebody else. Then everybody can
    // read the new file.
    const struct {
        uid_t owner;
        gid_t group;
        mode_t mode;
        bool hasList;
        const char *before, *after;
        uid_t inNamespace = 0; // the saver's number in a namespace that knows nobody else
    } cases[] = {{owner, shared, 0640, true, "ol", "ol"}, {owner, 7, 0640, true, "ol", "ol"},
        {owner, shared, 0600, true, "o", "o"}, {saver, shared, 0640, true, "l", "l"}, {saver, 7, 0600, true, "", ""},
        {owner, other, 0600, false, "o", "o"}, {owner, shared, 0640, false, "os", "os"},
        {owner, other, 0640, false, "olx", "olx"}, {saver, 7, 0604, false, "oslx", "oslx"},
        {owner, shared, 0040, false, "s", "s"}, {saver, shared, 0640, false, "s", "s"},
        {owner, shared, 0640, true, "ol", "oslx", saver}, {owner, shared, 0640, false, "os", "oslx", saver},
        {saver, other, 0600, false, "", "", saver}, {saver, shared, 0640, false, "s", "s", saver},
        {saver, shared, 0640, false, "s", "s", nobody}, {owner, shared, 0640, false, "os", "oslx", nobody}};
    // The saver has to create the new file in this folder, and the readers have to enter it.
    std::filesystem::permissions(folder / "", std::filesystem::perms::all);
    setxattr((folder / "").c_str(), "system.posix_acl_default", &accessList, sizeof accessList, 0);
    for (const auto& row : cases) {
        SCOPED_TRACE(&row - cases);
        std::filesystem::remove(path);
        std::ofstream(path) << "{}";
        // Read while the process is still root, as some rows give a file that the saver can't
        // read. The child then saves without reading again.
        const ZelkSidecarFile sidecar = open();
        std::ignore = chown(path.c_str(), row.owner, row.group);
        // Has to come before chmod, which would change the mask instead of the rights of the group
        // while there is a list.
        if (!row.hasList) removexattr(path.c_str(), "system.posix_acl_access");
        chmod(path.c_str(), row.mode);
        // Also notices when one of the unchecked calls above had no effect.
        if (readers() != row.before)
            GTEST_SKIP() << "needs root's rights, access lists and a temporary folder that other users can enter";
        // A process can't leave a user namespace again, so a child enters it and the parent stays
        // root.
        const pid_t child = fork();
        if (child == 0) {
            become(saver, shared);
            if (row.inNamespace) {
                // After the change of user, the files in /proc/self belong to root. Being dumpable
                // gives them back to the saver, who must write uid_map.
                const bool isEntered = unshare(CLONE_NEWUSER) == 0 && prctl(PR_SET_DUMPABLE, 1) == 0;
                // The line holds the number inside, the number outside and a count, such as "56 56
                // 1". Users without a number inside appear there as 65534, so in the rows with
                // nobody the saver has the same number as the strangers.
                if (!isEntered ||
                    !(std::ofstream("/proc/self/uid_map") << row.inNamespace << ' ' << saver << " 1" << std::flush))
                    _exit(2);
            }
            // The saver must also be able to read what it saved. _exit runs no destructors, so the
            // child leaves the objects of the test alone.
            _exit(sidecar.save() && std::ifstream(path) ? 0 : 1);
        }
        int status = -1;
        EXPECT_EQ(waitpid(child, &status, 0), child);
        if (WEXITSTATUS(status) == 2) GTEST_SKIP() << "the system allows no user namespaces";
        EXPECT_EQ(status, 0);
        EXPECT_EQ(readers(), row.after);
    }
}

class SharedSidecarFile : public SidecarFile {
protected:
    // Restores the locks even if a test stops early.
    ~SharedSidecarFile() override { hasLocks = true; }

    // Returns whether every save succeeded and left a whole file.
    bool saveOften() const
    {
        // Each call has its own object, but all write the same text. Whoever saved last, a whole
        // file therefore equals it, and a mixed or cut one does not.
        ZelkSidecarFile sidecar((folder / "clip.zelk").string(), testClip(), nullptr);
        sidecar.refresh();
        const std::string scene(4000, 'x');
        sidecar.setClipValue(Key::Scene, MetadataEntry(scene));
        for (int i = 0; i < 100; ++i)
            if (!sidecar.save() || written() != "{\n\t\"scene\": \"" + scene + "\"\n}") return false;
        return true;
    }
};

TEST_F(SharedSidecarFile, IsAlwaysWholeWhileOtherProcessesSaveIt)
{
    std::array<pid_t, 2> others;
    // The child leaves in the same statement, so it never gets to fork the next one.
    for (pid_t& other : others)
        if ((other = fork()) == 0) _exit(saveOften() ? 0 : 1);
    EXPECT_TRUE(saveOften());
    for (pid_t other : others) {
        int status = -1;
        EXPECT_EQ(waitpid(other, &status, 0), other);
        EXPECT_EQ(status, 0);
    }
    // No temporary file of any process may be left.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder / ""), {}), 1);
}

TEST_F(SharedSidecarFile, IsAlwaysWholeWhileOtherThreadsSaveItWithOrWithoutLocks)
{
    for (bool locks : {true, false}) {
        // Set before the threads start, and the loop waits for all of them before it changes
        // again. Without locks the saves must still succeed.
        hasLocks = locks;
        std::array<std::future<bool>, 3> savers;
        for (auto& saver : savers) saver = std::async(std::launch::async, [&] { return saveOften(); });
        for (auto& saver : savers) EXPECT_TRUE(saver.get()) << locks;
    }
}

TEST_F(SharedSidecarFile, IsSavedAgainWhileAProcessLivesThatWasForkedMeanwhile)
{
    const ZelkSidecarFile sidecar = open();
    pid_t child = -1;
    // The child gets copies of all open descriptors, including that of a locked file. A lock of
    // flock lasts until it is released or all copies are closed, so closing the file in the parent
    // alone would leave it locked.
    onSync = [&] {
        // Only the first sync forks; the second save finds child set.
        if (child == -1 && (child = fork()) == 0) {
            // Ends the child by itself if the test never gets to kill it.
            alarm(60);
            for (;;) pause();
        }
    };
    EXPECT_TRUE(sidecar.save());
    // Runs in a thread, so that the wait can end after 20 seconds.
    auto second = std::async(std::launch::async, [&] { return sidecar.save(); });
    EXPECT_EQ(second.wait_for(std::chrono::seconds(20)), std::future_status::ready);
    // Comes before get(), as a save that waits for the child's lock can go on only after this.
    kill(child, SIGKILL);
    EXPECT_EQ(waitpid(child, nullptr, 0), child);
    EXPECT_TRUE(second.get());
    onSync = nullptr;
}

TEST_F(SharedSidecarFile, IsSavedWhileTheDiskOfAnotherHangs)
{
    std::promise<void> hangs, goesOn;
    std::atomic<int> syncs = 0;
    // The first sync reports that it has begun and then waits. The counter is atomic because two
    // threads come here, and the second one passes at once.
    onSync = [&] {
        if (syncs++ != 0) return;
        hangs.set_value();
        goesOn.get_future().wait();
    };
    const auto saveIn = [this](const char* name) {
        std::filesystem::create_directory(folder / name);
        // The path is copied into the lambda, as the thread still runs when saveIn has returned.
        return std::async(std::launch::async, [clip = (folder / name / "clip.zelk").string()] {
            ZelkSidecarFile sidecar(clip, testClip(), nullptr);
            sidecar.refresh();
            return sidecar.save();
        });
    };
    auto slow = saveIn("slow");
    // Makes sure that the slow save is the one that hangs before the other begins.
    hangs.get_future().wait();
    auto other = saveIn("other");
    // The slow save is still inside fsync here, so a lock shared by all folders would make this
    // wait run out.
    EXPECT_EQ(other.wait_for(std::chrono::seconds(20)), std::future_status::ready);
    // Has to come before slow.get(), which would otherwise wait forever.
    goesOn.set_value();
    EXPECT_TRUE(slow.get() && other.get());
    onSync = nullptr;
}

} // namespace
} // namespace zelk::test
