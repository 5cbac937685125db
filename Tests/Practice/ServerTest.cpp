/*
 * Tests the practice servers over loopback connections and their stored data through direct calls.
 * The network tests send raw bytes and compare the replies, where an empty string from Receive
 * means that the server closed the connection. Most run the server inside the test process; those
 * about exit and a full disk need a separate one. The rest build a ServerWorld or an inventory by
 * hand and check saving, names, storage and starting items.
 */
#include "Game/Client/CharData.h"
#include "Game/Const/ConstChar.h"
#include "Game/Const/ConstSkill.h"
#include "Host/HostThread.h"
#include "Practice/Server.h"
#include "Practice/ServerGoods.h"
#include "Practice/ServerMemory.h"
#include "Practice/ServerWorld.h"
#include "Tests/Host/HostTestDesktop.h"
#include "Tests/Host/TestFolder.h"
#include "Tests/Host/TestServer.h"
#include "Tests/Net/Bytes.h"
#include "Tests/Practice/ServerProcess.h"

#include <gtest/gtest.h>

#include <fstream>
#include <iterator>

static TestPeer Connect(u16 port) {
    const int descriptor = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const sockaddr_in address = {AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}, {}};
    EXPECT_EQ(connect(descriptor, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
    return TestPeer(descriptor);
}
static TestPeer Connect(const Server& server) { return Connect(server.Port()); }

TEST(PracticeServer, FileServerReportsPracticeArchiveAsCurrent) {
    const Server server;
    const TestPeer client = Connect(server);
    // After the first five bytes, a message has a 2-byte code and a 16-bit size that includes
    // these 4 bytes: 1000 is 16, and the reply's 2000 is 32.
    client.Send(Bytes("01 00000000  F1 00 1000 01000000 00000000 00000000"));
    EXPECT_EQ(Hex(client.Receive(32)),
              Hex(Bytes("F1 02 2000 00000000 01000001 0ECB0500 00000000 00000000 00000000 0ECB0500")));
    client.Send(Bytes("F2 08 0400  F3 0F 0400"));           // keep-alive, then a flush request
    // Only the flush request is answered; a reply to the keep-alive would arrive first and fail
    // the comparison.
    EXPECT_EQ(Hex(client.Receive(8)), Hex(Bytes("F3 0F 0800 00000000")));
}

TEST(PracticeServer, SimulatesNetworkLag) {
    const Server server({.lagMs = 100});
    const TestPeer client = Connect(server);
    const auto startTime = std::chrono::steady_clock::now();
    client.Send(Bytes("01 00000000  F1 00 1000 01000000 00000000 00000000"));
    client.Send(Bytes("F3 0F 0400"));
    // Reads both replies, 32 + 8 bytes, and skips the first, which takes 64 hex digits.
    EXPECT_EQ(Hex(client.Receive(40)).substr(64), "F30F080000000000");
    // Only a lower limit is checked, because a busy machine can take longer.
    EXPECT_GE(std::chrono::steady_clock::now() - startTime, std::chrono::milliseconds(100));
}

TEST(PracticeServer, ClosesConnectionIfKeyIsMissing) {
    const Server server;
    // Both records give a length, 0 or 1, that is less than their own two header bytes, so no key
    // can follow.
    for (const char* record : {"00 00", "00 01"}) {
        const TestPeer client = Connect(server);
        client.Send(Bytes("00 04 0C00 00000000 01000000 04000000") + Bytes(record));
        EXPECT_EQ(client.Receive(1), "");
    }
}

TEST(PracticeServer, UsesFreePortAndRejectsUnknownProtocols) {
    // The servers are created from left to right, so the first already holds its port when the
    // third asks for it. Port 0 then tells that the third could not listen.
    const Server first, second, firstPortAgain({.port = first.Port()});
    EXPECT_NE(first.Port(), 0);
    EXPECT_NE(first.Port(), second.Port());
    EXPECT_EQ(firstPortAgain.Port(), 0);
    const TestPeer client = Connect(second);
    client.Send("GET / HTTP/1.1\r\n\r\n");
    EXPECT_EQ(client.Receive(1), "");
}

TEST(PracticeServer, AnswersConnectedClientsBeforeItExits) {
    const ServerProcess server;
    const TestPeer client = Connect(server.Port());
    client.Send(Bytes("01 00000000  F1 00 1000 01000000 00000000 00000000"));
    EXPECT_EQ(client.Receive(32).size(), 32u);
    // The first signal must leave this connection working. The client is declared after the server
    // and so closes first; the server's destructor then sends the second signal.
    server.End();
    // Gives the server time to handle the signal, so that the request below really comes after it.
    HostSleep(100);
    client.Send(Bytes("F3 0F 0400"));
    EXPECT_EQ(Hex(client.Receive(8)), "F30F080000000000");
}

// `ulimit -f` prevents files from growing, as a full disk does.
TEST(PracticeServer, ShowsErrorIfDiskIsFull) {
    const HostTestDesktop desktop(HostTestSystem::X11);
    const TestFolder folder;
    const std::filesystem::path buildFolder = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    std::filesystem::copy_file(buildFolder / "Practice.dat", folder.native + "/Tv.dat");
    const std::string server = "'" + (buildFolder / "PracticeServer").string() + "' 0 '" + folder.native + "/Tv.dat'";
    // Ignoring XFSZ makes a write past the limit fail instead of killing the server, and exec
    // keeps that setting. Because of exec, $! is the process of timeout itself, which passes the
    // final kill on to the server. The search gives up after 50 seconds, before the server is
    // killed at 60, and the kill runs whether or not the window was found.
    EXPECT_EQ(
        desktop.RunCommand("(trap '' XFSZ; ulimit -f 2; exec timeout -s KILL 60 " + server + ") & " +
                           "timeout 50 xdotool search --sync --onlyvisible --name '^Error$' >/dev/null && echo shown; "
                           "kill $!"),
        "shown\n");
}

TEST(PracticeServer, SavesAccountsAndRenamesCorruptFiles) {
    const TestFolder folder;
    const std::string path = folder.native + "/accounts";
    ServerWorld saved;
    ServerAccount& account = saved.accounts[u"ann"];
    account.Add(u"Ada Practice", {.level = 20});
    account.preferences = {8, 0, 77};
    ASSERT_TRUE(ServerSaveWorld(saved, path));
    // Turn it into a file of version 1, which has no list of friends.
    std::fstream(path, std::ios::in | std::ios::out | std::ios::binary).put(1);
    // The friends list is still empty, so it takes up just its 32-bit count. Friends may be added
    // only after this step, or more bytes would have to be cut.
    constexpr size_t emptyListSize = sizeof(u32);
    std::filesystem::resize_file(path, std::filesystem::file_size(path) - emptyListSize);
    ServerWorld loadedFromVersion1;
    ASSERT_TRUE(ServerLoadWorld(loadedFromVersion1, path));
    EXPECT_TRUE(loadedFromVersion1.IsNameTaken(u"Ada Practice"));

    account.friends = {{u"Pell Harrow", 1}};
    saved.inventories[u"Ada Practice"].items[5] = {.name = 3, .quantity = 12};
    saved.builds[u"Ada Practice"] = {.ranks = {{17, 9}}, .preferences = {1, 2, 3}};
    saved.questStates[u"Ada Practice"] = {{2, ServerQuestState::Done}};
    ASSERT_TRUE(ServerSaveWorld(saved, path));

    ServerWorld loaded;
    ASSERT_TRUE(ServerLoadWorld(loaded, path));
    EXPECT_EQ(loaded.accounts[u"ann"].preferences, account.preferences);
    EXPECT_EQ(loaded.accounts[u"ann"].friends, account.friends);
    EXPECT_TRUE(loaded.IsNameTaken(u"Ada Practice"));
    EXPECT_EQ(loaded.inventories[u"Ada Practice"].items[5].quantity, 12);
    EXPECT_EQ(loaded.builds[u"Ada Practice"].ranks[17], 9);
    EXPECT_EQ(loaded.builds[u"Ada Practice"].preferences, (std::vector<u8>{1, 2, 3}));
    EXPECT_EQ(loaded.questStates[u"Ada Practice"][2], ServerQuestState::Done);

    // Cuts the file to 0, 7, 14 and more bytes. Each shortened file must be refused and moved out
    // of the way.
    const std::string content = saved.savedBytes;
    for (size_t size = 0; size < content.size(); size += 7) {
        std::ofstream(path) << content.substr(0, size);
        EXPECT_FALSE(ServerLoadWorld(loaded, path)) << size;
        EXPECT_FALSE(std::ifstream(path)) << "the corrupt file must be renamed, or the next save would overwrite it";
    }
    // The second cut, of 7 bytes, got this name and must still have it after the later renames.
    EXPECT_EQ(std::filesystem::file_size(path + ".old2"), 7) << "a renamed file was overwritten";
    // A failed load leaves the world as it was.
    EXPECT_TRUE(loaded.IsNameTaken(u"Ada Practice"));
}

TEST(PracticeServer, CharacterNamesAreUniqueRegardlessOfCase) {
    ServerWorld world;
    // The second argument of IsNameTaken is the character that wants the name. It may change the
    // case of its own name, but the identical spelling still counts as taken.
    const GcCharacterRecord* self = &world.accounts[u"ann"].Add(u"Mia Storm", {});
    EXPECT_TRUE(world.IsNameTaken(u"mia storm"));
    EXPECT_FALSE(world.IsNameTaken(u"mia storm", self));
    EXPECT_TRUE(world.IsNameTaken(u"Mia Storm", self));
}

TEST(PracticeServer, MovesStorageToActiveCharacter) {
    // Items store the bag's index plus one.
    constexpr u32 bag = 1, storage = BAG_STORAGE + 1, worn = BAG_INDEX_NONE + 1;
    const auto item = [](u32 name, u32 containingBag, u32 slot) {
        return ServerItem{.name = name, .bag = containingBag, .slot = slot};
    };
    ServerInventory source = {.items = {{1, item(1, bag, 0)}, {2, item(2, worn, 0)}, {3, item(3, storage, 0)},
                                        {4, item(4, storage, 1)}},
                           .gold = 5, .storedGold = 30};
    ServerInventory target = {.items = {{7, item(7, storage, 1)}}, .lastItem = 7, .storedGold = 2};
    // Item 3 moves to the free slot 0 and gets the number after lastItem, 8. Item 4 stays, because
    // item 7 already has slot 1. Stored gold is added up, 30 + 2 = 32, while carried gold stays
    // with its owner.
    ServerMoveStorage(source, target);
    EXPECT_EQ(source.items.size(), 3) << "only the item whose slot is free can move";
    EXPECT_EQ(target.items[8].name, 3);
    EXPECT_EQ(target.items.size(), 2);
    EXPECT_EQ(source.gold, 5);
    EXPECT_EQ(source.storedGold, 0);
    EXPECT_EQ(target.storedGold, 32);
}

TEST(PracticeServer, StartingWeaponFitsFirstSkill) {
    for (u32 profession = 1; profession < PROFESSION_COUNT; ++profession) {
        u32 skill = 1;                              // characters start with the first skill of their profession
        // Relies on each profession having at least one skill that is allowed in templates; the
        // search has no other end.
        while (ConstSkillGet(skill).profession != profession || !ConstSkillGet(skill).isInTemplates)
            ++skill;
        const ServerInventory inventory =
            ServerGetStartingItems({.appearance = CharCliPackAppearance(CHAR_PROFESSION, profession)});
        // mainHand is the item's key in the inventory; at() throws if no such item exists.
        const u8 weaponType = inventory.items.at(inventory.weapons[0].mainHand).info.type;
        const u32 weaponBit = weaponType == 5 ? 0x2 : 0x80;    // bows, swords
        const u32 neededWeapons = ConstSkillGet(skill).typeValues[4];
        // A skill's mask of 0 means that it needs no particular weapon. Otherwise the bit of the
        // starting weapon must be in it.
        EXPECT_TRUE(!neededWeapons || neededWeapons & weaponBit) << profession;
    }
}
