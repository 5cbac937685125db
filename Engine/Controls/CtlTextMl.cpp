/*
 * Implements static text with markup and clickable links. A string goes from the caption, through
 * an optional rewrite by the owner, to the parser; layout then splits the parsed runs at line ends
 * into pieces. The control draws plain pieces itself, while each link piece gets a child frame
 * that tracks the mouse and sends clicks up to the control, which notifies the owner. Measuring
 * and layout share Arrange, but only layout stores the pieces that drawing uses. y points up, so
 * piece positions are negative until m_top is added.
 */
#include "Engine/Controls/CtlTextMl.h"

#include "Base/rtl/Str.h"
#include "Engine/Controls/CtlCaption.h"
#include "Engine/Controls/CtlInstance.h"
#include "Engine/Controls/CtlMarkup.h"
#include "Engine/Controls/CtlPress.h"
#include "Engine/Controls/CtlText.h"
#include "Engine/Controls/CtlView.h"

#include <algorithm>

using std::u16string;
using std::u16string_view;

namespace {

// Stands for a width or height without limit. It is finite so that it can be added to a
// coordinate: a float near 4,000,000 still has steps of 0.25.
constexpr f32 UNLIMITED = 4e6f;
constexpr u32 LINK_CLICKED = 0x7FFFFFF0;        // sent by the frame of a link; a, b: as in CTL_TEXT_ML_NOTIFY_CLICK

// A part of a line that has the same style, colour and link throughout.
struct Piece {
    u16string text;
    FrameRect rect;                             // relative to the top left corner of the text, so y is negative
    s32       style;
    GrColor   color;
    u32       effects;
    // Also false for the links of a control with CTL_TEXT_ML_REPORT_LINKS, which are drawn as
    // plain text.
    bool      isLink;
    u32       link;
};

// `rect` and `color` are separate from the piece because a link draws in its own client area and
// may use the hover colour, while the control draws plain pieces shifted by m_top.
void DrawPiece(HFrame frame, const Piece& piece, const FrameRect& rect, GrColor color) {
    FrameTextParams params;
    params.text = piece.text.c_str();
    // Only the left, lower and upper edges are used. The right edge is moved far out so that a
    // small difference from the measured width can't cut the text off.
    params.rect = {rect.left, rect.bottom, rect.left + UNLIMITED, rect.top};
    params.flags = FRAME_TEXT_SINGLE_LINE;
    params.style = piece.style;
    params.effects = piece.effects;
    params.color = color;
    FrameAddText(frame, params, FrameTextLayer);
}

struct LinkParam { const Piece* piece; GrColor hoverColor; };       // create parameter of a Link

// A piece of a link. It is a frame of its own, because the text itself ignores the mouse.
class Link {
public:
    explicit Link(const FrameMsg& msg) : m_frame(msg.frame) {}

    intptr_t OnMessage(const FrameMsg& msg, FrameArg a, FrameArg b) {
        switch (msg.message) {
        case FRAME_MSG_CREATE: {
            const auto& param = a.Ref<FrameArg>().Ref<LinkParam>();
            // Copied, because CtlTextMl::Layout replaces its pieces before it destroys the old
            // link frames. A stored pointer would dangle in between.
            m_piece = *param.piece;
            m_hoverColor = param.hoverColor;
            break;
        }
        // IsMouseOver gives the same answer for all pieces of the link, so all of them must be
        // redrawn, not just the one under the mouse.
        case FRAME_MSG_MOUSE_OVER: ForEachPiece([](HFrame piece) { FrameInvalidate(piece); }); break;
        case FRAME_MSG_MOUSE_DOWN: m_isDoubleClick = a.Ref<FrameMouseMsg>().doubleClick; break;
        case FRAME_MSG_CONTENT_BUILT:
            if (a.Ref<FrameContentMsg>().layers & 1u << FrameTextLayer)
                DrawPiece(m_frame, m_piece, a.Ref<FrameContentMsg>().client,
                          IsMouseOver() && IsActive() ? m_hoverColor : m_piece.color);
            break;
        }
        // Runs after the switch, so m_isDoubleClick is already up to date for a mouse down. The
        // second argument is true for a double click or if a modifier key is held.
        if (m_press.OnMessage(msg, a) == CtlPress::CLICKED && IsActive()) {
            const bool isModifierHeld = a.Ref<FrameMouseMsg>().modifiers != 0;
            FrameSendMessage(FrameGetParent(m_frame), LINK_CLICKED, m_piece.link, m_isDoubleClick || isModifierHeld);
        }
        return FrameDefaultProc(msg, a, b);
    }

private:
    // Visits all pieces of this link, which may be on several lines. They are highlighted together.
    template <typename Visit>
    void ForEachPiece(const Visit& visit) const {
        CtlForEachChild(FrameGetParent(m_frame), [&](HFrame piece) {
            if (FrameGetChildId(piece) == m_piece.link)
                visit(piece);
        });
    }
    bool IsMouseOver() const {
        bool isOver = false;
        ForEachPiece([&](HFrame piece) { isOver |= FrameIsMouseOver(piece); });
        return isOver;
    }
    // Returns false in an inactive view.
    bool IsActive() const {
        // Checks every enclosing view, since views can be nested: one inactive view is enough to
        // disable the link. Without any view the link is active.
        for (HFrame ancestor = FrameGetParent(m_frame); ancestor; ancestor = FrameGetParent(ancestor)) {
            if (FrameHasProc(ancestor, CtlViewProc) && !FrameSendMessage(ancestor, CTL_VIEW_IS_ACTIVE))
                return false;
        }
        return true;
    }

