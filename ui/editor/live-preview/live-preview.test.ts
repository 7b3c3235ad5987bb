// @vitest-environment happy-dom
import { EditorState, type Extension } from "@codemirror/state";
import { EditorView, keymap } from "@codemirror/view";
import { afterEach, expect, it, vi } from "vitest";
import { CALENDAR_MANAGED_START_MARKER } from "../../../shared/calendar/constants";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { installActiveDataLayer } from "../../vault/data-layer/workspace-scope";
import { refreshDecorations } from "../kit/block-widgets";
import { toggleSelectedTasks } from "../kit/commands/lines";
import type { LinkPolicy } from "../kit/contracts/link-policy";
import { findFootnoteReferenceLine, footnoteDefinitionIndex } from "../kit/markdown/footnotes";
import { noteMarkdown } from "../kit/markdown/language";
import { mathMacros } from "../kit/math/math-macros-store";
import { loadMathTypesetter } from "../kit/math/math-typesetter";
import { relativeAssetLinkPath } from "../kit/preview/asset-links";
import { editorLinkPolicy, editorSourceNoteId, editorVault } from "../kit/state-values";
import { structureIndexField } from "../kit/structure/structure-index";
import { vaultWith } from "../kit/test-editor";
import { calloutFoldRange, findEnclosingCallout } from "./callout-lines";
import { habitLogs } from "./habit-logs";
import { inlineDecorations } from "./inline-decorations";
import { lineDecorations } from "./line-decorations";
import { childListFoldRanges, listAncestors } from "./list-guides";
import { collectBlockMath, collectInlineMath, MathWidget, mathEditPosition } from "./math";
import { textDirection } from "./text-direction";
import { toldLines } from "./told-lines";

/**
 * Filled by open and emptied after each test, so that no editor stays in the shared document.body
 * for the next one.
 */
const views: EditorView[] = [];

afterEach(() => {
  // splice(0) empties the list as it hands out the views, so none is destroyed a second time after
  // a later test.
  for (const view of views.splice(0)) view.destroy();
  // Some tests set TZ, which would otherwise shift the hours in those that follow.
  vi.unstubAllEnvs();
});

/** An editor with its caret where the text has a "¦". Without one, the caret stands on an empty last line. */
function open(text: string, ...extensions: Extension[]) {
  // The mark's offset is also the caret's, since only the mark is taken out: "a **b¦**" puts the
  // caret at 5 in "a **b**". Without a mark, the added line break gives the caret a line of its
  // own, where it reveals no source.
  const caret = text.indexOf("¦");
  const doc = caret < 0 ? `${text}\n` : text.replace("¦", "");
  const view = new EditorView({
    parent: document.body,
    state: EditorState.create({
      doc,
      selection: { anchor: caret < 0 ? doc.length : caret },
      extensions: [noteMarkdown, structureIndexField, inlineDecorations, lineDecorations, extensions],
    }),
  });
  views.push(view);
  return view;
}

it("lets lines that begin in Hebrew or Arabic begin at the right, but no code", () => {
  // The signs of a task and a bracket have no direction, so the first letter behind them decides.
  // The first line begins with a Latin letter and stays at the left, although Hebrew follows.
  const view = open("A שלום\n- [x] (שלום) a\nمرحبا\n```\nשלום\n```\n¦", textDirection);
  const fromRight = () => [...view.contentDOM.querySelectorAll('[dir="rtl"]')].map(({ textContent }) => textContent);
  expect(fromRight()).toEqual([" (שלום) a", "مرحبا"]);
  // Taking away "A " leaves a Hebrew letter in front, so the first line joins the two others.
  view.dispatch({ changes: { from: 0, to: 2 } });
  expect(fromRight()).toHaveLength(3);
});

/**
 * The text of the lines as drawn. Empty lines are dropped: the one that open adds, and those whose
 * whole source is hidden, such as a calendar's marker.
 */
function shown(view: EditorView): string[] {
  return [...view.contentDOM.querySelectorAll(".cm-line")].map((line) => line.textContent ?? "").filter(Boolean);
}

