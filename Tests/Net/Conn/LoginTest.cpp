/*
 * Plays logins through against practice servers, from the account's address to a game server, and
 * checks what the client reports and what reaches the servers. A test calls client functions
 * inside NetStage::Do, lets frames run with WaitForResult, WaitForEvent or AdvanceTime, and then
 * reads the event data, the client's state or the server's log. Tests that need special server
 * behaviour pass an `answer` function, which returns true if it has dealt with a record itself and
 * false to leave it to the practice server. These functions refer to local variables of the test,
 * so those are declared before the NetStage and outlive its server.
 */
#include "Base/Crypt/Signature.h"
#include "Base/Platform/Pr.h"
#include "Net/Conn/GcAccount.h"
#include "Net/Conn/GcAuth.h"
#include "Net/Conn/GcAuthMsg.h"
#include "Net/Conn/GcGame.h"
#include "Net/Conn/GcPortal.h"
#include "Net/Conn/GcRequest.h"
#include "Net/Conn/GcRequests.h"
#include "Net/Conn/GdMsg.h"
#include "Practice/ServerWorld.h"
#include "Tests/Net/Conn/NetStage.h"

#include <set>

// All steps over real sockets, from the look-up of the auth server.
TEST(Login, LeadsToGameServer) {
    NetStage net;
    net.LogIn(u"ann@practice");
    const auto login = net.WaitForResult(GcEventLogin);
    EXPECT_EQ(login.result, 0u);
    EXPECT_EQ(std::u16string(login.accountName), u"ann@practice");
    EXPECT_EQ(login.licence, 17u);
    EXPECT_EQ(net.WaitForResult(GcEventLoginChanged), 1u);
    GcCharacterRecord character;
    net.Do([&] {
        // The account has one character, so index 0 succeeds and index 1 fails. Loops over the
        // characters rely on that failure to find the end of the list.
        EXPECT_TRUE(GcGetCharacter(0, &character));
        EXPECT_FALSE(GcGetCharacter(1, &character));
        GcGetCharacterByName(nullptr, &character);
        EXPECT_EQ(GcGetAccountCount(1), 2u);
        GcPlayCharacter(character.name);
    });
    EXPECT_EQ(std::u16string(character.name), u"Ada Practice");
    EXPECT_EQ(character.size, 62u);

    // The result of one step is the input of the next: the name and token of the played character
    // go into the request for a map, and the answer to that goes into GcConnectGameServer.
    const auto played = net.WaitForResult(GcEventCharacterPlayed);
    EXPECT_EQ(played.result, 0u);
    net.Do([&] { GcEnterMapWith(1, 796, 0, GcRegionCurrent, played.name, played.gameToken, {}, 0); });
    const auto map = net.WaitForResult(GcEventEnterMap);
    EXPECT_EQ(map.result, 0u);
    net.Do([&] { GcConnectGameServer(map.a, map.b, map.address, map.c, map.d, map.e); });
    EXPECT_EQ(net.WaitForResult(GcEventGameServer).result, 0u);

    // The game server sends messages, and the client handles them.
    net.server.Do([&] {
        net.server.ForEachLink([](ServerLink& link) {
            // ForEachLink can also visit links of other kinds, and the messages below belong on
            // the game link.
            if (link.Kind() != ServerKind::Game)
                return;
            EXPECT_EQ(link.game.a, 1u);
            link.Send(MSG_LATENCY, 80);
            // The text is split over two messages, and the client has to join them to u"a long
            // text".
            link.Send(MSG_GADGET_SPEECH, u"a long ");
            link.Send(MSG_GADGET_SPEECH, u"text");
            link.Send(MSG_REQUEST_FRAME_TIME);
        });
    });
    net.WaitForEvent(GcEventLatency);
    // The frame time is requested last, so its report also shows that the client has got through
    // the messages before it.
    EXPECT_TRUE(net.WaitUntil([&] { return net.Log().find("game <  11 report frame time") != std::string::npos; }));
    net.Do([] {
        u32 newest, mean;
        EXPECT_EQ(GcGetLatency(&newest, &mean), 80u);
        EXPECT_EQ(GdMsgTakeText(), u"a long text");
        // Taking the text also removes it, so the second call finds nothing.
        EXPECT_EQ(GdMsgTakeText(), u"");
        GcLeaveGameServer();
    });
    EXPECT_EQ(net.WaitForResult(GcEventGameServerClosed), 1u);
    net.Do([] {
        u32 newest, mean;
        EXPECT_EQ(GcGetLatency(&newest, &mean), 0u) << "the connection is closed";
    });
    EXPECT_TRUE(net.Log().ends_with("game <   9 leave game          \n"));
}