    HFrame   m_frame;
    Piece    m_piece;
    GrColor  m_hoverColor = 0;
    CtlPress m_press;
    bool     m_isDoubleClick = false;
};
intptr_t LinkProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return TCtlInstance<Link>::Proc(msg, a, b); }

// Holds the text in three stages: the caption's string, the parsed m_markup and the laid out
// m_pieces. Each is rebuilt from the one before it, so a change to an earlier stage has to run
// through the later ones.
class CtlTextMl {
public:
    // The style is read once, here, and the stored copy is used from then on.
    explicit CtlTextMl(const FrameMsg& msg) : m_frame(msg.frame), m_style(msg.style) {}

    intptr_t OnMessage(const FrameMsg& msg, FrameArg a, FrameArg b) {
        if (m_caption.OnMessage(msg, a))
            OnTextDecoded();
        switch (msg.message) {
        case FRAME_MSG_CREATE:
            FrameSetMouseFlags(m_frame, 0, ~0u);
            m_caption.Set(m_frame, a.Ref<FrameArg>().Ptr<char16_t>());
            break;
        case FRAME_MSG_FONT: UpdateLayout(); break;
        case FRAME_MSG_CLIENT_SIZE: Layout(a.Ref<FrameClientSizeMsg>().Size()); break;
        case FRAME_MSG_MEASURE: {
            FrameSize& size = *a.Ref<FrameMeasureMsg>().size;
            // The returned pieces are dropped: the width offered here may differ from the final
            // one, and m_pieces must keep matching the current link frames.
            Arrange(a.Ref<FrameMeasureMsg>().width, size);
            return 0;
        }
        case FRAME_MSG_CONTENT_BUILT:
            if (a.Ref<FrameContentMsg>().layers & 1u << FrameTextLayer)
                Draw();
            break;
        case LINK_CLICKED: FrameNotifyParent(m_frame, CTL_TEXT_ML_NOTIFY_CLICK, a, b); return 0;
        case CTL_TEXT_ML_REFRESH: m_caption.Refresh(m_frame); return 0;
        case CTL_TEXT_ML_GET_LINK_TEXT:
            CtlAnswerText(a.Ref<CtlTextMlLinkText>().text, GetLinkText(a.Ref<CtlTextMlLinkText>().id));
            return 0;
        case CTL_TEXT_ML_GET: CtlAnswerText(a, m_markup.text); return 0;
        case CTL_TEXT_ML_GET_ENCODED: return CtlAnswer(b, reinterpret_cast<intptr_t>(m_caption.Encoded().c_str()));
        // Colours and effects are copied into the pieces and link frames by Layout, so a change
        // needs a new layout, not just a redraw.
        case CTL_TEXT_ML_SET_LINK_COLOR: m_linkColor = a.Ref<GrColor>(); UpdateLayout(); return 0;
        case CTL_TEXT_ML_SET_LINK_EFFECTS: m_linkEffects = a.U32(); UpdateLayout(); return 0;
        case CTL_TEXT_ML_SET_HOVER_COLOR: m_hoverColor = a.Ref<GrColor>(); UpdateLayout(); return 0;
        case CTL_TEXT_ML_SET_COLOR: m_color = a.Ref<GrColor>(); UpdateLayout(); return 0;
        // Takes effect when the next string is decoded. Text that is already parsed stays as it
        // is.
        case CTL_TEXT_ML_SET_REWRITE: m_isRewritable = bool(a); return 0;
        case CTL_TEXT_ML_SET_EFFECTS: m_effects = a.U32(); UpdateLayout(); return 0;
        case CTL_TEXT_ML_SET:
            // Drops the old text at once, so the control is laid out as empty until the new string
            // is decoded.
            m_markup = {};
            m_caption.Set(m_frame, a.Ptr<char16_t>());
            UpdateLayout();
            return 0;
        }
        return FrameDefaultProc(msg, a, b);
    }

private:
    void UpdateLayout() {
        FrameInvalidateLayout(m_frame);
        FrameUpdateSize(m_frame);
    }