// None of these texts has a caret mark, so the caret stands below them and everything is drawn. A
// backslash goes where it escapes a sign, but stays within code, where it is text.
it.each([
  ["formatting", "a **b** _c_ ~~d~~ `e`", "a b c d e"],
  ["a heading", "## Plan", "Plan"],
  ["links", "[[folder/Plan]] [[Plan|it]] [[Plan#Aims]] [web](https://x.org)", "Plan it Plan › Aims web"],
  ["embedded files as links", "hear ![[talk.mp3]], read ![[plan.pdf|the plan]]", "hear talk.mp3, read the plan"],
  ["a highlight with its colour", "==a==<!--quimbel-highlight:#112233--> b", "a b"],
  ["a footnote", "word[^1]", "word1"],
  ["a quote", "> said", "said"],
  ["a callout", "> [!tip] Title", "Title"],
  ["escaped signs", "\\*a\\* \\[b\\] `\\*`", "*a* [b] \\*"],
  ["what a calendar wrote", `${CALENDAR_MANAGED_START_MARKER}\nTime: 9`, "Time: 9"],
  ["code", "`**a**` and ``[[b]]``", "**a** and [[b]]"],
])("draws %s, and its source where the caret is", (_, text, drawn) => {
  expect(shown(open(text))).toEqual([drawn]);
});

// Berlin is an hour ahead of UTC in December, so 18:00Z reads 19:00. An end on the same day shows
// only its time. The end of whole days is exclusive: up to 2 January means that 1 January is the
// last. What is no date stays as written.
it.each([
  ["when an event is", "2026-12-29T18:00:00.000Z — 2026-12-29T20:30:00.000Z", "29 Dec 2026 19:00 — 21:30"],
  ["an event over midnight", "2026-12-29T22:30:00Z — 2026-12-29T23:30:00Z", "29 Dec 2026 23:30 — 30 Dec 2026 00:30"],
  ["the days of an event", "2026-12-30 — 2027-01-02 (all-day; end exclusive)", "30 Dec 2026 — 1 Jan 2027, all day"],
  ["a single day", "2026-12-30 — 2026-12-31 (all-day; end exclusive)", "30 Dec 2026, all day"],
  ["no time", "2026-99-99T18:00Z — soon", "2026-99-99T18:00Z — soon"],
])("shows %s as people read it", (_, time, drawn) => {
  // The expected hours hold in one zone only, so it is set before the editor draws, whatever the
  // machine's own zone is.
  vi.stubEnv("TZ", "Europe/Berlin");
  const text = `${CALENDAR_MANAGED_START_MARKER}\nTime: ${time}\nTimezone: Europe/Berlin`;
  expect(shown(open(text))).toEqual([`Time: ${drawn}`, "Timezone: Europe/Berlin"]);
});

// 14:00Z is 15:00 in Berlin and 09:00 in New York. In the second row, start and end are the same,
// so one time is enough, and New York is still on the day before, so its date is shown too.
it.each([
  ["2026-12-29T14:00:00Z — 2026-12-29T15:00:00Z", "29 Dec 2026 15:00 — 16:00 (09:00 — 10:00 in New York)"],
  ["2026-12-29T02:00:00Z — 2026-12-29T02:00:00Z", "29 Dec 2026 03:00 (28 Dec 2026 21:00 in New York)"],
])("shows the time of an event elsewhere as it is here, with that of its own clocks behind it", (time, drawn) => {
  vi.stubEnv("TZ", "Europe/Berlin");
  const text = `${CALENDAR_MANAGED_START_MARKER}\nTime: ${time}\nTimezone: America/New_York`;
  expect(shown(open(text))[0]).toBe(`Time: ${drawn}`);
});

// Only what the caret touches turns back into source. Other constructs in the same line stay
// drawn, as the second link does in the third row, although both lead to the same note.
it.each([
  ["a **b¦** c **d**", "a **b** c d"],
  ["## Pl¦an", "## Plan"],
  ["[[Plan|i¦t]] [[Plan|it]]", "[[Plan|it]] it"],
  ["¦![[talk.mp3]] [[Plan]]", "![[talk.mp3]] Plan"],
  ["> [!tip] T¦", "> [!tip] T"],
  ["a \\*¦ \\*", "a \\* *"],
  ["- [¦ ] task", "- [ ] task"],
])("shows the source under the caret in %j", (text, drawn) => {
  expect(shown(open(text))).toEqual([drawn]);
});

it("draws a link whose address stands on the next line", () => {
  // The hidden part goes over a line break, yet the break itself stays: two lines are drawn, and
  // the second keeps only what follows the address.
  expect(shown(open("go [there](\nhttps://x.org) now"))).toEqual(["go there", " now"]);
});

