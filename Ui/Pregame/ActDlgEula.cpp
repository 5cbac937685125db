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

// A line of the agreement. The whole text wouldn't fit into a single frame's content.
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

class CDlgEula : public CUiPage {
public:
    static constexpr UiBase BASE = UI_DIALOG;
    void OnCreate(FrameArg param) override {
        enum : u32 { TEXT_TITLE = 82, TEXT_ACCEPT = 83, TEXT_DECLINE = 84 };
        m_territory = param.U32();
        ASSERT(m_territory < ConstEulaCount);
        FrameSetFont(AddText(CHILD_TITLE, TextEncodeId(TEXT_TITLE), 0, u"TxtTitle"), UI_FONT_HEADING);
        const CtlContent list = {0, CtlFrameListProc, {}};
        FrameCreate(frame, CTL_VIEW_VERTICAL, CHILD_TEXT, UiViewProc, &list, u"TxtEula");
        AddButton(CHILD_ACCEPT, TEXT_ACCEPT, CTL_BTN_DEFAULT, u"BtnAccept");
        AddButton(CHILD_DECLINE, TEXT_DECLINE, CTL_BTN_CANCEL, u"BtnDecline");
        FrameApplyForm(frame, u"ActDlgEula");
        Load();
    }
    void OnLanguageChanged(const FrameLanguageMsg&) override { Load(); }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(CHILD_TEXT, CTL_VIEW_NOTIFY_CONTENT))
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
        const s32 visibleWidth = CtlViewGetHorzScroll(Child(CHILD_TEXT)).page;
        const std::pair layout{visibleWidth, FrameGetPixelSize()};
        if (visibleWidth <= 0 || m_lineLayout == layout)
            return;
        m_lineLayout = layout;
        std::vector<FrameTextLine> lines;
        FrameTextOut result;
        result.lines = &lines;
        const FrameRect area = {0, 0, f32(visibleWidth), unlimitedHeight};
        FrameMeasureText(frame, m_text.c_str(), u32(m_text.size()), area, 0, FrameOwnStyle, 0, &result);
        HFrame list = CtlViewGetContent(Child(CHILD_TEXT));
        FrameSendMessage(list, CTL_FRAME_LIST_CLEAR);
        for (u32 i = 0; i < lines.size(); ++i)
            CtlFrameListAddItem(list, 0, i, UiCtlInstance<CEulaLine>, &lines[i]);
    }

    // Loads the agreement, or requests its file if that has to be downloaded first. The player can only accept the
    // agreement when its text is displayed.
    void Load() {
        const u32 fileId = GetFileId();
        m_text.clear();
        m_lineLayout = {};
        m_missing.Clear();
        const HandlePtr<HFile> file(fileId ? FileOpenId(fileId, ExeFileLoad) : nullptr);
        if (file)
            m_text = ReadText(file.get());
        else if (fileId)
            m_missing.Add(fileId, FILE_USE_REQUESTED);
        BreakLines();
        Enable(CHILD_ACCEPT, !m_text.empty());
    }
    // Returns the file with the agreement in the player's language. If there is none, it is in English.
    u32 GetFileId() const {
        const ConstEulaRecord& agreement = ConstEulaGet(m_territory);
        const u32 language = TextGetLanguage();
        return agreement.files[language < std::size(agreement.files) ? language : u32(TextEnglish)];
    }
    // Returns the text without its byte order mark. If the file can't be read, the text is empty.
    static std::u16string ReadText(HFile file) {
        constexpr char16_t byteOrderMark = 0xFEFF;
        u32 size;
        void* data = FileLoadText(file, &size);
        if (!data)
            return {};
        std::u16string text(static_cast<const char16_t*>(data), size / sizeof(char16_t));
        FileFreeLoaded(file, data);
        if (text.starts_with(byteOrderMark))
            text.erase(0, 1);
        return text;
    }

    u32 m_territory = 0;
    std::u16string m_text;
    std::pair<s32, f32> m_lineLayout;             // the width and text size for which the lines were broken
    MissingFiles m_missing{[this](u32) { Load(); }};      // called when the file has been downloaded
};

}  // namespace

intptr_t ActDlgEulaProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CDlgEula>(msg, a, b); }
