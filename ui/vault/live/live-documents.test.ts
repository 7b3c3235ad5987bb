/*
 * Checks live notes from the bottom up: text diffs, file bytes applied to a shared document, then
 * opening, moving and closing notes through the registry. Tests of the registry build a vault with
 * `openVault`, which joins a real registry and runner slot to an index and a runner kept in
 * memory. They steer it through the returned collections: setting an entry in `paths` renames a
 * note, while `docs`, `holds` and `reconciled` show what reached the runner and the data layer.
 * Nothing touches a disk, and the one test that depends on time uses fake timers.
 */
import fc from "fast-check";
import { afterEach, expect, it, vi } from "vitest";
import * as Y from "yjs";
import { splitPath } from "../../../shared/fs/paths";
import { diffTextToEdits } from "../../note/text/diff-text";
import type { VaultIndex } from "../index/ports";
import type { NoteMeta } from "../index/records";
import { applyBytesToLiveDoc } from "./file-bytes";
import { LiveDocRegistry } from "./live-doc-registry";
import { liveFrontmatterObject, setLiveDocMapField } from "./live-fields";
import { createOpenFileSessionRegistry } from "./open-file-sessions";
import type { LiveDoc, LiveDocRunner } from "./ports";
import { LiveDocRunnerSlot } from "./runner-slot";
import { applyTextEdits } from "./text-edits";

const encode = (text: string) => new TextEncoder().encode(text);

/**
 * Fills the document through the same function that takes in file bytes, so strings in the header
 * become shared texts and lists become shared arrays, as the tests on fields expect.
 */
function liveDoc(text = ""): LiveDoc {
  const ydoc = new Y.Doc();
  const live = { ydoc, body: ydoc.getText("body"), frontmatter: ydoc.getMap("frontmatter") };
  applyBytesToLiveDoc(live, encode(text));
  return live;
}

/** A vault whose notes are at the given paths, with a runner that keeps a document for each path. */
function openVault(notes: Record<string, string>, runner: Partial<LiveDocRunner> | null = {}) {
  const paths = new Map(Object.entries(notes));
  const docs = new Map<string, LiveDoc>();
  // One entry per hold that is still in force, so two holders of a note that share one hold show
  // up as a single path.
  const holds: string[] = [];
  const runners = new LiveDocRunnerSlot();
  const reconciled: string[][] = [];
  // The overrides are spread in last, so a test can replace a single operation and keep the rest.
  const fullRunner: LiveDocRunner = {
    getOrCreateLiveDoc: vi.fn(async (path: string) => {
      // Several tests rely on this default: its title, its three tags and the body "old words".
      const live = docs.get(path) ?? liveDoc("---\ntitle: Plan\ntags: [a, b, c]\n---\nold words");
      docs.set(path, live);
      return live;
    }),
    holdLiveDoc(path) {
      holds.push(path);
      // Must be called once per hold: for a path that is no longer listed, `indexOf` gives -1 and
      // `splice` would take out the last entry instead.
      return () => void holds.splice(holds.indexOf(path), 1);
    },
    prepareLiveDocPathChange: async (from) =>
      docs.has(from) ? { bytes: encode("now"), commit: async () => {}, abort: () => {} } : null,
    ...runner,
  };
  if (runner) runners.install(fullRunner);
  const index = {
    getNoteMeta(id: string) {
      const path = paths.get(id);
      // Reads `paths` on each call, so a rename made during a test is seen at once. A path with
      // "sealed" in it counts as locked.
      return path === undefined ? null : ({ id, ...splitPath(path), locked: path.includes("sealed") } as NoteMeta);
    },
  } satisfies Pick<VaultIndex, "getNoteMeta">;
  const live = new LiveDocRegistry({ index, runners, reconcileBody: (...change) => reconciled.push(change) });
  return { live, paths, docs, holds, runners, runner: fullRunner, reconciled };
}

// Runs after a failed test too, so fake timers can't leak into the next one.
afterEach(() => vi.useRealTimers());

it("turns any text into any other with edits that a shared text survives", () => {
  // The two emoji share their first UTF-16 unit and differ in the second. A diff that compares
  // single units would cut between the halves of a pair.
  const text = fc.array(fc.constantFrom("a", "word", " ", "\n", "😀", "😁", "é", "\r\n", "#"), { maxLength: 12 });
  fc.assert(
    fc.property(text, text, (before, after) => {
      const doc = new Y.Doc();
      const body = doc.getText();
      body.insert(0, before.join(""));
      const edits = diffTextToEdits(before.join(""), after.join(""));
      doc.transact(() => applyTextEdits(body, edits));
      // The result is read from a second document, built from the encoded update, because half a
      // surrogate pair could look whole in the first one and still not survive the encoding.
      const other = new Y.Doc();
      Y.applyUpdate(other, Y.encodeStateAsUpdate(doc));
      expect(other.getText().toString()).toBe(after.join(""));
    }),
  );
});

