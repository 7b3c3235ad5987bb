import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { QuimbelNative } from "../../shared/bridge/objects";
import { unpackReadings } from "../../shared/bridge/packed-readings";
import type { VaultWatchBatch } from "../../shared/bridge/vault";
import { testDiskIgnoresCase } from "../../shared/fs/node/test-letter-case";
import { VaultTree } from "../../shared/fs/node/vault-tree";
import { describeVaultFs } from "../../shared/fs/test-contract";
import type { FileReading, VaultWatchEvent } from "../../shared/fs/types";
import { sha256Hex } from "../../shared/json/digest";
import { DesktopVaultFs } from "../../ui/vault/fs/desktop-vault-fs";
import { ChannelRegistry } from "../platform/channels";
import type { WindowContents } from "../platform/ports";
import { RelayedPort } from "../platform/relayed-port";
import { exposeBridge } from "../window-bridge";
import { VaultHost } from "./vault-host";
import { registerNativeVaultHandler, type VaultIpcController } from "./vault-ipc";

let base: string;
let host: VaultHost;
let controller: VaultIpcController;
let native: QuimbelNative;
let identity: string;
/** The watcher that the host has made last. */
let report: (event: VaultWatchEvent) => void;
let trusted: boolean;
const pickFolder = vi.fn(async (_options: { title: string }): Promise<string | null> => null);
const shell = {
  openPath: vi.fn(async () => ""),
  showItemInFolder: vi.fn(async () => ""),
  openExternal: vi.fn(),
  applicationFor: vi.fn(async () => "Writer"),
};
/** Replies and pushes in the order in which they reach the page. */
let arrivals: string[];

beforeEach(async () => {
  // The temporary directory may itself be reached through a link. The host works with real paths,
  // and an identity is a hash of one, so the comparisons with `base` below need the resolved form.
  base = fs.mkdtempSync(path.join(fs.realpathSync(os.tmpdir()), "quimbel-ipc-"));
  fs.mkdirSync(path.join(base, "vault"));
  trusted = true;
  arrivals = [];
  const channels = new ChannelRegistry();
  const listeners = new Map<string, (...args: unknown[]) => void>();
  const window: WindowContents = {
    id: 1,
    isDestroyed: () => false,
    // Notes the push before the listener runs, so that `arrivals` already holds it when a test
    // wakes up. A channel without a listener drops its batch.
    send(channel, ...args) {
      arrivals.push("batch");
      listeners.get(channel)?.(...structuredClone(args));
    },
  };
  host = new VaultHost({
    // Reports `early.md` while the subscription is still being set up, before the page can know
    // its id. The first batch therefore exists earlier than the reply, which is the order the
    // subscription test is about.
    watcherFactory: () => ({
      async subscribe(_root, listener) {
        report = listener;
        listener({ type: "created", path: "early.md" });
        return () => arrivals.push("ended");
      },
    }),
    // Stands for the rule about kinds of files: a PDF may be opened in another application, and a
    // script may not.
    isExternallyOpenable: (file) => ({ eligible: file.endsWith(".pdf") }),
  });
  identity = (await host.open(path.join(base, "vault"))).identity;
  controller = registerNativeVaultHandler({
    channels,
    host,
    window,
    // Reads the variable at each request, so a test can withdraw the trust after the handlers are
    // registered.
    isTrustedSender: () => trusted,
    folderPicker: { pickFolder },
    shell,
    userData: path.join(base, "data"),
    texts: { write: async () => {} },
  });
  const event = { sender: window, frame: { url: "app://quimbel/", isTopLevel: true } };
  exposeBridge(
    {
      platform: "linux",
      async invoke(channel, ...args) {
        // Arguments and replies are cloned, so the two sides share no object. "reply" is noted
        // only when the handler succeeds: a refusal leaves by the exception and adds nothing to
        // `arrivals`.
        const reply = await channels.call(event, channel, structuredClone(args));
        arrivals.push("reply");
        return structuredClone(reply);
      },
      send: () => {},
      on(channel, listener) {
        listeners.set(channel, listener);
        return () => listeners.delete(channel);
      },
      openPort: () =>
        new RelayedPort(
          () => {},
          1,
          () => {},
        ),
    },
    (_, value) => {
      // Catches the object that the bridge would otherwise put into the page's global scope.
      native = value as QuimbelNative;
    },
  );
});
// The handlers go before the host they call, and the folder goes last. The mocks belong to the
// module, so their recorded calls are cleared here, or counts like "exactly once" would include
// those of earlier tests.
afterEach(() => {
  controller.dispose();
  host.close();
  vi.clearAllMocks();
  fs.rmSync(base, { recursive: true });
});

