#include "Base/Platform/PrState.h"
#include "Base/rtl/BitStream.h"
#include "Base/rtl/DataUpgrade.h"
#include "Base/rtl/Math.h"
#include "Base/rtl/Str.h"
#include "Game/Const/ConstKey.h"

// A preference record, little-endian:
//
//     u16 version, then sections: u8 tag, u16 length, payload
//     'f'  flags:    u8 n, an n-byte mask of those in this record, an n-byte mask of those that are set
//     'K'  keys:     u16 count, then {u16 key, u16 code} for each that differs from the default
//     'k'  keys:     the same with u8 instead of u16, only in older records
//     's'  strings:  {u8 length in characters, with the terminator; UTF-16 text} for each, in the order of PR_STRINGS
//     'v'  numbers:  u8 n, an n-byte mask of those in this record, then bits: for each a 2-bit width code and the value
//     'w'  windows:  u8 n, an n-byte mask of those in this record, then a placement for each
//
// Bit k of a mask belongs to the preference with id k. Values follow in ascending order of the ids.

namespace {

constexpr u16 VERSIONS[] = {8, 5};    // of account and character records

constexpr u32 STRING_CAPACITY = 255;    // in characters, with the terminator; the length is a byte

// Reads a buffer from start to end. A read beyond the end fails, as do all later ones: they return 0 or null.
class Reader {
public:
    Reader(const u8* data, size_t size) : m_position(data), m_end(data + size) {}

    bool Failed() const { return m_failed; }
    void Fail() { m_failed = true; }
    size_t RemainingSize() const { return size_t(m_end - m_position); }
    const u8* Position() const { return m_position; }

    const u8* ReadBytes(size_t size) {
        if (size > RemainingSize() || m_failed) {
            m_failed = true;
            return nullptr;
        }
        return std::exchange(m_position, m_position + size);
    }
    template <typename T>
    T Read() {
        T value = {};
        if (const u8* data = ReadBytes(sizeof(T)))
            MemCopy(&value, data, sizeof(T));
        return value;
    }

private:
    const u8* m_position;
    const u8* m_end;
    bool      m_failed = false;
};

template <typename T>
void Put(TArray<u8>& out, T value) {
    out.AddMany(reinterpret_cast<const u8*>(&value), sizeof value);
}

// Appends a mask as 32-bit words.
void PutMask(TArray<u8>& out, const TBitArray& mask, u32 wordCount) {
    for (u32 i = 0; i < wordCount; ++i)
        Put<u32>(out, i < mask.Words().Count() ? mask.Words()[i] : 0);
}
void PutMask(TArray<u8>& out, const TBitArray& mask) {
    out.Add(u8(mask.Words().Count() * 4));
    PutMask(out, mask, mask.Words().Count());
}

bool IsBitSet(const u8* mask, u32 bit) { return mask[bit / 8] >> (bit % 8) & 1; }

// Calls `visit` with the number of each set bit, until it returns false.
template <typename Visit>
void ForEachBit(const u8* mask, u32 byteCount, Visit visit) {
    for (u32 bit = 0; bit < byteCount * 8; ++bit)
        if (IsBitSet(mask, bit) && !visit(bit))
            return;
}

// Calls `visit` with the number of each set bit.
template <typename Visit>
void ForEachBit(const TBitArray& mask, Visit visit) {
    for (u32 bit = 0; bit < mask.Words().Count() * 32; ++bit)
        if (mask.Get(bit))
            visit(bit);
}

// The flags of a stored placement: PrPlacementShown, the anchors shifted right by one bit, and the sizes of the values.
constexpr u32 STORED_ANCHORS = 0x1E;
constexpr u8 STORED_SHORT_X = 0x20;
constexpr u8 STORED_SHORT_Y = 0x40;

// The position of a window on one axis, as stored. PrWindowPlacement has the distances of its two edges instead,
// `start` and `end`, which are measured from the parent's edge that the window is anchored to, or from the parent's
// centre. This shows all three cases for a window that is 100 wide:
//
//     anchored on the left    start = 10, end = 110     both from the left edge         distance = 10 (start)
//     anchored on the right   start = 110, end = 10     both from the right edge        distance = 10 (end)
//     centred                 start = 30, end = 70      from the centre, to the left    distance = 30 (start)
//                                                       and to the right
//
// The vertical axis works in the same way, from top to bottom.
struct Axis {
    s16 distance;
    s16 size;

