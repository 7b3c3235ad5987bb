// @vitest-environment happy-dom
import type { Extension } from "@codemirror/state";
import { EditorView, tooltips } from "@codemirror/view";
import { afterEach, expect, it, vi } from "vitest";
import { kitEntries } from "../entries/menus";
import { editorSourceNoteId, editorTagInputMode, editorVault } from "../state-values";
import { openMarkedEditor, readMarked, vaultWith } from "../test-editor";
import { parseDatePhrase } from "./date-phrases";
import { parseFragmentQuery } from "./fragment-items";
import { routeKeyToMenus } from "./menu-host";
import { matchPropertyTokenTrigger } from "./property-token-trigger";
import { matchTagTrigger } from "./tag-menu";
import { filterWikilinkItems } from "./wikilink-search";
import { matchWikilinkTrigger } from "./wikilink-trigger";

/**
 * The menus under test, with the key handling in front that `press` reaches through
 * `routeKeyToMenus`.
 */
const { menuKeys, wikilinkMenu, tagMenu, mentionMenu, dateMenu } = kitEntries;
const menus = [menuKeys, wikilinkMenu, tagMenu, mentionMenu, dateMenu] as Extension[];

/**
 * Two notes share the title "Plan", so a link needs the folder to tell them apart. `lastModified`
 * grows by a minute per note, which makes the "Plan" in `work` newer than the one in `home`. The
 * spread comes last, so a note's own fields win over the defaults.
 */
const notes = [
  { id: "a", title: "Plan", subdir: "home", content: "# Aims\n\nSome words\n\n## More aims" },
  { id: "b", title: "Plan", subdir: "work", content: "" },
  { id: "c", title: "Planet", subdir: "", content: "" },
  { id: "d", title: "Plan secrets", subdir: "", private: true, content: "" },
].map((note, index) => ({
  type: "note",
  filename: `${note.title}.md`,
  tags: ["garden"],
  lastModified: index * 60_000,
  ...note,
}));

/** What the next editor works on. */
let vault = editorVault.of(null);

/**
 * Sets the shared `vault` that `openEditor` reads, so a test has to call this first; without it
 * the editor works with a null vault. The parts come back so that a test can look at the
 * `ensureBlockAnchor` mock.
 */
function openVault() {
  const parts = {
    listFiles: () => notes,
    listAssets: async () => [
      { path: "in/p.png", subdir: "in", filename: "p.png", extension: "png", lastModified: 0 },
      { path: "in/Bill #1.pdf", subdir: "in", filename: "Bill #1.pdf", extension: "pdf", lastModified: 0 },
    ],
    // "Plan" gives two notes here, "Planet" one. That is how a link finds out that a bare title is
    // ambiguous.
    resolveAllForTitle: (title: string) => notes.filter((note) => note.title === title),
    getFile: (id: string) => notes.find((note) => note.id === id),
    get: async (id: string) => notes.find((note) => note.id === id) ?? null,
    ensureBlockAnchor: vi.fn(async () => "newanchor"),
    getSourceGeneration: () => 1,
    getLinkText: () => null,
    shownPlaceOf: (_: string, folder: string) => folder,
    setLinkBindingNoteTarget: async () => {},
  };
  vault = editorVault.of(vaultWith(parts));
  return parts;
}

// Menus are looked up in the whole document, so one left over from a test would count as a row in
// the next.
afterEach(() => {
  vi.useRealTimers();
  vault = editorVault.of(null);
  document.body.replaceChildren();
});

type View = ReturnType<typeof openMarkedEditor>;

function openEditor(marked: string, ...extensions: Extension[]): View {
  const view = openMarkedEditor(marked, menus, tooltips(), vault, extensions);
  // This document reports a new selection while the editor still makes it.
  view.focus = () => {};
  return view;
}

/**
 * One transaction per letter, since the menus follow the text as it grows. These dispatches go
 * past the input handlers, so what a handler does to typed text doesn't show here.
 */
function type(view: View, text: string): void {
  for (const letter of text) view.dispatch(view.state.replaceSelection(letter), { userEvent: "input.type" });
}

