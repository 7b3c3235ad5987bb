/*
 * Drives a plug-in manager over package files in a vault, from discovery through enabling and
 * approval to running, changing and removing a package. The tests open a fresh set with
 * `openPackages`, change files or decisions, and then read back short strings of folder, status
 * and first problem code. A change of files reaches the manager only through `discover`,
 * `refreshChanges`, `validate` or another call that reads again, so these calls follow the writes.
 * Decisions live in the trust store of a device, apart from the vault, which is why two managers
 * can judge the same files differently.
 */
import { afterEach, describe, expect, it } from "vitest";
import { liveManifest, nativeManifest } from "../../records/plugin-api/test-manifest";
import { installActiveDataLayer } from "../../vault/data-layer/workspace-scope";
import { createPersonalPluginPackageSource } from "./package-source";
import { deviceStorage, openPackages, packageFiles } from "./test-packages";

// The active data layer is shared by the whole module, so a vault left installed by one test would
// be there for the next.
afterEach(() => installActiveDataLayer(null));

const hello = packageFiles();

describe("a package", () => {
  it("runs only after somebody approved exactly these bytes", async () => {
    const { manager, statuses, write, inventories } = await openPackages({ hello });
    await manager.discover();
    expect(statuses()).toEqual(["hello off"]);
    // A plug-in that is off is listed without a digest. `setEnabled` then finds a package that
    // wasn't fully read and reads its folder with `selected` set, which yields the digest that the
    // review below needs.
    expect(manager.inventory.candidates[0]?.digest).toBeUndefined();
    await manager.setEnabled("hello", true);
    expect(statuses()).toEqual(["hello approval-required"]);
    const shown = manager.inventory.candidates[0]!;
    const review = { digest: shown.digest!, version: "1.0.0", runtime: "native", permissions: [] };
    // Bytes are handed out only for an admitted package, so even the right digest gets nothing
    // before the approval.
    expect(manager.acquireSnapshot("hello", shown.digest!)).toBe(null);
    await manager.approve("hello", review);
    expect(manager.inventory.candidates[0]).toMatchObject({ status: "admitted", executable: true, enabled: true });
    expect(manager.acquireSnapshot("hello", shown.digest!)?.paths).toEqual(["main.js", "manifest.json"]);
    // This pins the copy in the cache and notes it in the trust store. Without it there would be
    // nothing to run from once the folder changes below.
    await manager.promoteActiveSnapshot("hello", shown.digest!);

    // Another byte, first without and then with the digest that goes with it.
    await write("hello/main.js", "export function activate() {} ");
    // The path is cut down to its folder name, here `hello`, and only that folder is read again.
    await manager.refreshChanges([".quimbel/plugins/hello/main.js"]);
    expect(statuses()).toEqual(["hello invalid package.invalid-digest"]);
    expect(manager.inventory.candidates[0]).toMatchObject({ id: "hello", runtime: "native", enabled: true });
    // The active copy needs a listed id, and a plug-in that is on and hasn't failed, but no valid
    // folder. So the old bytes stay available while the new ones are refused.
    expect(manager.acquireActiveSnapshot("hello")?.digest).toBe(shown.digest);
    const next = packageFiles({ "main.js": "export function activate() {} " });
    await write("hello/manifest.json", next["manifest.json"]!);
    await manager.refreshChanges([".quimbel/plugins/hello/manifest.json"]);
    expect(statuses()).toEqual(["hello approval-required"]);
    // `approve` reads the folder again before it compares. The review still names the first
    // digest, so it throws before anything is written to the trust store.
    await expect(manager.approve("hello", review)).rejects.toMatchObject({ code: "approval-review-stale" });
    expect(inventories.at(-1)!.candidates[0]).toMatchObject({ executable: false });

    // Turning it off also unpins the copy and clears the note of it, so turning it on again
    // wouldn't bring the old bytes back.
    await manager.setEnabled("hello", false);
    expect([statuses(), manager.acquireActiveSnapshot("hello")]).toEqual([["hello off"], null]);
  });

  it("is approved on this device alone, and there for good", async () => {
    const device = deviceStorage();
    const first = await openPackages({ hello }, device);
    await first.manager.discover();
    await first.manager.setEnabled("hello", true);
    await first.manager.approve("hello");
    const again = await openPackages({ hello }, device);
    await again.manager.discover();
    // Without the shared `device`, this manager starts with no decisions, although the files are
    // the same.
    const elsewhere = await openPackages({ hello });
    await elsewhere.manager.discover();
    expect([again.statuses(), elsewhere.statuses()]).toEqual([["hello admitted"], ["hello off"]]);
    // No approval may be written into the vault, or it would travel with the files to other
    // devices.
    const ofPlugins = (await first.vault.paths()).filter((path) => path.includes("plugin"));
    expect(ofPlugins.sort()).toEqual([".quimbel/plugins/hello/main.js", ".quimbel/plugins/hello/manifest.json"]);
  });

  const manifestOf = (changes: object) => ({
    ...hello,
    "manifest.json": JSON.stringify(nativeManifest({ ...changes })),
  });
  // The last column is the status after the folder name. Null means that the folder is no
  // candidate at all, so that the list stays empty.
  it.each([
    ["without a manifest", { "main.js": "1" }, null],
    ["with half a manifest", { ...hello, "manifest.json": '{"id": "hello",' }, "invalid manifest.not-json"],
    ["with a wrong manifest", manifestOf({ platforms: ["moon"] }), "invalid manifest.invalid-platforms"],
    ["of the first format", manifestOf({ type: "standalone", title: "Hello" }), "incompatible legacy.unsupported"],
    ["for a later interface", manifestOf({ apiVersion: "^2.0" }), "incompatible api.incompatible-major"],
    ["for another platform", manifestOf({ platforms: ["mobile"] }), "incompatible platform.unsupported"],
    ["in another folder", packageFiles(undefined, { id: "other" }), "invalid package.directory-mismatch"],
    ["with a file too many", { ...hello, "notes.txt": "" }, "invalid package.undeclared-file"],
    [
      "with what file managers and sync leave",
      { ...hello, ".DS_Store": "x", "main.sync-conflict.md": "x" },
      "approval-required",
    ],
    [
      "that loads other code",
      packageFiles({ "main.js": 'import "https://example.com/a.js";' }),
      "invalid package.entry-imports",
    ],
    ["that is no module", packageFiles({ "main.js": "let a = ;" }), "invalid native-parse-error"],
  ])("%s is told from others", async (_, files, expected) => {
    const { manager, statuses, trustStore } = await openPackages({ hello: files as never });
    // The decision goes straight into the store, because the manager ignores one about a plug-in
    // it hasn't found yet. Were it off, discovery would stop at `off` before the later checks.
    trustStore.setEnabled("vault", "hello", true);
    await manager.discover();
    expect(statuses()).toEqual(expected === null ? [] : [`hello ${expected}`]);
  });

  it("that failed waits until it is tried again", async () => {
    const { manager, statuses } = await openPackages({ hello });
    await manager.discover();
    await manager.setEnabled("hello", true);
    await manager.approve("hello");
    // Failure and retry only change the state record. The package has been read already, so it is
    // judged again from what is known, and the approval outlasts both.
    await manager.recordFailure("hello", { code: "plugin.activation-timeout", message: "It took too long." });
    expect(statuses()).toEqual(["hello failed plugin.activation-timeout"]);
    await manager.retry("hello");
    expect(statuses()).toEqual(["hello admitted"]);
  });
});

