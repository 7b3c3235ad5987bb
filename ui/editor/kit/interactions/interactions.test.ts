// @vitest-environment happy-dom
import type { EditorView } from "@codemirror/view";
import { afterEach, expect, it, onTestFinished, vi } from "vitest";
import { shellActions } from "../../../records/workspace/shell-actions";
import { noteText, openTestVault } from "../../../vault/data-layer/test-vault";
import { installActiveDataLayer } from "../../../vault/data-layer/workspace-scope";
import { createEditor } from "../../note-editor/create-editor";
import { findBoardFile, followLinks } from "./follow-links";
import { editLinkAlias, findLinkAtElement } from "./link-alias";
import { createHoverWikilinkCallback, linkHoverTarget } from "./link-hover";
import { normalizePdfAnnotation, parsePdfAnnotationLink } from "./pdf-annotations";
import { installPreviewInteractions } from "./preview-interactions";
import { reconnectLink } from "./reconnect-link";

// Registered before any editor exists, so it runs ahead of the listener that CodeMirror puts on
// the document and keeps the event from it. The browser selection then can't move the cursor that
// a test has set.
document.addEventListener("selectionchange", (event) => event.stopImmediatePropagation());
// The tests look elements up in the whole document, so anything left behind would be found first
// by the next one.
afterEach(() => document.body.replaceChildren());

/**
 * Opens an editor and records the link and tag events that reach its element, in order, as pairs
 * of type and detail.
 */
function open(content: string, noteId?: string) {
  const editor = createEditor({ el: document.body, vault: null, content: `${content}\n`, ...(noteId && { noteId }) });
  onTestFinished(() => editor.destroy());
  const heard: [string, unknown][] = [];
  for (const type of ["wikilinkClick", "tagClick"]) {
    editor.getView().dom.addEventListener(type, (event) => heard.push([type, (event as CustomEvent).detail]));
  }
  // Puts the cursor on the empty last line, away from what a test presses. For "[[A]]", five
  // characters long, that is position 6, behind the added line break.
  editor.setSelectionPositions({ anchor: content.length + 1, head: content.length + 1 });
  return { ...editor, heard };
}

/**
 * Tells whether the press was handled: dispatchEvent returns false once a listener has called
 * preventDefault, and the negation turns that into true. Only the first element that matches is
 * pressed.
 */
function press(selector: string, init: MouseEventInit = {}): boolean {
  const element = document.querySelector(selector)!;
  return !element.dispatchEvent(new MouseEvent("mousedown", { bubbles: true, cancelable: true, ...init }));
}

it("tells the page which note, heading or tag was pressed", () => {
  const { heard } = open("see [[Trip#Packing]] and #travel", "n1");
  // A link takes the right button too, while a tag leaves it alone. Of the three presses two are
  // therefore heard, the link first and then the tag, which is the order that the destructuring
  // below counts on.
  expect(press(".cm-wikilink", { button: 2 })).toBe(true);
  expect(press(".cm-tag-pill", { button: 2 })).toBe(false);
  expect(press(".cm-tag-pill")).toBe(true);
  const [[, link], tag] = heard as [[string, object], unknown];
  expect(link).toMatchObject({ target: "Trip#Packing", heading: "Packing", sourceNoteId: "n1" });
  expect(tag).toEqual(["tagClick", "#travel"]);
});

it("leaves presses in an editor inside this one to that editor", () => {
  const { heard, getView } = open("[[A]]");
  const inner = document.createElement("div");
  inner.className = "cm-editor";
  // Appending moves the drawn links instead of copying them. The same element now has the inner
  // element as its nearest .cm-editor, although its events still bubble through the outer one.
  inner.append(...document.querySelectorAll(".cm-wikilink"));
  getView().dom.append(inner);
  expect(press(".cm-wikilink")).toBe(false);
  expect(heard).toEqual([]);
});

// Between two words one of the two blanks stays, so that the words don't run together; at the end
// of a line the blank before the tag goes with it. The third tag is drawn as part of a table,
// where the press must change nothing.
it.each([
  ["a #tag b", "a b\n"],
  ["a #tag", "a\n"],
  ["| x #tag |\n| - |", "| x #tag |\n| - |\n"],
])("deletes a tag with one of its blanks: %s", (content, expected) => {
  // The same press is made twice, first while the editor is read-only, when the text must stay as
  // it was.
  const { getContent, setReadOnly } = open(content);
  setReadOnly(true);
  press(".cm-tag-pill", { altKey: true });
  expect(getContent()).toBe(`${content}\n`);
  setReadOnly(false);
  press(".cm-tag-pill", { altKey: true });
  expect(getContent()).toBe(expected);
});