/**
 * Gives the menus' answer without sending the key to the editor. Null means that no menu wanted
 * the key, so it would be left to the editor.
 */
function press(view: View, key: string) {
  return routeKeyToMenus(view, new KeyboardEvent("keydown", { key }));
}

const rows = (selector: string) => Array.from(document.querySelectorAll(selector), (row) => row.textContent);
const TITLES = ".cm-wikilink-menu .cm-wikilink-menu-title";

// The private "Plan secrets" begins with the typed word, too, but the expected list leaves it out.
it("links to the chosen note, told from its namesake by its folder", async () => {
  openVault();
  const view = openEditor("see |.");
  type(view, "[[plan");
  await vi.waitFor(() => expect(rows(TITLES)).toEqual(["Plan", "Plan", "Planet"]));
  // "Planet" lies at the top of the vault and has no folder to show, so three rows give two paths.
  // The newer "Plan" stands first, and one ArrowDown leads to the one in `home`.
  expect(rows(".cm-wikilink-menu-path")).toEqual(["work", "home", ""].filter(Boolean));
  expect(press(view, "ArrowDown")).toBe("handled");
  // Somebody else writes in the same note.
  view.dispatch({ changes: { from: 0, insert: "Do " } });
  expect(press(view, "Enter")).toBe("selected");
  // The insertion moved the typed link by three characters after the menu had opened, and the
  // choice still has to replace exactly `[[plan`. The blank comes with the choice.
  expect(readMarked(view)).toBe("Do see [[home/Plan]] |.");
  expect(document.querySelector(".cm-wikilink-menu")).toBeNull();
});

// A plain `#` in the target would begin a heading, as in `Plan#aims`. So the target has `%23` in
// its place, and the part behind the bar keeps the readable name.
it("links to a file whose name holds a sign of links", async () => {
  openVault();
  const view = openEditor("|");
  type(view, "[[bill");
  await vi.waitFor(() => expect(rows(TITLES)[0]).toBe("Bill #1.pdf"));
  press(view, "Enter");
  expect(readMarked(view)).toBe("[[Bill %231.pdf|Bill #1.pdf]] |");
});

// "an" only lengthens the link that was dismissed, so Enter stays with the editor. Closing it and
// typing a second `[[` is a new trigger.
it("stays away after Escape until another link begins", async () => {
  openVault();
  const view = openEditor("|");
  type(view, "[[pl");
  await vi.waitFor(() => expect(rows(TITLES)).toHaveLength(4));
  expect(press(view, "Escape")).toBe("dismiss");
  type(view, "an");
  expect(press(view, "Enter")).toBeNull();
  type(view, "]] [[");
  await vi.waitFor(() => expect(rows(TITLES).length).toBeGreaterThan(0));
});

// A heading is addressed by its own words, so the mock must not have been called by then. A
// paragraph needs an anchor, which arrives through a promise: the text changes between Enter and
// the answer, and the link must land four characters further on.
it("links to a heading by its words and to a paragraph by an anchor", async () => {
  const { ensureBlockAnchor } = openVault();
  const view = openEditor("|", editorSourceNoteId.of("c"));
  type(view, "[[home/Plan#more");
  await vi.waitFor(() => expect(rows(TITLES)).toEqual(["More aims"]));
  press(view, "Enter");
  await vi.waitFor(() => expect(readMarked(view)).toBe("[[home/Plan#More aims]] |"));
  expect(ensureBlockAnchor).not.toHaveBeenCalled();
  type(view, "[[home/Plan^words");
  await vi.waitFor(() => expect(rows(TITLES)).toEqual(["Some words"]));
  press(view, "Enter");
  // The anchor of a block in the same note would move the text like this.
  view.dispatch({ changes: { from: 0, insert: "new " } });
  await vi.waitFor(() => expect(readMarked(view)).toBe("new [[home/Plan#More aims]] [[home/Plan#^newanchor]] |"));
});

