/*
 * Checks which viewer a file gets, how extensions are read, where files open and which definitions
 * a registry refuses. Lookups run against the real built-in viewers, with plug-ins passed in as
 * options, and each result is squeezed into two strings so that a case fits on one row. The
 * refusals start from a built-in definition and spoil one property of it.
 */
import { describe, expect, it } from "vitest";
import {
  assetOpenRoute,
  BUILT_IN_ASSET_VIEWERS,
  BUILT_IN_REGISTRY,
  externalOpenMimeType,
  isExternallyOpenable,
  lookupAssetViewers,
} from "./built-in";
import { assetExtension, EXECUTABLE_EXTENSIONS } from "./extensions";
import { createAssetViewerRegistry } from "./registry";
import type { AssetLookupOptions, AssetMetadata, AssetViewerDefinition } from "./types";

describe("the viewer of a file", () => {
  // Would take a .txt file of up to 9 bytes, so a size of 10 is enough to exceed its limit. The
  // capitals in its media type must not keep it from matching.
  const plugin = {
    id: "notes-plus",
    pluginId: "p",
    label: "Plus",
    extensions: ["txt"],
    mediaTypes: ["Text/Plain"],
    maxBytes: 9,
  };
  // The first string is the chosen viewer or, without one, the reason. The second lists the
  // candidates in order and marks how one was selected, so "too-large" with a candidate can be
  // told from "unknown" without any.
  const shown = (metadata: AssetMetadata, options?: AssetLookupOptions) => {
    const { viewer, fallback, viewers } = lookupAssetViewers(metadata, options);
    return [
      viewer?.id ?? fallback,
      viewers.map(({ id, selection }) => (selection ? `${id} (${selection})` : id)).join(),
    ];
  };

  // Limits are inclusive: 268,435,456 is exactly 256 MiB and plays, one byte more is too large,
  // yet the viewer stays among the candidates. A plug-in comes first only when it is named, and
  // when the file exceeds its limit the built-in one shows it although the plug-in still heads the
  // list. An executable extension beats any claim by type or plug-in. A name of 257 characters is
  // passed over for the default, and with 65 plug-ins none is taken.
  it.each<[string, AssetMetadata, AssetLookupOptions | undefined, string, string]>([
    ["extension in capitals", { path: "a/Report.PDF" }, undefined, "pdf", "pdf"],
    ["dotfile", { path: ".bashrc" }, undefined, "unknown", ""],
    ["dot in a folder only", { path: "folder.old/file" }, undefined, "unknown", ""],
    [
      "executable, whatever is claimed",
      { path: "Setup.EXE", mimeType: "text/plain" },
      { pluginViewers: [{ ...plugin, extensions: ["exe"] }] },
      "executable",
      "",
    ],
    [
      "content type with parameters",
      { path: "a.txt", mimeType: "Text/Plain; charset=utf-8" },
      undefined,
      "text",
      "text",
    ],
    ["another type than the extension's", { path: "a.png", mimeType: "image/jpeg" }, undefined, "unknown", ""],
    ["malformed type", { path: "a.png", mimeType: "jpeg" }, undefined, "unknown", ""],
    ["largest video", { path: "a.mp4", sizeBytes: 268_435_456 }, undefined, "video", "video"],
    ["video over the limit", { path: "a.mp4", sizeBytes: 268_435_457 }, undefined, "too-large", "video"],
    ["table over ten million bytes", { path: "a.csv", sizeBytes: 10_000_001 }, undefined, "too-large", "csv"],
    [
      "old presentation of any size",
      { path: "a.ppt", sizeBytes: 1e15 },
      undefined,
      "office-document",
      "office-document",
    ],
    ["claimed extension agrees", { path: "a.txt", extension: "TXT" }, undefined, "text", "text"],
    ["claimed extension differs", { path: "a.txt", extension: "md" }, undefined, "unknown", ""],
    ["plug-in nobody chose", { path: "a.txt" }, { pluginViewers: [plugin] }, "text", "text,notes-plus"],
    [
      "plug-in by name",
      { path: "a.txt" },
      { pluginViewers: [plugin], selectedViewerId: "notes-plus" },
      "notes-plus",
      "notes-plus (explicit),text",
    ],
    [
      "plug-in by name, file too large",
      { path: "a.txt", sizeBytes: 10 },
      { pluginViewers: [plugin], selectedViewerId: "notes-plus" },
      "text",
      "notes-plus (explicit),text",
    ],
    [
      "default after an unusable name",
      { path: "a.txt" },
      { pluginViewers: [plugin], selectedViewerId: "x".repeat(257), defaultViewerId: "notes-plus" },
      "notes-plus",
      "notes-plus (default),text",
    ],
    ["plug-in with a built-in's id", { path: "a.txt" }, { pluginViewers: [{ ...plugin, id: "text" }] }, "text", "text"],
    [
      "too many plug-ins",
      { path: "a.txt" },
      { pluginViewers: Array.from({ length: 65 }, (_, n) => ({ ...plugin, id: `p${n}` })) },
      "text",
      "text",
    ],
    [
      "plug-in for an unclaimed type",
      { path: "a.xyz", mimeType: "text/plain" },
      { pluginViewers: [{ ...plugin, extensions: ["xyz"] }] },
      "unknown",
      "notes-plus",
    ],
  ])("%s", (_, metadata, options, viewer, viewers) => expect(shown(metadata, options)).toEqual([viewer, viewers]));

  it("ignores metadata and options of the wrong kind", () => {
    // The casts let through what the types forbid, since such values must end in "unknown" and not
    // in an exception.
    const bad = { path: 7, extension: 7, mimeType: {}, sizeBytes: "x" } as never;
    expect(shown(bad, { pluginViewers: [null, 1] as never, selectedViewerId: {} as never })).toEqual(["unknown", ""]);
  });
});

