/*
 * Checks the reading of Outlook messages, from whole files down to the rich text within them. The
 * helpers build small compound files in memory, where the path of a stream carries the id and type
 * of a property, and values of fixed length share one stream for each part. The tests of whole
 * messages go through `parseEmailFile`; those of rich text call the unpacking and the HTML
 * extraction directly.
 */
import { utils, write } from "cfb";
import { expect, it } from "vitest";
import { decompressRtf } from "./compressed-rtf";
import { parseEmailFile } from "./message";
import { extractHtmlFromRtf } from "./rtf-html";

/**
 * One byte for a character, so it suits only text whose codes stay below 256.
 */
const ascii = (text: string) => Uint8Array.from(text, (sign) => sign.charCodeAt(0));
/**
 * Two bytes for a character, as in streams whose names end in 001F. No closing zero is added; a
 * test that wants one writes it, as in "Ann\0".
 */
const wide = (text: string) => new Uint8Array(Uint16Array.from(text, (sign) => sign.charCodeAt(0)).buffer);

/** Values of fixed length, as [type, id, value], behind a header. */
function fixed(header: number, ...values: (readonly [number, number, number | bigint])[]): Uint8Array {
  // Every value takes 16 bytes: type at 0, id at 2, the value itself at 8. Bytes 4 to 7 stay zero.
  // Behind a header of 32 bytes, the second value starts at 48.
  const view = new DataView(new ArrayBuffer(header + values.length * 16));
  values.forEach(([type, id, value], index) => {
    const at = header + index * 16;
    view.setUint16(at, type, true);
    view.setUint16(at + 2, id, true);
    // Eight bytes are written whatever the type. In little-endian order a small number lies in the
    // first four, where a reader of 32 bits finds it too.
    view.setBigInt64(at + 8, BigInt(value), true);
  });
  return new Uint8Array(view.buffer);
}

function msg(entries: Readonly<Record<string, Uint8Array>>): Uint8Array {
  const file = utils.cfb_new();
  for (const [path, content] of Object.entries(entries)) utils.cfb_add(file, `/${path}`, content);
  // The copy has a buffer of its own that starts at offset 0, on which the test with the circle
  // relies when it patches bytes through `bytes.buffer`.
  return Uint8Array.from(write(file, { type: "array" }) as number[]);
}

const PROPERTIES = "__properties_version1.0";

it("reads Outlook's messages with their recipients and attachments", async () => {
  // Without a `type` the property is left out, and the recipient has to count as one of "to". Type
  // 2 goes to "cc", and type 3 must show up in neither list.
  const recipient = (index: number, name: string, address: string, type?: number) => ({
    [`__recip_version1.0_#0000000${index}/__substg1.0_3001001F`]: wide(name),
    [`__recip_version1.0_#0000000${index}/__substg1.0_39FE001E`]: ascii(address),
    [`__recip_version1.0_#0000000${index}/${PROPERTIES}`]: fixed(
      8,
      ...(type ? [[3, 0x0c15, type] as [number, number, number]] : []),
    ),
  });
  const attachment = "__attach_version1.0_#00000000";
  // The time counts steps of 100 nanoseconds since 1601: 13,354,092,000 seconds, less the
  // 11,644,473,600 up to 1970, give 1,709,618,400, which is 06:00 UTC on 5 March 2024. The subject
  // is in single bytes and needs code page 1251 from the same stream.
  const message = await parseEmailFile(
    "a.msg",
    msg({
      [PROPERTIES]: fixed(32, [3, 0x3ffd, 1251], [0x40, 0x0039, 133540920000000000n]),
      "__substg1.0_0037001E": Uint8Array.of(0xcf, 0xeb, 0xe0, 0xed),
      "__substg1.0_0C1A001F": wide("Ann\0"),
      "__substg1.0_0C1F001F": wide("/O=COMPANY/CN=ANN"),
      "__substg1.0_1000001F": wide("Hello"),
      ...recipient(0, "Bob", "bob@example.com"),
      ...recipient(1, "Cem", "cem@example.com", 2),
      ...recipient(2, "Dan", "dan@example.com", 3),
      [`${attachment}/__substg1.0_3707001F`]: wide("a.txt"),
      [`${attachment}/__substg1.0_37010102`]: ascii("data"),
      [`${attachment}/${PROPERTIES}`]: fixed(8, [11, 0x7ffe, 1]),
      "__attach_version1.0_#00000001/__substg1.0_3001001F": wide("Forwarded"),
      [`__attach_version1.0_#00000001/${PROPERTIES}`]: fixed(8, [3, 0x3705, 5]),
    }),
  );
  // The sender's address is empty because "/O=COMPANY/CN=ANN" has no @ and so isn't one of the
  // internet. The first attachment is inline through its hidden mark, though it has no content id.
  expect(message).toMatchObject({
    subject: "План",
    from: { name: "Ann", address: "" },
    to: [{ name: "Bob", address: "bob@example.com" }],
    cc: [{ name: "Cem", address: "cem@example.com" }],
    date: "2024-03-05T06:00:00.000Z",
    text: "Hello",
    html: null,
    attachments: [
      { filename: "a.txt", inline: true, size: 4 },
      { filename: "Forwarded", unavailable: "embedded-message", content: null },
    ],
  });
});

