/*
 * Draws pictures over their Markdown in the visible lines of an editor, and lets a drag change the
 * width of a wiki embed. Each update of the decorations makes widgets from the embeds found in the
 * text, and CodeMirror keeps or adapts the elements that are already drawn. An element can
 * therefore outlive the widget that made it, so a weak map holds the embed that each element shows
 * now. A finished drag only changes the text; the new decorations then bring the width back to the
 * element.
 */
import type { EditorState, Extension, Range } from "@codemirror/state";
import { Decoration, type DecorationSet, EditorView, WidgetType } from "@codemirror/view";
import { buildElement } from "../../../kit/build-element";
import { createIconButton } from "../../../kit/controls";
import type { TextRange } from "../contracts/view-modes";
import { createEditableDecorationPlugin, type LineEditing } from "../hidden-ranges";
import { openImageViewer } from "../image-viewer";
import { editorSourceNoteId, editorVault } from "../state-values";
import { linkDefinitionsOf } from "../structure/link-definitions";
import { getStructureIndex } from "../structure/structure-index";
import { visibleLines } from "../visible-lines";
import { findImageEmbeds, type ImageEmbed } from "./image-markup";
import { pictureData } from "./picture-data";
import { createVaultImage, setImageSize, shortName } from "./vault-image";

const MIN_WIDTH = 50;

/** A picture in place of its Markdown. */
export class ImageEmbedWidget extends WidgetType {
  constructor(
    readonly embed: ImageEmbed,
    private readonly editMarkdown: (view: EditorView, position: number) => void,
  ) {
    super();
  }

  /**
   * The file name counts besides the raw text, because a named image such as ![cat] keeps its text
   * while its link definition changes to another file. The position is left out, so typing earlier
   * in the note redraws nothing.
   */
  override eq(other: ImageEmbedWidget): boolean {
    return other.embed.raw === this.embed.raw && other.embed.filename === this.embed.filename;
  }

  override toDOM(view: EditorView): HTMLElement {
    const { filename: source, alt, width, height, wikiSyntax, externalUrl } = this.embed;
    const noteId = view.state.facet(editorSourceNoteId) ?? "";
    const element = createVaultImage({
      vault: view.state.facet(editorVault),
      source,
      alt,
      width,
      height,
      ...(wikiSyntax ? { standsIn: noteId } : { sourceNoteId: noteId }),
    });
    const image = element.querySelector("img")!;
    const button = (icon: "maximize" | "edit", label: string, onClick: () => void) => {
      const control = createIconButton({ icon, label, onClick });
      control.classList.add("cm-image-embed-btn", `cm-image-embed-btn--${icon}`);
      return control;
    };
    // The address is read from the image at the click, since it may be found only after the
    // element is built.
    element.append(
      buildElement(
        "span",
        { class: "cm-image-embed-menu", contenteditable: "false" },
        button("maximize", "Show the image larger", () =>
          openImageViewer(image.src, { title: shortName(alt), path: externalUrl ? undefined : source }),
        ),
        button("edit", "Edit its line", () => {
          // The position is asked for at the click, because edits further up may have moved the
          // line since the picture was drawn.
          if (!view.state.readOnly) this.editMarkdown(view, view.posAtDOM(element));
        }),
      ),
    );
    // Markdown has no place for the width of other images.
    if (wikiSyntax) element.append(createResizeHandle(view, element, image));
    embeds.set(element, this.embed);
    // Only now is it known how high the line is.
    image.addEventListener("load", () => view.requestMeasure());
    return element;
  }

  /** Another width needs no other picture. */
  override updateDOM(element: HTMLElement): boolean {
    const { filename, alt, width, height, wikiSyntax } = this.embed;
    const shown = embeds.get(element);
    // The buttons and the resize handle were built for these three values, so a change in one of
    // them needs a new element. From ![[cat.png|200]] to ![[cat.png|300]] only the size is set.
    if (shown?.filename !== filename || shown.wikiSyntax !== wikiSyntax || shown.alt !== alt) return false;
    // Without this, the next drag would search for the Markdown from before the change.
    embeds.set(element, this.embed);
    setImageSize(element.querySelector("img")!, filename, width, height);
    return true;
  }

  /**
   * True keeps the editor from handling events on the controls. Presses on the picture itself
   * still reach it.
   */
  override ignoreEvent(event: Event): boolean {
    const target = event.target as Element | null;
    return !!target?.closest?.(".cm-image-embed-btn, .cm-image-embed-menu, .cm-image-embed-resize-handle");
  }
}

const embeds = new WeakMap<HTMLElement, ImageEmbed>();

