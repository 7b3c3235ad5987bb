/*
 * Tries `VaultTree` on a real temporary vault with a folder beside it, made anew for each test:
 * once with a folder exchanged during an operation, once as if the disk ignored letter case.
 */
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { VaultTree } from "./vault-tree";

let base: string;
let root: string;

beforeEach(() => {
  // The tree needs a real path as its root, and the temporary folder may itself lie behind a link.
  base = fs.mkdtempSync(path.join(fs.realpathSync(os.tmpdir()), "quimbel-tree-"));
  root = path.join(base, "vault");
  fs.mkdirSync(path.join(root, "notes"), { recursive: true });
  fs.mkdirSync(path.join(base, "outside"));
});
afterEach(() => fs.rmSync(base, { recursive: true }));

it.runIf(process.platform === "linux")("stays in a folder that is exchanged for a link meanwhile", async () => {
  // `createParents` also has the folder's real path checked after the callback: by then it ends in
  // `moved`, not `notes`.
  const work = new VaultTree(root).at("notes/a.md", { createParents: true }, async ({ at }) => {
    fs.renameSync(path.join(root, "notes"), path.join(root, "moved"));
    fs.symlinkSync(path.join(base, "outside"), path.join(root, "notes"));
    fs.writeFileSync(at, "mine");
  });
  // Whoever wrote hears that the file isn't where it should be.
  await expect(work).rejects.toMatchObject({ name: "VaultPathIdentityError" });
  expect(fs.readdirSync(path.join(base, "outside"))).toEqual([]);
  expect(fs.readFileSync(path.join(root, "moved/a.md"), "utf8")).toBe("mine");
});

it("tells names apart that meet in one entry where letter case is ignored", async () => {
  fs.writeFileSync(path.join(root, "notes/Plan.md"), "mine");
  const tree = new VaultTree(root);
  vi.spyOn(tree, "ignoresCase").mockResolvedValue(true);
  // The first differs in the file's name, the others in the folder's, which is refused even for a
  // new file.
  for (const lookalike of ["notes/plan.md", "Notes/Plan.md", "Notes/new.md"]) {
    await expect(tree.checkSpelling(lookalike)).rejects.toMatchObject({ name: "VaultPathIdentityError" });
  }
  for (const exact of ["notes/Plan.md", "notes/new.md", "new/Plan.md"]) await tree.checkSpelling(exact);
});
