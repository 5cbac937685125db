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
        values[index] = value;
    }
};

struct Section {
    std::u16string                           name;
    THash<Key, &Key::name, &Key::hashLink>   keys;
    THashLink                                hashLink;

    ~Section() { keys.DeleteAll(); }
};

// The element of that name, made when it is missing.
template <typename Element, typename Table>
Element& FindOrAdd(Table& table, const std::u16string& name) {
    Element* element = table.Find(name);
    if (!element) {
        element = new Element;
        element->name = name;
        table.Add(element);
    }
    return *element;
}

bool IsBlank(char16_t c) { return c == ' ' || c == '\t'; }
bool IsLineEnd(char16_t c) { return c == '\r' || c == '\n'; }
bool IsWhite(char16_t c) { return IsBlank(c) || IsLineEnd(c); }

void DropTrailingWhite(std::u16string& text, size_t kept) {
    while (text.size() > kept && IsWhite(text.back()))
        text.pop_back();
}

}

class CProfile final : public CRefObject {
public:
    ~CProfile() override { m_sections.DeleteAll(); }

    static CProfile& Get(HProfile handle) {
        CProfile* profile = HandleGet(handle, 0);
        ASSERT(profile != nullptr);
        profile->ReadPending();
        return *profile;
    }

    bool AddFile(const char16_t* name) {
        HFile file = FileOpen(name, ExeFileLoad);
        if (file)
            m_pending.Emplace(file);
        return file;
    }

    const std::u16string* Find(const char16_t* section, const char16_t* key, u32 index) const {
        ASSERT(section != nullptr && key != nullptr);
        const Section* inSection = m_sections.Find(section);
        const Key* found = inSection ? inSection->keys.Find(key) : nullptr;
        return found && index < found->values.Count() && !found->values[index].empty() ? &found->values[index]
                                                                                       : nullptr;
    }

    const char16_t* Set(const char16_t* section, const char16_t* key, const char16_t* value, u32 index) {
        ASSERT(section != nullptr && key != nullptr && value != nullptr);
        Key& entry = FindOrAdd<Key>(FindOrAdd<Section>(m_sections, section).keys, key);
        entry.Set(index, value);
        return entry.values[index].c_str();
    }

    std::u16string Write() const {
        std::u16string text(1, BYTE_ORDER_MARK);
        for (const Section& section : m_sections) {
            text += u'[' + section.name + u"]\r\n";
            for (const Key& key : section.keys) {
                text += key.name + u'=';
                for (const std::u16string& value : key.values) {
                    if (&value != key.values.begin())
                        text += u',';
                    WriteValue(text, value);
                }
                text += u"\r\n";
            }
            text += u"\r\n";
        }
        return text;
    }

    THash<Section, &Section::name, &Section::hashLink> m_sections;

private:
    void ReadPending() {
        for (HandlePtr<HFile>& file : m_pending) {
            u32 size;
            void* text = FileLoadText(file.get(), &size);
            Parse(static_cast<const char16_t*>(text), size / sizeof(char16_t));
            FileFreeLoaded(file.get(), text);
        }
        m_pending.Clear();
    }

    // A value that would read back as something else stands in quotation marks; it cannot hold any itself.
    static void WriteValue(std::u16string& text, std::u16string value) {
        std::erase(value, u'"');
        bool quoted = !value.empty() && (IsWhite(value.front()) || IsWhite(value.back()) ||
                                         value.find_first_of(u",\r\n") != value.npos);
        for (size_t i = 1; i < value.size(); ++i)
            quoted |= value[i] == ';' && IsWhite(value[i - 1]);
        if (quoted)
            text += u'"';
        text += value;
        if (quoted)
            text += u'"';
    }

    void Parse(const char16_t* text, size_t length);

    TArray<HandlePtr<HFile>> m_pending;
};