// Runs the contract that file systems share against the page's one. It is built inside a function
// because `identity` and `native` have no value until `beforeEach` has run.
describeVaultFs("window's", async () => ({ fs: new DesktopVaultFs(identity, native.vault) }), {
  checksIdentity: true,
  caseFolding: testDiskIgnoresCase,
});

it("tells how a name is spelled that meets another where letter case is ignored", async () => {
  const { vault } = native;
  await vault.write(identity, "Plans/a.md", new Uint8Array(1));
  // Pretends that the disk ignores letter case, so that the test has the same outcome on one that
  // doesn't. The folder `Plans` is made beforehand, for `plans/b.md` to meet it.
  const ignoresCase = vi.spyOn(VaultTree.prototype, "ignoresCase").mockResolvedValue(true);
  const files = new DesktopVaultFs(identity, vault);
  const refused = { name: "PathIdentityError", actualPath: "Plans" };
  // The refusal has to keep its name and the actual spelling across the channel: the page needs
  // `Plans` to say which entry is in the way.
  await expect(files.writeNew("plans/b.md", new Uint8Array(1))).rejects.toMatchObject(refused);
  await expect(files.rename("Plans/a.md", "plans/b.md")).rejects.toMatchObject(refused);
  ignoresCase.mockRestore();
});

it("answers a subscription before its first batch, and gathers what happens at once", async () => {
  const batches: VaultWatchBatch[] = [];
  let next = () => {};
  native.vault.onWatchBatch((batch) => {
    batches.push(batch);
    next();
  });
  // Makes a promise for the next batch only. It has to be called before whatever causes that
  // batch, since a batch that comes earlier resolves the previous promise and is missed.
  const arrived = () => new Promise<void>((resolve) => (next = resolve));

  let batch = arrived();
  const id = await native.vault.subscribe(identity, "");
  await batch;
  // The watcher spoke first, yet the reply comes first: a page that got the batch before the id
  // could not tell which subscription it belongs to.
  expect(arrivals).toEqual(["reply", "batch"]);
  batch = arrived();
  report({ type: "modified", path: "a.md" });
  // The name arrives with a separate accent, as some disks report it, and is expected in the
  // composed form: `e` and U+0301 become U+00E9. Both reports come without a pause, so they share
  // one batch.
  report({ type: "deleted", path: "Cafe\u0301.md" });
  await batch;
  expect(batches).toEqual([
    { identity, subscriptionId: id, events: [{ type: "created", path: "early.md" }] },
    {
      identity,
      subscriptionId: id,
      events: [
        { type: "modified", path: "a.md" },
        { type: "deleted", path: "Caf\u00e9.md" },
      ],
    },
  ]);

  await expect(native.vault.unsubscribe("other", id)).rejects.toThrow("belongs to another vault session");
  // Counts from here how watches end. Three are started in this test, and each must end exactly
  // once: the first by `unsubscribe`, whose repetition is accepted and adds nothing, the other two
  // by the time `endWatches` returns. Opening the same folder again in between keeps the identity,
  // as that depends on the path alone.
  arrivals = [];
  await native.vault.unsubscribe(identity, id);
  await native.vault.unsubscribe(identity, id);
  await native.vault.subscribe(identity, "");
  await host.open(path.join(base, "vault"));
  await native.vault.subscribe(identity, "");
  controller.endWatches();
  expect(arrivals.filter((arrival) => arrival === "ended")).toHaveLength(3);
});

it("refuses whatever isn't the application's own page, or isn't a clean request", async () => {
  const { vault } = native;
  // Each entry is a call with the words it must fail with. The casts get wrong values past the
  // types, because a page can send anything at run time.
  const refusals: [Promise<unknown>, string][] = [
    [vault.read(identity, "a/./b.md"), "Vault path must be normalized and remain inside the vault."],
    [vault.read(identity, "/a.md"), "Vault path must be relative."],
    [vault.read(identity, "a\0.md"), "Vault path cannot contain NUL."],
    [vault.read(identity, 7 as never), "Vault path must be a string."],
    [vault.read(identity, ""), "Vault path must identify an entry."],
    [vault.write(identity, "a.md", "text" as never), "Vault data must be a byte array."],
    [vault.statMany(identity, Array(100_001).fill("a")), "Invalid stat path batch."],
    [vault.readMany(identity, Array(257).fill("a")), "Invalid read path batch."],
    [vault.list(identity, "", { recursive: "yes" as never }), "IPC options must be boolean."],
    [vault.list(identity, "", { depth: true } as never), "Unknown IPC option."],
    [vault.unsubscribe(identity, 0), "Invalid watcher subscription."],
    [vault.subscribe(identity, "gone"), "ENOENT"],
    [native.openVaultFile(identity, "gone.pdf"), "ENOENT"],
  ];
  // All heard of at once: one that fails while another is waited for would count as unhandled.
  const failures = await Promise.all(refusals.map(([call]) => call.catch((error: Error) => error.message)));
  for (const [index, [, message]] of refusals.entries()) {
    const failure = failures[index];
    expect(failure).toContain(message);
    // Node's own ENOENT message names the full path. What reaches the page may keep the code but
    // not the place of the vault.
    expect(failure).not.toContain(base);
  }
  trusted = false;
  await expect(vault.status()).rejects.toThrow("Untrusted vault request.");
});

