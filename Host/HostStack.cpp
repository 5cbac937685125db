#include "Host/HostFault.h"
#include "Host/HostMemory.h"
#include "Host/HostTableReader.h"

#include <dlfcn.h>

// Walks a stack with the tables that compilers write for exceptions (.eh_frame, in DWARF's format). Every library has
// them. Frame pointers are used for code without tables. The loader finds the tables without a lock, so the walk is
// safe in a fault filter.

namespace {

// DWARF register numbers, which the unwind tables use.
enum : u32 { RBP = 6, RSP = 7, RETURN = 16, REGISTERS = 17 };
using Registers = std::array<u64, REGISTERS>;

// The instructions of the tables (DW_CFA_...). The first three have their code in the high 2 bits of a byte, and an
// operand in the low 6 bits.
enum : u8 { ADVANCE_LOC = 1, OFFSET = 2, RESTORE = 3 };
enum : u8 {
    NOP = 0x00, SET_LOC = 0x01, ADVANCE_LOC1 = 0x02, ADVANCE_LOC2 = 0x03, ADVANCE_LOC4 = 0x04, OFFSET_EXTENDED = 0x05,
    RESTORE_EXTENDED = 0x06, UNDEFINED = 0x07, SAME_VALUE = 0x08, REGISTER = 0x09, REMEMBER_STATE = 0x0A,
    RESTORE_STATE = 0x0B, DEF_CFA = 0x0C, DEF_CFA_REGISTER = 0x0D, DEF_CFA_OFFSET = 0x0E, DEF_CFA_EXPRESSION = 0x0F,
    EXPRESSION = 0x10, OFFSET_EXTENDED_SF = 0x11, DEF_CFA_SF = 0x12, DEF_CFA_OFFSET_SF = 0x13, VAL_EXPRESSION = 0x16,
    ARGS_SIZE = 0x2E,
};

struct TableReader : HostTableReader {
    // Reads an address in one of the encodings that are in use: absolute or relative to its own position, with 4 or 8
    // bytes.
    u64 ReadAddress(u8 encoding) {
        if (encoding == 0xFF)
            return 0;
        const u64 base = (encoding & 0x70) == 0x10 ? u64(position) : 0;
        switch (encoding & 0x0F) {
        case 0x03: return base + Read<u32>();
        case 0x0B: return base + u64(s64(Read<s32>()));
        default:   return base + Read<u64>();
        }
    }
};

// How to restore the caller's registers at an address. The CFA is the value of the stack pointer before the call.
struct Row {
    u32 cfaRegister = RSP;                            // the CFA is this register's value plus the offset
    s64 cfaOffset = 8;
    bool isUsable = true;                             // false if the CFA is computed by an expression
    s64 savedAt[REGISTERS] = {};                      // where a register is stored, relative to the CFA; 0: not stored
};

// The unwind data that the functions of an object file share (DWARF's "common information entry").
struct CommonEntry {
    u64 codeFactor = 1;
    s64 dataFactor = -8;
    u8  addressEncoding = 0;
    bool hasData = false;
    TableReader program;
};

// Reads a common information entry (CIE), as specified by the DWARF standard and, for .eh_frame, the Linux Standard
// Base. Only keeps the fields that are needed here.
CommonEntry ReadCommonEntry(TableReader reader) {
    CommonEntry common;
    const u32 size = reader.Read<u32>();
    reader.end = reader.Slice(0, size).end;
    reader.Read<u32>();                               // marks an entry as common
    const u8 version = reader.Read<u8>();
    const char* letters = reader.ReadText();
    common.codeFactor = reader.ReadUleb();
    common.dataFactor = reader.ReadSleb();
    if (version == 1)                                 // the register of the return address: always 16
        reader.Read<u8>();
    else
        reader.ReadUleb();
    if (*letters == 'z') {                            // each other letter describes a field of the data
        common.hasData = true;
        const u64 dataSize = reader.ReadUleb();
        TableReader data = reader;
        reader.Skip(dataSize);
        while (*++letters) {
            if (*letters == 'R')
                common.addressEncoding = data.Read<u8>();
            else if (*letters == 'L')                 // encoding of a function's exception data
                data.Read<u8>();
            else if (*letters == 'P')                 // the function that handles exceptions
                data.ReadAddress(data.Read<u8>());
            else
                break;                                // S marks a signal's frame and has no data
        }
    }
    common.program = reader;
    return common;
}

// Applies the instructions up to the address `target` to the row. `initial` is the row at the start of the function.
// The instructions say how to compute the CFA (the value of the stack pointer before the call) and where registers are
// saved, relative to the CFA. A position of 0 means that a register isn't saved.
void RunProgram(const CommonEntry& common, TableReader program, u64 address, u64 target, const Row& initial, Row& row) {
    Row remembered[8];
    u32 rememberedCount = 0;
    const auto setSaved = [&](u64 number, s64 offset) {
        if (number < REGISTERS)
            row.savedAt[number] = offset;
    };
    const auto restore = [&](u64 number) { setSaved(number, number < REGISTERS ? initial.savedAt[number] : 0); };
    const auto skipExpression = [&] { program.Skip(program.ReadUleb()); };
    while (program.position < program.end && address <= target) {
        const u8 code = program.Read<u8>();
        // These three instructions have an operand in their low six bits. All others use the whole byte as their code.
        const u8 operand = code & 0x3F;
        switch (code >> 6) {
        case ADVANCE_LOC: address += operand * common.codeFactor; continue;
        case OFFSET: setSaved(operand, s64(program.ReadUleb()) * common.dataFactor); continue;
        case RESTORE: restore(operand); continue;
        }
        switch (code) {
        case NOP:
            break;
        case SET_LOC:
            address = program.ReadAddress(common.addressEncoding);
            break;
        case ADVANCE_LOC1:
            address += program.Read<u8>() * common.codeFactor;
            break;
        case ADVANCE_LOC2:
            address += program.Read<u16>() * common.codeFactor;
            break;
        case ADVANCE_LOC4:
            address += program.Read<u32>() * common.codeFactor;
            break;
        case OFFSET_EXTENDED: {
            const u64 number = program.ReadUleb();
            setSaved(number, s64(program.ReadUleb()) * common.dataFactor);
            break;
        }
        case OFFSET_EXTENDED_SF: {
            const u64 number = program.ReadUleb();
            setSaved(number, program.ReadSleb() * common.dataFactor);
            break;
        }
        case RESTORE_EXTENDED:
            restore(program.ReadUleb());
            break;
        case UNDEFINED:
        case SAME_VALUE:
            setSaved(program.ReadUleb(), 0);
            break;
        case REGISTER:
            program.ReadUleb();
            program.ReadUleb();
            break;
        case REMEMBER_STATE:
            if (rememberedCount < std::size(remembered))
                remembered[rememberedCount++] = row;
            break;
        case RESTORE_STATE:
            if (rememberedCount)
                row = remembered[--rememberedCount];
            break;
        case DEF_CFA:
            row.cfaRegister = u32(program.ReadUleb());
            row.cfaOffset = s64(program.ReadUleb());
            row.isUsable = true;
            break;
        case DEF_CFA_SF:
            row.cfaRegister = u32(program.ReadUleb());
            row.cfaOffset = program.ReadSleb() * common.dataFactor;
            row.isUsable = true;
            break;
        case DEF_CFA_REGISTER:
            row.cfaRegister = u32(program.ReadUleb());
            break;
        case DEF_CFA_OFFSET:
            row.cfaOffset = s64(program.ReadUleb());
            break;
        case DEF_CFA_OFFSET_SF:
            row.cfaOffset = program.ReadSleb() * common.dataFactor;
            break;
        case DEF_CFA_EXPRESSION:
            skipExpression();
            row.isUsable = false;
            break;
        case EXPRESSION:
        case VAL_EXPRESSION:
            setSaved(program.ReadUleb(), 0);
            skipExpression();
            break;
        case ARGS_SIZE:
            program.ReadUleb();
            break;
        default:
            row.isUsable = false;
            return;
        }
    }
}

// Finds the unwind data of the last function that begins at or before the address.
bool FindFunctionEntry(u64 ip, TableReader& entry) {
    constexpr u8 version = 1;
    constexpr u8 absolute4Bytes = 0x03, signed4BytesFromIndex = 0x3B;
    dl_find_object module;
    if (_dl_find_object(reinterpret_cast<void*>(ip), &module) != 0 || !module.dlfo_eh_frame)
        return false;
    // The index begins with a version and three encodings: for the address of the tables, the number of pairs, and the
    // pairs. Each pair is a function and its entry, as 4-byte offsets from the index. Linkers use no other encodings.
    const u8* index = static_cast<const u8*>(module.dlfo_eh_frame);
    if (index[0] != version || index[2] != absolute4Bytes || index[3] != signed4BytesFromIndex)
        return false;
    const u8* moduleEnd = static_cast<const u8*>(module.dlfo_map_end);
    TableReader indexReader = {{index + 4, moduleEnd}};
    indexReader.ReadAddress(index[1]);                // skip the address of the tables
    const u32 pairCount = indexReader.Read<u32>();
    struct Pair { s32 function, entry; };
    const Pair* pairs = reinterpret_cast<const Pair*>(indexReader.position);
    const s64 offset = s64(ip - u64(index));
    const Pair* next = std::upper_bound(pairs, pairs + pairCount, offset,
                                        [](s64 value, const Pair& pair) { return value < pair.function; });
    if (next == pairs)
        return false;
    entry = {{index + next[-1].entry, moduleEnd}};
    return true;
}

// Finds how to restore the caller's registers at an address.
bool FindRow(u64 ip, Row& row) {
    TableReader reader;
    if (!FindFunctionEntry(ip, reader))
        return false;
    const u32 size = reader.Read<u32>();
    // The next field says how many bytes before itself the common entry begins.
    TableReader commonReader = reader;
    reader.end = reader.Slice(0, size).end;
    const u32 distanceToCommonEntry = reader.Read<u32>();
    commonReader.position -= distanceToCommonEntry;
    const CommonEntry common = ReadCommonEntry(commonReader);
    const u64 function = reader.ReadAddress(common.addressEncoding);
    const u64 functionSize = reader.ReadAddress(common.addressEncoding & 0x0F);
    if (ip - function >= functionSize)
        return false;
    if (common.hasData)
        reader.Skip(reader.ReadUleb());
    // The common program sets the row for the start of every function. The function's program then changes it. The
    // common program doesn't depend on addresses and has no initial row to restore, so pass placeholders for them.
    RunProgram(common, common.program, 0, 0, row, row);
    const Row initial = row;
    RunProgram(common, reader, function, ip, initial, row);
    return row.isUsable && row.cfaRegister < REGISTERS && row.savedAt[RETURN] != 0;
}

bool ReadStack(u64 address, u64& out) {
    return address % 8 == 0 && HostMemoryCopy(&out, reinterpret_cast<const void*>(address), sizeof out);
}

// Replaces the registers with the caller's, for code without tables. The frame pointer is the address where the
// caller's frame pointer is saved. The return address follows it.
bool StepByFramePointer(Registers& registers, u64& stackTop) {
    u64 callerFrame, returnAddress;
    if (registers[RBP] < registers[RSP] || !ReadStack(registers[RBP], callerFrame) ||
        !ReadStack(registers[RBP] + 8, returnAddress))
        return false;
    stackTop = registers[RBP] + 16;
    registers[RBP] = callerFrame;
    registers[RETURN] = returnAddress;
    registers[RSP] = stackTop;
    return true;
}

// Replaces the registers with the caller's. `stackTop` is the value of the stack pointer before the call.
bool StepToCaller(Registers& registers, bool isReturnAddress, u64& stackTop) {
    // A call may be a function's last instruction; its return address then belongs to the next function.
    const u64 address = registers[RETURN] - (isReturnAddress ? 1 : 0);
    Row row;
    if (!FindRow(address, row))
        return StepByFramePointer(registers, stackTop);
    stackTop = registers[row.cfaRegister] + u64(row.cfaOffset);
    Registers caller = registers;
    for (u32 i = 0; i < REGISTERS; ++i) {
        if (row.savedAt[i] && !ReadStack(stackTop + u64(row.savedAt[i]), caller[i]))
            return false;
    }
    caller[RSP] = stackTop;
    const bool isAbove = stackTop > registers[RSP];   // otherwise the stack is corrupt
    registers = caller;
    return isAbove;
}

} // namespace

u32 HostStackWalk(const HostContext& from, HostFrame* out, u32 capacity) {
    // In the order of DWARF's register numbers.
    Registers registers = {from.ax, from.dx, from.cx, from.bx, from.si, from.di, from.bp, from.sp};
    std::copy(std::begin(from.r), std::end(from.r), registers.begin() + 8);
    registers[RETURN] = from.ip;
    u32 count = 0;
    while (count < capacity && registers[RETURN]) {
        HostFrame& frame = out[count++];
        frame = {registers[RETURN], registers[RBP], 0, {}};
        u64 stackTop;
        if (!StepToCaller(registers, count > 1, stackTop))
            break;
        frame.frame = stackTop - 16;                  // where a function with a frame pointer has its frame
        frame.back = registers[RETURN];
        // The stack words where a call puts its arguments. Most arguments are passed in registers instead, so these
        // words often contain other data of the caller.
        for (u32 i = 0; i < 4; ++i)
            ReadStack(stackTop + 8 * i, frame.arguments[i]);
    }
    return count;
}