    bool IsShort() const { return size < 255 && std::abs(distance) < 127; }
    void Write(TArray<u8>& out) const {
        if (IsShort()) {
            out.Add(u8(s8(distance)));
            out.Add(u8(size));
        } else {
            Put(out, distance);
            Put(out, size);
        }
    }
};

// Converts the distances of a window's edges on one axis to the stored form (see Axis).
Axis MakeAxis(f32 start, f32 end, bool isAnchoredAtStart, bool isAnchoredAtEnd) {
    const s32 startDistance = MathRoundI(start), endDistance = MathRoundI(end);
    s32 distance, size;
    if (isAnchoredAtStart) {                            // both distances are from the parent's left or top edge
        distance = startDistance;
        size = endDistance - startDistance;
    } else if (isAnchoredAtEnd) {                       // both are from its right or bottom edge
        distance = endDistance;
        size = startDistance - endDistance;
    } else {                                            // both are from its centre, in opposite directions
        distance = startDistance;
        size = startDistance + endDistance;
    }
    return {s16(distance), std::max<s16>(s16(size), 0)};
}

void WritePlacement(TArray<u8>& out, const PrWindowPlacement& placement) {
    const auto [flags, left, top, right, bottom] = placement;
    const Axis x = MakeAxis(left, right, flags & PrPlacementLeft, flags & PrPlacementRight);
    const Axis y = MakeAxis(top, bottom, flags & PrPlacementTop, flags & PrPlacementBottom);
    out.Add(u8((flags & PrPlacementShown) | (flags >> 1 & STORED_ANCHORS) | (x.IsShort() ? STORED_SHORT_X : 0) |
               (y.IsShort() ? STORED_SHORT_Y : 0)));
    x.Write(out);
    y.Write(out);
}

struct AxisEdges { f32 start, end, size; };

// Reads a window's position on one axis, and converts it back to the distances of its edges (see Axis).
AxisEdges ReadAxis(Reader& in, bool isShort, bool isAnchoredAtStart, bool isAnchoredAtEnd) {
    const f32 distance = isShort ? in.Read<s8>() : in.Read<s16>();
    const f32 size = isShort ? in.Read<u8>() : in.Read<u16>();
    if (isAnchoredAtStart)                              // both distances are from the parent's left or top edge
        return {.start = distance, .end = size + distance, .size = size};
    if (isAnchoredAtEnd)                                // both distances are from the parent's right or bottom edge
        return {.start = size + distance, .end = distance, .size = size};
    // Both distances are from the parent's centre, in opposite directions.
    return {.start = distance, .end = size - distance, .size = size};
}

PrWindowPlacement ReadPlacement(Reader& in) {
    const u8 storedFlags = in.Read<u8>();
    const u32 anchors = (storedFlags & STORED_ANCHORS) << 1;            // stored one bit lower
    const u32 flags = (storedFlags & PrPlacementShown) | anchors;
    const AxisEdges x = ReadAxis(in, storedFlags & STORED_SHORT_X, flags & PrPlacementLeft, flags & PrPlacementRight);
    const AxisEdges y = ReadAxis(in, storedFlags & STORED_SHORT_Y, flags & PrPlacementTop, flags & PrPlacementBottom);
    // A stored window without a size was never moved from its default position, so it gets the default position again.
    const bool isDefault = !anchors && x.size == 0 && y.size == 0;
    return {flags | (isDefault ? u32(PrPlacementDefault) : 0), x.start, y.start, x.end, y.end};
}

void WriteFlags(PrStore store, TArray<u8>& out) {
    TBitArray ids, setIds;
    for (u32 i = 0; i < PrFlagCount; ++i)
        if (PR_FLAGS[i].store == store) {
            ids.Set(PR_FLAGS[i].id);
            setIds.Set(PR_FLAGS[i].id, PrGetState().flags[i] != 0);
        }
    PutMask(out, ids);
    PutMask(out, setIds, ids.Words().Count());
}

void WriteKeys(TArray<u8>& out) {
    const u32* defaults = ConstKeyGetDefaultBindings();
    u32 countOffset = out.Count();
    Put<u16>(out, 0);                                   // replaced by the count below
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
    MemCopy(out.At(countOffset), &count, sizeof count);
}

void WriteStrings(PrStore store, TArray<u8>& out) {
    for (u32 i = 0; i < PrStringCount; ++i) {
        if (PR_STRINGS[i].store != store)
            continue;
        char16_t text[STRING_CAPACITY];
        size_t length = StrCopyCountW(text, PrGetState().strings[i], STRING_CAPACITY) + 1;
        out.Add(u8(length));
        out.AddMany(reinterpret_cast<const u8*>(text), length * sizeof(char16_t));
    }
}

// Returns the width code of a number: 0 for 4 bits, 1 for 8, 2 for 16 or 3 for 32. Below 32 bits, the width is always
// at least one bit more than the number needs.
u32 WidthCode(u32 value) {
    const u32 bitCount = value ? MathHighBit(value) + 1 : 1;
    if (bitCount >= 16)
        return 3;
    if (bitCount >= 8)
        return 2;
    return bitCount >= 4 ? 1 : 0;
}
u32 GetBitCount(u32 widthCode) { return 4 << widthCode; }

void WriteInts(PrStore store, TArray<u8>& out) {
    TBitArray ids;
    for (const PrIntDef& def : PR_INTS)
        if (def.store == store)
            ids.Set(def.id);
    PutMask(out, ids);
    BitWriter writer(out);
    ForEachBit(ids, [&](u32 id) {
        const s32 index = PrFindInt(id, store);
        const u32 value = u32(PrIntToExternal(PR_INTS[index], PrGetState().ints[index]));
        const u32 widthCode = WidthCode(value);
        writer.Write(2, widthCode);                     // says how many bits follow
        writer.Write(GetBitCount(widthCode), value);
    });
    writer.Flush();
}

// Windows that are shown by default and haven't been hidden or moved needn't be written.
bool MustWrite(const PrWindowDef& def, const PrWindowPlacement& placement) {
    constexpr u32 unchangedFlags = PrPlacementShown | PrPlacementDefault;
    const bool isUnchanged = (placement.flags & unchangedFlags) == unchangedFlags;
    return !def.shown || !isUnchanged;
}

void WriteWindows(PrStore store, TArray<u8>& out) {
    TBitArray ids;
    for (u32 i = 0; i < PrWindowCount; ++i) {
        const PrWindowDef def = PrGetWindowDef(i);
        if (def.store == store && MustWrite(def, PrGetState().windows[i]))
            ids.Set(def.id);
    }
    PutMask(out, ids);
    ForEachBit(ids, [&](u32 id) { WritePlacement(out, PrGetState().windows[PrFindWindow(id, store)]); });
}

void ReadFlags(PrStore store, Reader& in) {
    const u32 maskSize = in.Read<u8>();
    const u8* storedIds = in.ReadBytes(maskSize);
    const u8* values = in.ReadBytes(maskSize);
    if (in.Failed())
        return;
    ForEachBit(storedIds, maskSize, [&](u32 id) {
        if (s32 index = PrFindFlag(id, store); index >= 0)
            PrStoreFlag(u32(index), IsBitSet(values, id));
        return true;
    });
}

template <typename Number>
void ReadKeys(PrStore store, Reader& in) {
    u32 keys[PrKeyCount];
    MemCopy(keys, PrGetState().keys, sizeof keys);
    for (u32 count = in.Read<Number>(); count > 0; --count) {
        u32 key = in.Read<Number>(), code = in.Read<Number>();
        if (key >= PrKeyCount)
            in.Fail();
        if (in.Failed())
            return;
        keys[key] = code;
    }
    // Keys in a character's record are only read to get past them.
    if (store == PrStore::Account && !in.Failed())
        PrStoreKeyMap(keys);
}

void ReadStrings(PrStore store, Reader& in) {
    for (u32 i = 0; i < PrStringCount; ++i) {
        if (PR_STRINGS[i].store != store)
            continue;
        u32 length = in.Read<u8>();
        const u8* data = in.ReadBytes(length * sizeof(char16_t));
        if (length == 0 || !data)
            continue;
        // The length is a byte, so the text always fits. It is terminated, even if the text in the record isn't.
        static_assert(STRING_CAPACITY == 0xFF);
        char16_t text[STRING_CAPACITY + 1] = {};
        MemCopy(text, data, length * sizeof(char16_t));
        PrStoreString(i, text);
    }
}

void ReadInts(PrStore store, Reader& in) {
    u32 maskSize = in.Read<u8>();
    const u8* mask = in.ReadBytes(maskSize);
    if (in.Failed() || maskSize == 0)
        return;
    BitReader bits(in.Position(), in.RemainingSize());
    ForEachBit(mask, maskSize, [&](u32 id) {
        const u32 widthCode = bits.Read(2);
        const u32 value = bits.Read(GetBitCount(widthCode));
        if (bits.Overflow())
            return false;
        if (s32 index = PrFindInt(id, store); index >= 0)
            PrStoreInt(u32(index), PrIntFromExternal(PR_INTS[index], s32(value)));
        return true;
    });
    in.ReadBytes(bits.BytesConsumed());
}

void ReadWindows(PrStore store, Reader& in) {
    u32 maskSize = in.Read<u8>();
    const u8* mask = in.ReadBytes(maskSize);
    if (in.Failed())
        return;
    ForEachBit(mask, maskSize, [&](u32 id) {
        PrWindowPlacement placement = ReadPlacement(in);
        if (in.Failed())
            return false;
        if (s32 index = PrFindWindow(id, store); index >= 0)
            PrStoreWindow(u32(index), placement);
        return true;
    });
}

// The following functions upgrade older records. Each converts a whole record to the next version.

// For versions that didn't change the format. Only increases the version number.
bool UpgradeOnlyVersion(u32 size, const u8* data, void* context, TArray<u8>& out) {
    Put(out, u16(Reader(data, size).Read<u16>() + 1));
    out.AddMany(data + sizeof(u16), size - sizeof(u16));
    return true;
}

// Copies a record to the next version, in which only the form of the flags differs: convert(in, out) reads the old form
// and writes the new one. The sections of these old records have no length, and can only be flags and keys.
template <typename Convert>
bool ConvertFlags(u32 size, const u8* data, TArray<u8>& out, Convert convert) {
    Reader in(data, size);
    Put(out, u16(in.Read<u16>() + 1));
    while (in.RemainingSize() > 0) {
        u8 tag = in.Read<u8>();
        if (tag == 'f') {
            out.Add(tag);
            convert(in, out);
        } else if (tag == 'k') {
            u8 count = in.Read<u8>();
            const u8* entries = in.ReadBytes(size_t(count) * 2);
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

bool UpgradeAccount1(u32 size, const u8* data, void*, TArray<u8>& result) {
    return ConvertFlags(size, data, result, [](Reader& in, TArray<u8>& out) {
        u16 flags = in.Read<u16>();
        Put<u16>(out, 0x0078);                                                // bits 3 to 6 are in the record
        Put<u16>(out, u16((flags & 0x38) | (flags & 0x40 ? 0 : 0x40)));       // bit 6 has been inverted
    });
}

// Adds the size of the masks, which was always 2 bytes.
bool UpgradeAccount2(u32 size, const u8* data, void*, TArray<u8>& result) {
    return ConvertFlags(size, data, result, [](Reader& in, TArray<u8>& out) {
        constexpr u8 maskSize = 2;
        out.Add(maskSize);
        Put(out, in.Read<u32>());                       // both masks
    });
}

// Copies the placements of the windows in the mask. Windows 44 to 72 become hidden: the game itself used to decide when
// to show them, so their stored visibility isn't the player's choice.
void CopyPlacementsForAccount4(Reader& in, const u8* mask, u32 maskSize, TArray<u8>& out) {
    constexpr s32 firstHidden = 44, lastHidden = 72;
    ForEachBit(mask, maskSize, [&](u32 id) {
        const u8* placement = in.Position();
        ReadPlacement(in);                              // only to find its end
        if (in.Failed())
            return false;
        const u32 flagsOffset = out.Count();
        out.AddMany(placement, size_t(in.Position() - placement));
        const s32 index = PrFindWindow(id, PrStore::Account);
        if (index >= firstHidden && index <= lastHidden)
            out[flagsOffset] &= ~u8(PrPlacementShown);
        return true;
    });
}

// Copies the content of a section. Returns false if it is incomplete. The content is a number n, followed by
//
//     'f'  two masks of n bytes
//     'k'  n pairs of bytes: a key and its code
//     's'  a string of n UTF-16 characters
//     'w'  a mask of n bytes, then the placements of the windows in the mask
bool CopySectionForAccount4(u8 tag, Reader& in, TArray<u8>& out) {
    const u8 n = in.Read<u8>();
    const bool hasPlacements = tag == 'w';
    const size_t size = hasPlacements ? n : size_t(n) * 2;
    const u8* const bytes = in.ReadBytes(size);
    if (!bytes)
        return false;
    out.Add(n);
    out.AddMany(bytes, size);
    if (hasPlacements)
        CopyPlacementsForAccount4(in, bytes, n, out);
    return true;
}

// Adds the length of each section.
bool UpgradeAccount3(u32 size, const u8* data, void*, TArray<u8>& out) {
    Reader in(data, size);
    Put(out, u16(in.Read<u16>() + 1));
    while (in.RemainingSize() > 0) {
        u8 tag = in.Read<u8>();
        if (tag != 'f' && tag != 'k' && tag != 's' && tag != 'w')
            return false;
        out.Add(tag);
        const u32 lengthOffset = out.Count();
        Put<u16>(out, 0);                                   // replaced by the length below
        if (!CopySectionForAccount4(tag, in, out))
            return false;
        u16 length = u16(out.Count() - lengthOffset - sizeof(u16));
        MemCopy(out.At(lengthOffset), &length, sizeof length);
    }
    return !in.Failed();
}

// Converts records of version 2: a byte of flags, then pairs of a key and its code. Version 3 has more flags, and the
// three old ones move to bits 3 to 5.
bool UpgradeCharacter2(u32 size, const u8* data, void*, TArray<u8>& out) {
    if (size < 3)
        return false;
    Put<u16>(out, 3);
    out.Add('f');
    Put<u16>(out, u16((data[2] & 7) << 3));
    u32 pairCount = (size - 3) / 2;
    if (pairCount > 0 && pairCount <= 255) {
        out.Add('k');
        out.Add(u8(pairCount));
        out.AddMany(data + 3, pairCount * 2);
    }
    return true;
}

// Adds the mask of the flags that the record contains. Records of version 3 only contain the flags that are set, so
// both masks are equal.
bool UpgradeCharacter3(u32 size, const u8* data, void*, TArray<u8>& result) {
    return ConvertFlags(size, data, result, [](Reader& in, TArray<u8>& out) {
        const u16 setFlags = in.Read<u16>();
        Put(out, setFlags);
        Put(out, setFlags);
    });
}

// Removes everything except the flags: keys and windows aren't stored for characters any more. Also adds the length of
// the section and the size of the masks.
bool UpgradeCharacter4(u32 size, const u8* data, void*, TArray<u8>& out) {
    Reader in(data, size);
    Put(out, u16(in.Read<u16>() + 1));
    while (in.RemainingSize() > 0) {
        u8 tag = in.Read<u8>();
        if (tag == 'f') {
            constexpr u8 maskSize = 2;
            out.Add(tag);
            Put<u16>(out, sizeof maskSize + 2 * maskSize);      // the section's length
            out.Add(maskSize);
            Put(out, in.Read<u32>());                           // both masks
        } else if (tag == 'k') {
            in.ReadBytes(size_t(in.Read<u8>()) * 2);
        } else if (tag == 'w') {
            // Skip the windows.
            for (u32 count = in.Read<u8>(); count > 0 && !in.Failed(); --count) {
                in.Read<u8>();
                ReadPlacement(in);
            }
        } else {
            return false;
        }
    }
    return !in.Failed();
}

// Some versions changed the default placement of a window. Resets the windows whose default changed in the version
// directly after the record's. Changes in later versions are ignored, as they have always been.
void ResetChangedWindows(u32 recordVersion) {
    static constexpr struct { u32 lastVersionBefore, window; } changes[] = {{4, 17}, {4, 55}, {5, 6}, {6, 72}, {7, 54}};
    for (const auto& change : changes)
        if (change.lastVersionBefore == recordVersion)
            PrStoreWindow(change.window, PrGetDefaultPlacement(change.window));
}

constexpr DataUpgradeStep ACCOUNT_STEPS[] = {
    nullptr, UpgradeAccount1, UpgradeAccount2, UpgradeAccount3,
    UpgradeOnlyVersion, UpgradeOnlyVersion, UpgradeOnlyVersion, UpgradeOnlyVersion,
};
constexpr DataUpgradeStep CHARACTER_STEPS[] = {
    nullptr, nullptr, UpgradeCharacter2, UpgradeCharacter3, UpgradeCharacter4,
};

}

void PrWriteRecord(PrStore store, TArray<u8>& out) {
    ASSERT(store != PrStore::Machine);
    Put(out, VERSIONS[u32(store)]);
    auto writeSection = [&](char tag, auto write) {
        out.Add(u8(tag));
        u32 lengthOffset = out.Count();
        Put<u16>(out, 0);                                   // replaced by the length below
        write();
        u16 length = u16(out.Count() - lengthOffset - sizeof(u16));
        MemCopy(out.At(lengthOffset), &length, sizeof length);
    };
    writeSection('f', [&] { WriteFlags(store, out); });
    if (store == PrStore::Account)
        writeSection('K', [&] { WriteKeys(out); });
    writeSection('s', [&] { WriteStrings(store, out); });
    writeSection('v', [&] { WriteInts(store, out); });
    writeSection('w', [&] { WriteWindows(store, out); });
}

void PrReadRecord(PrStore store, u32 size, const u8* data) {
    ASSERT(store != PrStore::Machine && (data != nullptr || size == 0));
    const u32 current = VERSIONS[u32(store)];
    const u32 version = Reader(data, size).Read<u16>();
    if (size < sizeof(u16) || version > current)
        return;

    // Upgrade the record to the current version.
    const DataUpgradeStep* steps = store == PrStore::Account ? ACCOUNT_STEPS : CHARACTER_STEPS;
    TArray<u8> record(256);
    const u32 upgradedVersion = DataUpgradeChain(size, data, version, current, steps, nullptr, record);
    if (upgradedVersion != current)
        return;

    // Stop at the first error, but keep everything that was read before it.
    Reader in(record.Data(), record.Count());
    in.Read<u16>();
    while (in.RemainingSize() > 0 && !in.Failed()) {
        u8 tag = in.Read<u8>();
        u16 length = in.Read<u16>();            // only needed to skip unknown sections
        if (in.Failed())
            break;
        switch (tag) {
        case 'f': ReadFlags(store, in); break;
        case 'K': ReadKeys<u16>(store, in); break;
        case 'k': ReadKeys<u8>(store, in); break;
        case 's': ReadStrings(store, in); break;
        case 'v': ReadInts(store, in); break;
        case 'w': ReadWindows(store, in); break;
        default: in.ReadBytes(length); break;
        }
    }

    if (store == PrStore::Account)
        ResetChangedWindows(version);
}
