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
    const int line = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const sockaddr_in address = {AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}, {}};
    EXPECT_EQ(connect(line, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
    return TestPeer(line);
}
static TestPeer Connect(const Server& server) { return Connect(server.Port()); }

TEST(PracticeServer, TheFileServerHasNothingNewer) {
    const Server server;
    const TestPeer line = Connect(server);
    line.Send(Bytes("01 00000000  F1 00 1000 01000000 00000000 00000000"));
    EXPECT_EQ(Hex(line.Receive(32)),
              Hex(Bytes("F1 02 2000 00000000 01000001 0ECB0500 00000000 00000000 00000000 0ECB0500")));
    line.Send(Bytes("F2 08 0400  F3 0F 0400"));             // still there; is everything sent?
    EXPECT_EQ(Hex(line.Receive(8)), Hex(Bytes("F3 0F 0800 00000000")));
}

TEST(PracticeServer, AnswersAsLateAsItIsTold) {
    const Server server({.lagMs = 100});
    const TestPeer line = Connect(server);
    const auto begin = std::chrono::steady_clock::now();
    line.Send(Bytes("01 00000000  F1 00 1000 01000000 00000000 00000000"));
    line.Send(Bytes("F3 0F 0400"));
    EXPECT_EQ(Hex(line.Receive(40)).substr(64), "F30F080000000000");
    EXPECT_GE(std::chrono::steady_clock::now() - begin, std::chrono::milliseconds(100));
}

TEST(PracticeServer, AKeyRecordWithoutAKeyEndsTheLink) {
    const Server server;
    for (const char* record : {"00 00", "00 01"}) {
        const TestPeer line = Connect(server);
        line.Send(Bytes("00 04 0C00 00000000 01000000 04000000") + Bytes(record));
        EXPECT_EQ(line.Receive(1), "");
    }
}

TEST(PracticeServer, EachRunHasAPortOfItsOwn) {
    const Server one, other, same({.port = one.Port()});
    EXPECT_NE(one.Port(), 0);
    EXPECT_NE(one.Port(), other.Port());
    EXPECT_EQ(same.Port(), 0);
    const TestPeer line = Connect(other);
    line.Send("GET / HTTP/1.1\r\n\r\n");
    EXPECT_EQ(line.Receive(1), "");                         // nobody speaks that here
}

TEST(PracticeServer, HearsItsClientsOutBeforeItEnds) {
    const ServerProcess server;
    const TestPeer line = Connect(server.Port());
    line.Send(Bytes("01 00000000  F1 00 1000 01000000 00000000 00000000"));
    EXPECT_EQ(line.Receive(32).size(), 32u);
    server.End();
    HostSleep(100);
    line.Send(Bytes("F3 0F 0400"));
    EXPECT_EQ(Hex(line.Receive(8)), "F30F080000000000");
}

// The system lets no file grow there, as on a full disk.
TEST(PracticeServer, ShowsThatTheDiskIsFull) {
    const HostTestDesktop desktop(HostTestSystem::X11);
    const TestFolder folder;
    const std::filesystem::path built = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    std::filesystem::copy_file(built / "Practice.dat", folder.native + "/Tv.dat");
    const std::string server = "'" + (built / "PracticeServer").string() + "' 0 '" + folder.native + "/Tv.dat'";
    EXPECT_EQ(
        desktop.RunCommand("(trap '' XFSZ; ulimit -f 2; exec timeout -s KILL 60 " + server + ") & " +
                           "timeout 50 xdotool search --sync --onlyvisible --name '^Error$' >/dev/null && echo shown; "
                           "kill $!"),
        "shown\n");
}

TEST(PracticeServer, AccountsOutliveIt) {
    const TestFolder folder;
    const std::string path = folder.native + "/accounts";
    ServerWorld before;
    ServerAccount& account = before.accounts[u"ann"];
    account.Add(u"Ada Practice", {.level = 20});
    account.preferences = {8, 0, 77};
    ASSERT_TRUE(ServerSaveWorld(before, path));
    std::fstream(path, std::ios::in | std::ios::out | std::ios::binary).put(1);     // as the first version wrote it
    constexpr size_t listOfNoFriends = sizeof(u32);
    std::filesystem::resize_file(path, std::filesystem::file_size(path) - listOfNoFriends);
    ServerWorld old;
    ASSERT_TRUE(ServerLoadWorld(old, path));
    EXPECT_TRUE(old.IsNameTaken(u"Ada Practice"));

    account.friends = {{u"Pell Harrow", 1}};
    before.inventories[u"Ada Practice"].items[5] = {.name = 3, .quantity = 12};
    before.builds[u"Ada Practice"] = {.ranks = {{17, 9}}, .preferences = {1, 2, 3}};
    before.questStates[u"Ada Practice"] = {{2, ServerQuestState::Done}};
    ASSERT_TRUE(ServerSaveWorld(before, path));

    ServerWorld after;
    ASSERT_TRUE(ServerLoadWorld(after, path));
    EXPECT_EQ(after.accounts[u"ann"].preferences, account.preferences);
    EXPECT_EQ(after.accounts[u"ann"].friends, account.friends);
    EXPECT_TRUE(after.IsNameTaken(u"Ada Practice"));
    EXPECT_EQ(after.inventories[u"Ada Practice"].items[5].quantity, 12);
    EXPECT_EQ(after.builds[u"Ada Practice"].ranks[17], 9);
    EXPECT_EQ(after.builds[u"Ada Practice"].preferences, (std::vector<u8>{1, 2, 3}));
    EXPECT_EQ(after.questStates[u"Ada Practice"][2], ServerQuestState::Done);

    const std::string whole = before.savedBytes;
    for (size_t size = 0; size < whole.size(); size += 7) {
        std::ofstream(path) << whole.substr(0, size);
        EXPECT_FALSE(ServerLoadWorld(after, path)) << size;
        EXPECT_FALSE(std::ifstream(path)) << "it would be written over";
    }
    EXPECT_EQ(std::filesystem::file_size(path + ".old2"), 7) << "nor is an earlier one";
    EXPECT_TRUE(after.IsNameTaken(u"Ada Practice"));
}

TEST(PracticeServer, ANameIsTakenInAnyCaseButByItself) {
    ServerWorld world;
    const GcCharacterRecord* self = &world.accounts[u"ann"].Add(u"Mia Storm", {});
    EXPECT_TRUE(world.IsNameTaken(u"mia storm"));
    EXPECT_FALSE(world.IsNameTaken(u"mia storm", self));
    EXPECT_TRUE(world.IsNameTaken(u"Mia Storm", self));
}

TEST(PracticeServer, WhatIsStoredGoesToWhoeverPlays) {
    constexpr u32 bag = 1, storage = BAG_STORAGE + 1, worn = BAG_INDEX_NONE + 1;
    const auto item = [](u32 name, u32 where, u32 slot) {
        return ServerItem{.name = name, .bag = where, .slot = slot};
    };
    ServerInventory one = {.items = {{1, item(1, bag, 0)}, {2, item(2, worn, 0)}, {3, item(3, storage, 0)},
                                     {4, item(4, storage, 1)}},
                           .gold = 5, .storedGold = 30};
    ServerInventory other = {.items = {{7, item(7, storage, 1)}}, .lastItem = 7, .storedGold = 2};
    ServerMoveStorage(one, other);
    EXPECT_EQ(one.items.size(), 3) << "one finds its place taken";
    EXPECT_EQ(other.items[8].name, 3);
    EXPECT_EQ(other.items.size(), 2);
    EXPECT_EQ(one.gold, 5);
    EXPECT_EQ(one.storedGold, 0);
    EXPECT_EQ(other.storedGold, 32);
}

TEST(PracticeServer, EverybodyBeginsWithAWeaponForHisOwnSkill) {
    for (u32 profession = 1; profession < PROFESSION_COUNT; ++profession) {
        u32 skill = 1;                              // he knows the first one
        while (ConstSkillGet(skill).profession != profession || !ConstSkillGet(skill).isInTemplates)
            ++skill;
        const ServerInventory own =
            ServerGetStartingItems({.appearance = CharCliPackAppearance(CHAR_PROFESSION, profession)});
        const u8 weapon = own.items.at(own.weapons[0].mainHand).info.type;
        const u32 fits = weapon == 5 ? 0x2 : 0x80;  // for bows, for swords
        const u32 needed = ConstSkillGet(skill).typeValues[4];
        EXPECT_TRUE(!needed || needed & fits) << profession;
    }
}