TEST(Login, ReportsPortalErrors) {
    // The logins share one NetStage, so a failure must not spoil the next attempt: the last
    // account succeeds right after three errors.
    const struct { const char16_t* account; u32 result; } cases[] = {
        {u"fail@practice", 6},
        {u"none@practice", GcResultPortalNoAccount},
        {u"many@practice", GcResultPortalManyAccounts},
        {u"thread@practice", 0},
    };
    NetStage net;
    for (const auto& c : cases) {
        net.LogIn(c.account);
        EXPECT_EQ(net.WaitForResult(GcEventLogin).result, c.result) << c.result;
    }
    // The loop above has checked this result already. Here its event only has to be taken out, or
    // the wait after the cancellation would return it instead.
    net.LogIn(u"many@practice");
    net.WaitForEvent(GcEventLogin);
    net.Do([] {                                     // choose an account, and cancel that before the answer
        GcPortalRequestToken(u"Practice 1");
        GcCancelRequest(GcTypeLogin);
    });
    EXPECT_EQ(net.WaitForResult(GcEventLogin).result, u32(GcResultCancelled));
    // This login pauses halfway: the client first posts GcEventSecondaryAuth, and the result of
    // the login follows once the code has been passed on.
    net.LogIn(u"code@practice");
    EXPECT_EQ(net.WaitForResult(GcEventSecondaryAuth), 4u);
    net.Do([] { GcPortalSecondaryAuth(u"123456", 0); });
    EXPECT_EQ(net.WaitForResult(GcEventLogin).result, 0u);
}

TEST(Login, LibraryWithInvalidSignatureIsNotLoaded) {
    constexpr u32 libraryFile = 376457;
    NetStage net;
    net.Do([] {
        // Unloads the library first, so that GcPortalLoad has to read the changed file.
        GcPortalUnload();
        // NetStage writes this file into a new archive for each test that uses it, so the change
        // does not reach later tests.
        const HandlePtr<HFile> file(FileOpenId(libraryFile, ExeFileLoad | ExeFileWrite));
        u32 size;
        u8* image = static_cast<u8*>(FileLoad(file.get(), &size));
        // Changes the byte that lies CptSignatureSize before the end, where the signature starts.
        // The code of the library stays as it was, so it is the signature check that has to refuse
        // it.
        ++image[size - CptSignatureSize];
        FileWrite(file.get(), image, size);
        FileFreeLoaded(file.get(), image);
        EXPECT_FALSE(GcPortalLoad(u"")) << "it would receive the password";
    });
}

