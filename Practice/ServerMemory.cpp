#include "Practice/ServerMemory.h"
#include "Base/Platform/OsPath.h"
#include "Base/rtl/Str.h"
#include "Practice/ServerWorld.h"

#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>

namespace {

// Writes or reads the accounts' file. The same functions do both, and define the order of the values. Numbers are
// stored as they are in memory.
template <bool IsReading>
class Serializer {
public:
    std::string bytes;
    size_t position = 0;
    bool isValid = true;

    void TransferWorld(ServerWorld& world) {
        // The first number is the version, which is raised with each change of the format.
        constexpr u32 format[] = {3, sizeof(GcCharacterRecord), sizeof(ServerItem)};
        u32 stored[std::size(format)];
        std::ranges::copy(format, stored);
        Transfer(stored);                         // writes `stored`, or replaces it with the numbers in the file
        m_version = stored[0];
        const bool isKnownVersion = m_version && m_version <= format[0];
        const bool hasSameSizes = std::equal(format + 1, std::end(format), stored + 1);
        isValid = isValid && isKnownVersion && hasSameSizes;
        TransferAll(world.accounts, world.inventories, world.builds, world.questStates);
    }

private:
    void TransferAll(auto&... values) { (Transfer(values), ...); }

    void Transfer(ServerAccount& account) {
        TransferAll(account.characters, account.products, account.renamesUsed, account.hasStoreAccount,
                    account.orderCount, account.lastKey, account.preferences);
        if (m_version >= 3)
            TransferAll(account.friends);
    }
    void Transfer(ServerInventory& inventory) {
        TransferAll(inventory.items, inventory.lastItem, inventory.gold, inventory.storedGold, inventory.visibilityBits,
                    inventory.weaponSet, inventory.weapons, inventory.lootCount);
    }
    void Transfer(ServerBuild& build) {
        TransferAll(build.primary, build.secondary, build.bar, build.ranks, build.learnt, build.unlocked,
                    build.skillPoints, build.rewardPoints, build.experience, build.hasHero, build.titleTrack,
                    build.missionObjectives);
        if (m_version >= 2)
            TransferAll(build.earnedSkillPoints, build.preferences);
        else
            build.earnedSkillPoints = std::max(build.earnedSkillPoints, build.skillPoints);
    }
    template <typename A, typename B>
    void Transfer(std::pair<A, B>& pair) { TransferAll(pair.first, pair.second); }

    // Writes or reads a value. If there are too few bytes left to read, sets `isValid` to false. After that, nothing
    // more is read.
    template <typename T>
    void Transfer(T& value) {
        if constexpr (!std::is_trivially_copyable_v<T>) {
            TransferList(value);
        } else if constexpr (IsReading) {
            if (sizeof value > bytes.size() - position)
                isValid = false;
            if (!isValid)
                return;
            std::memcpy(&value, &bytes[position], sizeof value);
            position += sizeof value;
        } else {
            bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
        }
    }

    // The elements of a map have a constant key, which can't be read into.
    template <typename T>
    struct Element { using Type = typename T::value_type; };
    template <typename K, typename V>
    struct Element<std::map<K, V>> { using Type = std::pair<K, V>; };

    // Writes or reads a string, a vector, a set or a map.
    template <typename T>
    void TransferList(T& items) {
        u32 count = u32(items.size());
        Transfer(count);
        if constexpr (IsReading) {
            items.clear();
            for (; count && isValid; --count) {
                typename Element<T>::Type item{};
                Transfer(item);
                items.insert(items.end(), std::move(item));
            }
        } else {
            for (auto& item : items)
                Transfer(item);
        }
    }

    u32 m_version = 0;
};

}  // namespace

bool ServerSaveWorld(ServerWorld& world, const std::string& path) {
    Serializer<false> writer;
    writer.TransferWorld(world);
    if (writer.bytes == world.savedBytes)
        return true;
    if (!OsWriteFile(StrFromUtf8(path.c_str()).c_str(), writer.bytes.data(), u32(writer.bytes.size())))
        return false;
    world.savedBytes = std::move(writer.bytes);
    return true;
}

// Keeps a damaged file under a name that isn't in use yet.
static void SetAside(const std::string& path) {
    std::error_code ignored;
    std::string newPath = path + ".old";
    for (u32 count = 2; std::filesystem::exists(newPath, ignored); ++count)
        newPath = path + ".old" + std::to_string(count);
    std::filesystem::rename(path, newPath, ignored);
}

// Returns false if the file is damaged. It is then renamed, so that the next save doesn't overwrite it.
bool ServerLoadWorld(ServerWorld& world, const std::string& path) {
    std::error_code ignored;
    if (!std::filesystem::exists(path, ignored))
        return true;                                    // the servers run for the first time
    std::ifstream file(path, std::ios::binary);         // reads nothing if the player has no access to the file
    Serializer<true> reader;
    reader.bytes.assign(std::istreambuf_iterator<char>(file), {});
    ServerWorld loaded;
    reader.TransferWorld(loaded);
    const bool isComplete = reader.isValid && reader.position == reader.bytes.size();
    if (!isComplete) {
        SetAside(path);
        return false;
    }
    world = std::move(loaded);
    world.savedBytes = std::move(reader.bytes);
    return true;
}
