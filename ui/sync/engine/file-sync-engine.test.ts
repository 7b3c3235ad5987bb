import { expect, it } from "vitest";
import { MemoryVaultFs } from "../../../shared/fs/memory-vault-fs";
import { BenchServer, exchanged } from "../../../test/bench/vault/synced-device";

async function openTwo(files: Readonly<Record<string, string>>) {
  const server = new BenchServer();
  const [here, there] = [new MemoryVaultFs(files), new MemoryVaultFs()];
  const [ours, theirs] = [await server.connect("a", here), await server.connect("b", there)];
  /** Sends whatever has changed. */
  const send = async (...changed: readonly string[]) => {
    ours.look(changed);
    await exchanged(ours);
  };
  await send();
  const paths = () => Object.keys(there.texts());
  const text = (path: string) => there.texts()[path];
  return { here, ours, send, paths, text, stop: () => Promise.all([ours.stop(), theirs.stop()]) };
}

it("keeps on this device what its rules name, until they no longer do", async () => {
  const { here, send, paths, text, stop } = await openTwo({
    ".quimbelignore": "# mine\nPrivate/\n",
    "a.md": "a",
    "Private/b.md": "b",
  });
  await expect.poll(paths).toEqual(["a.md"]);
  here.put(".quimbelignore", "");
  await send(".quimbelignore");
  await expect.poll(paths).toEqual(["Private/b.md", "a.md"]);
  here.put(".quimbelignore", "a.md");
  here.put("a.md", "changed");
  here.put("c.md", "c");
  await send(".quimbelignore", "a.md", "c.md");
  await expect.poll(paths).toEqual(["Private/b.md", "a.md", "c.md"]);
  expect(text("a.md")).toBe("a");
  await stop();
});

it("names files that other devices can't store, and sends them once they have another name", async () => {
  const { here, ours, send, paths, stop } = await openTwo({ "a:b.md": "x" });
  expect(ours.progress()).toMatchObject({ nonPortablePaths: ["a:b.md"], pendingLocal: 0 });
  await expect.poll(paths).toEqual([]);
  await here.rename("a:b.md", "a-b.md");
  await send("a:b.md", "a-b.md");
  await expect.poll(paths).toEqual(["a-b.md"]);
  expect(ours.progress().nonPortablePaths).toEqual([]);
  await stop();
});
