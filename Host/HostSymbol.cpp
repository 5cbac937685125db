#include "Host/HostSymbol.h"
#include "Host/HostFd.h"
#include "Host/HostTableReader.h"

#include <elf.h>
#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>

#include <cstdio>
#include <optional>
#include <string_view>

// Reads the ELF file of each module in place: its symbol table for the functions and its DWARF line table (versions 2
// to 5) for file and line. Nothing here allocates or locks.

namespace {

template <size_t N>
void CopyText(char (&out)[N], std::string_view text) {
    const size_t size = std::min(text.size(), N - 1);
    std::memcpy(out, text.data(), size);
    out[size] = 0;
}

bool BeginsWithDigit(std::string_view text) {
    return !text.empty() && text[0] >= '0' && text[0] <= '9';
}

void SkipCharacters(std::string_view& text, size_t count) {
    text.remove_prefix(std::min(count, text.size()));
}

// Removes the prefix from the text. Returns false if the text doesn't begin with it.
bool SkipPrefix(std::string_view& text, std::string_view prefix) {
    if (!text.starts_with(prefix))
        return false;
    text.remove_prefix(prefix.size());
    return true;
}

// Reads the number at the beginning of the text.
size_t ReadNumber(std::string_view& text) {
    size_t number = 0;
    while (BeginsWithDigit(text)) {
        number = number * 10 + size_t(text[0] - '0');
        text.remove_prefix(1);
    }
    return number;
}

// Removes a list of template arguments from a mangled name. The list begins with I and ends with E. Lists within it
// also end with E, but some of them begin with another letter.
void SkipTemplateArguments(std::string_view& mangled) {
    u32 depth = 0;                                    // the number of lists whose E is still missing
    while (!mangled.empty()) {
        if (BeginsWithDigit(mangled)) {               // a name, after its length
            const size_t length = ReadNumber(mangled);
            SkipCharacters(mangled, length);
            continue;
        }
        const char c = mangled[0];
        mangled.remove_prefix(1);
        switch (c) {
        case 'I':                                     // template arguments
        case 'J':                                     // a parameter pack
        case 'N':                                     // a name with several parts
        case 'X':                                     // an expression
        case 'F':                                     // the type of a function
            ++depth;
            break;
        case 'L':                                     // a value: the letter of its type, the number, and E
            SkipCharacters(mangled, 1);
            ReadNumber(mangled);
            ++depth;
            break;
        case 'S':
        case 'T': {                                   // a repeated name: S_, S1_, St, T_
            const bool hasLetter = !mangled.empty() && mangled[0] >= 'a' && mangled[0] <= 'z';
            const size_t numberLength = mangled.find('_') + 1;        // with the "_"; 0 if there is none
            SkipCharacters(mangled, hasLetter ? 1 : numberLength);
            break;
        }
        case 'E':
            --depth;
            if (depth == 0)
                return;
            break;
        }
    }
}

// Appends text to a buffer. What doesn't fit is cut off.
struct NameWriter {
    char*  out;
    size_t capacity;
    size_t size = 0;

