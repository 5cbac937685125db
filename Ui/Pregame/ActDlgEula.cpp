#include "Ui/Pregame/ActDlgEula.h"
#include "Base/rtl/File.h"
#include "Base/rtl/MissingFiles.h"
#include "Engine/Controls/CtlBtn.h"
#include "Engine/Controls/CtlDef.h"
#include "Engine/Controls/CtlFrameList.h"
#include "Engine/Controls/CtlText.h"
#include "Engine/Controls/CtlView.h"
#include "Engine/Text/Text.h"
#include "Game/Const/ConstEula.h"
#include "Ui/UiCtl.h"
#include "Ui/UiPage.h"

namespace {

// One line of the agreement. The whole text wouldn't fit into a single frame's content.
class CEulaLine : public CUiPage {
public:
    void OnCreate(FrameArg param) override {
        const auto& line = param.Ref<const FrameTextLine>();
        m_text.assign(line.text, line.drawn);
        m_size = line.rect.Size();
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        if (!(content.layers & 1u << FrameTextLayer))
            return;
        FrameTextParams text;
        text.text = m_text.c_str();
        text.rect = content.client;
        text.flags = FRAME_TEXT_SINGLE_LINE;
        FrameAddText(frame, text, FrameTextLayer);
    }
    void OnMeasure(const FrameMeasureMsg& measure) override {
        constexpr f32 spacing = 2;
        *measure.size = {m_size.width, m_size.height + spacing};
    }

private:
    std::u16string m_text;
    FrameSize m_size;
};
intptr_t EulaLineProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CEulaLine>(msg, a, b); }

class CDlgEula : public CUiPage {
public:
    void OnCreate(FrameArg param) override {
        enum : u32 { TEXT_TITLE = 82, TEXT_ACCEPT = 83, TEXT_DECLINE = 84 };
        m_territory = param.U32();
        ASSERT(m_territory < ConstEulaCount);
        constexpr u32 headerFont = 8;
        FrameSetFont(AddText(CHILD_TITLE, TextEncodeId(TEXT_TITLE), 0, u"TxtTitle"), headerFont);
        const CtlContent list = {0, CtlFrameListProc, {}};
        FrameCreate(frame, CTL_VIEW_VERTICAL, CHILD_TEXT, UiViewProc, &list, u"TxtEula");
        AddButton(CHILD_ACCEPT, TEXT_ACCEPT, CTL_BTN_DEFAULT, u"BtnAccept");
        AddButton(CHILD_DECLINE, TEXT_DECLINE, CTL_BTN_CANCEL, u"BtnDecline");
        FrameApplyForm(frame, u"ActDlgEula");
        Load();
    }
    void OnLanguageChanged(const FrameLanguageMsg&) override { Load(); }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == CHILD_TEXT && notify.code == CTL_VIEW_NOTIFY_CONTENT)
            BreakLines();
        const bool isButton = notify.childId == CHILD_ACCEPT || notify.childId == CHILD_DECLINE;
        if (!isButton || notify.code != CTL_BTN_NOTIFY_CLICK)
            return;
        for (u32 button : {CHILD_ACCEPT, CHILD_DECLINE})
            Enable(button, false);
        if (notify.childId == CHILD_ACCEPT)
            FrameNotifyParent(frame, ACT_EULA_NOTIFY_ACCEPTED, ConstEulaGet(m_territory).version);
        else
            FrameNotifyParent(frame, ACT_EULA_NOTIFY_DECLINED);
    }

private:
    enum : u32 { CHILD_TITLE, CHILD_TEXT, CHILD_ACCEPT, CHILD_DECLINE };

    // Breaks the agreement into lines. They depend on the width of the view, with or without its scroll bar, and on the
    // player's text size.
    void BreakLines() {
        constexpr f32 unlimitedHeight = 100'000;
        const s32 width = CtlViewGetHorzScroll(Child(CHILD_TEXT)).page;
        const std::pair layout{width, FrameGetPixelSize()};
        if (width <= 0 || m_lineLayout == layout)
            return;
        m_lineLayout = layout;
        HFrame list = CtlViewGetContent(Child(CHILD_TEXT));
        FrameSendMessage(list, CTL_FRAME_LIST_CLEAR);
        std::vector<FrameTextLine> lines;
        FrameTextOut measured;
        measured.lines = &lines;
        FrameMeasureText(frame, m_text.c_str(), u32(m_text.size()), {0, 0, f32(width), unlimitedHeight}, 0,
                         FrameOwnStyle, 0, &measured);
        for (u32 i = 0; i < lines.size(); ++i)
            CtlFrameListAddItem(list, 0, i, EulaLineProc, &lines[i]);
    }

    // Loads the agreement. The player can only accept it when its text is displayed.
    void Load() {
        const ConstEulaRecord& agreement = ConstEulaGet(m_territory);
        const u32 language = TextGetLanguage();
        const u32 fileId = agreement.files[language < std::size(agreement.files) ? language : u32(TextEnglish)];
        m_text.clear();
        m_lineLayout = {};
        m_missing.Clear();
        const HandlePtr<HFile> file(fileId ? FileOpenId(fileId, ExeFileLoad) : nullptr);
        if (!file) {
            m_missing.Add(fileId, FILE_USE_REQUESTED);
        } else {
            u32 size;
            if (void* text = FileLoadText(file.get(), &size)) {
                constexpr char16_t byteOrderMark = 0xFEFF;
                m_text.assign(static_cast<const char16_t*>(text), size / sizeof(char16_t));
                FileFreeLoaded(file.get(), text);
                if (m_text.starts_with(byteOrderMark))
                    m_text.erase(0, 1);
            }
        }
        BreakLines();
        Enable(CHILD_ACCEPT, !m_text.empty());
    }

    u32 m_territory = 0;
    std::u16string m_text;
    std::pair<s32, f32> m_lineLayout;             // the width and text size for which the lines were broken
    MissingFiles m_missing{[this](u32) { Load(); }};
};

}  // namespace

intptr_t ActDlgEulaProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiDialog<CDlgEula>(msg, a, b); }
