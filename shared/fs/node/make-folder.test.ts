/*
 * Checks that `makeFolder` passes on the error of its second, plain attempt instead of the
 * misleading ENOENT of the recursive one.
 */
import type { mkdirSync } from "node:fs";
import path from "node:path";
import { expect, it } from "vitest";
import { makeFolder } from "./make-folder";

it("says of a disk that can only be read what is the matter with it", () => {
  // As Node answers there.
  const mkdir = ((_: string, { recursive }: { readonly recursive?: boolean }) => {
    // Either call throws, so nothing is made on the disk.
    throw Object.assign(new Error(), { code: recursive ? "ENOENT" : "EROFS" });
  }) as typeof mkdirSync;
  const folder = path.join(import.meta.dirname, "missing/folder");
  expect(() => makeFolder(folder, 0o700, mkdir)).toThrow(expect.objectContaining({ code: "EROFS" }));
});