    // The owner may rewrite the text before it is displayed.
    void OnTextDecoded() {
        u16string text = m_caption.Text();
        if (m_isRewritable) {
            TArray<char16_t> buffer;
            CtlAnswerText(&buffer, text);
            FrameNotifyParent(m_frame, CTL_TEXT_ML_NOTIFY_REWRITE, &buffer);
            // The owner may have destroyed the control in response. Then nothing is parsed or laid
            // out.
            if (!FrameIsValid(m_frame))
                return;
            // The text ends at the first null character, or at the end of the buffer if there is
            // none.
            text.assign(buffer.begin(), std::ranges::find(buffer, u'\0'));
        }
        // Parsed after the rewrite, so markup that the owner inserts takes effect.
        m_markup = CtlMarkupParse(text);
        UpdateLayout();
        if (m_style & CTL_TEXT_ML_REPORT_LINKS)
            ReportLinks();
        // Checked again, because the owner is also called by ReportLinks.
        if (FrameIsValid(m_frame))
            FrameNotifyParent(m_frame, CTL_TEXT_ML_NOTIFY_SHOWN, 0);
    }

    template <typename Visit>
    void ForEachRun(const Visit& visit) const {
        for (const CtlMarkupRun& run : m_markup.runs)
            visit(run, u16string_view(m_markup.text).substr(run.start, run.length));
    }

    // A link can consist of several runs, for example if its colour changes in the middle, so
    // their texts are joined. An unknown id gives an empty string.
    u16string GetLinkText(u32 id) const {
        u16string text;
        ForEachRun([&](const CtlMarkupRun& run, u16string_view runText) {
            if (run.isLink && run.link == id)
                text += runText;
        });
        return text;
    }

    // Notifies the owner of all links with their text.
    void ReportLinks() {
        // `texts` and `ids` run in parallel, with one entry for each run of a link.
        std::vector<u16string> texts;
        std::vector<u32> ids;
        ForEachRun([&](const CtlMarkupRun& run, u16string_view runText) {
            if (!run.isLink)
                return;
            ids.push_back(run.link);
            texts.emplace_back(runText);
        });
        // The links contain pointers into `texts`, so it must be complete: its strings move while it grows.
        std::vector<CtlTextMlLink> links;
        for (size_t i = 0; i < ids.size(); ++i)
            links.push_back({ids[i], texts[i].c_str()});
        // The report points to local data, so the owner can use it only during the notification
        // and must copy what it wants to keep. Without links no notification is sent.
        const CtlTextMlLinks report{u32(links.size()), links.data()};
        if (!links.empty())
            FrameNotifyParent(m_frame, CTL_TEXT_ML_NOTIFY_LINKS, &report);
    }

    // Returns the alignment for the text functions. The style has bits of this control and of CtlText.
    u32 GetAlignment() const {
        // Vertical alignment is left out because Layout applies it through m_top.
        u32 alignment = 0;
        if (m_style & CTL_TEXT_ML_CENTRE)
            alignment |= FRAME_TEXT_CENTRE;
        if (m_style & CTL_TEXT_RIGHT)
            alignment |= FRAME_TEXT_RIGHT;
        // The cast avoids combining two different enum types, which C++20 deprecates.
        if (m_style & (CTL_TEXT_ML_SINGLE_LINE | u32(CTL_TEXT_SINGLE_LINE)))
            alignment |= FRAME_TEXT_SINGLE_LINE;
        return alignment;
    }

    // Lays out the text and splits its lines into pieces. `size` receives the size of the text. y is 0 at the top of the
    // text and negative below it.
    std::vector<Piece> Arrange(f32 width, FrameSize& size) const {
        std::vector<FrameTextLine> lines;
        FrameRect bounds;
        FrameTextOut out;
        out.lines = &lines;
        out.bounds = &bounds;
        FrameTextParams params;
        params.text = m_markup.text.c_str();
        // The upper edge is at 0 and the lower edge far below, so only the width limits the text.
        params.rect = {0, -UNLIMITED, width, 0};
        params.flags = GetAlignment();
        params.effects = m_effects;
        params.out = &out;
        params.parts = m_markup.styles;
        FrameLayoutText(m_frame, params);

        std::vector<Piece> pieces;
        for (const FrameTextLine& line : lines)
            SplitLine(line, pieces);
        // The lower edge of the last line gives the height: if it is at -36, the text is 36 high.
        // Without lines the size is zero.
        size = lines.empty() ? FrameSize{} : FrameSize{bounds.Width(), -lines.back().rect.bottom};
        return pieces;
    }

