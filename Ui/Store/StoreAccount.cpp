#include "Base/Platform/OsTime.h"
#include "Engine/Controls/CtlEdit.h"
#include "Game/Client/GmName.h"
#include "Net/Conn/GcQuestion.h"
#include "Net/Conn/GcRequests.h"
#include "Ui/Controls/UiNameCreator.h"
#include "Ui/Store/StoreForm.h"
#include "Ui/Store/StorePages.h"
#include "Ui/UiCtl.h"

// Logging in to an account of the store, and making one.

namespace {

constexpr u32 TEXT_ACCOUNT = 34877, TEXT_ALL_NEEDED = 34873, LEAST_AGE = 13;

bool IsLetter(char16_t c) { return (c >= u'A' && c <= u'Z') || (c >= u'a' && c <= u'z'); }

class CLink : public CStoreForm {
public:
    void OnCreate(FrameArg) override {
        enum : u32 { PASSWORD_LABEL = 172, WHY = 34850, NEW = 34851, EXISTING = 34852 };
        AddImage(CHILD_PICTURE, {STORE_FILE_LINK, {256, 128}});
        AddLabel(CHILD_WHY, WHY);
        FrameCreate(frame, SIZES | CTL_BTN_RADIO, CHILD_NEW, UiCtlBtnProc, TextEncodeId(NEW));
        FrameCreate(frame, SIZES | CTL_BTN_RADIO, CHILD_EXISTING, UiCtlBtnProc, TextEncodeId(EXISTING));
        AddField(NAME, TEXT_ACCOUNT, std::size(StoreLogin().name));
        AddField(PASSWORD, PASSWORD_LABEL, std::size(StoreLogin().password), STORE_ANY, CTL_EDIT_MASKED);
        EnableFields(false);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId <= PASSWORD && notify.code == CTL_EDIT_NOTIFY_CHANGED)
            return Check();
        if ((notify.childId != CHILD_NEW && notify.childId != CHILD_EXISTING) || notify.code != CTL_BTN_NOTIFY_CHECKED)
            return;
        const bool hasOne = notify.childId == CHILD_EXISTING;
        EnableFields(hasOne);
        FrameNotifyParent(frame, STORE_LINK_NOTIFY_CHOICE, hasOne);
        if (hasOne)
            FrameSetFocus(Child(NAME));
    }

    void Fill(FrameArg a) {
        Read(NAME, a.Ref<StoreLogin>().name);
        Read(PASSWORD, a.Ref<StoreLogin>().password);
    }
    // Answers whether the player has said that there is an account.
    intptr_t Forget(FrameArg, FrameArg) {
        Empty({PASSWORD});
        Check();
        return Send(CHILD_EXISTING, CTL_BTN_IS_CHECKED);
    }
    static constexpr UiMessage<CLink> MESSAGES[] = {{STORE_PAGE_FILL, &CLink::Fill},
                                                    {STORE_PAGE_FORGET, &CLink::Forget}};

private:
    enum : u32 { NAME, PASSWORD, CHILD_NEW, CHILD_EXISTING, CHILD_WHY, CHILD_PICTURE };

    void EnableFields(bool enable) {
        EnableRow(NAME, enable);
        EnableRow(PASSWORD, enable);
    }
    void Check() { FrameNotifyParent(frame, NOTIFY_COMPLETE, Length(NAME) && Length(PASSWORD)); }
    void Arrange(UiPlacer& placer) override {
        placer.Place(Child(CHILD_PICTURE), UiPlacer::STACK_CENTRED);
        placer.AddGap(MARGINS_LEFT | MARGINS_RIGHT, 2 * STORE_GAP);
        for (u32 id : {CHILD_WHY, CHILD_NEW, CHILD_EXISTING}) {
            placer.AddGap(MARGINS_TOP, 2 * STORE_GAP);
            placer.Place(Child(id), UiPlacer::STACK);
        }
        placer.AddGap(MARGINS_TOP | MARGINS_LEFT, 2 * STORE_GAP);
        ArrangeRows(placer);
    }
};

// Fields at the left; at the right, the rules that they have to keep.
class CRuledForm : public CStoreForm {
public:
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId <= OTHER_STATE && notify.code == CTL_EDIT_NOTIFY_CHANGED && Child(FIRST_RULE))
            Check();
    }
    void OnShow(bool shown) override {
        if (shown)
            FocusWhenSeen(0);
    }

