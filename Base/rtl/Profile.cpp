/*
 * Keeps sections, keys and lists of values in hash tables, fills them from text files and setters,
 * and writes them back as text. Adding a file only opens and queues it. CProfile::Get parses
 * queued files before it hands out the profile, so reads, changes, enumerations and saves take
 * effect in the order of the calls. Each file gets a new ProfileParser, which merges it into the
 * same tables. Sections and keys live until the profile is destroyed, so the parser and the
 * enumerations can keep pointers to them.
 */
#include "Base/rtl/Profile.h"

#include "Base/rtl/File.h"
#include "Base/rtl/Hash.h"
#include "Base/rtl/Log.h"

namespace {

constexpr char16_t BYTE_ORDER_MARK = 0xFEFF;

struct Key {
    std::u16string         name;
    TArray<std::u16string> values;
    THashLink              hashLink;

    void Set(size_t index, std::u16string_view value) {
        values.SetCountZeroed(index + 1);
        // Copies the characters, so the caller may reuse its buffer. StoreValue clears m_value
        // right after this.
        values[index] = value;
    }
};

struct Section {
    std::u16string                           name;
    THash<Key, &Key::name, &Key::hashLink>   keys;
    THashLink                                hashLink;

    // The keys come from `new` in FindOrAdd and are deleted together with their section.
    ~Section() { keys.DeleteAll(); }
};

// Returns the element with this name. Creates it if it doesn't exist.
template <typename Element, typename Table>
Element& FindOrAdd(Table& table, const std::u16string& name) {
    Element* element = table.Find(name);
    if (!element) {
        element = new Element;
        element->name = name;
        // The name must be set before this, because the table finds the element by it.
        table.Add(element);
    }
    return *element;
}

bool IsBlank(char16_t c) { return c == ' ' || c == '\t'; }
bool IsLineEnd(char16_t c) { return c == '\r' || c == '\n'; }
bool IsWhitespace(char16_t c) { return IsBlank(c) || IsLineEnd(c); }

// Never shortens the text below `minLength`, even if it still ends in whitespace there.
void RemoveTrailingWhitespace(std::u16string& text, size_t minLength) {
    while (text.size() > minLength && IsWhitespace(text.back()))
        text.pop_back();
}

using SectionTable = THash<Section, &Section::name, &Section::hashLink>;

// Reads a profile, character by character. A line is a section in brackets, a key with its values, or a comment:
//
//     [Section]
//     key = value, "value in quotation marks"      ; comment
class ProfileParser {
public:
    explicit ProfileParser(SectionTable& sections) : m_sections(sections) {}

    // The text begins with a byte order mark.
    void Parse(std::u16string_view text) {
        // Index 0 is the byte order mark, so there is always a previous character to look at.
        for (size_t i = 1; i < text.size(); ++i) {
            const char16_t c = text[i], previous = text[i - 1];
            // A semicolon within a word doesn't begin a comment.
            const bool isComment = c == ';' && (IsWhitespace(previous) || previous == BYTE_ORDER_MARK);
            switch (m_state) {
            case State::LineStart:   ReadLineStart(c, isComment); break;
            case State::Comment:     ReadComment(c); break;
            case State::SectionName: ReadSectionName(c); break;
            case State::Key:         ReadKey(c, isComment); break;
            case State::Value:       ReadValue(c, isComment); break;
            }
        }
        // The last line may have no line break. Whitespace at its end then belongs to the key or value.
        if (m_state == State::Key)
            FinishKey();
        else if (m_state == State::Value && !m_value.empty())
            StoreValue();
    }

private:
    // The state decides what a character means. Comment and SectionName lead back to LineStart,
    // and Key leads to Value at an equals sign. A value ends with its line, unless the line break
    // is inside quotation marks.
    enum class State { LineStart, Comment, SectionName, Key, Value };

    void ReadLineStart(char16_t c, bool isComment) {
        // ReadSectionName and ReadKey append to this string, so the previous name must be gone
        // before either begins.
        m_name.clear();
        if (isComment) {
            m_state = State::Comment;
        } else if (c == '[') {
            m_state = State::SectionName;
        } else if (!IsWhitespace(c)) {
            m_name += c;
            m_state = State::Key;
        }
    }

    void ReadComment(char16_t c) {
        if (IsLineEnd(c))
            m_state = State::LineStart;
    }

    // The name ends at the bracket or at the end of the line, so [abc without a closing bracket
    // still names section abc. Whatever follows the bracket is read like the start of a line: [a]
    // b=1 puts key b into section a.
    void ReadSectionName(char16_t c) {
        if (c != ']' && !IsLineEnd(c)) {
            m_name += c;
            return;
        }
        // Creates the section even if no key follows, so that it is enumerated and written.
        m_sectionName = FindOrAdd<Section>(m_sections, m_name).name;
        m_state = State::LineStart;
    }

