#include "Host/HostFault.h"
#include "Host/HostMemory.h"
#include "Host/HostTables.h"

#include <dlfcn.h>

// Walks a stack by the tables that compilers write for exceptions (.eh_frame), which every library has, and by frame
// pointers where code has none. The loader finds the tables without a lock, so the walk is safe in a fault filter.

namespace {

// Registers by their numbers in the tables.
enum : u32 { RBP = 6, RSP = 7, RETURN = 16, REGISTERS = 17 };
using Registers = std::array<u64, REGISTERS>;

struct Tables : HostTables {
    // An address in one of the forms that are in use: absolute or relative to itself, of 4 or 8 bytes.
    u64 Address(u8 form) {
        if (form == 0xFF)
            return 0;
        const u64 base = (form & 0x70) == 0x10 ? u64(at) : 0;
        switch (form & 0x0F) {
        case 0x03: return base + Take<u32>();
        case 0x0B: return base + u64(s64(Take<s32>()));
        default:   return base + Take<u64>();
        }
    }
};

struct Row {
    u32 cfaRegister = RSP;
    s64 cfaOffset = 8;
    bool usable = true;                               // false: computed by an expression
    s64 saved[REGISTERS] = {};                        // offset from the frame's top, 0: not saved
};

struct Unit {                                         // what the functions of one object file have in common
    u64 codeStep = 1;
    s64 dataStep = -8;
    u8  addressForm = 0;
    bool hasData = false;
    Tables program;
};

Unit ReadUnit(Tables in) {
    Unit unit;
    const u32 size = in.Take<u32>();
    in.end = in.Part(0, size).end;
    in.Take<u32>();
    const u8 version = in.Take<u8>();
    const char* letters = in.Text();
    unit.codeStep = in.Uleb();
    unit.dataStep = in.Sleb();
    version == 1 ? in.Take<u8>() : in.Uleb();         // where the return address is kept: always 16
    if (*letters == 'z') {
        unit.hasData = true;
        const u64 dataSize = in.Uleb();
        Tables data = in;
        in.Skip(dataSize);
        while (*++letters) {
            if (*letters == 'R')
                unit.addressForm = data.Take<u8>();
            else if (*letters == 'L')
                data.Take<u8>();
            else if (*letters == 'P')
                data.Address(data.Take<u8>());
            else
                break;                                // S marks a signal's frame and has no data
        }
    }
    unit.program = in;
    return unit;
}

void RunProgram(const Unit& unit, Tables in, u64 address, u64 wanted, const Row& first, Row& row) {
    Row remembered[8];
    u32 depth = 0;
    const auto save = [&](u64 number, s64 offset) {
        if (number < REGISTERS)
            row.saved[number] = offset;
    };
    const auto expression = [&] { in.Skip(in.Uleb()); };
    while (in.at < in.end && address <= wanted) {
        const u8 code = in.Take<u8>();
        const u8 low = code & 0x3F;
        switch (code >> 6) {
        case 1: address += low * unit.codeStep; continue;
        case 2: save(low, s64(in.Uleb()) * unit.dataStep); continue;
        case 3: save(low, low < REGISTERS ? first.saved[low] : 0); continue;
        }
        switch (low) {
        case 0x00: break;
        case 0x01: address = in.Address(unit.addressForm); break;
        case 0x02: address += in.Take<u8>() * unit.codeStep; break;
        case 0x03: address += in.Take<u16>() * unit.codeStep; break;
        case 0x04: address += in.Take<u32>() * unit.codeStep; break;
        case 0x05: { const u64 number = in.Uleb(); save(number, s64(in.Uleb()) * unit.dataStep); break; }
        case 0x06: { const u64 number = in.Uleb(); save(number, number < REGISTERS ? first.saved[number] : 0); break; }
        case 0x07: case 0x08: save(in.Uleb(), 0); break;
        case 0x09: in.Uleb(); in.Uleb(); break;
        case 0x0A: if (depth < std::size(remembered)) remembered[depth++] = row; break;
        case 0x0B: if (depth) row = remembered[--depth]; break;
        case 0x0C: row.cfaRegister = u32(in.Uleb()); row.cfaOffset = s64(in.Uleb()); row.usable = true; break;
        case 0x0D: row.cfaRegister = u32(in.Uleb()); break;
        case 0x0E: row.cfaOffset = s64(in.Uleb()); break;
        case 0x0F: expression(); row.usable = false; break;
        case 0x10: case 0x16: save(in.Uleb(), 0); expression(); break;
        case 0x11: { const u64 number = in.Uleb(); save(number, in.Sleb() * unit.dataStep); break; }
        case 0x12: row.cfaRegister = u32(in.Uleb()); row.cfaOffset = in.Sleb() * unit.dataStep; row.usable = true; break;
        case 0x13: row.cfaOffset = in.Sleb() * unit.dataStep; break;
        case 0x2E: in.Uleb(); break;                  // size of the arguments
        default: row.usable = false; return;
        }
    }
}

// The row of the tables that holds at an address.
bool FindRow(u64 ip, Row& row) {
    dl_find_object module;
    if (_dl_find_object(reinterpret_cast<void*>(ip), &module) != 0 || !module.dlfo_eh_frame)
        return false;
    // The index: version, three forms, then pairs of function and entry, relative to the index itself.
    const u8* index = static_cast<const u8*>(module.dlfo_eh_frame);
    if (index[0] != 1 || index[2] != 0x03 || index[3] != 0x3B)
        return false;
    Tables in = {{index + 4, static_cast<const u8*>(module.dlfo_map_end)}};
    in.Address(index[1]);
    const u32 count = in.Take<u32>();
    struct Pair { s32 function, entry; };
    const Pair* pairs = reinterpret_cast<const Pair*>(in.at);
    const s64 wanted = s64(ip - u64(index));
    const Pair* next = std::upper_bound(pairs, pairs + count, wanted,
                                        [](s64 value, const Pair& pair) { return value < pair.function; });
    if (next == pairs)
        return false;
    in.at = index + next[-1].entry;
    const u32 size = in.Take<u32>();
    Tables common = in;
    in.end = in.Part(0, size).end;
    common.at -= in.Take<u32>();
    const Unit unit = ReadUnit(common);
    const u64 function = in.Address(unit.addressForm);
    if (ip - function >= in.Address(unit.addressForm & 0x0F))
        return false;
    if (unit.hasData)
        in.Skip(in.Uleb());
    RunProgram(unit, unit.program, 0, 0, row, row);
    const Row first = row;
    RunProgram(unit, in, function, ip, first, row);
    return row.usable && row.cfaRegister < REGISTERS && row.saved[RETURN] != 0;
}

bool Read(u64 address, u64& out) {
    return address % 8 == 0 && HostMemoryRead(&out, reinterpret_cast<const void*>(address), sizeof out);
}

// From one frame to its caller. top is where the caller's stack goes on.
bool Step(Registers& r, bool isReturn, u64& top) {
    Row row;
    // A call may be a function's last instruction; its return address then belongs to the next one.
    if (!FindRow(r[RETURN] - (isReturn ? 1 : 0), row)) {
        u64 frame, back;
        if (r[RBP] < r[RSP] || !Read(r[RBP], frame) || !Read(r[RBP] + 8, back))
            return false;
        top = r[RBP] + 16;
        r[RBP] = frame;
        r[RETURN] = back;
        r[RSP] = top;
        return true;
    }
    top = r[row.cfaRegister] + u64(row.cfaOffset);
    Registers caller = r;
    for (u32 i = 0; i < REGISTERS; ++i) {
        if (row.saved[i] && !Read(top + u64(row.saved[i]), caller[i]))
            return false;
    }
    caller[RSP] = top;
    const bool goesUp = top > r[RSP];
    r = caller;
    return goesUp;
}

} // namespace

u32 HostStackWalk(const HostContext& from, HostFrame* out, u32 room) {
    Registers r = {from.ax, from.dx, from.cx, from.bx, from.si, from.di, from.bp, from.sp};
    std::copy(std::begin(from.r), std::end(from.r), r.begin() + 8);
    r[RETURN] = from.ip;
    u32 count = 0;
    while (count < room && r[RETURN]) {
        HostFrame& frame = out[count++];
        frame = {r[RETURN], r[RBP], 0, {}};
        u64 top;
        if (!Step(r, count > 1, top))
            break;
        frame.frame = top - 16;
        frame.back = r[RETURN];
        for (u32 i = 0; i < 4; ++i)
            Read(top + 8 * i, frame.arguments[i]);
    }
    return count;
}
