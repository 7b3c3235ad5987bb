/*
 * Drives a `VaultHost` against real folders in a temporary directory, and checks what it
 * remembers, restores, refuses and hands over. A start of the application is played by a new host
 * on the same state file, so whatever one host knows of an earlier one has come through that file
 * or the folders themselves. Hosts are gathered in a shared list and closed after each test,
 * before their folders are removed. A drive that is gone is played by moving a folder away, and a
 * server that is gone by a `stat` that never settles.
 */
import fs from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import os from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { identityForRoot, VaultHost } from "./vault-host";

let base: string;
let stateFile: string;
const hosts: VaultHost[] = [];

/** The host as a start of the application makes it. */
function start(): VaultHost {
  const host = new VaultHost({ stateFile });
  hosts.push(host);
  return host;
}
/**
 * The earlier host isn't closed here, so a test that wants it closed has to do that itself.
 */
async function restart() {
  const host = start();
  return { host, restored: await host.restore() };
}
/**
 * Making a folder that is there already does nothing, so tests also call this just to get the
 * path. After a removal they use `path.join` instead, since this would make the folder again.
 */
const folder = (name: string) => {
  fs.mkdirSync(path.join(base, name), { recursive: true });
  return path.join(base, name);
};
const stored = () => JSON.parse(fs.readFileSync(stateFile, "utf8"));
/**
 * Sorted, so that tests don't depend on the order in which the host lists its vaults.
 */
const names = (host: VaultHost) =>
  host
    .listRecent()
    .map((vault) => vault.displayName)
    .sort();

beforeEach(() => {
  // The real path of the temporary directory is needed because the host reports links by their
  // target. Were a link left in `base`, comparisons with `path.join(base, "two")` would fail.
  base = fs.mkdtempSync(path.join(fs.realpathSync(os.tmpdir()), "quimbel-host-"));
  stateFile = path.join(base, "data/vault-selection.json");
});
afterEach(() => {
  for (const host of hosts.splice(0)) host.close();
  fs.rmSync(base, { recursive: true });
});

it.each([[], [".quimbel"]])(
  "takes the place of a drive that isn't connected for no vault, with %j in it",
  async (...left) => {
    const place = folder("drive");
    const { identity } = await start().open(place);
    expect((await restart()).restored?.identity).toBe(identity);

    const drive = path.join(base, "unplugged");
    // A rename keeps the folder's inode, while the folder made next at the same path gets its own.
    // Path and name are therefore equal, and the host still has to tell the two apart.
    fs.renameSync(place, drive);
    for (const name of ["", ...left]) folder(path.join("drive", name));
    const { host, restored } = await restart();
    expect(restored).toBeNull();
    await expect(host.activateRecent(identity)).rejects.toThrow("could not be reopened");
    expect(await host.hasRecent(identity)).toBe(false);

    fs.rmSync(place, { recursive: true });
    fs.renameSync(drive, place);
    expect(await host.hasRecent(identity)).toBe(true);
    expect((await host.activateRecent(identity)).identity).toBe(identity);
  },
);

it("opens the vault of the last time again, and knows the ones before", async () => {
  const first = start();
  await first.open(folder("one"));
  fs.symlinkSync(folder("two"), path.join(base, "link"));
  const two = await first.open(path.join(base, "link"));
  expect(two).toEqual({ identity: identityForRoot(path.join(base, "two")), displayName: "two" });
  expect(stored()).toMatchObject({ version: 2, activeRoot: path.join(base, "two") });
  expect(fs.statSync(stateFile).mode & 0o777).toBe(0o600);

  const { host, restored } = await restart();
  expect([restored, host.status(), names(host)]).toEqual([two, two, ["one", "two"]]);
  // What the host tells of its vaults must not contain their absolute paths, not even within an
  // identity.
  expect(JSON.stringify([host.status(), host.listRecent()])).not.toContain(base);

  // Without `recursive` this fails on a folder that isn't empty, so it also shows that opening a
  // vault leaves nothing in it.
  fs.rmdirSync(path.join(base, "two"));
  const after = await restart();
  expect([after.restored, names(after.host)]).toEqual([null, ["one", "two"]]);
  await expect(after.host.activateRecent(two.identity)).rejects.toThrow("That folder is no longer available.");
});

