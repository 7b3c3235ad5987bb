/*
 * Draws the text of a table cell as the reader sees it. Plain text is set directly. Text that may
 * hold markup is scanned, and each piece becomes an element, or plain text in which property names
 * and web addresses are looked for. A context read once from the editor's state goes through all
 * these steps, so they don't read the state themselves. Property fields own controls that must be
 * ended before a cell is drawn again.
 */
import type { EditorView } from "@codemirror/view";
import { buildElement } from "../../../kit/build-element";
import type { TagRegistry } from "../../../note/tags/records";
import { scanPropertyTokens } from "../../../note/text/property-tokens";
import type { VaultDataLayer } from "../../../vault/data-layer/vault-data-layer";
import { createMathElement } from "../../kit/math/math-element";
import { appendCellText, appendMarkup, type DrawnMarkup, keepFigureWhole } from "../../kit/preview/append-markup";
import { scanInlineMarkup } from "../../kit/preview/inline-markup";
import {
  colourPill,
  createFootnoteMark,
  createFormattedLink,
  type InlineContext,
  renderTextWithUrls,
} from "../../kit/preview/inline-text";
import { findHtmlRanges } from "../../kit/preview/property-fields";
import { previewServices } from "../../kit/preview/services";
import { tellAsLink } from "../../kit/preview/wikilinks";
import { editorLinkPolicy, editorSourceNoteId, editorVault } from "../../kit/state-values";
import { linkDefinitionsOf } from "../../kit/structure/link-definitions";
import { createCellImage } from "./cell-image";
import { createCellPropertyField, releasePropertyFields } from "./cell-property-field";

interface CellContext extends InlineContext {
  readonly dataModule: VaultDataLayer | null;
  readonly tagRegistry: TagRegistry;
  readonly createPropertyField: (key: string) => HTMLElement | null;
}

/** What the cells of an editor's tables are shown with. */
export function cellContext(view: EditorView): CellContext {
  // The values are those of the state at this moment. After a change of the state, a new context
  // is needed to show it.
  const { state } = view;
  return {
    dataModule: state.facet(editorVault),
    sourceNoteId: state.facet(editorSourceNoteId) ?? "",
    linkPolicy: state.facet(editorLinkPolicy),
    linkDefinitions: linkDefinitionsOf(state),
    tagRegistry: previewServices().tagRegistry?.() ?? {},
    // Where the table is written, the caret goes to its links.
    interactive: state.readOnly,
    // This keeps the view itself, so a field that is made later reads the state of that time.
    createPropertyField: (key) => createCellPropertyField(view, key),
  };
}

/**
 * A cheap test that may say yes too often but must not miss anything: text without a match is
 * never scanned. "a < b" is scanned for nothing, and "://" is there for bare web addresses. A new
 * kind of markup needs its first character here.
 */
const MAY_HOLD_MARKUP = /[`*_~=![#@\\$<{]|:\/\//;

/** Shows a cell's text as it reads. */
export function renderTableCell(cell: HTMLElement, text: string, context: CellContext): void {
  // This has to come before the content is replaced, because the controls are found through the
  // elements that still stand in the cell.
  releasePropertyFields(cell);
  keepFigureWhole(cell, text);
  if (text === "") {
    cell.replaceChildren(buildElement("span", { class: "cm-table-empty-cell", "aria-hidden": "true", text: "\u00a0" }));
  } else if (MAY_HOLD_MARKUP.test(text)) {
    // The drawing below only appends, so the old content would stay in front of the new.
    cell.replaceChildren();
    renderInlineCellContent(cell, text, context);
  } else cell.textContent = text;
}

/**
 * Adds to what the container holds. It neither empties it nor ends property fields in it; the
 * caller does both.
 */
export function renderInlineCellContent(container: HTMLElement, text: string, context: CellContext): void {
  appendMarkup(container, text, scanInlineMarkup(text, { definitions: context.linkDefinitions }), {
    draw: (markup) => createMarkup(markup, context),
    drawText: (parent, plain) => renderPlainText(parent, plain, context),
  });
}

function createMarkup(markup: DrawnMarkup, context: CellContext): HTMLElement | null {
  switch (markup.type) {
    case "math":
      return createMathElement(markup.source, markup.display, false);
    case "wikilink":
    case "link": {
      // The parts of a link's label come back through this function, so markup within a link is
      // drawn like markup beside it.
      const link = createFormattedLink(markup, context, (part) => createMarkup(part, context));
      // What leads out of the vault is a link of the browser's own.
      return link && !link.matches("a") ? asEditorMark(link) : link;
    }
    case "tag":
      return createPill("cm-tag-pill", `#${markup.name}`, context);
    case "mention":
      return createPill("cm-mention-pill", `@${markup.name}`, context);
    case "footnote":
    case "footnoteStart":
      return asEditorMark(createFootnoteMark(markup.type, markup.label, context));
    case "image":
    case "embed":
      return createCellImage(context.dataModule, markup, context.sourceNoteId);
  }
}

/** What a preview draws, named as in the editor's text, whose presses the editor answers. */
function asEditorMark(element: HTMLElement): HTMLElement {
  element.className = element.className.replace(/\bmd-/g, "cm-");
  return element;
}

function createPill(className: string, text: string, context: CellContext): HTMLElement {
  const pill = buildElement("span", { class: className, text });
  colourPill(pill, context.tagRegistry);
  return tellAsLink(pill, context);
}

/** Text without markup: line breaks, the properties that it names, and web addresses. */
function renderPlainText(container: HTMLElement, text: string, context: CellContext): void {
  appendCellText(container, text, (part) => {
    // `at` is the end of what has been drawn. With a name from 4 to 9 in a part of 12 characters,
    // the text 0 to 4, the field and the text 9 to 12 are added in that order. This needs tokens
    // that are sorted and don't overlap.
    let at = 0;
    const tokens = scanPropertyTokens(part, { protectedRanges: findHtmlRanges(part) });
    for (const token of tokens) {
      renderTextWithUrls(container, part.slice(at, token.from), context);
      // A name that the note's properties don't know stays as it was written, so no text is lost.
      container.append(context.createPropertyField(token.key) ?? token.raw);
      at = token.to;
    }
    // Without any token this draws the whole part.
    renderTextWithUrls(container, part.slice(at), context);
  });
}
