/*
 * Pins down, in tables, which vault paths and contents may be shared. Paths are first sorted into
 * categories by `classifyVaultPath`; the admission checks then judge notes by their header and
 * assets by path, size and leading bytes. File contents are written as strings with one character
 * for each byte, so that a row can hold signatures and broken UTF-8. Several rows would fail on
 * two counts, and so fix the order of the checks as well.
 */
import { describe, expect, it } from "vitest";
import {
  AI_SECRETS_PATH,
  FAVOURITES_PATH,
  GENERAL_SETTINGS_PATH,
  PLUGIN_SECRETS_PATH,
  STYLE_SETTINGS_PATH,
} from "../data-layer/vault-files";
import { LOCKER_FOLDER } from "../locked/locker-record";
import { assetMimeTypeForPath, checkAssetAdmission, checkNoteAdmission } from "./admission";
import { classifyVaultPath } from "./classification";

// Upper case in a name changes nothing, as "Setup.EXE" and "Plan.Markdown" show. A name without an
// ending is still an ordinary asset here; whether its type is admitted is for
// `checkAssetAdmission` to say.
it.each([
  ["a//b.md", "invalid-path"],
  ["Why?.md", "invalid-path"],
  [".quimbel/Shared-Workspace.json", "share-control"],
  [".quimbel/plugins", "executable-plugin"],
  [".quimbel/plugins/clock/readme.md", "executable-plugin"],
  ["tools/Setup.EXE", "executable-plugin"],
  [".obsidian/app.json", "credentials-settings"],
  [".quimbel/sync-binding.json", "credentials-settings"],
  [AI_SECRETS_PATH, "credentials-settings"],
  [PLUGIN_SECRETS_PATH, "credentials-settings"],
  [GENERAL_SETTINGS_PATH, "credentials-settings"],
  [STYLE_SETTINGS_PATH, "credentials-settings"],
  [`${LOCKER_FOLDER}/keys/1.json`, "credentials-settings"],
  [FAVOURITES_PATH, "owner-internal-state"],
  [".git/notes.md", "owner-internal-state"],
  [".quimbel/trash/a.md", "owner-internal-state"],
  ["code/.vscode/tasks.json", "owner-internal-state"],
  ["code/.Notes.md", "owner-internal-state"],
  ["shared/.quimbel/state/file-references-v1/1.json", "derived-metadata"],
  ["notes/Plan.Canvas.json", "note-sidecar"],
  ["notes/Plan.Markdown", "ordinary-note"],
  ["notes/Photo.PNG", "ordinary-asset"],
  ["notes/readme", "ordinary-asset"],
])("classifies %s as %s", (path, category) => {
  // An invalid path comes back as null, any other exactly as it was written, capitals included.
  expect(classifyVaultPath(path)).toMatchObject({ path: category === "invalid-path" ? null : path, category });
});

it.each([
  ["a.canvas.json", "canvas"],
  ["a.excalidraw", "drawing"],
  ["a.ink.json", "ink"],
])("tells the kind of the sidecar %s", (path, sidecarKind) => {
  expect(classifyVaultPath(path)).toMatchObject({ sidecarKind });
});

/**
 * Keeps the low eight bits of a character: "\xe9" becomes the single byte 0xe9, which UTF-8 would
 * write as two, and "…" (0x2026) becomes 0x26.
 */
const bytes = (text: string) => Uint8Array.from(text, (character) => character.charCodeAt(0));

// Privacy is judged first: a private note with the wrong id, or with a broken letter in its text,
// is still reported as "private-note". The id is compared only when one is expected, so a note
// without a header passes. The rows with "\xef\xbb\xbf" begin with a byte order mark, which must
// not hide the header.
it.each([
  ["---\nid: n1\n---\ntext", "n1", { ok: true }],
  ["no header", undefined, { ok: true }],
  ["---\nid: n2\nprivate: true\n---\n", "n1", { ok: false, code: "private-note" }],
  ["---\nid: n1\nlocked: 1\nlockedKey: k\n---\n", "n1", { ok: false, code: "private-note" }],
  ['---\n{"id":"n1","private":true}\n---\n', "n1", { ok: false, code: "private-note" }],
  [
    "\xef\xbb\xbf---\r\n{\r\n  id: n1, # mine\r\n  Private: yes }\r\n---\r\n",
    "n1",
    { ok: false, code: "private-note" },
  ],
  ["\xef\xbb\xbf+++\r\nprivate = true\r\n+++\r\n", undefined, { ok: false, code: "private-note" }],
  ["---\nid: n2\n---\n", "n1", { ok: false, code: "note-identity-changed" }],
  ["\xff\xfe", undefined, { ok: false, code: "malformed-note" }],
  ["---\nprivate: true\n---\ncaf\xe9", undefined, { ok: false, code: "private-note" }],
])("judges the note %j", (text, id, admission) => {
  expect(checkNoteAdmission(bytes(text), id)).toEqual(admission);
});

