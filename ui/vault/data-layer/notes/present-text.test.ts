/*
 * Runs the text operations against a test vault with real note sessions, and checks that a change
 * from a command or from sync ends up both in the body an editor holds and in the file. Setup
 * builds the vault, the live document registry and the session registry anew for each test. The
 * tests open a lease, mostly type through it without saving, let something else change the same
 * note, and then compare lease and file. Where sync takes part, it works inside `inFileTurns`,
 * which keeps other writers of those files waiting until its callback is done.
 */
import { afterEach, beforeEach, expect, it } from "vitest";
import { mergeNotes } from "../../../note-actions/merge-notes";
import { renameTag } from "../../../note-actions/vault-renames/rename-tag";
import type { NoteSessionLease } from "../../../note-session/lease";
import { createNoteSessionRegistry, type NoteSessionRegistry } from "../../../note-session/registry";
import { createVaultPorts } from "../../../note-session/vault-ports";
import { createSessionIdentity, workspaceIdentityKey } from "../../../note-session/workspace-authority";
import { LiveDocRegistry } from "../../live/live-doc-registry";
import { noteText, openTestVault, type TestVault } from "../test-vault";
import { installActiveDataLayer } from "../workspace-scope";

const SCHEDULE = '{"version":1,"kind":"daily","timezone":"UTC","start":"2026-01-01"}';
const FILES = {
  "Plan.md": noteText("note", "Plan", "Text #old\n"),
  "Other.md": noteText("other", "Other", "Merged\n"),
  "Soup.md": noteText("meal", "Soup", "Text\n", "type: meal\n"),
  "Read.md": noteText("habit", "Read", "Text\n", `type: habit\nhabitSchedule: ${SCHEDULE}\n`),
  "Card.md": noteText("card", "Card", "Text\n", "type: flashcard\n"),
};

let vault: TestVault;
let liveDocs: LiveDocRegistry;
let sessions: NoteSessionRegistry;

beforeEach(async () => {
  vault = await openTestVault(FILES);
  installActiveDataLayer(vault.data);
  // The two registries need each other. The callback reads `sessions` only when it is called, so
  // it may be written before the next line assigns it.
  liveDocs = new LiveDocRegistry(() => sessions.flush());
  sessions = createNoteSessionRegistry(createVaultPorts(liveDocs), workspaceIdentityKey);
});

afterEach(async () => {
  // Sessions go before the data layer they were set up on, and the installed layer is cleared
  // last, so that the next test starts with none.
  sessions.reset();
  await vault.data.shutdown();
  installActiveDataLayer(null);
});

const open = (noteId: string): Promise<NoteSessionLease> => sessions.acquire(createSessionIdentity(noteId));

