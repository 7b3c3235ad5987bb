import { EventEmitter } from "node:events";
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { VaultWatchEvent } from "../../shared/fs/types";
import { kindOfDisk } from "./distant-folder";
import type { FilesProcess, FromFiles } from "./files-process";
import { serveFiles } from "./serve-files";
import { SetupFolder } from "./setup-folder";
import { VaultHost } from "./vault-host";

vi.mock("./distant-folder", async (original) => ({
  ...(await original<typeof import("./distant-folder")>()),
  isDistant: async (folder: string) => folder.includes("distant"),
}));

let base: string;
let host: VaultHost;
let identity: string;
/** What the process was asked for while its disk is gone; `null` while it is there. */
let held: (() => void)[] | null;
/** How long a megabyte is on its way from the process. */
let msPerMegabyte: number;
/** The process that was started last. */
let started: { hasLeft: boolean; die(): void };
let starts: number;
/** Ends each process as soon as it is asked for something. */
let isDeadly: boolean;

/** The process, without one. */
function startFilesProcess(): FilesProcess {
  const toFiles = new EventEmitter();
  const toHost = new EventEmitter();
  const grants: number[] = [];
  const process = {
    hasLeft: false,
    die() {
      toHost.removeAllListeners("message");
      // The system frees its locks.
      for (const id of grants) toFiles.emit("call", { id: 0, name: "releaseGrant", args: [id] });
      toFiles.removeAllListeners("call");
      toFiles.emit("leave");
      toHost.emit("exit");
    },
  };
  started = process;
  starts++;
  let freeAt = 0;
  const send = async (message: FromFiles) => {
    const { length = 0 } = Object("part" in message ? message.part : "value" in message && message.value);
    freeAt = Math.max(freeAt, Date.now()) + (length / 2 ** 20) * msPerMegabyte;
    if (msPerMegabyte > 0) await new Promise((arrive) => setTimeout(arrive, freeAt - Date.now()));
    toHost.emit("message", structuredClone(message));
  };
  serveFiles(
    {
      send,
      onCall: (listener) => toFiles.on("call", listener),
      onLeave: (listener) => toFiles.on("leave", listener),
    },
    {},
  );
  return {
    call(call) {
      if (isDeadly) return void setTimeout(process.die);
      if (call.name === "takeGrant") grants.push(call.id);
      // The disk is there.
      if (msPerMegabyte > 0 && call.name === "look") return void send({ id: call.id, value: undefined });
      const arrive = () => void toFiles.emit("call", structuredClone(call));
      if (held) held.push(arrive);
      else arrive();
    },
    onMessage: (listener) => toHost.on("message", listener),
    onExit: (listener) => toHost.on("exit", listener),
    leave() {
      process.hasLeft = true;
      toFiles.emit("leave");
    },
  };
}

beforeEach(() => {
  held = null;
  msPerMegabyte = 0;
  starts = 0;
  isDeadly = false;
  base = fs.mkdtempSync(path.join(fs.realpathSync(os.tmpdir()), "quimbel-far-"));
  for (const name of ["distant", "near"]) fs.mkdirSync(path.join(base, name));
  host = new VaultHost({ startFilesProcess });
});
afterEach(() => {
  vi.useRealTimers();
  host.close();
  fs.rmSync(base, { recursive: true });
});

async function openDistant(): Promise<void> {
  identity = (await host.open(path.join(base, "distant"))).identity;
}
const bytes = (text: string) => new TextEncoder().encode(text);
const read = (name: string) => host.withIdentity(identity, (files) => files.read(name));

it("leaves no process behind for a folder that can't be opened", async () => {
  await expect(host.open(path.join(base, "distant/gone"))).rejects.toMatchObject({ code: "ENOENT" });
  expect(started.hasLeft).toBe(true);
});

