/*
 * Runs the desktop storage and the desktop watcher against a host made of memory:
 * `createMemoryVaultBridge` serves a MemoryVaultFs and notes calls in `calls`, so a test can check
 * both what the caller gets and what the host was asked. The shared contract runs first, for the
 * plain storage and for its view for many files. Later tests replace single functions of the
 * bridge, or make the files behind it fail, to give answers that memory wouldn't. Subscriptions
 * are driven by hand through `push`, after `settled` has let the host's answers arrive.
 */
import { describe, expect, it, vi } from "vitest";
import { writeVaultErrorRecord } from "../../../shared/bridge/vault-error";
import { PathIdentityError, vaultFolderGoneError } from "../../../shared/fs/errors";
import { MemoryVaultFs } from "../../../shared/fs/memory-vault-fs";
import { describeVaultFs } from "../../../shared/fs/test-contract";
import type { VaultFsEntry, VaultListOptions, VaultWatchEvent } from "../../../shared/fs/types";
import { decodeVaultIpcError, rebuildVaultIpcError } from "../../platform/desktop/vault-bridge";
import { DesktopVaultFs } from "./desktop-vault-fs";
import { DesktopVaultWatcher } from "./desktop-vault-watcher";
import { createMemoryVaultBridge } from "./memory-vault-bridge";

const bytes = (text: string) => new TextEncoder().encode(text);
const IDENTITY = "desktop:1a2b";

// Two foldings times two views make four runs of the contract. `open` builds fresh storage at each
// call, so that no files carry over.
for (const caseFolding of [false, true]) {
  const open = () =>
    new DesktopVaultFs(IDENTITY, createMemoryVaultBridge(new MemoryVaultFs({}, { caseFolding }), IDENTITY));
  const options = { checksIdentity: true, caseFolding };
  const kind = caseFolding ? " without letter case" : "";
  describeVaultFs(`the desktop adapter${kind}`, async () => ({ fs: open() }), options);
  describeVaultFs(`its view for many files${kind}`, async () => ({ fs: open().createBackgroundIoScope() }), options);
}

it("asks the host once for many files, and gives each its own answer", async () => {
  // 300,000 bytes, more than the bridge hands over in a joint answer, so this file is read by
  // itself.
  const large = "x".repeat(300_000);
  const bridge = createMemoryVaultBridge(new MemoryVaultFs({ "a.md": "a", "large.md": large, "c.md": "c" }), IDENTITY);
  const fs = new DesktopVaultFs(IDENTITY, bridge).createBackgroundIoScope();
  // Begun without an await in between, so that the four fall into one turn and share a call.
  const readings = ["a.md", "missing.md", "large.md", "c.md"].map((path) => fs.read(path));
  const found = await Promise.allSettled(readings);
  expect(found.map((each) => (each.status === "fulfilled" ? each.value.length : each.reason.name))).toEqual([
    1,
    "NotFoundError",
    large.length,
    1,
  ]);
  // The missing file needs no call of its own: its failure came with the joint answer. The single
  // `read` is the large one's.
  expect(bridge.calls.map(([operation]) => operation)).toEqual(["readMany", "read"]);
});

it("knows files although others that it is asked for lie in a closed folder", async () => {
  const files = new MemoryVaultFs({ "a.md": "a", "closed/b.md": "b" });
  files.beforeStep = async ({ operation, path }) => {
    if (operation === "stat" && path.startsWith("closed")) throw new Error("permission denied");
  };
  const fs = new DesktopVaultFs(IDENTITY, createMemoryVaultBridge(files, IDENTITY)).createBackgroundIoScope();
  const found = await Promise.allSettled(["a.md", "closed/b.md", "none.md"].map((path) => fs.stat(path)));
  expect(found).toMatchObject([{ value: { size: 1 } }, { status: "rejected" }, { value: null }]);
});