    void Add(std::string_view text) {
        const size_t addedSize = std::min(text.size(), capacity - 1 - size);
        std::memcpy(out + size, text.data(), addedSize);
        size += addedSize;
        out[size] = 0;
    }
};

// Reads a part of a mangled name: its length and its letters, such as "5Queue". Returns false if it is incomplete.
bool ReadPart(std::string_view& mangled, std::string_view& part) {
    const size_t length = ReadNumber(mangled);
    if (length > mangled.size())
        return false;
    part = mangled.substr(0, length);
    mangled.remove_prefix(length);
    return true;
}

// Returns true if a constructor (such as C1) or a destructor (such as D0) follows.
bool BeginsWithConstructor(std::string_view mangled) {
    return mangled.size() > 1 && (mangled[0] == 'C' || mangled[0] == 'D') && mangled[1] <= '9';
}

// Writes the next part of a name and removes it from `mangled`. `lastPart` is the part before it, and is set to the new
// part. Returns false for operators and other special functions.
bool WritePart(NameWriter& writer, std::string_view& mangled, std::string_view& lastPart) {
    SkipPrefix(mangled, "L");
    // Constructors and destructors have the name of their class.
    if (!lastPart.empty() && BeginsWithConstructor(mangled)) {
        writer.Add(mangled[0] == 'C' ? "::" : "::~");
        writer.Add(lastPart);
        mangled.remove_prefix(2);
        return true;
    }
    if (!BeginsWithDigit(mangled))
        return false;
    if (!lastPart.empty())
        writer.Add("::");
    if (!ReadPart(mangled, lastPart))
        return false;
    writer.Add(lastPart.starts_with("_GLOBAL__N") ? "(anonymous namespace)" : lastPart);
    if (mangled.starts_with("I")) {
        writer.Add("<>");
        SkipTemplateArguments(mangled);
    }
    return true;
}

// Writes a function's readable name, without parameters and template arguments. Returns false for operators and other
// special functions. For example, "_ZN3Net5QueueIiE4PostEi" becomes "Net::Queue<>::Post". It consists of:
//   _ZN      a name with several parts
//   3Net     the first part and its length
//   5Queue   the second part
//   IiE      template arguments
//   4Post    the last part
//   E        the end of the name
//   i        the type of a parameter
bool WriteFunctionName(NameWriter& writer, std::string_view mangled) {
    if (!SkipPrefix(mangled, "_Z"))
        return false;
    bool isLocal = false;                             // inside another function, such as a lambda or a local class
    while (SkipPrefix(mangled, "Z"))
        isLocal = true;
    const bool isNested = SkipPrefix(mangled, "N");   // there are several parts, and an E after the last one
    while (SkipPrefix(mangled, "K") || SkipPrefix(mangled, "L")) {}    // a const or static function
    if (SkipPrefix(mangled, "St"))
        writer.Add("std::");

    std::string_view lastPart;
    do {
        if (!WritePart(writer, mangled, lastPart))
            return false;
    } while (isNested && !mangled.empty() && mangled[0] != 'E');
    if (isLocal)
        writer.Add("::(local)");
    return true;
}

// Writes a function's readable name, or its mangled name if it is a special function.
template <size_t N>
void CopyFunctionName(char (&out)[N], const char* mangled) {
    NameWriter writer = {out, N};
    if (!WriteFunctionName(writer, mangled))
        CopyText(out, mangled);
}

// An address to look up, and the result so far.
struct Query { u64 address; HostSymbol* symbol; u64 functionStart; };
constexpr u32 MAX_QUERIES = 256;

struct Module {
    HostTableReader file;
    HostTableReader lineTable, lineStrings, strings;      // .debug_line, .debug_line_str, .debug_str
    Query queries[MAX_QUERIES];                       // sorted by address
    u32 count;
};

struct FileNames { const char* folder; const char* name; };

// A table of folders or files in a line table of DWARF 5. All entries have the same fields. For each field, `formats`
// has two numbers: what the field contains, and how it is stored.
struct FileTable {
    HostTableReader formats;
    u32 formatCount;
    HostTableReader entries;
    u64 entryCount;
};
struct FileEntry { const char* name = ""; u64 folderIndex = 0; };

// How a value is stored (DW_FORM_...), and its meaning (DW_LNCT_...).
enum : u64 { FORM_DATA2 = 0x05, FORM_STRING = 0x08, FORM_DATA1 = 0x0B, FORM_STRP = 0x0E, FORM_UDATA = 0x0F,
             FORM_DATA16 = 0x1E, FORM_LINE_STRP = 0x1F };
enum : u64 { CONTENT_PATH = 1, CONTENT_FOLDER_INDEX = 2 };

// Reads the entry at the reader's position. All entries have the same fields. For each field, `table.formats` says what
// it contains and how it is stored. Returns false for formats that no compiler uses in these tables.
bool ReadNextEntry(Module& module, const FileTable& table, bool is64Bit, HostTableReader& reader, FileEntry& entry) {
    HostTableReader formats = table.formats;
    for (u32 i = 0; i < table.formatCount; ++i) {
        const u64 content = formats.ReadUleb(), form = formats.ReadUleb();
        const char* text = nullptr;
        u64 number = 0;
        switch (form) {
        case FORM_STRING: text = reader.ReadText(); break;
        case FORM_STRP:
        case FORM_LINE_STRP: {
            const u64 offset = is64Bit ? reader.Read<u64>() : reader.Read<u32>();
            text = (form == FORM_STRP ? module.strings : module.lineStrings).Slice(offset, ~0ull).ReadText();
            break;
        }
        case FORM_DATA1: number = reader.Read<u8>(); break;
        case FORM_DATA2: number = reader.Read<u16>(); break;
        case FORM_UDATA: number = reader.ReadUleb(); break;
        case FORM_DATA16: reader.Skip(16); break;           // a checksum
        default: return false;
        }
        if (content == CONTENT_PATH && text)
            entry.name = text;
        if (content == CONTENT_FOLDER_INDEX)
            entry.folderIndex = number;
    }
    return true;
}

// Reads the entry at this index. All entries before it have to be read, too, because their sizes differ.
bool ReadEntry(Module& module, const FileTable& table, bool is64Bit, u64 index, FileEntry& entry) {
    HostTableReader reader = table.entries;
    for (u64 i = 0; i <= index && i < table.entryCount; ++i)
        if (!ReadNextEntry(module, table, is64Bit, reader, entry))
            return false;
    return true;
}

// Reads the description of a table, and moves the reader to the table's first entry.
FileTable ReadTable(HostTableReader& reader) {
    FileTable table;
    table.formatCount = reader.Read<u8>();
    table.formats = reader;
    for (u32 i = 0; i < 2 * table.formatCount; ++i)
        reader.ReadUleb();
    table.entryCount = reader.ReadUleb();
    table.entries = reader;
    return table;
}

// Folders are numbered from 1. Number 0 is the compilation folder, whose name isn't stored here.
const char* GetFolderBeforeVersion5(HostTableReader folders, u64 number) {
    const char* name = "";
    for (u64 i = 0; i < number; ++i)
        name = folders.ReadText();
    return name;
}

// The list of folders consists of strings, and ends with an empty one. Each file has a name, the number of its folder,
// a time and a size.
FileNames FindFileBeforeVersion5(HostTableReader folders, u64 index) {
    HostTableReader reader = folders;
    while (reader.position < reader.end && *reader.ReadText()) {}    // skip the folders
    for (u64 file = 1; reader.position < reader.end; ++file) {
        const char* name = reader.ReadText();
        if (!*name)
            break;
        const u64 folder = reader.ReadUleb();
        reader.ReadUleb();
        reader.ReadUleb();
        if (file == index)
            return {GetFolderBeforeVersion5(folders, folder), name};
    }
    return {"", ""};
}

// Returns the name and folder of the file with this number in a line program. `reader` is at the first of two tables:
// the folders and the files.
FileNames FindFile(Module& module, HostTableReader reader, u64 index, u16 version, bool is64Bit) {
    if (version < 5)
        return FindFileBeforeVersion5(reader, index);
    const FileTable folders = ReadTable(reader);
    for (u64 i = 0; i < folders.entryCount; ++i) {    // skip the folders
        FileEntry ignored;
        if (!ReadNextEntry(module, folders, is64Bit, reader, ignored))
            return {"", ""};
    }
    const FileTable files = ReadTable(reader);
    FileEntry file, folder;
    if (!ReadEntry(module, files, is64Bit, index, file))
        return {"", ""};
    ReadEntry(module, folders, is64Bit, file.folderIndex, folder);
    return {folder.name, file.name};
}

// The instructions of line programs (DW_LNS_... and DW_LNE_...).
enum : u8 { EXTENDED = 0, COPY = 1, ADVANCE_PC = 2, ADVANCE_LINE = 3, SET_FILE = 4, CONST_ADD_PC = 8,
            FIXED_ADVANCE_PC = 9 };
enum : u8 { END_SEQUENCE = 1, SET_ADDRESS = 2 };

// The build folder is inside the source folder, so paths from there to the sources begin with "../".
const char* SkipParentFolders(const char* path) {
    while (std::strncmp(path, "../", 3) == 0)
        path += 3;
    return path;
}

// Writes the source file, relative to the top folder of the sources, and the line.
void SetSource(HostSymbol& symbol, FileNames names, u64 line) {
    const char* name = SkipParentFolders(names.name);
    const bool isAbsolute = name[0] == '/';
    const char* folder = isAbsolute ? "" : SkipParentFolders(names.folder);
    const size_t folderLength = std::strlen(folder);
    const bool needsSlash = folderLength && folder[folderLength - 1] != '/';
    std::snprintf(symbol.file, sizeof symbol.file, "%s%s%s", folder, needsSlash ? "/" : "", name);
    symbol.line = u32(line);
}

// The header of a compilation unit's line program.
struct LineHeader {
    u16 version;
    bool is64Bit;
    u8  instructionSize;
    s8  lineBase;                                     // the smallest change of the line by a one-byte step
    u8  lineRange;                                    // the number of different changes
    u8  opcodeBase;                                   // the first code that is a one-byte step
    HostTableReader operandCounts;                    // for each code from 1 to `opcodeBase` - 1
    HostTableReader fileTables;
    HostTableReader program;
};

LineHeader ReadLineHeader(HostTableReader reader, u16 version, bool is64Bit) {
    LineHeader header = {};
    header.version = version;
    header.is64Bit = is64Bit;
    if (version >= 5)
        reader.Read<u16>();                               // address and segment sizes
    const u64 headerSize = is64Bit ? reader.Read<u64>() : reader.Read<u32>();
    header.program = reader.Slice(headerSize, ~0ull);
    header.instructionSize = reader.Read<u8>();
    if (version >= 4)
        reader.Read<u8>();                                // instructions per bundle
    reader.Read<u8>();                                    // whether rows begin a statement
    header.lineBase = reader.Read<s8>();
    header.lineRange = reader.Read<u8>();
    header.opcodeBase = reader.Read<u8>();
    header.operandCounts = reader.Slice(0, header.opcodeBase ? header.opcodeBase - 1u : 0u);
    reader.Skip(u64(header.operandCounts.end - header.operandCounts.position));
    header.fileTables = reader;
    return header;
}

// A line program creates a table with these rows. Each row covers the addresses up to the next row.
struct LineRow { u64 address = 0, file = 1, line = 1; };

// Sets the file and line of the queried addresses that the row covers.
void SetSources(Module& module, const LineHeader& header, const LineRow& row, u64 nextRowAddress) {
    if (nextRowAddress <= row.address)
        return;
    Query* end = module.queries + module.count;
    Query* query = std::lower_bound(module.queries, end, row.address,
                                    [](const Query& a, u64 address) { return a.address < address; });
    for (; query != end && query->address < nextRowAddress; ++query) {
        if (query->symbol->line)
            continue;
        const FileNames names = FindFile(module, header.fileTables, row.file, header.version, header.is64Bit);
        SetSource(*query->symbol, names, row.line);
    }
}

// Runs the line program of a compilation unit, and sets the file and line of the queried addresses in that unit.
class LineProgram {
public:
    LineProgram(Module& module, const LineHeader& header) : m_module(module), m_header(header) {}

