/*
 * Checks that an index which follows change events ends up knowing what a fresh scan of the same
 * files finds. Random steps write, move and delete files, and between them the queued events are
 * handed over, the vault is caught up with, or the index is saved and loaded anew. Most of that
 * work overlaps with later steps, since it is awaited only before a restart and at the end. Both
 * indexes are then reduced to lists that don't depend on order, and compared. Two fixed cases
 * cover files that share an id and a note path that turns into a folder.
 */
import fc from "fast-check";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { isInFolder } from "../../../shared/fs/paths";
import type { VaultWatchEvent } from "../../../shared/fs/types";
import { writeClashMarker } from "../../records/editor/clash-blocks";
import { createIndexChangeBatch } from "./change-batch";
import { ChangeQueue } from "./change-queue";
import { notePath } from "./path-rules";
import type { VaultIndex } from "./ports";
import { noteText, openTestIndex } from "./test-index";
import { createVaultIndex } from "./vault-index";

beforeEach(() => void vi.spyOn(console, "warn").mockImplementation(() => {}));
afterEach(() => vi.restoreAllMocks());

const CLASH = (["start", "other", "end"] as const).map((kind) => writeClashMarker(kind, "abc123")).join("\n");
/**
 * So few paths make steps hit each other: a write lands on an existing file, a move on a taken
 * name. No path here lies in w or w/v, so files get there only when a folder is moved, as x/C.md
 * becomes w/C.md when x moves to w.
 */
const path = fc.constantFrom("A.md", "B.md", "x/A.md", "x/C.md", "x/y/D.md", "x/p.png", "z/q.png", "z/E.markdown");
const folder = fc.constantFrom("x", "x/y", "z", "w", "w/v");
/**
 * Four ids for eight paths make files with the same id common. The last three texts carry no id,
 * with or without frontmatter, so a file can also change between having an id and having none.
 */
const text = fc.oneof(
  fc
    .tuple(
      fc.constantFrom("a", "b", "c", "d"),
      fc.constantFrom("A", "B", "C"),
      fc.constantFrom("[[A]]", "[[x/C]]", "", CLASH),
    )
    .map(([id, title, body]) => noteText(id, title, body)),
  fc.constantFrom("plain [[A]]", "---\ntitle: B\n---\n", CLASH),
);
type Change =
  | { readonly do: "write"; readonly path: string; readonly text: string }
  | { readonly do: "delete" | "deleteFolder"; readonly path: string }
  | { readonly do: "move" | "moveFolder"; readonly path: string; readonly to: string };
const change: fc.Arbitrary<Change> = fc.oneof(
  fc.record({ do: fc.constant("write" as const), path, text }),
  fc.record({ do: fc.constant("delete" as const), path }),
  fc.record({ do: fc.constant("move" as const), path, to: path }),
  fc.record({ do: fc.constant("moveFolder" as const), path: folder, to: folder }),
  fc.record({ do: fc.constant("deleteFolder" as const), path: folder }),
);
const step = fc.oneof(
  { weight: 5, arbitrary: change },
  { weight: 1, arbitrary: fc.record({ do: fc.constantFrom("look" as const, "catchUp" as const, "restart" as const) }) },
);

/** What two indexes of the same files must agree on, however they came to know them. */
function knowledgeOf(index: VaultIndex) {
  // Sorting the serialized entries leaves out the order in which an index came to know them. A
  // field that is undefined counts the same as one that is missing.
  const sorted = (list: readonly unknown[]) => list.map((each) => JSON.stringify(each)).sort();
  const notes = index.listNoteMeta();
  const paths = index.listIndexedPaths();
  const duplicates = index.listDuplicateNoteIds();
  // Which of several files is shown, or meant by a link, depends on which was known first.
  const isClear = duplicates.length === 0 && new Set(notes.map(({ title }) => title)).size === notes.length;
  // Where an id is held by several files, only the id and the candidates' paths are compared, as
  // the record shown may differ. Backlinks become false on such a vault, and also when two notes
  // share a title.
  return {
    ids: sorted(notes.map(({ id }) => id)),
    notes: sorted(notes.filter(({ id }) => !index.isDuplicateNoteId(id))),
    duplicates: sorted(duplicates.map(({ id, candidates }) => [id, sorted(candidates.map(({ path }) => path))])),
    bareFiles: sorted(index.listBareFiles()),
    clashed: sorted(index.listClashedFiles().filter(({ id }) => !index.isDuplicateNoteId(id))),
    assets: sorted(index.listAssetMeta()),
    // Of an empty folder, only its own event tells.
    folders: sorted(index.listFolders().filter((folder) => paths.some((path) => isInFolder(path, folder)))),
    backlinks: isClear && sorted(notes.map(({ id }) => [id, sorted([...index.links.getBacklinkSources(id)])])),
    times: notes.every((meta) => index.getSourceFingerprint(notePath(meta))?.modifiedAt === meta.lastModified),
  };
}

