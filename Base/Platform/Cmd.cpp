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
// These characters separate options within one word, such as "-noui/fps=60".
static constexpr u16string_view GROUP_SEPARATORS = u" \"\t\r\n\x1A-/=:+";
static constexpr u32 MAX_NESTED_FILES = 8;
static constexpr u32 KIND_MASK = 0xFF, VALUE_TYPE_MASK = 0xFF00;        // the parts of CmdDefinition::type

// A string that is wiped from memory when it is destroyed, because any word may be a password.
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
        u32 number;             // the value of a switch or integer, or the bits of a float
        CmdText text;

        u32 Kind() const { return type & KIND_MASK; }
        u32 ValueType() const { return type & VALUE_TYPE_MASK; }
        bool IsOnByDefault() const { return type & CmdDefaultOn; }
    };

    CCmdParser(const CmdDefinition* definitions, u32 count) {
        for (const CmdDefinition& definition : std::span(definitions, count)) {
            const u32 kind = definition.type & KIND_MASK;
            ASSERT((definition.word != nullptr) == (kind == CmdNamed));
            ASSERT((definition.type & VALUE_TYPE_MASK) <= CmdUnsigned);
            m_options.push_back({definition.type, definition.id, definition.word ? definition.word : u"",
                                 (definition.type & CmdDefaultOn) != 0, {}});
        }
        // Required arguments come first.
        for (const u32 kind : {CmdRequired, CmdOptional}) {
            for (Option& option : m_options) {
                if (option.Kind() == kind)
                    m_positional.push_back(&option);
            }
        }
    }

    const Option& GetOption(u32 id) const {
        const auto found =
            std::find_if(m_options.begin(), m_options.end(), [&](const Option& o) { return o.id == id; });
        ASSERT(found != m_options.end());
        return *found;
    }

    bool Parse(const CmdProcs& procs, const char16_t* text) {
        m_procs = procs;
        m_optionWithoutValue = nullptr;
        m_positionalCount = 0;
        m_openFiles.clear();
        if (!ParseText(text))
            return false;
        const auto required =
            std::count_if(m_options.begin(), m_options.end(), [](const Option& o) { return o.Kind() == CmdRequired; });
        return m_positionalCount >= u32(required) || Fail(CmdError::TooFewArguments, u"");
    }

