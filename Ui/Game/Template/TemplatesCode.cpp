/*
 * Runs a dialog that shows one skill or equipment build as a name, a code and a summary, and lets
 * the player load, save or link it in chat. The build comes either from a character, by capture,
 * or from a code, by decoding. Both paths fill `m_template` and `m_isValid`, and `Update` then
 * derives the buttons and the summary from them. Captured equipment arrives later by message, so
 * the window can be open for a while without a build.
 */
#include "Engine/Controls/CtlEdit.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/PyCli.h"
#include "Item/ItCliEvent.h"
#include "Ui/Game/Chat/GmChat.h"
#include "Ui/Game/Skill/GmSkHelpers.h"
#include "Ui/Game/Template/Templates.h"
#include "Ui/Game/Template/TemplatesHelpers.h"
#include "Ui/Game/Template/TemplatesSummary.h"
#include "Ui/UiPage.h"

namespace {

enum : u32 {
    TEXT_SKILLS_OF = 44160, TEXT_LOAD = 50491, TEXT_SAVE = 50492, TEXT_NAME = 50801,
    TEXT_CHAT = 59954, TEXT_EQUIPMENT_OF = 59955, TEXT_CODE = 59956,
};

class CodeWindow : public CUiPage {
public:
    static constexpr UiBase BASE = UI_DIALOG;
    static constexpr auto Messages() {
        return UiMessages{
            On<&CodeWindow::OnEquipmentReceived>(UI_MSG_EQUIPMENT_TEMPLATE_READY),
            On<&CodeWindow::Update>(UI_MSG_PARTY_LOCK_CHANGED, UI_MSG_PROFESSIONS_CHANGED),
        };
    }

    // Shows the build of a character. Without one, shows a template that the player has opened, for example from the
    // chat.
    void OnCreate(FrameArg param) override {
        const auto& params = param.Ref<TemplateCodeMsg>();
        m_agent = params.agent;
        m_kind = params.kind;
        // The children must exist first, because the steps below send to the summary and fill the
        // edit boxes.
        AddChildren();
        if (m_agent) {
            Send(SUMMARY, SUMMARY_SET_TITLE, TemplatesGetOwnerTitle(m_kind, CharCliGetAgentName(m_agent)));
            m_template = TemplatesCapture(m_agent, m_kind);
            // For equipment, `TemplatesCapture` only sends a request and returns an empty
            // template. `OnEquipmentReceived` finishes the job when the answer comes.
            if (m_template.kind != TEMPLATE_INVALID)
                ShowCaptured();
        } else {
            ShowReceived(params);
        }
        Update();
    }
    void OnTextReady(const FrameTextMsg& text) override {
        // `ShowCaptured` requests the suggested name under the key `NAME`, so other keys don't
        // belong in this edit box.
        if (text.key != NAME)
            return;
        CtlEditSetText(Child(NAME), text.text);
        Update();
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(CODE, CTL_EDIT_NOTIFY_CHANGED)) {
            Decode();
            Update();
        } else if (notify.Is(NAME, CTL_EDIT_NOTIFY_CHANGED)) {
            Update();
        } else if (notify.code == CTL_BTN_NOTIFY_CLICK) {
            OnButtonClicked(notify.childId);
        }
    }

    void OnEquipmentReceived(u32 inventory) {
        // Only an empty template is filled, so a later message can't replace a captured build or
        // one decoded from typed text. `TemplatesCaptureEquipment` also rejects another agent's
        // inventory.
        if (m_template.kind == TEMPLATE_INVALID && TemplatesCaptureEquipment(m_agent, inventory, m_template))
            ShowCaptured();
        Update();
    }
    void Update() {
        // The check is for the player's own character, not `m_agent`: loading another character's
        // build applies it to the player. It depends on party lock and professions, which is why
        // those messages also lead here.
        Enable(LOAD, m_isValid && TemplatesCanApply(CharCliGetOwnAgentId(), m_template));
        Enable(SAVE, m_isValid);
        Enable(CHAT, m_isValid && !CtlEditGetText(Child(NAME)).empty());
        Send(SUMMARY, SUMMARY_SHOW, &m_template);
    }

private:
    enum : u32 { CANCEL, LOAD, SAVE, CHAT, CODE, NAME, SUMMARY, CODE_LABEL, NAME_LABEL };
    static constexpr f32 EDIT_WIDTH = 300;

    void AddChildren() {
        constexpr u32 maxCodeLength = 1024;
        AddButton(CANCEL, UI_TEXT_CANCEL);
        AddButton(LOAD, TEXT_LOAD);
        AddButton(SAVE, TEXT_SAVE);
        AddButton(CHAT, TEXT_CHAT);
        AddText(NAME_LABEL, TextEncodeId(TEXT_NAME));
        AddText(CODE_LABEL, TextEncodeId(TEXT_CODE));
        AddEdit(NAME, TEMPLATE_PATH_SIZE, SIZES | CTL_EDIT_INPUT_METHODS);
        AddEdit(CODE, maxCodeLength, SIZES);
        FrameCreate(frame, SIZES, SUMMARY, TemplatesSummaryProc);
        Send(SUMMARY, SUMMARY_SET_AGENT, m_agent);
    }
    void OnButtonClicked(u32 id) {
        switch (id) {
        case CANCEL: FrameDestroy(frame); break;
        case LOAD: TemplatesApply(CharCliGetOwnAgentId(), m_template); break;
        case SAVE: {
            // `kind` tells the receiver which of the two templates is meant, since both are
            // passed.
            const TemplateSaveMsg open = {m_kind, 0, m_template.skills, m_template.equipment};
            NotifyWindows(UI_MSG_TEMPLATE_SAVE_OPEN, open);
            break;
        }
        case CHAT: LinkInChat(); break;
        }
    }

