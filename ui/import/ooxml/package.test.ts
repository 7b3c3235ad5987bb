/*
 * Checks how packages are opened and how their parts are read, on archives built in memory. Many
 * cases hand a few parts to `pack`, which adds them to a minimal package, and open the result
 * under the small limits set here. The tables hold one deviation per row, with the error code that
 * it has to cause or the demand that the package still opens. Some cases alter the bytes of a
 * finished archive instead, and the checks of targets and single entries call their functions
 * without any archive.
 */
import { expect, it } from "vitest";
import { checkArchiveEntry } from "./archive";
import type { OfficeArchiveLimits } from "./budget";
import { OfficeParseStop } from "./errors";
import { openOfficePackage, resolveRelationshipTarget } from "./package";
import { relationshipsXml, type TestRelationship, testPackage } from "./test-package";
import { streamOfficeXml } from "./xml";

/**
 * Low enough for tiny packages to go over them. The entry limit of 100,000 lies above the ratio's
 * floor of 50,000, so that a file of 60,000 bytes can fail for its ratio alone.
 */
const LIMITS: OfficeArchiveLimits = {
  maxRawBytes: 1_000_000,
  maxArchiveEntries: 8,
  maxEntryBytes: 100_000,
  maxTotalUncompressedBytes: 200_000,
  maxCompressionRatio: 100,
  compressionRatioFloorBytes: 50_000,
  maxRelationshipCount: 3,
  maxTextCodeUnits: 1000,
  maxXmlCodeUnits: 100_000,
  maxOperations: 1000,
  maxAllocationUnits: 1_000_000,
};

type Parts = Readonly<Record<string, string | Uint8Array | null>>;

/**
 * What a test gives comes last and so replaces a default of the same name; null leaves that part
 * out. Without changes the archive has three entries.
 */
const pack = (parts: Parts) => testPackage(["main.xml", "text/x-main"], { "main.xml": "<a/>", ...parts });
const openBytes = (bytes: Uint8Array) => openOfficePackage(bytes, { limits: LIMITS });
const open = (parts: Parts) => openBytes(pack(parts));

const main = (...relationships: TestRelationship[]) => ({ "_rels/main.xml.rels": relationshipsXml(relationships) });

it("tells what parts are and where they lead", async () => {
  // The %20 has to come back as a space, although the archive has no such entry. The second target
  // resolves to the empty name and is what sets `externalReferences`.
  const opened = await open(
    main(["a", "image", "media/a%20b.png"], ["b", "hyperlink", "https://example.com", "External"]),
  );
  expect(opened.contentTypes.get("main.xml")).toBe("text/x-main");
  expect(opened.relationships.get("main.xml")).toMatchObject([
    { resolvedTarget: "media/a b.png", external: false },
    { target: "https://example.com", resolvedTarget: "", external: true },
  ]);
  expect(opened.features).toEqual({ macros: false, externalReferences: true, embeddedObjects: false });
  await opened.archive.close();
});

// The basic entries count too: eight more make 11 against a limit of 8. Relationships add up
// across parts, so the one in _rels/.rels and three of main.xml make 4 against 3.
it.each<[string, Parts, string]>([
  ["names that differ in their case alone", { "A.xml": "", "a.xml": "" }, "duplicate-entry"],
  ["a path out of the package", { "../a.xml": "" }, "unsafe-entry-path"],
  [
    "too many files",
    Object.fromEntries(Array.from({ length: 8 }, (_, index) => [`${index}`, ""])),
    "archive-entry-limit",
  ],
  ["a large file", { a: new Uint8Array(100_001) }, "entry-size-limit"],
  ["a file that unpacks to much", { a: new Uint8Array(60_000) }, "compression-ratio-limit"],
  ["no relationships of its own", { "_rels/.rels": null }, "unsupported-package"],
  [
    "more relationships than it may have",
    main(["a", "x", "1"], ["b", "x", "2"], ["c", "x", "3"]),
    "relationship-limit",
  ],
  ["a broken part", { "_rels/.rels": "<Relationships" }, "malformed-xml"],
])("refuses a package with %s", async (_, parts, code) => {
  // Nothing is left to close here, since `openOfficePackage` closes the archive itself when
  // reading it fails.
  await expect(open(parts)).rejects.toMatchObject({ code });
});

const types = (content: string) =>
  `<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types">${content}</Types>`;
/**
 * The array uses the machine's own byte order, so the mark has to come first: on a little-endian
 * machine the part starts with ff fe, from which `encodingOf` tells utf-16le.
 */
const utf16 = (text: string) => new Uint8Array(Uint16Array.from(`\ufeff${text}`, (sign) => sign.charCodeAt(0)).buffer);

it.each<[string, Parts]>([
  [
    "a type for all parts whose names end alike",
    { "[Content_Types].xml": types(`<Default Extension="XML" ContentType="text/x-main"/>`) },
  ],
  ["a link to a place in itself", main(["a", "hyperlink", "#Sheet!A1"], ["b", "hyperlink", "#B2", "External"])],
  ["a link that climbs out of it", main(["a", "image", "../../a.png"])],
  [
    "a relationship that nobody can name",
    { "_rels/main.xml.rels": relationshipsXml([["a", "x", "y"]]).replace("Id", "I") },
  ],
  [
    "backslashes between its folders",
    { "_rels/.rels": null, "_rels\\.rels": relationshipsXml([["r", "officeDocument", "main.xml"]]), "xl\\": "" },
  ],
  ["relationships that belong to no part", { "custom/a.rels": "x" }],
  ["parts in UTF-16", { "[Content_Types].xml": utf16(types(`<Default Extension="xml" ContentType="text/x-main"/>`)) }],
  [
    "notes to other programs",
    { "[Content_Types].xml": `<?mso a?>${types(`<Override PartName="/Main.xml" ContentType="text/x-main"/>`)}` },
  ],
])("opens a package with %s", async (_, parts) => {
  const { archive, contentTypes, features } = await open(parts);
  expect([contentTypes.get("main.xml"), features.externalReferences]).toEqual(["text/x-main", false]);
  await archive.close();
});

