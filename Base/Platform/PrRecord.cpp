#include "Base/Platform/PrState.h"
#include "Base/rtl/BitStream.h"
#include "Base/rtl/DataUpgrade.h"
#include "Base/rtl/Math.h"
#include "Base/rtl/Str.h"
#include "Game/Const/ConstKey.h"

// A preference record, little-endian:
//
//     u16 version, then sections: u8 tag, u16 length, payload
//     'f'  flags:    u8 n, n bytes of known flags, n bytes of those that are set
//     'K'  keys:     u16 count, then {u16 key, u16 code} for each that differs from the default ('k': all u8)
//     's'  strings:  for each in the order of the table u8 length with the terminator, UTF-16 text
//     'v'  numbers:  u8 n, n bytes of known numbers, then bits: for each a 2-bit width code and the value
//     'w'  windows:  u8 n, n bytes of known windows, then a placement for each
//
// Bit k of a mask stands for the preference with that number; what belongs to them follows in ascending order.

namespace {

constexpr u16 VERSIONS[] = {8, 5};    // of account and character records

constexpr u32 STRING_UNITS = 255;     // with the terminator; the length is a byte

// Reads until the end; what is beyond fails.
class Reader {
public:
    Reader(const u8* data, size_t size) : m_at(data), m_end(data + size) {}

    bool Failed() const { return m_failed; }
    void Fail() { m_failed = true; }
    size_t Left() const { return size_t(m_end - m_at); }
    const u8* At() const { return m_at; }

    const u8* Take(size_t size) {
        if (size > Left() || m_failed) {
            m_failed = true;
            return nullptr;
        }
        return std::exchange(m_at, m_at + size);
    }
    template <typename T>
    T Get() {
        T value = {};
        if (const u8* data = Take(sizeof(T)))
            MemCopy(&value, data, sizeof(T));
        return value;
    }

private:
    const u8* m_at;
    const u8* m_end;
    bool      m_failed = false;
};

template <typename T>
void Put(TArray<u8>& out, T value) {
    out.AddMany(reinterpret_cast<const u8*>(&value), sizeof value);
}

// Bytes of a mask in whole words.
void PutMask(TArray<u8>& out, const TBitArray& mask, u32 words) {
    for (u32 i = 0; i < words; ++i)
        Put<u32>(out, i < mask.Words().Count() ? mask.Words()[i] : 0);
}
void PutMask(TArray<u8>& out, const TBitArray& mask) {
    out.Add(u8(mask.Words().Count() * 4));
    PutMask(out, mask, mask.Words().Count());
}

// Calls visit with the number of each set bit until it returns false.
template <typename Visit>
void ForEachBit(const u8* mask, u32 bytes, Visit visit) {
    for (u32 bit = 0; bit < bytes * 8; ++bit)
        if (mask[bit / 8] >> (bit % 8) & 1 && !visit(bit))
            return;
}

// The sides of a window entry are those of a placement, one bit lower.
constexpr u32 ENTRY_SIDES = 0x1E;
constexpr u8 ENTRY_SHORT_X = 0x20;
constexpr u8 ENTRY_SHORT_Y = 0x40;

// An axis is written as the distance from the edge that the window is anchored to, and the size.
struct Axis {
    s16 first;
    s16 second;

