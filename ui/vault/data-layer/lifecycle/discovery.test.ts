/*
 * Tests how the data layer notices changes that were made to files without it. Writing through
 * `fs` plays the other program, and `fs.beforeStep` steps in at the moment of a reading, to record
 * it, change the file or switch the workspace. Later tests cover the order of start, search and
 * shutdown. Vaults are opened through `open`, which remembers them so that they are shut down
 * after the test.
 */
import { afterEach, expect, it, vi } from "vitest";
import type { VaultIndexChangeEvent } from "../../index/changes";
import type { MaintenanceStatus } from "../deps";
import { noteText, openTestVault, type TestVault } from "../test-vault";

const opened: TestVault[] = [];
const open = async (...args: Parameters<typeof openTestVault>) => {
  const vault = await openTestVault(...args);
  opened.push(vault);
  return vault;
};
afterEach(async () => {
  vi.restoreAllMocks();
  // `splice(0)` empties the list while handing it over, so the next test doesn't shut these vaults
  // down again.
  for (const { data } of opened.splice(0)) await data.shutdown();
});

const bytes = (text: string) => new TextEncoder().encode(text);
/**
 * Sorted, so expectations don't hang on the order in which the index lists notes.
 */
const titles = ({ data }: TestVault) =>
  data
    .listAllMeta()
    .map(({ title }) => title)
    .sort();

it("finds what other programs did, reads only that, and tells of it in a few events", async () => {
  const statuses: MaintenanceStatus[] = [];
  const files = Object.fromEntries(["a", "b", "c"].map((id) => [`${id}.md`, noteText(id, `Note ${id}`)]));
  const vault = await open(files, { onMaintenanceStatus: (status) => statuses.push(status) });
  const { data, fs } = vault;
  // Done before reads are recorded, so that its own reading isn't counted below.
  await data._referenceSources().ensurePrepared();
  await fs.write("a.md", bytes(noteText("a", "Changed")));
  await fs.write("new/d.md", bytes(noteText("d", "New")));
  await fs.delete("b.md");
  const events: VaultIndexChangeEvent[] = [];
  data.onVaultChange((event) => events.push(event));
  const reads: string[] = [];
  // `void` drops the number that `push` gives, and the vault's own state folder isn't counted.
  fs.beforeStep = ({ operation, path }) =>
    void (operation === "read" && !path.startsWith(".quimbel/") && reads.push(path));
  // Forgets what the opening reported.
  statuses.length = 0;
  // The repair finds a search running and joins it. That is why one "indexing" and one "idle"
  // follow, and no "repairing".
  await Promise.all([data.discoverExternalChanges(), data.requestRepair()]);
  expect(titles(vault)).toEqual(["Changed", "New", "Note c"]);
  // `c.md` still has the time and size that the index knows, and `b.md` is gone, so neither is
  // read.
  expect(reads.sort()).toEqual(["a.md", "new/d.md"]);
  // Three changed paths, told in two events.
  expect(events.map((event) => event.paths.length)).toEqual([2, 1]);
  expect(statuses.map(({ kind, reason }) => [kind, reason])).toEqual([
    ["indexing", "external-discovery"],
    ["idle", "external-discovery"],
  ]);
});

it("comes to an end although one file is written all the time", async () => {
  const vault = await open({ "a.md": noteText("a", "Quiet"), "log.md": noteText("l", "Log 0") });
  const { data, fs } = vault;
  await fs.write("a.md", bytes(noteText("a", "Quiet, and changed")));
  let count = 0;
  await fs.write("log.md", bytes(noteText("l", "Log 1")));
  // Rewrites `log.md` before each reading of it, with one more x in the title, so the file is
  // never found as it was before the reading. The search has to give up on it and still finish.
  fs.beforeStep = async ({ operation, path }) => {
    if (operation !== "read" || path !== "log.md") return;
    count += 1;
    await fs.write("log.md", bytes(noteText("l", `Log ${"x".repeat(count)}`)));
  };
  await data.discoverExternalChanges();
  expect(titles(vault)[1]).toBe("Quiet, and changed");
  // Any number of x will do, as it depends on how often the file was read.
  expect(titles(vault)[0]).toMatch(/^Log x/);
});