private:
    bool Fail(CmdError error, u16string_view argument, u16string_view value = {}) const {
        // In the order of CmdError.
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
            // Reserve enough space for a password. If the buffer had to grow, a copy of the password would stay in
            // memory.
            constexpr size_t passwordCapacity = 512;
            TArray<char16_t> word;
            word.Reserve(passwordCapacity);
            const bool hasWord = StrTokenArrayW(&text, word, OsCmdSeparators);
            const CmdText token(word.Data());               // its destructor wipes it
            explicit_bzero(word.Data(), word.Count() * sizeof(char16_t));
            if (!hasWord)
                return true;
            if (!ParseToken(token))
                return false;
        }
    }

    // Parses a word: the value of the previous option, a group of options, the name of a file with options, or an
    // argument.
    bool ParseToken(const u16string& token) {
        if (m_optionWithoutValue) {
            SetValue(*std::exchange(m_optionWithoutValue, nullptr), token);
            return true;
        }
        // A word without valid options is treated as an argument, such as a path, although it was reported as an error.
        if ((token.starts_with(u'-') || token.starts_with(u'/')) && ParseGroup(token))
            return true;
        if (token.starts_with(u'@'))
            return ParseFile(token.substr(1));
        if (m_positionalCount < m_positional.size()) {
            SetValue(*m_positional[m_positionalCount++], token);
            return true;
        }
        return (m_procs.extraArgument && m_procs.extraArgument(token.c_str(), m_procs.user)) ||
               Fail(CmdError::TooManyArguments, token);
    }

    // Parses the options in a word that begins with a dash or slash, such as "-noui-fps=60".
    bool ParseGroup(u16string_view group) {
        for (;;) {
            group.remove_prefix(std::min(group.find_first_not_of(GROUP_SEPARATORS), group.size()));
            if (group.empty())
                return true;
            // Take the text up to the next separator: first "noui", which leaves "-fps=60", and then "fps".
            const size_t end = std::min(group.find_first_of(GROUP_SEPARATORS), group.size());
            u16string_view text = group.substr(0, end);
            group.remove_prefix(end);
            Option* option = ParseNames(text);    // leaves an attached value in `text`, such as "60" of "fps60"
            if (!option)
                return false;
            SetValueFromGroup(*option, text, group);
        }
    }

    // Sets the value of an option in a group. `attachedText` directly follows the option's name, and `rest` is the
    // remaining group, which begins with a separator. Removes the value from `rest` if it is there.
    void SetValueFromGroup(Option& option, u16string_view attachedText, u16string_view& rest) {
        const char16_t separator = rest.empty() ? u'\0' : rest[0];
        const bool isSwitch = option.ValueType() == CmdSwitch;
        if (separator == u'=' || separator == u':') {
            SetValue(option, rest.substr(1));               // "-fps=60": the value is the whole rest of the group
            rest = {};
        } else if (isSwitch && (separator == u'+' || separator == u'-')) {
            SetValue(option, rest.substr(0, 1));            // "-noui-"
            rest.remove_prefix(1);
        } else if (isSwitch) {
            option.number = !option.IsOnByDefault();        // "-noui"
        } else if (!attachedText.empty()) {
            SetValue(option, attachedText);                 // "-fps60"
        } else {
            m_optionWithoutValue = &option;                 // "-fps 60": the value is the next word
        }
    }

    // Parses the names of options that follow each other without a separator, and removes them from the text. For
    // example, "nosoundui" stands for "nosound" and "noui". All except the last one must be switches. Returns the last
    // one, whose value is still to be set, or null after an error.
    Option* ParseNames(u16string_view& text) {
        u16string_view previousWord;
        for (;;) {
            size_t length = 0;
            Option* option = FindMatch(text, previousWord, length);
            if (!option) {
                Fail(CmdError::InvalidArgument, text);
                return nullptr;
            }
            text.remove_prefix(length);
            if (text.empty() || option->ValueType() != CmdSwitch)
                return option;
            option->number = !option->IsOnByDefault();
            previousWord = option->word;
        }
    }

    // Returns true if the text begins with the option, without the letters that the option shares with the start of the
    // previous one. For example, if the previous option is "nosound" and 2 letters are shared, "ui" matches "noui".
    static bool Matches(const Option& option, size_t sharedLength, u16string_view previous, u16string_view text) {
        const u16string_view word = option.word;
        if (option.Kind() != CmdNamed || word.size() <= sharedLength)
            return false;
        const u16string_view omittedPart = word.substr(0, sharedLength);        // "no"
        const u16string_view writtenPart = word.substr(sharedLength);           // "ui"
        if (writtenPart.size() > text.size())
            return false;
        return IsEqual(option, omittedPart, previous.substr(0, sharedLength)) &&
               IsEqual(option, writtenPart, text.substr(0, writtenPart.size()));
    }

    // Finds the option that the text begins with, which may leave out letters as described above. Prefers an option
    // that shares more letters with the previous one, and then the longest. `length` receives the number of characters
    // that belong to the option.
    Option* FindMatch(u16string_view text, u16string_view previous, size_t& length) {
        for (size_t sharedLength = previous.size() + 1; sharedLength-- > 0;) {
            Option* best = nullptr;
            for (Option& option : m_options) {
                if (!Matches(option, sharedLength, previous, text))
                    continue;
                if (!best || option.word.size() >= best->word.size())
                    best = &option;
            }
            if (best) {
                length = best->word.size() - sharedLength;
                return best;
            }
        }
        return nullptr;
    }

    static bool IsEqual(const Option& option, u16string_view a, u16string_view b) {
        return option.type & CmdCaseSensitive ? a == b : StrCompareNIW(a.data(), b.data(), a.size()) == 0;
    }

    // Sets the value of an option. An invalid value is reported, but parsing continues.
    void SetValue(Option& option, u16string_view value) {
        const CmdText text(value);
        const char16_t* end = text.c_str();
        switch (option.ValueType()) {
        case CmdSwitch:
            if (text.empty())
                option.number = !option.IsOnByDefault();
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
        if (!OsPathGetFull(path, name.c_str(), OsPathMax) || !CanReadFile(path))
            return Fail(CmdError::InvalidFile, name);
        const HandlePtr<HFile> file(FileOpen(path, ExeFileLoad | ExeFileShared));
        if (!file)
            return Fail(CmdError::InvalidFile, name);
        u32 size;
        void* data = FileLoadText(file.get(), &size);
        // The text begins with a byte order mark.
        const u16string text(static_cast<const char16_t*>(data) + 1, size / sizeof(char16_t) - 1);
        FileFreeLoaded(file.get(), data);
        m_openFiles.push_back(path);                        // for CanReadFile, in case the file includes itself
        const bool isValid = ParseText(text.c_str());
        m_openFiles.pop_back();
        return isValid;
    }

    // Rejects files that include themselves, since parsing them would never end, and files that are too large to
    // contain only options.
    bool CanReadFile(const char16_t* path) const {
        constexpr u64 maxSize = 1024 * 1024;
        HostFileInfo info;
        return m_openFiles.size() < MAX_NESTED_FILES &&
               std::find(m_openFiles.begin(), m_openFiles.end(), path) == m_openFiles.end() &&
               HostPathGetInfo(path, info) && info.size <= maxSize;
    }

    std::vector<Option> m_options;
    std::vector<Option*> m_positional;

    // The state of the current call to Parse.
    CmdProcs m_procs;
    Option* m_optionWithoutValue = nullptr;     // takes the next word as its value
    u32 m_positionalCount = 0;
    std::vector<u16string> m_openFiles;         // the files that are being parsed
};

HCmdParser CmdParserCreate(const CmdDefinition* definitions, u32 count) {
    return HandleCreate(new CCmdParser(definitions, count), "HCmdParser", PARSER_KEY);
}

static CCmdParser& GetParser(HCmdParser parser) {
    CCmdParser* object = HandleGet(parser, PARSER_KEY);
    ASSERT(object);
    return *object;
}

bool CmdParse(HCmdParser parser, const CmdProcs& procs, const char16_t* text) {
    return GetParser(parser).Parse(procs, text ? text : OsCmdGetOptions());
}

bool CmdGetSwitch(HCmdParser parser, u32 id) {
    return GetParser(parser).GetOption(id).number;
}

u32 CmdGetUnsigned(HCmdParser parser, u32 id) {
    return GetParser(parser).GetOption(id).number;
}

f32 CmdGetFloat(HCmdParser parser, u32 id) {
    return std::bit_cast<f32>(GetParser(parser).GetOption(id).number);
}

const char16_t* CmdGetString(HCmdParser parser, u32 id) {
    return GetParser(parser).GetOption(id).text.c_str();
}