    // The summary is above the edit boxes for the name and the code, and the buttons are below them.
    void Arrange(UiPlacer& placer) override {
        constexpr f32 buttonWidth = 100;
        const f32 gap = FontHeight() / 2;
        // Both rows use the wider label, so that the edit boxes line up. With labels of 40 and 60
        // and a gap of 8, each label column is 68 wide and a row is 368.
        const f32 labelWidth = std::max(FrameGetDesiredSize(Child(NAME_LABEL), {}).width,
                                        FrameGetDesiredSize(Child(CODE_LABEL), {}).width);
        const f32 rowWidth = labelWidth + gap + EDIT_WIDTH;
        placer.Place(Child(SUMMARY), UiPlacer::STACK, {MARGINS_WIDTH_MAX, rowWidth});
        placer.AddGap(MARGINS_TOP, gap);
        PlaceEdit(placer, NAME_LABEL, NAME, labelWidth + gap);
        placer.AddGap(MARGINS_TOP, gap);
        PlaceEdit(placer, CODE_LABEL, CODE, labelWidth + gap);
        placer.AddGap(MARGINS_TOP, 2 * gap);
        placer.PlaceButtons({Child(CANCEL), Child(SAVE), Child(LOAD), Child(CHAT)}, buttonWidth);
        // `PlaceEdit` places its controls with a copy of the placer, so the row width has to be
        // added to the total here.
        placer.totalSize.width = std::max(placer.totalSize.width, rowWidth);
    }
    // Places an edit box with its label in a row at the top.
    void PlaceEdit(UiPlacer& placer, u32 label, u32 edit, f32 labelWidth) const {
        // Copied before the gap is added, so that `row` still has the old top edge.
        UiPlacer row = placer;
        placer.AddGap(MARGINS_TOP, FrameGetDesiredSize(Child(edit), {EDIT_WIDTH, 0}).height);
        row.remaining.bottom = placer.remaining.top;        // the row is what `placer` has given up
        row.Place(Child(label), UiPlacer::ROW, {MARGINS_WIDTH_EXACT, labelWidth});
        row.Place(Child(edit), MARGINS_FULL_WIDTH | MARGINS_CENTRE);
    }

    // Shows the template's name and code.
    void ShowReceived(const TemplateCodeMsg& received) {
        if (received.name && *received.name) {
            // The title takes encoded text, while the edit box takes the plain name.
            Send(SUMMARY, SUMMARY_SET_TITLE, TextEncodePlain(received.name));
            CtlEditSetText(Child(NAME), received.name);
        }
        CtlEditSetText(Child(CODE), received.code ? received.code : u"");
        Decode();
    }
    // Needs a filled `m_template`. The code is generated from it, so it counts as valid without
    // decoding.
    void ShowCaptured() {
        m_isValid = true;
        CtlEditSetText(Child(CODE), TemplatesEncode(m_template).c_str());
        // Only the player's own build gets a suggested name, which arrives in `OnTextReady`. For
        // others the name stays empty, and the chat button stays disabled until the player types
        // one.
        if (m_agent == CharCliGetOwnAgentId())
            FrameTextSetKeyed(frame,
                              TextEncodeIdArgs(m_kind == TEMPLATE_SKILLS ? TEXT_SKILLS_OF : TEXT_EQUIPMENT_OF,
                                               {{TextEncoded1, CharCliGetAgentName(m_agent)}}),
                              NAME);
    }
    // `TemplatesDecode` clears `m_template` before it reads the code, so after a failure the
    // previous build is gone and `m_isValid` has to block its use.
    void Decode() { m_isValid = TemplatesDecode(m_kind, CtlEditGetText(Child(CODE)).c_str(), m_template); }
    void LinkInChat() {
        // Works on a copy, so that the skill conversion doesn't alter the build that is shown,
        // loaded and saved.
        AnyTemplate linkedTemplate = m_template;
        std::ranges::transform(linkedTemplate.skills.skills, linkedTemplate.skills.skills, GmSkGetStoredSkill);
        std::u16string name = CtlEditGetText(Child(NAME));
        std::erase_if(name, [](char16_t c) { return c == u';' || c == u'[' || c == u']'; });     // would break the link
        // For example, the name "A;[B]" becomes "AB", and the link is "[AB;" followed by the code
        // and "]".
        const std::u16string link = u"[" + name + u";" + TemplatesEncode(linkedTemplate) + u"]";
        NotifyWindows(UI_MSG_CHAT_APPEND_LINK, link.c_str());
    }

    // An agent of 0 means that the template was received as a code rather than captured.
    u32 m_agent = 0, m_kind = TEMPLATE_SKILLS;
    AnyTemplate m_template;
    bool m_isValid = false;
};

}  // namespace

intptr_t TemplatesCodeProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CodeWindow>(msg, a, b); }
