/*
 * Queues the store requests and collects their answers. Each public function copies its arguments
 * into a sender, because the message goes out when the request's turn comes, which may be during
 * the call or long after it. The handlers in the receive table find the waiting question by serial
 * number and fill in its record; a late or unknown serial finds nothing and is ignored. A price
 * list is completed by its own end message, while the other answers here only store data and leave
 * completion to the general result message. The completed record is then posted with the
 * question's event.
 */
#include "Net/Conn/GcCrypt.h"
#include "Net/Conn/GcQuestion.h"

// Requests to the store.

namespace {

// Owns copies of both lists, since the caller's spans may be gone when the message is sent. The
// lists run in parallel, so they must have the same length.
struct Cart {
    Cart(std::span<const u32> codes, std::span<const u32> quantities)
        : codes(codes.begin(), codes.end()), quantities(quantities.begin(), quantities.end()) {
        ASSERT(codes.size() == quantities.size() && codes.size() <= GcStoreMaxItems);
    }
    std::vector<u32> codes, quantities;
};

// One message serves two kinds of question, and the record type of the waiting question decides
// where the number goes.
void OnNumber(u32 serial, u32 number) {
    if (auto* question = GcFindAwaitingAnswer<GcQuestion<GcNumberResult>>(serial))
        question->record.number = number;
    else if (auto* payment = GcFindAwaitingAnswer<GcQuestion<GcStorePaymentResult>>(serial))
        payment->record.number = number;
}

void OnPricesEnd(u32 serial, u32 mode, u32 currency) {
    if (auto* question = GcFindAwaitingAnswer<GcQuestion<GcStorePricesResult>>(serial)) {
        question->record.currency = currency;
        question->record.mode = mode;
        // From here on the question no longer counts as waiting, so further price messages with
        // this serial are dropped. The event is posted when the queue is next pumped.
        question->Finish(GcResultOk);
    }
}

using Prices = u32[4];
// Called once per item, before the end message. Each call appends one item to the record.
void OnPrice(u32 serial, u32 code, const Prices& listPrices, const Prices& phonePricesB, const Prices& phonePricesA,
             const char16_t* text) {
    auto* question = GcFindAwaitingAnswer<GcQuestion<GcStorePricesResult>>(serial);
    if (!question)
        return;
    GcStorePricesResult& record = question->record;
    // The arrays are full, so one more item ends the question with an error instead of writing
    // past them. The items already stored stay in the record.
    if (record.count == GcStoreMaxItems)
        return question->Finish(GcResultTooMuch);
    record.codes[record.count] = code;
    // The order here sets the group index in the record: 0 for list prices, 1 for phonePricesB, 2
    // for phonePricesA.
    const Prices* const groups[] = {&listPrices, &phonePricesB, &phonePricesA};
    for (u32 group = 0; group < 3; ++group)
        for (u32 i = 0; i < 4; ++i)
            record.prices[group][i][record.count] = (*groups[group])[i];
    ++record.count;
    // The record has a single text for the whole list, so the last item's text remains.
    StrCopyW(record.text, text, std::size(record.text));
}

// Answers both a payment and a quote. The amounts arrive as the bit patterns of floats, so they
// are reinterpreted, not converted: 0x3F800000 becomes 1.0, or -1.0 as the third amount.
void OnTotal(u32 serial, u32 number, u32 order, u32 currency, u32 amount0, u32 amount1, u32 amount2, u32 amount3,
             u32 amount4) {
    auto* payment = GcFindAwaitingAnswer<GcQuestion<GcStorePaymentResult>>(serial);
    auto* quote = GcFindAwaitingAnswer<GcQuestion<GcStoreQuoteResult>>(serial);
    if (!payment && !quote)
        return;
    // The server sends the third amount with the opposite sign.
    const f32 amounts[] = {std::bit_cast<f32>(amount0), std::bit_cast<f32>(amount1), -std::bit_cast<f32>(amount2),
                           std::bit_cast<f32>(amount3), std::bit_cast<f32>(amount4)};
    // Refers to the question's own record in both cases, so the assignments below need no copying
    // back.
    GcStorePaymentResult& total = payment ? payment->record : quote->record;
    total.number = number;
    total.currency = currency;
    total.order = payment ? order : 0;
    std::ranges::copy(amounts, total.amounts);
}

// Stores the payment methods that the server accepts. The value of a method is the last digits of the card that the
// player used last time, or -1.
bool OnPaymentMethods(u32 serial, std::span<const u32> values, std::span<const u32> methods) {
    // Values and methods belong together by index. The lengths are compared before the lookup, so
    // a mismatch is refused even if no quote is waiting.
    if (values.size() != methods.size())
        return false;
    if (auto* question = GcFindAwaitingAnswer<GcQuestion<GcStoreQuoteResult>>(serial)) {
        question->record.methodCount = u32(methods.size());
        std::ranges::copy(methods, question->record.methods);
        std::ranges::copy(values, question->record.methodValues);
    }
    return true;
}

void OnPhoneOption(u32 serial, u32 currency, u32 value, const char16_t* country, const char16_t* text,
                   const char16_t* secondText) {
    auto* question = GcFindAwaitingAnswer<GcQuestion<GcStorePhoneResult>>(serial);
    if (!question)
        return;
    GcStorePhoneResult& record = question->record;
    record.currency = currency;
    record.value = value;
    StrCopyW(record.country, country, std::size(record.country));
    StrCopyW(record.text, text, std::size(record.text));
    StrCopyW(record.secondText, secondText, std::size(record.secondText));
}

// The types after each message constant describe its fields and must match the handler's
// parameters in order, with the serial first.
constexpr MsgRecvEntry Receive[] = {
    MsgIn<AUTH_MSG_STORE_NUMBER, u32, u32>::To<OnNumber>,
    MsgIn<AUTH_MSG_PRICES_END, u32, u32, u32>::To<OnPricesEnd>,
    MsgIn<AUTH_MSG_TOTAL, u32, u32, u32, u32, u32, u32, u32, u32, u32>::To<OnTotal>,
    MsgIn<AUTH_MSG_PAYMENT_METHODS, u32, MsgList<u32, 16>, MsgList<u32, 16>>::To<OnPaymentMethods>,
    MsgIn<AUTH_MSG_PRICE, u32, u32, MsgBlobOf<Prices>, MsgBlobOf<Prices>, MsgBlobOf<Prices>, MsgText<16>>::To<OnPrice>,
    MsgIn<AUTH_MSG_PHONE_TERMS, u32, u32, u32, MsgText<4>, MsgText<20>, MsgText<16>>::To<OnPhoneOption>,
};

// Has to hold its characters in place: GcSecret wipes only the bytes of the object itself, not
// memory that a member points to.
struct Login { char16_t name[64], password[16]; };

}  // namespace

