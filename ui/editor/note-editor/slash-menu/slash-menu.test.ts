// @vitest-environment happy-dom
import { undo } from "@codemirror/commands";
import type { EditorView } from "@codemirror/view";
import { afterEach, expect, it, vi } from "vitest";
import { type EditorServices, installEditorServices } from "../../kit/services";
import { slashCommandConfig } from "../../kit/state-values";
import { openMarkedEditor, readMarked } from "../../kit/test-editor";
import { setBlockFormat } from "./block-formats";
import { runSlashCommand } from "./slash-actions";
import { createSlashMenu } from "./slash-menu";
import { insertTemplateAtCaret } from "./template-insertion";

// This document tells of selections while they are made; a browser does so afterwards.
document.addEventListener("selectionchange", (event) => event.stopImmediatePropagation());

let restore = () => {};
afterEach(() => {
  restore();
  document.body.replaceChildren();
});
const install = (services: EditorServices) => {
  restore = installEditorServices(services);
};
const labels = (menu: { readonly dom: HTMLElement }) =>
  [...menu.dom.querySelectorAll(".cm-slash-menu-item")].map((row) => row.firstChild?.textContent);
const key = (name: string) => new KeyboardEvent("keydown", { key: name });

it("narrows to what is typed, and runs the chosen command in place of it", () => {
  const view = openMarkedEditor("Plan /head|");
  const menu = createSlashMenu(view, 5, "head");
  expect(labels(menu)).toEqual(["Heading 1", "Heading 2", "Heading 3", "Heading 4", "Heading 5"]);
  menu.keydown(key("ArrowUp"));
  menu.update("heading 2");
  expect(menu.dom.querySelector('[aria-selected="true"]')?.textContent).toContain("Heading 2");
  expect(menu.keydown(key("Enter"))).toBe("selected");
  expect(readMarked(view)).toBe("## Plan |");
  menu.update("nothing");
  expect(menu.dom.textContent).toBe("No matches");
  expect(menu.keydown(key("Enter"))).toBeNull();
});

it("offers only what the editor and the application can do", () => {
  const apply = vi.fn(() => false);
  const view = openMarkedEditor(
    "/|",
    slashCommandConfig.of({ commandIds: ["lock-note", "paragraph", "table"], apply }),
  );
  const menu = createSlashMenu(view, 0, "");
  expect(labels(menu)).toEqual(["Paragraph", "Table"]);
  install({ slashActions: { "lock-note": () => {} } });
  menu.update("");
  expect(labels(menu)).toEqual(["Paragraph", "Table", "Lock note…"]);
  menu.keydown(key("Enter"));
  expect(apply).toHaveBeenCalledOnce();
  expect(readMarked(view)).toBe("|");
});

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
  const resolveAndApply = async () => ({ applied: true, fields: {}, body: "Dear ,\nbye", cursorOffset: 5 });
  install({
    templates: { listTemplates: async () => [{ id: "t", title: "Letter" }], resolveAndApply },
    pickItem: async (items) => items[0] ?? null,
  });
  const view = openMarkedEditor("a /template|");
  await insertTemplateAtCaret(view, 2);
  expect(readMarked(view)).toBe("a Dear |,\nbye");
});

it("takes a format back in one step", async () => {
  const { history } = await import("@codemirror/commands");
  const view = openMarkedEditor("Plan|", history());
  expect(runSlashCommand(view, { id: "heading-1", label: "Heading 1", shortcut: "/1", value: 1 })).toBe(true);
  undo(view as EditorView);
  expect(readMarked(view)).toBe("Plan|");
});