it.each<[string, string, (data: TestVault["data"]) => Promise<unknown>, RegExp]>([
  ["a merged note", "note", (data) => mergeNotes({ data, sourceId: "other", targetId: "note" }), /Merged/],
  ["a meal's remark", "meal", (data) => data.rateMeal("meal", { rating: 4, note: "Less salt" }), /Less salt/],
  [
    "a habit's check-in",
    "habit",
    (data) => data.editHabitOccurrence("habit", { date: "2026-05-01", status: "completed" }),
    /2026-05-01/,
  ],
  ["a card's review", "card", (data) => data.reviewFlashcard("card", 3), /review/i],
  ["a renamed tag", "note", (data) => renameTag(data, ["note"], { from: "old", to: "new" }, {}), /#new/],
])("brings %s into the live document that is being typed in", async (_, noteId, change, expected) => {
  // A saver that just runs the save it is given is enough to make the lease "live" instead of
  // "file-backed".
  await liveDocs.handOver({ saveLiveDoc: (save) => save() });
  const lease = await open(noteId);
  expect(lease.mode).toBe("live");
  // Not flushed on purpose: the change has to start from the editor's text, since it would lose
  // "Typed. " if it took the body from the file.
  lease.replaceRange(0, 0, "Typed. ");
  await change(vault.data);
  expect(lease.getCurrent().body).toMatch(/^Typed\. /);
  expect(lease.getCurrent().body).toMatch(expected);
  await lease.flushPersistence();
  expect(await vault.data.readText(noteId)).toBe(lease.getCurrent().body);
  // Works as a path because every fixture is named after its title.
  expect(await vault.text(`${vault.data.index.getNoteMeta(noteId)!.title}.md`)).toContain(lease.getCurrent().body);
});

it("has one writer at a time, and goes on with caret and undo when sync takes the text and gives it back", async () => {
  const saves: string[] = [];
  const lease = await open("note");
  const history = lease.createBodyHistory({ origin: lease.localOrigin });
  // Kept to compare at the end: a caret and an undo history hang on this very object, so an equal
  // copy would not do.
  const { ytext } = lease;
  // Each letter goes in at offset 0, so the last one typed stands first: a, b, c, d give
  // "dcbaText".
  const type = (text: string) => lease.replaceRange(0, 0, text);
  type("a");
  const giveBack = await liveDocs.handOver({
    saveLiveDoc(save) {
      saves.push(lease.getCurrent().body);
      return save();
    },
  });
  // The "a" is in the file once the hand-over is done, and the new saver was not asked for it.
  expect([await vault.text("Plan.md"), saves]).toEqual([expect.stringContaining("\naText"), []]);
  type("b");
  await lease.flushPersistence();
  type("c");
  // The "c" was typed without a flush, so giving back has to save it through the live saver first.
  // That is the second entry in `saves`.
  await giveBack();
  expect([saves, lease.mode]).toEqual([["baText #old\n", "cbaText #old\n"], "file-backed"]);
  type("d");
  await lease.flushPersistence();
  // Still two: the "d" went to the file without the saver that was given back.
  expect(saves).toHaveLength(2);
  expect(await vault.text("Plan.md")).toContain("\ndcbaText");
  expect(lease.ytext).toBe(ytext);
  // One step for each of the four letters, across both changes of writer.
  for (let step = 0; step < 4; step += 1) history.undo();
  expect(lease.getCurrent().body).toBe("Text #old\n");
});

it("hands sync the open texts of its files while nobody else writes them", async () => {
  const lease = await open("note");
  lease.replaceRange(0, 0, "Typed. ");
  const written: string[] = [];
  let others: Promise<void>[] = [];
  // An open note, a closed one and a path that the vault has no file for. Only the first has an
  // open text to hand out.
  await vault.data.inFileTurns(["Plan.md", "Other.md", "new/Late.md"], async (open) => {
    // Started but not awaited here: these updates wait for the turn to end, so awaiting them
    // inside it would never finish.
    others = ["note", "other"].map(async (id) => {
      await vault.data.update(id, { price: 1 });
      written.push(id);
    });
    expect([...open.keys()]).toEqual(["Plan.md"]);
    const access = open.get("Plan.md")!;
    const ours = new TextDecoder().decode(access.getCurrentBytes());
    expect(ours).toContain("\nTyped. Text #old\n");
    // Typed after the bytes were read, so the merged text knows nothing of it, and applying the
    // merge must keep it.
    lease.replaceRange(0, 0, "More. ");
    const merged = new TextEncoder().encode(ours.replace("Text", "Merged text"));
    await vault.fs.write("Plan.md", merged);
    access.applyMergedBytes(merged);
    expect(lease.getCurrent().body).toBe("More. Typed. Merged text #old\n");
    // Gives the waiting updates a round of the event loop, so that an empty `written` shows them
    // held back and not merely slow to start.
    await new Promise(setImmediate);
    expect(written).toEqual([]);
  });
  await Promise.all(others);
  await lease.flushPersistence();
  expect(await vault.text("Plan.md")).toMatch(/price: 1\n[\s\S]*More\. Typed\. Merged text #old\n/);
});

it("lets links follow a heading that is saved by sync, together with what others wrote", async () => {
  await vault.data.update("note", {}, "# Goals\n");
  await vault.data.update("other", {}, "[[Plan#Goals]]");
  const lease = await open("note");
  // In "# Goals" the offsets 2 to 7 hold "Goals". The editor now says "# Aims" while the file has
  // the old heading.
  lease.replaceRange(2, 7, "Aims");
  await vault.data.inFileTurns(["Plan.md"], async (texts) => {
    const access = texts.get("Plan.md")!;
    const merged = new TextEncoder().encode(`${new TextDecoder().decode(access.getCurrentBytes())}Theirs\n`);
    await vault.fs.write("Plan.md", merged);
    access.applyMergedBytes(merged);
    await vault.data.applySyncedPathChanges([{ kind: "upsert", path: "Plan.md", bytes: merged }]);
  });
  // Nothing above waits for the link in the other note, hence the polling.
  await expect.poll(() => vault.text("Other.md")).toContain("[[Plan#Aims]]");
  expect(await vault.text("Plan.md")).toContain("# Aims\nTheirs\n");
});

it("hands sync an open file as it is if it is no UTF-8 text, and would be damaged by its text", async () => {
  // In UTF-8, 0xe4 opens a sequence of three bytes, but 0x73 cannot continue one. Decoding puts a
  // replacement character there, and encoding that again would give other bytes.
  const bytes = new Uint8Array([...new TextEncoder().encode("---\nid: note\n---\nK"), 0xe4, 0x73, 0x65]);
  await vault.fs.write("Plan.md", bytes);
  await open("note");
  await vault.data.inFileTurns(["Plan.md"], async (texts) => {
    expect(texts.get("Plan.md")?.getCurrentBytes()).toEqual(bytes);
  });
});
