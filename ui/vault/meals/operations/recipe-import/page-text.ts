/** Text that pages write into their data though it is no text: marks, signs by their names, line ends of all kinds. */

const NAMED_SIGNS: Readonly<Record<string, string>> = {
  nbsp: " ",
  amp: "&",
  lt: "<",
  gt: ">",
  quot: '"',
  apos: "'",
  deg: "°",
  times: "×",
  ndash: "–",
  mdash: "—",
  hellip: "…",
  rsquo: "’",
  lsquo: "‘",
  rdquo: "”",
  ldquo: "“",
  frac12: "½",
  frac14: "¼",
  frac34: "¾",
  eacute: "é",
  egrave: "è",
  auml: "ä",
  ouml: "ö",
  uuml: "ü",
  szlig: "ß",
};

function decodeSigns(text: string): string {
  return text.replace(/&(?:#(\d{1,7})|#x([\da-f]{1,6})|([a-z]+\d*));/gi, (whole, decimal, hex, name: string) => {
    if (name) return NAMED_SIGNS[name] ?? NAMED_SIGNS[name.toLowerCase()] ?? whole;
    const code = decimal ? Number(decimal) : Number.parseInt(hex, 16);
    return code > 0 && code <= 0x10ffff && !(code >= 0xd800 && code <= 0xdfff) ? String.fromCodePoint(code) : whole;
  });
}

function withoutTags(text: string): string {
  return text.replace(/<(?:[a-z!/])[^<>]*>/gi, " ");
}

/** Keeps its lines. What is no text is empty. */
export function cleanRecipeText(value: unknown, maxLength = 1000): string {
  if (typeof value !== "string") return "";
  // Some pages write marks by the names of their signs.
  return withoutTags(decodeSigns(withoutTags(value.normalize("NFC"))))
    .replace(/\r\n?/g, "\n")
    .replace(/[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/g, "")
    .replace(/[ \t\u00a0]+/g, " ")
    .trim()
    .slice(0, maxLength)
    .trim();
}

/** The same on one line. */
export function cleanLine(value: unknown, maxLength: number): string {
  return cleanRecipeText(typeof value === "string" ? value.replace(/\s+/g, " ") : value, maxLength).replace(
    /\s+/g,
    " ",
  );
}

/** The paragraphs and list items of a text. */
export function splitBlocks(text: string): string[] {
  return decodeSigns(text).split(/\r\n?|\n|<\/(?:p|li|div)>|<br\s*\/?>/i);
}

/** A value that may stand alone or in a list. */
export function listOf(value: unknown): readonly unknown[] {
  if (value === undefined || value === null) return [];
  return Array.isArray(value) ? value : [value];
}

/** Texts of a list; one text may hold several behind commas. */
export function textsOf(value: unknown, maxLength: number): string[] {
  const texts = listOf(value).flatMap((item) => (typeof item === "string" ? item.split(",") : []));
  return [...new Set(texts.map((text) => cleanLine(text, maxLength)).filter(Boolean))];
}