describe("asset admission", () => {
  // The dots fill bytes that aren't looked at: "ftyp" stands at offset 4 and its brand at 8. In
  // the typed archives, 4 bytes of "PK\x03\x04" and 26 blanks put "mimetype" at offset 30. Any
  // known picture passes under any picture name, so JPEG bytes do as "a.PNG". The lone "\xe9"
  // passes in a table or a page, which may be in any encoding, but not in a drawing, which must be
  // UTF-8.
  it.each([
    ["a.png", "\x89PNG\r\n\x1a\n…", true],
    ["a.PNG", "\xff\xd8\xff", true],
    ["a.PNG", "<!doctype html>", false],
    ["a.jpg", "MZ", false],
    ["a.jpeg", "\xff\xd8\xff", true],
    ["a.webp", "RIFF....WEBP", true],
    ["a.wav", "RIFF....WEBP", false],
    ["a.avif", "....ftypmif1", true],
    ["a.mp3", "\xff\xfb", true],
    ["a.docx", "PK\x03\x04 [Content_Types].xml word/document.xml", true],
    ["a.xlsx", "PK\x03\x04 [Content_Types].xml word/document.xml", false],
    ["a.heic", "....ftypheic", true],
    ["a.mov", "....ftypqt  ", true],
    ["a.mov", "....mdat", true],
    ["a.mov", "MZ", false],
    ["a.m4a", "....ftypM4A ", true],
    ["a.flac", "fLaC", true],
    ["a.zip", "PK\x05\x06", true],
    ["a.zip", "MZ", false],
    ["a.epub", `PK\x03\x04${" ".repeat(26)}mimetypeapplication/epub+zip`, true],
    ["a.odt", `PK\x03\x04${" ".repeat(26)}mimetypeapplication/vnd.oasis.opendocument.text`, true],
    ["a.odt", `PK\x03\x04${" ".repeat(26)}mimetypeapplication/epub+zip`, false],
    ["a.html", "<p>caf\xe9", true],
    ["a.eml", "From: a\0", false],
    ["a.json", `{"a":1}`, true],
    ["a.json", `{"a":`, false],
    ["a.csv", "a;b", true],
    ["a.csv", "caf\xe9;b", true],
    ["a.csv", "a;\0", false],
    ["a.svg", "<svg>caf\xe9", false],
  ])("looks into %s: %j", (path, content, admitted) => {
    const admission = checkAssetAdmission(path, bytes(content));
    expect(admission).toMatchObject(admitted ? { ok: true } : { ok: false, code: "mime-mismatch" });
    // The type is told on a mismatch too, since it comes from the extension and not from the
    // content.
    expect(admission).toHaveProperty("mime");
  });

  // With a limit of 10, a size of 11 is just too much. Path, size and type are checked in that
  // order, so "a.xyz" needs a fitting size to reach the last one.
  it.each([
    [".quimbel/a.png", 1, "invalid-path"],
    ["a.md", 1, "invalid-path"],
    ["a.png", 11, "oversized"],
    ["a.png", -1, "oversized"],
    ["a.xyz", 1, "unsupported-type"],
  ])("refuses %s of %i bytes", (path, size, code) => {
    expect(checkAssetAdmission(path, size, 10)).toEqual({ ok: false, code });
  });

  it("knows a long text by its beginning, also where that ends within a letter", () => {
    // One byte and 2,097,152 letters of two bytes make 4,194,305, one more than the 4,194,304 that
    // are looked at. The cut falls between the two bytes of the last letter.
    const long = `a${"\xc3\xa4".repeat(2 ** 21)}`;
    expect(checkAssetAdmission("a.csv", bytes(long)).ok).toBe(true);
    // JSON of this length isn't parsed but judged as text, and the zero at its beginning is enough
    // to refuse it.
    expect(checkAssetAdmission("a.json", bytes(`\0${long}`)).ok).toBe(false);
  });

  it("goes by the size when that is all it has", () => {
    // A bare number leaves no content to look into, and zero is within the range. Given as empty
    // bytes, the same file would fail for want of a signature.
    expect(checkAssetAdmission("a.png", 0)).toEqual({ ok: true, mime: "image/png" });
  });
});

it("tells the media type of a path by its extension", () => {
  // The last path has "csv" as its folder and no extension, so it gives null, as does an extension
  // that isn't in the table.
  expect(["a/b.CSV", "b.exe", "csv/b"].map(assetMimeTypeForPath)).toEqual(["text/csv", null, null]);
});
