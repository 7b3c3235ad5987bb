/*
 * Changes real files in a temporary vault and compares what a `RecursiveWatcher` tells of them.
 * `listener` writes each event into `events` and wakes `next`, which waits for a number of them
 * and empties the list for the next step. Tests leave the function that ends their watch in
 * `stop`, so that the cleanup can call it before it removes the folder. Most use a short
 * `settleMs` to be quick, and one drives the default wait with fake timers.
 */
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { lookAsOnStick } from "../../shared/fs/node/test-letter-case";
import type { VaultWatchEvent } from "../../shared/fs/types";
import { defaultWatchFactory, type NoticeListener, RecursiveWatcher, type WatchFactory } from "./recursive-watcher";

let base: string;
let root: string;
let stop: () => void;
let events: string[];
let heard: () => void;

const at = (file: string) => path.join(root, file);
/**
 * Makes missing folders too. Without `content` a file holds its own path, so `a.md` and `b.md` are
 * equally long.
 */
function put(file: string, content = file): void {
  fs.mkdirSync(path.dirname(at(file)), { recursive: true });
  fs.writeFileSync(at(file), content);
}
/** As every careful program saves. */
function replace(file: string, content: string): void {
  // The rename puts another file under the name, so a watch on the old file itself would hear
  // nothing of later changes. The `.part` file must not show up among the events.
  put(`${file}.part`, content);
  fs.renameSync(at(`${file}.part`), at(file));
}
const listener = (event: VaultWatchEvent) => {
  events.push(event.type === "renamed" ? "renamed" : `${event.type} ${event.path}`);
  heard();
};
/** Waits for as many events, whatever their order. */
async function next(count: number): Promise<string[]> {
  // Events can come singly or together, so the count is checked again after each wake. Any beyond
  // it that are there by then are returned as well, and make the comparison fail.
  while (events.length < count) {
    await new Promise<void>((resolve) => {
      heard = resolve;
    });
  }
  return events.splice(0).sort();
}

beforeEach(async () => {
  // The temporary folder can itself be reached through a link, so its real path is taken.
  base = fs.mkdtempSync(path.join(fs.realpathSync(os.tmpdir()), "quimbel-watch-"));
  root = path.join(base, "vault");
  fs.mkdirSync(root);
  events = [];
  // Both are called even if nobody has waited or subscribed yet, so they need a harmless start in
  // each test.
  heard = () => {};
  stop = () => {};
});
afterEach(() => {
  stop();
  vi.restoreAllMocks();
  vi.useRealTimers();
  fs.rmSync(base, { recursive: true });
});

async function watch(): Promise<void> {
  stop = await new RecursiveWatcher({ settleMs: 30 }).subscribe(root, listener);
}

it("hears of every change of a file, also after it was replaced and in folders that came later", async () => {
  put("a.md");
  put("d2/b.md");
  put("d20/c.md");
  await watch();

  for (const content of ["one", "two 2", "three 3"]) {
    replace("a.md", content);
    replace("d20/c.md", content);
    expect(await next(2)).toEqual(["modified a.md", "modified d20/c.md"]);
  }
  // `d20` begins with the name of the removed folder. Whatever is dropped for `d2` must leave it
  // alone, which the next change of `d20/c.md` shows.
  fs.rmSync(at("d2"), { recursive: true });
  expect(await next(2)).toEqual(["deleted d2", "deleted d2/b.md"]);
  put("d2/sub/new.md");
  put("d20/c.md", "after its neighbour was removed");
  expect(await next(2)).toEqual(["created d2/sub/new.md", "modified d20/c.md"]);
  replace("d2/sub/new.md", "in the folder of the same name");
  expect(await next(1)).toEqual(["modified d2/sub/new.md"]);
});

it("hears that a folder or file has another letter case, where it is still found under the old one", async () => {
  lookAsOnStick();
  put("trips/Rome.md");
  await watch();
  fs.renameSync(at("trips"), at("Trips"));
  expect(await next(3)).toEqual(["created Trips/Rome.md", "deleted trips", "deleted trips/Rome.md"]);
  fs.renameSync(at("Trips/Rome.md"), at("Trips/ROME.md"));
  expect(await next(2)).toEqual(["created Trips/ROME.md", "deleted Trips/Rome.md"]);
});

it("hears of files that change without another size or time", async () => {
  const old = new Date(2020, 1, 1);
  const names = ["a.md", "b.md"];
  for (const file of names) {
    put(file);
    fs.utimesSync(at(file), old, old);
  }
  await watch();
  // The files change places by way of a third name. Both hold 4 bytes and have the same time, so
  // neither value tells that another file now lies under each name.
  fs.renameSync(at("a.md"), at("swap"));
  fs.renameSync(at("b.md"), at("a.md"));
  fs.renameSync(at("swap"), at("b.md"));
  expect(await next(2)).toEqual(["modified a.md", "modified b.md"]);
  // This time the same file is written in place, again with 4 bytes, and its time is set back
  // afterwards.
  put("a.md", "1.md");
  fs.utimesSync(at("a.md"), old, old);
  expect(await next(1)).toEqual(["modified a.md"]);
});

