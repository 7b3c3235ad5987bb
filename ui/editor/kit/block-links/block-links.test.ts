// @vitest-environment happy-dom
import { afterEach, expect, it, vi } from "vitest";
import { editUrlAlias } from "../formatting/selection-actions";
import { urlRangeAt } from "../formatting/text-ranges";
import { editorNotePart, editorSourceNoteId, editorVault } from "../state-values";
import { openMarkedEditor, readMarked, vaultWith } from "../test-editor";
import { copyLinkToBlock, linkSelectionToBlock } from "./block-links";
import { BlockPicker, type BlockPickerOptions } from "./block-picker";
import { blockItemsOfNote } from "./block-picker-items";
import type { LinkVault } from "./link-vault";

// Dialogs are looked up in the shared document, so one left behind could be found by the next
// test.
afterEach(() => document.body.replaceChildren());

const notes: Record<string, { title: string; subdir: string; content: string }> = {
  a: { title: "Plan", subdir: "home", content: "# B\n\n## A\n\nwords\n\n- item <!--^=anchored-->" },
  b: { title: "Plan", subdir: "work", content: "" },
};

function fakeVault() {
  const parts = {
    get: async (id: string) => notes[id] ?? null,
    resolveAllForTitle: () => Object.entries(notes).map(([id, { subdir }]) => ({ id, subdir })),
    getLinkText: () => null,
    ensureBlockAnchor: vi.fn(async () => "newanchor"),
  } satisfies LinkVault;
  // The editor's vault is made from the same parts that are returned, so a test can watch the very
  // mock that the editor calls.
  return { ...parts, inEditor: editorVault.of(vaultWith(parts)) };
}

it("copies a link that tells the note from its namesakes", async () => {
  const vault = fakeVault();
  const written: string[] = [];
  const clipboard = { writeText: async (text: string) => void written.push(text) } as Clipboard;
  const view = openMarkedEditor(`${notes["a"]!.content}|`, editorSourceNoteId.of("a"), vault.inEditor);
  const copy = (text: string) => copyLinkToBlock(view, view.state.doc.toString().indexOf(text), { clipboard });
  await copy("## A");
  await copy("item");
  // A heading is linked by its text, and the item already carries an anchor. Only "words" has
  // neither, so it alone may ask for a new one.
  expect(vault.ensureBlockAnchor).not.toHaveBeenCalled();
  await copy("words");
  expect(written).toEqual(["[[home/Plan#A]]", "[[home/Plan#^anchored]]", "[[home/Plan#^newanchor]]"]);
  // Position 4 is the empty line after "# B", which belongs to no block. The next case leaves out
  // the source note instead, which must fail before a block is even looked for.
  await expect(copyLinkToBlock(view, 4, { clipboard })).rejects.toThrow("No addressable block");
  await expect(copyLinkToBlock(openMarkedEditor("a|"), 0)).rejects.toThrow("saved note context");
});

it("finds the block in the note when the editor shows a part of it", async () => {
  const vault = fakeVault();
  const clipboard = { writeText: async () => {} } as unknown as Clipboard;
  const text = notes["a"]!.content;
  // The editor holds "words" alone, while the part says at which offset of the whole note it
  // begins.
  const part = { text: () => text, undo: null, from: () => text.indexOf("words") };
  const view = openMarkedEditor("wo|rds", [editorSourceNoteId.of("a"), editorNotePart.of(part), vault.inEditor]);
  await copyLinkToBlock(view, 0, { clipboard });
  expect(vault.ensureBlockAnchor.mock.calls[0]).toMatchObject(["a", { lineStart: 4 }]);
});

it("makes the selected words a link, wherever they stand by then", async () => {
  const vault = fakeVault();
  const view = openMarkedEditor("see |**the** [plan]\n|please", vault.inEditor);
  view.focus = () => {};
  let options: BlockPickerOptions | undefined;
  linkSelectionToBlock(view, {
    picker: (given) => {
      options = given;
      return { element: document.body, close: () => {}, teardown: () => {} };
    },
  });
  // While the picker is open, the words move by three characters and the selection leaves them. A
  // link placed at the current selection would land at the start of the text.
  view.dispatch({ changes: { from: 0, insert: "Do " }, selection: { anchor: 0 } });
  const [heading] = blockItemsOfNote({ id: "a", ...notes["a"]! });
  options!.onPick(heading!);
  // The alias has lost the asterisks and brackets, the selected line break stays behind the link,
  // and the caret ends right after the closing brackets.
  await vi.waitFor(() => expect(readMarked(view)).toBe("Do see [[home/Plan#B|the plan]]|\nplease"));
});

