#include "Engine/Controls/CtlEdit.h"
#include "Ui/Game/Guild/GuildPages.h"
#include "Ui/UiCtl.h"

namespace {

// Added to the multi-line edit box, so that Enter submits the message instead of starting a new line.
intptr_t MotdBoxProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message != FRAME_MSG_KEY_DOWN)
        return FrameDefaultProc(msg, a, b);
    const auto& key = a.Ref<const FrameKeyMsg>();
    if (key.code != EvtKeyEnter && key.code != EvtKeyKeypadEnter)
        return FrameDefaultProc(msg, a, b);
    return key.repeat ? 0 : FrameNotifyParent(msg.frame, CTL_EDIT_NOTIFY_ENTER);
}

// The message of the day.
class CMotd : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CMotd::Refresh>(UI_MSG_GUILD_MOTD, UI_MSG_GUILD_RANK_CHANGED),
        };
    }

    void OnCreate(FrameArg) override {
        enum : u32 { TEXT_TITLE = 580, TEXT_EDIT = 18, TEXT_SUBMIT = 23, TEXT_CANCEL = 24 };
        constexpr u32 maxMessageLength = 256;
        UiStyleText(AddLine(TITLE, TextEncodeId(TEXT_TITLE), 0, u"TxtTitle"), UI_FONT_HEADING);
        AddButton(EDIT, TEXT_EDIT, 0, u"BtnEdit");
        AddButton(SUBMIT, TEXT_SUBMIT, 0, u"BtnSubmit");
        AddButton(CANCEL, TEXT_CANCEL, 0, u"BtnCancel");
        const HFrame message = FrameCreate(frame, CTL_EDIT_MULTILINE | CTL_EDIT_INPUT_METHODS, MESSAGE, UiEditBoxClass,
                                           {}, u"EditMessage");
        FrameAddProc(message, MotdBoxProc);
        Send(MESSAGE, CTL_EDIT_SET_MAX_LENGTH, maxMessageLength);
        AddLine(AUTHOR, nullptr, CTL_TEXT_RIGHT, u"TxtAuthor");
        FrameApplyForm(frame, u"GuildMotd");
        SetEditing(false);
    }

    void Refresh() {
        if (!m_isEditing || !CanEdit())
            SetEditing(false);
    }

    void OnChildNotify(const FrameNotify& notify) override {
        // While the message is being edited, Enter and Escape do the same as the buttons SUBMIT and CANCEL.
        auto isTriggered = [&](u32 button, u32 key) {
            return notify.Is(button, CTL_BTN_NOTIFY_CLICK) || (notify.Is(MESSAGE, key) && m_isEditing);
        };
        if (notify.Is(EDIT, CTL_BTN_NOTIFY_CLICK)) {
            SetEditing(true);
        } else if (isTriggered(CANCEL, CTL_EDIT_NOTIFY_ESCAPE)) {
            SetEditing(false);
        } else if (isTriggered(SUBMIT, CTL_EDIT_NOTIFY_ENTER)) {
            constexpr u32 noTransaction = 0;        // the answer isn't needed
            GuCliRequestSetMotd(CtlEditGetText(Child(MESSAGE)).c_str(), noTransaction);
            SetEditing(false);
        }
    }

private:
    enum : u32 { TITLE, AUTHOR, MESSAGE, EDIT, CANCEL, SUBMIT };

    static bool CanEdit() { return GuCliGetOwnRank() >= GUILD_RANK_OFFICER; }

    // Shows the stored message, either to be read or to be edited. Discards what the player has typed.
    void SetEditing(bool isEditing) {
        m_isEditing = isEditing;
        CtlEditSetText(Child(MESSAGE), GuCliGetMotd().c_str());
        UpdateButton(EDIT, !isEditing);
        UpdateButton(CANCEL, isEditing);
        UpdateButton(SUBMIT, isEditing);
        Send(MESSAGE, CTL_EDIT_SET_READ_ONLY, !isEditing);
        CtlTextSetText(Child(AUTHOR), FormatFooter());
        // Move the keyboard focus to the message, or back to the game.
        if (isEditing)
            FrameSetFocus(Child(MESSAGE));
        else if (FrameHasFocus(Child(MESSAGE)))
            FrameSetFocus(0);
    }

    // The buttons are only visible to players who can edit the message.
    void UpdateButton(u32 id, bool isUsable) const {
        Show(id, CanEdit());
        Enable(id, CanEdit() && isUsable);
    }

    // Returns the line below the message: how to edit it, or who wrote it.
    const char16_t* FormatFooter() const {
        enum : u32 { TEXT_EDITING = 578, TEXT_AUTHOR = 579 };
        if (m_isEditing)
            return TextEncodeId(TEXT_EDITING);
        const std::u16string author = GuCliGetMotdAuthor();
        if (author.empty())
            return TextEncodeId(UI_TEXT_EMPTY);
        return TextEncodeIdArgs(TEXT_AUTHOR, {{TextStr1, author.c_str()}});
    }

    bool m_isEditing = false;
};

// Text with a margin.
intptr_t HistoryRowProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (UiCtlAnswerBase(msg, a, CtlTextProc, UI_STYLE_RESIZE_PARENT))
        return 0;
    if (msg.message != FRAME_MSG_GET_INSETS)
        return FrameDefaultProc(msg, a, b);
    b.Ref<FrameRect>() = {4, 4, 4, 4};
    return 0;
}

class CHistory : public CUiPage {
public:
    static constexpr auto Messages() { return UiMessages{On<&CHistory::AddToTop>(UI_MSG_GUILD_HISTORY_ADDED)}; }

    void OnCreate(FrameArg) override {
        constexpr u32 title = 577;
        UiStyleText(AddLine(TITLE, TextEncodeId(title), 0, u"TxtTitle"), UI_FONT_HEADING);
        AddList(LIST, CtlFrameListProc, 0, u"ListEvents");
        FrameApplyForm(frame, u"GuildHistory");
        for (u32 index = 0; const GuildHistoryEntry* entry = GuCliGetHistoryEntry(index); ++index)
            AddToTop(*entry);
    }

private:
    enum : u32 { TITLE, LIST };

    void AddToTop(const GuildHistoryEntry& entry) {
        constexpr u32 textWithDate = 31279;
        CtlFrameListAddItem(
            GetList(LIST), 0, ++m_rowCount, HistoryRowProc,
            TextEncodeIdArgs(textWithDate, {{TextEncoded1, GuildFormatDate(entry.date)}, {TextEncoded2, entry.text}}));
        CtlFrameListMoveItem(GetList(LIST), m_rowCount, 0);
    }

    u32 m_rowCount = 0;
};

}  // namespace

intptr_t GuildStatusProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    enum : u32 { MOTD, HISTORY };
    if (msg.message == FRAME_MSG_CREATE) {
        FrameCreate(msg.frame, 0, MOTD, UiCtlInstance<CMotd>, {}, u"MOTD");
        FrameCreate(msg.frame, 0, HISTORY, UiCtlInstance<CHistory>, {}, u"History");
        FrameApplyForm(msg.frame, u"GuildStatus");
    }
    return FrameDefaultProc(msg, a, b);
}
