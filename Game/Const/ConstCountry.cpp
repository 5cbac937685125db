/*
 * Supplies codes and names of countries and US regions by their position in fixed lists. Codes
 * come straight from an array, while names are encoded from a text id calculated from the index or
 * from a plain string. A country's index falls into one of three consecutive blocks: text ids,
 * plain names, then text ids again. The order of the entries therefore ties codes and names
 * together, and an insertion in the middle shifts the names after it.
 */
#include "Game/Const/ConstCountry.h"

#include "Engine/Text/Text.h"

#include <iterator>

// ISO 3166-1 codes. Some appear twice, with different names.
static constexpr const char16_t* COUNTRIES[] = {
    u"AF", u"AL", u"DZ", u"AD", u"AR", u"AU", u"AT", u"BY", u"BE", u"BA", u"BR", u"BG", u"CA", u"CL", u"CN", u"CO",
    u"CR", u"HR", u"CY", u"CZ", u"DK", u"EC", u"EG", u"SV", u"EE", u"FO", u"FI", u"FR", u"DE", u"GI", u"GR", u"GL",
    u"HK", u"HU", u"IS", u"IN", u"ID", u"IE", u"IL", u"IT", u"JP", u"JO", u"KP", u"KR", u"LV", u"LB", u"LI", u"LT",
    u"LU", u"MK", u"MY", u"MT", u"MX", u"MD", u"MC", u"MA", u"NL", u"NZ", u"NO", u"PK", u"PE", u"PH", u"PL", u"PT",
    u"PR", u"RO", u"RU", u"SM", u"SA", u"RS", u"SG", u"SK", u"SI", u"ZA", u"ES", u"SE", u"CH", u"TW", u"TH", u"TR",
    u"UM", u"UA", u"AE", u"GB", u"US", u"VA", u"VE", u"ME", u"AO", u"AG", u"AM", u"AW", u"AZ", u"BS", u"BH", u"BD",
    u"BB", u"BZ", u"BJ", u"BM", u"BO", u"BW", u"BN", u"BF", u"BI", u"KH", u"CM", u"CV", u"KY", u"TD", u"CG", u"CU",
    u"DJ", u"DM", u"DO", u"ET", u"FK", u"FJ", u"GF", u"PF", u"GA", u"GM", u"GH", u"GD", u"GP", u"GT", u"GN", u"GY",
    u"HT", u"AN", u"HN", u"IR", u"IQ", u"CI", u"JM", u"KZ", u"KE", u"KW", u"KG", u"LA", u"LS", u"LY", u"MO", u"MG",
    u"MW", u"MV", u"MQ", u"MR", u"MU", u"YT", u"MN", u"MZ", u"MM", u"NA", u"NP", u"AN", u"NC", u"NI", u"NE", u"NG",
    u"OM", u"PA", u"PG", u"PY", u"QA", u"RW", u"LC", u"SV", u"SN", u"SC", u"SK", u"SO", u"LK", u"KN", u"LC", u"VC",
    u"SD", u"SR", u"PF", u"TJ", u"TZ", u"AU", u"TG", u"TO", u"TT", u"TN", u"TM", u"TV", u"UG", u"UY", u"UZ", u"VU",
    u"VN", u"YE", u"ZM", u"ZW",
};
// Names of the countries from FIRST_PLAIN_NAME on, which have no text ids.
static constexpr const char16_t* PLAIN_NAMES[] = {
    u"Angola", u"Antigua and Barbuda", u"Armenia", u"Aruba", u"Azerbaijan", u"Bahamas", u"Bahrain", u"Bangladesh",
    u"Barbados", u"Belize", u"Benin", u"Bermuda", u"Bolivia", u"Botswana", u"Brunei", u"Burkina Faso", u"Burundi",
    u"Cambodia", u"Cameroon", u"Cabo Verde", u"Cayman Islands", u"Chad", u"Congo", u"Cuba", u"Djibouti", u"Dominica",
    u"Dominican Republic", u"Ethiopia", u"Falkland Islands", u"Fiji", u"French Guiana", u"French Polynesia", u"Gabon",
    u"Gambia", u"Ghana", u"Grenada", u"Guadeloupe", u"Guatemala", u"Guinea", u"Guyana", u"Haiti",
    u"Netherlands Antilles", u"Honduras", u"Iran", u"Iraq", u"Côte d'Ivoire", u"Jamaica", u"Kazakhstan", u"Kenya",
    u"Kuwait", u"Kyrgyzstan", u"Laos", u"Lesotho", u"Libya", u"Macao", u"Madagascar", u"Malawi", u"Maldives",
    u"Martinique", u"Mauritania", u"Mauritius", u"Mayotte", u"Mongolia", u"Mozambique", u"Myanmar", u"Namibia",
    u"Nepal", u"Caribbean Netherlands", u"New Caledonia", u"Nicaragua", u"Niger", u"Nigeria", u"Oman", u"Panama",
    u"Papua New Guinea", u"Paraguay", u"Qatar", u"Rwanda", u"Saint Lucia", u"Salvador", u"Senegal", u"Seychelles",
    u"Slovak Republic", u"Somalia", u"Sri Lanka", u"Saint Kitts and Nevis", u"St Lucia", u"Saint Vincent", u"Sudan",
    u"Suriname", u"Tahiti", u"Tajikistan", u"Tanzania", u"Tasmania", u"Togo", u"Tonga", u"Trinidad and Tobago",
    u"Tunisia", u"Turkmenistan", u"Tuvalu", u"Uganda", u"Uruguay", u"Uzbekistan",
};
// Index of AO, the first code whose name is in PLAIN_NAMES. If codes are added or removed before
// it, this number must change too, or Angola would become the name of another code.
static constexpr u32 FIRST_PLAIN_NAME = 88;
// 88 + 103 names = 191, the index of VU. The plain names must match the codes one to one, since
// their number decides where the text ids resume.
static constexpr u32 FIRST_LATER_NAME = FIRST_PLAIN_NAME + std::size(PLAIN_NAMES);     // these have text ids again

