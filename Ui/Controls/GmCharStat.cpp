/*
 * Shows numbers of the player's character: one control is a line with a counter's name and value,
 * the other a tooltip about an attribute's rank and the points gained or spent by changing it.
 * Both keep a key instead of the values, and read the values again when a message reports a
 * change. Each creates its text child in OnCreate before filling it, because the later handlers
 * write to that child. The counter line also registers a tooltip object, which composes its text
 * on request and tells which changes make it outdated.
 */
#include "Ui/Controls/GmCharStat.h"
#include "Base/rtl/Log.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Game/Client/ChCliAttrib.h"
#include "Game/Client/ChCliCounter.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/MsCli.h"
#include "Game/Const/ConstAttrib.h"
#include "Ui/Controls/UiCtlLabels.h"
#include "Ui/Controls/UiTip.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiSkin.h"

namespace {

enum : u32 {
    TEXT_BREAK = 2,
    TEXT_UNKNOWN = 3,
    TEXT_RANK = 707,
    TEXT_RANK_CHANGED = 708,
    TEXT_LOWER = 709,
    TEXT_CANNOT_LOWER_HERE = 710,
    TEXT_RAISE = 711,
    TEXT_POINTS_MISSING = 712,
    TEXT_LEVEL = 768,
    TEXT_LEVEL_TIP = 769,
    TEXT_SKILL_POINTS = 772,
    TEXT_SKILL_POINTS_TIP = 773,
};

// Adds a paragraph to an encoded string, which is null before the first one. There is an empty line between paragraphs.
const char16_t* AppendParagraph(const char16_t* text, u32 id, TextArgs args) {
    if (!text)
        return TextEncodeIdArgs(id, args);
    // The first break ends the previous paragraph's last line, the second leaves the empty line.
    text = TextAppendId(text, TEXT_BREAK);
    text = TextAppendId(text, TEXT_BREAK);
    return TextAppendIdArgs(text, id, args);
}

// Rebuilds its whole text on each refresh. The paragraphs come in a fixed order, rank, lowering,
// raising, whichever of the flags are set.
class AttributeTip : public CUiPage {
public:
    static constexpr UiBase BASE = {UiCtlTipProc};
    static constexpr auto Messages() {
        // Free points matter too, because the paragraph about raising says how many are lacking.
        // Refresh doesn't look at which attribute has changed, so a change to another one also
        // rebuilds the text.
        return UiMessages{
            On<&AttributeTip::Refresh>(UI_MSG_ATTRIBUTE_FREE_POINTS, UI_MSG_ATTRIBUTE_CHANGED),
        };
    }

    void OnCreate(FrameArg key) override {
        // Copies the key, since refreshes need it long after the creation message has been
        // handled.
        m_key = key.Ref<AttribKey>();
        UiIgnoreMouse(FrameCreate(frame, FRAME_STYLE_FILL | FRAME_STYLE_RESIZE_PARENT, 0, CtlTextMlProc));
        Refresh();
    }
    void OnMeasure(const FrameMeasureMsg& measure) override {
        *measure.size = FrameGetDesiredSize(Child(0), {std::min(measure.width, 400.f), measure.height});
    }

    // Shows a paragraph for each ATTRIB_TIP_ flag in the style. If none is set, shows the attribute's name and
    // description.
    void Refresh() {
        // Must come before the entry is read. Without the agent's attributes, the tooltip keeps
        // the text it had.
        if (!CharCliAttribHasAgent(m_key.agent))
            return;
        const AttributeEntry& entry = CharCliAttribGetEntry(m_key.agent, m_key.attribute);
        const char16_t* attributeName = TextEncodeId(ConstAttribGetName(m_key.attribute));
        const TextArg name = {TextEncoded1, attributeName};
        const char16_t* text = nullptr;
        if (HasStyle(ATTRIB_TIP_RANK))
            text = AppendRank(text, entry, name);
        if (HasStyle(ATTRIB_TIP_LOWER))
            text = AppendLowering(text, entry, name);
        if (HasStyle(ATTRIB_TIP_RAISE))
            text = AppendRaising(text, entry, name);
        // Still null, so no flag has added a paragraph. A single break puts the description on the
        // line right below the name.
        if (!text) {
            text = TextAppendId(attributeName, TEXT_BREAK);
            text = TextAppendId(text, ConstAttribGetDescription(m_key.attribute));
        }
        CtlTextMlSetText(Child(0), text);
    }

private:
    static const char16_t* AppendRank(const char16_t* text, const AttributeEntry& entry, const TextArg& name) {
        const u32 rank = u32(entry.rank);
        // The effective rank is signed and can't be cast as it is: -1 would become 4294967295. The
        // limit also applies to the comparison below, so rank 0 with an effective rank of -1
        // counts as unchanged, while rank 2 with -1 is shown as changed, with the numbers 2 and 0.
        const u32 effectiveRank = u32(std::max(entry.effectiveRank, 0));
        const u32 id = effectiveRank == rank ? TEXT_RANK : TEXT_RANK_CHANGED;
        return AppendParagraph(text, id, {{TextNum1, rank}, {TextNum2, effectiveRank}, name});
    }
    // Says how many points the player gets back for lowering the attribute by one rank.
    static const char16_t* AppendLowering(const char16_t* text, const AttributeEntry& entry, const TextArg& name) {
        const u32 rank = u32(entry.rank);
        // Rank 5 gives 4. Rank 0 gives 0, where a plain subtraction would wrap around to
        // 4294967295.
        const u32 lowerRank = std::max(rank, 1u) - 1;
        text = AppendParagraph(text, TEXT_LOWER,
                               {{TextNum1, entry.refund}, {TextNum2, rank}, {TextNum3, lowerRank}, name});
        // The refund is shown even where lowering isn't possible; this paragraph then follows it.
        if (!AttribCanLowerHere())
            text = AppendParagraph(text, TEXT_CANNOT_LOWER_HERE, {});
        return text;
    }
    // Says how many points the next rank costs, and how many of them the player lacks.
    const char16_t* AppendRaising(const char16_t* text, const AttributeEntry& entry, const TextArg& name) const {
        const u32 rank = u32(entry.rank);
        text =
            AppendParagraph(text, TEXT_RAISE, {{TextNum1, entry.cost}, {TextNum2, rank}, {TextNum3, rank + 1}, name});
        const u32 freePoints = CharCliAttribGetFreePoints(m_key.agent);
        // The condition also keeps the unsigned subtraction from wrapping around. With a cost of 7
        // and 4 free points, 3 are missing; with 7 or more, the paragraph is left out.
        if (freePoints < entry.cost)
            text = AppendParagraph(text, TEXT_POINTS_MISSING, {{TextNum1, entry.cost - freePoints}, name});
        return text;
    }