const MsgTables GcStoreTables = {{}, Receive};

void GcStoreRequest29(u32 value) {
    GcQueueQuestion(GcTypeStoreOpen, GcEventStore, {}, [value](u32 serial, const auto&) {
        AuthStoreOpen(serial, value);
    });
}

void GcStoreRequest45() {
    GcQueueQuestion(GcTypeStoreClose, GcEventStoreClosed, {}, [](u32 serial, const auto&) {
        AuthStoreClose(serial);
    });
}

void GcStoreListItems() {
    GcQueueQuestion(GcTypeStorePrices, GcEventStorePrices, {}, [](u32 serial, const auto&) {
        AuthStorePrices(serial);
    });
}

// Shares its type and event with GcStoreListItems, so cancelling by type affects both.
void GcStoreListItemsAlt() {
    GcQueueQuestion(GcTypeStorePrices, GcEventStorePrices, {}, [](u32 serial, const auto&) {
        AuthStoreGuestPrices(serial);
    });
}

void GcStoreSendBillingForm(const GcBillingForm& form) {
    const GcSecret<GcBillingForm> secretForm(form);
    GcQueueQuestion(GcTypeStoreBilling, GcEventStore, {}, [secretForm](u32 serial, const auto&) {
        // A reference, because a plain GcBillingForm copy would not be wiped.
        const GcBillingForm& f = secretForm;
        AuthStoreBillingForm(serial, f.birthYear, f.birthMonth, f.birthDay, f.isFemale, f.agreement, f.loginName,
                             f.password, f.secretQuestion, f.secretAnswer, f.firstName, f.lastName, f.address1,
                             f.address2, f.city, f.stateCode, f.otherState, f.countryCode, f.spare, f.postalCode,
                             f.phone, f.email);
    });
}