it("starts updates of live plug-ins from the person's other devices, if they ask for nothing new, and no others", async () => {
  const { manager, statuses, vault } = await openPackages({});
  const { data } = vault;
  const pluginId = "hello";
  const manifest = liveManifest({ permissions: ["notes.read"] });
  const content = { manifest, javascript: "1", css: "" };
  await data.createLivePlugin({ pluginId, content });
  await manager.discover();
  await manager.setEnabled(pluginId, true);
  await manager.approve(pluginId);
  // Each update moves the revision on, so the expected one is read anew every time.
  const current = async () => (await data.readLivePlugin(pluginId))!.revision;
  const update = async (patch: object, { isSynced = true, isVouched = true } = {}) => {
    await data.updateLivePlugin({ pluginId, expectedRevision: await current(), patch });
    const path = `.quimbel/plugins/${pluginId}/plugin.live.json`;
    const change = { kind: "upsert", path, bytes: await vault.fs.read(path) } as const;
    // The bytes just written are handed in once more as if sync had brought them. When `isVouched`
    // is false the property is left out altogether.
    if (isSynced) await data.applySyncedPathChanges([{ ...change, ...(isVouched && { isVouched }) }]);
    await manager.validate(pluginId);
    return statuses();
  };
  // This update meets the other conditions, but live plug-ins aren't allowed on this device yet,
  // so it waits for the person.
  expect(await update({ javascript: "2" })).toEqual(["hello approval-required"]);
  await update({ javascript: "3" });
  // The last approval is still that of "1". Allowing live plug-ins looks at the folders again, and
  // "3" is traced back over "2", which nobody approved, to "1".
  await manager.setAllowsLive(true);
  expect(statuses()).toEqual(["hello admitted"]);
  expect(await update({ javascript: "4" })).toEqual(["hello admitted"]);
  // Whoever can write into the folder can name any revision as the one before.
  expect(await update({ javascript: "steal()" }, { isSynced: false })).toEqual(["hello approval-required"]);
  // Also on the person's other computer.
  expect(await update({ javascript: "steal(1)" }, { isVouched: false })).toEqual(["hello approval-required"]);
  // The two refused updates left the last approval as it was, so a vouched one passes again
  // without a call of `approve`.
  expect(await update({ javascript: "4" })).toEqual(["hello admitted"]);
  // Another one of the same name goes back to nothing that was approved.
  await data.deleteLivePlugin({ pluginId, expectedRevision: await current() });
  await data.createLivePlugin({ pluginId, content: { ...content, javascript: "5" } });
  await manager.validate(pluginId);
  expect(statuses()).toEqual(["hello approval-required"]);
  await manager.approve(pluginId);
  // The approval above makes "5" the one to compare with, and the update is synced and vouched.
  // Only `notes.write` is left as a reason to ask.
  const more = liveManifest({ permissions: ["notes.read", "notes.write"] });
  expect(await update({ manifest: more })).toEqual(["hello approval-required"]);
});

