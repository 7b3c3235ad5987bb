import { expect, it, vi } from "vitest";
import { MemoryVaultFs } from "../../../shared/fs/memory-vault-fs";
import type { IVaultFs } from "../../../shared/fs/types";
import { extractLinkDestinations } from "../../note/links/link-destinations";
import { pickNoteCover } from "./note-cover";
import { NotePrivacyProbe } from "./note-privacy";
import { renderOutlineAsList } from "./outline-list";
import { noteText, openTestIndex } from "./test-index";
import { assertVaultRelativePath, listVaultEntriesRecursive } from "./vault-entries";
import { createWriteAnnouncingFs } from "./write-announcing-fs";

it.each([
  ["a picture after a video", "[v](https://youtu.be/x) ![[a.png]]", "a.png"],
  ["only a video", "[x](https://a.b) [v](https://www.youtube.com/watch?v=1)", "https://www.youtube.com/watch?v=1"],
  ["a picture beside the note", "![](./img/a%20b.png)", "Projects/img/a b.png"],
  ["a picture by its path", "![](img/a.png)", "img/a.png"],
  ["a picture outside the vault", "![](../../a.png) ![](https://a.b/c.png)", null],
  ["other embeds", "![[Plan]] [[a.png]]", null],
])("takes for the cover of a note %s", (_, body, expected) => {
  expect(pickNoteCover(extractLinkDestinations(body), "Projects/Plan.md")).toBe(expected);
});

it("announces each change before it happens, and when it is over", async () => {
  const log: string[] = [];
  const inner = new MemoryVaultFs({ "a/One.md": "1", "b/Two.md": "2" });
  const fs: IVaultFs = createWriteAnnouncingFs(inner, {
    before: async (paths) => void log.push(`before ${paths}:${Object.keys(inner.texts()).length}`),
    after: (paths) => log.push(`after ${paths}:${Object.keys(inner.texts()).length}`),
    announces: (path) => path.startsWith("a"),
  });
  const bytes = new TextEncoder().encode("x");
  await fs.write("a/New.md", bytes);
  await fs.write("b/New.md", bytes);
  await expect(fs.rename("a/Missing.md", "a/X.md")).rejects.toThrow();
  await fs.deleteDir("b", { recursive: true });
  await fs.createBackgroundIoScope!().deleteDir("a", { recursive: true });
  expect(log).toEqual([
    "before a/New.md:2",
    "after a/New.md:3",
    "before :3",
    "after :4",
    "before a/Missing.md,a/X.md:4",
    "after a/Missing.md,a/X.md:4",
    "before *:2",
    "after *:0",
  ]);
  const refusing = createWriteAnnouncingFs(inner, { before: () => Promise.reject(new Error("No.")) });
  await expect(refusing.write("c.md", bytes)).rejects.toThrow("No.");
  expect(await inner.stat("c.md")).toBeNull();
});

it("lists what lies in folders once, and stops when asked to", async () => {
  const fs = new MemoryVaultFs({ "a/b/One.md": "", "a/.git/x": "", "c/Two.md": "" });
  const visit = vi.fn();
  const paths = (await listVaultEntriesRecursive(fs, ["a/b", "a", "a"], undefined, visit)).map(({ path }) => path);
  expect(paths.sort()).toEqual(["a/.git", "a/b", "a/b/One.md"]);
  expect(visit).toHaveBeenCalledTimes(3);
  await expect(listVaultEntriesRecursive(fs, ["a"], AbortSignal.abort())).rejects.toThrow();
});

it("refuses paths that other devices can't have", () => {
  expect(assertVaultRelativePath("a/b.md", false, "read")).toBe("a/b.md");
  expect(assertVaultRelativePath("", true, "read")).toBe("");
  for (const path of ["", "/a", "a/./b", "a\\b", "C:x", "a/b.", "a ", "a//b", "con", 7]) {
    expect(() => assertVaultRelativePath(path, false, "read")).toThrowError(
      expect.objectContaining({ code: "invalid-path", operation: "read" }),
    );
  }
});

it("reads a note to tell whether it is private only when the index may be out of date", async () => {
  const { fs, index, write, reads } = await openTestIndex({ "A.md": noteText("a", "A"), "B.md": noteText("b", "B") });
  const ports = { fs, getNoteMeta: (id: string) => index.getNoteMeta(id) };
  await write("B.md", noteText("b", "B", "", "private: true\n"));
  const probe = new NotePrivacyProbe({ ...ports, isIndexTrusted: true });
  expect(await probe.probeNotePrivacy("a")).toEqual({ private: false, path: "A.md" });
  expect(await probe.probeNotePrivacy("b")).toEqual({ private: true, path: "B.md" });
  expect(await probe.probeNotePrivacy("b")).toEqual({ private: true, path: "B.md" });
  expect(reads()).toEqual(["B.md"]);
  await fs.delete("A.md");
  const untrusting = new NotePrivacyProbe({ ...ports, isIndexTrusted: false });
  expect(await untrusting.probeNotePrivacy("a")).toEqual({ private: false, path: "A.md" });
  expect(untrusting.observedFiles).toEqual([{ path: "A.md", kind: "file", size: -1, modifiedAt: -1 }]);
});

it("writes an outline as a list, also a damaged one", () => {
  const nodes = { n1: { text: "One" }, n2: { text: "Two", meta: { done: true } }, n3: { text: "Three" } };
  const placements = {
    p1: { nodeId: "n1", children: ["p2", "gone"] },
    p2: { nodeId: "n2", children: ["p1"] },
    p3: { nodeId: "n3" },
  };
  const outline = { nodes, placements, rootChildren: ["p1", "p3"] };
  expect(renderOutlineAsList(outline)).toBe("- One\n  - [x] Two\n- Three");
});