/** Changes the flags in the entries' own headers, and leaves the directory at the end. */
function withLocalFlag(bytes: Uint8Array, flag: number): Uint8Array {
  // The copy keeps the caller's bytes as they were, and its buffer starts at the first header, so
  // offsets into the view are offsets into the archive.
  const changed = bytes.slice();
  const view = new DataView(changed.buffer);
  // Stops at the first signature that is not an entry's header, which is where the directory
  // begins.
  for (let at = 0; view.getUint32(at, true) === 0x04034b50; ) {
    // Flipping the bit, not setting it, makes the header differ from the directory whichever value
    // it had.
    view.setUint16(at + 6, view.getUint16(at + 6, true) ^ flag, true);
    // Skips the 30 fixed bytes, the packed data, the name and the extra field. With 10 bytes of
    // data, the name main.xml and no extra field, that is 30 + 10 + 8 = 48.
    at += 30 + view.getUint32(at + 18, true) + view.getUint16(at + 26, true) + view.getUint16(at + 28, true);
  }
  return changed;
}

const followedBy = (text: string) => (bytes: Uint8Array) => Uint8Array.of(...bytes, ...new TextEncoder().encode(text));

it.each<[string, (bytes: Uint8Array) => Uint8Array, boolean]>([
  ["line breaks behind it", followedBy("\r\n \n"), true],
  ["something else behind it", followedBy("\nx"), false],
  ["another word for the encoding of names", (bytes) => withLocalFlag(bytes, 0x800), true],
  ["entries that only seem to be open", (bytes) => withLocalFlag(bytes, 1), false],
])("an archive with %s", async (_, change, isSound) => {
  // Success ends in undefined and failure in the error's code, so one comparison serves both
  // outcomes.
  const code = await openBytes(change(pack({}))).then(
    ({ archive }) => archive.close(),
    (error: { code: string }) => error.code,
  );
  expect(code).toBe(isSound ? undefined : "malformed-archive");
});

// From ppt/slides, the first ".." drops slides and the second ppt; a third finds nothing to drop,
// which gives the empty name. An encoded slash would add a folder unseen, so it is refused, while
// a percent sign that encodes nothing stays as written.
it.each([
  ["ppt/slides/slide1.xml", "../media/image1.png", "ppt/media/image1.png"],
  ["ppt/slides/slide1.xml", "/ppt/a.png", "ppt/a.png"],
  ["ppt/slides/slide1.xml", "../../../x", ""],
  ["a.xml", "media/a%2Fb.png", ""],
  ["a.xml", "media/a.png#x", ""],
  ["a.xml", "media/100%.png", "media/100%.png"],
])("%s leads by %s to %s", (source, target, expected) => {
  expect(resolveRelationshipTarget(source, target)).toBe(expected);
});

it.each([
  [{ encrypted: true }, "encrypted-package"],
  [{ compressionMethod: 12 }, "unsupported-compression"],
  [{ unixMode: 0o120777 }, "unsafe-entry-path"],
  [{ uncompressedSize: 60_000, compressedSize: 0 }, "compression-ratio-limit"],
])("refuses an entry with %j", (change, code) => {
  const none = new Uint8Array();
  const entry = {
    ...{ filename: "a.xml", rawFilename: none, rawExtraField: none, rawComment: none, directory: false },
    ...{ encrypted: false, zipCrypto: false, compressionMethod: 8 },
    ...{ compressedSize: 1, uncompressedSize: 1, unixMode: 0 },
  };
  // The unchanged entry has to pass first, or the refusal below could have another cause than the
  // one change.
  expect(() => checkArchiveEntry(entry, LIMITS)).not.toThrow();
  expect(() => checkArchiveEntry({ ...entry, ...change }, LIMITS)).toThrow(expect.objectContaining({ code }));
});

it("reads a part until its reader has seen enough", async () => {
  // The end is broken on purpose: `d` is still open when `a` closes. Only a reader that stops
  // before it can succeed.
  const text = "\ufeff<x:a xmlns:x='urn:a'><b>1&amp;<![CDATA[<2]]></b><c/><d></a>";
  const { archive } = await open({ "part.xml": text });
  const events: string[] = [];
  const handlers = {
    root: "a",
    namespaces: new Set(["urn:a"]),
    open: (name: string) => void events.push(name),
    text: (value: string) => void events.push(value),
  };
  const entry = archive.requiredEntry("part.xml");
  const stop = () => {
    throw new OfficeParseStop();
  };
  // The stop comes when `c` closes, so the promise resolves and the events gathered so far remain.
  await streamOfficeXml(entry, archive.budget, { ...handlers, close: (name) => void (name === "c" && stop()) });
  expect(events).toEqual(["x:a", "b", "1&", "<2", "c"]);
  // The same part without the stop runs into the broken end.
  await expect(streamOfficeXml(entry, archive.budget, handlers)).rejects.toMatchObject({ code: "malformed-xml" });
  const other = streamOfficeXml(entry, archive.budget, { ...handlers, root: "b" });
  await expect(other).rejects.toMatchObject({ code: "unsupported-package", entry: "part.xml" });
  await archive.close();
});