/** As if it lay on a server that is gone. The answer lets the time pass that a folder has. */
function silence(gone: string): () => Promise<void> {
  const { stat } = fs.promises;
  onTestFinished(() => {
    vi.useRealTimers();
    fs.promises.stat = stat;
    syncBuiltinESMExports();
  });
  // Just this exact path goes unanswered; calls for others reach the real `stat`.
  fs.promises.stat = ((...args: Parameters<typeof stat>) =>
    args[0] === gone ? new Promise(() => {}) : stat(...args)) as typeof stat;
  // Modules that import `stat` by name keep the former function until the exports are
  // synchronised, which is why this is done after the patch and again after its removal.
  syncBuiltinESMExports();
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  return async () => {
    // Waits until the host has set its time limit, as running the timers earlier would leave it
    // pending. The call under test must therefore have begun, and must not be awaited before this.
    await vi.waitFor(() => expect(vi.getTimerCount()).toBe(1));
    vi.runAllTimers();
  };
}

it("starts without a vault whose folder never answers, and opens another", async () => {
  await start().open(folder("one"));
  const pass = silence(folder("one"));
  const restarting = restart();
  await pass();
  const { host, restored } = await restarting;
  expect([restored, names(host)]).toEqual([null, ["one"]]);
  const two = await host.open(folder("two"));
  expect(two.displayName).toBe("two");

  // The expectation is attached before the time passes, so that the rejection has a handler when
  // it comes.
  const refused = expect(host.open(folder("one"))).rejects.toThrow("That folder doesn't answer.");
  await pass();
  await refused;
  // The open one may be its copy.
  const isThere = host.hasRecent(identityForRoot(folder("one")));
  // A folder that doesn't answer still counts as there; one that has been removed, as below,
  // doesn't.
  await pass();
  expect(await isThere).toBe(true);
  fs.rmdirSync(folder("one"));
  expect(await host.hasRecent(identityForRoot(path.join(base, "one")))).toBe(false);
  expect(await host.withIdentity(two.identity, (files) => files.stat(""))).toMatchObject({ kind: "dir" });
});

it("ends for the next start although its folder never answers", async () => {
  const host = start();
  const { identity } = await host.open(folder("one"));
  // This accepted operation never settles, and `ended` has to resolve all the same.
  host.withIdentity(identity, () => new Promise(() => {}));
  const pass = silence(folder("one"));
  const ended = host.end();
  host.endUnanswered();
  await pass();
  await ended;
});

it("takes over the file of the first version", async () => {
  fs.mkdirSync(path.dirname(stateFile));
  fs.writeFileSync(stateFile, JSON.stringify({ version: 1, root: folder("one") }));
  expect((await restart()).restored?.displayName).toBe("one");
  expect(stored()).toMatchObject({ version: 2, recentVaults: [{ root: path.join(base, "one") }] });
});

it.each([
  ["with a vault open", true],
  ["with none open", false],
])("remembers labels and forgotten vaults %s", async (_, isOpen) => {
  const first = start();
  const one = await first.open(folder("one"));
  const two = await first.open(folder("two"));
  const last = await first.open(folder("last"));
  if (!isOpen) first.close();

  // Blanks are trimmed before the label is cut to 100 characters: two blanks and 120 letters leave
  // 100 letters, where cutting first would leave 98.
  await first.renameRecent(one.identity, `  ${"x".repeat(120)}`);
  await first.renameRecent(last.identity, "My notes");
  await first.forgetRecent(two.identity);
  expect(first.status()?.displayName).toBe(isOpen ? "My notes" : undefined);

  // Closing the first host doesn't make it forget its last vault, so both cases restore the same
  // one.
  const { host, restored } = await restart();
  expect([restored?.displayName, names(host)]).toEqual(["My notes", ["My notes", "x".repeat(100)]]);
  // A blank label takes the given one away, and the folder's own name shows again.
  await host.renameRecent(last.identity, "  ");
  expect(host.status()?.displayName).toBe("last");
  await expect(host.forgetRecent(last.identity)).rejects.toThrow("The currently open vault cannot be forgotten.");

  host.close();
  await host.forgetRecent(last.identity);
  expect(await restart()).toMatchObject({ restored: null });
});

