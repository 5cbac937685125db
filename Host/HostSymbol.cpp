#include "Host/HostSymbol.h"
#include "Host/HostFd.h"
#include "Host/HostTables.h"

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

// Leaves out a list of template arguments, which begins with I and ends with E.
void SkipArguments(std::string_view& name) {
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
        if (c == 'L') {                               // a value: its type's letter, then the number
            skip(1);
            while (isDigit())
                skip(1);
            ++depth;
        } else if (c == 'S' || c == 'T') {            // something named before: S_, S1_, St, T_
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

// Names of functions, as "Room::Class<>::Function". Operators and the like keep their mangled form.
template <size_t N>
void CopyFunction(char (&out)[N], const char* mangled) {
    std::string_view name = mangled;
    size_t size = 0;
    const auto add = [&](std::string_view text) {
        const size_t taken = std::min(text.size(), N - 1 - size);
        std::memcpy(out + size, text.data(), taken);
        size += taken;
        out[size] = 0;
    };
    const auto fail = [&] { CopyText(out, mangled); };
    if (!name.starts_with("_Z"))
        return fail();
    name.remove_prefix(2);
    bool inner = false;
    while (name.starts_with("Z")) {                   // something inside a function: a lambda, a local class
        name.remove_prefix(1);
        inner = true;
    }
    const bool nested = name.starts_with("N");
    if (nested)
        name.remove_prefix(1);
    while (name.starts_with("K") || name.starts_with("L"))
        name.remove_prefix(1);
    if (name.starts_with("St")) {
        name.remove_prefix(2);
        add("std::");
    }
    std::string_view last;
    do {
        if (name.starts_with("L"))
            name.remove_prefix(1);
        size_t length = 0, digits = 0;
        while (digits < name.size() && name[digits] >= '0' && name[digits] <= '9')
            length = length * 10 + size_t(name[digits++] - '0');
        if (digits) {
            if (length > name.size() - digits)
                return fail();
            if (!last.empty())
                add("::");
            last = name.substr(digits, length);
            add(last.starts_with("_GLOBAL__N") ? "(anonymous namespace)" : last);
            name.remove_prefix(digits + length);
            if (name.starts_with("I")) {
                add("<>");
                SkipArguments(name);
            }
        } else if (nested && !last.empty() && name.size() > 1 && (name[0] == 'C' || name[0] == 'D') && name[1] <= '9') {
            add(name[0] == 'C' ? "::" : "::~");
            add(last);
            name.remove_prefix(2);
        } else {
            return fail();
        }
    } while (nested && !name.empty() && name[0] != 'E');
    if (inner)
        add("::(local)");
}

struct Wanted { u64 address; HostSymbol* symbol; u64 start; };
constexpr u32 MAX_WANTED = 256;

struct Module {
    HostTables file;
    HostTables line, lineText, text;                      // .debug_line, .debug_line_str, .debug_str
    Wanted wanted[MAX_WANTED];                        // sorted by address
    u32 count;
};

struct FileNames { const char* folder; const char* name; };

// One entry of a version 5 folder or file table. Forms that no compiler uses there end the table.
bool TakeEntry(Module& module, HostTables& in, HostTables formats, u32 formatCount, bool wide, const char*& name,
               u64& folder) {
    for (u32 i = 0; i < formatCount; ++i) {
        const u64 content = formats.Uleb(), form = formats.Uleb();
        const char* text = nullptr;
        u64 number = 0;
        switch (form) {
        case 0x08: text = in.Text(); break;           // string
        case 0x0E:                                    // strp
        case 0x1F: {                                  // line_strp
            const u64 offset = wide ? in.Take<u64>() : in.Take<u32>();
            text = (form == 0x0E ? module.text : module.lineText).Part(offset, ~0ull).Text();
            break;
        }
        case 0x0B: number = in.Take<u8>(); break;     // data1
        case 0x05: number = in.Take<u16>(); break;    // data2
        case 0x0F: number = in.Uleb(); break;         // udata
        case 0x1E: in.Skip(16); break;                // data16: a digest
        default: return false;
        }
        if (content == 1 && text)
            name = text;
        if (content == 2)
            folder = number;
    }
    return true;
}

FileNames FindFileOld(HostTables folders, u64 index) {
    HostTables in = folders;
    while (in.at < in.end && *in.Text()) {}
    for (u64 file = 1; in.at < in.end; ++file) {
        const char* name = in.Text();
        if (!*name)
            break;
        const u64 folder = in.Uleb();
        in.Uleb();
        in.Uleb();
        if (file != index)
            continue;
        const char* folderName = "";
        for (u64 i = 0; i < folder; ++i)
            folderName = folders.Text();
        return {folderName, name};
    }
    return {"", ""};
}

FileNames FindFile(Module& module, HostTables tables, u64 index, u16 version, bool wide) {
    if (version < 5)
        return FindFileOld(tables, index);
    const auto takeFormats = [&](u32& count) {
        count = tables.Take<u8>();
        HostTables formats = tables;
        for (u32 i = 0; i < 2 * count; ++i)
            tables.Uleb();
        return formats;
    };
    u32 folderFormatCount, fileFormatCount;
    const HostTables folderFormats = takeFormats(folderFormatCount);
    const u64 folderCount = tables.Uleb();
    const HostTables folders = tables;
    const char* name = "";
    u64 folder = 0;
    for (u64 i = 0; i < folderCount; ++i) {
        if (!TakeEntry(module, tables, folderFormats, folderFormatCount, wide, name, folder))
            return {"", ""};
    }
    const HostTables fileFormats = takeFormats(fileFormatCount);
    const u64 fileCount = tables.Uleb();
    folder = 0;
    name = "";
    for (u64 i = 0; i <= index && i < fileCount; ++i) {
        if (!TakeEntry(module, tables, fileFormats, fileFormatCount, wide, name, folder))
            return {"", ""};
    }
    const char* folderName = "";
    u64 ignored;
    HostTables in = folders;
    for (u64 i = 0; i <= folder && i < folderCount; ++i)
        TakeEntry(module, in, folderFormats, folderFormatCount, wide, folderName, ignored);
    return {folderName, name};
}

// Runs one unit's line program. Each row covers the addresses up to the next one.
void RunLines(Module& module, HostTables in, u16 version, bool wide) {
    if (version >= 5)
        in.Take<u16>();                               // address and segment sizes
    const u64 headerSize = wide ? in.Take<u64>() : in.Take<u32>();
    HostTables program = in.Part(headerSize, ~0ull);
    const u8 instructionSize = in.Take<u8>();
    if (version >= 4)
        in.Take<u8>();
    in.Take<u8>();
    const s8 lineBase = in.Take<s8>();
    const u8 lineRange = in.Take<u8>();
    const u8 opcodeBase = in.Take<u8>();
    const HostTables lengths = in.Part(0, opcodeBase ? opcodeBase - 1u : 0u);
    in.Skip(u64(lengths.end - lengths.at));
    if (!lineRange)
        return;

    struct Row { u64 address = 0, file = 1, line = 1; } row, last;
    bool started = false;
    const auto emit = [&] {
        if (started && row.address > last.address) {
            Wanted* end = module.wanted + module.count;
            Wanted* hit = std::lower_bound(module.wanted, end, last.address,
                                           [](const Wanted& a, u64 address) { return a.address < address; });
            for (; hit != end && hit->address < row.address; ++hit) {
                if (hit->symbol->line)
                    continue;
                FileNames names = FindFile(module, in, last.file, version, wide);
                for (const char** part : {&names.folder, &names.name}) {
                    while (std::strncmp(*part, "../", 3) == 0)        // from the build's folder to the sources
                        *part += 3;
                }
                const size_t folder = names.name[0] == '/' ? 0 : std::strlen(names.folder);
                std::snprintf(hit->symbol->file, sizeof hit->symbol->file, "%s%s%s", folder ? names.folder : "",
                              folder && names.folder[folder - 1] != '/' ? "/" : "", names.name);
                hit->symbol->line = u32(last.line);
            }
        }
        last = row;
        started = true;
    };
    while (program.at < program.end) {
        const u8 code = program.Take<u8>();
        if (code >= opcodeBase) {
            const u8 step = u8(code - opcodeBase);
            row.address += u64(step / lineRange) * instructionSize;
            row.line += u64(s64(lineBase) + step % lineRange);
            emit();
            continue;
        }
        switch (code) {
        case 0: {                                     // extended: length, code, operands
            const u64 size = program.Uleb();
            HostTables extended = program.Part(0, size);
            program.Skip(size);
            const u8 kind = extended.Take<u8>();
            if (kind == 1) {                          // end of the sequence
                emit();
                row = {};
                started = false;
            } else if (kind == 2) {
                row.address = extended.Take<u64>();
            }
            break;
        }
        case 1: emit(); break;
        case 2: row.address += program.Uleb() * instructionSize; break;
        case 3: row.line += u64(program.Sleb()); break;
        case 4: row.file = program.Uleb(); break;
        case 8: row.address += u64((255 - opcodeBase) / lineRange) * instructionSize; break;
        case 9: row.address += program.Take<u16>(); break;
        default:
            for (u8 i = 0; i < (size_t(code - 1) < size_t(lengths.end - lengths.at) ? lengths.at[code - 1] : 0); ++i)
                program.Uleb();
        }
    }
}

void FindLines(Module& module) {
    HostTables units = module.line;
    while (units.at < units.end) {
        u64 size = units.Take<u32>();
        const bool wide = size == 0xFFFFFFFF;
        if (wide)
            size = units.Take<u64>();
        HostTables unit = units.Part(0, size);
        units.Skip(size);
        const u16 version = unit.Take<u16>();
        if (version >= 2 && version <= 5)
            RunLines(module, unit, version, wide);
    }
}

void FindFunctions(Module& module, HostTables symbols, HostTables names) {
    while (symbols.at < symbols.end) {
        const Elf64_Sym symbol = symbols.Take<Elf64_Sym>();
        if (ELF64_ST_TYPE(symbol.st_info) != STT_FUNC || !symbol.st_value)
            continue;
        Wanted* end = module.wanted + module.count;
        Wanted* hit = std::lower_bound(module.wanted, end, u64(symbol.st_value),
                                       [](const Wanted& a, u64 address) { return a.address < address; });
        for (; hit != end && hit->address < symbol.st_value + symbol.st_size; ++hit) {
            if (hit->symbol->function[0] && hit->start >= symbol.st_value)
                continue;
            hit->start = symbol.st_value;
            CopyFunction(hit->symbol->function, names.Part(symbol.st_name, ~0ull).Text());
        }
    }
}

void ReadModule(Module& module) {
    HostTables in = module.file;
    const Elf64_Ehdr head = in.Take<Elf64_Ehdr>();
    if (std::memcmp(head.e_ident, ELFMAG, SELFMAG) != 0 || head.e_ident[EI_CLASS] != ELFCLASS64)
        return;
    const auto section = [&](u32 index) {
        return module.file.Part(head.e_shoff + u64(index) * sizeof(Elf64_Shdr), sizeof(Elf64_Shdr)).Take<Elf64_Shdr>();
    };
    const auto content = [&](const Elf64_Shdr& header) {
        const bool plain = header.sh_type != SHT_NOBITS && !(header.sh_flags & SHF_COMPRESSED);
        return plain ? module.file.Part(header.sh_offset, header.sh_size) : HostTables{};
    };
    // Wanted addresses are offsets in the file so far; symbols and lines speak of the addresses it is linked for.
    for (u32 i = 0; i < module.count; ++i) {
        for (u32 p = 0; p < head.e_phnum; ++p) {
            const auto segment =
                module.file.Part(head.e_phoff + u64(p) * sizeof(Elf64_Phdr), sizeof(Elf64_Phdr)).Take<Elf64_Phdr>();
            const u64 offset = module.wanted[i].address - segment.p_offset;
            if (segment.p_type == PT_LOAD && module.wanted[i].address >= segment.p_offset &&
                offset < segment.p_filesz) {
                module.wanted[i].address = segment.p_vaddr + offset;
                break;
            }
        }
        module.wanted[i].symbol->offset = module.wanted[i].address;
    }
    std::sort(module.wanted, module.wanted + module.count,
              [](const Wanted& a, const Wanted& b) { return a.address < b.address; });

    const HostTables names = content(section(head.e_shstrndx));
    for (u32 i = 0; i < head.e_shnum; ++i) {
        const Elf64_Shdr header = section(i);
        const std::string_view name = names.Part(header.sh_name, ~0ull).Text();
        if (header.sh_type == SHT_SYMTAB || header.sh_type == SHT_DYNSYM)
            FindFunctions(module, content(header), content(section(header.sh_link)));
        else if (name == ".debug_line")
            module.line = content(header);
        else if (name == ".debug_line_str")
            module.lineText = content(header);
        else if (name == ".debug_str")
            module.text = content(header);
    }
    FindLines(module);
}

// Reads /proc/self/maps line by line through a small window.
class Maps {
public:
    bool Next(u64& from, u64& to, u64& offset, const char*& path) {
        char* end = static_cast<char*>(std::memchr(m_text + m_at, '\n', m_size - m_at));
        if (!end) {
            std::memmove(m_text, m_text + m_at, m_size - m_at);
            m_size -= m_at;
            m_at = 0;
            const ssize_t count = m_fd < 0 ? 0 : read(m_fd, m_text + m_size, sizeof m_text - m_size);
            m_size += count > 0 ? size_t(count) : 0;
            end = static_cast<char*>(std::memchr(m_text, '\n', m_size));
            if (!end)
                return false;
        }
        *end = 0;
        char* line = m_text + m_at;
        m_at = size_t(end - m_text) + 1;
        from = std::strtoull(line, &line, 16);
        to = std::strtoull(line + 1, &line, 16);
        offset = std::strtoull(line + 6, &line, 16);  // behind " r-xp "
        path = std::strchr(line, '/');
        return true;
    }

private:
    const HostFd m_fd = open("/proc/self/maps", O_RDONLY | O_CLOEXEC);
    size_t m_at = 0, m_size = 0;
    char m_text[8192];
};

} // namespace

void HostSymbolFind(const u64* addresses, u32 count, HostSymbol* out) {
    count = std::min(count, MAX_WANTED);
    for (u32 i = 0; i < count; ++i)
        out[i] = {};
    char done[1024] = "", program[sizeof done];
    // Leads to the program's own file also when that has been replaced since, and names it as its mappings do.
    constexpr char self[] = "/proc/self/exe";
    program[std::max<ssize_t>(readlink(self, program, sizeof program - 1), 0)] = 0;
    // A module has several mappings; all its addresses are gathered first and looked up at the last of them.
    Module module = {};
    const auto finish = [&] {
        const HostFd fd = module.count ? open(std::strcmp(done, program) ? done : self, O_RDONLY | O_CLOEXEC) : -1;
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
    Maps maps;
    u64 from, to, offset;
    const char* path;
    while (maps.Next(from, to, offset, path)) {
        if (!path)
            continue;
        if (std::strcmp(path, done) != 0) {
            finish();
            CopyText(done, path);
        }
        for (u32 i = 0; i < count; ++i) {
            if (addresses[i] < from || addresses[i] >= to)
                continue;
            CopyText(out[i].module, std::strrchr(path, '/') + 1);
            out[i].offset = addresses[i] - from + offset;
            module.wanted[module.count++] = {out[i].offset, &out[i], 0};
        }
    }
    finish();
}
