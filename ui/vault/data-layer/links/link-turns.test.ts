/*
 * Checks that changes to titles, places and headings reach links the index hasn't seen yet, and
 * that they neither get lost nor block each other when the vault is closed early. Most tests stop
 * the file system at one path with `holdAt`, start changes without awaiting them, let timers pass,
 * and then release the path. `startWith` builds the usual scene: a saved index, and one more note
 * on disk that the scan has yet to read. The order of hold, change, release and await is what each
 * test is about.
 */
import { expect, it, onTestFinished } from "vitest";
import type { MemoryVaultFs } from "../../../../shared/fs/memory-vault-fs";
import { noteText, openTestVault, type TestVault } from "../test-vault";

type Data = TestVault["data"];

async function open(...args: Parameters<typeof openTestVault>): Promise<TestVault> {
  const vault = await openTestVault(...args);
  onTestFinished(() => vault.data.shutdown());
  return vault;
}

/** Holds up whoever comes to this file, until `release`. */
function holdAt(fs: MemoryVaultFs, heldPath: string) {
  // The promise below runs its executor at once, so `release` is the real resolver by the time it
  // is returned.
  let release = () => {};
  const released = new Promise<void>((resolve) => {
    release = resolve;
  });
  const reached = new Promise<void>((resolve) => {
    // There is one such hook for each file system, so a second `holdAt` on the same one replaces
    // the first. After `release` the promise stays resolved and later steps at this path pass
    // straight through.
    fs.beforeStep = ({ path }) => {
      if (path !== heldPath) return;
      resolve();
      return released;
    };
  });
  return { reached, release };
}

/** Files in memory need no time: what waits for nobody has had its turns after this. */
async function letOthersRun(): Promise<void> {
  // Each turn is a timer, so promise callbacks that are ready run in between. Twenty turns give
  // chains of several steps room to get as far as they can.
  for (let turn = 0; turn < 20; turn += 1) await new Promise((resolve) => setTimeout(resolve));
}

/** A vault that has just been opened, with a note from the time before that its scan hasn't come to. */
async function startWith(lateLink: string) {
  const first = await open({
    "Work/Plan.md": noteText("plan", "Plan", "# Goals"),
    "Known.md": noteText("known", "Known", "[[Work/Plan#Goals]]"),
    "Bare.md": "No header",
  });
  await first.data.shutdown();
  const fs = first.fs.restart();
  // Written after the first vault closed, so the index that was saved doesn't know this link.
  await fs.write("Late.md", new TextEncoder().encode(noteText("late", "Late", lateLink)));
  // The hold has to be in place before the vault opens, or the scan could be past the file
  // already.
  const scan = holdAt(fs, "Late.md");
  // As in a large vault, where no move waits for references.
  const vault = await open(fs, { deferSourceReconciliation: true, referencesBeforeMove: 0 });
  return { ...vault, scan };
}

// Each row gives the link in Late.md, the change, and the link afterwards. A new "Plan" at the
// root would take over `[[Plan]]`, so the old link becomes `[[Work/Plan]]`. In the last row
// Late.md holds the one link to Known, so the rename can be refused only if that link was found
// first.
it.each<[string, string, (data: Data) => Promise<unknown>, string]>([
  ["a rename", "[[Plan]]", (data) => data.rename("plan", "Road"), "[[Road]]"],
  ["a title that is saved", "[[Plan]]", (data) => data.update("plan", { title: "Road" }), "[[Road]]"],
  ["a title that keeps its file", "[[Plan]]", (data) => data.update("plan", { title: "Plan." }), "[[Plan.]]"],
  ["a move", "[[Work/Plan]]", (data) => data.moveFile("plan", "Home"), "[[Home/Plan]]"],
  ["a move of many", "[[Work/Plan]]", (data) => data.moveFiles(["plan"], "Home"), "[[Home/Plan]]"],
  ["a new namesake", "[[Plan]]", (data) => data.create("note", { title: "Plan" }, "", ""), "[[Work/Plan]]"],
  [
    "a title that no link can hold",
    "[[Known]]",
    (data) => expect(data.rename("known", "Known [two")).rejects.toThrow("Other notes link to this one"),
    "[[Known]]",
  ],
])("minds a link that was written while the vault was closed: %s", async (_, link, change, expected) => {
  const { data, text, scan } = await startWith(link);
  // Not awaited yet: the change waits for the scan, and the scan stands still until `release`.
  const changed = change(data);
  await letOthersRun();
  scan.release();
  await changed;
  expect(await text("Late.md")).toContain(expected);
});

it("saves while the scan of a start runs, and lets links follow headings and title after it", async () => {
  const { data, text, scan } = await startWith("[[Plan#Goals]]");
  // Awaited while the scan is still owed, so saving a body must not wait for it. The heading goes
  // from Goals over Goal to Aims, and `[[Plan#Goals]]` has to follow both steps as well as the new
  // title.
  await data.update("plan", {}, "# Goal");
  const renamed = data.rename("plan", "Road");
  await data.update("plan", {}, "# Aims");
  await scan.reached;
  // The text is still found at the old path, as the rename hasn't begun.
  expect(await text("Work/Plan.md")).toContain("# Aims");
  scan.release();
  await renamed;
  await data._writesSettled();
  expect(await text("Late.md")).toContain("[[Road#Aims]]");
  expect(await text("Known.md")).toContain("[[Work/Road#Aims]]");
});