void CProfile::Parse(const char16_t* text, size_t length) {
    if (length == 0 || text[0] != BYTE_ORDER_MARK) {
        LogPrintf(LOG_ERROR, "Profile: Invalid unicode file");
        return;
    }

    enum class State { Line, Comment, Header, Key, Value } state = State::Line;
    std::u16string sectionName;
    Key* key = nullptr;
    u32 index = 0;
    std::u16string name, value;
    bool quoting = false;
    size_t quotedEnd = 0;    // blanks up to there were in quotation marks and stay

    auto finishKey = [&](bool trim) {
        if (trim)
            DropTrailingWhite(name, 0);
        key = &FindOrAdd<Key>(FindOrAdd<Section>(m_sections, sectionName).keys, name);
    };
    auto storeValue = [&](bool trim) {
        if (trim)
            DropTrailingWhite(value, quotedEnd);
        key->Set(index++, value);
        value.clear();
        quotedEnd = 0;
    };

    for (size_t i = 1; i < length; ++i) {
        char16_t c = text[i];
        bool comment = c == ';' && (IsWhite(text[i - 1]) || text[i - 1] == BYTE_ORDER_MARK);
        switch (state) {
        case State::Line:
            name.clear();
            if (comment) {
                state = State::Comment;
            } else if (c == '[') {
                state = State::Header;
            } else if (!IsWhite(c)) {
                name += c;
                state = State::Key;
            }
            break;

        case State::Comment:
            if (IsLineEnd(c))
                state = State::Line;
            break;

        case State::Header:
            if (c == ']' || IsLineEnd(c)) {
                sectionName = FindOrAdd<Section>(m_sections, name).name;
                state = State::Line;
            } else {
                name += c;
            }
            break;

        case State::Key:
            if (comment || IsLineEnd(c) || c == '=') {
                finishKey(true);
                value.clear();
                index = 0;
                state = comment ? State::Comment : c == '=' ? State::Value : State::Line;
            } else {
                name += c;
            }
            break;

        case State::Value:
            if (c == '"') {
                quoting = !quoting;
            } else if (quoting) {
                if (c != '\r')
                    value += c;
                quotedEnd = value.size();
            } else if (comment || IsLineEnd(c)) {
                if (!value.empty())
                    storeValue(true);
                state = comment ? State::Comment : State::Line;
            } else if (c == ',') {
                storeValue(true);
            } else if (!IsBlank(c) || !value.empty()) {
                value += c;
            }
            break;
        }
    }
    if (state == State::Key)
        finishKey(false);
    else if (state == State::Value && !value.empty())
        storeValue(false);
}

// Both enumerations keep the profile alive.
class CProfSectionEnum final : public CRefObject {
public:
    explicit CProfSectionEnum(CProfile& profile) : m_profile(profile), m_next(profile.m_sections.begin()) {
        profile.AddRef();
    }
    ~CProfSectionEnum() override { m_profile.Release(); }

    const char16_t* Next() { return m_next == m_profile.m_sections.end() ? nullptr : (m_next++)->name.c_str(); }

private:
    CProfile& m_profile;
    decltype(std::declval<CProfile>().m_sections.begin()) m_next;
};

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

// Parse(text, end) reads the number.
template <typename Number, typename Parse>
static Number GetNumber(HProfile profile, const char16_t* section, const char16_t* key, Number defaultValue, u32 index,
                        const char* kind, Parse parse) {
    const std::u16string* value = CProfile::Get(profile).Find(section, key, index);
    if (!value)
        return defaultValue;
    const char16_t* end;
    Number number = parse(value->c_str(), &end);
    if (end == value->c_str()) {
        LogPrintf(LOG_ERROR, "The profile string [%S]:%S:'%S' is not a valid %s.", section, key, *value, kind);
        return defaultValue;
    }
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
    CProfile::Get(profile).Set(section, key, StrFormatW(u"%u", value).c_str(), index);
}

HProfSectionEnum ProfileEnumSections(HProfile profile) {
    return HandleCreate(new CProfSectionEnum(CProfile::Get(profile)), "HProfSectionEnum", 0);
}

const char16_t* ProfileSectionEnumNext(HProfSectionEnum sections) {
    CProfSectionEnum* at = HandleGet(sections, 0);
    ASSERT(at != nullptr);
    return at->Next();
}

HProfKeyEnum ProfileEnumKeys(HProfile profile, const char16_t* section) {
    CProfile& object = CProfile::Get(profile);
    return HandleCreate(new CProfKeyEnum(object, object.m_sections.Find(section)), "HProfKeyEnum", 0);
}

const char16_t* ProfileKeyEnumNext(HProfKeyEnum keys) {
    CProfKeyEnum* at = HandleGet(keys, 0);
    ASSERT(at != nullptr);
    return at->Next();
}
