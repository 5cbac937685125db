#include "Engine/Controls/CtlEdit.h"
#include "Ui/Game/Guild/GuildPages.h"
#include "Ui/UiCtl.h"

namespace {

// Enter submits the message; a box of several lines would break the line.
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
    void OnCreate(FrameArg) override {
        constexpr u32 title = 580, capacity = 256;
        UiStyleText(AddLine(TITLE, TextEncodeId(title), 0, u"TxtTitle"), UI_FONT_HEADING);
        AddButton(EDIT, 18, 0, u"BtnEdit");
        AddButton(SUBMIT, 23, 0, u"BtnSubmit");
        AddButton(CANCEL, 24, 0, u"BtnCancel");
        FrameAddProc(FrameCreate(frame, CTL_EDIT_MULTILINE | CTL_EDIT_INPUT_METHODS, MESSAGE, UiEditBoxClass, {},
                                 u"EditMessage"),
                     MotdBoxProc);
        Send(MESSAGE, CTL_EDIT_SET_MAX_LENGTH, capacity);
        AddLine(AUTHOR, nullptr, CTL_TEXT_RIGHT, u"TxtAuthor");
        FrameApplyForm(frame, u"GuildMotd");
        ShowStored(false);
    }

    void Refresh() {
        if (!m_isEditing || !MayEdit())
            ShowStored(false);
    }
    static constexpr UiMessage<CMotd> MESSAGES[] = {UI_MSG_GUILD_MOTD, {UI_MSG_GUILD_RANK_CHANGED, &CMotd::Refresh}};

    void OnChildNotify(const FrameNotify& notify) override {
        auto is = [&](u32 button, u32 key) {
            return (notify.childId == button && notify.code == CTL_BTN_NOTIFY_CLICK) ||
                   (notify.childId == MESSAGE && notify.code == key && m_isEditing);
        };
        if (notify.childId == EDIT && notify.code == CTL_BTN_NOTIFY_CLICK) {
            ShowStored(true);
        } else if (is(CANCEL, CTL_EDIT_NOTIFY_ESCAPE)) {
            ShowStored(false);
        } else if (is(SUBMIT, CTL_EDIT_NOTIFY_ENTER)) {
            constexpr u32 transaction = 0;
            GuCliRequestSetMotd(CtlEditGetText(Child(MESSAGE)).c_str(), transaction);
            ShowStored(false);
        }
    }

private:
    enum : u32 { TITLE, AUTHOR, MESSAGE, EDIT, CANCEL, SUBMIT };

    static bool MayEdit() { return GuCliGetOwnRank() >= GUILD_RANK_OFFICER; }

    void ShowStored(bool isEditing) {
        enum : u32 { TEXT_EDITING = 578, TEXT_AUTHOR = 579 };
        const std::u16string author = GuCliGetMotdAuthor();
        m_isEditing = isEditing;
        CtlEditSetText(Child(MESSAGE), GuCliGetMotd().c_str());
        for (u32 id : {EDIT, CANCEL, SUBMIT}) {
            Show(id, MayEdit());
            Enable(id, MayEdit() && isEditing == (id != EDIT));
        }
        Send(MESSAGE, CTL_EDIT_SET_READ_ONLY, !isEditing);
        CtlTextSetText(Child(AUTHOR), isEditing        ? TextEncodeId(TEXT_EDITING)
                                      : author.empty() ? TextEncodeId(UI_TEXT_EMPTY)
                                                       : TextEncodeIdArgs(TEXT_AUTHOR, {{TextStr1, author.c_str()}}));
        if (isEditing || FrameHasFocus(Child(MESSAGE)))
            FrameSetFocus(isEditing ? Child(MESSAGE) : 0);
    }

    bool m_isEditing = false;
};
intptr_t MotdProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CMotd>(msg, a, b); }

intptr_t EventRowProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (UiCtlAnswerBase(msg, a, CtlTextProc, UI_STYLE_SIZES))
        return 0;
    if (msg.message != FRAME_MSG_GET_INSETS)
        return FrameDefaultProc(msg, a, b);
    b.Ref<FrameRect>() = {4, 4, 4, 4};
    return 0;
}

class CHistory : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        constexpr u32 title = 577;
        UiStyleText(AddLine(TITLE, TextEncodeId(title), 0, u"TxtTitle"), UI_FONT_HEADING);
        AddList(LIST, CtlFrameListProc, 0, u"ListEvents");
        FrameApplyForm(frame, u"GuildHistory");
        for (u32 index = 0; const GuildHistoryEntry* entry = GuCliGetHistoryEntry(index); ++index)
            PutOnTop(*entry);
    }
    void OnAdded(FrameArg a) { PutOnTop(a.Ref<const GuildHistoryEntry>()); }
    static constexpr UiMessage<CHistory> MESSAGES[] = {{UI_MSG_GUILD_HISTORY_ADDED, &CHistory::OnAdded}};

private:
    enum : u32 { TITLE, LIST };

    void PutOnTop(const GuildHistoryEntry& entry) {
        constexpr u32 dated = 31279;
        CtlFrameListAddItem(
            GetList(LIST), 0, ++m_rows, EventRowProc,
            TextEncodeIdArgs(dated, {{TextCoded1, GuildDateText(entry.date)}, {TextCoded2, entry.text}}));
        CtlFrameListMoveItem(GetList(LIST), m_rows, 0);
    }

    u32 m_rows = 0;
};
intptr_t HistoryProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CHistory>(msg, a, b); }

}  // namespace

intptr_t GuildStatusProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    enum : u32 { MOTD, HISTORY };
    if (msg.message == FRAME_MSG_CREATE) {
        FrameCreate(msg.frame, 0, MOTD, MotdProc, {}, u"MOTD");
        FrameCreate(msg.frame, 0, HISTORY, HistoryProc, {}, u"History");
        FrameApplyForm(msg.frame, u"GuildStatus");
    }
    return FrameDefaultProc(msg, a, b);
}