    void Run() {
        if (!m_header.lineRange)
            return;
        while (m_program.position < m_program.end) {
            const u8 code = m_program.Read<u8>();
            if (code >= m_header.opcodeBase)
                RunOneByteStep(u8(code - m_header.opcodeBase));
            else if (code == EXTENDED)
                RunExtended();
            else
                RunStandard(code);
        }
    }

private:
    void AddRow() {
        if (m_previousRow)
            SetSources(m_module, m_header, *m_previousRow, m_row.address);
        m_previousRow = m_row;
    }

    u64 GetAddressStep(u32 step) const { return u64(step / m_header.lineRange) * m_header.instructionSize; }

    // Most instructions are a single number that stands for a change of both the address and the line.
    void RunOneByteStep(u8 step) {
        m_row.address += GetAddressStep(step);
        m_row.line += u64(s64(m_header.lineBase) + step % m_header.lineRange);
        AddRow();
    }

    // An extended instruction has a size, a code and operands.
    void RunExtended() {
        const u64 size = m_program.ReadUleb();
        HostTableReader instruction = m_program.Slice(0, size);
        m_program.Skip(size);
        const u8 code = instruction.Read<u8>();
        if (code == END_SEQUENCE) {
            AddRow();
            m_row = {};
            m_previousRow.reset();
        } else if (code == SET_ADDRESS) {
            m_row.address = instruction.Read<u64>();
        }
    }