it("knows after any changes what a look at all files would tell", async () => {
  await fc.assert(
    fc.asyncProperty(fc.array(step, { maxLength: 14 }), async (steps) => {
      const { fs, write, ...opened } = await openTestIndex({
        "A.md": noteText("a", "A"),
        "x/C.md": noteText("b", "C", "[[A]]"),
      });
      let { index } = opened;
      const queue = new ChangeQueue();
      // The queue is emptied before the first wait, so a look covers the events up to its own
      // step. Later ones stay for the next look.
      const look = async () => {
        const batch = createIndexChangeBatch();
        await index.reindexObservedChanges(fs, queue.take(), batch);
        index.commitIndexChanges(batch);
      };
      // An operation that fails throws before its event is made, so the queue hears only of what
      // happened on the disk. A folder that is moved or deleted gives a single event with its own
      // path, none for the files in it.
      const apply = async (each: Change): Promise<VaultWatchEvent> => {
        if ("to" in each) {
          await (each.do === "move" ? fs.rename(each.path, each.to) : fs.renameDir(each.path, each.to));
          return { type: "renamed", from: each.path, to: each.to };
        }
        if (each.do === "write") await write(each.path, each.text);
        else await (each.do === "delete" ? fs.delete(each.path) : fs.deleteDir(each.path, { recursive: true }));
        return { type: each.do === "write" ? "modified" : "deleted", path: each.path };
      };
      // Looks and catch-ups are not awaited here, so that later steps change files while they
      // still run.
      const pending: Promise<unknown>[] = [];
      for (const each of steps) {
        if ("path" in each) {
          // Many steps can't be taken, such as the move of a file that isn't there.
          const event = await apply(each).catch(() => null);
          if (event) queue.add(event);
        } else if (each.do === "look") pending.push(look());
        else if (each.do === "catchUp") pending.push(index.catchUpVault(fs));
        else {
          // A look reads the index variable again after its wait. If the index were replaced
          // before that, the look would commit its batch to the new one. Events still queued are
          // kept across the restart.
          await Promise.all(pending);
          await index.saveVaultIndex(fs, { throwOnError: true });
          index.dispose();
          index = createVaultIndex();
          await index.loadVaultIndex(fs);
        }
      }
      // Takes the events that no earlier look has taken; without it the last changes would be
      // missing from the comparison.
      pending.push(look());
      await Promise.all(pending);
      const fresh = createVaultIndex();
      await fresh.scanVault(fs);
      await fresh.readLinks();
      expect(knowledgeOf(index)).toEqual(knowledgeOf(fresh));
      index.dispose();
      fresh.dispose();
    }),
    { numRuns: 150 },
  );
});

// Both files get the id d. In the first case B.md is new; in the second A.md is overwritten and
// loses the id a. The candidates must come in the order of the changes, x/y/D.md first, and be
// known though the batch is never committed.
it.each([
  ["new", "B.md"],
  ["in the place of another note", "A.md"],
])("tells of both files of one id that come at the same time, the better one %s", async (_, better) => {
  const { fs, write, index } = await openTestIndex({ "A.md": noteText("a", "A") });
  const files = ["x/y/D.md", better];
  for (const path of files) await write(path, noteText("d", "D"));
  const changes = new Map(files.map((path) => [path, "modified"] as const));
  await index.reindexObservedChanges(fs, changes, createIndexChangeBatch());
  expect(index.listDuplicateNoteIds()[0]?.candidates.map((each) => each.path)).toEqual(files);
  index.dispose();
});

// The event says "modified" both times, although the path is first a folder and then nothing, so
// the index has to find out from the disk what is there.
it("forgets a note whose file has become a folder, and the folder when that goes", async () => {
  const { fs, index } = await openTestIndex({ "A.md": noteText("a", "A") });
  const look = async () => {
    const batch = createIndexChangeBatch();
    await index.reindexObservedChanges(fs, new Map([["A.md", "modified" as const]]), batch);
    index.commitIndexChanges(batch);
    return [index.listNoteMeta().map(({ id }) => id), index.listFolders()];
  };
  await fs.delete("A.md");
  await fs.mkdir("A.md");
  expect(await look()).toEqual([[], ["A.md"]]);
  await fs.deleteDir("A.md");
  expect(await look()).toEqual([[], []]);
  index.dispose();
});