it("draws links whose address stands elsewhere, and follows its changes", () => {
  // The first three are the ways to refer to a definition, and its label matches in either case.
  // [b][x] stays text because its definition stands in code, and [sic] has none at all.
  const text = "[a][R] [r][] [r] [b][x] [sic]\n\n```\n[x]: https://code.org\n```\n\n[r]: <https://x.org> 'Title'";
  const view = open(text);
  const addresses = () =>
    [...view.contentDOM.querySelectorAll<HTMLElement>(".cm-md-link")].map((el) => el.dataset.href);
  expect(shown(view)[0]).toBe("a r r [b][x] [sic]");
  expect(addresses()).toEqual(Array(3).fill("https://x.org"));
  const at = text.indexOf("x.org");
  // The edit is in the definition alone, far from the links, which must be drawn again all the
  // same.
  view.dispatch({ changes: { from: at, insert: "y" }, selection: { anchor: at + 1 } });
  expect(addresses()).toEqual(Array(3).fill("https://yx.org"));
  // Without their definition, the three are plain text again, brackets included.
  view.dispatch({ changes: { from: text.indexOf("[r]: "), to: view.state.doc.length } });
  expect(shown(view)[0]).toBe("[a][R] [r][] [r] [b][x] [sic]");
});

it("takes an address of somebody in angle brackets for a mail to them, not for a lost file", () => {
  const links = open("From: Ada <ada@x.org>, <https://x.org>").contentDOM.querySelectorAll<HTMLElement>(".cm-md-link");
  // The address has no scheme in the text; the link adds "mailto:" to it. The web address keeps
  // its own.
  expect(Array.from(links, ({ dataset }) => dataset.href)).toEqual(["mailto:ada@x.org", "https://x.org"]);
});

it("tells words in brackets from links and footnotes", () => {
  const view = open("as [sic] in [[Plan]], [web](https://x.org), [kind](g) and word[^1]");
  expect(Array.from(view.contentDOM.querySelectorAll(".cm-plain-brackets"), (el) => el.textContent)).toEqual(["[sic]"]);
  // "g" is a link by its syntax, but leads to no known file, so it is marked as lost instead of
  // being taken for words in brackets.
  expect(view.contentDOM.querySelector<HTMLElement>(".cm-wikilink--unresolved")?.dataset.lostPath).toBe("g");
});

it("leaves fenced code as it is", () => {
  const view = open("```\n- [ ] a\n> [!tip] b\n## c\n**d**\n```");
  // Five drawn lines are enough to hold the four lines of code, whether or not the fence above
  // them draws any text.
  expect(shown(view).slice(0, 5).join()).toContain("- [ ] a,> [!tip] b,## c,**d**");
  expect(view.contentDOM.querySelector(".cm-task-checkbox, .cm-callout-line, .cm-heading-line")).toBeNull();
});

it("folds a habit's check-ins to a line until the caret is among them", () => {
  // The check-in of 2 May is always there, so an item passed in makes two. It has to bring its own
  // line break.
  const log = (item: string) => `Why\n\n\`\`\`quimbel-habit-completions\nitems:\n${item}  - date: 2026-05-02\n\`\`\``;
  const labels = (view: EditorView) =>
    Array.from(view.contentDOM.querySelectorAll(".cm-habit-log > span"), ({ textContent }) => textContent);
  // Where a note opens, and where one writes on.
  expect(labels(open(`${log("  - date: 2026-05-01\n")}¦`, habitLogs))).toEqual(["2 check-ins"]);
  // With the caret inside a date, the source has to be open for editing, so no folded line is
  // left.
  expect(labels(open(log("  - date: 2026-¦05-01\n"), habitLogs))).toEqual([]);
});

it("ticks the task that a checkbox stands for, also in a callout", () => {
  const view = open("- [X] a\n> [!todo] b\n>     - [ ] c\n\n> - [ ] in a plain quote");
  const boxes = view.contentDOM.querySelectorAll(".cm-task-checkbox");
  // The third task stands in a plain quote, which gets no checkbox; its text stays the same below.
  expect(boxes).toHaveLength(2);
  // querySelectorAll gives a fixed list, so drawing anew after the first press doesn't change what
  // the loop goes through. The first box is unticked, the second ticked.
  for (const box of boxes) box.dispatchEvent(new MouseEvent("mousedown", { bubbles: true, cancelable: true }));
  expect(view.state.doc.toString()).toContain("- [ ] a\n> [!todo] b\n>     - [x] c\n\n> - [ ] in");
});