    void RunStandard(u8 code) {
        switch (code) {
        case COPY:             AddRow(); break;
        case ADVANCE_PC:       m_row.address += m_program.ReadUleb() * m_header.instructionSize; break;
        case ADVANCE_LINE:     m_row.line += u64(m_program.ReadSleb()); break;
        case SET_FILE:         m_row.file = m_program.ReadUleb(); break;
        case CONST_ADD_PC:     m_row.address += GetAddressStep(255u - m_header.opcodeBase); break;
        case FIXED_ADVANCE_PC: m_row.address += m_program.Read<u16>(); break;
        default:               SkipOperands(code);
        }
    }

    // The header says how many operands each instruction has.
    void SkipOperands(u8 code) {
        const HostTableReader& counts = m_header.operandCounts;
        const bool isKnown = size_t(code - 1) < size_t(counts.end - counts.position);
        const u8 operandCount = isKnown ? counts.position[code - 1] : 0;
        for (u8 i = 0; i < operandCount; ++i)
            m_program.ReadUleb();
    }

    Module& m_module;
    const LineHeader& m_header;
    HostTableReader m_program = m_header.program;
    LineRow m_row;
    std::optional<LineRow> m_previousRow;             // nothing at the start of a sequence
};

void FindLines(Module& module) {
    HostTableReader units = module.lineTable;
    while (units.position < units.end) {
        u64 size = units.Read<u32>();
        const bool is64Bit = size == 0xFFFFFFFF;
        if (is64Bit)
            size = units.Read<u64>();
        HostTableReader unit = units.Slice(0, size);
        units.Skip(size);
        const u16 version = unit.Read<u16>();
        if (version < 2 || version > 5)
            continue;
        const LineHeader header = ReadLineHeader(unit, version, is64Bit);
        LineProgram(module, header).Run();
    }
}

void FindFunctions(Module& module, HostTableReader symbols, HostTableReader names) {
    while (symbols.position < symbols.end) {
        const Elf64_Sym symbol = symbols.Read<Elf64_Sym>();
        if (ELF64_ST_TYPE(symbol.st_info) != STT_FUNC || !symbol.st_value)
            continue;
        Query* end = module.queries + module.count;
        Query* query = std::lower_bound(module.queries, end, u64(symbol.st_value),
                                        [](const Query& a, u64 address) { return a.address < address; });
        for (; query != end && query->address < symbol.st_value + symbol.st_size; ++query) {
            // If functions overlap, the one that begins last is the right one.
            const bool hasBetterFunction = query->symbol->function[0] && query->functionStart >= symbol.st_value;
            if (hasBetterFunction)
                continue;
            query->functionStart = symbol.st_value;
            CopyFunctionName(query->symbol->function, names.Slice(symbol.st_name, ~0ull).ReadText());
        }
    }
}

struct ElfFile {
    const HostTableReader file;
    const Elf64_Ehdr header = HostTableReader(file).Read<Elf64_Ehdr>();

