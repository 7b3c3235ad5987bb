/** A colour that has a name of its own in style sheets. */
export interface NamedColor {
  /**
   * The name as it is shown, with blanks between its words.
   */
  readonly name: string;
  /** The name as it is searched: small letters and digits alone. */
  readonly searchName: string;
  /**
   * A number sign and six hexadecimal digits.
   */
  readonly value: string;
}

/**
 * Entries are split at whitespace, so a name can't hold any; its inner capitals mark where words
 * begin. Names that share a colour, such as Aqua and Cyan or Gray and Grey, are entries of their
 * own and can both be found.
 */
const COLORS = `
AliceBlue:f0f8ff AntiqueWhite:faebd7 Aqua:00ffff Aquamarine:7fffd4 Azure:f0ffff Beige:f5f5dc Bisque:ffe4c4
Black:000000 BlanchedAlmond:ffebcd Blue:0000ff BlueViolet:8a2be2 Brown:a52a2a BurlyWood:deb887
CadetBlue:5f9ea0 Chartreuse:7fff00 Chocolate:d2691e Coral:ff7f50 CornflowerBlue:6495ed Cornsilk:fff8dc
Crimson:dc143c Cyan:00ffff DarkBlue:00008b DarkCyan:008b8b DarkGoldenRod:b8860b DarkGray:a9a9a9
DarkGrey:a9a9a9 DarkGreen:006400 DarkKhaki:bdb76b DarkMagenta:8b008b DarkOliveGreen:556b2f DarkOrange:ff8c00
DarkOrchid:9932cc DarkRed:8b0000 DarkSalmon:e9967a DarkSeaGreen:8fbc8f DarkSlateBlue:483d8b
DarkSlateGray:2f4f4f DarkSlateGrey:2f4f4f DarkTurquoise:00ced1 DarkViolet:9400d3 DeepPink:ff1493
DeepSkyBlue:00bfff DimGray:696969 DimGrey:696969 DodgerBlue:1e90ff FireBrick:b22222 FloralWhite:fffaf0
ForestGreen:228b22 Fuchsia:ff00ff Gainsboro:dcdcdc GhostWhite:f8f8ff Gold:ffd700 GoldenRod:daa520
Gray:808080 Grey:808080 Green:008000 GreenYellow:adff2f HoneyDew:f0fff0 HotPink:ff69b4 IndianRed:cd5c5c
Indigo:4b0082 Ivory:fffff0 Khaki:f0e68c Lavender:e6e6fa LavenderBlush:fff0f5 LawnGreen:7cfc00
LemonChiffon:fffacd LightBlue:add8e6 LightCoral:f08080 LightCyan:e0ffff LightGoldenRodYellow:fafad2
LightGray:d3d3d3 LightGrey:d3d3d3 LightGreen:90ee90 LightPink:ffb6c1 LightSalmon:ffa07a LightSeaGreen:20b2aa
LightSkyBlue:87cefa LightSlateGray:778899 LightSlateGrey:778899 LightSteelBlue:b0c4de LightYellow:ffffe0
Lime:00ff00 LimeGreen:32cd32 Linen:faf0e6 Magenta:ff00ff Maroon:800000 MediumAquaMarine:66cdaa
MediumBlue:0000cd MediumOrchid:ba55d3 MediumPurple:9370db MediumSeaGreen:3cb371 MediumSlateBlue:7b68ee
MediumSpringGreen:00fa9a MediumTurquoise:48d1cc MediumVioletRed:c71585 MidnightBlue:191970 MintCream:f5fffa
MistyRose:ffe4e1 Moccasin:ffe4b5 NavajoWhite:ffdead Navy:000080 OldLace:fdf5e6 Olive:808000 OliveDrab:6b8e23
Orange:ffa500 OrangeRed:ff4500 Orchid:da70d6 PaleGoldenRod:eee8aa PaleGreen:98fb98 PaleTurquoise:afeeee
PaleVioletRed:db7093 PapayaWhip:ffefd5 PeachPuff:ffdab9 Peru:cd853f Pink:ffc0cb Plum:dda0dd
PowderBlue:b0e0e6 Purple:800080 RebeccaPurple:663399 Red:ff0000 RosyBrown:bc8f8f RoyalBlue:4169e1
SaddleBrown:8b4513 Salmon:fa8072 SandyBrown:f4a460 SeaGreen:2e8b57 SeaShell:fff5ee Sienna:a0522d
Silver:c0c0c0 SkyBlue:87ceeb SlateBlue:6a5acd SlateGray:708090 SlateGrey:708090 Snow:fffafa
SpringGreen:00ff7f SteelBlue:4682b4 Tan:d2b48c Teal:008080 Thistle:d8bfd8 Tomato:ff6347 Turquoise:40e0d0
Violet:ee82ee Wheat:f5deb3 White:ffffff WhiteSmoke:f5f5f5 Yellow:ffff00 YellowGreen:9acd32
`;

/**
 * Built once when the module loads. List and entries are frozen because every search hands out
 * these same objects. Trimming first keeps the line breaks at both ends from giving empty entries.
 */
const NAMED_COLORS: readonly NamedColor[] = Object.freeze(
  COLORS.trim()
    .split(/\s+/)
    .map((entry) => {
      const [name = "", digits = ""] = entry.split(":");
      // DarkGoldenRod:b8860b becomes the name “Dark Golden Rod”, the search name “darkgoldenrod”
      // and the value “#b8860b”. The pattern matches only the gap between a small letter and a
      // capital, so no letter is lost.
      return Object.freeze({
        name: name.replace(/(?<=[a-z])(?=[A-Z])/g, " "),
        searchName: colorSearchName(name),
        value: `#${digits}`,
      });
    }),
);

/**
 * Applied after sorting, so that the best matches are the ones kept.
 */
const MAX_RESULTS = 10;

/** The colours whose name holds the text, those first that begin with it. */
export function searchNamedColors(text: string): readonly NamedColor[] {
  const query = colorSearchName(text);
  // Every name contains the empty text, so without this a query of blanks or punctuation would
  // list ten arbitrary colours.
  if (query === "") return [];
  const rank = ({ searchName }: NamedColor) => (searchName.startsWith(query) ? 0 : 1);
  // Filtering makes a new array, which sort() may reorder although the table is frozen. “red”
  // gives Red first, as it begins with the text, and then Dark Red, Indian Red and the others by
  // name.
  return NAMED_COLORS.filter(({ searchName }) => searchName.includes(query))
    .sort((a, b) => rank(a) - rank(b) || a.name.localeCompare(b.name))
    .slice(0, MAX_RESULTS);
}

/**
 * Used for the table and the query alike, so “dark-golden” and “Dark Golden” find the same
 * colours. Other characters are dropped, not replaced: an accented letter vanishes.
 */
function colorSearchName(text: string): string {
  return text.toLowerCase().replace(/[^a-z0-9]/g, "");
}
