/*
 * Queues requests that read or change the player's account on the auth server, such as its name,
 * password, details and preferences. Most functions fill a record and pass a lambda that sends the
 * message once the queue gets to it, so the lambda has to own whatever it needs by then. The
 * handlers in Receive find the waiting request by its serial number and write the answer to its
 * record. Requests that need the password keep only digests of it, and SendWithProof makes a new
 * proof from them for each sending.
 */
#include "Net/Conn/GcCrypt.h"
#include "Net/Conn/GcQuestion.h"

// Requests about the account itself.

namespace {

// GcPasswordDigest takes the account's name as well as the password. A new name therefore needs a
// new `requested` digest, even if the password stays the same.
struct Digests { u8 current[CptDigestSize], requested[CptDigestSize]; };

// Calls `send` with a random number and a proof that the player knows the current password.
template <typename F>
void SendWithProof(const Digests& digests, F send) {
    // The proof is made when the request is sent, not when it is queued, because it depends on the
    // auth server's nonce at that time. `send` gets the same clientValue that went into the proof,
    // since the two belong together.
    const u32 clientValue = GcRandomWord();
    u8 proof[CptDigestSize];
    GcPasswordProof(clientValue, GcGetAuthNonce(), digests.current, proof);
    send(clientValue, proof);
}

// Sends the size and then the bytes in chunks of at most 512, so 1300 bytes become 512, 512 and
// 276. It reads g_account.preferences only when it is sent, so a request that is still waiting
// sends the latest bytes.
class PreferencesRequest final : public GcRequest {
public:
    PreferencesRequest() : GcRequest(GcTypePreferences) {}

private:
    void Send() override {
        constexpr size_t maxChunkSize = 512;
        std::span<const u8> remaining = g_account.preferences;
        AuthPreferencesSize(serial, u32(remaining.size()));
        // The loop checks at the end, so empty preferences still send one empty chunk after their
        // size of 0.
        do {
            const size_t size = std::min(remaining.size(), maxChunkSize);
            AuthPreferencesChunk(serial, remaining.first(size));
            remaining = remaining.subspan(size);
        } while (!remaining.empty());
    }
    void Complete() override {
        // The result itself becomes the state, which GcUploadPreferences checks to decide whether
        // the same bytes have to be sent again.
        g_account.preferencesState = s32(result);
        GcPost(GcEventPreferences, {result});
    }
};

// The name of an account is an email address.
bool IsAddressConfirmed() {
    // Any state other than these two counts as confirmed.
    constexpr u32 notConfirmed = 2, notConfirmed2 = 3;
    return g_account.accountNameState != notConfirmed && g_account.accountNameState != notConfirmed2;
}

// Changes the account's address. The new address only replaces the old one when the player has confirmed it. But if the
// old address was never confirmed either, it is replaced immediately.
class AccountNameRequest final : public GcQuestion<GcAccountNameResult> {
public:
    using GcQuestion::GcQuestion;

private:
    // Decided when the request is created, so a change of accountNameState while it waits for its
    // answer has no effect.
    const bool m_replacesName = !IsAddressConfirmed();
    void Complete() override {
        if (result == GcResultOk && m_replacesName)
            StrCopyW(g_account.accountName, record.newName, GcAccountNameSize);
        GcQuestion::Complete();
    }
};

void OnDetails(u32 serial, const char16_t* firstName, const char16_t* lastName, const char16_t* address1,
               const char16_t* address2, const char16_t* postalCode, const char16_t* city, const char16_t* country) {
    auto* question = GcFindAwaitingAnswer<GcQuestion<GcDetailsResult>>(serial);
    if (!question)
        return;
    // `auto&` keeps the field's array type, so std::size gives the capacity of each field. By
    // value, the array would decay to a pointer.
    auto copy = [](auto& field, const char16_t* text) { StrCopyW(field, text, std::size(field)); };
    GcDetails& details = question->record.details;
    copy(details.firstName, firstName);
    copy(details.lastName, lastName);
    copy(details.address1, address1);
    copy(details.address2, address2);
    copy(details.postalCode, postalCode);
    copy(details.city, city);
    copy(details.country, country);
    question->Finish(GcResultOk);
}

void OnContent(u32 serial, u32 minutes, std::span<const u8> pairs) {
    auto* question = GcFindAwaitingAnswer<GcQuestion<GcContentResult>>(serial);
    if (!question)
        return;
    question->record.minutes = minutes;
    // There is space for all pairs: the message's format limits them to 32 bytes, which is 8 pairs.
    question->record.count = u32(pairs.size() / 4);
    for (u32 i = 0; i < question->record.count; ++i) {
        // The bytes may not be aligned for u16, so each pair is copied out first. An incomplete
        // pair at the end is ignored: 10 bytes give 2 pairs.
        u16 pair[2];
        std::memcpy(pair, &pairs[i * 4], sizeof pair);
        question->record.entries[i] = {pair[0], pair[1]};
    }
    question->Finish(GcResultOk);
}

void OnNumber(u32 serial, u32 number) {
    if (auto* question = GcFindAwaitingAnswer<GcQuestion<GcNumberResult>>(serial))
        question->record.number = number;
}

// The fields of a message reach the handler in this order. All texts of OnDetails have the same
// parameter type, so the compiler wouldn't notice if two were swapped.
constexpr MsgRecvEntry Receive[] = {
    MsgIn<AUTH_MSG_DETAILS, u32, MsgText<28>, MsgText<28>, MsgText<32>, MsgText<32>, MsgText<12>, MsgText<28>,
          MsgText<28>>::To<OnDetails>,
    MsgIn<AUTH_MSG_ACCOUNT_CONTENT, u32, u32, MsgList<u8, 32>>::To<OnContent>,
    MsgIn<AUTH_MSG_OFFER, u32, u32>::To<OnNumber>,
};

}  // namespace