it.each([
  ["a few", 0],
  ["many", 30],
])("reads %s files in one call, and says of each what reading it alone would", async (_, more) => {
  const { vault } = native;
  const inVault = (name: string) => path.join(base, "vault", name);
  // Gives 1 file in the first run and 31 in the second. The file with number n holds n × 999 bytes
  // of the value n, so number 0 is empty and number 30 has 29,970 bytes.
  const plain = Array.from({ length: more + 1 }, (_, number) => `in/${number}.md`);
  for (const [number, name] of plain.entries())
    await vault.write(identity, name, new Uint8Array(number * 999).fill(number));
  await vault.write(identity, "large.bin", new Uint8Array(300_000));
  fs.writeFileSync(path.join(base, "secret.md"), "secret");
  // The disk holds the name in decomposed form while the request below uses the composed one. The
  // links after it lead out of the vault, to a folder inside it, and to a file outside.
  fs.writeFileSync(inVault("café.md".normalize("NFD")), "stored in another form");
  fs.symlinkSync(base, inVault("out"));
  fs.symlinkSync(inVault("in"), inVault("beside"));
  fs.symlinkSync(path.join(base, "secret.md"), inVault("link.md"));
  const odd = [
    "café.md",
    "../secret.md",
    "in/../in/0.md",
    "out/secret.md",
    "beside/0.md",
    "link.md",
    "gone.md",
    "in",
    7,
  ];
  const paths = [...odd, ...plain] as string[];

  // The odd requests, even the number 7, travel in the same call as the good ones: one that fails
  // must not spoil the others, and the order has to stay that of the request.
  const [large, ...readings] = unpackReadings(await vault.readMany(identity, ["large.bin", ...paths]));

  // A file of 300,000 bytes is too much for a shared reply. `null` says so, in contrast to the
  // text that stands for a failure.
  expect(large).toBeNull();
  const alone = await Promise.all(
    paths.map((each) => vault.read(identity, each).catch((error: Error) => error.message)),
  );
  expect(readings.map((each) => (typeof each === "string" ? each : each?.bytes))).toEqual(alone);
  // Of the nine odd requests one succeeds, the name stored in another form. The other eight give a
  // message.
  expect(alone.filter((each) => typeof each === "string")).toHaveLength(odd.length - 1);
  expect(JSON.stringify(readings.slice(0, odd.length))).not.toContain(base);
  if (more === 0) return;
  for (const { bytes, sha256 } of readings.slice(odd.length) as FileReading[]) expect(sha256).toBe(sha256Hex(bytes));
});

it("opens only files of kinds that may be opened elsewhere, and keeps their place to itself", async () => {
  for (const name of ["paper.pdf", "script.sh"]) fs.writeFileSync(path.join(base, "vault", name), "");
  expect(await native.openVaultFile(identity, "paper.pdf")).toEqual({ status: "opened" });
  expect(shell.openPath).toHaveBeenCalledExactlyOnceWith(path.join(base, "vault/paper.pdf"));
  await expect(native.openVaultFile(identity, "script.sh")).rejects.toThrow("cannot be opened in another app");
  // The shell's answer names a folder outside the vault. The page gets nothing but the status.
  shell.showItemInFolder.mockResolvedValueOnce(`no program for ${base}`);
  expect(await native.showVaultFileInFolder(identity, "paper.pdf")).toEqual({ status: "failed" });
  fs.mkdirSync(path.join(base, "vault/.quimbel/plugins"), { recursive: true });
  await native.showVaultFileInFolder(identity, ".quimbel/plugins");
  // The plugin folder is opened itself, where another item would be shown within its parent.
  expect(shell.openPath).toHaveBeenLastCalledWith(path.join(base, "vault/.quimbel/plugins"));
  await expect(native.nameVaultFileApplication(identity, "script.sh")).rejects.toThrow("cannot be opened");
});