    // A key ends at an equals sign, a comment or the end of the line. In the last two cases no
    // value is stored. A new key can then be enumerated, but Find returns null for it.
    void ReadKey(char16_t c, bool isComment) {
        if (!isComment && !IsLineEnd(c) && c != '=') {
            m_name += c;
            return;
        }
        RemoveTrailingWhitespace(m_name, 0);
        FinishKey();
        // Only the position starts again. Values from an earlier line or file aren't removed here,
        // so a later "key =" with nothing behind it leaves them as they were.
        m_value.clear();
        m_valueIndex = 0;
        if (isComment)
            m_state = State::Comment;
        else
            m_state = c == '=' ? State::Value : State::LineStart;
    }

    // Handles the next character of the values, which are separated by commas. Inside quotation marks, a value may
    // contain any character except a quotation mark.
    void ReadValue(char16_t c, bool isComment) {
        // Quotation marks are handled first and aren't stored. While they are open, commas,
        // semicolons and line breaks are text. Example: in a, " b " ;c the comma stores a at index
        // 0. The quoted part then makes m_value three characters long and sets m_quotedLength to
        // 3. The blank after it makes four, and the semicolon trims the value back to three and
        // stores it at index 1.
        if (c == '"') {
            m_isInQuotes = !m_isInQuotes;
        } else if (m_isInQuotes) {
            // A \r\n inside quotation marks becomes \n in the value.
            if (c != '\r')
                m_value += c;
            m_quotedLength = m_value.size();                // keeps the blanks inside the quotation marks
        } else if (isComment || IsLineEnd(c)) {
            // Nothing is stored for a line that ends right after the equals sign or a comma. A
            // comma does store an empty value, so that in a,,b the b gets index 2.
            if (!m_value.empty())
                TrimAndStoreValue();
            m_state = isComment ? State::Comment : State::LineStart;
        } else if (c == ',') {
            TrimAndStoreValue();
        } else if (!IsBlank(c) || !m_value.empty()) {       // blanks before the value don't belong to it
            m_value += c;
        }
    }

    // Keys before the first section header go into a section with an empty name. Write puts it out
    // as [], which ReadSectionName accepts.
    void FinishKey() { m_key = &FindOrAdd<Key>(FindOrAdd<Section>(m_sections, m_sectionName).keys, m_name); }

    void TrimAndStoreValue() {
        RemoveTrailingWhitespace(m_value, m_quotedLength);
        StoreValue();
    }
    void StoreValue() {
        m_key->Set(m_valueIndex, m_value);
        ++m_valueIndex;
        m_value.clear();
        // If the 3 from a quoted value were left here, a following x with two blanks behind it
        // would keep both, because trimming stops at that length.
        m_quotedLength = 0;
    }

    SectionTable&  m_sections;
    State          m_state = State::LineStart;
    std::u16string m_sectionName;
    std::u16string m_name;                  // of the section or key that is being read
    Key*           m_key = nullptr;         // to which the values belong
    u32            m_valueIndex = 0;
    std::u16string m_value;
    bool m_isInQuotes = false;
    size_t m_quotedLength = 0;    // whitespace up to this length was in quotation marks and must not be removed
};

}

class CProfile final : public CRefObject {
public:
    ~CProfile() override { m_sections.DeleteAll(); }

    // Parses the waiting files before it returns. Any call that takes a profile handle can
    // therefore replace values, and with them a text that was returned earlier.
    static CProfile& Get(HProfile handle) {
        CProfile* profile = HandleGet(handle, 0);
        ASSERT(profile != nullptr);
        profile->ReadNewFiles();
        return *profile;
    }

    // True only means that the file was opened. Its content is checked at the next Get, which logs
    // an error if the text is rejected. The Get before this call has already parsed the files
    // added earlier, so their order is kept.
    bool AddFile(const char16_t* name) {
        HFile file = FileOpen(name, ExeFileLoad);
        if (file)
            m_newFiles.Emplace(file);
        return file;
    }

    // Returns null if the value doesn't exist or is empty.
    const std::u16string* Find(const char16_t* section, const char16_t* key, u32 index) const {
        ASSERT(section != nullptr && key != nullptr);
        const Section* inSection = m_sections.Find(section);
        const Key* found = inSection ? inSection->keys.Find(key) : nullptr;
        // An empty value counts as missing: for a,,b index 1 gives null, and the caller's default
        // applies.
        if (!found || index >= found->values.Count() || found->values[index].empty())
            return nullptr;
        return &found->values[index];
    }

