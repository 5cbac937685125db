/*
 * Shows the pages on which the player enters an existing store account or describes a new one. A
 * change in a field makes the page tell its parent through NOTIFY_COMPLETE whether it is filled in
 * well enough. On STORE_PAGE_GET_RECORD a page copies its fields into the caller's record; the two
 * pages for a new account fill separate parts of a GcBillingForm. These two share a base class,
 * which displays the rules that CheckRules returns and derives the notification from them.
 * STORE_PAGE_CLEAR_SECRETS empties the passwords, which makes a page incomplete again.
 */
#include "Base/Platform/OsTime.h"
#include "Engine/Controls/CtlEdit.h"
#include "Game/Client/GmName.h"
#include "Net/Conn/GcQuestion.h"
#include "Net/Conn/GcRequests.h"
#include "Ui/Controls/UiNameCreator.h"
#include "Ui/Store/StoreForm.h"
#include "Ui/Store/StorePages.h"
#include "Ui/UiCtl.h"

// The pages for logging in to an account of the store and for creating one.

namespace {

// MIN_AGE limits both the years offered for the birthday and the check in StoreIsOldEnough, so the
// two stay in step.
constexpr u32 TEXT_ACCOUNT = 34877, TEXT_FILL_IN_EVERYTHING = 34873, MIN_AGE = 13;

// Knows only the unaccented Latin letters. An é counts as a non-letter, so it can't begin a name
// or password.
bool IsLetter(char16_t c) { return (c >= u'A' && c <= u'Z') || (c >= u'a' && c <= u'z'); }

class CLink : public CStoreForm {
public:
    static constexpr UiBase BASE = UI_DIALOG;
    static constexpr auto Messages() {
        return UiMessages{
            On<&CLink::GetRecord>(STORE_PAGE_GET_RECORD), On<&CLink::ClearSecrets>(STORE_PAGE_CLEAR_SECRETS),
        };
    }

    void OnCreate(FrameArg) override {
        enum : u32 { TEXT_PASSWORD = 172, TEXT_EXPLANATION = 34850, TEXT_NEW = 34851, TEXT_EXISTING = 34852 };
        AddImage(CHILD_IMAGE, {STORE_FILE_LINK, {256, 128}});
        AddLabel(CHILD_EXPLANATION, TEXT_EXPLANATION);
        FrameCreate(frame, SIZES | CTL_BTN_RADIO, CHILD_NEW, UiCtlBtnProc, TextEncodeId(TEXT_NEW));
        FrameCreate(frame, SIZES | CTL_BTN_RADIO, CHILD_EXISTING, UiCtlBtnProc, TextEncodeId(TEXT_EXISTING));
        AddField(NAME, TEXT_ACCOUNT, std::size(StoreLogin().name));
        AddField(PASSWORD, TEXT_PASSWORD, std::size(StoreLogin().password), STORE_FILTER_NONE, CTL_EDIT_MASKED);
        // The fields stay disabled until OnChildNotify sees that the player has picked the
        // existing account.
        EnableFields(false);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId <= PASSWORD && notify.code == CTL_EDIT_NOTIFY_CHANGED)
            return UpdateCompleteness();
        if ((notify.childId != CHILD_NEW && notify.childId != CHILD_EXISTING) || notify.code != CTL_BTN_NOTIFY_CHECKED)
            return;
        // Only the button that becomes checked gets this far, so a switch between the two is
        // reported to the parent once.
        const bool hasAccount = notify.childId == CHILD_EXISTING;
        EnableFields(hasAccount);
        FrameNotifyParent(frame, STORE_LINK_NOTIFY_CHOICE, hasAccount);
        if (hasAccount)
            FrameSetFocus(Child(NAME));
    }

    void GetRecord(StoreLogin& record) {
        ReadField(NAME, record.name);
        ReadField(PASSWORD, record.password);
    }
    // Clears the password. Returns true if the player has chosen to use an existing account.
    intptr_t ClearSecrets() {
        ClearFields({PASSWORD});
        // With the password gone, this withdraws an earlier report that the page was complete.
        UpdateCompleteness();
        return Send(CHILD_EXISTING, CTL_BTN_IS_CHECKED);
    }

private:
    // The two fields must come first, because OnChildNotify recognizes them by `childId <=
    // PASSWORD`.
    enum : u32 { NAME, PASSWORD, CHILD_NEW, CHILD_EXISTING, CHILD_EXPLANATION, CHILD_IMAGE };