it("puts the vault's place on the clipboard, and gives it to nobody else", async () => {
  const writeText = vi.fn(async () => {});
  // The bridge writes to the clipboard on the page's side, so that is where the stub stands. The
  // call itself must resolve to nothing, or the path would reach the interface.
  vi.stubGlobal("navigator", { clipboard: { writeText } });
  expect(await native.vault.copyRecentPath(identity)).toBeUndefined();
  vi.unstubAllGlobals();
  expect(writeText).toHaveBeenCalledExactlyOnceWith(path.join(base, "vault"));
});

it("prepares a shared workspace beside the open vault, then makes it the open one", async () => {
  const { vault } = native;
  // Two names are needed, each of them one plain folder name of limited length. The string "ab"
  // also has a length of 2, so counting alone would let it pass.
  for (const segments of [["a"], ["a", ".."], ["a", "b/c"], ["a", ""], ["a", "b".repeat(121)], "ab"]) {
    await expect(vault.pickSetupFolder(segments as string[])).rejects.toThrow("Invalid share folder.");
  }
  // The dialog is dismissed here, so nothing is prepared and nothing remembered. The next call
  // asks again, and the one for "Trip 2" uses the folder chosen then: two dialogs for three calls.
  expect(await vault.pickSetupFolder(["Ann", "Trip"])).toBeNull();
  pickFolder.mockResolvedValueOnce(path.join(base, "shares"));
  const given = await vault.pickSetupFolder(["Ann", "Trip"]);
  const trip = (await vault.pickSetupFolder(["Ann", "Trip 2"]))!;
  expect(pickFolder).toHaveBeenCalledTimes(2);
  // Preparing the second folder has replaced the first, whose identity now counts as stale.
  await expect(vault.stat(given!.identity, "")).rejects.toThrow("stale");

  await vault.write(trip.identity, "plan.md", new Uint8Array([1]));
  // Writing to the prepared folder leaves the open vault as it was: still the current one, and
  // without `plan.md`.
  expect([(await vault.status())?.identity, await vault.stat(identity, "plan.md")]).toEqual([identity, null]);
  await expect(vault.activateSetupFolder(given!.identity)).rejects.toThrow("no longer prepared");
  expect(await vault.activateSetupFolder(trip.identity)).toEqual(trip);
  expect([...(await vault.read(trip.identity, "plan.md"))]).toEqual([1]);
  await expect(vault.pickSetupFolder(["Ann", "Trip 2"])).rejects.toThrow("That folder is the vault you have open.");

  await vault.forgetShareFolder();
  expect(await vault.pickSetupFolder(["Ann", "Trip"])).toBeNull();
  expect(pickFolder).toHaveBeenCalledTimes(3);
});

it("takes away the folder of a forgotten share once it is empty, and no other", async () => {
  const { vault } = native;
  pickFolder.mockResolvedValueOnce(path.join(base, "shares"));
  const setUp = async (...names: [string, string]) =>
    vault.activateSetupFolder((await vault.pickSetupFolder(names))!.identity);
  const [trip, plans, cake] = [await setUp("Ann", "Trip"), await setUp("Ann", "Plans"), await setUp("Bert", "Cake")];
  await vault.write(cake.identity, "cake.md", new Uint8Array([1]));
  fs.mkdirSync(path.join(base, "own/empty/vault"), { recursive: true });
  const own = await host.open(path.join(base, "own/empty/vault"));
  // The open vault can't be forgotten, so another one is opened before the four are taken off the
  // list.
  await vault.activateRecent(identity);
  const forget = async ({ identity }: { readonly identity: string }) => {
    await vault.forgetRecent(identity);
    return fs.readdirSync(path.join(base, "shares"), { recursive: true }).sort();
  };
  // `Ann` stays because `Plans` is still in it, and goes with the next call, when nothing is left.
  // `Bert/Cake` stays for its file.
  expect(await forget(trip)).toEqual(["Ann", "Ann/Plans", "Bert", "Bert/Cake", "Bert/Cake/cake.md"]);
  expect(await forget(plans)).toEqual(["Bert", "Bert/Cake", "Bert/Cake/cake.md"]);
  expect(await forget(cake)).toEqual(["Bert", "Bert/Cake", "Bert/Cake/cake.md"]);
  await forget(own);
  // This folder is just as empty, but the user opened it directly and it was never set up as a
  // share.
  expect(fs.existsSync(path.join(base, "own/empty/vault"))).toBe(true);
});