const MsgTables GcProfileTables = {{}, Receive};

// Not supported: players create accounts on the website.
void GcCreateAccount(const char16_t*, const char16_t*) { GcPost(GcEventAccountCreated, {GcResultNotPossible}); }

void GcChangeAccountName(const char16_t* newName, const char16_t* password) {
    GcAccountNameResult record = {};
    // Both names are in lower case before they are digested and compared, so a new name that
    // differs only in case counts as the same.
    StrCopyLowerW(record.oldName, g_account.accountName, GcAccountNameSize);
    StrCopyLowerW(record.newName, newName, GcAccountNameSize);
    GcSecret<Digests> digests;
    GcPasswordDigest(record.oldName, password, digests.current);
    GcPasswordDigest(record.newName, password, digests.requested);

    // The lambda copies the digests because it can run after this function has returned. The inner
    // one may capture by reference, since SendWithProof calls it immediately.
    auto send = [digests](u32 serial, const GcAccountNameResult& names) {
        // An empty string means that the name stays the same.
        const bool isSame = StrCompareNW(names.oldName, names.newName) == 0;
        const char16_t* changedName = isSame ? u"" : names.newName;
        SendWithProof(digests, [&](u32 clientValue, const u8 (&proof)[CptDigestSize]) {
            AuthChangeAccountName(serial, clientValue, proof, digests.requested, changedName);
        });
    };
    // Like all requests, this one adds itself to the queue, which owns it.
    new AccountNameRequest(GcTypeAccountName, GcEventAccountName, record, send);
    // Creating the request only queues it. This call lets the queue send it if it can.
    GcPumpRequests();
}

void GcChangePassword(const char16_t* oldPassword, const char16_t* newPassword) {
    GcTextResult record = {};
    StrCopyLowerW(record.text, g_account.accountName, GcAccountNameSize);
    GcSecret<Digests> digests;
    // Both digests use the current name, as only the password changes.
    GcPasswordDigest(record.text, oldPassword, digests.current);
    GcPasswordDigest(record.text, newPassword, digests.requested);
    GcQueueQuestion(GcTypePassword, GcEventPassword, record, [digests](u32 serial, const GcTextResult&) {
        SendWithProof(digests, [&](u32 clientValue, const u8 (&proof)[CptDigestSize]) {
            AuthChangePassword(serial, clientValue, proof, digests.requested);
        });
    });
}

void GcValidationRequest() {
    GcQueueQuestion(GcTypeValidation, GcEventValidation, {}, [](u32 serial, const auto&) {
        AuthValidation(serial);
    });
}

void GcAccountTextRequest(const char16_t* text) {
    GcTextResult record = {};
    StrCopyLowerW(record.text, text, std::size(record.text));
    GcQueueQuestion(GcTypeAccountText, GcEventAccountText, record, [](u32 serial, const GcTextResult& request) {
        AuthAccountText(serial, request.text);
    });
}

void GcSetAccountDetails(const GcDetails& details) {
    // Captures a copy, because the caller's details may be gone by the time the request is sent.
    GcQueueQuestion(GcTypeSetDetails, GcEventDetailsSet, {}, [details](u32 serial, const auto&) {
        AuthSetDetails(serial, details.firstName, details.lastName, details.address1, details.address2,
                       details.postalCode, details.city, details.country);
    });
}

void GcGetAccountDetails() {
    GcQueueQuestion(GcTypeGetDetails, GcEventDetails, {}, [](u32 serial, const auto&) {
        AuthGetDetails(serial);
    });
}

void GcGetAccountContent() {
    GcQueueQuestion(GcTypeContent, GcEventContent, {}, [](u32 serial, const auto&) {
        AuthGetContent(serial);
    });
}

void GcRequest50(const char16_t* matrixAnswer) {
    // Copies the text for the lambda. The bare pointer could be invalid when the request is sent.
    const std::u16string answer = matrixAnswer;
    GcQueueQuestion(GcTypeMatrix, GcEventMatrixAnswer, {}, [answer](u32 serial, const auto&) {
        AuthMatrixAnswer(serial, answer.c_str());
    });
}

void GcRequest53() {
    GcQueueQuestion(GcTypeOffer, GcEventOffer, {}, [](u32 serial, const auto&) {
        AuthGetOffer(serial);
    });
}

// Returns true if the bytes are unchanged or were queued, which doesn't mean that the server has
// stored them: that result comes with GcEventPreferences. Before any preferences have been
// received, it returns false and leaves everything as it is.
bool GcUploadPreferences(u32 size, const void* data) {
    constexpr u32 maxSize = 2048;
    ASSERT(size <= maxSize);
    if (g_account.preferencesState == GcPreferencesNotReceived)
        return false;
    const std::span<const u8> bytes(static_cast<const u8*>(data), size);
    // Equal bytes alone aren't enough to skip the upload. g_account.preferences is filled before
    // the server answers, so after a failed upload it already holds bytes that still have to be
    // sent.
    if (g_account.preferencesState == GcPreferencesStored && std::ranges::equal(g_account.preferences, bytes))
        return true;
    g_account.preferences.assign(bytes.begin(), bytes.end());
    new PreferencesRequest;                 // adds itself to the queue, which owns it
    GcPumpRequests();
    return true;
}