it("tells of each file of a batch what is the matter with it, and of each change", async () => {
  await openDistant();
  await host.withIdentity(identity, async (files) => {
    const events: VaultWatchEvent[] = [];
    const end = await files.subscribe("", (event) => events.push(event));
    await files.write("a.md", bytes("one"));
    const [there, gone] = await files.readMany(["a.md", "gone.md"]);
    expect(there).toMatchObject({ bytes: bytes("one") });
    expect(gone).toMatchObject({ name: "NotFoundError" });
    await vi.waitFor(() => expect(events).toEqual([{ type: "created", path: "a.md" }]));
    end();
  });
  const grant = await host.acquireWriterGrant();
  expect(await host.acquireWriterGrant()).toBeNull();
  await host.releaseWriterGrant(grant);
  expect(await host.acquireWriterGrant()).not.toBeNull();
});

it("doesn't take a long file on its way for a disk that is gone", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"] });
  await openDistant();
  const film = Buffer.alloc(10 * 2 ** 20, "some film");
  fs.writeFileSync(path.join(base, "distant/film.mp4"), film);
  msPerMegabyte = 1_000;
  const reading = read("film.mp4").catch((error: Error) => error.name);
  let isRead = false;
  void reading.then(() => {
    isRead = true;
  });
  while (!isRead) {
    // The disk itself keeps no fake time.
    await fs.promises.stat(base);
    await vi.advanceTimersByTimeAsync(50);
  }
  expect(Buffer.compare(Buffer.from(await reading), film)).toBe(0);
});

it("goes on without a disk that is gone, and saves what was on its way once that is back", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  await openDistant();
  for (const name of ["a.md", "b.md"]) await host.withIdentity(identity, (files) => files.write(name, bytes("one")));
  await host.acquireWriterGrant();
  held = [];
  const reading = read("a.md").catch((error: Error) => error.name);
  const writing = host.withIdentity(identity, (files) => files.write("a.md", bytes("two")));
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await reading).toBe("VaultFolderGoneError");
  await expect(read("a.md")).rejects.toMatchObject({ name: "VaultFolderGoneError" });

  const words = { noteId: "b", heading: "B", before: "one", typed: "one, two" };
  host.writeLastWords = async (withFiles) =>
    void (await withFiles(identity, (files) => files.writeLastWords("b.md", words)));
  expect(await host.open(path.join(base, "near"))).toMatchObject({ displayName: "near" });
  expect([fs.readFileSync(path.join(base, "distant/a.md"), "utf8"), started.hasLeft]).toEqual(["one", false]);

  const arrivals = held;
  held = null;
  for (const arrive of arrivals) arrive();
  await writing;
  expect(fs.readFileSync(path.join(base, "distant/a.md"), "utf8")).toBe("two");
  await vi.waitFor(() => expect(fs.readFileSync(path.join(base, "distant/b.md"), "utf8")).toBe("one, two"));
  await vi.waitFor(async () => {
    await vi.advanceTimersByTimeAsync(1_000);
    expect(started.hasLeft).toBe(true);
  });
  await openDistant();
  expect(await host.acquireWriterGrant()).not.toBeNull();
});

it("goes on with another process when one dies, and saves what was typed last", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "performance"] });
  await openDistant();
  await host.withIdentity(identity, (files) => files.write("a.md", bytes("one")));
  await host.acquireWriterGrant();
  const events: VaultWatchEvent[] = [];
  await host.withIdentity(identity, (files) => files.subscribe("", (event) => events.push(event)));
  await vi.advanceTimersByTimeAsync(100_000);

  held = [];
  const writing = host.withIdentity(identity, (files) => files.write("a.md", bytes("two")));
  const words = { noteId: "b", heading: "B", before: "one", typed: "one, two" };
  const saving = host.withIdentity(identity, (files) => files.writeLastWords("a.md", words));
  held = null;
  started.die();
  await expect(writing).rejects.toMatchObject({ name: "VaultFolderGoneError" });
  await expect(read("a.md")).rejects.toMatchObject({ name: "VaultFolderGoneError" });
  await vi.advanceTimersByTimeAsync(1_000);
  await saving;
  expect(starts).toBe(2);
  await vi.waitFor(async () => expect(Buffer.from(await read("a.md")).toString()).toBe("one, two"));
  expect(await host.acquireWriterGrant()).toBeNull();
  await vi.waitFor(() => expect(events).toContainEqual({ type: "modified", path: "" }));
  fs.writeFileSync(path.join(base, "distant/b.md"), "");
  await vi.waitFor(async () => {
    await vi.advanceTimersByTimeAsync(1_000);
    expect(events).toContainEqual({ type: "created", path: "b.md" });
  });
});

