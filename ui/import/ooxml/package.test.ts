import { expect, it } from "vitest";
import { checkArchiveEntry } from "./archive";
import { mergeOfficeLimits, type OfficeArchiveLimits } from "./budget";
import { OfficeParseStop } from "./errors";
import { OFFICE_VIEW_POLICY } from "./features";
import { openOfficePackage, resolveRelationshipTarget } from "./package";
import { relationshipsXml, type TestRelationship, testPackage } from "./test-package";
import { streamOfficeXml } from "./xml";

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

const open = (parts: Parts, policy = OFFICE_VIEW_POLICY, limits: Partial<OfficeArchiveLimits> = {}) =>
  openOfficePackage(testPackage(["main.xml", "text/x-main"], { "main.xml": "<a/>", ...parts }), {
    limits: mergeOfficeLimits(LIMITS, limits),
    policy,
  });

const main = (...relationships: TestRelationship[]) => ({ "_rels/main.xml.rels": relationshipsXml(relationships) });

it("tells what parts are and where they lead", async () => {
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
  ["relationships in a wrong place", { "custom/a.rels": relationshipsXml([]) }, "unsupported-package"],
  [
    "more relationships than it may have",
    main(["a", "x", "1"], ["b", "x", "2"], ["c", "x", "3"]),
    "relationship-limit",
  ],
  ["a broken part", { "_rels/.rels": "<Relationships" }, "malformed-xml"],
])("refuses a package with %s", async (_, parts, code) => {
  await expect(open(parts)).rejects.toMatchObject({ code });
});

it("refuses macros and outside content where they aren't wanted", async () => {
  const policy = { macros: "reject", external: "reject" } as const;
  await expect(open({ "vbaProject.bin": "x" }, policy)).rejects.toMatchObject({ code: "macro-package" });
  await expect(open({ "externalLinks/a.xml": "x" }, policy)).rejects.toMatchObject({ code: "external-link" });
});

it.each([
  ["ppt/slides/slide1.xml", "../media/image1.png", "ppt/media/image1.png"],
  ["ppt/slides/slide1.xml", "/ppt/a.png", "ppt/a.png"],
  ["ppt/slides/slide1.xml", "../../../x", "unsafe-entry-path"],
  ["a.xml", "media/a%2Fb.png", "unsafe-entry-path"],
  ["a.xml", "media/a.png#x", "external-link"],
])("%s leads by %s to %s", (source, target, expected) => {
  const resolve = () => {
    try {
      return resolveRelationshipTarget(source, target);
    } catch (error) {
      return (error as { code: string }).code;
    }
  };
  expect(resolve()).toBe(expected);
});

it.each([
  [{ encrypted: true }, "encrypted-package"],
  [{ zip64: true }, "entry-size-limit"],
  [{ compressionMethod: 12 }, "unsupported-compression"],
  [{ unixMode: 0o120777 }, "unsafe-entry-path"],
  [{ uncompressedSize: 60_000, compressedSize: 0 }, "compression-ratio-limit"],
])("refuses an entry with %j", (change, code) => {
  const none = new Uint8Array();
  const entry = {
    ...{ filename: "a.xml", rawFilename: none, rawExtraField: none, rawComment: none, directory: false },
    ...{ encrypted: false, zipCrypto: false, zip64: false, compressionMethod: 8 },
    ...{ compressedSize: 1, uncompressedSize: 1, unixMode: 0 },
  };
  expect(() => checkArchiveEntry(entry, LIMITS)).not.toThrow();
  expect(() => checkArchiveEntry({ ...entry, ...change }, LIMITS)).toThrow(expect.objectContaining({ code }));
});

it("reads a part until its reader has seen enough", async () => {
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
  await streamOfficeXml(entry, archive.budget, { ...handlers, close: (name) => void (name === "c" && stop()) });
  expect(events).toEqual(["x:a", "b", "1&", "<2", "c"]);
  await expect(streamOfficeXml(entry, archive.budget, handlers)).rejects.toMatchObject({ code: "malformed-xml" });
  const other = streamOfficeXml(entry, archive.budget, { ...handlers, root: "b" });
  await expect(other).rejects.toMatchObject({ code: "unsupported-package", entry: "part.xml" });
  await archive.close();
});