it("goes from a footnote's mark to its words and back", () => {
  // The first [^1] stands in a code block and must not count as a mark. The real mark is in the
  // line that starts at position 13, and its words start at 23. Searching for the mark with its
  // colon and blank finds only the latter.
  const content = "```\n[^1]\n```\nText[^1]\n\n[^1]: Words";
  const { getSelectionPositions, setSelectionPositions } = open(content);
  press(".cm-footnote-ref");
  expect(getSelectionPositions().head).toBe(content.indexOf("[^1]: "));
  // Takes the cursor away from the words, so that its next place can only come from the press on
  // the way back.
  setSelectionPositions({ anchor: 0, head: 0 });
  press(".cm-footnote-backref");
  expect(getSelectionPositions().head).toBe(content.indexOf("Text"));
  // Without this, the press below would find the mark in the first editor. In an editor with a
  // note id the press is also told as an event, with the line counted from 0: the words stand in
  // the sixth line, hence 5.
  document.body.replaceChildren();
  const saved = open(content, "n1");
  press(".cm-footnote-ref");
  expect(saved.heard[0]![1]).toMatchObject({ noteId: "n1", lineNumber: 5, highlightLine: true, target: "" });
});

it("reads links into PDF documents, and annotations", () => {
  // The path comes back decoded, with %20 as a blank. The addresses refused below have another
  // scheme, no path, a path that climbs out with "..", or are no address.
  expect(parsePdfAnnotationLink("quimbel-pdf://open?path=a%20b/Book.pdf&annotation=x1")).toEqual({
    pdfPath: "a b/Book.pdf",
    annotationId: "x1",
  });
  for (const other of ["https://a.org?path=x", "quimbel-pdf://open", "quimbel-pdf://open?path=../x", "text"]) {
    expect(parsePdfAnnotationLink(other)).toBeNull();
  }
  const rects = [{ x: 0, y: 0, width: 1, height: 1 }];
  // A page index is brought to a whole number from 0 up: 2.7 becomes 2 and -3 becomes 0. A missing
  // colour becomes yellow, but an annotation without rectangles is refused, as it has no place on
  // the page.
  expect(normalizePdfAnnotation({ id: "a", pageIndex: 2.7, rects })).toMatchObject({ pageIndex: 2, color: "yellow" });
  expect(normalizePdfAnnotation({ id: "a", pageIndex: -3, rects })?.pageIndex).toBe(0);
  expect(normalizePdfAnnotation({ id: "a", pageIndex: 1, rects: [] })).toBeNull();
});

it("asks for a broken link of a preview to be mended, and leaves links without a target", () => {
  document.body.innerHTML = `<div><span class="md-wikilink" data-wikilink-target="A"
    ><button class="md-wikilink-reconnect"></button></span><i class="md-wikilink"></i></div>`;
  const root = document.body.firstElementChild as HTMLElement;
  const heard = vi.fn();
  root.addEventListener("wikilinkReconnect", (event) => heard((event as CustomEvent).detail));
  installPreviewInteractions(root, { vault: null });
  // The button lies inside the link, so the press has to be taken as a wish to mend it, with the
  // target read from the link around it. The link without a target lets the press through.
  press("button");
  expect(heard).toHaveBeenCalledWith({ target: "A", raw: "", reason: "target" });
  expect(press("i")).toBe(false);
});

it("mends a broken link in the cell of a table, and says so where it can't", async () => {
  // The link in the cell has its bar escaped, and the same name stands beside it in code. Mending
  // must keep the backslash and the alias, and leave the code alone.
  const files = {
    "A.md": noteText("a", "A", "| [[Gone\\|x]] | `[[Gone]]` |\n| - | - |"),
    "B.md": noteText("b", "B", "# Aims"),
  };
  const { data, text } = await openTestVault(files);
  // The block picker searches the window's own index.
  installActiveDataLayer(data);
  // The active data layer is shared by the whole module, so it is taken back for the tests that
  // follow.
  onTestFinished(() => installActiveDataLayer(null));
  // Goes through the picker as a person would. Setting the value from a script fires no input
  // event, so one is sent by hand, and the button is pressed only once the result has arrived.
  const choose = async (raw: string) => {
    reconnectLink(data, { raw, sourceNoteId: "a" });
    const search = document.querySelector<HTMLInputElement>(".quimbel-block-picker-search")!;
    search.value = "Aims";
    search.dispatchEvent(new Event("input", { bubbles: true }));
    await vi.waitFor(() => expect(document.querySelector("[role=option]")?.textContent).toContain("Aims"));
    document.querySelector<HTMLElement>(".quimbel-block-picker-actions .kit-button--primary")!.click();
  };
  await choose("Gone\\|x");
  await expect.poll(() => text("A.md")).toContain("| [[B#Aims\\|x]] | `[[Gone]]` |");
  // The link in the cell now leads to B, so the name is left only in code, where nothing may be
  // rewritten. A message has to say so.
  await choose("Gone");
  await vi.waitFor(() => expect(document.body.textContent).toContain("This link can only be changed in its note."));
});