// The choice leaves `[[home/Plan]] ` with its blank at 13 and the caret at 14. A first blank typed
// there only confirms the one present, so "  x" ends with two blanks, not three. A comma takes the
// place of the blank, and a letter goes behind it.
it.each([
  [" at noon", "[[home/Plan]] at noon|"],
  [", then", "[[home/Plan]], then|"],
  ["and", "[[home/Plan]] and|"],
  ["  x", "[[home/Plan]]  x|"],
])("lets one type on behind the link's own blank: %j", async (typed, expected) => {
  openVault();
  const view = openEditor("|");
  type(view, "[[home/plan");
  await vi.waitFor(() => expect(rows(TITLES)[0]).toBe("Plan"));
  press(view, "Enter");
  for (const letter of typed) {
    const { head } = view.state.selection.main;
    const insert = () => view.state.update(view.state.replaceSelection(letter), { userEvent: "input.type" });
    // Does what the editor does with real typing: the first handler that returns true has dealt
    // with the letter, otherwise it goes in as it is.
    const isTaken = view.state.facet(EditorView.inputHandler).some((hear) => hear(view, head, head, letter, insert));
    if (!isTaken) view.dispatch(insert());
  }
  expect(readMarked(view)).toBe(expected);
});

// ArrowUp on the first row wraps round to the last, so Tab takes the new tag and not "garden".
it("offers tags and new ones", async () => {
  openVault();
  const view = openEditor("|\n");
  type(view, "#gar");
  await vi.waitFor(() => expect(rows(".cm-tag-menu-item")).toEqual(["garden", 'Create "#gar"']));
  expect(press(view, "ArrowUp")).toBe("handled");
  press(view, "Tab");
  expect(readMarked(view)).toBe("#gar |\n");
  type(view, "#12");
  // While a menu still loads, its answer to a key could differ, so the test waits for the busy
  // mark to go before it presses one.
  await vi.waitFor(() => expect(document.querySelector("[aria-busy]")).toBeNull());
  expect(press(view, "Enter"), "A number is no tag, so the line ends").toBeNull();
  type(view, " (@ann");
  expect(rows(".cm-mention-menu-item")).toEqual(['Create "@ann"']);
  await vi.waitFor(() => expect(document.querySelector("[aria-busy]")).toBeNull());
  press(view, "Tab");
  expect(readMarked(view)).toBe("#gar #12 (@ann |\n");
});

// A full match leaves no "Create" row. Enter corrects the letter case but still returns null, so
// the line break isn't lost. Only after ArrowDown does Enter choose the row, which adds the blank.
it("leaves Enter to the line where a name is typed in full, in the letter case that the vault has it in", async () => {
  openVault();
  const view = openEditor("|\n");
  type(view, "#Garden");
  await vi.waitFor(() => expect(rows(".cm-tag-menu-item")).toEqual(["garden"]));
  expect(press(view, "Enter")).toBeNull();
  expect(readMarked(view)).toBe("#garden|\n");
  expect(press(view, "ArrowDown")).toBe("handled");
  expect(press(view, "Enter")).toBe("selected");
  expect(readMarked(view)).toBe("#garden |\n");
  type(view, "@new");
  await vi.waitFor(() => expect(document.querySelector("[aria-busy]")).toBeNull());
  expect(press(view, "Enter")).toBeNull();
});

// The clock is faked before the phrase is parsed, so "tomorrow" counts from 4 March. A second is
// well over the menu's pause of 350 ms. Enter is refused before and after it, as nobody has moved
// into the menu.
it("writes a date for its phrase only when the person pauses, and asks for it", () => {
  vi.useFakeTimers({ now: new Date(2026, 2, 4, 15) });
  const view = openEditor("|");
  type(view, "call tomorrow");
  expect(press(view, "Enter")).toBeNull();
  vi.advanceTimersByTime(1000);
  expect(press(view, "Enter")).toBeNull();
  expect(press(view, "Tab")).toBe("selected");
  expect(readMarked(view)).toBe("call 5 Mar 2026|");
  // "#today" fits both the tag menu and the date phrase, because a phrase may follow any sign but
  // a letter, a digit or an underscore.
  type(view, " #today");
  vi.advanceTimersByTime(1000);
  expect(document.querySelectorAll(".cm-tooltip"), "One menu at a time").toHaveLength(1);
});