it("leaves links out of listings, and tells of those that one would miss, and of files that lie in a cloud", async () => {
  const link = { kind: "file", size: 0, modifiedAt: 0, symbolicLink: true } as const;
  const entries = [
    { ...link, path: "Photos" },
    { ...link, path: ".cache" },
    { ...link, path: "a.md", symbolicLink: undefined },
  ];
  const stubs = ["b/.c.md.icloud", ".quimbel/.index.json.icloud"].map((path) => ({ ...entries[2], path }));
  const told: unknown[] = [];
  const bridge = {
    ...createMemoryVaultBridge(new MemoryVaultFs(), IDENTITY),
    // Ignores the options, so the links come back even when the caller didn't want them, and any
    // folder but the root holds the stubs.
    list: async (_: string, folder: string) => (folder === "" ? entries : stubs) as VaultFsEntry[],
  };
  const fs = new DesktopVaultFs(IDENTITY, bridge, (...missed) => void told.push(missed));
  const list = async (options?: VaultListOptions, folder = "") => {
    const found: string[] = [];
    for await (const { path } of fs.list(folder, options)) found.push(path);
    return found;
  };
  expect(await list({ includeSymbolicLinks: true })).toHaveLength(3);
  expect(told).toEqual([]);
  expect(await list()).toEqual(["a.md"]);
  await list({}, "b");
  // Neither `.cache` nor the stub in `.quimbel` is told of, since both are hidden. The other stub
  // goes by the name of its file.
  expect(told).toEqual([
    [["Photos"], "link"],
    [["b/c.md"], "cloud"],
  ]);
});

it("tells of the names that no path leads to, and why", async () => {
  const told: unknown[] = [];
  // The same letter composed and as e with a combining accent, a name with a replacement
  // character, and one in a hidden folder. The first alone is reachable.
  const names = ["\u00e9.md", "e\u0301.md", "x\uFFFD.md", ".git/e\u0301"];
  const entries = names.map((path, at) => ({
    path,
    kind: "file",
    size: 0,
    modifiedAt: 0,
    ...(at > 0 && { unreachable: true }),
  }));
  const bridge = {
    ...createMemoryVaultBridge(new MemoryVaultFs(), IDENTITY),
    walk: async () => entries as VaultFsEntry[],
  };
  const found: string[] = [];
  const fs = new DesktopVaultFs(IDENTITY, bridge, (...missed) => void told.push(missed));
  for await (const { path } of fs.walk()) found.push(path);
  expect(found).toEqual(["\u00e9.md"]);
  expect([...fs.doubledNames]).toEqual(["e\u0301.md"]);
  expect(told).toEqual([
    [["x\uFFFD.md"], "name"],
    [["e\u0301.md"], "double"],
  ]);
});

describe("the writer grant of the desktop adapter", () => {
  it("travels with every call from then on, also once it is released", async () => {
    const bridge = createMemoryVaultBridge(new MemoryVaultFs(), IDENTITY);
    const fs = new DesktopVaultFs(IDENTITY, bridge);
    await fs.write("a.md", bytes("a"));
    const grant = await fs.acquireWriterGrant();
    await fs.write("a.md", bytes("b"));
    await grant?.release();
    await grant?.release();
    // The released grant is still part of the identity, and by that the host knows the call as
    // stale.
    await expect(fs.read("a.md")).rejects.toThrow("discard this stale filesystem session");
    expect(bridge.calls.map(([operation, identity]) => [operation, identity])).toEqual([
      ["write", IDENTITY],
      ["acquireWriterGrant", IDENTITY],
      ["write", `${IDENTITY}#writer:grant-1`],
      ["releaseWriterGrant", IDENTITY],
      ["read", `${IDENTITY}#writer:grant-1`],
    ]);
  });

  // A character outside the set, one more than the 128 allowed, and one fewer than the least.
  it.each(["under_score", "x".repeat(129), ""])("refuses the malformed id %.20s", async (grantId) => {
    const bridge = createMemoryVaultBridge(new MemoryVaultFs({ "a.md": "a" }), IDENTITY);
    const fs = new DesktopVaultFs(IDENTITY, { ...bridge, acquireWriterGrant: async () => grantId });
    await expect(fs.acquireWriterGrant()).rejects.toThrow("Invalid native writer grant");
    expect((await fs.read("a.md")).length).toBe(1);
  });
});