    bool IsValid() const {
        return std::memcmp(header.e_ident, ELFMAG, SELFMAG) == 0 && header.e_ident[EI_CLASS] == ELFCLASS64;
    }

    Elf64_Shdr GetSection(u32 index) const {
        const u64 offset = header.e_shoff + u64(index) * sizeof(Elf64_Shdr);
        return file.Slice(offset, sizeof(Elf64_Shdr)).Read<Elf64_Shdr>();
    }

    // Returns nothing for a section that is compressed or isn't in the file.
    HostTableReader GetContent(const Elf64_Shdr& section) const {
        const bool isPlain = section.sh_type != SHT_NOBITS && !(section.sh_flags & SHF_COMPRESSED);
        return isPlain ? file.Slice(section.sh_offset, section.sh_size) : HostTableReader{};
    }

    // Converts an offset in the file to the address that the file's tables use for it.
    u64 ToTableAddress(u64 fileOffset) const {
        for (u32 i = 0; i < header.e_phnum; ++i) {
            const u64 headerOffset = header.e_phoff + u64(i) * sizeof(Elf64_Phdr);
            const auto segment = file.Slice(headerOffset, sizeof(Elf64_Phdr)).Read<Elf64_Phdr>();
            const u64 offsetInSegment = fileOffset - segment.p_offset;
            const bool isInSegment = fileOffset >= segment.p_offset && offsetInSegment < segment.p_filesz;
            if (segment.p_type == PT_LOAD && isInSegment)
                return segment.p_vaddr + offsetInSegment;
        }
        return fileOffset;
    }
};

// Looks up the module's queries in its file. The caller has set their addresses to offsets in the file.
void ReadModule(Module& module) {
    const ElfFile elf = {module.file};
    if (!elf.IsValid())
        return;
    for (u32 i = 0; i < module.count; ++i) {
        Query& query = module.queries[i];
        query.address = elf.ToTableAddress(query.address);
        query.symbol->offset = query.address;
    }
    std::sort(module.queries, module.queries + module.count,
              [](const Query& a, const Query& b) { return a.address < b.address; });

    const HostTableReader names = elf.GetContent(elf.GetSection(elf.header.e_shstrndx));
    for (u32 i = 0; i < elf.header.e_shnum; ++i) {
        const Elf64_Shdr section = elf.GetSection(i);
        const std::string_view name = names.Slice(section.sh_name, ~0ull).ReadText();
        if (section.sh_type == SHT_SYMTAB || section.sh_type == SHT_DYNSYM)
            FindFunctions(module, elf.GetContent(section), elf.GetContent(elf.GetSection(section.sh_link)));
        else if (name == ".debug_line")
            module.lineTable = elf.GetContent(section);
        else if (name == ".debug_line_str")
            module.lineStrings = elf.GetContent(section);
        else if (name == ".debug_str")
            module.strings = elf.GetContent(section);
    }
    FindLines(module);
}

// A part of a file that is mapped to memory.
struct Mapping { u64 begin, end, fileOffset; const char* path; };    // `path` is null for other memory

// Reads /proc/self/maps line by line with a small buffer.
class MapsReader {
public:
    // Reads a line such as "7f0a1000-7f0b2000 r-xp 00003000 08:02 1835 /usr/lib/libc.so.6". The path is valid until the
    // next call.
    bool Next(Mapping& out) {
        char* lineEnd = FindLineEnd();
        if (!lineEnd) {
            FillBuffer();
            lineEnd = FindLineEnd();
        }
        if (!lineEnd)
            return false;
        *lineEnd = 0;
        char* line = m_text + m_position;
        m_position = size_t(lineEnd - m_text) + 1;
        out.begin = std::strtoull(line, &line, 16);
        out.end = std::strtoull(line + 1, &line, 16);
        out.fileOffset = std::strtoull(line + 6, &line, 16);    // after " r-xp "
        out.path = std::strchr(line, '/');
        return true;
    }

private:
    char* FindLineEnd() { return static_cast<char*>(std::memchr(m_text + m_position, '\n', m_size - m_position)); }

