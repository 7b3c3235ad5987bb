/*
 * Pins the exact text of the names under which History versions and safety trash entries are
 * stored, since files that already carry such names must stay readable. Most cases go both ways: a
 * value is formatted and parsed back, or a name is parsed and written again. Names that don't fit
 * the pattern must come back as null instead of throwing. The two suites share one time and one
 * digest, so that expected names can be written out in full.
 */
import { describe, expect, it } from "vitest";
import { conflictReportArchiveId } from "./conflict-report";
import { formatSafetyTrashEntryName, parseSafetyTrashEntryName, type SafetyTrashEntryName } from "./trash-name";
import { stripVolatileFrontmatter } from "./version-digest";
import { formatHistoryVersionName, historyFolder, historySourceToken, parseHistoryVersionName } from "./version-name";

/**
 * The same moment as 2024-03-05T14:07:09.123Z, which the expected version names spell out with
 * hyphens in place of colons.
 */
const TIME = 1709647629123;
const HEX = "0123456789abcdef".repeat(4);

describe("names of History versions", () => {
  it.each([
    [
      "note version",
      "2024-03-05T14-07-09.123Z__collider-overwrite.md",
      { version: "legacy", source: "collider-overwrite" },
    ],
    [
      "of a session",
      "2024-03-05T14-07-09.123Z__trash--op7.md",
      { version: "legacy", source: "trash", sessionId: "op7" },
    ],
    ["no source before the hyphens", "2024-03-05T14-07-09.123Z____op7.md", { version: "legacy", source: "__op7" }],
    ["hyphens only", "2024-03-05T14-07-09.123Z__--op7.md", { version: "legacy", source: "--op7" }],
  ] as const)("reads and writes one %s", (_, name, parsed) => {
    expect(parseHistoryVersionName(name)).toEqual({ ...parsed, timestamp: TIME });
    // The writer takes source and session as one label, such as `trash--op7`; only the reader
    // splits them. With nothing before the hyphens, as in `--op7`, the whole label stays the
    // source.
    const source = "sessionId" in parsed ? `${parsed.source}--${parsed.sessionId}` : parsed.source;
    expect(formatHistoryVersionName(TIME, source)).toBe(name);
  });

  it("reads one that earlier versions kept for sync", () => {
    // Here `sync--remote` isn't split into a source and a session, and the bare digest of the name
    // comes back with `spi1:` in front.
    expect(parseHistoryVersionName(`2024-03-05T14-07-09.123Z~spv1~${HEX}__sync--remote.md`)).toEqual({
      version: "sync-preimage-v1",
      timestamp: TIME,
      source: "sync--remote",
      itemId: `spi1:${HEX}`,
    });
  });

  it.each(["Plan 2__draft.md", "2020__notes.md", "2024-13-01T00-00-00.000Z__a.md", "2024-03-05T14-07-09.123Z__a.txt"])(
    "takes the file %s for no version, so that it is never cleared",
    (name) => expect(parseHistoryVersionName(name)).toBeNull(),
  );

  it("refuses what would not read back, and makes any label fit", () => {
    expect(() => formatHistoryVersionName(-1, "a")).toThrow("timestamp");
    expect(() => formatHistoryVersionName(0, "a/b")).toThrow("source");
    // The label has a slash, a line break and 300 letters of two bytes each, so it can't stand in
    // a file name as it is.
    const token = historySourceToken(`ai/${"é".repeat(300)}\n`);
    const name = formatHistoryVersionName(TIME, token);
    // Counted in bytes, because a count of characters would miss that one letter can take several.
    expect(new TextEncoder().encode(name).length).toBeLessThan(200);
    expect(parseHistoryVersionName(name)).toMatchObject({ source: token });
  });

  it("gives every note a folder of its own inside the History", () => {
    expect(historyFolder("n42")).toBe(".quimbel/versions/n42");
    // A plain id such as `n42` names its folder directly. One that could leave the folder, has a
    // separator or colon, or is empty becomes `id-` and 64 hexadecimal digits.
    for (const id of ["../../notes", "a/b", "..", "a:b", ""]) {
      expect(historyFolder(id)).toMatch(/^\.quimbel\/versions\/id-[0-9a-f]{64}$/);
    }
  });

  // Only unindented `id` and `updated` lines inside a closed header go: the indented ` id: 2`,
  // `identity` and the `id: 4` of the body stay.
  it.each([
    [
      "drops only its two lines",
      "---\nid: 1\nupdated : x\n id: 2\nidentity: 3\n---\nid: 4",
      "---\n id: 2\nidentity: 3\n---\nid: 4",
    ],
    ["takes them out of a map", '---\n{"id":1, "updated":"x", "a":2}\n---\nt', '---\n{"a":2}\n---\nt'],
    ["takes them out of TOML", '+++\nid = "a"\na = 2\n+++\nt', "+++\na = 2\n+++\nt"],
    ["leaves an open header", "---\nid: 1\n", "---\nid: 1\n"],
    ["leaves a text without one", "id: 1", "id: 1"],
  ])("compares texts without what changes by itself: %s", (_, text, stripped) => {
    expect(stripVolatileFrontmatter(text)).toBe(stripped);
  });
});