protected:
    enum : u32 { CHILD_TITLE = OTHER_STATE + 1, FIRST_NOTE, FIRST_RULE = FIRST_NOTE + 4 };
    struct Rule {
        u32  text;
        bool isKept;
    };
    ~CRuledForm() = default;
    virtual std::vector<Rule> Rules() = 0;

    void AddTexts(u32 title, std::initializer_list<u32> notes) {
        AddLabel(CHILD_TITLE, title, UI_FONT_HEADING);
        for (u32 id = FIRST_NOTE; u32 note : notes)
            AddLabel(id++, note, UI_FONT_FAINT);
        Check();
        OnShow(true);
    }
    void Check() {
        const std::vector<Rule> rules = Rules();
        for (u32 id = FIRST_RULE; const Rule& rule : rules) {
            HFrame sign = Child(id) ? Child(id) : FrameCreate(frame, SIZES, id, UiConditionProc);
            UiConditionSet(sign, rule.isKept, TextEncodeId(rule.text));
            ++id;
        }
        FrameNotifyParent(frame, NOTIFY_COMPLETE, std::ranges::all_of(rules, &Rule::isKept));
    }

private:
    void Arrange(UiPlacer& placer) override {
        constexpr f32 rulesWidth = 270;
        placer.Place(Child(CHILD_TITLE), UiPlacer::STACK);
        placer.AddGap(MARGINS_TOP, 2 * STORE_GAP);
        UiPlacer side = placer;
        side.remaining.left = side.remaining.right - rulesWidth;
        for (u32 first : {FIRST_RULE, FIRST_NOTE})
            for (u32 id = first; Child(id); ++id) {
                side.Place(Child(id), UiPlacer::STACK_WIDE);
                side.AddGap(MARGINS_TOP, 1.5f * STORE_GAP);
            }
        placer.AddGap(MARGINS_RIGHT, rulesWidth + 4 * STORE_GAP);
        ArrangeRows(placer);
    }
};

class CNewLogin : public CRuledForm {
public:
    void OnCreate(FrameArg) override {
        enum : u32 { NO_LABEL = 1, NEWS = 40397, LONGEST_NAME = 12, LONGEST_PASSWORD = 13 };
        AddField(NAME, TEXT_ACCOUNT, LONGEST_NAME + 1, STORE_LETTERS_AND_DIGITS);
        AddField(PASSWORD, 34878, LONGEST_PASSWORD + 1, STORE_NO_BLANKS, CTL_EDIT_MASKED);
        AddField(AGAIN, 36098, LONGEST_PASSWORD + 1, STORE_NO_BLANKS, CTL_EDIT_MASKED);
        AddField(QUESTION, 34869, std::size(GcBillingForm().loginText1));
        AddField(ANSWER, 34870, std::size(GcBillingForm().loginText2));
        FrameCreate(frame, SIZES | CTL_BTN_CHECK, AGREES, UiCtlBtnProc, TextEncodeId(NEWS));
        AddRow(NO_LABEL, {AGREES});
        AddTexts(40396, {TEXT_ALL_NEEDED, 40395, 40394});
    }
    void Fill(FrameArg a) {
        GcBillingForm& form = a.Ref<GcBillingForm>();
        Read(NAME, form.loginName);
        Read(PASSWORD, form.password);
        Read(QUESTION, form.loginText1);
        Read(ANSWER, form.loginText2);
        form.agreement = bool(Send(AGREES, CTL_BTN_IS_CHECKED));
    }
    void Forget() {
        Empty({PASSWORD, AGAIN, ANSWER});
        Check();
    }
    static constexpr UiMessage<CNewLogin> MESSAGES[] = {{STORE_PAGE_FILL, &CNewLogin::Fill},
                                                        {STORE_PAGE_FORGET, &CNewLogin::Forget}};

private:
    enum : u32 { NAME, PASSWORD, AGAIN, QUESTION, ANSWER, AGREES };

    std::vector<Rule> Rules() override {
        constexpr u32 shortestName = 5, shortestQuestion = 3;
        GcSecret<StoreLogin> first, again;
        Read(NAME, first.name);
        Read(PASSWORD, first.password);
        Read(AGAIN, again.password);
        return {{36300, Length(NAME) >= shortestName && IsLetter(*first.name)},
                {36301, StoreIsGoodPassword(first.password) && std::u16string_view(first.password) == again.password},
                {36302, Length(QUESTION) >= shortestQuestion && Length(ANSWER)}};
    }
};

