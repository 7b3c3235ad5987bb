// @vitest-environment happy-dom

import { expect, it, vi } from "vitest";
import { yUndoManagerKeymap } from "y-codemirror.next";
import { Doc } from "yjs";
import { editorNotePart, editorSourceNoteId, editorVault } from "../editor/kit/state-values";
import { openMarkedEditor } from "../editor/kit/test-editor";
import { editSharedText } from "../editor/note-editor/shared-text";
import { noteText, openTestVault } from "../vault/data-layer/test-vault";
import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";
import { performSelectionExtraction } from "./extract-selection";
import { convertLinesToTasks, parseTaskLines } from "./lines-to-tasks";
import { createTemplates } from "./templates";

/** An editor of a note "d" whose steps can be undone. */
function openNote(data: VaultDataLayer, text: string) {
  // The shared text gets the same words as the editor before the two are bound, so that positions
  // in one hold in the other.
  const shared = new Doc().getText();
  shared.insert(0, text);
  const view = openMarkedEditor(text, editorSourceNoteId.of("d"), editorVault.of(data), editSharedText(shared));
  const undo = () => {
    view.contentDOM.blur();
    // Runs the command bound to Mod-z directly, without a key event. Should the keymap lose that
    // key, the test throws here.
    yUndoManagerKeymap.find(({ key }) => key === "Mod-z")!.run!(view);
  };
  return { view, undo };
}

it.each([
  ["private: true\n", true],
  ["", false],
])("makes private tasks of the lines of a private note, and of no other", async (header, isPrivate) => {
  // The file is written out by hand, because the header has to carry the private line in one case
  // and lack it in the other.
  const { data } = await openTestVault({ "Diary.md": `---\nid: d\ntitle: Diary\n${header}---\n- Call Ann` });
  const view = openMarkedEditor("- Call Ann", editorSourceNoteId.of("d"), editorVault.of(data));
  // The ten characters are the whole line with its bullet. The bullet stays in the note, and the
  // words behind it become the link.
  await convertLinesToTasks(data, { view, range: { from: 0, to: 10 } });
  expect(view.state.doc.toString()).toBe("- [[Call Ann]]");
  // Comparing with true makes a missing property count as false, so both cases can be checked in
  // the same way.
  expect(data.listFilesOfType("task").map((task) => [task.title, task.private === true])).toEqual([
    ["Call Ann", isPrivate],
  ]);
  await data.shutdown();
});

// The second column is the text that a task keeps beside its title. Bold marks are no reason to
// keep one, so the last line expects undefined.
it.each([
  ["compute 2*3*4", "compute 2*3*4"],
  ["if a <b then c> d", "if a <b then c> d"],
  ["Ask [[Ann]]", "Ask [[Ann]]"],
  ["Pay invoice #2044 by Friday", "Pay invoice #2044 by Friday"],
  ["@ann sends @bob the offer", "@ann sends @bob the offer"],
  ["Call ~~Ann~~ Bob", "Call ~~Ann~~ Bob"],
  ["Buy **good** bread", undefined],
])("keeps the whole of a line that a title can't say: %s", (line, text) => {
  // The bullet is put in front here and must not come back in the text. The list with one element
  // also checks that a line gives exactly one task.
  expect(parseTaskLines(`- ${line}`).map((task) => task.text)).toEqual([text]);
});

it("gives a task the addresses and footnotes that its line has elsewhere in the note", async () => {
  const text = "- Read [it][1]\n\n[1]: https://a.org\n";
  const { data } = await openTestVault({ "Diary.md": noteText("d", "Diary", text) });
  const view = openMarkedEditor(text, editorSourceNoteId.of("d"), editorVault.of(data));
  // The range ends at the first line break, so the definition of [1] lies outside it and has to be
  // fetched from the rest of the note.
  await convertLinesToTasks(data, { view, range: { from: 0, to: text.indexOf("\n") } });
  const [task] = data.listFilesOfType("task");
  expect((await data.get(task!.id))?.content).toBe("Read [it][1]\n\n[1]: https://a.org");
  await data.shutdown();
});

// Three lines give three tasks, and each meets another fate: the first is left alone, the second
// is changed and the third is linked from another note. Only the first may go when undo brings the
// lines back.
it("takes the tasks along when undo brings their lines back, but none that was changed or linked since", async () => {
  const text = "Call Ann\nWrite Bob\nSee Cleo";
  const { data } = await openTestVault({ "Diary.md": noteText("d", "Diary", text), "Plan.md": noteText("p", "Plan") });
  const { view, undo } = openNote(data, text);
  const { ids } = (await convertLinesToTasks(data, { view, range: { from: 0, to: text.length } })) as {
    ids: readonly string[];
  };
  // Saves the note with its new links. These don't count as a use of the tasks: "Call Ann" still
  // goes to the trash.
  await data.update("d", {}, view.state.doc.toString());
  // The ids follow the order of the lines, so this one is "Write Bob".
  await data.update(ids[1]!, { status: "done" });
  await data.update("p", {}, "[[See Cleo]]");
  undo();
  expect(view.state.doc.toString()).toBe(text);
  // The editor has its text back at once, but the tasks are taken back asynchronously. The message
  // marks the end of that, so the lists below are read after it.
  await vi.waitFor(() => expect(document.body.textContent).toContain("2 notes made of this text stayed"));
  expect(data.listFilesOfType("task").map(({ title }) => title)).toEqual(["Write Bob", "See Cleo"]);
  expect(await data.listTrash()).toMatchObject([{ title: "Call Ann" }]);
  await data.shutdown();
});