    bool IsShort() const { return second < 255 && std::abs(first) < 127; }
    void Write(TArray<u8>& out) const {
        if (IsShort()) {
            out.Add(u8(s8(first)));
            out.Add(u8(second));
        } else {
            Put(out, first);
            Put(out, second);
        }
    }
};

Axis MakeAxis(s32 first, s32 second) { return {s16(first), std::max<s16>(s16(second), 0)}; }

void WritePlacement(TArray<u8>& out, const PrWindowPlacement& placement) {
    s32 a = MathRoundI(placement.a), b = MathRoundI(placement.b);
    s32 c = MathRoundI(placement.c), d = MathRoundI(placement.d);
    Axis x = placement.flags & PrPlacementLeft    ? MakeAxis(a, c - a)
             : placement.flags & PrPlacementRight ? MakeAxis(c, a - c)
                                                  : MakeAxis(a, a + c);
    Axis y = placement.flags & PrPlacementTop      ? MakeAxis(b, d - b)
             : placement.flags & PrPlacementBottom ? MakeAxis(d, b - d)
                                                   : MakeAxis(b, b + d);
    out.Add(u8((placement.flags & PrPlacementShown) | (placement.flags >> 1 & ENTRY_SIDES) |
               (x.IsShort() ? ENTRY_SHORT_X : 0) | (y.IsShort() ? ENTRY_SHORT_Y : 0)));
    x.Write(out);
    y.Write(out);
}

PrWindowPlacement ReadPlacement(Reader& in) {
    u8 entry = in.Get<u8>();
    f32 x[2], y[2];
    auto pair = [&](f32 (&out)[2], bool isShort) {
        out[0] = isShort ? in.Get<s8>() : in.Get<s16>();
        out[1] = isShort ? in.Get<u8>() : in.Get<u16>();
    };
    pair(x, entry & ENTRY_SHORT_X);
    pair(y, entry & ENTRY_SHORT_Y);

    PrWindowPlacement placement = {(entry & PrPlacementShown) | (entry & ENTRY_SIDES) << 1, x[0], y[0], 0, 0};
    if (placement.flags & PrPlacementLeft)
        placement.c = x[1] + x[0];
    else if (placement.flags & PrPlacementRight)
        placement.a = x[1] + x[0], placement.c = x[0];
    else
        placement.c = x[1] - x[0];
    if (placement.flags & PrPlacementTop)
        placement.d = y[1] + y[0];
    else if (placement.flags & PrPlacementBottom)
        placement.b = y[1] + y[0], placement.d = y[0];
    else
        placement.d = y[1] - y[0];
    // A window without a size was where its form puts it, and belongs there when it is shown again.
    if (!(placement.flags & ~u32(PrPlacementShown)) && x[1] == 0 && y[1] == 0)
        placement.flags |= PrPlacementDefault;
    return placement;
}

void WriteFlags(PrStore store, TArray<u8>& out) {
    TBitArray known, set;
    for (u32 i = 0; i < PrFlagCount; ++i)
        if (PR_FLAGS[i].store == store) {
            known.Set(PR_FLAGS[i].id);
            set.Set(PR_FLAGS[i].id, PrGetState().flags[i] != 0);
        }
    PutMask(out, known);
    PutMask(out, set, known.Words().Count());
}

void WriteKeys(TArray<u8>& out) {
    const u32* defaults = ConstKeyGetDefaultBindings();
    u32 start = out.Count();
    Put<u16>(out, 0);
    u16 count = 0;
    for (u32 i = 0; i < PrKeyCount; ++i) {
        u32 code = PrGetState().keys[i];
        if (code == defaults[i])
            continue;
        ASSERT(code <= 0xFFFF);
        Put(out, u16(i));
        Put(out, u16(code));
        ++count;
    }
    MemCopy(out.At(start), &count, sizeof count);
}

void WriteStrings(PrStore store, TArray<u8>& out) {
    for (u32 i = 0; i < PrStringCount; ++i) {
        if (PR_STRINGS[i].store != store)
            continue;
        char16_t text[STRING_UNITS];
        size_t units = StrCopyCountW(text, PrGetState().strings[i], STRING_UNITS) + 1;
        out.Add(u8(units));
        out.AddMany(reinterpret_cast<const u8*>(text), units * sizeof(char16_t));
    }
}

// The width code of a number: 4, 8, 16 or 32 bits.
u32 WidthCode(u32 value) {
    u32 length = value ? MathHighBit(value) + 1 : 1;
    return length >= 16 ? 3 : length >= 8 ? 2 : length >= 4 ? 1 : 0;
}

void WriteInts(PrStore store, TArray<u8>& out) {
    TBitArray known;
    for (const PrIntDef& def : PR_INTS)
        if (def.store == store)
            known.Set(def.id);
    PutMask(out, known);
    BitWriter writer(out);
    for (u32 id = 0; id < known.Words().Count() * 32; ++id) {
        if (!known.Get(id))
            continue;
        s32 index = PrFindInt(id, store);
        u32 value = u32(PrIntToExternal(PR_INTS[index], PrGetState().ints[index]));
        writer.Write(2, WidthCode(value));
        writer.Write(4 << WidthCode(value), value);
    }
    writer.Flush();
}

// Without those that are always shown, where they stand by default.
void WriteWindows(PrStore store, TArray<u8>& out) {
    constexpr u32 asByDefault = PrPlacementShown | PrPlacementDefault;
    TBitArray known;
    for (u32 i = 0; i < PrWindowCount; ++i)
        if (PrWindowDef def = PrGetWindowDef(i);
            def.store == store && (!def.shown || (PrGetState().windows[i].flags & asByDefault) != asByDefault))
            known.Set(def.id);
    PutMask(out, known);
    for (u32 id = 0; id < known.Words().Count() * 32; ++id)
        if (known.Get(id))
            WritePlacement(out, PrGetState().windows[PrFindWindow(id, store)]);
}

void ReadFlags(PrStore store, Reader& in) {
    u32 bytes = in.Get<u8>();
    const u8* known = in.Take(bytes);
    const u8* set = in.Take(bytes);
    if (in.Failed())
        return;
    ForEachBit(known, bytes, [&](u32 id) {
        if (s32 index = PrFindFlag(id, store); index >= 0)
            PrStoreFlag(u32(index), set[id / 8] >> (id % 8) & 1);
        return true;
    });
}

template <typename Number>
void ReadKeys(PrStore store, Reader& in) {
    u32 keys[PrKeyCount];
    MemCopy(keys, PrGetState().keys, sizeof keys);
    for (u32 count = in.Get<Number>(); count > 0; --count) {
        u32 key = in.Get<Number>(), code = in.Get<Number>();
        if (key >= PrKeyCount)
            in.Fail();
        if (in.Failed())
            return;
        keys[key] = code;
    }
    if (store == PrStore::Account && !in.Failed())
        PrStoreKeyMap(keys);
}

void ReadStrings(PrStore store, Reader& in) {
    for (u32 i = 0; i < PrStringCount; ++i) {
        if (PR_STRINGS[i].store != store)
            continue;
        u32 units = in.Get<u8>();
        const u8* data = in.Take(units * sizeof(char16_t));
        if (units == 0 || !data)
            continue;
        char16_t text[STRING_UNITS + 1] = {};    // terminated, whatever the record holds
        MemCopy(text, data, units * sizeof(char16_t));
        PrStoreString(i, text);
    }
}

void ReadInts(PrStore store, Reader& in) {
    u32 bytes = in.Get<u8>();
    const u8* known = in.Take(bytes);
    if (in.Failed() || bytes == 0)
        return;
    BitReader bits(in.At(), in.Left());
    ForEachBit(known, bytes, [&](u32 id) {
        u32 value = bits.Read(4 << bits.Read(2));
        if (bits.Overflow())
            return false;
        if (s32 index = PrFindInt(id, store); index >= 0)
            PrStoreInt(u32(index), PrIntFromExternal(PR_INTS[index], s32(value)));
        return true;
    });
    in.Take(bits.BytesConsumed());
}

void ReadWindows(PrStore store, Reader& in) {
    u32 bytes = in.Get<u8>();
    const u8* known = in.Take(bytes);
    if (in.Failed())
        return;
    ForEachBit(known, bytes, [&](u32 id) {
        PrWindowPlacement placement = ReadPlacement(in);
        if (in.Failed())
            return false;
        if (s32 index = PrFindWindow(id, store); index >= 0)
            PrStoreWindow(u32(index), placement);
        return true;
    });
}

// Older records. Each step turns a whole record of its version into one of the next.

bool OnlyVersion(u32 size, const u8* data, void* context, TArray<u8>& out) {
    Put(out, u16(Reader(data, size).Get<u16>() + 1));
    out.AddMany(data + sizeof(u16), size - sizeof(u16));
    return true;
}

// Sections without a length, which only 'f' and 'k' were; convert gets each 'f'.
template <typename Convert>
bool ConvertFlags(u32 size, const u8* data, TArray<u8>& out, Convert convert) {
    Reader in(data, size);
    Put(out, u16(in.Get<u16>() + 1));
    while (in.Left() > 0) {
        u8 tag = in.Get<u8>();
        if (tag == 'f') {
            out.Add(tag);
            convert(in);
        } else if (tag == 'k') {
            u8 count = in.Get<u8>();
            const u8* entries = in.Take(size_t(count) * 2);
            out.Add(tag);
            out.Add(count);
            if (entries)
                out.AddMany(entries, size_t(count) * 2);
        } else {
            return false;
        }
    }
    return !in.Failed();
}

bool Account1(u32 size, const u8* data, void*, TArray<u8>& out) {
    return ConvertFlags(size, data, out, [&](Reader& in) {
        u16 flags = in.Get<u16>();
        Put<u16>(out, 0x0078);                                                // bits 3 to 6 are known
        Put<u16>(out, u16((flags & 0x38) | (flags & 0x40 ? 0 : 0x40)));       // bit 6 changed its meaning
    });
}

bool Account2(u32 size, const u8* data, void*, TArray<u8>& out) {
    return ConvertFlags(size, data, out, [&](Reader& in) {
        out.Add(2);
        Put(out, in.Get<u32>());
    });
}

// Every section gets a length. Windows 44 to 72 were shown or not as the game saw fit.
bool Account3(u32 size, const u8* data, void*, TArray<u8>& out) {
    constexpr s32 firstHidden = 44, lastHidden = 72;
    Reader in(data, size);
    Put(out, u16(in.Get<u16>() + 1));
    while (in.Left() > 0) {
        u8 tag = in.Get<u8>();
        u32 lengthAt = out.Count() + 1;
        out.Add(tag);
        Put<u16>(out, 0);
        u8 count = in.Get<u8>();
        out.Add(count);
        size_t bytes = tag == 'f' || tag == 'k' || tag == 's' ? size_t(count) * 2 : count;
        const u8* payload = in.Take(bytes);
        if (!payload || !(tag == 'f' || tag == 'k' || tag == 's' || tag == 'w'))
            return false;
        out.AddMany(payload, bytes);
        if (tag == 'w') {
            ForEachBit(payload, count, [&](u32 id) {
                const u8* entry = in.At();
                ReadPlacement(in);
                if (in.Failed())
                    return false;
                u32 at = out.Count();
                out.AddMany(entry, size_t(in.At() - entry));
                s32 index = PrFindWindow(id, PrStore::Account);
                if (index >= firstHidden && index <= lastHidden)
                    out[at] &= ~u8(PrPlacementShown);
                return true;
            });
        }
        u16 length = u16(out.Count() - lengthAt - sizeof(u16));
        MemCopy(out.At(lengthAt), &length, sizeof length);
    }
    return !in.Failed();
}

// A byte of flags, then pairs of keys and codes.
bool Character2(u32 size, const u8* data, void*, TArray<u8>& out) {
    if (size < 3)
        return false;
    Put<u16>(out, 3);
    out.Add('f');
    Put<u16>(out, u16((data[2] & 7) << 3));
    u32 pairs = (size - 3) / 2;
    if (pairs > 0 && pairs <= 255) {
        out.Add('k');
        out.Add(u8(pairs));
        out.AddMany(data + 3, pairs * 2);
    }
    return true;
}

bool Character3(u32 size, const u8* data, void*, TArray<u8>& out) {
    return ConvertFlags(size, data, out, [&](Reader& in) {
        u16 flags = in.Get<u16>();
        Put(out, flags);
        Put(out, flags);
    });
}

// Only the flags are still a character's own.
bool Character4(u32 size, const u8* data, void*, TArray<u8>& out) {
    Reader in(data, size);
    Put(out, u16(in.Get<u16>() + 1));
    while (in.Left() > 0) {
        u8 tag = in.Get<u8>();
        if (tag == 'f') {
            out.Add(tag);
            Put<u16>(out, 5);
            out.Add(2);
            Put(out, in.Get<u32>());
        } else if (tag == 'k') {
            in.Take(size_t(in.Get<u8>()) * 2);
        } else if (tag == 'w') {
            for (u32 count = in.Get<u8>(); count > 0 && !in.Failed(); --count) {
                in.Get<u8>();
                ReadPlacement(in);
            }
        } else {
            return false;
        }
    }
    return !in.Failed();
}

constexpr DataUpgradeStep ACCOUNT_STEPS[] = {nullptr, Account1, Account2, Account3, OnlyVersion, OnlyVersion,
                                             OnlyVersion, OnlyVersion};
constexpr DataUpgradeStep CHARACTER_STEPS[] = {nullptr, nullptr, Character2, Character3, Character4};

}