    // Divides a line into pieces: the parts of the markup's runs that are on this line. Their fonts can have different
    // heights, but all pieces have the same lower edge.
    void SplitLine(const FrameTextLine& line, std::vector<Piece>& pieces) const {
        // line.text points into m_markup.text, so the difference is the line's offset there, in
        // the same units as the runs.
        const size_t lineStart = size_t(line.text - m_markup.text.c_str());
        const size_t lineEnd = lineStart + line.drawn;
        f32 x = line.rect.left;
        for (const CtlMarkupRun& run : m_markup.runs) {
            // Intersects the run with the line. For a line from 10 to 25 and a run from 20 to 30,
            // the piece is 20 to 25; a following line that starts at 25 gets the rest. An empty
            // intersection is skipped.
            const size_t pieceStart = std::max(lineStart, run.start);
            const size_t pieceEnd = std::min(lineEnd, run.start + run.length);
            if (pieceStart >= pieceEnd)
                continue;
            const bool isLink = run.isLink && !(m_style & CTL_TEXT_ML_REPORT_LINKS);
            const u32 effects = isLink ? m_linkEffects : m_effects;
            const u16string text = m_markup.text.substr(pieceStart, pieceEnd - pieceStart);
            // Measured with the style and effects it is drawn with, because the next piece starts
            // where this one ends: from x = 10, widths of 30 and 20 give 10 to 40 and 40 to 60.
            const f32 width = CtlTextWidth(m_frame, text, run.style, effects);
            const f32 height =
                run.style == FrameOwnStyle ? FrameGetFontHeight(m_frame) : FrameGetFontIdHeight(u32(run.style));
            const GrColor defaultColor = isLink ? m_linkColor : m_color;
            // A colour from the markup wins over the control's colours, even for a link; 0 means
            // the run has none.
            const GrColor color = run.color ? run.color : defaultColor;
            const FrameRect rect = {x, line.rect.bottom, x + width, line.rect.bottom + height};
            pieces.push_back({text, rect, run.style, color, effects, isLink, run.link});
            x += width;
        }
    }

    // Places the pieces, and creates a frame for each piece of a link.
    void Layout(FrameSize size) {
        FrameSize textSize;
        m_pieces = Arrange(size.width, textSize);
        // m_top is the y of the text's upper edge. y points up.
        if (m_style & CTL_TEXT_MIDDLE)
            m_top = size.height - (size.height - textSize.height) / 2;
        else if (m_style & CTL_TEXT_BOTTOM)
            m_top = textSize.height;
        else
            m_top = size.height;
        FrameDestroyChildren(m_frame);
        for (const Piece& piece : m_pieces) {
            if (!piece.isLink)
                continue;
            const LinkParam param{&piece, m_hoverColor};
            // Pieces of the same link share its id as their child id, which is how
            // Link::ForEachPiece finds them.
            const HFrame link = FrameCreate(m_frame, 0, piece.link, LinkProc, &param);
            FrameSetRect(link, {piece.rect.left, piece.rect.bottom + m_top}, piece.rect.Size());
        }
        FrameInvalidate(m_frame);
    }

    void Draw() const {
        for (const Piece& piece : m_pieces) {
            // Link pieces are left to their own frames; drawing them here too would show them
            // twice.
            if (!piece.isLink)
                DrawPiece(m_frame, piece,
                          {piece.rect.left, piece.rect.bottom + m_top, piece.rect.right, piece.rect.top + m_top},
                          piece.color);
        }
    }

    HFrame     m_frame;
    u32        m_style;
    CtlCaption m_caption;
    CtlMarkup  m_markup;
    std::vector<Piece> m_pieces;
    f32        m_top = 0;                       // y of the first line's upper edge
    GrColor    m_color = 0, m_linkColor = 0xFFFFEAB8, m_hoverColor = 0xFFFFF5DF;
    u32        m_effects = 0, m_linkEffects = 0;
    bool       m_isRewritable = false;
};

} // namespace

intptr_t CtlTextMlProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return TCtlInstance<CtlTextMl>::Proc(msg, a, b); }

// Prefixes the text with its length in char16_t units, not in characters: "abc" becomes
// "<quote=3>abc". Empty text stays empty, without a tag.
std::u16string CtlTextMlQuote(std::u16string_view text) {
    return text.empty() ? u"" : StrFormatW(u"<quote=%u>", u32(text.size())).append(text);
}

void CtlTextMlGetLinkText(HFrame text, u32 id, TArray<char16_t>& linkText) {
    // The query carries the address of the caller's array, which the control fills while handling
    // the message.
    const CtlTextMlLinkText query{id, &linkText};
    FrameSendMessage(text, CTL_TEXT_ML_GET_LINK_TEXT, &query);
}
