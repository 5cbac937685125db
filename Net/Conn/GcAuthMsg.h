#pragma once
#include "Net/Conn/GcAuth.h"
#include "Net/Conn/GcEvent.h"
#include "Net/Conn/MsgNames.h"
#include "Net/Msg/MsgTable.h"

// Messages to the auth server. To send one, call it like a function, with its fields as arguments. Requests begin with
// their serial number, which the server repeats in its answers.
template <u32 Code, typename... T>
using AuthOut = MsgOutVia<GcGetAuthConnection, Code, T...>;

// The connection
inline constexpr AuthOut<0, u32> AuthHeartbeat;
inline constexpr AuthOut<1, MsgText<32>, MsgText<32>> AuthIntroduction;             // user name, computer name
inline constexpr AuthOut<2, u32, MsgBlob<16>> AuthClient;                           // build, client id
inline constexpr AuthOut<13, u32> AuthLogout;
inline constexpr AuthOut<14, u32> AuthOnlineStatus;
inline constexpr AuthOut<15, MsgList<u8, 92>, MsgBlob<16>> AuthSystemInfo;          // SystemInfoRecord, client id
inline constexpr AuthOut<17, MsgText<256>> AuthText;
inline constexpr AuthOut<19, u32, u32> AuthVersion;                                 // system version, password length
inline constexpr AuthOut<22, u32> AuthLanguage;
inline constexpr AuthOut<35, u32> AuthChatFilterCheck;                              // CRC-32 of the stored word list
inline constexpr AuthOut<38, u8> AuthLicence;

// The account
inline constexpr AuthOut<5, u32, u32, MsgBlob9<20>, MsgBlob9<20>, MsgText<64>> AuthChangeAccountName;
inline constexpr AuthOut<21, u32> AuthGetContent;
inline constexpr AuthOut<23, u32> AuthValidation;
inline constexpr AuthOut<24, u32, MsgText<64>> AuthAccountText;
inline constexpr AuthOut<25, u32, u32, MsgBlob9<20>, MsgBlob9<20>> AuthChangePassword;
inline constexpr AuthOut<32, u32, MsgList<u8, 512>> AuthPreferencesChunk;
inline constexpr AuthOut<33, u32, u32> AuthPreferencesSize;
inline constexpr AuthOut<34, u32> AuthGetDetails;
inline constexpr AuthOut<40, u32, MsgText<28>, MsgText<28>, MsgText<32>, MsgText<32>, MsgText<12>, MsgText<28>,
                         MsgText<28>> AuthSetDetails;
inline constexpr AuthOut<50, u32, MsgText<10>> AuthMatrixAnswer;
inline constexpr AuthOut<53, u32> AuthGetOffer;
// The portal's user id and token, the name of the selected character, and the character's name that the player has
// entered as a security check.
inline constexpr AuthOut<56, u32, MsgBlob<16>, MsgBlob<16>, MsgText<20>, MsgText<20>> AuthLogin;

// Characters and maps
inline constexpr AuthOut<7, u32, MsgText<20>> AuthDeleteCharacter;
inline constexpr AuthOut<9, u32, MsgText<20>, MsgList<u8, 64>> AuthCreateCharacter;
inline constexpr AuthOut<10, u32, MsgText<20>> AuthPlayCharacter;
inline constexpr AuthOut<11, u32, u32, u32, u32> AuthDistrictCounts;
inline constexpr AuthOut<12, u32, u32, MsgText<20>> AuthFriend;
inline constexpr AuthOut<26, u32, u32, MsgText<20>, MsgText<20>> AuthFriendWithName;
inline constexpr AuthOut<37, u32, u32, u32, u32, u32, MsgBlob<16>> AuthEnterMapOf;
inline constexpr AuthOut<41, u32, u32, u32, u32, u32, u32> AuthEnterMap;
inline constexpr AuthOut<42, u32, MsgText<20>, MsgText<20>> AuthRenameCharacter;
inline constexpr AuthOut<55, u32, MsgText<20>, MsgText<20>> AuthPaidRename;

// The store
inline constexpr AuthOut<29, u32, u32> AuthStoreOpen;
inline constexpr AuthOut<31, u32, u32, u32, u32, u32, u32, MsgText<64>, MsgText<16>, MsgText<256>, MsgText<32>,
                         MsgText<28>, MsgText<28>, MsgText<32>, MsgText<32>, MsgText<28>, MsgText<4>, MsgText<32>,
                         MsgText<4>, MsgText<28>, MsgText<12>, MsgText<20>, MsgText<64>> AuthStoreBillingForm;
inline constexpr AuthOut<36, u32, MsgText<64>, MsgText<16>> AuthStoreLink;
inline constexpr AuthOut<39, u32> AuthStorePrices;
inline constexpr AuthOut<43, u32, MsgList<u32, 128>, MsgList<u32, 128>> AuthStoreQuote;
inline constexpr AuthOut<45, u32> AuthStoreClose;
inline constexpr AuthOut<48, u32> AuthStoreGuestPrices;
inline constexpr AuthOut<51, u32, u32, u32, u32, MsgText<18>> AuthStorePhonePay;
inline constexpr AuthOut<52, u32, u32, u32> AuthStorePhoneOption;
inline constexpr AuthOut<54, u32, u32, u32, u32, u32, u32, MsgBlob<256>, MsgText<32>, MsgText<64>, MsgText<64>,
                         MsgText<28>, MsgText<4>, MsgText<4>, MsgText<12>, MsgText<8>, MsgText<32>, MsgText<28>,
                         MsgText<64>, MsgText<64>, MsgText<10>, MsgList<u32, 128>, MsgList<u32, 128>> AuthStorePay;

// Messages from the auth server. Each module has a table for those that it handles.
extern const MsgTables GcAuthTables, GcRequestTables, GcLoginTables, GcAccountTables, GcProfileTables,
    GcCharacterTables, GcMapTables, GcStoreTables;
std::span<const MsgTables* const> AuthMsgAllTables();