    void EnableFields(bool enable) {
        EnableRow(NAME, enable);
        EnableRow(PASSWORD, enable);
    }
    // Ignores which radio button is checked; the parent learns that separately from
    // STORE_LINK_NOTIFY_CHOICE.
    void UpdateCompleteness() { FrameNotifyParent(frame, NOTIFY_COMPLETE, GetLength(NAME) && GetLength(PASSWORD)); }
    void Arrange(UiPlacer& placer) override {
        placer.Place(Child(CHILD_IMAGE), UiPlacer::STACK_CENTRED);
        placer.AddGap(MARGINS_LEFT | MARGINS_RIGHT, 2 * STORE_GAP);
        for (u32 id : {CHILD_EXPLANATION, CHILD_NEW, CHILD_EXISTING}) {
            placer.AddGap(MARGINS_TOP, 2 * STORE_GAP);
            placer.Place(Child(id), UiPlacer::STACK);
        }
        // Indents the fields further than the radio buttons, to show that they belong to the last
        // one, CHILD_EXISTING.
        placer.AddGap(MARGINS_TOP | MARGINS_LEFT, 2 * STORE_GAP);
        ArrangeRows(placer);
    }
};

// A form with fields on the left, and on the right the rules that they have to follow.
class CFormWithRules : public CStoreForm {
public:
    // Does nothing until the first rule exists. Changes reported while OnCreate is still adding
    // fields would otherwise make CheckRules read fields that aren't there yet.
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId <= OTHER_STATE && notify.code == CTL_EDIT_NOTIFY_CHANGED && Child(FIRST_RULE))
            UpdateCompleteness();
    }
    void OnShow(bool shown) override {
        // Child 0 is the first field of both derived pages, so their enums have to keep it in that
        // place.
        if (shown)
            FocusAfterLayout(0);
    }

protected:
    // The ids of the rules are open-ended, as their number differs between pages. At least one of
    // the four ids for notes must stay unused: Arrange stops at the first missing id, and with
    // four notes it would run on into the rules and place them twice.
    enum : u32 { CHILD_TITLE = OTHER_STATE + 1, FIRST_NOTE, FIRST_RULE = FIRST_NOTE + 4 };
    struct Rule {
        u32  text;
        bool isMet;
    };
    ~CFormWithRules() = default;
    // Has to return the same rules in the same order at each call, because UpdateCompleteness
    // matches them to child frames by position.
    virtual std::vector<Rule> CheckRules() = 0;

    // Call this at the end of OnCreate: it evaluates the rules, which reads the fields, and then
    // gives the focus to the first field.
    void AddTexts(u32 title, std::initializer_list<u32> notes) {
        AddLabel(CHILD_TITLE, title, UI_FONT_HEADING);
        for (u32 id = FIRST_NOTE; u32 note : notes)
            AddLabel(id++, note, UI_FONT_FAINT);
        UpdateCompleteness();
        OnShow(true);
    }
    // Displays the rules, and notifies the parent whether all of them are followed.
    void UpdateCompleteness() {
        const std::vector<Rule> rules = CheckRules();
        for (u32 id = FIRST_RULE; const Rule& rule : rules) {
            // The first call creates the frames of the rules; later calls find them by id and only
            // update them.
            HFrame condition = Child(id) ? Child(id) : FrameCreate(frame, SIZES, id, UiConditionProc);
            UiConditionSet(condition, rule.isMet, TextEncodeId(rule.text));
            ++id;
        }
        FrameNotifyParent(frame, NOTIFY_COMPLETE, std::ranges::all_of(rules, &Rule::isMet));
    }

private:
    // Places the rules in the right column, with the notes below them.
    void Arrange(UiPlacer& placer) override {
        constexpr f32 rulesWidth = 270;
        placer.Place(Child(CHILD_TITLE), UiPlacer::STACK);
        placer.AddGap(MARGINS_TOP, 2 * STORE_GAP);
        // The copy starts at the same height below the title, but uses up its own space, so the
        // rules and the fields don't push each other down.
        UiPlacer rightColumn = placer;
        rightColumn.remaining.left = rightColumn.remaining.right - rulesWidth;
        for (u32 first : {FIRST_RULE, FIRST_NOTE})
            for (u32 id = first; Child(id); ++id) {
                rightColumn.Place(Child(id), UiPlacer::STACK_WIDE);
                rightColumn.AddGap(MARGINS_TOP, 1.5f * STORE_GAP);
            }
        // Keeps the fields out of the right column, with a gap of 4 * STORE_GAP between them.
        placer.AddGap(MARGINS_RIGHT, rulesWidth + 4 * STORE_GAP);
        ArrangeRows(placer);
    }
};