describe("names in the safety trash", () => {
  const legacy = (originalPath: string) => ({ version: "legacy", timestamp: TIME, originalPath }) as const;

  it("keeps its stored forms", () => {
    // The slash becomes `%2F`, so that a whole path fits into one component.
    expect(formatSafetyTrashEntryName(legacy("Projects/Plan A.md"))).toBe("1709647629123__Projects%2FPlan%20A.md");
    expect(formatSafetyTrashEntryName({ ...legacy("a.md"), version: "sync-preimage-v1", itemId: `spi1:${HEX}` })).toBe(
      `1709647629123__@spi1__${HEX}__a.md`,
    );
    // The digest is written out because it also covers the prefix and the byte lengths, here 2 and
    // 18. Changing either, or their order, would give reports already kept another identity.
    expect(conflictReportArchiveId("c1", "a.sync-conflict.md")).toBe(
      "scr1:198c02d07f0a6d35a03be3b189688831cd445dd3cd1b0402a39436bc7d547d8b",
    );
  });

  it.each<[string, SafetyTrashEntryName]>([
    ["a plain file", legacy("a__b/100% é.md")],
    ["a file named like a marker", legacy(`@spi1__${HEX}__x.md`)],
    ["a long path", legacy(`${"folder/".repeat(40)}ü__.md`)],
    ["what sync replaced", { ...legacy("a/b.md"), version: "sync-preimage-v1", itemId: `spi1:${HEX}` }],
    [
      "the same with a long path",
      { ...legacy(`${"é/".repeat(90)}b`), version: "sync-preimage-v1", itemId: `spi1:${HEX}` },
    ],
    ["what a person deleted", { ...legacy("a/b.md"), version: "kept-v1", cause: "deleted" }],
    [
      "what was replaced, with a long path",
      { ...legacy(`${"ü/".repeat(90)}b`), version: "kept-v1", cause: "replaced" },
    ],
    ["a conflict report", { ...legacy("a/b.md"), version: "sync-conflict-report-v1", conflictReportId: `scr1:${HEX}` }],
  ])("reads back the name of %s", (_, name) => {
    const text = formatSafetyTrashEntryName(name);
    expect(parseSafetyTrashEntryName(text)).toEqual(name);
    // A long path may be spread over several folders, but each component has to stay within 255
    // characters.
    for (const component of text.split("/")) expect(component.length).toBeLessThanOrEqual(255);
  });

  it.each([
    ["upper-case digits", `1__@spi1__${HEX.toUpperCase()}__a.md`],
    ["a path that leaves the vault", `1__@spi1__${HEX}__..%2Fa.md`],
    ["an unknown reason", "1__@kept__lost__a.md"],
    ["broken encoding", "1__a%ZZ"],
    ["no time", "__a.md"],
    ["a folder of somebody else", "1/a.md"],
  ])("takes %s for no entry", (_, name) => expect(parseSafetyTrashEntryName(name)).toBeNull());

  it("refuses a path that fits nowhere", () => {
    // One component of 300 characters has no slash at which it could be divided. The error is
    // matched by its name.
    expect(() => formatSafetyTrashEntryName(legacy("x".repeat(300)))).toThrow(
      expect.objectContaining({ name: "SafetyTrashNameTooLongError" }),
    );
  });
});
