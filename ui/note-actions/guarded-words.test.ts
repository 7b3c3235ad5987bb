// @vitest-environment happy-dom

import { afterEach, expect, it, vi } from "vitest";
import { yUndoManagerKeymap } from "y-codemirror.next";
import { Doc } from "yjs";
import { installEditorServices } from "../editor/kit/services";
import { editorSourceNoteId, editorVault } from "../editor/kit/state-values";
import { openMarkedEditor } from "../editor/kit/test-editor";
import { editSharedText } from "../editor/note-editor/shared-text";
import type { DerivePasswordKey } from "../records/locked-notes/password-derivation";
import { noteText, openTestVault, type TestVault } from "../vault/data-layer/test-vault";
import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";
import { installActiveDataLayer } from "../vault/data-layer/workspace-scope";
import { performSelectionExtraction } from "./extract-selection";
import { convertLinesToTasks } from "./lines-to-tasks";
import { mergeOpenNote } from "./merge-notes";
import { createTemplates } from "./templates";

// Vitest moves this above the imports, so the modules under test already get this picker. It picks
// by title without opening a dialog.
vi.mock("./dialogs/template-picker", () => ({
  showTemplatePickerDialog: async (items: readonly { readonly title: string }[]) =>
    items.find(({ title }) => title === "Plan"),
}));

const SECRET = "Orchard at noon";
/**
 * One plain hash makes the same key from the same password at once, so locking costs the tests no
 * time.
 */
const derivePasswordKey: DerivePasswordKey = async ({ password }) =>
  new Uint8Array(await crypto.subtle.digest("SHA-256", new TextEncoder().encode(password)));

let ends: (() => unknown)[] = [];
afterEach(async () => {
  document.body.replaceChildren();
  installActiveDataLayer(null);
  // One after the other, in the order in which they were added: the editor services go before the
  // vault shuts down.
  for (const end of ends) await end();
  ends = [];
});

/** A diary that is open in an editor, and a plan in a folder that others have, too. */
async function openDiary(kind: "locked" | "private" | "local" | "ordinary") {
  // The ignore file below lists "Here/", which makes a diary in that folder the local one.
  const path = kind === "local" ? "Here/Diary.md" : "Diary.md";
  const vault = await openTestVault(
    {
      ".quimbelignore": "Here/",
      [path]: noteText("d", "Diary", SECRET, kind === "private" ? "private: true\n" : ""),
      "Team/Plan.md": noteText("p", "Plan", "Ours"),
    },
    { derivePasswordKey },
  );
  const { data } = vault;
  if (kind === "locked") {
    await data.setupLocker("pass");
    await data.lockNote("d");
  }
  installActiveDataLayer(data);
  // The shared text and the editor must start with the same words, since later changes pass
  // between them as positions.
  const shared = new Doc().getText();
  shared.insert(0, SECRET);
  const view = openMarkedEditor(SECRET, editorSourceNoteId.of("d"), editorVault.of(data), editSharedText(shared));
  const undo = () => {
    view.contentDOM.blur();
    // Runs the command bound to the undo key directly, so the undo goes through the history of the
    // shared text.
    yUndoManagerKeymap.find(({ key }) => key === "Mod-z")!.run!(view);
  };
  ends.push(installEditorServices({ listSharedFolders: async () => ["Team"] }), () => data.shutdown());
  return { ...vault, view, undo };
}

type Diary = Awaited<ReturnType<typeof openDiary>>;
const range = { from: 0, to: SECRET.length };

const extractTo =
  (where: object) =>
  (data: VaultDataLayer, { view }: Diary) => {
    const ports = { data, templates: createTemplates(data), newNoteOptions: () => ({}) };
    // `where` comes last, so a test can add to these defaults or replace them. With
    // replaceWithLink the diary keeps a link where the words were.
    const destination = { heading: null, placement: "top", replaceWithLink: true, ...where } as never;
    return performSelectionExtraction(ports, { view, sourceNoteId: "d", range, selectedText: SECRET, destination });
  };
const WAYS = {
  "the plan": extractTo({ kind: "existing", targetId: "p", targetTitle: "Plan" }),
  "a new note": extractTo({ kind: "new", targetTitle: SECRET }),
  "a task": (data: VaultDataLayer, { view }: Diary) => convertLinesToTasks(data, { view, range }),
};

/** Gives the question that it has answered. */
async function answer(choice: "confirm" | "cancel"): Promise<string> {
  // The question opens only after some asynchronous work. Throwing makes waitFor try again until
  // the dialog is there.
  const dialog = await vi.waitFor(() => {
    const found = document.querySelector('[role="dialog"]');
    if (!found) throw new Error("Nobody asks");
    return found;
  });
  const { textContent } = dialog;
  // Relies on the order of the buttons, cancel before confirm, in both kinds of footer.
  const [cancel, confirm] = dialog.querySelectorAll("footer button, .auth-modal-footer button");
  ((choice === "confirm" ? confirm : cancel) as HTMLElement).click();
  return textContent;
}

