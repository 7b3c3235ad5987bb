/*
 * Writes small PDF files by hand, as text. The builders list the bodies of the objects, and
 * assemblePdf numbers them by their place in the list, from 1, and adds the table of offsets.
 * References such as "3 0 R" therefore hold only while the order of a list stays as it is. Lengths
 * and offsets are counted in characters, which equal bytes only as long as the text is plain
 * ASCII.
 */
import { createHash } from "node:crypto";

/** A PDF with these lines on each of its pages, in a font that no reader carries in the file. */
export function buildPdf(pages: readonly (readonly string[])[]): string {
  // Objects 1 to 3 are the catalog, the page tree and the font. Each page then takes two numbers:
  // the first page is 4 with its content in 5, the second 6 and 7.
  const objects = [
    "<</Type/Catalog/Pages 2 0 R>>",
    `<</Type/Pages/Count ${pages.length}/Kids[${pages.map((_, index) => `${4 + index * 2} 0 R`).join(" ")}]>>`,
    "<</Type/Font/Subtype/Type1/BaseFont/Times-Roman/Encoding/WinAnsiEncoding>>",
    ...pages.flatMap((lines, index) => {
      // Brackets and backslashes would end or change a PDF string, so "a(b)" is written as
      // "a\(b\)". T* goes down to the next line.
      const shown = lines.map((line) => `(${line.replace(/[\\()]/g, "\\$&")}) Tj T*`).join("\n");
      // Starts near the top left of the page and goes down 18 points a line. Lines that pass the
      // bottom aren't carried over to another page.
      const content = `BT /F1 12 Tf 18 TL 72 740 Td\n${shown}\nET`;
      return [
        `<</Type/Page/Parent 2 0 R/MediaBox[0 0 612 792]/Resources<</Font<</F1 3 0 R>>>>/Contents ${5 + index * 2} 0 R>>`,
        stream("", content),
      ];
    }),
  ];
  return assemblePdf(objects);
}

/** A PDF whose first page has patterns of patterns, billions in all. The second says "Fine". */
export function buildEndlessPdf(): string {
  const pattern = "/Type/Pattern/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 99 99]/XStep 99/YStep 99";
  const page = (resources: string, content: number) =>
    `<</Type/Page/Parent 2 0 R/MediaBox[0 0 612 792]/Resources<<${resources}>>/Contents ${content} 0 R>>`;
  // P is looked up in the resources of whatever is being drawn, so the same words mean the next
  // pattern at each level.
  const fill = "/Pattern cs /P scn 0 0 90 90 re f\n";
  // Objects 8 to 16 are nine patterns that each fill ten times with the next one, and 17 is a
  // plain square. One fill on the first page thus asks for 10 to the power of 9 squares.
  return assemblePdf([
    "<</Type/Catalog/Pages 2 0 R>>",
    "<</Type/Pages/Count 2/Kids[3 0 R 5 0 R]>>",
    page("/Pattern<</P 8 0 R>>", 4),
    stream("", fill),
    page("/Font<</F1 7 0 R>>", 6),
    stream("", "BT /F1 12 Tf 72 740 Td (Fine) Tj ET"),
    "<</Type/Font/Subtype/Type1/BaseFont/Times-Roman/Encoding/WinAnsiEncoding>>",
    ...Array.from({ length: 9 }, (_, level) =>
      stream(`${pattern}/Resources<</Pattern<</P ${9 + level} 0 R>>>>`, fill.repeat(10)),
    ),
    stream(`${pattern}/Resources<<>>`, "0 0 9 9 re f"),
  ]);
}

function stream(entries: string, content: string): string {
  return `<<${entries}/Length ${content.length}>>stream\n${content}\nendstream`;
}

function assemblePdf(objects: readonly string[]): string {
  let file = "%PDF-1.4\n";
  // The callback also appends to the file, so each place is noted before its object is added. The
  // first is 9, the length of the opening line. Every entry of the table is exactly 20 characters
  // long, as the format demands.
  const places = objects.map((object, index) => {
    const place = file.length;
    file += `${index + 1} 0 obj\n${object}\nendobj\n`;
    return `${String(place).padStart(10, "0")} 00000 n \n`;
  });
  // One more than the objects, for the entry 0 that heads the table.
  const size = objects.length + 1;
  const table = `xref\n0 ${size}\n0000000000 65535 f \n${places.join("")}`;
  // The table isn't part of file yet, so the length of file is just where the table begins.
  return `${file}${table}trailer<</Size ${size}/Root 1 0 R>>\nstartxref\n${file.length}\n%%EOF`;
}

/** A PDF with an empty page that opens with a password alone. */
export function buildLockedPdf(password: string): string {
  const padding = Buffer.from("28BF4E5E4E758A4164004E56FFFA01082E2E00B6D0683E802F0CA9FE6453697A", "hex");
  const owner = Buffer.alloc(32, 1);
  const id = Buffer.alloc(16, 2);
  const rights = Buffer.alloc(4);
  // The same number stands as /P in the dictionary. A reader computes the digest from what the
  // file says, so rights, owner and id must be hashed exactly as they are written there.
  rights.writeInt32LE(-4);
  // Always 32 bytes: "rain" is followed by the first 28 of the padding, and a longer password is
  // cut.
  const padded = Buffer.concat([Buffer.from(password), padding]).subarray(0, 32);
  const digest = createHash("md5").update(Buffer.concat([padded, owner, rights, id]));
  // The first five bytes of the digest are the key. A reader tries a password by computing this
  // value again and comparing it.
  const user = rc4(digest.digest().subarray(0, 5), padding);
  const lock = `<</Filter/Standard/V 1/R 2/P -4/O<${owner.toString("hex")}>/U<${user.toString("hex")}>>>`;
  const names = `/Encrypt ${lock}/ID[<${id.toString("hex")}><${id.toString("hex")}>]`;
  // The trailer lies behind all objects and the table, so the added text shifts none of the noted
  // offsets.
  return buildPdf([[]]).replace("trailer<<", `trailer<<${names}`);
}

/**
 * The key needs at least one byte, as its index is taken modulo its length. The state is only ever
 * swapped, so it keeps each number from 0 to 255 once.
 */
function rc4(key: Uint8Array, data: Uint8Array): Buffer {
  const state = Array.from({ length: 256 }, (_, index) => index);
  const swap = (a: number, b: number) => {
    [state[a], state[b]] = [state[b]!, state[a]!];
  };
  for (let i = 0, j = 0; i < 256; i += 1) {
    j = (j + state[i]! + key[i % key.length]!) % 256;
    swap(i, j);
  }
  // Starts from 0 again and is carried from byte to byte with the changing state, so the bytes
  // have to be taken in order.
  let j = 0;
  return Buffer.from(data).map((byte, index) => {
    const i = (index + 1) % 256;
    j = (j + state[i]!) % 256;
    swap(i, j);
    return byte ^ state[(state[i]! + state[j]!) % 256]!;
  }) as Buffer;
}