it("lists blocks below their headings", () => {
  const items = blockItemsOfNote({ id: "a", ...notes["a"]! });
  // A heading names only those above it as context, so "A" shows "B" and not itself. Depth grows
  // with the level of a heading and stays 0 for other blocks.
  expect(items.map(({ label, context, depth, kindLabel }) => [label, context, depth, kindLabel])).toEqual([
    ["B", "", 0, "Heading"],
    ["A", "B", 1, "Heading"],
    ["words", "B / A", 0, "Paragraph"],
    ["item", "B / A", 0, "List item"],
  ]);
});

it("shows what the last query found, and picks by keys", async () => {
  // Each search waits until its finish is called, so the test can let the answers arrive in the
  // wrong order.
  const searches: { query: string; finish: () => void }[] = [];
  const dataModule = {
    ...fakeVault(),
    search: (query: string) =>
      new Promise<{ id: string }[]>((resolve) => {
        searches.push({ query, finish: () => resolve(query === "w" ? [{ id: "b" }] : [{ id: "a" }]) });
      }),
  };
  const onPick = vi.fn();
  const { element } = BlockPicker({ scope: "vault", heading: "Link", initialQuery: "w", dataModule, onPick });
  const search = element.querySelector<HTMLInputElement>(".quimbel-block-picker-search")!;
  expect([search.selectionStart, search.selectionEnd], "What is typed takes its place").toEqual([0, 1]);
  search.value = "plan a";
  search.dispatchEvent(new Event("input"));
  expect(searches.map(({ query }) => query)).toEqual(["w", "plan a"]);
  searches[1]!.finish();
  const rows = () => [...element.querySelectorAll("[role=option]")];
  await vi.waitFor(() => expect(rows().length).toBeGreaterThan(1));
  const shown = rows().length;
  // The answer to "w" arrives after the one to "plan a". It leads to the empty note, so taking it
  // would clear the list; the number of rows must stay.
  searches[0]!.finish();
  await Promise.resolve();
  expect(rows()).toHaveLength(shown);
  search.value = "item";
  search.dispatchEvent(new Event("input"));
  // The rows are read right after the event, with no wait between, so they must come from blocks
  // that are already loaded.
  expect(rows().map((row) => row.textContent)).toEqual(["itemList item · Plan · B / A"]);
  const press = (key: string) => search.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true }));
  // With a single row left, the arrow must not lead away from it before Enter picks.
  press("ArrowDown");
  press("Enter");
  expect(onPick.mock.calls.map(([{ label }]) => label)).toEqual(["item"]);
  expect(element.isConnected).toBe(false);
});

it("picks by an Enter that came before the blocks", async () => {
  const onPick = vi.fn();
  const dataModule = { ...fakeVault(), search: async () => [{ id: "a" }] };
  const { element } = BlockPicker({ scope: "vault", heading: "Link", initialQuery: "item", dataModule, onPick });
  // The search can't have answered yet, as its promise settles later. The key press has to be
  // remembered until there is a row to pick.
  element.querySelector("input")!.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", bubbles: true }));
  await vi.waitFor(() => expect(onPick.mock.calls.map(([{ label }]) => label)).toEqual(["item"]));
});

it("gives an address words that can't break its link", async () => {
  const view = openMarkedEditor("at https://a.example/x(1) now|");
  view.focus = () => {};
  // Position 5 lies within the address, which starts at 3. The range is taken before "Look " is
  // inserted, so the edit has to follow the address as it moves.
  const done = editUrlAlias(view, urlRangeAt(view.state, 5)!);
  view.dispatch({ changes: { from: 0, insert: "Look " } });
  document.querySelector<HTMLInputElement>("input")!.value = "docs [new]|";
  document.querySelector<HTMLElement>('[data-testid="prompt-dialog-confirm"]')!.click();
  await done;
  // Brackets and the bar are gone from the words, and the parentheses of the address are
  // percent-encoded, because a bare ")" could end a Markdown link early.
  expect(view.state.doc.toString()).toBe("Look at [docs new](https://a.example/x%281%29) now");
});