/** The files in which the words can be read, by name or content. */
async function filesThatTell({ fs }: Pick<TestVault, "fs">): Promise<string[]> {
  // The path is searched, too, because a new note titled with the words tells them by its file
  // name alone.
  return Object.entries(fs.texts()).flatMap(([path, text]) => (`${path}\n${text}`.includes(SECRET) ? path : []));
}

// Where an expected text ends with a full stop, the question must end its sentence there, so it
// fails if sharing is mentioned although no shared folder is involved.
it.each([
  ["locked", "the plan", "without its password, also by everybody with whom “Team” is shared"],
  ["locked", "a new note", "without its password."],
  ["locked", "a task", "without its password."],
  ["private", "the plan", "everybody with whom “Team” is shared can read these words and see what they show"],
  ["local", "the plan", "go to your other devices and to everybody with whom “Team” is shared"],
  ["local", "a task", "go to your other devices."],
] as const)("asks before words of a %s note go to %s, and leaves them where they are", async (kind, way, question) => {
  const diary = await openDiary(kind);
  // Not simply an empty list: a private or local diary has its words readable in its own file.
  const before = await filesThatTell(diary);
  // Not awaited yet, because the work goes on only once the dialog is answered.
  const work = WAYS[way](diary.data, diary);
  expect(await answer("cancel")).toContain(question);
  expect(await work).toMatchObject({ status: "kept" });
  expect(diary.view.state.doc.toString()).toBe(SECRET);
  expect(await filesThatTell(diary)).toEqual(before);
});

it.each(["the plan", "a new note", "a task"] as const)(
  "leaves nothing of a locked note in the trash or in History once undo brings its words back from %s",
  async (way) => {
    const diary = await openDiary("locked");
    const work = WAYS[way](diary.data, diary);
    await answer("confirm");
    await work;
    expect(diary.view.state.doc.toString()).toMatch(/^\[\[.*\]\]$/);
    // Shows that the words did reach a readable file. Otherwise the empty list after the undo
    // would prove nothing.
    expect((await filesThatTell(diary)).length).toBeGreaterThan(0);
    // Writes to the plan once more, so that the undo meets a target that has changed since the
    // words arrived.
    await diary.data.update("p", { mood: "good" });
    diary.undo();
    // The files are cleaned up after the undo command has returned, so this is tried until nothing
    // tells the words any more.
    await vi.waitFor(async () => expect(await filesThatTell(diary)).toEqual([]));
    expect((await diary.data.get("p"))?.content).toBe("Ours");
    // Removing the words must not empty the plan's whole History.
    expect(await diary.versions("p")).not.toEqual([]);
  },
);

it("leaves what a note said by itself in its History when words of a locked note go from it again", async () => {
  const diary = await openDiary("locked");
  const { data } = diary;
  // The first revision puts the words into the plan by its own doing and the second takes them
  // out, so exactly one file, an older state, still tells them.
  for (const body of [`${SECRET} of ours`, "Ours"]) await data.reviseNote("p", "test", () => ({ body }));
  const own = await filesThatTell(diary);
  expect(own).toHaveLength(1);
  const work = WAYS["the plan"](data, diary);
  await answer("confirm");
  await work;
  await data.update("p", { mood: "good" });
  // The extraction has added readable places, so the return to the old list below is a real
  // change.
  expect(await filesThatTell(diary)).not.toEqual(own);
  diary.undo();
  await vi.waitFor(async () => expect(await filesThatTell(diary)).toEqual(own));
});

it.each([
  ["private", "“Plan” becomes private, too. It is no longer shared: everybody with whom “Team” is shared will keep"],
  ["ordinary", "In “Plan”, everybody with whom “Team” is shared can read it."],
] as const)("says before a merge of a %s note what others get or lose", async (kind, question) => {
  const { data } = await openDiary(kind);
  const merging = mergeOpenNote(data, "d", () => {});
  expect(await answer("cancel")).toContain(question);
  // A cancelled merge gives undefined, and the plan has not become private on the way.
  expect([await merging, data.getFile("p")?.private]).toEqual([undefined, undefined]);
});

it.each(["note", "drawing", "canvas"])("makes a private %s of words of a private note", async (type) => {
  const diary = await openDiary("private");
  // These reach the destination through `where`. No dialog is answered in this test, so a question
  // would leave the extraction waiting until the test times out.
  const createOptions = { type, subdir: "", templateId: null, insertLink: false };
  const extract = extractTo({ kind: "new", targetTitle: "New", createOptions });
  const { targetId } = await extract(diary.data, diary);
  expect(diary.data.getFile(targetId)).toMatchObject({ type, private: true });
});