const [GERMAN, RUSSIAN, TAIWANESE, ENGLISH, UTF_8] = [0x0407, 0x0419, 0x0404, 0x0409, 65001];
/**
 * One character in two bytes, so a decoder for single bytes would give two wrong ones.
 */
const BIG_5 = [0xa4, 0xfd];
/**
 * "Müller" in windows-1252. The byte 0xfc can't occur in UTF-8, so a strict decoder refuses it.
 */
const UMLAUT = [0x4d, 0xfc, 0x6c, 0x6c, 0x65, 0x72];

// Each row gives bytes, the text expected and the hints in the file. The rows fix which hint wins:
// 0xb3 is "ł" in page 1250 but "³" in the windows-1252 of a German locale, so the message's own
// page has to beat the locale.
it.each<[string, number[], string, { own?: number; locale?: number; html?: number }]>([
  ["the page of its HTML alone", BIG_5, "王", { html: 950 }],
  ["another one of these", [0xb3], "ł", { html: 28592 }],
  ["a locale, and HTML in UTF-8", UMLAUT, "Müller", { locale: GERMAN, html: UTF_8 }],
  ["a locale, as an answer to a letter from abroad", UMLAUT, "Müller", { locale: GERMAN, html: 1251 }],
  ["a locale alone", [0xcf, 0xeb, 0xe0, 0xed], "План", { locale: RUSSIAN }],
  ["a locale of two bytes for a sign", BIG_5, "王", { locale: TAIWANESE, html: UTF_8 }],
  ["an English system", BIG_5, "王", { locale: ENGLISH, html: 950 }],
  ["an English system, and accents", UMLAUT, "Müller", { locale: ENGLISH, html: 950 }],
  ["HTML in UTF-8, as its texts are", [0xc3, 0xbc], "ü", { locale: GERMAN, html: UTF_8 }],
  ["HTML in UTF-8, which its texts aren't", UMLAUT, "Müller", { html: UTF_8 }],
  ["a page of its own", [0xb3], "ł", { own: 1250, locale: GERMAN, html: UTF_8 }],
])("reads the names and texts of a message that tells %s", async (_, name, expected, { own, locale, html }) => {
  // The keys are property ids in decimal: 16381 is 0x3ffd, the id that carries 1251 in the test
  // above. Hints that a row leaves out aren't written at all.
  const pages = Object.entries({ 16381: own, 16369: locale, 16350: html });
  const message = await parseEmailFile(
    "a.msg",
    msg({
      [PROPERTIES]: fixed(32, ...pages.flatMap(([id, page]) => (page ? [[3, Number(id), page] as const] : []))),
      "__substg1.0_0C1A001E": Uint8Array.from(name),
      "__recip_version1.0_#00000000/__substg1.0_3001001E": Uint8Array.from(name),
      "__substg1.0_1000001E": Uint8Array.from(name),
    }),
  );
  // The recipient has no hint of its own, so its name comes out right only if the encoding of the
  // message is handed on to its parts.
  expect([message.from?.name, message.to[0]?.name, message.text]).toEqual([expected, expected, expected]);
});