it("searches for a tag of a preview when it is pressed, and leaves the other button to the menu", () => {
  document.body.innerHTML = '<div><span class="md-tag-pill">#travel</span></div>';
  const root = document.body.firstElementChild as HTMLElement;
  const heard = vi.fn();
  root.addEventListener("tagClick", (event) => heard((event as CustomEvent).detail));
  installPreviewInteractions(root, { vault: null });
  expect(press(".md-tag-pill", { button: 2 })).toBe(false);
  expect(heard).not.toHaveBeenCalled();
  expect(press(".md-tag-pill")).toBe(true);
  // The count also proves that the right button sent nothing. The tag is passed on with its "#".
  expect(heard).toHaveBeenCalledExactlyOnceWith("#travel");
});

it("tells the preview which line to show, also the first", () => {
  const openFloat = vi.fn();
  const rect = new DOMRect();
  const hover = createHoverWikilinkCallback(openFloat)!;
  hover({ target: "A#^b", raw: "", noteId: "n", kind: "block", lineNumber: 0, blockId: "b" }, rect);
  expect(openFloat).toHaveBeenCalledWith("A", rect, { noteId: "n", blockId: "b", lineNumber: 0 });
  open("[web](https://a.org) [[A]]");
  expect(linkHoverTarget(document.querySelector(".cm-md-link")!)).toBeNull();
  expect(linkHoverTarget(document.querySelector(".cm-wikilink")!)).toBe("A");
});

/**
 * Changes the alias through the dialog. The link is looked up before the dialog opens and
 * "meanwhile" runs while it is open, so a test can alter the text between the two. The promise is
 * awaited only at the end, because it settles after the dialog has closed.
 */
async function rename(view: EditorView, selector: string, alias: string, meanwhile = () => {}): Promise<void> {
  const done = editLinkAlias(view, findLinkAtElement(view, document.querySelector<HTMLElement>(selector)!)!);
  await vi.waitFor(() => expect(document.querySelector('[data-testid="prompt-dialog-confirm"]')).not.toBeNull());
  meanwhile();
  document.querySelector<HTMLInputElement>(".quimbel-dialog-input input")!.value = alias;
  document.querySelector<HTMLElement>('[data-testid="prompt-dialog-confirm"]')!.click();
  await done;
}

// The alias begins at the first bar, so "b|c" is replaced as a whole, and a bracket that would
// close the link early is dropped from the new one. An empty alias leaves the bare link or
// address. A bare address that gets words becomes a Markdown link, with its round brackets
// encoded.
it.each([
  ["[[A|b|c]]", ".cm-wikilink", "new]", "[[A|new]]"],
  ["[[A|b]]", ".cm-wikilink", "", "[[A]]"],
  ["[x](https://a.org/b)", ".cm-md-link", "", "https://a.org/b"],
  ["https://a.org/b_(c)", ".cm-url-link", "c", "[c](https://a.org/b_%28c%29)"],
])("gives %s other words", async (content, selector, alias, expected) => {
  const { getView, getContent } = open(content);
  // The insertion moves the link by seven characters while the dialog is open, so the answer must
  // be written to the moved range and not to the one first found.
  await rename(getView(), selector, alias, () => getView().dispatch({ changes: { from: 0, insert: "before " } }));
  expect(getContent()).toBe(`before ${expected}\n`);
});

// The link gives only the file's name, so the look-up by whole path fails and the drawings are
// compared by the end of their paths, without regard to case. Being private doesn't hide the
// drawing from this search.
it("finds a person's private drawing by the name of its file", async () => {
  const { data } = await openTestVault({
    "In/Sketch.md": "---\nid: sketch\ntype: drawing\nprivate: true\n---\n",
    "In/Sketch.excalidraw": "{}",
  });
  expect(await findBoardFile(data, "Sketch.excalidraw")).toBe("In/Sketch.excalidraw");
  await data.shutdown();
});

it("offers a new note for a link without one, but not to whoever may only read the folder", async () => {
  const { data } = await openTestVault({ "Plan.md": "See [[Trip]]\n" });
  onTestFinished(() => data.shutdown());
  const newNoteFromShell = vi.fn();
  // The shell's actions are one shared object, so the mock is deleted again when the test ends.
  Object.assign(shellActions, { newNoteFromShell });
  onTestFinished(() => void Reflect.deleteProperty(shellActions, "newNoteFromShell"));
  onTestFinished(followLinks(document.body, { vault: data }));
  const pressLink = () => document.body.dispatchEvent(new CustomEvent("wikilinkClick", { detail: "Trip" }));
  pressLink();
  await vi.waitFor(() => expect(newNoteFromShell).toHaveBeenCalledOnce());

  // Covers the policy with a copy that differs in its role. The handler reads the role at each
  // press, so the listeners needn't be installed anew.
  Object.defineProperty(data, "workspacePolicy", { value: { ...data.workspacePolicy, role: "viewer" } });
  pressLink();
  await vi.waitFor(() => expect(document.body.textContent).toContain("“Trip” isn’t in this folder."));
  // Still one call, so the second press brought the message and no offer of a new note.
  expect(newNoteFromShell).toHaveBeenCalledOnce();
});