it("drops the bytes of a read that was cancelled on the way", async () => {
  const bridge = createMemoryVaultBridge(new MemoryVaultFs({ "a.md": "a" }), IDENTITY);
  const controller = new AbortController();
  // The first look at the signal happens during this call, before the abort, so the host is asked.
  // The second one, after the answer, throws.
  const reading = new DesktopVaultFs(IDENTITY, bridge).readBounded("a.md", 10, controller.signal);
  controller.abort();
  await expect(reading).rejects.toMatchObject({ name: "AbortError", message: "The read was cancelled." });
  expect(bridge.calls).toHaveLength(1);
});

it("says when the vault's folder can't be reached, and when it is back", async () => {
  const files = new MemoryVaultFs({ "a.md": "a" });
  const fs = new DesktopVaultFs(IDENTITY, createMemoryVaultBridge(files, IDENTITY));
  const heard: string[] = [];
  fs.onStorageAvailabilityChange(({ kind }) => heard.push(kind));
  // A missing file says nothing of the folder, so `heard` has no entry for it.
  await expect(fs.read("missing.md")).rejects.toThrow("not found");
  const away = [vi.spyOn(files, "read"), vi.spyOn(files, "stat")];
  // A probe asks for the root's stat, so this decides what it finds, while `read` fails with a
  // mere `code`.
  away[1]!.mockRejectedValue(vaultFolderGoneError());
  // What a network drive says that doesn't answer.
  away[0]!.mockRejectedValue(Object.assign(new Error("host is down"), { code: "EHOSTDOWN" }));
  await expect(fs.createBackgroundIoScope().read("a.md")).rejects.toThrow();
  await expect(fs.read("a.md")).rejects.toThrow("host is down");
  expect((await fs.probeStorageAvailability()).kind).toBe("temporarily-unavailable");
  for (const call of away) call.mockRestore();
  expect(await fs.probeStorageAvailability()).toEqual({ kind: "available" });
  // Several failures and probes found the folder gone, yet the listener heard of the change once.
  expect(heard).toEqual(["temporarily-unavailable", "available"]);
});

it("holds only portable names on Windows", () => {
  const fs = new DesktopVaultFs(IDENTITY, createMemoryVaultBridge(new MemoryVaultFs(), IDENTITY));
  vi.stubGlobal("navigator", { userAgent: "Mozilla/5.0 (Windows NT 10.0)" });
  expect([fs.canRepresentPath("12:30.md"), fs.canRepresentPath("a/b.md")]).toEqual([false, true]);
  vi.stubGlobal("navigator", { userAgent: "Mozilla/5.0 (X11; Linux x86_64)" });
  expect(fs.canRepresentPath("12:30.md")).toBe(true);
  vi.unstubAllGlobals();
});

describe("failures of the host", () => {
  // Puts the record into the text of an invoke error, where the host's description has to be found
  // again behind a prefix.
  const failure = (record: Parameters<typeof writeVaultErrorRecord>[0]) =>
    new Error(`Error invoking quimbel:vault:write: ${writeVaultErrorRecord(record)}`);

  // The second item is the class to be built. `SystemError` has none and arrives as an Error that
  // keeps its name, and a DOMException takes on the string `code` in place of its number.
  it.each([
    [{ name: "NotFoundError", message: "gone" }, DOMException],
    [{ name: "TypeError", message: "bad" }, TypeError],
    [{ name: "RangeError", message: "big" }, RangeError],
    [{ name: "Error", message: "ENOSPC: no space left", code: "ENOSPC" }, Error],
    [{ name: "NotAllowedError", message: "no", code: "EACCES" }, DOMException],
    [{ name: "SystemError", message: "odd" }, Error],
  ])("arrive as they were raised: %j", (record, kind) => {
    const error = rebuildVaultIpcError(failure(record)) as Error;
    expect(error).toBeInstanceOf(kind);
    expect(error).toMatchObject(record);
  });

  it("keep the path identity only of known operations", () => {
    const record = { name: "PathIdentityError", message: "lookalike" };
    const identity = { operation: "write", requestedPath: "a.md", actualPath: "A.md" };
    const known = rebuildVaultIpcError(failure({ ...record, identity }));
    expect(known).toBeInstanceOf(PathIdentityError);
    expect(known).toMatchObject({ ...record, ...identity });
    // `delete` isn't among the operations a PathIdentityError may name, so the name and message
    // survive but not the class.
    const unknown = rebuildVaultIpcError(failure({ ...record, identity: { ...identity, operation: "delete" } }));
    expect(unknown).not.toBeInstanceOf(PathIdentityError);
    expect(unknown).toMatchObject(record);
  });

  it("stay as they are when the host didn't describe them", () => {
    // No mark at all, a mark before broken JSON, and no error: each comes back as the very same
    // value.
    for (const error of [new Error("The channel closed."), new Error("[quimbel-vault-error]{"), undefined]) {
      expect(rebuildVaultIpcError(error)).toBe(error);
      expect(decodeVaultIpcError(error)).toBeNull();
    }
  });
});

