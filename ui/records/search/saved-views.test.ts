/*
 * Pins how saved views are parsed, created, updated, refiled and embedded in a note. Several tests
 * build their input with one helper that makes a valid record and then overlays changes unchecked,
 * so malformed records can reach the parser. Timestamps are passed in, which lets a test tell an
 * untouched record from a rewritten one.
 */
import { describe, expect, it } from "vitest";
import {
  createSavedViewRecord,
  createSearchWidgetBlock,
  normalizeSavedViewParent,
  parseSavedViewDocument,
  parseSavedViewRecord,
  rewriteSavedViewFolderParents,
  updateSavedViewRecord,
} from "./saved-views";
import { DEFAULT_CONFIG } from "./search-config";

const TIME = "2026-01-02T03:04:05.000Z";
/**
 * The empty configuration becomes the default one, so its view "v1" is the default presentation.
 * `change` is spread last and bypasses the checks made on creation.
 */
const record = (id: string, change: object = {}) => ({
  ...createSavedViewRecord(id, { name: ` ${id} `, parent: { kind: "folder", path: "Projects" }, config: {} }, TIME),
  ...change,
});

describe("saved views", () => {
  it("keeps the revision of a stored record for ever", () => {
    const stored = { ...record("v1"), config: { query: "tag:x", views: [{ id: "v1" }] } };
    const parsed = parseSavedViewRecord("v1", stored);
    expect(parsed).toMatchObject({ name: "v1", config: { query: "tag:x", activeView: "v1" } });
    // The digest covers the value as stored, not the normalized result that gained `activeView`.
    // Being a literal, it fixes both the canonical JSON and the hash: if either changed, revisions
    // already held elsewhere would stop matching.
    expect(parsed?.revision).toBe("sha256:68286da623e9c1f638567b338dc13ae16d326e1e75cf2ecfb50681f1a05e09c3");
  });

  it("reads the good records of a document by name and tells of the others", () => {
    const document = {
      __schema: 1,
      b: record("b", { name: "Zebra" }),
      c: record("c", { name: "apple" }),
      a: record("a", { name: "Zebra" }),
      moved: record("other"),
      inside: record("inside", { parent: { kind: "folder", path: ".quimbel/x" } }),
      later: record("later", { version: 2 }),
      constructor: record("constructor", { defaultPresentationId: "gone" }),
    };
    const { views, diagnostics } = parseSavedViewDocument(document);
    // The two records named "Zebra" tie, so the id decides and "a" precedes "b", although "b"
    // stands first in the document.
    expect(views.map((view) => view.id)).toEqual(["c", "a", "b"]);
    expect(diagnostics.map(({ key, code }) => [key, code])).toEqual([
      ["moved", "key-id-mismatch"],
      ["inside", "invalid-record"],
      ["later", "invalid-record"],
      ["constructor", "invalid-record"],
    ]);
    expect(diagnostics[0]?.message).toBe("Saved View record “moved” is malformed and was skipped.");
  });

  it("looks at no more records than the limit", () => {
    const document = Object.fromEntries(Array.from({ length: 1001 }, (_, index) => [`v${index}`, {}]));
    const { diagnostics } = parseSavedViewDocument(document);
    // One diagnostic for the limit plus one for each of the 1000 empty records examined; the last
    // record gets none.
    expect(diagnostics).toHaveLength(1001);
    expect(diagnostics[0]).toMatchObject({ key: "__schema", code: "record-limit-exceeded" });
  });

  it.each([
    [
      { kind: "folder", path: "/A//B/" },
      { kind: "folder", path: "A/B" },
    ],
    [
      { kind: "folder", path: "" },
      { kind: "folder", path: "" },
    ],
    [{ kind: "folder", path: ".Quimbel" }, null],
    [{ kind: "folder", path: "a/../b" }, null],
    [
      { kind: "collection", id: " c " },
      { kind: "collection", id: "c" },
    ],
    [{ kind: "collection", id: "c".repeat(201) }, null],
  ])("files a view under %j", (value, expected) => {
    // Extra slashes are tidied away, but a ".." segment is refused rather than resolved.
    expect(normalizeSavedViewParent(value)).toEqual(expected);
  });

  it("updates what the patch names and keeps a default view that exists", () => {
    const views = [{ ...DEFAULT_CONFIG.views[0], id: "v2" }];
    // Replacing the views removes "v1", which was both active and default. Normalizing makes "v2"
    // active, and the default presentation follows it.
    const updated = updateSavedViewRecord(record("a"), { config: { views } }, "2026-02-02T00:00:00.000Z");
    expect(updated).toMatchObject({ name: "a", defaultPresentationId: "v2", created: TIME });
    expect(() => updateSavedViewRecord(record("a"), { defaultPresentationId: "gone" }, TIME)).toThrow(
      "Default presentation does not exist.",
    );
  });

  it("forgets the settings for new rows that were taken back, and keeps what a later version added", () => {
    const config = { ...DEFAULT_CONFIG, newRowSubdir: "Inbox", later: 1 };
    // `changed` still has a `query`, which marks it as a whole configuration: a missing new-row
    // setting then counts as removed, while the unknown `later` is carried over.
    const { newRowSubdir: _, later: __, ...changed } = config;
    const updated = updateSavedViewRecord(record("a", { config }), { config: changed }, TIME);
    expect(updated.config).not.toHaveProperty("newRowSubdir");
    expect(updated.config).toMatchObject({ later: 1 });
  });

  it("follows a renamed folder and leaves its namesakes alone", () => {
    const filed = (path: string) => record("x", { parent: { kind: "folder", path } });
    // "ProjectsOld" shares the prefix but not the slash after it, so it must not match.
    const document = { a: filed("Projects"), b: filed("Projects/Q1"), c: filed("ProjectsOld"), __schema: 1 };
    expect(rewriteSavedViewFolderParents(document, "Projects", "Work", "2026-03-03T00:00:00.000Z")).toBe(true);
    expect([document.a, document.b, document.c].map((view) => (view.parent as { path: string }).path)).toEqual([
      "Work",
      "Work/Q1",
      "ProjectsOld",
    ]);
    expect(document.c.updated).toBe(TIME);
    expect(rewriteSavedViewFolderParents(document, "Gone", "Work", TIME)).toBe(false);
  });

  it("turns a view into a block of a note", () => {
    const { markdown, blocks } = createSearchWidgetBlock(DEFAULT_CONFIG, "v1");
    // The id is random, so it is read back from the blocks entry and then looked for in the fence.
    const [id] = Object.keys(blocks.blocks);
    expect(markdown).toBe(`\`\`\`quimbel-search\n{"id":"${id}"}\n\`\`\`\n`);
    expect(blocks.blocks[id!]).toMatchObject({ id, type: "search-widget", props: { activeView: "v1" } });
  });
});