it("knows extensions of up to 16 characters in paths of up to 4096", () => {
  expect(assetExtension(`a.${"x".repeat(16)}`)).toBe("x".repeat(16));
  // One character too many gives no extension at all, not a shortened one.
  expect(assetExtension(`a.${"x".repeat(17)}`)).toBe("");
  // 4093 characters and ".txt" make 4097, one over the limit for a path.
  expect(assetExtension(`${"x".repeat(4093)}.txt`)).toBe("");
  // The exact count makes an entry that is added or lost by accident show up here.
  expect(EXECUTABLE_EXTENSIONS.size).toBe(72);
});

it("sends each file where it opens, and only office documents to other applications", () => {
  // The viewer of .odt names no route in its definition and gets "preview". An executable, an
  // unknown extension and a path that is no string all give null.
  expect(["a.pdf", "a.SVG", "a.odt", "a.exe", "a.xyz", null].map(assetOpenRoute)).toEqual([
    "pdf",
    "image",
    "preview",
    null,
    null,
    null,
  ]);
  const { externalOpenMimeTypes } = BUILT_IN_REGISTRY;
  // Twenty from the office documents, two from the spreadsheets and one each from docx and pptx.
  expect(externalOpenMimeTypes.size).toBe(24);
  // Asks for each extension through the public function and not from the definitions, so the whole
  // way to the answer is covered. The old doc, xls and ppt count as macro-capable too.
  const macros = [...externalOpenMimeTypes.keys()].filter(
    (extension) => isExternallyOpenable(`a.${extension}`).macroCapable,
  );
  expect(macros.sort().join()).toBe("doc,docm,dotm,ppt,pptm,xls,xlsb,xlsm,xltm");
  expect(isExternallyOpenable("Budget.XLSM")).toEqual({ eligible: true, macroCapable: true, extension: "xlsm" });
  expect(isExternallyOpenable("a.pdf").eligible).toBe(false);
  // This lookup takes the extension as it stands, so capitals find nothing, whereas
  // isExternallyOpenable accepts a path in any case.
  expect([externalOpenMimeType("XLSX"), externalOpenMimeType("docm")]).toEqual([
    null,
    "application/vnd.ms-word.document.macroEnabled.12",
  ]);
});

describe("a registry", () => {
  const [pdf, image] = BUILT_IN_ASSET_VIEWERS as [AssetViewerDefinition, AssetViewerDefinition];
  // Valid as it is; the rows below repeat it, spoil it or give it to a second viewer.
  const type = { extension: "abc", mimeTypes: ["a/b"] };

  // The messages are matched as parts of the thrown text. Sixty-five copies of one definition also
  // repeat its id, so the first row shows that the number is checked before that. "a/b" and "A/B"
  // count as the same type, and a null definition is refused by its missing id.
  it.each<[string, unknown[]]>([
    ["too many definitions", Array(65).fill(pdf)],
    ["bad id Pdf", [{ ...pdf, id: "Pdf" }]],
    ["pdf priority must be 1-1000", [{ ...pdf, priority: 0 }]],
    ["pdf maxBytes must be", [{ ...pdf, readMode: "none" }]],
    ["pdf must be read-only", [{ ...pdf, readOnly: false }]],
    ["pdf has a bad or repeated extension abc", [{ ...pdf, types: [type, type] }]],
    ["pdf claims executable .exe", [{ ...pdf, types: [{ ...type, extension: "exe" }] }]],
    ["pdf .abc needs exact, distinct MIME types", [{ ...pdf, types: [{ ...type, mimeTypes: ["a/b", "A/B"] }] }]],
    ["pdf .abc is macro-capable but not openable", [{ ...pdf, types: [{ ...type, macroCapable: true }] }]],
    ["repeated id pdf", [pdf, pdf]],
    [".pdf is declared inconsistently", [pdf, { ...image, types: [{ extension: "pdf", mimeTypes: ["a/b"] }] }]],
    ["bad id undefined", [null]],
  ])("refuses: %s", (message, definitions) => {
    expect(() => createAssetViewerRegistry(definitions as never)).toThrow(message);
  });
});