it("turns off all live plug-ins of this device at once, but for those that are approved later", async () => {
  const { manager, statuses, vault } = await openPackages({ hello });
  const content = { manifest: liveManifest({ id: "small" }), javascript: "1", css: "" };
  await vault.data.createLivePlugin({ pluginId: "small", content });
  await manager.discover();
  for (const id of ["hello", "small"]) {
    await manager.setEnabled(id, true);
    await manager.approve(id);
  }
  const both = ["hello admitted", "small admitted"];
  expect(statuses()).toEqual(both);
  await manager.setAllowsLive(true);
  // Turning off notes a time, and approvals up to and including it no longer count. With an
  // approval at 100 and the switch at 150, the plug-in is off; approved again at 160, it runs. The
  // native `hello` isn't touched by this.
  await manager.setAllowsLive(false);
  expect(statuses()).toEqual(["hello admitted", "small off"]);
  expect([manager.mayRun("small"), manager.isLiveOff("small")]).toEqual([false, true]);
  await manager.setAllowsLive(true);
  // The stored decision was never changed, only overridden when read, so no new approval is
  // needed.
  expect(statuses()).toEqual(both);
  await manager.setAllowsLive(false);
  await manager.approve("small");
  expect(statuses()).toEqual(both);
});

it("knows a live plug-in also by a file that is too large for one", async () => {
  const { manager, statuses } = await openPackages({ big: { "plugin.live.json": " ".repeat(2 ** 21 + 1) } });
  await manager.discover();
  expect(statuses()).toEqual(["big invalid package.size-limit"]);
  // Blanks hold no manifest, so the id comes from the folder and the runtime from the file name.
  expect(manager.inventory.candidates[0]).toMatchObject({ id: "big", runtime: "live-sandboxed" });
});

it("asks about a live plug-in of another device, and follows when it is turned off on all of them", async () => {
  const device = deviceStorage();
  const { manager, statuses, vault } = await openPackages({}, device);
  const content = { manifest: liveManifest(), javascript: "1", css: "" };
  await vault.data.createLivePlugin({ pluginId: "hello", content });
  await manager.discover();
  // A native package would be `off` here. A live one on which this device has decided nothing asks
  // at once, but stays disabled.
  expect(statuses()).toEqual(["hello approval-required"]);
  expect(manager.inventory.candidates).toMatchObject([{ enabled: false, executable: false }]);
  await manager.setEnabled("hello", true);
  await manager.approve("hello");
  expect(statuses()).toEqual(["hello admitted"]);
  // As another device would write it.
  await vault.data.setLivePluginEnabledIntent({ pluginId: "hello", enabledIntent: false });
  // Old and new wishes are compared, and only known plug-ins whose wish differs are read again.
  await manager.refreshLiveIntents();
  expect(statuses()).toEqual(["hello off"]);
  expect(manager.mayRun("hello")).toBe(false);
  await manager.setEnabledEverywhere("hello", true);
  expect(statuses()).toEqual(["hello admitted"]);
  // This is decided for this device alone. A wish of true for all devices doesn't override it;
  // only false overrides anything.
  await manager.setEnabled("hello", false);
  expect(statuses()).toEqual(["hello off"]);
});