// The page for the name, password and secret question of a new account. The repeated password is
// only compared in CheckRules; GetRecord doesn't pass it on.
class CNewLogin : public CFormWithRules {
public:
    static constexpr UiBase BASE = UI_DIALOG;
    static constexpr auto Messages() {
        return UiMessages{
            On<&CNewLogin::GetRecord>(STORE_PAGE_GET_RECORD), On<&CNewLogin::ClearSecrets>(STORE_PAGE_CLEAR_SECRETS),
        };
    }

    void OnCreate(FrameArg) override {
        enum : u32 {
            NO_LABEL = 1, TEXT_QUESTION = 34869, TEXT_ANSWER = 34870, TEXT_PASSWORD = 34878,
            TEXT_REPEAT_PASSWORD = 36098, TEXT_QUESTION_NOTE = 40394, TEXT_PASSWORD_NOTE = 40395, TEXT_TITLE = 40396,
            TEXT_NEWS = 40397,
        };
        // Both capacities include the terminating zero. Together with the rules this allows names
        // of 5 to 12 characters and passwords of 8 to 13.
        constexpr u32 maxNameLength = 12, passwordCapacity = 13 + 1;
        AddField(NAME, TEXT_ACCOUNT, maxNameLength + 1, STORE_FILTER_ALPHANUMERIC);
        AddField(PASSWORD, TEXT_PASSWORD, passwordCapacity, STORE_FILTER_NO_SPACES, CTL_EDIT_MASKED);
        AddField(PASSWORD_AGAIN, TEXT_REPEAT_PASSWORD, passwordCapacity, STORE_FILTER_NO_SPACES, CTL_EDIT_MASKED);
        AddField(QUESTION, TEXT_QUESTION, std::size(GcBillingForm().secretQuestion));
        AddField(ANSWER, TEXT_ANSWER, std::size(GcBillingForm().secretAnswer));
        FrameCreate(frame, SIZES | CTL_BTN_CHECK, WANTS_NEWS, UiCtlBtnProc, TextEncodeId(TEXT_NEWS));
        AddRow(NO_LABEL, {WANTS_NEWS});
        AddTexts(TEXT_TITLE, {TEXT_FILL_IN_EVERYTHING, TEXT_PASSWORD_NOTE, TEXT_QUESTION_NOTE});
    }
    void GetRecord(GcBillingForm& form) {
        ReadField(NAME, form.loginName);
        ReadField(PASSWORD, form.password);
        ReadField(QUESTION, form.secretQuestion);
        ReadField(ANSWER, form.secretAnswer);
        // No rule depends on this checkbox, so the page can be complete without it.
        form.agreement = bool(Send(WANTS_NEWS, CTL_BTN_IS_CHECKED));
    }
    void ClearSecrets() {
        // The answer is treated as a secret like the passwords, while the name and the question
        // are kept for another try.
        ClearFields({PASSWORD, PASSWORD_AGAIN, ANSWER});
        UpdateCompleteness();
    }

private:
    enum : u32 { NAME, PASSWORD, PASSWORD_AGAIN, QUESTION, ANSWER, WANTS_NEWS };

    std::vector<Rule> CheckRules() override {
        enum : u32 { TEXT_NAME_RULE = 36300, TEXT_PASSWORD_RULE = 36301, TEXT_QUESTION_RULE = 36302 };
        constexpr u32 minNameLength = 5, minQuestionLength = 3;
        GcSecret<StoreLogin> login, repeated;
        ReadField(NAME, login.name);
        ReadField(PASSWORD, login.password);
        ReadField(PASSWORD_AGAIN, repeated.password);
        // The length is tested first, so the first character is only examined if there is one.
        const bool isNameGood = GetLength(NAME) >= minNameLength && IsLetter(*login.name);
        // Two empty fields also count as equal, but StoreIsGoodPassword then rejects the empty
        // password.
        const bool isRepeated = std::u16string_view(login.password) == repeated.password;
        const bool hasQuestion = GetLength(QUESTION) >= minQuestionLength && GetLength(ANSWER);
        return {{TEXT_NAME_RULE, isNameGood},
                {TEXT_PASSWORD_RULE, StoreIsGoodPassword(login.password) && isRepeated},
                {TEXT_QUESTION_RULE, hasQuestion}};
    }
};