void GcStoreRequest36(const char16_t* accountName, const char16_t* password) {
    GcSecret<Login> login;
    StrCopyW(login.name, accountName, std::size(login.name));
    StrCopyW(login.password, password, std::size(login.password));
    GcQueueQuestion(GcTypeStoreLink, GcEventStore, {}, [login](u32 serial, const auto&) {
        AuthStoreLink(serial, login.name, login.password);
    });
}

void GcStoreCheckout(std::span<const u32> codes, std::span<const u32> quantities) {
    const Cart cart(codes, quantities);
    GcQueueQuestion(GcTypeStoreQuote, GcEventStoreQuote, {}, [cart](u32 serial, const auto&) {
        AuthStoreQuote(serial, cart.codes, cart.quantities);
    });
}

// Returns the last four digits, which may be sent in the clear.
static std::u16string GetLastDigits(const char16_t* cardNumber) {
    constexpr size_t visibleDigits = 4;
    const size_t length = StrLenW(cardNumber);
    // With 16 digits the copy starts at index 12. A number of four digits or fewer is returned
    // whole, as the subtraction would wrap around below zero.
    return cardNumber + (length > visibleDigits ? length - visibleDigits : 0);
}

// Adds a zero to a month with a single digit, so that "7/29" becomes "07/29".
template <size_t N>
static void PadMonth(char16_t (&expiryDate)[N]) {
    const bool hasSingleDigitMonth = expiryDate[0] && expiryDate[1] == u'/';
    if (!hasSingleDigitMonth)
        return;
    // The text is copied first because the buffer is both source and destination. The result is
    // one character longer: "7/2029" becomes "07/2029", which with its terminator just fills an
    // array of 8.
    const std::u16string date = expiryDate;
    StrPrintfW(expiryDate, N, u"0%s", date.c_str());
}

void GcStorePayByCard(std::span<const u32> codes, std::span<const u32> quantities, const GcCardPayment& payment) {
    const Cart cart(codes, quantities);
    GcSecret<GcCardPayment> secretPayment(payment);
    u8 encryptedCard[QrmSize];
    // On failure nothing is queued. The event is posted at once, ahead of any requests that are
    // still waiting.
    if (!QrmEncrypt(encryptedCard, secretPayment.cardNumber, secretPayment.securityCode))
        return GcPost(GcEventStorePaid, {.result = GcResultNotPossible});

    const std::u16string lastDigits = GetLastDigits(secretPayment.cardNumber);
    // Must follow the encryption and GetLastDigits, which read the number, and precede the lambda,
    // whose copies then contain neither number nor code.
    explicit_bzero(secretPayment.cardNumber, sizeof secretPayment.cardNumber);
    explicit_bzero(secretPayment.securityCode, sizeof secretPayment.securityCode);
    PadMonth(secretPayment.expiryDate);
    auto send = [cart, secretPayment, encryptedCard, lastDigits](u32 serial, const auto&) {
        const GcCardPayment& p = secretPayment;
        AuthStorePay(serial, p.value, p.paymentKind, p.issueNumber, p.startMonth, p.startYear, encryptedCard,
                     lastDigits.c_str(), p.holderName, p.addressLines, p.city, p.stateCode, p.countryCode, p.postalCode,
                     p.expiryDate, p.otherState, p.otherCountry, p.bankName, p.bankTown, p.bankCode,
                     cart.codes, cart.quantities);
    };
    GcQueueQuestion(GcTypeStorePay, GcEventStorePaid, {}, send);
}

void GcStoreRequest51(u32 code, u32 option, u32 value, const char16_t* phone) {
    // Capturing the pointer would not keep the text alive until the message is sent.
    const std::u16string number = phone;
    GcQueueQuestion(GcTypeStorePhonePay, GcEventStorePhonePaid, {}, [=](u32 serial, const auto&) {
        AuthStorePhonePay(serial, code, option, value, number.c_str());
    });
}

void GcStoreRequest52(u32 code, u32 option) {
    auto send = [=](u32 serial, const auto&) { AuthStorePhoneOption(serial, code, option); };
    GcQueueQuestion(GcTypeStorePhoneOption, GcEventStorePhoneOption, {}, send);
}