it("lets the known links follow a heading when the vault is closed before its scan is through", async () => {
  const { data, text, scan } = await startWith("");
  await data.update("plan", {}, "# Aims");
  await scan.reached;
  // Awaiting this before `release` would never end, because closing waits for the scan that is
  // held.
  const closed = data.shutdown();
  await letOthersRun();
  scan.release();
  await closed;
  expect(await text("Known.md")).toContain("[[Work/Plan#Aims]]");
});

it("makes a note that no link can mean, and adopts a file, while the scan of a start runs and a rename waits for it", async () => {
  const { data, text, scan } = await startWith("");
  const renamed = data.rename("plan", "Road");
  await scan.reached;
  // This and the adoption are awaited before `release`, so the test would hang if either of them
  // waited for the scan or stood in line behind the rename.
  await data.create("note", { title: "Idea" }, "At once", "");
  expect(await text("Idea.md")).toContain("At once");
  const adopted = await data._adoptBareFile("Bare.md", "", "Bare.md");
  expect((await data.get(adopted))?.content).toContain("No header");
  scan.release();
  await renamed;
});

it("makes the changes that wait for the scan when the vault is closed before it is through", async () => {
  const { data, text, scan } = await startWith("");
  // "Known" is a title that already exists, so unlike a note that no link can mean, this one waits
  // too.
  const changed = Promise.all([data.rename("plan", "Road"), data.create("note", { title: "Known" }, "Words", "Home")]);
  await scan.reached;
  const closed = data.shutdown();
  await letOthersRun();
  scan.release();
  await closed;
  expect(await text("Known.md")).toContain("[[Work/Road#Goals]]");
  expect(await text("Home/Known.md")).toContain("Words");
  // The callers get their results as well; it isn't enough that the files are right.
  await changed;
});

it("goes on with the links of an interrupted rename after a start that was closed during its scan", async () => {
  const first = await open({ "Plan.md": noteText("plan", "Plan", ""), "A.md": noteText("a", "A", "[[Plan]]") });
  await first.data.index.saveVaultIndex();
  await first.data._referenceSources().ensurePrepared();
  const rewrite = holdAt(first.fs, "A.md");
  // This vault is left behind in the middle of its rename, so a failure there is of no interest
  // here.
  const renamed = first.data.rename("plan", "Road").catch(() => {});
  await rewrite.reached;
  const fs = first.fs.restart();
  onTestFinished(() => {
    rewrite.release();
    return renamed;
  });

  // The interrupted rename had already moved the note, so the second start meets it under its new
  // name.
  const scan = holdAt(fs, "Road.md");
  const second = await open(fs, { deferSourceReconciliation: true });
  await scan.reached;
  await letOthersRun();
  const closed = second.data.shutdown();
  await letOthersRun();
  scan.release();
  await closed;

  const { text } = await open(fs.restart());
  // The third start takes up the remaining links by itself after opening, hence the polling.
  await expect.poll(() => text("A.md")).toContain("[[Road]]");
});

const restore = async (data: Data, noteId: string) => {
  const entry = (await data.listTrash()).find(({ id }) => id === noteId);
  return data.restoreTrashEntry(entry!);
};

it.each<[string, (data: Data) => Promise<unknown>]>([
  ["a note of the old title is restored", (data) => restore(data, "trashed")],
  ["a note of the old title is created", (data) => data.create("note", { title: "Plan" }, "", "")],
  ["a heading is renamed", (data) => data.update("plan", {}, "# Aims")],
])("keeps a link right that is about to follow a rename when %s", async (_, change) => {
  // While the root note is there, `[[Plan]]` means that one. Once it is deleted, the note in Work
  // comes before the one that lies deeper.
  const { data, fs } = await open({
    "Plan.md": noteText("trashed", "Plan", ""),
    "Work/Plan.md": noteText("plan", "Plan", "# Goals"),
    "Very/Old/Plan.md": noteText("old", "Plan", ""),
    "A.md": noteText("a", "A", "[[Plan#Goals]]"),
  });
  await data.delete_("trashed");
  // Saved again after the delete, so that the plain title is now a link to the note in Work.
  await data.update("a", {}, "[[Plan#Goals]]");
  await data._referenceSources().ensurePrepared();
  const rewrite = holdAt(fs, "A.md");
  const renamed = data.rename("plan", "Road");
  await rewrite.reached;
  // The step that was reached still waits for its own promise, but `change` may now use all files
  // without being stopped.
  fs.beforeStep = null;
  const changed = change(data);
  await letOthersRun();
  rewrite.release();
  await Promise.all([renamed, changed]);
  await data._writesSettled();
  // The content is "# Goals" or, in the last row, "# Aims"; without its first two characters it is
  // the heading that the link must name.
  const heading = (await data.get("plan"))!.content.slice("# ".length).trim();
  expect((await data.get("a"))!.content).toContain(`[[Road#${heading}]]`);
});
