#include "Base/Platform/Cmd.h"
#include "Base/Platform/OsCmd.h"
#include "Base/Platform/OsPath.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Str.h"
#include "Host/HostFile.h"

#include <algorithm>
#include <string>
#include <vector>

using std::u16string;
using std::u16string_view;

static constexpr u32 PARSER_KEY = HandleKey("\0cmd");
static constexpr u16string_view GROUP_SEPARATORS = u" \"\t\r\n\x1A-/=:+";
static constexpr u32 MAX_NESTED_FILES = 8;

// One of the words may be a password, so none of them is left behind in memory.
struct CmdText : u16string {
    using u16string::u16string;
    CmdText() = default;
    CmdText(const CmdText&) = default;
    CmdText& operator=(const CmdText&) = default;
    ~CmdText() { explicit_bzero(data(), size() * sizeof(char16_t)); }
};

class CCmdParser : public CRefObject {
public:
    struct Option {
        u32 type, id;
        u16string word;
        u32 number;             // a switch, an integer or the bits of a float
        CmdText text;

        u32 Kind() const { return type & 0xFF; }
        u32 ValueType() const { return type & 0xFF00; }
        bool DefaultSwitch() const { return type & CmdDefaultOn; }
    };

    CCmdParser(const CmdDefinition* definitions, u32 count) {
        for (const CmdDefinition& definition : std::span(definitions, count)) {
            const u32 kind = definition.type & 0xFF;
            ASSERT((definition.word != nullptr) == (kind == CmdNamed));
            ASSERT((definition.type & 0xFF00) <= CmdUnsigned);
            m_options.push_back({definition.type, definition.id, definition.word ? definition.word : u"",
                                 (definition.type & CmdDefaultOn) != 0, {}});
        }
        for (const u32 wanted : {CmdRequired, CmdOptional}) {
            for (Option& option : m_options) {
                if (option.Kind() != CmdNamed && (option.Kind() == CmdRequired) == (wanted == CmdRequired))
                    m_positional.push_back(&option);
            }
        }
    }

    const Option& Find(u32 id) const {
        const auto found =
            std::find_if(m_options.begin(), m_options.end(), [&](const Option& o) { return o.id == id; });
        ASSERT(found != m_options.end());
        return *found;
    }

    bool Parse(const CmdProcs& procs, const char16_t* text) {
        m_procs = procs;
        m_pending = nullptr;
        m_positionalTaken = 0;
        m_files.clear();
        if (!ParseText(text))
            return false;
        const auto required =
            std::count_if(m_options.begin(), m_options.end(), [](const Option& o) { return o.Kind() == CmdRequired; });
        return m_positionalTaken >= u32(required) || Fail(CmdError::TooFewArguments, u"");
    }

private:
    bool Fail(CmdError error, u16string_view argument, u16string_view value = {}) const {
        static const char16_t* const texts[] = {u"Invalid argument: %s", u"Invalid file: %s",
                                                u"Argument %s invalid value: %s", u"Too few arguments",
                                                u"Too many arguments: %s"};
        if (m_procs.error) {
            const u16string argumentText(argument), valueText(value);
            const u16string message = StrFormatW(texts[u32(error)], argumentText.c_str(), valueText.c_str());
            m_procs.error(message.c_str(), error, argumentText.c_str(), valueText.c_str(), m_procs.user);
        }
        return false;
    }

    bool ParseText(const char16_t* text) {
        for (;;) {
            constexpr size_t longestPassword = 512;         // is never moved while it grows
            TArray<char16_t> token;
            token.Reserve(longestPassword);
            const bool isThere = StrTokenArrayW(&text, token, OsCmdSeparators);
            const CmdText word(token.Data());
            explicit_bzero(token.Data(), token.Count() * sizeof(char16_t));
            if (!isThere)
                return true;
            if (!ParseToken(word))
                return false;
        }
    }

    bool ParseToken(const u16string& token) {
        if (m_pending) {
            SetValue(*std::exchange(m_pending, nullptr), token);
            return true;
        }
        if ((token.starts_with(u'-') || token.starts_with(u'/')) && ParseGroup(token))
            return true;
        if (token.starts_with(u'@'))
            return ParseFile(token.substr(1));
        if (m_positionalTaken < m_positional.size()) {
            SetValue(*m_positional[m_positionalTaken++], token);
            return true;
        }
        return (m_procs.extraArgument && m_procs.extraArgument(token.c_str(), m_procs.user)) ||
               Fail(CmdError::TooManyArguments, token);
    }

    // The words behind a dash or slash.
    bool ParseGroup(u16string_view group) {
        for (;;) {
            group.remove_prefix(std::min(group.find_first_not_of(GROUP_SEPARATORS), group.size()));
            if (group.empty())
                return true;
            const size_t pieceEnd = std::min(group.find_first_of(GROUP_SEPARATORS), group.size());
            u16string_view piece = group.substr(0, pieceEnd);
            group.remove_prefix(pieceEnd);

            Option* option = nullptr;
            while (!piece.empty()) {
                size_t length = 0;
                Option* next = Match(piece, option ? u16string_view(option->word) : u16string_view(), length);
                if (!next)
                    return Fail(CmdError::InvalidArgument, piece);
                option = next;
                piece.remove_prefix(length);
                if (piece.empty() || option->ValueType() != CmdSwitch)
                    break;
                option->number = !option->DefaultSwitch();
            }
            const char16_t behind = group.empty() ? u'\0' : group[0];
            if (behind == u'=' || behind == u':') {
                SetValue(*option, group.substr(1));
                return true;
            }
            if (option->ValueType() != CmdSwitch) {
                if (piece.empty())
                    m_pending = option;
                else
                    SetValue(*option, piece);
            } else if (behind == u'+' || behind == u'-') {
                SetValue(*option, group.substr(0, 1));
                group.remove_prefix(1);
            } else {
                option->number = !option->DefaultSwitch();
            }
        }
    }

