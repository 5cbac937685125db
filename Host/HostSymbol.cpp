#include "Host/HostSymbol.h"
#include "Host/HostFd.h"
#include "Host/HostTableReader.h"

#include <elf.h>
#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>

// Reads the ELF file of each module in place: its symbol table for the functions and its DWARF line table (versions 2
// to 5) for file and line. Nothing here allocates or locks.

namespace {

template <size_t N>
void CopyText(char (&out)[N], std::string_view text) {
    const size_t size = std::min(text.size(), N - 1);
    std::memcpy(out, text.data(), size);
    out[size] = 0;
}

// Removes a list of template arguments, which begins with I and ends with E.
void SkipTemplateArguments(std::string_view& name) {
    const auto isDigit = [&] { return !name.empty() && name[0] >= '0' && name[0] <= '9'; };
    const auto skip = [&](size_t count) { name.remove_prefix(std::min(count, name.size())); };
    for (u32 depth = 0; !name.empty();) {
        if (isDigit()) {
            size_t length = 0;
            for (; isDigit(); skip(1))
                length = length * 10 + size_t(name[0] - '0');
            skip(length);
            continue;
        }
        const char c = name[0];
        skip(1);
        if (c == 'L') {                               // a value: the letter of its type, then the number
            skip(1);
            while (isDigit())
                skip(1);
            ++depth;
        } else if (c == 'S' || c == 'T') {            // a repeated name: S_, S1_, St, T_
            if (!name.empty() && name[0] >= 'a' && name[0] <= 'z')
                skip(1);
            else
                skip(name.find('_') + 1);
        } else if (c == 'I' || c == 'N' || c == 'X' || c == 'J' || c == 'F') {
            ++depth;
        } else if (c == 'E' && --depth == 0) {
            return;
        }
    }
}

// Writes a function's readable name, such as "Namespace::Class<>::Function", without parameters and template arguments.
// Operators and other special functions keep their mangled name.
template <size_t N>
void CopyFunctionName(char (&out)[N], const char* mangled) {
    std::string_view name = mangled;
    size_t size = 0;
    const auto add = [&](std::string_view text) {
        const size_t added = std::min(text.size(), N - 1 - size);
        std::memcpy(out + size, text.data(), added);
        size += added;
        out[size] = 0;
    };
    const auto fail = [&] { CopyText(out, mangled); };
    if (!name.starts_with("_Z"))
        return fail();
    name.remove_prefix(2);
    bool isLocal = false;
    while (name.starts_with("Z")) {                   // inside another function, such as a lambda or a local class
        name.remove_prefix(1);
        isLocal = true;
    }
    const bool isNested = name.starts_with("N");
    if (isNested)
        name.remove_prefix(1);
    while (name.starts_with("K") || name.starts_with("L"))
        name.remove_prefix(1);
    if (name.starts_with("St")) {
        name.remove_prefix(2);
        add("std::");
    }
    std::string_view lastPart;
    do {
        if (name.starts_with("L"))
            name.remove_prefix(1);
        size_t length = 0, digits = 0;
        while (digits < name.size() && name[digits] >= '0' && name[digits] <= '9')
            length = length * 10 + size_t(name[digits++] - '0');
        if (digits) {
            if (length > name.size() - digits)
                return fail();
            if (!lastPart.empty())
                add("::");
            lastPart = name.substr(digits, length);
            add(lastPart.starts_with("_GLOBAL__N") ? "(anonymous namespace)" : lastPart);
            name.remove_prefix(digits + length);
            if (name.starts_with("I")) {
                add("<>");
                SkipTemplateArguments(name);
            }
        } else if (isNested && !lastPart.empty() && name.size() > 1 && (name[0] == 'C' || name[0] == 'D') &&
                   name[1] <= '9') {                  // a constructor or destructor
            add(name[0] == 'C' ? "::" : "::~");
            add(lastPart);
            name.remove_prefix(2);
        } else {
            return fail();
        }
    } while (isNested && !name.empty() && name[0] != 'E');
    if (isLocal)
        add("::(local)");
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

// How a value is stored (DW_FORM_...), and its meaning (DW_LNCT_...).
enum : u64 { FORM_DATA2 = 0x05, FORM_STRING = 0x08, FORM_DATA1 = 0x0B, FORM_STRP = 0x0E, FORM_UDATA = 0x0F,
             FORM_DATA16 = 0x1E, FORM_LINE_STRP = 0x1F };
enum : u64 { CONTENT_PATH = 1, CONTENT_FOLDER_INDEX = 2 };

// Reads an entry of the table of folders or files in version 5. Returns false for formats that no compiler uses there.
bool ReadFileEntry(Module& module, HostTableReader& reader, HostTableReader formats, u32 formatCount, bool is64Bit,
                   const char*& name, u64& folder) {
    for (u32 i = 0; i < formatCount; ++i) {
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
            name = text;
        if (content == CONTENT_FOLDER_INDEX)
            folder = number;
    }
    return true;
}

// The folders are texts, and an empty one ends them. Each file has a name, the number of its folder, a time and a size.
FileNames FindFileBeforeVersion5(HostTableReader folders, u64 index) {
    HostTableReader reader = folders;
    while (reader.position < reader.end && *reader.ReadText()) {}
    for (u64 file = 1; reader.position < reader.end; ++file) {
        const char* name = reader.ReadText();
        if (!*name)
            break;
        const u64 folder = reader.ReadUleb();
        reader.ReadUleb();
        reader.ReadUleb();
        if (file != index)
            continue;
        const char* folderName = "";
        for (u64 i = 0; i < folder; ++i)
            folderName = folders.ReadText();
        return {folderName, name};
    }
    return {"", ""};
}

// Returns the name and folder of the file with this number in a line program.
FileNames FindFile(Module& module, HostTableReader tables, u64 index, u16 version, bool is64Bit) {
    if (version < 5)
        return FindFileBeforeVersion5(tables, index);
    // There is a table of folders and a table of files. Each has the formats of its fields, the number of entries, and
    // the entries.
    const auto readFormats = [&](u32& count) {
        count = tables.Read<u8>();
        HostTableReader formats = tables;
        for (u32 i = 0; i < 2 * count; ++i)
            tables.ReadUleb();
        return formats;
    };
    u32 folderFormatCount, fileFormatCount;
    const HostTableReader folderFormats = readFormats(folderFormatCount);
    const u64 folderCount = tables.ReadUleb();
    const HostTableReader folders = tables;
    const char* name = "";
    u64 folder = 0;
    for (u64 i = 0; i < folderCount; ++i) {
        if (!ReadFileEntry(module, tables, folderFormats, folderFormatCount, is64Bit, name, folder))
            return {"", ""};
    }
    const HostTableReader fileFormats = readFormats(fileFormatCount);
    const u64 fileCount = tables.ReadUleb();
    folder = 0;
    name = "";
    for (u64 i = 0; i <= index && i < fileCount; ++i) {
        if (!ReadFileEntry(module, tables, fileFormats, fileFormatCount, is64Bit, name, folder))
            return {"", ""};
    }
    const char* folderName = "";
    u64 ignored;
    HostTableReader reader = folders;
    for (u64 i = 0; i <= folder && i < folderCount; ++i)
        ReadFileEntry(module, reader, folderFormats, folderFormatCount, is64Bit, folderName, ignored);
    return {folderName, name};
}

// The instructions of line programs (DW_LNS_... and DW_LNE_...).
enum : u8 { EXTENDED = 0, COPY = 1, ADVANCE_PC = 2, ADVANCE_LINE = 3, SET_FILE = 4, CONST_ADD_PC = 8,
            FIXED_ADVANCE_PC = 9 };
enum : u8 { END_SEQUENCE = 1, SET_ADDRESS = 2 };

// Writes the source file, relative to the top folder of the sources, and the line.
void SetSource(HostSymbol& symbol, FileNames names, u64 line) {
    for (const char** part : {&names.folder, &names.name}) {
        while (std::strncmp(*part, "../", 3) == 0)    // from the build folder to the sources
            *part += 3;
    }
    const size_t folderLength = names.name[0] == '/' ? 0 : std::strlen(names.folder);
    const bool needsSlash = folderLength && names.folder[folderLength - 1] != '/';
    std::snprintf(symbol.file, sizeof symbol.file, "%s%s%s", folderLength ? names.folder : "", needsSlash ? "/" : "",
                  names.name);
    symbol.line = u32(line);
}

// Sets the file and line of the queried addresses in one compilation unit, by running its line program. Each row of the
// program covers the addresses up to the next row.
void RunLineProgram(Module& module, HostTableReader header, u16 version, bool is64Bit) {
    if (version >= 5)
        header.Read<u16>();                               // address and segment sizes
    const u64 headerSize = is64Bit ? header.Read<u64>() : header.Read<u32>();
    HostTableReader program = header.Slice(headerSize, ~0ull);
    const u8 instructionSize = header.Read<u8>();
    if (version >= 4)
        header.Read<u8>();                                // instructions per bundle
    header.Read<u8>();                                    // whether rows begin a statement
    const s8 lineBase = header.Read<s8>();
    const u8 lineRange = header.Read<u8>();
    const u8 opcodeBase = header.Read<u8>();
    const HostTableReader operandCounts = header.Slice(0, opcodeBase ? opcodeBase - 1u : 0u);
    header.Skip(u64(operandCounts.end - operandCounts.position));
    if (!lineRange)
        return;

    struct Row { u64 address = 0, file = 1, line = 1; } row, previous;
    bool hasPrevious = false;
    const auto addRow = [&] {
        if (hasPrevious && row.address > previous.address) {
            Query* end = module.queries + module.count;
            Query* query = std::lower_bound(module.queries, end, previous.address,
                                            [](const Query& a, u64 address) { return a.address < address; });
            for (; query != end && query->address < row.address; ++query) {
                if (!query->symbol->line)
                    SetSource(*query->symbol, FindFile(module, header, previous.file, version, is64Bit), previous.line);
            }
        }
        previous = row;
        hasPrevious = true;
    };
    while (program.position < program.end) {
        const u8 code = program.Read<u8>();
        if (code >= opcodeBase) {
            const u8 step = u8(code - opcodeBase);
            row.address += u64(step / lineRange) * instructionSize;
            row.line += u64(s64(lineBase) + step % lineRange);
            addRow();
            continue;
        }
        switch (code) {
        case EXTENDED: {                              // size, code, operands
            const u64 size = program.ReadUleb();
            HostTableReader extended = program.Slice(0, size);
            program.Skip(size);
            const u8 extendedCode = extended.Read<u8>();
            if (extendedCode == END_SEQUENCE) {
                addRow();
                row = {};
                hasPrevious = false;
            } else if (extendedCode == SET_ADDRESS) {
                row.address = extended.Read<u64>();
            }
            break;
        }
        case COPY: addRow(); break;
        case ADVANCE_PC: row.address += program.ReadUleb() * instructionSize; break;
        case ADVANCE_LINE: row.line += u64(program.ReadSleb()); break;
        case SET_FILE: row.file = program.ReadUleb(); break;
        case CONST_ADD_PC: row.address += u64((255 - opcodeBase) / lineRange) * instructionSize; break;
        case FIXED_ADVANCE_PC: row.address += program.Read<u16>(); break;
        default:                                      // skip the operands, whose number is in the header
            const bool isKnown = size_t(code - 1) < size_t(operandCounts.end - operandCounts.position);
            for (u8 i = 0; i < (isKnown ? operandCounts.position[code - 1] : 0); ++i)
                program.ReadUleb();
        }
    }
}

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
        if (version >= 2 && version <= 5)
            RunLineProgram(module, unit, version, is64Bit);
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
            if (query->symbol->function[0] && query->functionStart >= symbol.st_value)
                continue;
            query->functionStart = symbol.st_value;
            CopyFunctionName(query->symbol->function, names.Slice(symbol.st_name, ~0ull).ReadText());
        }
    }
}