    // Creates the section and the key if needed. The result points to the stored copy, not to the
    // argument.
    const char16_t* Set(const char16_t* section, const char16_t* key, const char16_t* value, u32 index) {
        ASSERT(section != nullptr && key != nullptr && value != nullptr);
        Key& entry = FindOrAdd<Key>(FindOrAdd<Section>(m_sections, section).keys, key);
        entry.Set(index, value);
        return entry.values[index].c_str();
    }

    // Writes the merged content of all files and setters. Comments and the original layout aren't
    // kept. If key k in section s has the values a and b,c the lines are [s] and k=a,"b,c" and an
    // empty one. The byte order mark comes first because Parse rejects text without it.
    std::u16string Write() const {
        std::u16string text(1, BYTE_ORDER_MARK);
        for (const Section& section : m_sections) {
            text += u'[' + section.name + u"]\r\n";
            for (const Key& key : section.keys) {
                text += key.name + u'=';
                for (u32 i = 0; i < key.values.Count(); ++i) {
                    if (i > 0)
                        text += u',';
                    WriteValue(text, key.values[i]);
                }
                text += u"\r\n";
            }
            text += u"\r\n";
        }
        return text;
    }

    SectionTable m_sections;

private:
    void ReadNewFiles() {
        for (HandlePtr<HFile>& file : m_newFiles) {
            u32 size;
            void* text = FileLoadText(file.get(), &size);
            // The size is in bytes, but Parse counts 16-bit characters. The tables receive copies
            // of the names and values, so the text can be freed afterwards.
            Parse(static_cast<const char16_t*>(text), size / sizeof(char16_t));
            FileFreeLoaded(file.get(), text);
        }
        m_newFiles.Clear();
    }

    // Returns true if a value would be read back differently without quotation marks.
    static bool NeedsQuotes(const std::u16string& value) {
        if (value.empty())
            return false;
        if (IsWhitespace(value.front()) || IsWhitespace(value.back()) || value.find_first_of(u",\r\n") != value.npos)
            return true;
        // Begins at 1 because Write puts a value directly after an equals sign or a comma. In k=;x
        // the semicolon follows no whitespace and stays part of the value. So a;b needs no
        // quotation marks, but a ;b does.
        for (size_t i = 1; i < value.size(); ++i) {
            const bool beginsComment = value[i] == ';' && IsWhitespace(value[i - 1]);
            if (beginsComment)
                return true;
        }
        return false;
    }

    // Quotation marks in a value are left out, because there is no way to write them.
    static void WriteValue(std::u16string& text, std::u16string value) {
        std::erase(value, u'"');
        // This must look at what remains after the erasure. In a ";b the semicolon follows a
        // quotation mark, but in the remaining a ;b it follows a blank and would begin a comment.
        const bool needsQuotes = NeedsQuotes(value);
        if (needsQuotes)
            text += u'"';
        text += value;
        if (needsQuotes)
            text += u'"';
    }

    void Parse(const char16_t* text, size_t length);

    TArray<HandlePtr<HFile>> m_newFiles;
};

void CProfile::Parse(const char16_t* text, size_t length) {
    // The length is tested first, because an empty text has no first character. Text in the
    // opposite byte order fails too, as its mark reads as 0xFFFE. A rejected file leaves the
    // tables unchanged.
    if (length == 0 || text[0] != BYTE_ORDER_MARK) {
        LogPrintf(LOG_ERROR, "Profile: Invalid unicode file");
        return;
    }
    ProfileParser(m_sections).Parse({text, length});
}

// Enumerations have a reference to their profile, so it exists as long as they do.
class CProfSectionEnum final : public CRefObject {
public:
    // The caller gets the profile from CProfile::Get, so waiting files are parsed before the
    // iterator is taken. Next doesn't go through Get and parses nothing.
    explicit CProfSectionEnum(CProfile& profile) : m_profile(profile), m_next(profile.m_sections.begin()) {
        profile.AddRef();
    }
    ~CProfSectionEnum() override { m_profile.Release(); }

    const char16_t* Next() { return m_next == m_profile.m_sections.end() ? nullptr : (m_next++)->name.c_str(); }

private:
    CProfile& m_profile;
    decltype(std::declval<CProfile>().m_sections.begin()) m_next;
};

// An unknown section is passed as null and gives an enumeration without names. The iterator isn't
// set in that case, so Next must test m_section first.
class CProfKeyEnum final : public CRefObject {
public:
    CProfKeyEnum(CProfile& profile, Section* sectionOrNull) : m_profile(profile), m_section(sectionOrNull) {
        profile.AddRef();
        if (m_section)
            m_next = m_section->keys.begin();
    }
    ~CProfKeyEnum() override { m_profile.Release(); }