function createResizeHandle(view: EditorView, element: HTMLElement, image: HTMLImageElement): HTMLElement {
  const handle = buildElement("span", { class: "cm-image-embed-resize-handle", "aria-hidden": "true" });
  handle.addEventListener("pointerdown", (press) => {
    if (!press.isPrimary || press.button !== 0 || view.state.readOnly) return;
    press.preventDefault();
    press.stopPropagation();
    // A picture that has not loaded has no width of its own to start from.
    if (image.naturalWidth === 0) return;
    const startWidth = image.getBoundingClientRect().width;
    const styleBefore = image.style.width;
    // The lower limit is applied last. From 300 pixels, a drag of 280 to the left gives 20 and so
    // 50; in a text 700 wide, a drag of 500 to the right gives 800 and so 700.
    const widthAt = (event: PointerEvent) =>
      Math.max(MIN_WIDTH, Math.min(startWidth + event.clientX - press.clientX, view.contentDOM.clientWidth));
    // One controller for each press, so that ending a drag removes its three listeners together.
    const listening = new AbortController();
    const { signal } = listening;
    const end = () => {
      listening.abort();
      element.classList.remove("cm-image-resizing");
    };
    try {
      handle.setPointerCapture(press.pointerId);
    } catch {
      // Moves over the handle still count.
    }
    element.classList.add("cm-image-resizing");
    // Another finger on the handle has a different pointer id and neither moves nor ends this
    // drag.
    const on = (type: "pointermove" | "pointerup" | "pointercancel", act: (event: PointerEvent) => void) =>
      handle.addEventListener(type, (event) => event.pointerId === press.pointerId && act(event), { signal });
    on("pointermove", (event) => {
      image.style.width = `${widthAt(event)}px`;
    });
    on("pointercancel", () => {
      image.style.width = styleBefore;
      end();
    });
    on("pointerup", (event) => {
      end();
      // A press without sideways movement must not write a width into the note.
      if (event.clientX === press.clientX) image.style.width = styleBefore;
      else writeWidth(view, element, Math.round(widthAt(event)));
    });
  });
  return handle;
}

/**
 * Rewrites the embed as it stands in the text now, and changes nothing if that text can't be found
 * any more.
 */
function writeWidth(view: EditorView, element: HTMLElement, width: number): void {
  const embed = embeds.get(element);
  if (!embed) return;
  const near = view.posAtDOM(element);
  const range = locateTextNear(view.state, near, near + embed.raw.length, embed.raw);
  if (!range) return;
  // Inside a table a bare "|" would end the cell.
  const bar = embed.raw.includes("\\|") || view.state.doc.lineAt(range.from).text.trim().startsWith("|") ? "\\|" : "|";
  // The alt text equals the file name where no caption was given, so it is not written out. A drag
  // to 320 makes ![[cat.png]] into ![[cat.png|320]], and ![[cat.png|Tom]] into
  // ![[cat.png|Tom|320]]. A height is not written.
  const caption = embed.alt === embed.filename ? "" : bar + embed.alt;
  view.dispatch({
    changes: { ...range, insert: `![[${embed.filename}${caption}${bar}${width}]]` },
    userEvent: "input.image",
  });
}

/** Finds a text again: where it was, or else the occurrence that is nearest to it. */
export function locateTextNear(state: EditorState, from: number, to: number, text: string): TextRange | null {
  // An empty text would match at every position.
  if (text === "") return null;
  // The usual case, which spares making one string of the whole document.
  if (state.sliceDoc(from, to) === text) return { from, to };
  const all = state.doc.toString();
  const before = all.lastIndexOf(text, from);
  const after = all.indexOf(text, from);
  if (before < 0 && after < 0) return null;
  // With the place at 40 and occurrences at 30 and 45, the distances are 10 and 5, so 45 wins. The
  // earlier one wins a tie.
  const start = after < 0 || (before >= 0 && from - before <= after - from) ? before : after;
  return { from: start, to: start + text.length };
}

export function buildImageEmbedDecorations(view: EditorView, editing: LineEditing): DecorationSet {
  const { fenced } = getStructureIndex(view.state);
  const { head } = view.state.selection.main;
  const ranges: Range<Decoration>[] = [];
  for (const line of visibleLines(view)) {
    // Line numbers count from 1, the fenced list from 0.
    if (!line.text.includes("![") || fenced[line.number - 1] || editing.isEditingLine(line)) continue;
    let drawnTo = 0;
    for (const embed of findImageEmbeds(line.text, linkDefinitionsOf(view.state))) {
      // An embed at index 5 of a line that starts at 100, with 12 characters, covers 105 to 117. A
      // caret at either end leaves it drawn; from 106 to 116 it shows the Markdown, unless the
      // text is read-only.
      const from = line.from + embed.index;
      const to = from + embed.raw.length;
      // Whoever types between the brackets sees what is typed.
      if (from < drawnTo || (head > from && head < to && !view.state.readOnly)) continue;
      // The embeds come from several patterns and may overlap. The one that begins first is drawn,
      // and those that start inside it are skipped.
      drawnTo = to;
      const widget = new ImageEmbedWidget(embed, (target, position) => editing.editMarkdown(target, position));
      ranges.push(Decoration.replace({ widget }).range(from, to));
    }
  }
  // The set is built without sorting, so the ranges have to be added in the order of the text.
  return Decoration.set(ranges);
}

/**
 * The same plugin draws the pictures and supplies the atomic ranges, so the caret skips just what
 * is drawn.
 */
const imagePlugin = createEditableDecorationPlugin(buildImageEmbedDecorations);

/** Shows the pictures of a note. The caret passes over them. */
export const imageEmbeds: Extension = [
  imagePlugin,
  pictureData,
  EditorView.atomicRanges.of((view) => view.plugin(imagePlugin)?.decorations ?? Decoration.none),
];
