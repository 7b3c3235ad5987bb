import { afterEach, expect, it, vi } from "vitest";
import type { VaultWatchEvent } from "../../../shared/fs/types";
import { DirectoryWatcher } from "./directory-watcher";
import { FsAccessFs } from "./fs-access-fs";
import { memoryDirectoryHandle } from "./memory-directory-handle";

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const bytes = (text: string) => new TextEncoder().encode(text);

it("looks for changes where the browser tells of none, also in new folders and in those that went away", async () => {
  vi.useFakeTimers();
  const folder = memoryDirectoryHandle({ moves: true });
  const fs = new FsAccessFs(folder);
  await fs.write("a.md", bytes("a"));
  await fs.write("old/b.md", bytes("b"));
  await fs.write("cache/c.md", bytes("c"));
  const events: string[] = [];
  const watcher = new DirectoryWatcher(folder, fs, { isIgnored: (path) => path === "cache" });
  const stop = watcher.subscribe("", (event) => events.push(`${event.type} ${"path" in event && event.path}`));
  // Three rounds at the default of 2000 ms. A nested file needs all of them: the first finds
  // `new`, the second `new/deep`, the third `d.md` in it.
  const rounds = () => vi.advanceTimersByTimeAsync(6000);
  await rounds();
  // The first look only takes in what is there, so files written before it are not told as
  // created.
  expect(events).toEqual([]);
  await fs.write("a.md", bytes("longer"));
  await fs.write("new/deep/d.md", bytes("d"));
  await fs.write("cache/e.md", bytes("e"));
  await fs.deleteDir("old", { recursive: true });
  await rounds();
  // Sorted, because the order depends on which folder is looked at first. The file in the ignored
  // folder is missing.
  expect(events.sort()).toEqual(["created new/deep/d.md", "deleted old/b.md", "modified a.md"]);
  stop();
  await fs.delete("a.md");
  await rounds();
  expect(events).toHaveLength(3);
});

it("passes on what the browser tells, and looks by itself once the browser has lost the folder", async () => {
  vi.useFakeTimers();
  let tell = (_records: readonly object[]) => {};
  const disconnect = vi.fn();
  vi.stubGlobal(
    "FileSystemObserver",
    class {
      disconnect = disconnect;
      constructor(callback: typeof tell) {
        tell = callback;
      }
      /**
       * Resolves, so that polling starts only with the errored record below.
       */
      async observe() {}
    },
  );
  const folder = memoryDirectoryHandle({ moves: true });
  const fs = new FsAccessFs(folder);
  const events: VaultWatchEvent[] = [];
  const stop = new DirectoryWatcher(folder, fs).subscribe("", (event) => events.push(event));
  tell([
    { type: "appeared", relativePathComponents: ["a", "b.md"] },
    { type: "moved", relativePathComponents: ["c.md"], relativePathMovedFrom: ["a", "b.md"] },
    { type: "unknown", relativePathComponents: [] },
  ]);
  // The record of unknown type is passed over without an event.
  expect(events).toEqual([
    { type: "created", path: "a/b.md" },
    { type: "renamed", from: "a/b.md", to: "c.md" },
  ]);
  tell([{ type: "errored", relativePathComponents: [] }]);
  expect(disconnect).toHaveBeenCalledOnce();
  // Lets the first look finish before the next file is written; otherwise that file would belong
  // to the starting state and never be told.
  await vi.advanceTimersByTimeAsync(10);
  await fs.write("d.md", bytes("d"));
  await vi.advanceTimersByTimeAsync(2000);
  expect(events.at(-1)).toEqual({ type: "created", path: "d.md" });
  stop();
});
