/*
 * Builds the results that servers can return, lets the client turn them into text, and compares
 * the text and the code with what the player should read. DecodeError does the conversion inside
 * `net.Do` for a running client, since encoded text has to be decoded there. The kind of record
 * passed must belong to the event, because it is handed on as a plain pointer.
 */
#include "Ui/UiError.h"
#include "Tests/Ui/Player.h"

#include <cstring>

namespace {

struct DecodedError {
    std::string text;
    u32 code;
};
template <typename Record>
DecodedError DecodeError(Player& player, u32 event, const Record& data) {
    DecodedError decoded;
    player.net.Do([&] {
        const UiErrorText error = UiErrorGetText(event, &data);
        decoded.code = error.code;
        decoded.text = player.DecodeText(error.text);
    });
    return decoded;
}

}  // namespace

TEST(UiError, TextExplainsServerResult) {
    Player player;
    // The values are in network order on a little-endian machine: the port's bytes are 0x17 and
    // 0x8D, and 0x17 * 256 + 0x8D = 6029.
    const HostAddress address = {2, 0x8D17, 0x0100007F, {}};         // 127.0.0.1, port 6029
    GcLoginResult login = {};
    // Minutes are rounded up to hours, so 61 become 2 hours. 525,540 minutes are 8,759 hours, and
    // one minute more already counts as a closed account. With 0 minutes no duration is given.
    const struct {
        u32 result, minutes, reason;
        bool hasAddress;
        const char* text;
    } logins[] = {
        {6, 0, 0, false, "The account name or the password is wrong."},
        {6, 0, 0, true, "The account name or the password is wrong. 127.0.0.1:6029"},
        {8, 0, 0, false, "This account belongs to the region Europe. Please ask support."},
        {8, 0, 0, true, "This account belongs to the region Europe, and the server 127.0.0.1:6029 does not accept it. "
                        "Please ask support."},
        {21, 0, 0, false, "There is no account called ann@practice."},
        {45, 0, 4, false, "This account is suspended."},
        {45, 1, 4, false, "This account is suspended for 1 more hour."},
        {45, 61, 4, false, "This account is suspended for 2 more hours."},
        {45, 525'540, 4, false, "This account is suspended for 8,759 more hours."},
        {45, 60, 25, false, "This account is suspended for 1 more hour. Support is looking into it."},
        {45, 525'541, 4, false, "This account is closed."},
        {45, ~0u, 99, false, "This account is closed."},
        {GcResultPortalNoAccount, 0, 0, false, "This login has no account for this game yet."},
        {9999, 0, 0, false, "Something went wrong."},
    };
    for (const auto& c : logins) {
        // Assigns the whole record, so nothing remains from the previous row.
        login = {.result = c.result, .accountName = u"ann@practice", .address = c.hasAddress ? address : HostAddress{},
                 .region = 2, .suspensionMinutes = c.minutes, .suspensionReason = c.reason};
        const DecodedError error = DecodeError(player, GcEventLogin, login);
        EXPECT_EQ(error.text, c.text);
        EXPECT_EQ(error.code, c.result);
    }
    // The last number is read as signed 16 bits, so 0xFFFF appears as -1.
    login = {.result = 6, .portalStatus = {5, 7, 9, 0xFFFF}};
    EXPECT_EQ(DecodeError(player, GcEventLogin, login).text,
              "The account name or the password is wrong.\n\n[5:7:9:-1]");

    // Errors of the store have a second number, the reason. There is no text for 1050.
    EXPECT_EQ(DecodeError(player, GcEventStorePaid, GcNumberResult{175, 1050}).text, "Something went wrong.");
    // The code joins both numbers: 175 * 10,000 + 1050.
    EXPECT_EQ(DecodeError(player, GcEventStorePaid, GcNumberResult{175, 1050}).code, 1'751'050u);
    EXPECT_EQ(DecodeError(player, GcEventStore, GcNumberResult{179, 1346}).text, "The store refused this.");
    EXPECT_EQ(DecodeError(player, GcEventPaidRename, GcRenameResult{232, u"Ada", u"Eve"}).text,
              "The name Ada is taken.");
    EXPECT_EQ(DecodeError(player, GcEventAccountCreated, u32(GcResultNotPossible)).text,
              "Accounts can only be created on the website.");
}