void PrWriteRecord(PrStore store, TArray<u8>& out) {
    ASSERT(store != PrStore::Machine);
    Put(out, VERSIONS[u32(store)]);
    auto section = [&](char tag, auto write) {
        out.Add(u8(tag));
        u32 lengthAt = out.Count();
        Put<u16>(out, 0);
        write();
        u16 length = u16(out.Count() - lengthAt - sizeof(u16));
        MemCopy(out.At(lengthAt), &length, sizeof length);
    };
    section('f', [&] { WriteFlags(store, out); });
    if (store == PrStore::Account)
        section('K', [&] { WriteKeys(out); });
    section('s', [&] { WriteStrings(store, out); });
    section('v', [&] { WriteInts(store, out); });
    section('w', [&] { WriteWindows(store, out); });
}

void PrReadRecord(PrStore store, u32 size, const u8* data) {
    ASSERT(store != PrStore::Machine && (data != nullptr || size == 0));
    const u32 current = VERSIONS[u32(store)];
    const u32 version = Reader(data, size).Get<u16>();
    if (size < sizeof(u16) || version > current)
        return;
    TArray<u8> record(256);
    if (DataUpgradeChain(size, data, version, current, store == PrStore::Account ? ACCOUNT_STEPS : CHARACTER_STEPS,
                         nullptr, record) != current)
        return;

    // Reading ends at the first fault; what came before it counts.
    Reader in(record.Data(), record.Count());
    in.Get<u16>();
    while (in.Left() > 0 && !in.Failed()) {
        u8 tag = in.Get<u8>();
        u16 length = in.Get<u16>();
        if (in.Failed())
            break;
        switch (tag) {
        case 'f': ReadFlags(store, in); break;
        case 'K': ReadKeys<u16>(store, in); break;
        case 'k': ReadKeys<u8>(store, in); break;
        case 's': ReadStrings(store, in); break;
        case 'v': ReadInts(store, in); break;
        case 'w': ReadWindows(store, in); break;
        default: in.Take(length); break;
        }
    }

    // Windows that have changed since such a record was written start anew.
    if (store == PrStore::Account) {
        static constexpr struct { u32 version, window; } changed[] = {{4, 17}, {4, 55}, {5, 6}, {6, 72}, {7, 54}};
        for (const auto& change : changed)
            if (change.version == version)
                PrStoreWindow(change.window, PrGetDefaultPlacement(change.window));
    }
}
