/*
 * Runs the folder choice against an in-memory disk and a mocked binding call, so that both what
 * lands in the folder and the moment of binding can be seen. One test follows a grant through to
 * `activate`, the other a setup that fails and then a person who cancels.
 */
import { expect, it, vi } from "vitest";
import { MemoryVaultFs } from "../../../shared/fs/memory-vault-fs";
import { createTestSaf, TREE_URI } from "./test-saf";
import { chooseAndroidVaultFolder } from "./vault-folder-choice";

it("puts what somebody shares into a granted folder, which becomes the vault only then", async () => {
  const disk = new MemoryVaultFs();
  const ports = { plugin: createTestSaf(disk), bindings: { createAndroidVaultBindingForTree: vi.fn() } };
  const choice = await chooseAndroidVaultFolder(async (fs) => {
    await fs.mkdir("Recipes");
    return { display: { name: "Recipes" } };
  }, ports);
  expect(choice).toMatchObject({ result: { display: { name: "Recipes" } }, record: { key: `saf:${TREE_URI}` } });
  // The folder is already on the disk while the list of calls is still empty: binding waits for
  // `activate`.
  expect([(await disk.stat("Recipes"))?.kind, ports.bindings.createAndroidVaultBindingForTree.mock.calls]).toEqual([
    "dir",
    [],
  ]);
  await choice.activate();
  expect(ports.bindings.createAndroidVaultBindingForTree).toHaveBeenCalledWith(TREE_URI);
});

it("asks for no other folder by itself when the granted one can't be used", async () => {
  const ports = { plugin: createTestSaf(new MemoryVaultFs()), bindings: { createAndroidVaultBindingForTree: vi.fn() } };
  const establish = () =>
    Promise.reject(Object.assign(new Error("This folder isn't empty."), { code: "folder-not-empty" }));
  const failure = await chooseAndroidVaultFolder(establish, ports).catch((error: unknown) => error);
  expect(failure).toMatchObject({ message: "This folder isn't empty." });
  // The message survives the wrapping but the code doesn't, so a caller can't branch on it.
  expect(failure).not.toHaveProperty("code");
  // An answer without a `uri` means cancelled, and `establish` isn't reached.
  ports.plugin.pickTree = async () => ({});
  await expect(chooseAndroidVaultFolder(establish, ports)).rejects.toMatchObject({ name: "AbortError" });
});