it("never puts a text that a scan has read over one written since", async () => {
  const vault = await open({ "a.md": noteText("a", "Old") });
  const { data, fs } = vault;
  const observer = data.createFileSyncScanObserver();
  // Captured before the reading, in the order that a real scan keeps.
  const sourceVersion = observer.captureSourceVersion("a.md");
  const old = { bytes: await fs.read("a.md"), ...(await fs.stat("a.md"))! };
  await data.update("a", { status: "done" });
  // Hands over the old text only after `update` has written the file, as a slow scan would.
  await observer.onFileObserved({ path: "a.md", sourceVersion, ...old });
  await observer.onScanComplete();
  expect(data.index.getNoteMeta("a")).toMatchObject({ status: "done" });
  // The index must hold the time of the newer write, not the one that came with the old text.
  expect(data.index.indexedModifiedAt("a.md")).toBe((await fs.stat("a.md"))!.modifiedAt);
});

it("stops when the workspace changes, and says nothing is left unfinished", async () => {
  const statuses: MaintenanceStatus[] = [];
  const { data, fs } = await open(
    { "a.md": noteText("a", "A") },
    { onMaintenanceStatus: (status) => statuses.push(status) },
  );
  await fs.write("a.md", bytes(noteText("a", "Changed")));
  // The workspace goes away just before the reading, so the check after it throws.
  fs.beforeStep = ({ operation, path }) => {
    if (operation === "read" && path === "a.md")
      data.setWorkspaceContext({ kind: "unavailable", reason: "signed out" });
  };
  await expect(data.discoverExternalChanges()).rejects.toMatchObject({ name: "AbortError" });
  // Being called off isn't a failure, so the last status is "idle" and not "repairing".
  expect(statuses.at(-1)?.kind).toBe("idle");
  // The failed search was forgotten when it ended, so this call begins anew instead of repeating
  // the rejection.
  await expect(data.discoverExternalChanges()).resolves.toBeUndefined();
});

it("lets a search begin only once the vault was compared with the index", async () => {
  const vault = await open({ "a.md": noteText("a", "A") }, { deferSourceReconciliation: true });
  const { data, fs } = vault;
  await fs.write("a.md", bytes(noteText("a", "Changed while closed")));
  // Fails once; the second call below reaches the real method.
  vi.spyOn(data.index, "catchUpScan").mockRejectedValueOnce(new Error("The disk went away."));
  await expect(data.reconcileSearchSources(() => {})).rejects.toThrow("Local folder checks must finish");
  await data.reconcileSearchSources(() => {});
  expect(titles(vault)).toEqual(["Changed while closed"]);
});

it("shows the window before it compares the vault for the search index", async () => {
  let show = () => {};
  // Takes `resolve` out of the promise, so the test decides when the window is shown.
  const shown = new Promise<void>((resolve) => {
    show = resolve;
  });
  const files = { "a.md": noteText("a", "A") };
  const { data } = await open(files, { deferSourceReconciliation: true, whenShown: () => shown });
  const compare = vi.spyOn(data.index, "catchUpScan");
  const compared = data.reconcileSearchSources(() => {});
  // A turn of the timer lets waiting promises go on. If the comparison didn't wait for the window,
  // it would have begun by now.
  await new Promise((resolve) => setTimeout(resolve));
  expect(compare).not.toHaveBeenCalled();
  show();
  await compared;
  expect(compare).toHaveBeenCalledOnce();
});

it("calls off the search for references when it is closed, and finds them at the next start", async () => {
  const first = await open({ "img/a.png": "png" });
  await first.data.shutdown();
  const disk = first.fs.restart();
  // Written while no vault is open, so the next start has forty notes to search for references.
  for (let at = 0; at < 40; at += 1) await disk.write(`${at}.md`, bytes(noteText(`n${at}`, `${at}`, "![](img/a.png)")));
  const second = await open(disk, { deferSourceReconciliation: true });
  // The spy still calls the real method and keeps the promise it gave, which is looked at after
  // the shutdown.
  const search = vi.spyOn(second.data._referenceSources(), "ensurePrepared");
  await second.data.reconcileStartupSources();
  await second.data.shutdown();
  await expect(search.mock.results[0]!.value).rejects.toMatchObject({ name: "AbortError" });

  const references = (await open(disk.restart())).data._referenceSources();
  await references.ensurePrepared();
  // One row for each of the forty notes: the search that was called off left none out.
  expect(references.query([{ kind: "path", path: "img/a.png" }]).rows).toHaveLength(40);
});