// The practice servers use the name as the key for a character's data.
TEST(Login, CharacterNamesAreUniqueAcrossAccounts) {
    // std::exchange returns the old value, so the old account is added at the first record and not
    // again.
    bool hasOldAccount = false;
    NetStage net({.server = {.answer = [&](ServerLink& link, const u32*) {
        // Older servers stored accounts only under the first letters of the address.
        if (!std::exchange(hasOldAccount, true))
            link.world.accounts[u"christopher.one@"].Add(u"Old Timer", {.level = 20});
        return false;
    }}});
    std::set<std::u16string> names;
    // The two christopher.one addresses share their first 16 characters, u"christopher.one@",
    // which is the key of the old account, so both could claim its character. many@practice
    // appears twice, once for each account chosen.
    const struct { const char16_t *address, *account; } logins[] = {
        {u"ann@practice"}, {u"bob@practice"}, {u"crowd@practice"}, {u"christopher.one@practice"},
        {u"christopher.one@home.practice"}, {u"many@practice", u"Practice"}, {u"many@practice", u"Practice 2"}};
    for (const auto& [address, account] : logins) {
        net.LogIn(address);
        net.WaitForEvent(GcEventLogin);
        // For an address with several accounts, the first login event asks for a choice, and
        // another one follows for the chosen account. Both have to be taken, or the next round
        // would find an old event.
        if (account) {
            net.Do([&] { GcPortalRequestToken(account); });
            net.WaitForEvent(GcEventLogin);
        }
        net.Do([&] {
            GcCharacterRecord character;
            // Without this check, an account that has no characters would pass unnoticed, as the
            // loop below would have nothing to compare.
            ASSERT_TRUE(GcGetCharacter(0, &character));
            for (u32 i = 0; GcGetCharacter(i, &character); ++i)
                EXPECT_TRUE(names.insert(character.name).second) << StrToUtf8(character.name);
            GcResetAccount();
        });
    }
    // The old character must not get lost either: one of the logins has to have received it.
    EXPECT_TRUE(names.contains(u"Old Timer"));
}

// With older servers, every account had a character with the same name, and all of them shared their data.
TEST(Login, RenamesCharacterIfNameIsTaken) {
    constexpr char16_t sharedName[] = u"Ada Practice";
    ServerWorld* world = nullptr;
    NetStage net({.server = {.answer = [&](ServerLink& link, const u32*) {
                      // The pointer is null at the first record, so the old data is set up before
                      // the server handles anything. Later records find the pointer set and leave
                      // the data alone.
                      if (std::exchange(world, &link.world))
                          return false;
                      // Makes one account for each character code from '0' (48) up to, but not
                      // including, 'l' (108), so 60 accounts. Together with player@practice they
                      // share one inventory and one build, because both are stored under the
                      // character's name.
                      for (char16_t letter = u'0'; letter < u'l'; ++letter)
                          world->accounts[std::u16string(1, letter)].Add(sharedName, {.level = 20});
                      world->accounts[u"player@practice"].Add(sharedName, {.level = 20});
                      world->inventories[sharedName].gold = 77;
                      world->builds[sharedName].skillPoints = 5;
                      return false;
                  }}});
    net.LogIn(u"player@practice");
    net.WaitForEvent(GcEventLogin);
    net.server.Do([&] {
        std::set<std::u16string> names;
        for (const auto& [_, account] : world->accounts) {
            const std::u16string name = account.characters.at(0).name;
            // New names may contain capitals, spaces and those small letters that already occur in
            // the shared name.
            EXPECT_EQ(name.find_first_not_of(u"ABCDEFGHIJKLMNOPQRSTUVWXYZ acdeirt"), name.npos);
            // The data is found by name, so a renamed character has its gold and skill points only
            // if they were copied to the new name.
            EXPECT_EQ(world->inventories[name].gold, 77);
            EXPECT_EQ(world->builds[name].skillPoints, 5);
            names.insert(name);
        }
        // The set drops duplicates, so equal sizes mean that no two accounts have a character of
        // the same name.
        EXPECT_EQ(names.size(), world->accounts.size());
        // The player who logs in keeps the shared name, and the other accounts have to give way.
        EXPECT_EQ(std::u16string(world->accounts[u"player@practice"].characters[0].name), sharedName);
    });
}

TEST(Login, DuplicatePortalResponseIsIgnored) {
    NetStage net;
    net.LogIn(u"twice@practice");
    EXPECT_EQ(net.WaitForResult(GcEventLogin).result, 0u);
    net.Do([] { GcValidationRequest(); });          // its response arrives after those of all earlier requests
    net.WaitForEvent(GcEventValidation);
    const std::string log = net.Log(), login = "auth <  56";
    // The line must occur exactly once, and then both searches stop at the same place. If it were
    // missing, both would return npos and also be equal, so that is ruled out first.
    EXPECT_NE(log.find(login), std::string::npos) << log;
    EXPECT_EQ(log.find(login), log.rfind(login)) << log;
}