it("hears of empty folders that come and go", async () => {
  fs.mkdirSync(at("there"));
  await watch();
  fs.mkdirSync(at("new"));
  expect(await next(1)).toEqual(["created new"]);
  for (const folder of ["there", "new"]) fs.rmdirSync(at(folder));
  expect(await next(2)).toEqual(["deleted new", "deleted there"]);
  put("filled/a.md");
  // A folder that has a file by then gets no event of its own: the file's path already tells of
  // it.
  expect(await next(1)).toEqual(["created filled/a.md"]);
});

it("spends no watch on what is left out, and tells nothing of it", async () => {
  put("old/1/a.md");
  const watched: string[] = [];
  // Notes the folder of each watch that is asked for, then starts the real one, so events still
  // arrive.
  const watchFactory: WatchFactory = (folder, ...heard) => {
    watched.push(path.relative(root, folder));
    return defaultWatchFactory(folder, ...heard);
  };
  const leavesOut = (name: string) => name.startsWith("old");
  stop = await new RecursiveWatcher({ settleMs: 30, watchFactory, leavesOut }).subscribe(root, listener);
  put("old/1/a.md", "changed");
  put("old/2/b.md");
  put("new/c.md");
  expect(await next(1)).toEqual(["created new/c.md"]);
  expect(watched.filter((folder) => folder.startsWith("old"))).toEqual([]);
});

it("reports the files of a folder that moves in, within or out, and goes on hearing of them", async () => {
  fs.mkdirSync(path.join(base, "elsewhere/sub"), { recursive: true });
  for (const name of ["1.md", "2.md", "sub/3.md"]) fs.writeFileSync(path.join(base, "elsewhere", name), name);
  await watch();
  const files = (type: string, folder: string) =>
    ["1.md", "2.md", "sub/3.md"].map((name) => `${type} ${folder}/${name}`);

  fs.renameSync(path.join(base, "elsewhere"), at("in"));
  expect(await next(3)).toEqual(files("created", "in"));
  fs.renameSync(at("in"), at("within"));
  // Three files created under the new name, and the old folder deleted with its three files, make
  // seven. A move is told as these, not as one event.
  expect(await next(7)).toEqual([...files("created", "within"), "deleted in", ...files("deleted", "in")]);
  replace("within/sub/3.md", "changed");
  expect(await next(1)).toEqual(["modified within/sub/3.md"]);
  fs.renameSync(at("within"), path.join(base, "elsewhere"));
  expect(await next(4)).toEqual(["deleted within", ...files("deleted", "within")]);
});

it("says nothing of what came and went, and of links", async () => {
  await watch();
  put("short.md");
  fs.rmSync(at("short.md"));
  // The link leads to the folder above the vault. Following it would lead back into the vault,
  // without end.
  fs.symlinkSync(base, at("link"));
  // Silence can't be waited for, so a later file gives `next` something that has to come.
  put("last.md");
  expect(await next(1)).toEqual(["created last.md"]);
});

it("tells of a file that is gone before it came to rest when the application has written it", async () => {
  // Without its name in this set, the file would pass unmentioned like `short.md` above. The
  // watcher takes the name out again when it has told of the deletion.
  const written = new Set(["new.md"]);
  stop = await new RecursiveWatcher({ settleMs: 30, written }).subscribe(root, listener);
  put("new.md");
  fs.rmSync(at("new.md"));
  expect(await next(1)).toEqual(["deleted new.md"]);
  expect(written.size).toBe(0);
});

it("reports no deletion when the vault itself is gone", async () => {
  put("a.md");
  put("b/c.md");
  await watch();
  fs.renameSync(root, path.join(base, "unplugged"));
  // An empty folder is left in its place, as where a disk was mounted. The files are missing
  // there, though nobody has deleted them.
  fs.mkdirSync(root);
  // Another watch that settles later shows that this one had its time.
  const other = path.join(base, "other");
  fs.mkdirSync(other);
  const seen = new Promise<void>((resolve) => {
    // Its 60 ms are twice the wait of the first watch and start later.
    const late = new RecursiveWatcher({ settleMs: 60 }).subscribe(other, async () => {
      (await late)();
      resolve();
    });
    late.then(() => fs.writeFileSync(path.join(other, "x.md"), "x"));
  });
  await seen;
  expect(events).toEqual([]);
});