    // Moves the incomplete line to the front, and reads more text after it.
    void FillBuffer() {
        std::memmove(m_text, m_text + m_position, m_size - m_position);
        m_size -= m_position;
        m_position = 0;
        const ssize_t count = m_fd < 0 ? 0 : read(m_fd, m_text + m_size, sizeof m_text - m_size);
        m_size += count > 0 ? size_t(count) : 0;
    }

    const HostFd m_fd = open("/proc/self/maps", O_RDONLY | O_CLOEXEC);
    size_t m_position = 0, m_size = 0;
    char m_text[8192];
};

constexpr size_t MAX_PATH = 1024;

// Opens a module's file. Returns -1 if that fails.
int OpenModule(const char* path) {
    // This link works even if the program's file has been replaced since the program started. Its target is the path
    // that /proc/self/maps contains.
    constexpr char ownProgram[] = "/proc/self/exe";
    char ownPath[MAX_PATH];
    const ssize_t length = readlink(ownProgram, ownPath, sizeof ownPath - 1);
    ownPath[std::max<ssize_t>(length, 0)] = 0;
    const bool isOwnProgram = std::strcmp(path, ownPath) == 0;
    return open(isOwnProgram ? ownProgram : path, O_RDONLY | O_CLOEXEC);
}

// Looks up the module's queries in its file, and then empties the module's list of queries.
void LookUpModule(Module& module, const char* path) {
    if (!module.count)
        return;
    const HostFd fd = OpenModule(path);
    struct stat info;
    if (fd >= 0 && fstat(fd, &info) == 0 && info.st_size > 0) {
        void* file = mmap(nullptr, size_t(info.st_size), PROT_READ, MAP_PRIVATE, fd, 0);
        if (file != MAP_FAILED) {
            module.file = {static_cast<u8*>(file), static_cast<u8*>(file) + info.st_size};
            ReadModule(module);
            munmap(file, size_t(info.st_size));
        }
    }
    module = {};
}

} // namespace

void HostSymbolFind(const u64* addresses, u32 count, HostSymbol* out) {
    count = std::min(count, MAX_QUERIES);
    for (u32 i = 0; i < count; ++i)
        out[i] = {};
    // A module has several mappings, one after the other. Collect all of its addresses before looking them up.
    Module module = {};
    char modulePath[MAX_PATH] = "";
    MapsReader maps;
    Mapping mapping;
    while (maps.Next(mapping)) {
        if (!mapping.path)
            continue;
        if (std::strcmp(mapping.path, modulePath) != 0) {
            LookUpModule(module, modulePath);
            CopyText(modulePath, mapping.path);
        }
        for (u32 i = 0; i < count; ++i) {
            if (addresses[i] < mapping.begin || addresses[i] >= mapping.end)
                continue;
            CopyText(out[i].module, std::strrchr(mapping.path, '/') + 1);
            out[i].offset = addresses[i] - mapping.begin + mapping.fileOffset;
            module.queries[module.count++] = {out[i].offset, &out[i], 0};
        }
    }
    LookUpModule(module, modulePath);
}
