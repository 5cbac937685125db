#include "Net/Conn/GcAccount.h"
#include "Net/Conn/GcLogin.h"
#include "Tests/Net/Conn/NetStage.h"

TEST(Login, TheAccountComesWithItsCharacters) {
    NetStage net;
    net.Do([] { GcLogin({u"ann", u"", true, {'a', 'n', 'n'}, {1, 2, 3}}); });
    EXPECT_EQ(net.AwaitResult<GcLoginResult>(GcEventLogin).result, 0u);
    EXPECT_EQ(net.AwaitResult<u32>(GcEventLoggedIn), 1u);
    net.Do([] {
        GcCharacterRecord character;
        EXPECT_TRUE(GcGetCharacter(0, &character));
        EXPECT_EQ(std::u16string(character.name), u"Ada Practice");
        EXPECT_EQ(character.size, 37u);
        EXPECT_FALSE(GcGetCharacter(1, &character));
        EXPECT_EQ(GcGetAccountCount(1), 2u);
    });
}