void ReadModule(Module& module) {
    HostTableReader reader = module.file;
    const Elf64_Ehdr elfHeader = reader.Read<Elf64_Ehdr>();
    if (std::memcmp(elfHeader.e_ident, ELFMAG, SELFMAG) != 0 || elfHeader.e_ident[EI_CLASS] != ELFCLASS64)
        return;
    const auto readSection = [&](u32 index) {
        const u64 offset = elfHeader.e_shoff + u64(index) * sizeof(Elf64_Shdr);
        return module.file.Slice(offset, sizeof(Elf64_Shdr)).Read<Elf64_Shdr>();
    };
    const auto getContent = [&](const Elf64_Shdr& header) {
        const bool isPlain = header.sh_type != SHT_NOBITS && !(header.sh_flags & SHF_COMPRESSED);
        return isPlain ? module.file.Slice(header.sh_offset, header.sh_size) : HostTableReader{};
    };
    // The queries' addresses are still offsets in the file. Convert them to the addresses that the file's tables use.
    for (u32 i = 0; i < module.count; ++i) {
        Query& query = module.queries[i];
        for (u32 p = 0; p < elfHeader.e_phnum; ++p) {
            const u64 segmentOffset = elfHeader.e_phoff + u64(p) * sizeof(Elf64_Phdr);
            const auto segment = module.file.Slice(segmentOffset, sizeof(Elf64_Phdr)).Read<Elf64_Phdr>();
            const u64 offset = query.address - segment.p_offset;
            if (segment.p_type == PT_LOAD && query.address >= segment.p_offset && offset < segment.p_filesz) {
                query.address = segment.p_vaddr + offset;
                break;
            }
        }
        query.symbol->offset = query.address;
    }
    std::sort(module.queries, module.queries + module.count,
              [](const Query& a, const Query& b) { return a.address < b.address; });

    const HostTableReader names = getContent(readSection(elfHeader.e_shstrndx));
    for (u32 i = 0; i < elfHeader.e_shnum; ++i) {
        const Elf64_Shdr header = readSection(i);
        const std::string_view name = names.Slice(header.sh_name, ~0ull).ReadText();
        if (header.sh_type == SHT_SYMTAB || header.sh_type == SHT_DYNSYM)
            FindFunctions(module, getContent(header), getContent(readSection(header.sh_link)));
        else if (name == ".debug_line")
            module.lineTable = getContent(header);
        else if (name == ".debug_line_str")
            module.lineStrings = getContent(header);
        else if (name == ".debug_str")
            module.strings = getContent(header);
    }
    FindLines(module);
}

