#pragma once
#include "Net/Conn/GcEvent.h"

#include <span>

// The questions that screens put to the auth server. Each call queues one and returns; its answer comes as the event
// that stands beside it. They are asked one after the other, in the order of the calls. Longer texts are cut.

// The account
void GcCreateAccount(const char16_t* address, const char16_t* password);                // GcEventAccountCreated: never
void GcChangeAccountName(const char16_t* newName, const char16_t* password);            // GcEventAccountName
void GcValidationRequest();                                                             // GcEventValidation
void GcAccountTextRequest(const char16_t* text);                                        // GcEventAccountText
void GcChangePassword(const char16_t* oldPassword, const char16_t* newPassword);        // GcEventPassword
void GcSetAccountDetails(const GcDetails& details);                                     // GcEventDetailsSet
void GcGetAccountDetails();                                                             // GcEventDetails
void GcGetAccountContent();                                                             // GcEventContent
void GcRequest50(const char16_t* matrixAnswer);                                         // GcEventMatrixAnswer
void GcRequest53();                                                                     // GcEventOffer
bool GcUploadPreferences(u32 size, const void* data);       // GcEventPreferences, unless the server has the same

// Characters
void GcPlayCharacter(const char16_t* name);                                             // GcEventCharacterPlayed
void GcCreateCharacter(const char16_t* name, const u8 (&key)[16], std::span<const u8> data); // GcEventCharacterCreated
void GcDeleteCharacter(const char16_t* name);                                           // GcEventCharacterDeleted
void GcRenameCharacter(const char16_t* oldName, const char16_t* newName);               // GcEventCharacterRenamed
void GcPaidRenameCharacter(const char16_t* oldName, const char16_t* newName);           // GcEventPaidRename
void GcFriendRequest(const char16_t* name, u32 value);                                  // GcEventFriend
void GcFriendRequestWithName(const char16_t* name, const char16_t* secondName, u32 value);

// Maps. A new request for one cancels the last.
void GcGetDistrictCounts(u32 kind, u32 map, u32 key);                                   // GcEventDistrictCounts
void GcEnterMap();                                                                      // GcEventEnterMap
constexpr s32 GcRegionCurrent = -3;
void GcEnterMapWith(u32 a, u32 b, u32 c, s32 region, const char16_t* characterName, const u8 (&gameToken)[16],
                    const u8 (&value)[16], u32 d);

// The store. Card data and passwords are wiped here once they are sent; the caller wipes its own.
struct GcBillingForm {
    u32 birthYear, birthMonth, birthDay, optionChoice, agreement;
    char16_t loginName[64], password[16], loginText1[256], loginText2[32], nameField1[28], nameField2[28];
    char16_t address1[32], address2[32], city[28], stateCode[4], otherState[32], countryCode[4], spare[28];
    char16_t postalCode[12], phone[20], email[64];
};
struct GcCardPayment {
    u32 value, paymentKind, issueNumber, startMonth, startYear;
    char16_t holderName[64], addressLines[64], city[28], stateCode[4], countryCode[4], cardNumber[32], postalCode[12];
    char16_t expiryDate[8], otherState[32], otherCountry[28], extraField1[64], extraField2[64], extraField3[10];
    char16_t securityCode[6];
};
void GcStoreRequest29(u32 value);                                                       // GcEventStore
void GcStoreRequest45();                                                                // GcEventStoreClosed
void GcStoreListItems();                                                                // GcEventStorePrices
void GcStoreListItemsAlt();                                                             // without a linked account
void GcStoreSendBillingForm(const GcBillingForm& form);                                 // GcEventStore
void GcStoreRequest36(const char16_t* accountName, const char16_t* password);           // GcEventStore
void GcStoreCheckout(std::span<const u32> codes, std::span<const u32> quantities);      // GcEventStoreQuote
void GcStorePayByCard(std::span<const u32> codes, std::span<const u32> quantities,
                      const GcCardPayment& payment);                                    // GcEventStorePaid
void GcStoreRequest51(u32 code, u32 option, u32 value, const char16_t* phone);          // GcEventStorePhonePaid
void GcStoreRequest52(u32 code, u32 option);                                            // GcEventStorePhoneOption