    const char16_t* Next() {
        return !m_section || m_next == m_section->keys.end() ? nullptr : (m_next++)->name.c_str();
    }

private:
    CProfile& m_profile;
    Section*  m_section;
    decltype(std::declval<Section>().keys.begin()) m_next;
};

HProfile ProfileCreate() { return HandleCreate(new CProfile, "HProfile", 0); }

bool ProfileAddFile(HProfile profile, const char16_t* name) { return CProfile::Get(profile).AddFile(name); }

bool ProfileSave(HProfile profile, const char16_t* name) {
    // The text is complete before the output is opened, and building it also parses a waiting
    // file. A profile can thus be saved under the name of a file that was just added to it.
    std::u16string text = CProfile::Get(profile).Write();
    HandlePtr<HFile> file(FileOpen(name, ExeFileWrite));
    if (file)
        FileWrite(file.get(), text.data(), u32(text.size() * sizeof(char16_t)));
    return bool(file);
}

const char16_t* ProfileGetString(HProfile profile, const char16_t* section, const char16_t* key,
                                 const char16_t* defaultValue, u32 index) {
    const std::u16string* value = CProfile::Get(profile).Find(section, key, index);
    return value ? value->c_str() : defaultValue;
}

// `parse(text, &end)` reads the number. `typeName` is for messages.
template <typename Number, typename Parse>
static Number GetNumber(HProfile profile, const char16_t* section, const char16_t* key, Number defaultValue, u32 index,
                        const char* typeName, Parse parse) {
    const std::u16string* value = CProfile::Get(profile).Find(section, key, index);
    if (!value)
        return defaultValue;
    const char16_t* end;
    Number number = parse(value->c_str(), &end);
    // The parser consumed nothing, as with abc, so the default is returned. For 12abc the result
    // is 12, with only a message about the rest.
    if (end == value->c_str()) {
        LogPrintf(LOG_ERROR, "The profile string [%S]:%S:'%S' is not a valid %s.", section, key, *value, typeName);
        return defaultValue;
    }
    // Whitespace can follow the number if it was in quotation marks, or at the end of a file
    // without a final line break.
    while (*end == ' ' || (*end >= '\t' && *end <= '\r'))
        ++end;
    if (*end)
        LogPrintf(LOG_PERF, "The profile string [%S]:%S:'%S' contains trailing non-whitespace characters.", section,
                  key, *value);
    return number;
}

u32 ProfileGetInt(HProfile profile, const char16_t* section, const char16_t* key, u32 defaultValue, u32 index) {
    return GetNumber(profile, section, key, defaultValue, index, "unsigned integer",
                     [](const char16_t* text, const char16_t** end) { return StrParseUintW(text, end, 0); });
}

s32 ProfileGetSignedInt(HProfile profile, const char16_t* section, const char16_t* key, s32 defaultValue, u32 index) {
    return GetNumber(profile, section, key, defaultValue, index, "integer", StrParseIntW);
}

f32 ProfileGetFloat(HProfile profile, const char16_t* section, const char16_t* key, f32 defaultValue, u32 index) {
    return GetNumber(profile, section, key, defaultValue, index, "float", StrParseFloatW);
}

const char16_t* ProfileSetString(HProfile profile, const char16_t* section, const char16_t* key,
                                 const char16_t* value, u32 index) {
    return CProfile::Get(profile).Set(section, key, value, index);
}

void ProfileSetInt(HProfile profile, const char16_t* section, const char16_t* key, u32 value, u32 index) {
    // The number is kept as decimal text, so 0x10 is saved as 16. Set copies the text while the
    // temporary string still exists.
    CProfile::Get(profile).Set(section, key, StrFormatW(u"%u", value).c_str(), index);
}

HProfSectionEnum ProfileEnumSections(HProfile profile) {
    return HandleCreate(new CProfSectionEnum(CProfile::Get(profile)), "HProfSectionEnum", 0);
}

const char16_t* ProfileSectionEnumNext(HProfSectionEnum sections) {
    CProfSectionEnum* object = HandleGet(sections, 0);
    ASSERT(object != nullptr);
    return object->Next();
}

HProfKeyEnum ProfileEnumKeys(HProfile profile, const char16_t* section) {
    CProfile& object = CProfile::Get(profile);
    return HandleCreate(new CProfKeyEnum(object, object.m_sections.Find(section)), "HProfKeyEnum", 0);
}

const char16_t* ProfileKeyEnumNext(HProfKeyEnum keys) {
    CProfKeyEnum* object = HandleGet(keys, 0);
    ASSERT(object != nullptr);
    return object->Next();
}