// Reads /proc/self/maps line by line with a small buffer.
class MapsReader {
public:
    bool Next(u64& begin, u64& end, u64& offset, const char*& path) {
        char* lineEnd = static_cast<char*>(std::memchr(m_text + m_position, '\n', m_size - m_position));
        if (!lineEnd) {
            std::memmove(m_text, m_text + m_position, m_size - m_position);
            m_size -= m_position;
            m_position = 0;
            const ssize_t count = m_fd < 0 ? 0 : read(m_fd, m_text + m_size, sizeof m_text - m_size);
            m_size += count > 0 ? size_t(count) : 0;
            lineEnd = static_cast<char*>(std::memchr(m_text, '\n', m_size));
            if (!lineEnd)
                return false;
        }
        *lineEnd = 0;
        char* line = m_text + m_position;
        m_position = size_t(lineEnd - m_text) + 1;
        begin = std::strtoull(line, &line, 16);
        end = std::strtoull(line + 1, &line, 16);
        offset = std::strtoull(line + 6, &line, 16);  // after " r-xp "
        path = std::strchr(line, '/');
        return true;
    }

private:
    const HostFd m_fd = open("/proc/self/maps", O_RDONLY | O_CLOEXEC);
    size_t m_position = 0, m_size = 0;
    char m_text[8192];
};

} // namespace