it("stays with the old vault, also at the next start, when its writer can't be taken back", async () => {
  const host = start();
  const one = await host.open(folder("one"));
  await host.acquireWriterGrant();
  // Reaches into a private field, so this test depends on its name and on its being a map of
  // grants with a `release`.
  const grants = (host as unknown as { writerGrants: Map<string, { release(): Promise<void> }> }).writerGrants;
  const [grant] = grants.values();
  const release = grant!.release.bind(grant);
  grant!.release = () => Promise.reject(new Error("disk I/O error"));

  await expect(host.open(folder("two"))).rejects.toThrow("disk I/O error");
  expect([host.status(), names(host)]).toEqual([one, ["one"]]);
  // The state file must name the old vault too, so a failed switch may not leave the new one
  // there.
  expect((await restart()).restored).toEqual(one);

  grant!.release = release;
  expect((await host.open(folder("two"))).displayName).toBe("two");
});

it("lets accepted operations end before it switches, and refuses others", async () => {
  const host = start();
  const { identity } = await host.open(folder("one"));
  let finish = () => {};
  const running = host.withIdentity(identity, () => new Promise<string>((done) => (finish = () => done("done"))));
  // Not awaited, because the switch can't end before `finish` is called.
  const switched = host.open(folder("two"));
  const noop = async () => {};
  await expect(host.withIdentity(identity, noop)).rejects.toThrow("The vault selection is changing.");
  await expect(host.open(folder("three"))).rejects.toThrow("A vault selection is already in progress.");
  expect(host.status()?.identity).toBe(identity);
  finish();
  expect([await running, (await switched).displayName]).toEqual(["done", "two"]);
  await expect(host.withIdentity(identity, noop)).rejects.toThrow("discard this stale filesystem session");
});

it("refuses whoever held a writer grant once it is gone", async () => {
  const host = start();
  const { identity } = await host.open(folder("one"));
  const grant = await host.acquireWriterGrant();
  expect(await host.acquireWriterGrant()).toBeNull();
  const noop = async () => "served";
  expect(await host.withIdentity(`${identity}#writer:${grant}`, noop)).toBe("served");

  // Two resets at once must both resolve, even though there is a single grant to take back.
  await Promise.all([host.resetWriterGrants(), host.resetWriterGrants()]);
  // In turn: the revoked grant, an empty one, a doubled marker and an unknown identity. The plain
  // identity is still served afterwards, as it names no grant.
  for (const stale of [`${identity}#writer:${grant}`, `${identity}#writer:`, `${identity}#writer:a#writer:b`, "x"]) {
    await expect(host.withIdentity(stale, noop)).rejects.toThrow("discard this stale filesystem session");
  }
  expect(await host.withIdentity(identity, noop)).toBe("served");
  expect(await host.acquireWriterGrant()).not.toBeNull();

  // As with a folder that was only prepared, and is the open vault next.
  host.close();
  // The host before was closed while it held a grant, so this one gets its own only if closing let
  // that go.
  const next = start();
  await next.open(folder("one"));
  expect(await next.acquireWriterGrant()).not.toBeNull();
});

it("has a name for a vault that is a whole disk", async () => {
  // Without a state file, so `start` isn't used and the host has to be added to the list by hand.
  const host = new VaultHost();
  hosts.push(host);
  // The base name of a root such as `/` is empty, so the root itself has to serve as the name.
  const { root } = path.parse(base);
  expect([await host.open(root), host.listRecent()]).toMatchObject([{ displayName: root }, [{ folderName: root }]]);
});
