/*
 * Checks in a test vault which notes the wikilinks of note a lead to, and what the bindings file
 * says of them. FILES alone leaves the choice to titles, while boundFiles adds a file with a
 * binding for each link. The tests change notes, bindings or files and then compare the outgoing
 * links of the index. Where bindings follow on their own, a test waits for the notice of their
 * change first.
 */
import { afterEach, expect, it, vi } from "vitest";
import {
  createTargetLinkBinding,
  createUnresolvedLinkBinding,
  linkBindingKey,
} from "../../../note/links/link-bindings";
import { noteText, openTestVault, preparedBindings, type TestVault } from "../test-vault";

const opened: TestVault[] = [];
const open = async (...args: Parameters<typeof openTestVault>) => {
  const vault = await openTestVault(...args);
  opened.push(vault);
  return vault;
};
// Taking the vaults out of the list keeps a later test from shutting them down again.
afterEach(async () => {
  vi.restoreAllMocks();
  for (const { data } of opened.splice(0)) await data.shutdown();
});

const FILE = ".quimbel/link-bindings.json";
/**
 * The key comes from the source note and the link, so Plan and Plan#Goals have bindings of their
 * own.
 */
const stateOf = ({ data }: TestVault, target: string) =>
  data.getLinkBindings().byKey.get(linkBindingKey("a", { target }).key)?.state;
const targetsOf = ({ data }: TestVault) => data.index.links.getOutgoingLinks("a").map(({ targetId }) => targetId);

/**
 * Two notes answer to Plan: b, and d with a small letter and a trailing blank in its title.
 * Nothing answers to None.
 */
const FILES = {
  "A.md": noteText("a", "A", "[[Plan]] [[Plan#Goals]] [[None]]"),
  "Plan.md": noteText("b", "Plan", "# Goals"),
  "Deep/Other.md": noteText("c", "Other", ""),
  "Deep/plan.md": noteText("d", "plan ", ""),
};

/** The same where every link is bound, "[[Plan]]" to this note. */
function boundFiles(planId: string) {
  const target = (noteId: string) => ({ originVaultId: "personal-vault", noteId });
  // Only the plain link goes to planId. The one to Goals stays with b, so the two can be told
  // apart.
  const bindings = preparedBindings(
    createTargetLinkBinding("a", { target: "Plan" }, target(planId)),
    createTargetLinkBinding("a", { target: "Plan", heading: "Goals" }, target("b")),
    createUnresolvedLinkBinding("a", { target: "None" }),
  );
  return { ...FILES, [FILE]: bindings };
}

it("writes no bindings where titles decide", async () => {
  const vault = await open(FILES);
  await vault.data.update("a", {}, "[[Other]]");
  await vault.data.rename("c", "Another");
  expect(await vault.text(FILE)).toBeNull();
});

it("keeps a bound link on its note through renames and new namesakes", async () => {
  const vault = await open(boundFiles("b"));
  const { data, text } = vault;
  expect(targetsOf(vault)).toEqual(["b", "b", null]);
  await data.rename("b", "Road");
  expect(await text("A.md")).toContain("[[Road]] [[Road#Goals]] [[None]]");
  expect(targetsOf(vault)).toEqual(["b", "b", null]);
  // The link in A.md was rewritten, so the old name keeps a tombstone while Road has the binding
  // that counts.
  expect([stateOf(vault, "Plan"), stateOf(vault, "Road")]).toEqual(["tombstone", "target"]);
  expect(await text(FILE)).toContain('"__preparation"');
});

it("binds links that come later: typed here, written by another program, or waiting for their note", async () => {
  const vault = await open(boundFiles("b"));
  const { data, fs } = vault;
  await data.update("a", {}, "[[Other]] [[None]]");
  // Plan is no longer in the body, which leaves its binding a tombstone; None is there but has no
  // note yet.
  expect([stateOf(vault, "Other"), stateOf(vault, "None"), stateOf(vault, "Plan")]).toEqual([
    "target",
    "unresolved",
    "tombstone",
  ]);
  const bound = () => new Promise<void>((resolve) => data.onLinkBindingsChange(() => resolve()));
  // Listening starts before the change, so a notice that comes during the call is not missed.
  let next = bound();
  await data.create("note", { id: "none", title: "None" }, "", "");
  await next;
  expect(targetsOf(vault)).toEqual(["c", "none"]);

  next = bound();
  // Written straight to the file system, as another program would, and then taken in by catching
  // up.
  await fs.write("A.md", new TextEncoder().encode(noteText("a", "A", "[[Plan]]")));
  await data._catchUpVault();
  await next;
  expect(targetsOf(vault)).toEqual(["b"]);
});

it("leads a link whose note was deleted to the next one of its title", async () => {
  // Without d there is no namesake left that the links could fall back to once b is deleted.
  const { "Deep/plan.md": _, ...files } = boundFiles("b");
  const vault = await open(files);
  const { data } = vault;
  await data.delete_("b");
  expect(targetsOf(vault)).toEqual([null, null, null]);
  await data.create("note", { id: "new", title: "Plan" }, "", "");
  // With b gone the title decides, and even the link to Goals finds the new note, whose body is
  // empty.
  expect(targetsOf(vault)).toEqual(["new", "new", null]);
  expect(data._resolveWikilinkNoteId({ target: "Plan" }, { sourceNoteId: "a" }).noteId).toBe("new");
});

it("ties a link to the note that was chosen for it, whatever others are called", async () => {
  const locked = noteText("diary", "Diary", "sealed", "locked: 1\nlockedKey: k\n");
  const vault = await open({ ...boundFiles("b"), "Diary.md": locked });
  await vault.data.setLinkBindingNoteTarget("a", { target: "Plan" }, "d");
  expect(targetsOf(vault)).toEqual(["d", "b", null]);
  // For a locked source the call returns without an error, and its id must not turn up in the
  // file.
  await vault.data.setLinkBindingNoteTarget("diary", { target: "Plan" }, "d");
  expect(await vault.text(FILE)).not.toContain("diary");
  // In a second vault without bindings the choice has no effect and brings no file about.
  const { data, text } = await open(FILES);
  await data.setLinkBindingNoteTarget("a", { target: "Plan" }, "d");
  expect(await text(FILE)).toBeNull();
});

it("knows the bindings after a start, and takes over what sync brings", async () => {
  const vault = await open(boundFiles("d"));
  const { data, fs } = vault;
  expect(targetsOf(vault)).toEqual(["d", "b", null]);

  const changed = new Promise((resolve) => data.onLinkBindingsChange(resolve));
  await fs.delete(FILE);
  // The deletion is announced by hand, as the file was taken away past the data layer. From then
  // on the title leads Plan to b again.
  data.index.notifyVaultFileChanged(FILE, "deleted");
  await changed;
  expect(targetsOf(vault)).toEqual(["b", "b", null]);
});