// The page for the personal details of a new account. Its rules cover neither the sex nor the
// second line of the street, so those can be left out.
class CNewDetails : public CFormWithRules {
public:
    static constexpr UiBase BASE = UI_DIALOG;
    static constexpr auto Messages() { return UiMessages{On<&CNewDetails::GetRecord>(STORE_PAGE_GET_RECORD)}; }

    void OnCreate(FrameArg) override {
        enum : u32 {
            NO_LABEL = 1, TEXT_FIRST_NAME = 34867, TEXT_LAST_NAME = 34868, TEXT_BIRTHDAY = 34871, TEXT_STREET = 34872,
            TEXT_PHONE = 34874, TEXT_SEX = 34875, TEXT_EMAIL = 34876, TEXT_POSTAL_CODE = 34887, TEXT_CITY = 36095,
            TEXT_TITLE = 40398,
        };
        constexpr u32 phoneCapacity = 19, emailCapacity = 51;
        // Serves only to give the sizes of its arrays, which limit the length of the fields.
        const GcBillingForm form = {};
        AddField(FIRST_NAME, TEXT_FIRST_NAME, std::size(form.firstName));
        AddField(LAST_NAME, TEXT_LAST_NAME, std::size(form.lastName));
        AddField(STREET, TEXT_STREET, std::size(form.address1));
        AddField(STREET_SECOND_LINE, NO_LABEL, std::size(form.address2));
        AddField(CITY, TEXT_CITY, std::size(form.city));
        AddField(POSTAL_CODE, TEXT_POSTAL_CODE, std::size(form.postalCode));
        AddField(PHONE, TEXT_PHONE, phoneCapacity);
        AddField(EMAIL, TEXT_EMAIL, emailCapacity, STORE_FILTER_NO_SPACES);
        AddCountryAndState(std::size(form.otherState), false);
        AddBirthday(TEXT_BIRTHDAY);
        AddSex(TEXT_SEX);
        AddTexts(TEXT_TITLE, {TEXT_FILL_IN_EVERYTHING});
    }
    void GetRecord(GcBillingForm& form) {
        form.birthYear = GetNumber(YEAR);
        form.birthMonth = GetNumber(MONTH);
        form.birthDay = GetNumber(DAY);
        // If neither button is checked, the result is the same as for IS_MALE.
        form.isFemale = bool(Send(IS_FEMALE, CTL_BTN_IS_CHECKED));
        ReadField(FIRST_NAME, form.firstName);
        ReadField(LAST_NAME, form.lastName);
        ReadField(STREET, form.address1);
        ReadField(STREET_SECOND_LINE, form.address2);
        ReadField(CITY, form.city);
        ReadField(POSTAL_CODE, form.postalCode);
        ReadField(PHONE, form.phone);
        ReadField(EMAIL, form.email);
        ReadCountryAndState(form.countryCode, form.stateCode, form.otherState);
    }

private:
    enum : u32 {
        FIRST_NAME, LAST_NAME, STREET, STREET_SECOND_LINE, CITY, POSTAL_CODE, PHONE, EMAIL, DAY, MONTH, YEAR, IS_FEMALE,
        IS_MALE,
    };

    void AddBirthday(u32 label) {
        constexpr u32 firstYear = 1900;
        // Offers 31 days whatever the month is; the combined date is checked later, in
        // StoreIsOldEnough.
        AddNumbers(DAY, 1, 31);
        AddMonths(MONTH);
        // The last year still includes players who are too young. On 10 May 2020 it is 2007, but a
        // birthday on 11 May 2007 fails the rule.
        AddNumbers(YEAR, firstYear, StoreGetToday().year - MIN_AGE);
        AddRow(label, {DAY, MONTH, YEAR});
    }
    void AddSex(u32 label) {
        enum : u32 { TEXT_FEMALE = 420, TEXT_MALE = 421 };
        constexpr f32 buttonWidth = 120;
        FrameCreate(frame, SIZES | CTL_BTN_RADIO, IS_FEMALE, UiCtlBtnProc, TextEncodeId(TEXT_FEMALE));
        FrameCreate(frame, SIZES | CTL_BTN_RADIO, IS_MALE, UiCtlBtnProc, TextEncodeId(TEXT_MALE));
        AddRow(label, {IS_FEMALE, IS_MALE}, buttonWidth);
    }

