// @vitest-environment happy-dom
import { undo } from "@codemirror/commands";
import type { EditorView } from "@codemirror/view";
import { afterEach, expect, it, vi } from "vitest";
import { createTemplates } from "../../../note-actions/templates";
import { openTestVault } from "../../../vault/data-layer/test-vault";
import { type EditorServices, installEditorServices } from "../../kit/services";
import { editorSourceNoteId, editorVault, slashCommandConfig } from "../../kit/state-values";
import { openMarkedEditor, readMarked } from "../../kit/test-editor";
import { setBlockFormat } from "./block-formats";
import { runSlashCommand } from "./slash-actions";
import { createSlashMenu } from "./slash-menu";
import { insertTemplateAtCaret } from "./template-insertion";

// This document tells of selections while they are made; a browser does so afterwards.
document.addEventListener("selectionchange", (event) => event.stopImmediatePropagation());

/**
 * Holds the undoing of the latest `install` only, so a test should install its services once.
 */
let restore = () => {};
afterEach(() => {
  restore();
  document.body.replaceChildren();
});
const install = (services: EditorServices) => {
  restore = installEditorServices(services);
};
/**
 * Reads just the first child of each row, which is the label, and leaves out whatever else the row
 * shows.
 */
const labels = (menu: { readonly dom: HTMLElement }) =>
  [...menu.dom.querySelectorAll(".cm-slash-menu-item")].map((row) => row.firstChild?.textContent);
const key = (name: string) => new KeyboardEvent("keydown", { key: name });

// The menu is told that the slash is at offset 5. Choosing removes the text from there to the
// caret, so "Plan " keeps its blank and becomes "## Plan ".
it("narrows to what is typed, and runs the chosen command in place of it", () => {
  const view = openMarkedEditor("Plan /head|");
  const menu = createSlashMenu(view, 5, "head");
  expect(labels(menu)).toEqual(["Heading 1", "Heading 2", "Heading 3", "Heading 4", "Heading 5"]);
  // Moves the selection off the first row, so that the next update must bring it back to a row
  // that still exists.
  menu.keydown(key("ArrowUp"));
  menu.update("heading 2");
  expect(menu.dom.querySelector('[aria-selected="true"]')?.textContent).toContain("Heading 2");
  expect(menu.keydown(key("Enter"))).toBe("selected");
  expect(readMarked(view)).toBe("## Plan |");
  menu.update("nothing");
  expect(menu.dom.textContent).toBe("No matches");
  // With no row to choose, Enter is not reported as "selected".
  expect(menu.keydown(key("Enter"))).toBeNull();
});

it("offers only what the editor and the application can do", () => {
  // Returning false declines the command, which leaves it to the built-in handling.
  const apply = vi.fn(() => false);
  const view = openMarkedEditor(
    "/|",
    slashCommandConfig.of({ commandIds: ["lock-note", "paragraph", "table"], apply }),
  );
  const menu = createSlashMenu(view, 0, "");
  // "lock-note" is allowed by the ids but has no built-in action, so it appears only once the
  // application supplies one below. The rows follow the catalog's order, not that of `commandIds`.
  expect(labels(menu)).toEqual(["Paragraph", "Table"]);
  install({ slashActions: { "lock-note": () => {} } });
  menu.update("");
  expect(labels(menu)).toEqual(["Paragraph", "Table", "Lock note…"]);
  menu.keydown(key("Enter"));
  expect(apply).toHaveBeenCalledOnce();
  expect(readMarked(view)).toBe("|");
});

// The caret keeps its place among the words, not its column: in "## a|b" it is at 4 and the words
// begin at 3, so it ends at 1 in "ab".
it.each([
  ["- [ ] Tent|", 2, "## Tent|"],
  ["> # Tent|", "bullet", "> - Tent|"],
  ["3. Tent\nSo|cks", "numbered", "3. Tent\n4. So|cks"],
  ["## a|b", "paragraph", "a|b"],
  ["x|", "code", "```\nx|\n```"],
  ["- x|", "callout:tip", "> [!tip]\n> x|"],
] as const)("formats %j as %s", (before, format, after) => {
  const view = openMarkedEditor(before);
  setBlockFormat(view, format);
  expect(readMarked(view)).toBe(after);
});