it("changes only the words that differ, and bounds the work of a total rewrite", () => {
  expect(diffTextToEdits("hello world", "hello brave world")).toEqual([
    { position: 6, removed: "", inserted: "brave " },
  ]);
  expect(diffTextToEdits("one two three four", "1 two three 4")).toHaveLength(2);
  // The two texts have no word in common, only the spaces between. One edit is expected, not
  // thousands of small ones around those spaces.
  const words = (letter: string) => Array.from({ length: 5000 }, (_, i) => `${letter}${i}`).join(" ");
  expect(diffTextToEdits(words("a"), words("b"))).toHaveLength(1);
});

it("takes a file in as one change, and its own bytes as none", () => {
  const text = "---\ntitle: Plan\ntags: [a, b]\ndone: true\nrows:\n  - name: x\n    size: 2\n---\nfirst\r\nsecond\r\n";
  const live = liveDoc(text);
  expect(live.body.toString()).toBe("first\nsecond\n");
  // Kept to compare identity later: the title must be edited inside the same shared text, since a
  // new one would lose what others type in it.
  const title = live.frontmatter.get("title");
  let changes = 0;
  const origins: unknown[] = [];
  // Yjs sends one update per transaction that changed something, so this counter tells whether
  // header and body went in together.
  live.ydoc.on("update", (_, origin) => {
    changes += 1;
    origins.push(origin);
  });
  expect(applyBytesToLiveDoc(live, encode(text))).toEqual({ frontmatterChanged: false, bodyChanged: false });
  expect(changes).toBe(0);
  // Touches a text, removes a key and changes the body, which must still arrive as a single
  // update.
  const next = text.replace("Plan", "New plan").replace("done: true\n", "").replace("second", "2nd");
  expect(applyBytesToLiveDoc(live, encode(next), "merge")).toEqual({ frontmatterChanged: true, bodyChanged: true });
  expect(origins).toEqual(["merge"]);
  expect(live.frontmatter.get("title")).toBe(title);
  expect(liveFrontmatterObject(live.frontmatter)).toEqual({
    title: "New plan",
    tags: ["a", "b"],
    rows: [{ name: "x", size: 2 }],
  });
});

it("keeps the common start of a list", () => {
  const { ydoc, frontmatter } = liveDoc("---\ntags: [a, b, c]\n---\n");
  const tags = frontmatter.get("tags") as Y.Array<string>;
  const deltas: unknown[] = [];
  tags.observe((event) => deltas.push(event.changes.delta));
  // Only the common start is kept: "a" stays, then "b" and "c" go and "x" and "c" come, although
  // "c" is in both lists. Deleting and inserting are two steps, and the transaction makes them one
  // event.
  ydoc.transact(() => setLiveDocMapField(frontmatter, "tags", ["a", "x", "c"]));
  // An equal list must cause no event, so `deltas` still holds one entry.
  setLiveDocMapField(frontmatter, "tags", ["a", "x", "c"]);
  expect(deltas).toEqual([[{ retain: 1 }, { insert: ["x", "c"] }, { delete: 2 }]]);
});

it("shares one document among all holders until the last one lets go", async () => {
  const { live, holds, runner, runners } = openVault({ a: "Notes/Plan.md" });
  const [first, second] = await Promise.all([live.openLiveDoc("a"), live.openLiveDoc("a")]);
  expect(second.ydoc).toBe(first.ydoc);
  expect(new TextDecoder().decode(live.getLiveBytes("a")!)).toContain("old words");
  first.release();
  // A repeated release must not use up the share of the second holder.
  first.release();
  expect([live.isNoteOpenLive("a"), holds]).toEqual([true, ["Notes/Plan.md"]]);

  // An open note stays within reach when sync stops.
  runners.install(runner)();
  (await live.openLiveDoc("a")).release();
  second.release();
  expect([live.isNoteOpenLive("a"), holds]).toEqual([false, []]);
  await expect(live.openLiveDoc("a")).rejects.toThrow("openLiveDoc: sync runner not initialised");
});

it("says why a note can't be opened live", async () => {
  const { live, runners } = openVault({ a: "Plan.md", s: "sealed.md" }, null);
  // With no runner installed, the missing note and the locked one must still be reported as such,
  // ahead of the missing runner.
  await expect(live.openLiveDoc("x")).rejects.toThrow("openLiveDoc: note not found: x");
  await expect(live.openLiveDoc("s")).rejects.toMatchObject({ name: "NoteLockedError", path: "sealed.md" });
  await expect(live.openLiveDoc("a")).rejects.toThrow("openLiveDoc: sync runner not initialised");
  runners.expectNone();
  await live.liveDocRunnerReady;
  expect(await live.beginLiveDocPathChange("a", "Plan.md", "Road.md")).toBeNull();
});