it("reports what has changed on a disk that is back, and goes on hearing of it", async () => {
  put("a.md");
  put("b/c.md");
  // A whole second survives the copying exactly, so `b/c.md` has the same size and time on both
  // disks. It is reported nevertheless, since it is another file.
  fs.utimesSync(at("b/c.md"), 1_700_000_000, 1_700_000_000);
  stop = await new RecursiveWatcher({ settleMs: 30, rootCheckMs: 20 }).subscribe(root, listener);
  const disk = path.join(base, "disk");
  fs.cpSync(root, disk, { recursive: true, preserveTimestamps: true });
  fs.rmSync(path.join(disk, "a.md"));
  fs.writeFileSync(path.join(disk, "new.md"), "written elsewhere");

  fs.renameSync(root, path.join(base, "unplugged"));
  fs.renameSync(disk, root);
  // What is the same there was only written anew.
  expect(await next(3)).toEqual(["created new.md", "deleted a.md", "modified b/c.md"]);
  replace("b/c.md", "changed");
  expect(await next(1)).toEqual(["modified b/c.md"]);
});

it("goes on hearing of a disk that was away for a moment only", async () => {
  put("a.md");
  const rootCheckMs = 300;
  stop = await new RecursiveWatcher({ settleMs: 10, rootCheckMs }).subscribe(root, listener);
  const unplugged = path.join(base, "unplugged");
  fs.renameSync(root, unplugged);
  // Time enough to notice it before the next look. A slower machine sees it by that look, and has to hear as well.
  await new Promise((resolve) => setTimeout(resolve, rootCheckMs / 3));
  fs.writeFileSync(path.join(unplugged, "a.md"), "written elsewhere");
  fs.renameSync(unplugged, root);
  expect(await next(1)).toEqual(["modified a.md"]);
  replace("a.md", "changed");
  expect(await next(1)).toEqual(["modified a.md"]);
});

it("takes nothing for deleted because its disk was away for just the moment of a look", async () => {
  put("a.md");
  stop = await new RecursiveWatcher({ settleMs: 10, rootCheckMs: 20 }).subscribe(root, listener);
  // Fetched before the spy takes its place, so that the real look can still be made.
  const lstat = fs.lstat as (asked: string, done: unknown) => void;
  const unplugged = path.join(base, "unplugged");
  // For one look only, the vault is moved away before it and moved back before its answer is
  // passed on. The watcher thus learns that a file is missing which is there again by then.
  vi.spyOn(fs as { lstat: typeof lstat }, "lstat").mockImplementationOnce((asked, done) => {
    fs.renameSync(root, unplugged);
    lstat(asked, (...answer: unknown[]) => {
      fs.renameSync(unplugged, root);
      (done as (...answer: unknown[]) => void)(...answer);
    });
  });
  fs.utimesSync(at("a.md"), new Date(), new Date(2020, 1, 1));
  await vi.waitFor(() => expect(fs.lstat).toHaveBeenCalled());
  // `put` makes missing folders, so too early a call would create a new vault, and the old one
  // could not be moved back over it.
  await vi.waitFor(() => expect(fs.existsSync(root)).toBe(true));
  put("last.md");
  const heard: string[] = [];
  // How many events come before the last file is left open, so they are gathered until its own
  // arrives. Only a deletion among them would be wrong.
  while (!heard.includes("created last.md")) heard.push(...(await next(1)));
  expect(heard.filter((event) => event.startsWith("deleted"))).toEqual([]);
});

it("finds what other computers change on a network drive, of which the system tells nothing", async () => {
  put("a.md");
  // This watch never gives notice, and `hearsAll` says as much, so only the look every 20 ms can
  // find a change.
  const options = { watchFactory: () => () => {}, hearsAll: () => false, settleMs: 10, rescanMs: 20 };
  stop = await new RecursiveWatcher(options).subscribe(root, listener);
  for (const content of ["one", "two 2"]) {
    put("a.md", content);
    expect(await next(1)).toEqual(["modified a.md"]);
  }
});

it("waits until a slow write has come to rest", async () => {
  vi.useFakeTimers();
  let notice: NoticeListener = () => {};
  // Hands the listener to the test, which then decides when the watcher hears of the file.
  const watchFactory = (_folder: string, listen: NoticeListener) => {
    notice = listen;
    return () => {};
  };
  const watcher = new RecursiveWatcher({ watchFactory });
  stop = await watcher.subscribe(root, listener);
  const heardOf = vi.fn();
  for (const piece of ["a", "b", "c", "d"]) {
    fs.appendFileSync(at("slow.md"), piece);
    notice("slow.md", false);
    // Each notice starts the wait anew. Otherwise the event would come during the second round,
    // when 998 ms have passed since the first notice.
    await vi.advanceTimersByTimeAsync(499);
    heardOf(events.length);
  }
  expect(heardOf.mock.calls).toEqual([[0], [0], [0], [0]]);
  // That makes 501 ms since the last notice, just past the default wait.
  await vi.advanceTimersByTimeAsync(2);
  expect(await next(1)).toEqual(["created slow.md"]);
});