it("finishes the task note that a line stands for, by its box and by key, and leaves the text as it is", async () => {
  const note = { id: "call", type: "task", title: "Call", status: "todo" };
  const update = vi.fn(async (_: string, fields: object) => void Object.assign(note, fields));
  // Readers get copies, so the note changes through update alone.
  const get = async () => ({ ...note });
  const vault = vaultWith({ resolveTitle: () => "call", getFile: () => ({ ...note }), get, update });
  // The first line is nothing but the link, apart from bold signs and the mark at its end, so its
  // box stands for the note. The second has words of its own and stays an ordinary task.
  const text = "- [ ] **[[Call]]** ^a\n- [ ] [[Call]] and rest";
  const view = open(`¦${text}`, editorVault.of(vault));
  const boxes = () => [...view.contentDOM.querySelectorAll(".cm-task-checkbox")];
  expect(boxes().map(({ classList }) => classList.contains("cm-task-checkbox-linked"))).toEqual([true, false]);
  boxes()[0]!.dispatchEvent(new MouseEvent("mousedown", { bubbles: true, cancelable: true }));
  await vi.waitFor(() => expect(note.status).toBe("done"));
  // The status changed in the vault and not in the text, so the editor has to be told to draw
  // again.
  view.dispatch({ effects: refreshDecorations.of(null) });
  expect(boxes()[0]!.getAttribute("aria-checked")).toBe("true");
  // The caret is still in the first line, so the key's command reaches the same note and sets it
  // back.
  toggleSelectedTasks(view);
  await vi.waitFor(() => expect(note.status).toBe("todo"));
  expect(view.state.doc.toString()).toBe(text);
});

it("indents numbered items by their level, also in a callout, and leaves their numbers text", () => {
  const view = open("10. a\n    2) b\n> [!tip] c\n> 3. d\n\n```\n4. e\n```\n5.f");
  // "4." is code, and "5.f" has no space behind its point, so neither is an item.
  expect([...view.contentDOM.querySelectorAll(".cm-list-number")].map(({ textContent }) => textContent)).toEqual([
    "10.",
    "2)",
    "3.",
  ]);
  const lines = [...view.contentDOM.querySelectorAll<HTMLElement>(".cm-list-line")];
  // Levels count anew within the callout: its item is at 0 again.
  expect(lines.map(({ style }) => style.getPropertyValue("--cm-list-level"))).toEqual(["0", "1", "0"]);
});

it("hides where a link leads from those who may not know", () => {
  // A policy that fails must count as one that forbids.
  const getLinkBehavior = vi.fn(() => {
    throw new Error("no answer");
  });
  const policy = { context: "shared", getLinkBehavior } as unknown as LinkPolicy;
  const view = open("[[Secret|word]]", editorLinkPolicy.of(policy), editorSourceNoteId.of("source"));
  const link = view.contentDOM.querySelector<HTMLElement>(".cm-wikilink-unavailable");
  expect(link?.textContent).toBe("word");
  // The word may be read, but no data attribute may give away "Secret".
  expect(Object.keys(link?.dataset ?? {})).toEqual([]);
});

it("knows the innermost callout around a line, and where it ends", () => {
  const { state } = open("> [!tip] a\n>> [!bug] b\n>> c\n> d\ne");
  const at = (text: string) => state.doc.toString().indexOf(text);
  expect(findEnclosingCallout(state, at("c"))).toMatchObject({ header: { type: "bug" }, to: at("c") + 1 });
  expect(findEnclosingCallout(state, at("d"))).toMatchObject({ header: { type: "tip" }, to: at("d") + 1 });
  // The line has no quote sign, so it is outside, although no empty line parts it from the
  // callout.
  expect(findEnclosingCallout(state, at("e"))).toBeNull();
  // The fold begins behind the title, which stays in view, and takes in the inner callout.
  expect(calloutFoldRange(state, 0)).toEqual({ from: at("a") + 1, to: at("d") + 1 });
});

it("finds the items above an item, and what folds below its children", () => {
  const { state } = open("- a\n    - b\n        - c\n        - d\n    - e\ntext\n    - f");
  expect(listAncestors(state, 4).map(({ lineNumber }) => lineNumber)).toEqual([1, 2]);
  expect(listAncestors(state, 7)).toEqual([]);
  // Of the two children, only "b" has items below it. The range starts with the line break, so its
  // own line stays.
  expect(childListFoldRanges(state, 0).map(({ from, to }) => state.sliceDoc(from, to))).toEqual([
    "\n        - c\n        - d",
  ]);
});

