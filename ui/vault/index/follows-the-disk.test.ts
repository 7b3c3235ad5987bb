import fc from "fast-check";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { VaultWatchEvent } from "../../../shared/fs/types";
import { createIndexChangeBatch } from "./change-batch";
import { ChangeQueue } from "./change-queue";
import { isInFolder, notePath } from "./path-rules";
import type { VaultIndex } from "./ports";
import { noteText, openTestIndex } from "./test-index";
import { createVaultIndex } from "./vault-index";

beforeEach(() => void vi.spyOn(console, "warn").mockImplementation(() => {}));
afterEach(() => vi.restoreAllMocks());

const path = fc.constantFrom("A.md", "B.md", "x/A.md", "x/C.md", "x/y/D.md", "x/p.png", "z/q.png", "z/E.markdown");
const folder = fc.constantFrom("x", "x/y", "z", "w", "w/v");
const text = fc.oneof(
  fc
    .tuple(fc.constantFrom("a", "b", "c", "d"), fc.constantFrom("A", "B", "C"), fc.constantFrom("[[A]]", "[[x/C]]", ""))
    .map(([id, title, body]) => noteText(id, title, body)),
  fc.constantFrom("plain [[A]]", "---\ntitle: B\n---\n"),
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
  const isSingle = ({ id }: { id: string }) => !index.isDuplicateNoteId(id);
  const notes = index.listNoteMeta();
  return {
    notes: notes
      .filter(isSingle)
      .map((meta) => `${notePath(meta)} ${JSON.stringify({ ...meta, subdir: "" })}`)
      .sort(),
    shownIds: notes.map(({ id }) => id).sort(),
    duplicates: index
      .listDuplicateNoteIds()
      .map(({ id, candidates }) => `${id} ${candidates.map((each) => `${each.path} ${each.title}`).sort()}`)
      .sort(),
    bare: index
      .listBareFiles()
      .map((file) => JSON.stringify(file))
      .sort(),
    assets: index
      .listAssetMeta()
      .map((asset) => JSON.stringify(asset))
      .sort(),
    // Of an empty folder, only its own event tells.
    folders: index
      .listFolders()
      .filter((folder) => index.listIndexedPaths().some((path) => isInFolder(path, folder)))
      .sort(),
    fingerprints: notes.map((meta) =>
      JSON.stringify(index.getSourceFingerprint(notePath(meta))?.modifiedAt === meta.lastModified),
    ),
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
      const look = async () => {
        const batch = createIndexChangeBatch();
        await index.reindexObservedChanges(fs, queue.take(), batch);
        index.commitIndexChanges(batch);
      };
      const apply = async (each: Change): Promise<VaultWatchEvent> => {
        if ("to" in each) {
          await (each.do === "move" ? fs.rename(each.path, each.to) : fs.renameDir(each.path, each.to));
          return { type: "renamed", from: each.path, to: each.to };
        }
        if (each.do === "write") await write(each.path, each.text);
        else await (each.do === "delete" ? fs.delete(each.path) : fs.deleteDir(each.path, { recursive: true }));
        return { type: each.do === "write" ? "modified" : "deleted", path: each.path };
      };
      for (const each of steps) {
        if ("path" in each) {
          // Many steps can't be taken, such as the move of a file that isn't there.
          const event = await apply(each).catch(() => null);
          if (event) queue.add(event);
        } else if (each.do === "look") await look();
        else if (each.do === "catchUp") {
          await index.catchUpVault(fs);
          queue.take();
        } else {
          await index.saveVaultIndex(fs, { throwOnError: true });
          index.dispose();
          index = createVaultIndex();
          await index.loadVaultIndex(fs);
        }
      }
      await look();
      const fresh = createVaultIndex();
      await fresh.scanVault(fs);
      expect(knowledgeOf(index)).toEqual(knowledgeOf(fresh));
      const linksOf = (each: VaultIndex) =>
        each
          .listNoteMeta()
          .map(({ id }) => `${id} ${[...each.links.getBacklinkSources(id)].sort()}`)
          .sort();
      if (
        index.listDuplicateNoteIds().length === 0 &&
        new Set(index.listNoteMeta().map(({ title }) => title)).size === index.listNoteMeta().length
      ) {
        expect(linksOf(index)).toEqual(linksOf(fresh));
      }
      index.dispose();
      fresh.dispose();
    }),
    { numRuns: Number(process.env["RUNS"] ?? 150) },
  );
}, 300_000);