void HostSymbolFind(const u64* addresses, u32 count, HostSymbol* out) {
    count = std::min(count, MAX_QUERIES);
    for (u32 i = 0; i < count; ++i)
        out[i] = {};
    char currentPath[1024] = "", ownPath[sizeof currentPath];
    // This link works even if the program's file was replaced since the start. Its target is the path in the mappings.
    constexpr char ownProgram[] = "/proc/self/exe";
    ownPath[std::max<ssize_t>(readlink(ownProgram, ownPath, sizeof ownPath - 1), 0)] = 0;
    // A module has several mappings, one after the other. Collect all of its addresses before looking them up.
    Module module = {};
    const auto lookUpModule = [&] {
        const char* path = std::strcmp(currentPath, ownPath) == 0 ? ownProgram : currentPath;
        const HostFd fd = module.count ? open(path, O_RDONLY | O_CLOEXEC) : -1;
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
    };
    MapsReader maps;
    u64 begin, end, offset;
    const char* path;
    while (maps.Next(begin, end, offset, path)) {
        if (!path)
            continue;
        if (std::strcmp(path, currentPath) != 0) {
            lookUpModule();
            CopyText(currentPath, path);
        }
        for (u32 i = 0; i < count; ++i) {
            if (addresses[i] < begin || addresses[i] >= end)
                continue;
            CopyText(out[i].module, std::strrchr(path, '/') + 1);
            out[i].offset = addresses[i] - begin + offset;
            module.queries[module.count++] = {out[i].offset, &out[i], 0};
        }
    }
    lookUpModule();
}