class CNewDetails : public CRuledForm {
public:
    void OnCreate(FrameArg) override {
        enum : u32 { NO_LABEL = 1, FEMALE = 420, MALE = 421, FIRST_YEAR = 1900, PHONE_SIZE = 19, EMAIL_SIZE = 51 };
        const GcBillingForm sizes = {};
        AddField(FIRST_NAME, 34867, std::size(sizes.nameField1));
        AddField(LAST_NAME, 34868, std::size(sizes.nameField2));
        AddField(STREET, 34872, std::size(sizes.address1));
        AddField(SECOND_LINE, NO_LABEL, std::size(sizes.address2));
        AddField(CITY, 36095, std::size(sizes.city));
        AddField(POSTAL_CODE, 34887, std::size(sizes.postalCode));
        AddField(PHONE, 34874, PHONE_SIZE);
        AddField(EMAIL, 34876, EMAIL_SIZE, STORE_NO_BLANKS);
        AddPlace(std::size(sizes.otherState), false);
        AddNumbers(DAY, 1, 31);
        AddMonths(MONTH);
        AddNumbers(YEAR, FIRST_YEAR, StoreToday().year - LEAST_AGE);
        AddRow(34871, {DAY, MONTH, YEAR});
        FrameCreate(frame, SIZES | CTL_BTN_RADIO, IS_FEMALE, UiCtlBtnProc, TextEncodeId(FEMALE));
        FrameCreate(frame, SIZES | CTL_BTN_RADIO, IS_MALE, UiCtlBtnProc, TextEncodeId(MALE));
        AddRow(34875, {IS_FEMALE, IS_MALE}, 120);
        AddTexts(40398, {TEXT_ALL_NEEDED});
    }
    void Fill(FrameArg a) {
        GcBillingForm& form = a.Ref<GcBillingForm>();
        form.birthYear = Number(YEAR);
        form.birthMonth = Number(MONTH);
        form.birthDay = Number(DAY);
        form.optionChoice = bool(Send(IS_FEMALE, CTL_BTN_IS_CHECKED));
        Read(FIRST_NAME, form.nameField1);
        Read(LAST_NAME, form.nameField2);
        Read(STREET, form.address1);
        Read(SECOND_LINE, form.address2);
        Read(CITY, form.city);
        Read(POSTAL_CODE, form.postalCode);
        Read(PHONE, form.phone);
        Read(EMAIL, form.email);
        ReadPlace(form.countryCode, form.stateCode, form.otherState);
    }
    static constexpr UiMessage<CNewDetails> MESSAGES[] = {{STORE_PAGE_FILL, &CNewDetails::Fill}};

private:
    enum : u32 {
        FIRST_NAME, LAST_NAME, STREET, SECOND_LINE, CITY, POSTAL_CODE, PHONE, EMAIL, DAY, MONTH, YEAR, IS_FEMALE,
        IS_MALE,
    };

    // Takes out what doesn't belong there.
    bool CheckPhone() {
        constexpr std::u16string_view signs = u" ()+-/X\\x";
        constexpr s32 fewestDigits = 9;
        const auto isDigit = [](char16_t c) { return c >= u'0' && c <= u'9'; };
        std::u16string number = CtlEditGetText(Child(PHONE));
        if (std::erase_if(number, [&](char16_t c) { return !isDigit(c) && signs.find(c) == signs.npos; }))
            CtlEditSetText(Child(PHONE), number.c_str());
        return std::ranges::count_if(number, isDigit) >= fewestDigits;
    }
    std::vector<Rule> Rules() override {
        char16_t email[std::size(GcBillingForm().email)], marked[std::size(email)];
        Read(EMAIL, email);
        return {{41043, Length(FIRST_NAME) && Length(LAST_NAME)},
                {44248, StoreIsOldEnough({Number(YEAR), Number(MONTH), Number(DAY)}, StoreToday())},
                {41046, CheckPlace() && Length(STREET) && Length(CITY) && Length(POSTAL_CODE)},
                {41045, CheckPhone()},
                {41044, !GmNameValidateEmail(marked, email, std::size(email), 0)}};
    }
};

}  // namespace

bool StoreIsOldEnough(const OsCalendarTime& birth, const OsCalendarTime& today) {
    return birth.year && OsTimeToFileTime(birth) &&
           std::tuple(birth.year + LEAST_AGE, birth.month, birth.day)
                  <= std::tie(today.year, today.month, today.day);
}

bool StoreIsGoodPassword(std::u16string_view password) {
    constexpr size_t shortest = 8;
    return password.size() >= shortest && IsLetter(password[0]) && !std::ranges::all_of(password, IsLetter);
}

intptr_t StoreLinkProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiDialog<CLink>(msg, a, b); }
intptr_t StoreNewDetailsProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiDialog<CNewDetails>(msg, a, b); }
intptr_t StoreNewLoginProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiDialog<CNewLogin>(msg, a, b); }