TEST(Login, ResponseToPreviousAttemptIsIgnored) {
    NetStage net;
    net.Do([] {
        // Both logins start within one action, with no wait between them. If the failure of the
        // first were still posted, it would be the older event, and the wait below would return
        // its result 6 instead of 0.
        for (const char16_t* account : {u"fail@practice", u"ann@practice"})
            GcLoginPortal(account, u"secret77", nullptr, u"");
    });
    EXPECT_EQ(net.WaitForResult(GcEventLogin).result, 0u);
}

// An address that was never confirmed is replaced immediately, regardless of who logged in before.
TEST(Login, KeepsConfirmedAddressUntilNewOneIsConfirmed) {
    NetStage net;
    for (const std::u16string account : {u"mail@practice", u"ann@practice"}) {
        net.ClearLog();
        net.LogIn(account.c_str());
        net.WaitForEvent(GcEventLogin);
        net.Do([] { GcChangeAccountName(u"new@practice", u"secret77"); });
        net.WaitForEvent(GcEventAccountName);
        char16_t name[GcAccountNameSize];
        net.Do([&] {
            GcGetAccountName(name, GcAccountNameSize);
            GcResetAccount();
        });
        // The new address replaces that of mail@practice at once, so both sides are false.
        // ann@practice keeps the old one for now, so both sides are true.
        EXPECT_EQ(name == account, account.starts_with(u"ann"));
    }
}

// A lost connection requires another login. Players who had set their status to offline must stay offline for their
// friends.
TEST(Login, RepeatedLoginKeepsOnlineStatus) {
    constexpr u32 offline = 0;
    NetStage net;
    const auto isLogged = [&](const char* text) { return net.Log().find(text) != std::string::npos; };
    net.LogIn();
    net.WaitForEvent(GcEventLogin);
    net.Do([=] { GcSetOnlineStatus(offline); });
    EXPECT_TRUE(net.WaitUntil([&] { return isLogged("online status       0"); }));
    net.ClearLog();
    // With null arguments, the client logs in again without being given an address or password.
    net.Do([] { GcLoginPortal(nullptr, nullptr, nullptr, nullptr); });
    net.WaitForEvent(GcEventLogin);
    // Waits until some status has arrived before its value is checked. Without any line in the
    // log, the check below would pass and prove nothing.
    EXPECT_TRUE(net.WaitUntil([&] { return isLogged("online status"); }));
    EXPECT_FALSE(isLogged("online status       1"));
    net.Do([] { GcResetAccount(); });               // the next player starts with the default
    net.ClearLog();
    net.LogIn();
    EXPECT_TRUE(net.WaitUntil([&] { return isLogged("online status       1"); }));
}