const plan = { kind: "existing", targetId: "p", targetTitle: "Plan" } as const;

// The last column is what the target holds after undo: null when the note is gone, a text when the
// extracted words were taken out of it, and undefined when they have to stay. In the last case
// "One two" has become "One two, three", so removing it would tear up a line that somebody went on
// writing.
it.each([
  ["a new note", { kind: "new", targetTitle: "New" }, undefined, null],
  ["another note", plan, (body: string) => `Theirs\n\n${body}`, "Theirs\n\nOurs"],
  ["no line that was written on", { ...plan, placement: "bottom" }, () => "Ours\n\nOne two, three", undefined],
] as const)("takes an extracted text out of %s when undo brings it back", async (_, where, revise, left) => {
  const { data } = await openTestVault({
    "Diary.md": noteText("d", "Diary", "One two"),
    "Plan.md": noteText("p", "Plan", "Ours"),
  });
  const { view, undo } = openNote(data, "One two");
  const ports = { data, templates: createTemplates(data), newNoteOptions: () => ({}) };
  // The case is spread last, so that its placement "bottom" replaces "top".
  const destination = { heading: null, placement: "top", replaceWithLink: true, ...where } as const;
  const request = { view, sourceNoteId: "d", range: { from: 0, to: 7 }, selectedText: "One two", destination };
  const { targetId } = await performSelectionExtraction(ports, request);
  // Makes sure that the words arrived, as otherwise their absence after undo would prove nothing.
  expect((await data.get(targetId))?.content).toContain("One two");
  if (revise) await data.reviseNote(targetId, "test", (body) => ({ body: revise(body) }));
  undo();
  expect(view.state.doc.toString()).toBe("One two");
  if (left === undefined) {
    await vi.waitFor(() => expect(document.body.textContent).toContain("The text also stays in “Plan”"));
    // Waiting for the message first matters: before it, the words would be there even if undo were
    // still about to remove them.
    expect((await data.get(targetId))?.content).toContain("One two, three");
  } else await vi.waitFor(async () => expect((await data.get(targetId))?.content.trim() ?? null).toBe(left));
  await data.shutdown();
});

it("takes along the footnotes that a column has at the end of its note", async () => {
  const { data } = await openTestVault({ "Diary.md": noteText("d", "Diary"), "Plan.md": noteText("p", "Plan") });
  // Stands for a column whose editor shows "One[^1]" while its whole text also has the footnote.
  // The target must end up with that whole text, though the selection covers seven characters
  // without the definition.
  const part = { text: () => "One[^1]\n\n[^1]: two", undo: null, from: () => 0 };
  const view = openMarkedEditor("One[^1]", editorSourceNoteId.of("d"), editorVault.of(data), editorNotePart.of(part));
  const destination = { ...plan, heading: null, placement: "top", replaceWithLink: true } as const;
  await performSelectionExtraction(
    { data, templates: createTemplates(data), newNoteOptions: () => ({}) },
    { view, sourceNoteId: "d", range: { from: 0, to: 7 }, selectedText: "One[^1]", destination },
  );
  expect((await data.get("p"))?.content.trim()).toBe(part.text());
  await data.shutdown();
});

// The numbers are the range that is taken out, with line breaks or blanks at its edges: 0 to 4 is
// "One" with its line end, 3 to 7 is a line break and "Two", and 3 to 8 is "two" with a blank on
// both sides. The link replaces the words alone, so these edges have to be there afterwards.
it.each([
  ["a whole line with its end", "One\nTwo", 0, 4, "[[Plan]]\nTwo"],
  ["the line below the caret", "One\nTwo\nThree", 3, 7, "One\n[[Plan]]\nThree"],
  ["a word with its blanks", "One two three", 3, 8, "One [[Plan]] three"],
])("leaves the link apart from the words around it: %s", async (_, text, from, to, expected) => {
  const { data } = await openTestVault({ "Diary.md": noteText("d", "Diary", text), "Plan.md": noteText("p", "Plan") });
  const view = openMarkedEditor(text, editorSourceNoteId.of("d"), editorVault.of(data));
  const destination = { ...plan, heading: null, placement: "top", replaceWithLink: true } as const;
  await performSelectionExtraction(
    { data, templates: createTemplates(data), newNoteOptions: () => ({}) },
    { view, sourceNoteId: "d", range: { from, to }, selectedText: text.slice(from, to), destination },
  );
  expect(view.state.doc.toString()).toBe(expected);
  await data.shutdown();
});
