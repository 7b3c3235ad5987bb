const WESTERN = "windows-1252";

/** What a message says about its texts: code pages of its own, and of its HTML, and the locale of who wrote it. */
export interface TextOrigin {
  readonly codepage: unknown;
  readonly htmlCodepage: unknown;
  readonly locale: unknown;
}

/** The encoding of the texts in a message that aren't Unicode. */
export function textEncodingOf(
  { codepage, htmlCodepage, locale }: TextOrigin,
  entries: ReadonlyMap<string, Uint8Array | null>,
): string {
  const own = encodingOf(codepage);
  if (own) return own;
  const html = encodingOf(htmlCodepage);
  const home = typeof locale === "number" ? (encodingOf(pageOfLocale(locale)) ?? WESTERN) : null;
  if (!html) return home ?? WESTERN;
  const texts = [...entries].flatMap(([path, bytes]) => (bytes && TEXT.test(path) ? [bytes] : []));
  if (html === "utf-8") return texts.every(isUtf8) ? html : (home ?? WESTERN);
  // Some mail programs name only the page of the HTML, and write all texts in it. Others answer a letter in its page.
  if (home === null) return html;
  // People of any language may have an English system.
  return isEnglish(locale) && isForeign(texts) ? html : home;
}

const isEnglish = (locale: unknown) => (Number(locale) & 0x3ff) === 0x09;

/** All but what is attached as a message of its own, and the headers, which are long and hold signs of ASCII alone. */
const TEXT = /^(?:__(?:recip|attach)_version1\.0_#[\da-f]{8}\/)?__substg1\.0_(?!007D)[\da-f]{4}001E$/i;

function isUtf8(bytes: Uint8Array): boolean {
  const text = new TextDecoder().decode(bytes);
  const lost = text.split("\ufffd").length - 1;
  // A text may have been cut amid a letter.
  return lost === 0 || lost < (text.match(/[^\0-\x7f\ufffd]/g) ?? []).length;
}

/** Whether texts are mostly in other letters than Latin ones. Of those, few have accents. */
function isForeign(texts: readonly Uint8Array[]): boolean {
  let [letters, others] = [0, 0];
  for (const bytes of texts) {
    for (const byte of bytes) {
      if (byte >= 0x80) others += 1;
      else if ((byte | 0x20) >= 0x61 && (byte | 0x20) <= 0x7a) letters += 1;
    }
  }
  return others > letters;
}

/**
 * The code pages of all locales that haven't the Western one: first those whose language is written in two ways, then
 * languages, which are the last ten bits of their locales.
 */
const PAGES_OF_LOCALES: readonly (readonly [page: number, locales: readonly number[]])[] = [
  [936, [0x0804, 0x1004]],
  [950, [0x0404, 0x0c04, 0x1404]],
  [1251, [0x0c1a, 0x1c1a, 0x201a, 0x281a, 0x301a, 0x082c, 0x0843]],
  [874, [0x1e]],
  [932, [0x11]],
  [949, [0x12]],
  [1250, [0x05, 0x0e, 0x15, 0x18, 0x1a, 0x1b, 0x1c, 0x24, 0x42]],
  [1251, [0x02, 0x19, 0x22, 0x23, 0x28, 0x2f, 0x3f, 0x40, 0x44, 0x50, 0x6d, 0x85]],
  [1253, [0x08]],
  [1254, [0x1f, 0x2c, 0x43]],
  [1255, [0x0d]],
  [1256, [0x01, 0x20, 0x29, 0x63, 0x80, 0x8c]],
  [1257, [0x25, 0x26, 0x27]],
  [1258, [0x2a]],
];

function pageOfLocale(locale: number): number | undefined {
  const found = PAGES_OF_LOCALES.find(([, locales]) => locales.includes(locale) || locales.includes(locale & 0x3ff));
  return found?.[0];
}

const CODE_PAGES: Readonly<Record<number, string>> = {
  65001: "utf-8",
  20127: "us-ascii",
  866: "ibm866",
  874: "windows-874",
  932: "shift_jis",
  936: "gbk",
  949: "euc-kr",
  950: "big5",
  10000: "macintosh",
  20866: "koi8-r",
  20932: "euc-jp",
  21866: "koi8-u",
  50220: "iso-2022-jp",
  50221: "iso-2022-jp",
  50222: "iso-2022-jp",
  51932: "euc-jp",
  51936: "gbk",
  51949: "euc-kr",
  54936: "gb18030",
};

function encodingOf(codepage: unknown): string | undefined {
  const page = Number(codepage ?? 0);
  if (page >= 1250 && page <= 1258) return `windows-${page}`;
  // There never was a twelfth one.
  return page > 28590 && page <= 28606 && page !== 28602 ? `iso-8859-${page - 28590}` : CODE_PAGES[page];
}

/** What reads texts of a code page; of `fallback` for one that is unknown or missing. */
export function msgTextDecoder(codepage: unknown, fallback: string): TextDecoder {
  return new TextDecoder(encodingOf(codepage) ?? fallback);
}