it("puts the caret where a template wants it", async () => {
  // `cursorOffset` counts within the body. The body replaces the text from 2 on, so the caret
  // lands at 2 + 5 = 7, just before the comma.
  const resolveAndApply = async () => ({ applied: true, fields: {}, body: "Dear ,\nbye", cursorOffset: 5 });
  install({
    templates: { listTemplates: async () => [{ id: "t", title: "Letter" }], resolveAndApply },
    pickItem: async (items) => items[0] ?? null,
  });
  const view = openMarkedEditor("a /template|");
  await insertTemplateAtCaret(view, 2);
  expect(readMarked(view)).toBe("a Dear |,\nbye");
});

// Template and note disagree on status and due date, and only the template has a priority. The
// note must keep its own two values and gain just the priority.
it("never writes a template's properties over those of the note", async () => {
  const header = (id: string, fields: string) => `---\nid: ${id}\ntitle: ${id}\ntype: task\n${fields}---\n`;
  const { data } = await openTestVault({
    "t.md": header("t", "template: true\nstatus: todo\npriority: high\ndue: 2026-01-01\n"),
    "n.md": header("n", "status: done\ndue: 2026-06-01\n"),
  });
  // Picks the first template at once, so no picker has to be operated.
  install({ templates: createTemplates(data), pickItem: async (items) => items[0] ?? null });
  await insertTemplateAtCaret(openMarkedEditor("|", editorSourceNoteId.of("n"), editorVault.of(data)), 0);
  expect(await data.get("n")).toMatchObject({ status: "done", due: "2026-06-01", priority: "high" });
});

// Note "n" lies in a shared folder and "m" does not, so only "n" should raise the question. Both
// end up private once the template's text is in.
it("makes a note private with the text of a private template, once its owner agrees that others lose it", async () => {
  const { data } = await openTestVault({
    "t.md": "---\nid: t\ntitle: t\ntemplate: true\nprivate: true\n---\nDear diary",
    "Team/n.md": "---\nid: n\ntitle: n\n---\n",
    "m.md": "---\nid: m\ntitle: m\n---\n",
  });
  const listSharedFolders = async () => ["Team"];
  install({ templates: createTemplates(data), pickItem: async (items) => items[0] ?? null, listSharedFolders });
  // Leave out `button` where no dialog is expected. The result pairs the note's text with whether
  // it is private.
  const insertInto = async (id: string, button?: number) => {
    const view = openMarkedEditor("|", editorSourceNoteId.of(id), editorVault.of(data));
    // Not awaited yet, because the insertion cannot finish until the dialog is answered.
    const inserting = insertTemplateAtCaret(view, 0);
    if (button !== undefined) {
      // The dialog appears only after asynchronous work, so it has to be polled for.
      const dialog = await vi.waitUntil(() => document.querySelector('[role="dialog"]'));
      expect(dialog.textContent).toContain("It is no longer shared");
      dialog.querySelectorAll<HTMLElement>(".auth-modal-footer button")[button]!.click();
    }
    await inserting;
    return [view.state.doc.toString(), data.getFile(id)?.private === true];
  };
  // Button 0 declines and button 1 agrees. Declining comes first because it must leave "n"
  // untouched and still shared, so that the next call asks again.
  expect(await insertInto("n", 0)).toEqual(["", false]);
  expect(await insertInto("n", 1)).toEqual(["Dear diary", true]);
  expect(await insertInto("m")).toEqual(["Dear diary", true]);
});

it("takes a format back in one step", async () => {
  const { history } = await import("@codemirror/commands");
  // `undo` has nothing to take back unless the editor keeps a history.
  const view = openMarkedEditor("Plan|", history());
  expect(runSlashCommand(view, { id: "heading-1", label: "Heading 1", shortcut: "/1", value: 1 })).toBe(true);
  undo(view as EditorView);
  // One undo restores both text and caret, which holds only while `setBlockFormat` makes its
  // change in a single transaction.
  expect(readMarked(view)).toBe("Plan|");
});
