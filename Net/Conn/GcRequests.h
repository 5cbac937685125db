#pragma once
#include "Net/Conn/GcEvent.h"

#include <span>

// Requests from the user interface to the auth server. Each call adds a request to the queue and returns. Requests are
// sent one after another, in the order of the calls. The answer is the event named next to the function. Strings that
// are too long are truncated.

// The account

// Always fails, because players create their accounts on the website.
void GcCreateAccount(const char16_t* address, const char16_t* password);                // GcEventAccountCreated
void GcChangeAccountName(const char16_t* newName, const char16_t* password);            // GcEventAccountName
void GcValidationRequest();                                                             // GcEventValidation
void GcAccountTextRequest(const char16_t* text);                                        // GcEventAccountText
void GcChangePassword(const char16_t* oldPassword, const char16_t* newPassword);        // GcEventPassword
void GcSetAccountDetails(const GcDetails& details);                                     // GcEventDetailsSet
void GcGetAccountDetails();                                                             // GcEventDetails
void GcGetAccountContent();                                                             // GcEventContent
// Sends the numbers that the server has requested from the player's matrix card, a printed table for security checks.
void GcRequest50(const char16_t* matrixAnswer);                                         // GcEventMatrixAnswer
// Requests the offers for the account.
void GcRequest53();                                                                     // GcEventOffer
bool GcUploadPreferences(u32 size, const void* data);       // GcEventPreferences, unless the server has the same data

// Characters
void GcPlayCharacter(const char16_t* name);                                             // GcEventCharacterPlayed
void GcCreateCharacter(const char16_t* name, const u8 (&key)[16], std::span<const u8> data); // GcEventCharacterCreated
void GcDeleteCharacter(const char16_t* name);                                           // GcEventCharacterDeleted
void GcRenameCharacter(const char16_t* oldName, const char16_t* newName);               // GcEventCharacterRenamed
void GcPaidRenameCharacter(const char16_t* oldName, const char16_t* newName);           // GcEventPaidRename
void GcFriendRequest(const char16_t* name, u32 value);                                  // GcEventFriend
void GcFriendRequestWithName(const char16_t* name, const char16_t* secondName, u32 value);

// Maps. A new request cancels the previous one.
void GcGetDistrictCounts(u32 kind, u32 map, u32 key);                                   // GcEventDistrictCounts
// Enters character creation.
void GcEnterMap();                                                                      // GcEventEnterMap
constexpr s32 GcRegionCurrent = -3;
void GcEnterMapWith(u32 kind, u32 map, u32 district, s32 region, const char16_t* characterName,
                    const u8 (&gameToken)[16], const u8 (&instanceKey)[16], u32 language);

// The store. Card data and passwords are wiped from memory after they have been sent. The caller wipes its own copy.
struct GcBillingForm {
    u32 birthYear, birthMonth, birthDay, isFemale, agreement;
    char16_t loginName[64], password[16], secretQuestion[256], secretAnswer[32], firstName[28], lastName[28];
    char16_t address1[32], address2[32], city[28], stateCode[4], otherState[32], countryCode[4], spare[28];
    char16_t postalCode[12], phone[20], email[64];
};
struct GcCardPayment {
    u32 value, paymentKind, issueNumber, startMonth, startYear;
    char16_t holderName[64], addressLines[64], city[28], stateCode[4], countryCode[4], cardNumber[32], postalCode[12];
    char16_t expiryDate[8], otherState[32], otherCountry[28], bankName[64], bankTown[64], bankCode[10];
    char16_t securityCode[6];
};
// Opens the store.
void GcStoreRequest29(u32 value);                                                       // GcEventStore
// Closes the store.
void GcStoreRequest45();                                                                // GcEventStoreClosed
void GcStoreListItems();                                                                // GcEventStorePrices
void GcStoreListItemsAlt();                                                             // without a linked account
void GcStoreSendBillingForm(const GcBillingForm& form);                                 // GcEventStore
// Links the player's account to a store account.
void GcStoreRequest36(const char16_t* accountName, const char16_t* password);           // GcEventStore
void GcStoreCheckout(std::span<const u32> codes, std::span<const u32> quantities);      // GcEventStoreQuote
void GcStorePayByCard(std::span<const u32> codes, std::span<const u32> quantities,
                      const GcCardPayment& payment);                                    // GcEventStorePaid
// Pays by phone.
void GcStoreRequest51(u32 code, u32 option, u32 value, const char16_t* phone);          // GcEventStorePhonePaid
// Requests the terms of paying by phone.
void GcStoreRequest52(u32 code, u32 option);                                            // GcEventStorePhoneOption