describe("the desktop watcher", () => {
  const open = () => {
    const bridge = createMemoryVaultBridge(new MemoryVaultFs(), IDENTITY);
    const seen: VaultWatchEvent[] = [];
    return { bridge, seen, watcher: new DesktopVaultWatcher(IDENTITY, bridge) };
  };
  // `setImmediate` runs after the promise jobs that are waiting, so the bridge's answers have been
  // handled by then.
  const settled = () => new Promise((resolve) => setImmediate(resolve));
  const created = { type: "created", path: "a.md" } as const;
  const deleted = { type: "deleted", path: "a.md" } as const;

  it("hands over the events of its own subscriptions, in order", async () => {
    const { bridge, seen, watcher } = open();
    const stop = watcher.subscribe("notes", (event) => seen.push(event));
    await settled();
    const id = [...bridge.subscriptions.keys()][0]!;
    expect(bridge.subscriptions.get(id)).toBe("notes");
    // Of the three pushes the first counts. The others carry a foreign identity and an id that
    // isn't subscribed.
    bridge.push(id, [created, deleted]);
    bridge.push(id, [created], "desktop:other");
    bridge.push(id + 1, [created]);
    expect(seen).toEqual([created, deleted]);
    stop();
    // Stopping twice must not end the host's watch twice: `calls` has one `unsubscribe`.
    stop();
    bridge.push(id, [created]);
    await settled();
    expect(seen).toHaveLength(2);
    expect(bridge.calls.map(([operation]) => operation)).toEqual(["subscribe", "unsubscribe"]);
  });

  it("has the host watch a folder once for all who follow it", async () => {
    const { bridge, seen, watcher } = open();
    vi.spyOn(console, "error").mockImplementation(() => {});
    const stop = watcher.subscribe("", () => {
      throw new Error("Not mine.");
    });
    await settled();
    // Joins a watch that already stands. It hears `created` although the listener before it
    // throws, and `deleted` after that one has left.
    const stopOther = watcher.subscribe("", (event) => seen.push(event));
    const [id] = [...bridge.subscriptions.keys()];
    bridge.push(id!, [created]);
    stop();
    bridge.push(id!, [deleted]);
    expect(seen).toEqual([created, deleted]);
    expect(bridge.subscriptions.size).toBe(1);
    stopOther();
    await settled();
    expect(bridge.subscriptions.size).toBe(0);
  });

  it("ends a subscription that was stopped before it stood", async () => {
    const { bridge, watcher } = open();
    // Stopped at once, while the watch has no id yet. It is ended when the host's answer brings
    // one.
    watcher.subscribe("", () => {})();
    await settled();
    expect(bridge.calls.map(([operation]) => operation)).toEqual(["subscribe", "unsubscribe"]);
    expect(bridge.subscriptions.size).toBe(0);
  });

  it("leaves nothing behind when it is disposed", async () => {
    const { bridge, seen, watcher } = open();
    watcher.subscribe("", (event) => seen.push(event));
    await settled();
    const id = [...bridge.subscriptions.keys()][0]!;
    // Not awaited, so that `dispose` meets one watch that stands and one still on its way.
    watcher.subscribe("late", (event) => seen.push(event));
    await Promise.all([watcher.dispose(), watcher.dispose()]);
    expect(bridge.subscriptions.size).toBe(0);
    bridge.push(id, [created]);
    expect(seen).toEqual([]);
    expect(() => watcher.subscribe("", () => {})).toThrow("disposed");
  });
});
