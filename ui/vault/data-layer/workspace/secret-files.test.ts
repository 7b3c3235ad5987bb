import { expect, it, vi } from "vitest";
import { noteText, openTestVault } from "../test-vault";

it.each(["read", "write"] as const)("remembers private pictures, also once the disk has failed to %s", async (step) => {
  const secret = (name: string) => noteText(name, name, `![](${name}.png)`, "private: true\n");
  const files = { "a.md": secret("a"), "b.md": secret("b"), "a.png": "", "b.png": "" };
  const first = await openTestVault(files);
  await first.data.isSecretFile("a.png", [""]);
  const { data, fs } = await openTestVault(first.fs.texts());
  const real = fs[step].bind(fs) as (path: string, ...rest: unknown[]) => Promise<never>;
  const failing = vi.spyOn(fs, step).mockImplementation((path: string, ...rest: unknown[]) => {
    return path.endsWith("secret-files.json") ? Promise.reject(new Error("The disk is busy.")) : real(path, ...rest);
  });
  await expect(data.isSecretFile("b.png", [""])).rejects.toThrow("busy");
  failing.mockRestore();
  await data.isSecretFile("b.png", [""]);
  await data.delete_("a");
  await data.delete_("b");
  const later = await openTestVault(fs.texts());
  expect(await Promise.all(["a.png", "b.png"].map((path) => later.data.isSecretFile(path, [""])))).toEqual([
    true,
    true,
  ]);
});