it("opens a note at its new path when it is renamed meanwhile", async () => {
  const vault = openVault({ a: "Plan.md" });
  const opening = vault.live.openLiveDoc("a");
  // Runs before `opening` is awaited, so the path changes while the note is still being opened.
  vault.paths.set("a", "Road.md");
  const handle = await opening;
  expect([vault.live.isNoteOpenLive("a"), handle.ydoc]).toEqual([true, vault.docs.get("Road.md")!.ydoc]);
});

it("takes an open note along to its new path", async () => {
  const { live, paths } = openVault({ a: "Plan.md", b: "Other.md" });
  const handle = await live.openLiveDoc("a");
  const other = await live.openLiveDoc("b");
  await expect(live.beginLiveDocPathChange("a", "Plan.md", "Other.md")).rejects.toThrow(
    "live document destination is already open: Other.md",
  );
  await expect(live.beginLiveDocPathChange("a", "Other.md", "X.md")).rejects.toThrow(
    "live document id/path mismatch: Other.md",
  );
  other.release();
  const change = (await live.beginLiveDocPathChange("a", "Plan.md", "Road.md"))!;
  await change.commit(encode("now"), { title: "Road" }, () => paths.set("a", "Road.md"));
  // After a successful commit, calling off must do nothing, and the note stays open.
  change.abort();
  await expect(change.commit(encode("now"))).rejects.toThrow("live document path change is already finished");
  expect(live.isNoteOpenLive("a")).toBe(true);
  // The handle dates from before the move and must still close the note at its new path.
  handle.release();
  expect(live.listOpenNoteIds()).toEqual([]);
});

it("can still call off a move whose commit failed", async () => {
  const abort = vi.fn();
  const commit = vi.fn().mockRejectedValue(new Error("disk full"));
  const { live } = openVault(
    { a: "Plan.md" },
    { prepareLiveDocPathChange: async () => ({ bytes: encode(""), commit, abort }) },
  );
  const change = (await live.beginLiveDocPathChange("a", "Plan.md", "Road.md"))!;
  await expect(change.commit(encode(""))).rejects.toThrow("disk full");
  change.abort();
  expect(abort).toHaveBeenCalledOnce();
});

// The target index counts after the item is taken out: moving "a" from 0 to 2 leaves "b, c" and
// puts it at the end. Index 3 lies past that end, and the list stays as it was.
it.each([
  [0, 2, ["b", "c", "a"]],
  [2, 0, ["c", "a", "b"]],
  [0, 3, ["a", "b", "c"]],
])("moves a tag from %i to %i", async (from, to, expected) => {
  const { live, docs } = openVault({ a: "Plan.md" });
  await live.moveLiveFrontmatterListItem("a", from, to);
  await live.setLiveFrontmatterText("a", "title", "Road");
  expect(docs.get("Plan.md")!.frontmatter.toJSON()).toEqual({ title: "Road", tags: expected });
  expect(live.isNoteOpenLive("a")).toBe(false);
});

it("tells of typed words once they rest or the note closes, and never of what came from elsewhere", async () => {
  vi.useFakeTimers();
  const { live, reconciled } = openVault({ a: "Plan.md" });
  const { ydoc, body, release } = await live.openLiveDoc("a");
  body.insert(0, "my ");
  // Restarts the wait, so both edits are told as one change.
  body.insert(0, "all ");
  vi.runAllTimers();
  // Isn't told, yet it moves the remembered body on: the next report starts from "remote all my
  // old words".
  ydoc.transact(() => body.insert(0, "remote "), "remote");
  vi.runAllTimers();
  body.insert(0, "and ");
  // No timer runs after the last edit, so the second report can only come from the release.
  release();
  expect(reconciled).toEqual([
    ["a", "old words", "all my old words"],
    ["a", "remote all my old words", "and remote all my old words"],
  ]);
});

it("knows a note that an editor works on directly, until that very editor is gone", () => {
  const { live } = openVault({ a: "Plan.md" }, null);
  const session = () => ({
    getCurrentBytes: () => encode(""),
    applyMergedBytes: () => {},
    isDirtySinceBase: () => true,
  });
  const closeFirst = live.registerNoteFileSession("a", session());
  const closeSecond = live.registerNoteFileSession("a", session());
  // The second session has taken the place of the first, so closing the first must leave it
  // registered.
  closeFirst();
  expect(live.hasLiveDocState("a")).toBe(true);
  closeSecond();
  expect(live.hasLiveDocState("a")).toBe(false);

  const registry = createOpenFileSessionRegistry();
  const remove = registry.register({ path: "Plan.md", ...session() });
  registry.register({ path: "Plan.md", ...session(), getLocalMutationGeneration: () => 7 });
  remove();
  // The generation is 2 because each registration counts up, while 7 is the session's own count of
  // local edits.
  expect(registry.getSnapshot("Plan.md")).toMatchObject({ generation: 2, localMutationGeneration: 7 });
});