    // The option whose word begins the text, when the first characters of the previous word are put before it: as many
    // as possible. length is what the option takes of the text.
    Option* Match(u16string_view text, u16string_view previous, size_t& length) {
        for (size_t shared = previous.size();; --shared) {
            Option* best = nullptr;
            for (Option& option : m_options) {
                const u16string_view word = option.word;
                if (option.Kind() != CmdNamed || word.size() <= shared || word.size() - shared > text.size() ||
                    !IsEqual(option, word.substr(0, shared), previous.substr(0, shared)) ||
                    !IsEqual(option, word.substr(shared), text.substr(0, word.size() - shared)))
                    continue;
                if (!best || word.size() >= best->word.size())
                    best = &option;
            }
            if (best) {
                length = best->word.size() - shared;
                return best;
            }
            if (!shared)
                return nullptr;
        }
    }

    static bool IsEqual(const Option& option, u16string_view a, u16string_view b) {
        return option.type & CmdCaseSensitive ? a == b : StrCompareNIW(a.data(), b.data(), a.size()) == 0;
    }

    void SetValue(Option& option, u16string_view value) {
        const CmdText text(value);
        const char16_t* end = text.c_str();
        switch (option.ValueType()) {
        case CmdSwitch:
            if (text.empty())
                option.number = !option.DefaultSwitch();
            else if (text[0] == u'+' || text[0] == u'-')
                option.number = text[0] == u'+';
            else
                Fail(CmdError::InvalidValue, option.word, text);
            return;
        case CmdString:
            option.text = text;
            return;
        case CmdFloat:    option.number = std::bit_cast<u32>(StrParseFloatW(text.c_str(), &end)); break;
        case CmdSigned:   option.number = u32(StrParseIntW(text.c_str(), &end)); break;
        case CmdUnsigned: option.number = StrParseUintW(text.c_str(), &end); break;
        }
        if (*end || text.empty())
            Fail(CmdError::InvalidValue, option.word, text);
    }

    bool ParseFile(const u16string& name) {
        char16_t path[OsPathMax];
        if (!OsPathGetFull(path, name.c_str(), OsPathMax) || !MayRead(path))
            return Fail(CmdError::InvalidFile, name);
        const HandlePtr<HFile> file(FileOpen(path, ExeFileLoad | ExeFileShared));
        if (!file)
            return Fail(CmdError::InvalidFile, name);
        u32 size;
        void* loaded = FileLoadText(file.get(), &size);
        const u16string text(static_cast<const char16_t*>(loaded) + 1, size / sizeof(char16_t) - 1);  // behind its mark
        FileFreeLoaded(file.get(), loaded);
        m_files.push_back(path);
        const bool done = ParseText(text.c_str());
        m_files.pop_back();
        return done;
    }

    // A file that is being read already would never end, and nobody writes a megabyte of options.
    bool MayRead(const char16_t* path) const {
        constexpr u64 sizeMax = 1024 * 1024;
        HostFileInfo info;
        return m_files.size() < MAX_NESTED_FILES && std::find(m_files.begin(), m_files.end(), path) == m_files.end() &&
               HostPathGetInfo(path, info) && info.size <= sizeMax;
    }

    std::vector<Option> m_options;
    std::vector<Option*> m_positional;      // required ones first

    // Of the parse under way.
    CmdProcs m_procs;
    Option* m_pending = nullptr;            // its value is the next word
    u32 m_positionalTaken = 0;
    std::vector<u16string> m_files;
};

HCmdParser CmdParserCreate(const CmdDefinition* definitions, u32 count) {
    return HandleCreate(new CCmdParser(definitions, count), "HCmdParser", PARSER_KEY);
}

static CCmdParser& Get(HCmdParser parser) {
    CCmdParser* object = HandleGet(parser, PARSER_KEY);
    ASSERT(object);
    return *object;
}

bool CmdParse(HCmdParser parser, const CmdProcs& procs, const char16_t* text) {
    return Get(parser).Parse(procs, text ? text : OsCmdGetOptions());
}

bool CmdGetSwitch(HCmdParser parser, u32 id) {
    return Get(parser).Find(id).number;
}

u32 CmdGetUnsigned(HCmdParser parser, u32 id) {
    return Get(parser).Find(id).number;
}

f32 CmdGetFloat(HCmdParser parser, u32 id) {
    return std::bit_cast<f32>(Get(parser).Find(id).number);
}

const char16_t* CmdGetString(HCmdParser parser, u32 id) {
    return Get(parser).Find(id).text.c_str();
}