// 4 March 2026 is a Wednesday, so "next wednesday" and "last wed" lie a full week away. February
// 30 rolls over into March and is refused. Counts have at most three digits, a year needs a blank
// before it, and months are written in full or with three letters, which rules out "sept".
it.each([
  ["day after Tomorrow", "2026-03-05"],
  ["next wednesday", "2026-03-11"],
  ["last wed", "2026-02-25"],
  ["in 1 month", "2026-04-04"],
  ["0 days ago", "2026-03-04"],
  ["March 5, 2027", "2027-03-05"],
  ["29 feb 2028", "2028-02-29"],
  ["February 30", null],
  ["in 1000 days", null],
  ["March 5,2027", null],
  ["sept 1", null],
])("reads %j as a date", (text, expected) => {
  const date = parseDatePhrase(text, new Date(2026, 2, 4, 15))?.date;
  const pad = (part: number) => String(part).padStart(2, "0");
  // Built from the local parts, since `toISOString` converts to UTC and could name the day before.
  expect(date ? `${date.getFullYear()}-${pad(date.getMonth() + 1)}-${pad(date.getDate())}` : null).toBe(expected);
});

// A `#` that marks a heading, stands inside a word, in code or in an open link begins no tag.
it.each([
  ["#|", { from: 0, query: "" }],
  ["# |", null],
  ["#| Title", null],
  ["# Title #über|", { from: 8, query: "über" }],
  ["a#b|", null],
  ["`#b|`", null],
  ["[[Plan #b|", null],
])("finds a tag in %j", (text, expected) => {
  expect(matchTagTrigger(openMarkedEditor(text).state)).toEqual(expected);
});

// No `#` is needed in this mode: the match begins at the word itself, at 6.
it("takes any word for a tag where only tags are typed", () => {
  const { state } = openMarkedEditor("#home wo|", editorTagInputMode.of(true));
  expect(matchTagTrigger(state)).toEqual({ from: 6, query: "wo" });
});

// `from` is the place of the brackets, at 3; the `!` before them only sets `embed`.
it.each([
  ["a ![[b|", { from: 3, query: "b", embed: true }],
  ["[[a]]|", null],
  ["[[a|b]]", null],
  ["```\n[[a|", null],
])("finds a link in %j", (text, expected) => {
  expect(matchWikilinkTrigger(openMarkedEditor(text).state)).toEqual(expected);
});

// One backslash escapes the brace. Two escape each other, so the brace at 4 counts again.
it("finds a property, and parts of a note", () => {
  expect(matchPropertyTokenTrigger(openMarkedEditor("a {=st|").state)).toEqual({ from: 2, query: "st" });
  expect(matchPropertyTokenTrigger(openMarkedEditor("a \\{=st|").state)).toBeNull();
  expect(matchPropertyTokenTrigger(openMarkedEditor("a \\\\{=st|").state)).toEqual({ from: 4, query: "st" });
  expect(parseFragmentQuery("Plan#^x")).toEqual({ noteQuery: "Plan", blockQuery: "x", scope: "blocks" });
  expect(parseFragmentQuery("Plan# x")).toEqual({ noteQuery: "Plan", blockQuery: "x", scope: "headings" });
  expect(parseFragmentQuery("#x")).toBeNull();
});

// The whole title comes first, then a title that begins with the word, then one that holds it;
// "Other" fits only by its folder.
it("finds notes by words of title and folder, whatever their accents", () => {
  const list = ["Other", "Über uns", "uber", "A uber b"].map((title, index) => ({
    id: String(index),
    title,
    kind: "note" as const,
    subdir: index === 0 ? "uber" : "",
  }));
  expect(filterWikilinkItems(list, "UBER").map(({ title }) => title)).toEqual([
    "uber",
    "Über uns",
    "A uber b",
    "Other",
  ]);
});
