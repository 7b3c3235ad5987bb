/*
 * Tries what followers of file operations are told, and what is left of a note when the
 * application dies at some step of the work. The vaults lie in memory. A crash is played by a
 * promise that never settles: the file system waits in that step for good, and a second vault is
 * opened on what restart() gives. Two tests do this again and again, one step later each time,
 * until the steps run out.
 */
import { expect, it, vi } from "vitest";
import { MemoryVaultFs } from "../../../../shared/fs/memory-vault-fs";
import { notePath } from "../../index/path-rules";
import type { FileOperation } from "../operations/file-operations";
import { noteText, openTestVault, type TestVault } from "../test-vault";
import { readRecord } from "./operation-records";

const FILES = { "Plan.md": noteText("a", "Plan", "Milk"), "Plan.blocks.json": "{}", "photo.png": "x" };

function follow({ data }: TestVault, heard: unknown[]) {
  data.followFileOperations({
    name: "test",
    plan: async () => ({}),
    async apply({ moves, deleted, restored }: FileOperation) {
      // Of a move only the new path is noted; the other two lists are kept whole. Each entry reads
      // as moved, deleted, restored.
      heard.push([moves.map(({ to }) => to), deleted, restored]);
    },
  });
}

it("tells followers of files that are renamed, deleted and restored", async () => {
  const vault = await openTestVault(FILES);
  const { data } = vault;
  const heard: unknown[] = [];
  follow(vault, heard);
  await data.rename("a", "Road");
  await data.delete_("a");
  // The first entry is taken for what was just deleted, so each restore follows its own deletion.
  await data.restoreTrashEntry((await data.listTrash())[0]!);
  await data.deleteVaultFile("photo.png");
  await data.restoreTrashEntry((await data.listTrash())[0]!);
  const note = [{ path: "Road.md", noteId: "a" }, { path: "Road.blocks.json" }];
  expect(heard).toEqual([
    [["Road.blocks.json", "Road.md"], [], []],
    [[], note, []],
    [[], [], note],
    [[], [{ path: "photo.png" }], []],
    [[], [], [{ path: "photo.png" }]],
  ]);
  // A record that stayed would be taken up again at the next start, though all is done.
  expect((await vault.paths()).filter((path) => path.includes("file-operations"))).toEqual([]);
});

it("tells them at the next start when the application dies as files are deleted", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const vault = await openTestVault(FILES);
  follow(vault, []);
  const deleted = new Promise<void>((resolve) => {
    vault.fs.beforeStep = ({ path }) => {
      // Steps on a record pass while Plan.md is still there. The first one after the file has gone
      // is held.
      if (!path.includes("file-operations") || vault.fs.texts()["Plan.md"] !== undefined) return undefined;
      resolve();
      return new Promise(() => {});
    };
  });
  vault.data.delete_("a").catch(() => {});
  await deleted;
  const later = await openTestVault(vault.fs.restart());
  const heard: unknown[] = [];
  follow(later, heard);
  await vi.waitFor(() =>
    expect(heard).toEqual([[[], [{ path: "Plan.md", noteId: "a" }, { path: "Plan.blocks.json" }], []]]),
  );
  await later.data.shutdown();
});

it("forgets no interrupted operation whose record can't be read at this moment", async () => {
  const fs = new MemoryVaultFs({ "whole.json": '{"version":1}', "cut.json": '{"vers' });
  expect(await readRecord({ fs }, "whole.json")).toMatchObject({ path: "whole.json" });
  expect(await readRecord({ fs }, "cut.json")).toBeNull();
  // The same file could be read a moment ago. Null would say that nothing had changed yet, and the
  // operation would be forgotten.
  fs.failAt(1);
  expect(await readRecord({ fs }, "whole.json")).toBe("later");
});

it.each([undefined, "Plan.md"])(
  "brings a note back whole, wherever the application dies, to %s",
  async (originalPath) => {
    vi.spyOn(console, "warn").mockImplementation(() => {});
    for (let step = 1; ; step += 1) {
      const vault = await openTestVault(FILES);
      await vault.data.delete_("a");
      const { originalPath: _, ...entry } = (await vault.data.listTrash())[0]!;
      const restored = vault.data.restoreTrashEntry({ ...entry, ...(originalPath !== undefined && { originalPath }) });
      // The restore wins this race once it is done before step number `step` comes, and that ends
      // the loop.
      const isDead = await Promise.race([vault.fs.stopAt(step).then(() => true), restored.then(() => false)]);
      if (!isDead) return;
      vault.fs.beforeStep = () => new Promise(() => {});
      const later = await openTestVault(vault.fs.restart());
      const note = later.data.index.getNoteMeta("a");
      const files = later.fs.texts();
      // The note may not be back yet, but where it is, its blocks must be beside it.
      if (note) expect(files[notePath(note).replace(".md", ".blocks.json")]).toBe("{}");
      expect(Object.values(files).join()).toContain("Milk");
      await later.data.shutdown();
    }
  },
);

it("keeps what another program writes into a note while it is deleted, also when the application dies then", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  for (let step = 1; ; step += 1) {
    const vault = await openTestVault(FILES);
    const before = vault.fs.steps;
    const died = new Promise<boolean>((resolve) => {
      vault.fs.beforeStep = ({ index, path, operation }) => {
        if (index === before + step) vault.fs.put("Plan.md", noteText("a", "Plan", "Milk\nBread"));
        if (operation !== "delete" || path !== "Plan.md") return undefined;
        // If Plan.md were to be deleted in the sixth step, rounds one to five would write before
        // it and be checked. In round six the write comes only with the deletion itself, so false
        // ends the test.
        resolve(index > before + step);
        return new Promise(() => {});
      };
    });
    vault.data.delete_("a").catch(() => {});
    if (!(await died)) return;
    const later = await openTestVault(vault.fs.restart());
    expect(Object.values(later.fs.texts()).join(), `written before step ${step}`).toContain("Bread");
    await later.data.shutdown();
  }
});