it("starts ever fewer processes where each dies at once, and goes on with the first that lives", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "performance"] });
  await openDistant();
  await host.withIdentity(identity, (files) => files.write("a.md", bytes("one")));
  isDeadly = true;
  started.die();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(starts).toBeLessThan(8);
  await vi.advanceTimersByTimeAsync(600_000);
  expect(starts).toBeLessThan(18);
  isDeadly = false;
  await vi.advanceTimersByTimeAsync(60_000);
  await vi.waitFor(() => host.withIdentity(identity, (files) => files.write("a.md", bytes("two"))));
});

it("takes the place of a disk that is gone for no empty vault when its process dies as well", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "performance"] });
  await openDistant();
  await host.withIdentity(identity, (files) => files.write("a.md", bytes("one")));
  const [place, disk] = [path.join(base, "distant"), path.join(base, "disk")];
  fs.renameSync(place, disk);
  fs.mkdirSync(place);
  started.die();
  await vi.advanceTimersByTimeAsync(1_000);
  await vi.waitFor(() => expect(started.hasLeft).toBe(true));
  await expect(host.withIdentity(identity, (files) => files.list(""))).rejects.toThrow("gone");
  started.die();
  fs.rmdirSync(place);
  fs.renameSync(disk, place);
  await vi.advanceTimersByTimeAsync(10_000);
  await vi.waitFor(async () => expect(Buffer.from(await read("a.md")).toString()).toBe("one"));
});

it("makes the folder of a share on a drive only there, and asks for another place when that is gone", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const near = path.join(base, "near");
  let shares = path.join(base, "distant");
  const shareFolder = {
    read: async () => shares,
    write: async (folder: string) => {
      shares = folder;
    },
    clear: async () => {},
  };
  const setup = new SetupFolder({ host, shareFolder, pickSetupRoot: async () => near });
  const trip = await setup.pick(["Ann", "Trip"]);
  await setup.hostOf(trip?.identity)?.withIdentity(trip?.identity, (files) => files.write("a.md", bytes("one")));
  expect(fs.readdirSync(path.join(base, "distant/Ann/Trip"))).toEqual(["a.md"]);

  held = [];
  const picking = setup.pick(["Ann", "Cake"]);
  await vi.advanceTimersByTimeAsync(15_000);
  held = null;
  await picking;
  expect(fs.readdirSync(path.join(base, "distant/Ann"))).toEqual(["Trip"]);
  expect(fs.readdirSync(path.join(near, "Ann"))).toEqual(["Cake"]);
});

it.each([
  ["/home/ann/notes", "ext4"],
  ["/mnt/my nas/notes", "cifs"],
  ["/mnt/my nas", "cifs"],
  ["/mnt/my nas 2", "ext4"],
])("knows what kind of disk holds %s", (folder, kind) => {
  const mounts = [
    "25 1 8:1 / / rw,relatime shared:1 - ext4 /dev/sda1 rw",
    "61 25 0:52 / /mnt/my\\040nas rw - autofs systemd-1 rw",
    "62 61 0:53 / /mnt/my\\040nas rw - cifs //nas/home rw",
  ];
  expect(kindOfDisk(folder, mounts.join("\n"))).toBe(kind);
});