    // Removes characters that phone numbers don't contain. Returns true if there are enough digits.
    bool CleanUpPhone() {
        constexpr std::u16string_view separators = u" ()+-/X\\x";
        constexpr s32 minDigits = 9;
        const auto isDigit = [](char16_t c) { return c >= u'0' && c <= u'9'; };
        std::u16string number = CtlEditGetText(Child(PHONE));
        // Changes the field itself, so the player sees the result and GetRecord reads it. "tel.
        // 0123-456" becomes " 0123-456". The text is only set if something was removed, so if that
        // causes another check, the second one leaves it alone.
        if (std::erase_if(number, [&](char16_t c) { return !isDigit(c) && separators.find(c) == separators.npos; }))
            CtlEditSetText(Child(PHONE), number.c_str());
        // Separators don't count: "+49 (30) 12345" has exactly 9 digits and is accepted.
        return std::ranges::count_if(number, isDigit) >= minDigits;
    }
    // Returns for each rule its text, and whether the form follows it.
    std::vector<Rule> CheckRules() override {
        enum : u32 {
            TEXT_NAME_RULE = 41043, TEXT_EMAIL_RULE = 41044, TEXT_PHONE_RULE = 41045, TEXT_ADDRESS_RULE = 41046,
            TEXT_AGE_RULE = 44248,
        };
        // `marked` only receives output of GmNameValidateEmail, which isn't used here. The rule is
        // met if that function returns 0.
        char16_t email[std::size(GcBillingForm().email)], marked[std::size(email)];
        ReadField(EMAIL, email);
        const bool hasName = GetLength(FIRST_NAME) && GetLength(LAST_NAME);
        const OsCalendarTime birthday = {GetNumber(YEAR), GetNumber(MONTH), GetNumber(DAY)};
        ShowPlaceRows();
        const bool hasAddress = IsPlaceComplete() && GetLength(STREET) && GetLength(CITY) && GetLength(POSTAL_CODE);
        // Not a pure check: this can rewrite the phone field while the rules are being evaluated.
        const bool isPhoneValid = CleanUpPhone();
        return {{TEXT_NAME_RULE, hasName},
                {TEXT_AGE_RULE, StoreIsOldEnough(birthday, StoreGetToday())},
                {TEXT_ADDRESS_RULE, hasAddress},
                {TEXT_PHONE_RULE, isPhoneValid},
                {TEXT_EMAIL_RULE, !GmNameValidateEmail(marked, email, std::size(email), 0)}};
    }
};

}  // namespace

// Returns false if no year is set or the date can't be converted. The tuples compare year, then
// month, then day, so the 13th birthday itself is enough. Someone born on 29 February 2008 passes
// from 1 March 2021, because (2021, 2, 29) is greater than (2021, 2, 28).
bool StoreIsOldEnough(const OsCalendarTime& birth, const OsCalendarTime& today) {
    return birth.year && OsTimeToFileTime(birth) &&
           std::tuple(birth.year + MIN_AGE, birth.month, birth.day)
                  <= std::tie(today.year, today.month, today.day);
}

// Requires 8 characters, a letter at the start and at least one non-letter: "abcdefg1" passes,
// "abcdefgh" and "1abcdefg" don't. The length comes first, so password[0] isn't read from an empty
// text.
bool StoreIsGoodPassword(std::u16string_view password) {
    constexpr size_t minLength = 8;
    return password.size() >= minLength && IsLetter(password[0]) && !std::ranges::all_of(password, IsLetter);
}

// The page classes are local to the anonymous namespace, so these procedures are the only way to
// create the pages from outside.
intptr_t StoreLinkProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CLink>(msg, a, b); }
intptr_t StoreNewDetailsProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CNewDetails>(msg, a, b);
}
intptr_t StoreNewLoginProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CNewLogin>(msg, a, b); }
