/*
 * Tables of inputs pin down the rules for vault paths: which ones may travel between devices, how
 * typed, configured and linked paths are cleaned, and how an unportable name is mended. The
 * functions are called directly on strings, with no file system and no state between cases. The
 * last table judges note titles, which answer to naming rules because a title is also the file
 * name.
 */
import { describe, expect, it } from "vitest";
import { noteTitleProblem } from "./note-title";
import {
  folderInVault,
  isPortableVaultPath,
  normalizePathSegments,
  normalizeVaultPath,
  portableComponentProblem,
  suggestPortableName,
  validateVaultRelativePath,
} from "./paths";

const component = (bytes: number) => "x".repeat(bytes);

describe("validateVaultRelativePath", () => {
  // The last case is 15 times 255 letters and a slash, 3840 bytes, plus 255 more: 4095, one below
  // the limit. The slice drops the final x, which would make a component of 256. "console" shows
  // that a device name counts as a whole word, not as a beginning.
  it.each([
    "notes/a.md",
    ".quimbel/state",
    "a/b c/d.e.f",
    "console/é.md",
    component(255),
    `${`${component(255)}/`.repeat(15)}${component(255)}x`.slice(0, 4095),
  ])("keeps %.40s", (path) => {
    expect(validateVaultRelativePath(path)).toBe(path);
  });

  // The two limits are tried apart. The euro sign takes three bytes, so 100 of them exceed 255
  // bytes but not 255 letters; 512 times 8 bytes and one more make 4097, with no component longer
  // than 7.
  it.each([
    ["nothing", ""],
    ["no text", 7],
    ["a doubled separator", "a//b"],
    ["a trailing separator", "a/"],
    ["a leading separator", "/a"],
    ["a drive", "C:/a"],
    ["a backslash", "a\\b"],
    ["the folder itself", "a/./b"],
    ["the folder above", "a/../b"],
    ["a trailing dot", "a./b"],
    ["a trailing space inside", "a /b"],
    ["white space around", "a.md\u00a0"],
    ["a question mark", "Why?.md"],
    ["a control character", "a\u0007b"],
    ["a device", "notes/con.md"],
    ["a decomposed letter", "e\u0301.md"],
    ["a component of 256 bytes", component(256)],
    ["a component of 300 bytes in 100 letters", "\u20ac".repeat(100)],
    ["4097 bytes", `${"abcdefg/".repeat(512)}x`],
  ])("refuses %s", (_, path) => {
    expect(validateVaultRelativePath(path)).toBeNull();
  });

  it("takes the root only on request", () => {
    expect(validateVaultRelativePath("", true)).toBe("");
  });
});

it("brings typed paths into canonical form", () => {
  expect(normalizeVaultPath("//Notes///e\u0301.md ")).toBe("Notes/\u00e9.md");
});

// "?" and ":" pass here although validateVaultRelativePath refuses them. ".." needs no resolving:
// it begins with a dot, as hidden names do, and that alone gives null.
it.each([
  ["/Why? Because/Re: mail/", "Why? Because/Re: mail"],
  ["../..", null],
  ["a/../../b", null],
  ["a\\..\\..\\b", null],
  [".quimbel", null],
  ["/", null],
  [3, null],
])("takes the folder of a setting where it lies in the vault: %j", (value, expected) => {
  expect(folderInVault(value)).toBe(expected);
});

// An empty result has two meanings: "a/.." ends at the root, while "a/../../b.md" goes above it,
// since the second ".." finds nothing left to remove.
it.each([
  ["/a/./b/../c.md", "a/c.md"],
  ["a/..", ""],
  ["../secret.md", ""],
  ["a/../../b.md", ""],
])("resolves the link path %s", (path, expected) => {
  expect(normalizePathSegments(path)).toBe(expected);
});

// Cleaning comes before the device test: "con. " loses its ending, and only then is "con" found to
// be a device and becomes "con_". "..." loses everything, so "-" stands in.
it.each([
  ["plan.md", null, "plan.md"],
  ["console", null, "console"],
  ["CON.md", "reserved-device-name", "CON_.md"],
  ["aux", "reserved-device-name", "aux_"],
  ["com\u00b9.tar.gz", "reserved-device-name", "com\u00b9_.tar.gz"],
  ["What: why?. ", "reserved-character", "What- why-"],
  ["...", "trailing-space-or-dot", "-"],
  ["con. ", "trailing-space-or-dot", "con_"],
])("finds a portable name for %s", (name, problem, suggestion) => {
  expect(portableComponentProblem(name)).toBe(problem);
  expect(suggestPortableName(name)).toBe(suggestion);
  // An empty component has no problem of its own, so the doubled slash passes this check, though
  // validateVaultRelativePath would refuse it.
  expect(isPortableVaultPath(`a//${suggestion}`)).toBe(true);
});

it.each([
  ["", null],
  ["Road to Rome", null],
  ["v1.2", null],
  ["a:b?c:", `Titles can't contain ":" "?" because the title is also the file name.`],
  [" a", "Titles can't start or end with a space or a dot because the title is also the file name."],
  ["a.", "Titles can't start or end with a space or a dot because the title is also the file name."],
  ["a  b", "Titles can't contain consecutive spaces, tabs or line breaks because the title is also the file name."],
  ["a\tb", "Titles can't contain consecutive spaces, tabs or line breaks because the title is also the file name."],
])("judges the title %j", (title, problem) => {
  expect(noteTitleProblem(title)).toBe(problem);
});