    AttribKey m_key = {};
};

// The tooltip of a CounterStat.
class CounterTip : public UiTipObject {
public:
    explicit CounterTip(const UiTipSource& source) : m_counter(source.id) {}
    const char16_t* GetText() override {
        if (m_counter == COUNTER_LEVEL)
            return TextEncodeId(TEXT_LEVEL_TIP);
        if (m_counter != COUNTER_SKILL_POINTS)
            return TextEncodeId(TEXT_UNKNOWN);
        const u32 earned = CharCliGetCounter(COUNTER_SKILL_POINTS_TOTAL);
        // Unspent points are limited to the earned ones, so that the difference, the points
        // already spent, can't drop below 0. With 10 earned and 3 unspent, it is 7; if the
        // counters read 10 and 12, it is 0.
        const u32 unspent = std::min(earned, CharCliGetCounter(COUNTER_SKILL_POINTS));
        return TextEncodeIdArgs(TEXT_SKILL_POINTS_TIP, {{TextNum1, earned - unspent}, {TextNum2, earned}});
    }
    void CollectEvents(std::vector<u32>& events) override { events.push_back(UI_MSG_COUNTER_CHANGED); }
    // The text about skill points depends on two counters.
    bool IsInvalidatedBy(const FrameMsg& msg, FrameArg a, FrameArg) override {
        // The other texts contain no numbers, so a changed counter never makes them outdated.
        if (msg.message != UI_MSG_COUNTER_CHANGED || m_counter != COUNTER_SKILL_POINTS)
            return false;
        const u32 changedCounter = UI_MSG_COUNTER_CHANGED.Read(a);
        return changedCounter == COUNTER_SKILL_POINTS || changedCounter == COUNTER_SKILL_POINTS_TOTAL;
    }

private:
    u32 m_counter;
};

// A line with the name and the value of one of the character's counters. Create parameter: the counter.
class CounterStat : public CUiPage {
public:
    static constexpr auto Messages() { return UiMessages{On<&CounterStat::OnCounterChanged>(UI_MSG_COUNTER_CHANGED)}; }

    void OnCreate(FrameArg counter) override {
        m_counter = counter.U32();
        // A counter without a name here is logged as an error, but still gets a working line, with
        // the placeholder as its name.
        u32 name = TEXT_UNKNOWN;
        if (m_counter == COUNTER_LEVEL)
            name = TEXT_LEVEL;
        else if (m_counter == COUNTER_SKILL_POINTS)
            name = TEXT_SKILL_POINTS;
        else
            LogPrintf(LOG_ERROR, "GmCharStat has no name for stat %u.", m_counter);
        m_line = FrameCreate(frame, FRAME_STYLE_FILL | FRAME_STYLE_RESIZE_PARENT, 0, UiCtlStatProc);
        FrameSendMessage(m_line, UI_STAT_SET_NAME, TextEncodeId(name));
        UiTipSetObject(m_line, {UiTipMake<CounterTip>, m_counter});
        // Shows the initial value by acting as if the counter had just changed. This needs both
        // m_counter and m_line to be set.
        OnCounterChanged(m_counter);
    }
    void OnMeasure(const FrameMeasureMsg& measure) override { UiCtlMeasureChild(frame, 0, measure); }
    void OnCounterChanged(u32 counter) {
        // The message is sent for other counters as well.
        if (counter != m_counter)
            return;
        FrameSendMessage(m_line, UI_STAT_SET_NUMBER, CharCliGetCounter(m_counter));
    }

private:
    HFrame m_line = 0;
    u32    m_counter = 0;
};

}  // namespace

// In an outpost the answer is always yes; in any other type of instance, the state bit decides.
bool AttribCanLowerHere() { return MsCliGetInstanceType() == MS_OUTPOST || MsCliGetStateBit0(); }

intptr_t GmCharStatProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CounterStat>(msg, a, b); }
intptr_t GmTipCharAttribProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<AttributeTip>(msg, a, b);
}