it("reads formulas in text, blocks, quotes and code", () => {
  const quoted = "> $$\n> d\n> $$\n> $e$";
  const view = open(
    `$a$ and $$b$$\n\n$$\nc\n$$\n\n${quoted}\n\n\`\`\`math\nf\n\`\`\`\n\n- $$g$$\n\nThe sum\n$$h\n$$\nof $$i\n$$, too`,
  );
  const { state } = view;
  const summary = ({ source, display, block }: { source: string; display: boolean; block: boolean }) =>
    `${source}${display ? " display" : ""}${block ? " block" : ""}`;
  // Only the first two matter here; formulas further down may be found as inline ones too.
  expect(collectInlineMath(view).map(summary).slice(0, 2)).toEqual(["a", "b display"]);
  // "d" and "g" stand behind a quote or list sign and "i" has text around it, so none of them is a
  // block. "h" has its lines to itself and becomes one.
  const blocks = ["c display block", "d display", "e", "f display block", "g display", "h display block", "i display"];
  expect(collectBlockMath(state).map(summary)).toEqual(blocks);
  expect(state.sliceDoc(mathEditPosition(state, state.doc.toString().indexOf("```math"))).startsWith("f")).toBe(true);
});

it("jumps between a footnote and its first explanation outside code", () => {
  const { doc } = open("```\n[^a]: code\n```\nb[^a]\n[^a]: first\n[^a]: second").state;
  expect(footnoteDefinitionIndex(doc).get("a")).toBe(4);
  expect(findFootnoteReferenceLine(doc, "a")).toBe(3);
  // A jump ends right before the mark, which leads back at once. Within it, the caret changes it.
  const marks = (text: string) => open(text).contentDOM.querySelectorAll(".cm-footnote-backref").length;
  expect([marks("b[^a]\n¦[^a]: first"), marks("b[^a]\n[^¦a]: first")]).toEqual([1, 0]);
});

// A leading "./" and the query go, and %20 becomes a space. Addresses with a host give null, as do
// a broken escape such as %E0 and a name without an extension.
it.each([
  ["./img/a%20b.png?v=2", "img/a b.png"],
  ["https://x.org/a.png", null],
  ["x.org/a.png", null],
  ["//x/a.png", null],
  ["a%E0.png", null],
  ["notes", null],
])("reads the link %j as the file %j", (destination, path) => {
  expect(relativeAssetLinkPath(destination)).toBe(path);
});

it("leaves the text alone when a key is pressed on the button that copies code", () => {
  const indent = vi.fn(() => true);
  const view = open("```js\nlet a;\n```", keymap.of([{ key: "Tab", run: indent }]));
  const press = (element: Element) =>
    element.dispatchEvent(new KeyboardEvent("keydown", { key: "Tab", bubbles: true, cancelable: true }));
  press(view.contentDOM.querySelector(".cm-code-copy")!);
  expect(indent).not.toHaveBeenCalled();
  // The same key works in the text, which shows that the binding is alive and that the button held
  // the first press back.
  press(view.contentDOM);
  expect(indent).toHaveBeenCalledOnce();
});

it("sets a formula anew in a vault without the macros of the last one", async () => {
  // Without the typesetter, a widget shows its bare source and the macros would make no
  // difference.
  await loadMathTypesetter();
  const view = open("");
  const stop = mathMacros.subscribe(() => {});
  const drawnIn = async (macros: string) => {
    const data = {
      readFile: async () => new TextEncoder().encode(macros),
      setWorkspaceContext() {},
      getPersonalPluginVaultIdentity: () => macros,
    };
    installActiveDataLayer(data as unknown as VaultDataLayer);
    await mathMacros.settle();
    // Both widgets have the same source, so a result kept from the first vault would show 42 in
    // the second as well.
    return new MathWidget("\\own", false, false).toDOM(view).textContent;
  };
  // The array awaits its items in order, so the second vault comes only after the first formula is
  // drawn.
  const texts = [await drawnIn("\\newcommand{\\own}{42}"), await drawnIn("")];
  stop();
  installActiveDataLayer(null);
  expect(texts.map((text) => text.includes("42"))).toEqual([true, false]);
});

it("tells what its lines are: headings, quotes, items of lists, and tasks by their words", () => {
  const text = "Words\n# A\n- one\n    - [ ] **two**\n* ## B\n\n> said\n\n---\n```\n# no\n- no\n```";
  const { contentDOM } = open(text, toldLines);
  const told = [
    ...contentDOM.querySelectorAll('[role="heading"], [role="blockquote"], [role="checkbox"], .cm-list-item'),
  ];
  // An element without a role counts as an item, and a label wins over the text. Elements come in
  // document order, so a task's line precedes the checkbox inside it.
  const describe = (element: Element) => {
    const [role, level, label] = ["role", "aria-level", "aria-label"].map((name) => element.getAttribute(name) ?? "");
    return [role || "item", level, label || element.textContent?.trim()].filter(Boolean).join(" ");
  };
  expect(told.map(describe)).toEqual([
    "heading 1 A",
    "item one",
    "item two",
    "checkbox two",
    "item * B",
    "heading 2 B",
    "blockquote said",
  ]);
});