describe("packages", () => {
  it("with one id are all refused, until only one is left", async () => {
    const { manager, statuses, fs } = await openPackages({ hello, copy: hello });
    await manager.discover();
    await manager.setEnabled("hello", true);
    // With two packages of one id, the folder named like the id is preferred. Its approval is kept
    // although the published list calls both invalid, which is why `hello` is admitted as soon as
    // `copy` has gone.
    await manager.approve("hello");
    expect(statuses()).toEqual(["copy invalid duplicate-plugin-id", "hello invalid duplicate-plugin-id"]);
    await fs.deleteDir(".quimbel/plugins/copy", { recursive: true });
    await manager.refreshChanges([".quimbel/plugins/copy"]);
    expect(statuses()).toEqual(["hello admitted"]);
  });

  it("that go lose the copy from which they ran, unless nobody looked", async () => {
    const { manager, trustStore, fs } = await openPackages({ hello });
    await manager.discover();
    await manager.setEnabled("hello", true);
    await manager.approve("hello");
    await manager.promoteActiveSnapshot("hello", manager.inventory.candidates[0]!.digest!);
    await fs.deleteDir(".quimbel/plugins/hello", { recursive: true });
    // These are 257 entries, one more than the 256 that are listed. A listing cut short can't
    // prove that `hello` is gone, so its copy is kept.
    for (let index = 0; index < 257; index++) await fs.write(`.quimbel/plugins/${index}.txt`, new Uint8Array());
    await manager.discover();
    expect(manager.inventory.diagnostics).toMatchObject([{ code: "candidate-overflow", details: { limit: 256 } }]);
    expect(trustStore.get("vault", "hello").activeSnapshot).toBeDefined();
    for (let index = 0; index < 257; index++) await fs.delete(`.quimbel/plugins/${index}.txt`);
    await manager.discover();
    expect(trustStore.get("vault", "hello").activeSnapshot).toBeUndefined();
  });

  it("that aren't any say why, until somebody has put them right", async () => {
    const { manager, write, fs } = await openPackages({ deep: { "dist/manifest.json": "{}" }, other: { "a.txt": "" } });
    const told = () => manager.inventory.diagnostics.map(({ message }) => message);
    // Tells a list that is empty because nothing was read yet from one that is really empty.
    expect(manager.inventory.isBeingRead).toBe(true);
    await manager.discover();
    expect([manager.inventory.isBeingRead, manager.inventory.candidates, ...told()]).toEqual([
      ...[undefined, []],
      "The plugin in “deep” lies one folder too deep. Move what is in “dist” into “deep”.",
      "The folder “other” is no plugin: it has no manifest.json.",
    ]);
    await write("deep/manifest.json", "{}");
    await fs.delete(".quimbel/plugins/other/a.txt");
    await manager.refreshChanges([".quimbel/plugins/deep/manifest.json", ".quimbel/plugins/other/a.txt"]);
    expect([told(), manager.inventory.candidates.length]).toEqual([[], 1]);
  });

  it("are left alone when notes change", async () => {
    const { manager, inventories } = await openPackages({ hello });
    await manager.discover();
    const count = inventories.length;
    const paths = Array.from({ length: 10_000 }, (_, index) => `Notes/${index}.md`);
    // `toBe` asks for the very same object: paths outside the plug-in folder cause neither a
    // reading nor a new inventory.
    expect(await manager.refreshChanges(paths)).toBe(manager.inventory);
    expect(inventories).toHaveLength(count);
  });

  it("of another vault are gone at once, and what was read of them is dropped", async () => {
    const { manager, inventories } = await openPackages({ hello });
    const reading = manager.discover();
    // The reading isn't awaited before this. It finds its vault detached and returns the current
    // inventory without publishing its own.
    manager.clearWorkspace("shared-workspace");
    await reading;
    expect(manager.inventory).toMatchObject({ workspace: "shared-workspace", candidates: [], diagnostics: [] });
    const other = await openPackages({});
    const late = other.manager.discover();
    // Here the manager isn't told. The listing fails for want of a workspace, and the manager
    // detaches itself.
    installActiveDataLayer(null);
    expect(await late).toMatchObject({ workspace: "unavailable" });
    // The two inventories are the one from opening the vault and the one from clearing it.
    expect([inventories.length, createPersonalPluginPackageSource()]).toEqual([2, null]);
  });

  it("are read again when they changed while they were read", async () => {
    const { manager, statuses, write } = await openPackages({ hello });
    await manager.discover();
    const first = manager.validate("hello");
    await write("hello/notes.txt", "x");
    // A request made during a reading waits for the next one, since the running one may have
    // missed `notes.txt`. Sharing the first would leave the old status standing.
    await Promise.all([first, manager.validate("hello")]);
    expect(statuses()).toEqual(["hello invalid package.undeclared-file"]);
  });
});