TEST(Login, FailedLoginLeavesNoCharacters) {
    constexpr u8 key[16] = {};
    enum { DISCONNECTS, SENDS_CHARACTERS, SENDS_NO_CHARACTERS };
    // Atomic because the test changes it while the server may be answering.
    std::atomic<u32> behaviour = DISCONNECTS;
    NetStage net({.server = {.answer = [&](ServerLink& link, const u32* record) {
                      // record[0] is the code of the message, and record[1] is the number that an
                      // answer must repeat. In the case SENDS_CHARACTERS, the practice server
                      // gives its usual answer.
                      if (record[0] != AuthLogin.MsgCode || behaviour == SENDS_CHARACTERS)
                          return false;
                      if (behaviour == SENDS_NO_CHARACTERS) {
                          link.Send(AUTH_MSG_RESULT, record[1], u32(GcResultOk));
                          return true;
                      }
                      // Sends a character but no result, so the login breaks off after the client
                      // has received a part of the answer.
                      link.Send(AUTH_MSG_CHARACTER, record[1], key, 0, u"Somebody Else", 0, nullptr);
                      link.Close();
                      return true;
                  }}});
    const auto countCharacters = [&] {
        u32 count = 0;
        net.Do([&] {
            // The count is also the index: the loop ends at the first index without a character,
            // which equals their number.
            for (GcCharacterRecord record; GcGetCharacter(count, &record);)
                ++count;
        });
        return count;
    };
    net.LogIn(u"eve@practice");
    EXPECT_NE(net.WaitForResult(GcEventLogin).result, u32(GcResultOk));
    behaviour = SENDS_CHARACTERS;
    net.ClearLog();
    net.LogIn();
    EXPECT_EQ(net.WaitForResult(GcEventLogin).result, u32(GcResultOk));
    // The one character belongs to this account. A second one would be Somebody Else, left over
    // from the failed login.
    EXPECT_EQ(countCharacters(), 1u);

    // Players who have to log in again during the game keep their characters, even if the server sends none.
    for (const u32 nextBehaviour : {DISCONNECTS, SENDS_NO_CHARACTERS}) {
        behaviour = nextBehaviour;
        net.ClearLog();
        net.Do([] { GcLoginPortal(nullptr, nullptr, nullptr, nullptr); });
        // The first of these logins fails and the second succeeds, but neither may change the list
        // of characters.
        EXPECT_EQ(net.WaitForResult(GcEventLogin).result == GcResultOk,
                  nextBehaviour == SENDS_NO_CHARACTERS);
        EXPECT_EQ(countCharacters(), 1u);
    }
}

// After another login, the server no longer knows which character is selected, but the client still does.
TEST(Login, RepeatedLoginKeepsCurrentCharacter) {
    NetStage net;
    net.LogIn(u"crowd@practice");
    net.WaitForEvent(GcEventLogin);
    net.Do([] { GcPlayCharacter(u"Bram Willow"); });
    net.WaitForEvent(GcEventCharacterPlayed);
    net.ClearLog();
    net.Do([] { GcLoginPortal(nullptr, nullptr, nullptr, nullptr); });
    net.WaitForEvent(GcEventLogin);
    GcCharacterRecord character;
    // A null name asks for the current character. The test does not choose one again after the
    // second login, so the client has to remember it.
    net.Do([&] { GcGetCharacterByName(nullptr, &character); });
    EXPECT_EQ(std::u16string(character.name), u"Bram Willow");
}

// The list of districts can start a login without the player's knowledge.
TEST(Login, LogoutCancelsPendingLogin) {
    NetStage net;
    net.LogIn();
    net.WaitForEvent(GcEventLogin);
    net.ClearLog();
    net.Do([] {
        // Both calls are in one action, so the login is still pending when the account is reset.
        GcLoginPortal(nullptr, nullptr, nullptr, nullptr);
        GcResetAccount();
    });
    // Lets two seconds of client time pass, in which a login that was not cancelled could still
    // reach the server's log.
    for (u32 i = 0; i < 20; ++i)
        net.AdvanceTime(100);
    EXPECT_EQ(net.Log().find("log in"), std::string::npos) << net.Log();
    net.Do([] { EXPECT_FALSE(GcIsAuthLoggedIn()); });
}

// The client only gets the account's preferences with the answer to the login. It must not overwrite them before that.
TEST(Login, DoesNotOverwriteAccountPreferences) {
    NetStage net;
    net.Do([] {
        PrLoad();
        // Changes a preference before the login, so that the client has something that it could
        // send too early.
        PrSetFlag(PrFlagInvertMouse, true);
    });
    net.LogIn();
    net.WaitForEvent(GcEventLogin);
    // Four more seconds of client time, in case the client sends them with a delay.
    for (u32 i = 0; i < 40; ++i)
        net.AdvanceTime(100);
    EXPECT_EQ(net.Log().find("preferences size"), std::string::npos);
}