static constexpr const char16_t* REGIONS[] = {
    u"AL", u"AK", u"AS", u"AZ", u"AR", u"CA", u"CZ", u"CO", u"CT", u"DE", u"DC", u"FL", u"GA", u"GU", u"HI", u"ID",
    u"IL", u"IN", u"IA", u"KS", u"KY", u"LA", u"ME", u"MP", u"MD", u"MA", u"MI", u"MN", u"MS", u"MO", u"MT", u"NE",
    u"NV", u"NH", u"NJ", u"NM", u"NY", u"NC", u"ND", u"OH", u"OK", u"OR", u"PA", u"PR", u"RI", u"SC", u"SD", u"TN",
    u"TX", u"UT", u"VT", u"VI", u"VA", u"WA", u"WV", u"WI", u"WY", u"AE", u"AA", u"AP", u"Ot",
};

// The index identifies an entry, but the code may not: AU is at 5 and again at 181, where the name
// is Tasmania.
const char16_t* ConstCountryGetCode(u32 index) {
    return index < std::size(COUNTRIES) ? COUNTRIES[index] : nullptr;
}

const char16_t* ConstCountryGetName(u32 index) {
    constexpr u32 firstText = 203, firstLaterText = 40202;
    // The codes cover all three blocks, so their number is the limit for names too.
    if (index >= std::size(COUNTRIES))
        return nullptr;
    // Indexes 0 to 87 give the text ids 203 to 290.
    if (index < FIRST_PLAIN_NAME)
        return TextEncodeId(firstText + index);
    if (index < FIRST_LATER_NAME)
        return TextEncodePlain(PLAIN_NAMES[index - FIRST_PLAIN_NAME]);
    // The last five countries, 191 to 195, give the text ids 40202 to 40206.
    return TextEncodeId(firstLaterText + index - FIRST_LATER_NAME);
}

const char16_t* ConstRegionGetCode(u32 index) { return index < std::size(REGIONS) ? REGIONS[index] : nullptr; }

const char16_t* ConstRegionGetName(u32 index) {
    // The 61 regions use the ids 40400 to 40460 in the order of REGIONS.
    constexpr u32 firstText = 40400;
    return index < std::size(REGIONS) ? TextEncodeId(firstText + index) : nullptr;
}
