#include "Base/Platform/PrState.h"
#include "Game/Client/AcctTemplate.h"
#include "Game/Client/CharSummary.h"
#include "Tests/Fuzz/Fuzz.h"

// What servers keep of a player, and the templates that players pass on.

static void Record(PrStore store, Bytes body) {
    PrReadRecord(store, u32(body.size()), body.data());
    TArray<u8> out;
    PrWriteRecord(store, out);
}

static void Template(Bytes body) {
    constexpr char16_t alphabet[] = u"ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
    std::u16string text;
    for (u8 byte : body)
        text += byte < 0xF0 ? alphabet[byte % 64] : char16_t(byte);
    TArray<char16_t> code;
    SkillTemplate skills, again;
    if (AcctTemplateDecodeSkill(text.c_str(), skills)) {
        AcctTemplateEncodeSkill(skills, code);
        ASSERT(AcctTemplateDecodeSkill(code.Data(), again) && again == skills);
        AcctTemplateDropSecondaryIfIdle(skills);
    }
    EquipmentTemplate items, sameItems;
    code.Clear();
    if (AcctTemplateDecodeEquipment(text.c_str(), items)) {
        AcctTemplateEncodeEquipment(items, code);
        ASSERT(AcctTemplateDecodeEquipment(code.Data(), sameItems) && sameItems == items);
    }
}

extern "C" int LLVMFuzzerTestOneInput(const u8* data, size_t size) {
    return FuzzOneOf({[](Bytes body) { Record(PrStore::Character, body); },
                      [](Bytes body) { Record(PrStore::Account, body); },
                      [](Bytes body) {
                          if (CharSummary summary; CharSummaryDecode(body, summary))
                              CharSummaryEncode(summary);
                      },
                      Template},
                     data, size);
}