// The file holds the transport headers and nothing else, so sender, recipient and id can only come
// from them. The id loses its angle brackets.
it("prefers what the headers say", async () => {
  const headers = "From: Ann <ann@example.com>\r\nTo: bob@example.com\r\nMessage-ID: <x@y>\r\n";
  const message = await parseEmailFile("a.msg", msg({ "__substg1.0_007D001E": ascii(headers) }));
  expect(message).toMatchObject({
    from: { address: "ann@example.com" },
    to: [{ address: "bob@example.com" }],
    messageId: "x@y",
  });
});

it("gives up on a file whose parts lead in a circle", async () => {
  // 10,000 bytes are above the 4096 from which a stream gets ordinary sectors of 512 bytes, so its
  // chain stands in the main table and is long enough to bend.
  const bytes = msg({ "__substg1.0_0037001F": wide("Hi"), "__substg1.0_1000001F": new Uint8Array(10_000) });
  const view = new DataView(bytes.buffer);
  // The header fills the first 512 bytes, so sector n starts at (n + 1) * 512.
  const [table, directory] = [76, 48].map((at) => (view.getInt32(at, true) + 1) * 512) as [number, number];
  // Directory entries take 128 bytes, with the first sector at 116 and the size at 120. Only the
  // body is larger than 4096.
  const body = [0, 1, 2, 3].map((entry) => directory + entry * 128).find((at) => view.getInt32(at + 120, true) > 4096)!;
  const start = view.getInt32(body + 116, true);
  // The chain now runs from start + 1 to start + 2 and back again. The huge size is needed as
  // well: with the true one, a reader could stop after 10,000 bytes and never notice the circle.
  view.setInt32(table + (start + 2) * 4, start + 1, true);
  view.setInt32(body + 116, start + 1, true);
  view.setInt32(body + 120, 2 ** 31 - 1, true);
  await expect(parseEmailFile("a.msg", bytes)).rejects.toThrow("could not be read");
});

it("unpacks compressed rich text", () => {
  const packed = "2d0000002b0000004c5a4675f1c5c7a703000a007263706731323542320af32068656c090020627705b06c647d0a800fa0";
  const bytes = Uint8Array.from(packed.match(/../g) ?? [], (digits) => Number.parseInt(digits, 16));
  expect(new TextDecoder().decode(decompressRtf(bytes) ?? undefined)).toBe(
    "{\\rtf1\\ansi\\ansicpg1252\\pard hello world}\r\n",
  );
  // Input that is cut off gives null and doesn't throw.
  expect(decompressRtf(bytes.subarray(0, 12))).toBeNull();
});

/**
 * The wrapper has the `\fromhtml1` mark, without which the result would be null, and a font table
 * whose "Arial" must not get into the text.
 */
const rtf = (body: string, codepage = 1252) =>
  extractHtmlFromRtf(ascii(`{\\rtf1\\ansi\\ansicpg${codepage}\\fromhtml1 {\\fonttbl{\\f0 Arial;}}${body}}`));

it.each<[string, string, string | null, number?]>([
  ["tags, and text outside them", "{\\*\\htmltag64 <p>}a\\htmlrtf \\par\\htmlrtf0 b{\\*\\htmltag72 </p>}", "<p>ab</p>"],
  ["a character with its stand-in", "\\u8364?5", "€5"],
  ["characters of two bytes", "\\'82\\'a0\\'82\\'a2", "あい", 932],
  ["other programs' groups", "a{\\*\\mhtmltag x}\\{b\\}\\~c", "a{b}\u00a0c"],
  ["nothing but blanks", " \\par", null],
  ["what stands before groups without an end", `a${"{".repeat(20_000)}b`, "a"],
])("finds the HTML within rich text: %s", (_, body, html, codepage) => {
  expect(rtf(body, codepage)).toBe(html);
});

it("takes no HTML from rich text that was none", () => {
  expect(extractHtmlFromRtf(ascii("{\\rtf1\\ansi hello}"))).toBeNull();
});
