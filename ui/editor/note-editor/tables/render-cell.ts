import type { EditorView } from "@codemirror/view";
import { buildElement } from "../../../kit/build-element";
import type { TagRegistry } from "../../../note/tags/records";
import { findInlineMathRegions } from "../../../note/text/inline-math";
import type { VaultDataLayer } from "../../../vault/data-layer/vault-data-layer";
import { readHighlightColorMarker } from "../../kit/markdown/highlight-markup";
import { createMathElement } from "../../kit/math/math-element";
import { type InlineMarkup, scanInlineMarkup, scanPictureLabel } from "../../kit/preview/inline-markup";
import {
  colourPill,
  createFootnoteMark,
  createLink,
  type InlineContext,
  renderTextWithUrls,
} from "../../kit/preview/inline-text";
import { findHtmlRanges } from "../../kit/preview/property-fields";
import { previewServices } from "../../kit/preview/services";
import { renderWikilink, tellAsLink } from "../../kit/preview/wikilinks";
import { editorLinkPolicy, editorSourceNoteId, editorVault } from "../../kit/state-values";
import { linkDefinitionsOf } from "../../kit/structure/link-definitions";
import { scanPropertyTokens } from "../../properties/property-tokens";
import { createCellImage } from "./cell-image";
import { createCellPropertyField, releasePropertyFields } from "./cell-property-field";

interface CellContext extends InlineContext {
  readonly dataModule: VaultDataLayer | null;
  readonly tagRegistry: TagRegistry;
  readonly createPropertyField: (key: string) => HTMLElement | null;
}

/** What the cells of an editor's tables are shown with. */
export function cellContext(view: EditorView): CellContext {
  const { state } = view;
  return {
    dataModule: state.facet(editorVault),
    sourceNoteId: state.facet(editorSourceNoteId) ?? "",
    linkPolicy: state.facet(editorLinkPolicy),
    linkDefinitions: linkDefinitionsOf(state),
    tagRegistry: previewServices().tagRegistry?.() ?? {},
    // Where the table is written, the caret goes to its links.
    interactive: state.readOnly,
    createPropertyField: (key) => createCellPropertyField(view, key),
  };
}

const MAY_HOLD_MARKUP = /[`*_~=![#@\\$<{]|:\/\//;
const LINE_BREAK = /<br\s*\/?>/gi;

/** Shows a cell's text as it reads. */
export function renderTableCell(cell: HTMLElement, text: string, context: CellContext): void {
  releasePropertyFields(cell);
  if (text === "") {
    cell.replaceChildren(buildElement("span", { class: "cm-table-empty-cell", "aria-hidden": "true", text: "\u00a0" }));
  } else if (MAY_HOLD_MARKUP.test(text)) {
    cell.replaceChildren();
    renderInlineCellContent(cell, text, context);
  } else cell.textContent = text;
}

export function renderInlineCellContent(container: HTMLElement, text: string, context: CellContext): void {
  let at = 0;
  for (const { from, to, display } of text.includes("$") ? findInlineMathRegions(text) : []) {
    const sign = display ? 2 : 1;
    if (from > at) renderMarkup(container, text.slice(at, from), context);
    container.append(createMathElement(text.slice(from + sign, to - sign), display, false));
    at = to;
  }
  if (at < text.length) renderMarkup(container, text.slice(at), context);
}

function renderMarkup(container: HTMLElement, text: string, context: CellContext): void {
  let at = 0;
  let plain = "";
  for (const markup of scanInlineMarkup(text, context.linkDefinitions)) {
    plain += text.slice(at, markup.from);
    at = markup.to;
    const element = markup.type === "escape" ? null : createMarkup(markup, context);
    if (!element) {
      plain += markup.type === "escape" ? markup.text : text.slice(markup.from, markup.to);
      continue;
    }
    if (markup.type === "highlight") {
      const { color, markerLength } = readHighlightColorMarker(text, markup.to);
      if (color) {
        element.classList.add("md-highlight--colored");
        element.style.setProperty("--highlight-color", color);
      }
      at += markerLength;
    }
    renderPlainText(container, plain, context);
    plain = "";
    container.append(element);
  }
  renderPlainText(container, plain + text.slice(at), context);
}

const FORMATS = { strong: "strong", em: "em", strike: "del", highlight: "mark" } as const;

function createMarkup(markup: Exclude<InlineMarkup, { type: "escape" }>, context: CellContext): HTMLElement | null {
  switch (markup.type) {
    case "code":
      return buildElement("code", { text: markup.text });
    case "wikilink":
      return asEditorMark(renderWikilink(markup.inner, context));
    case "link": {
      const link = createLink(markup.label, markup.destination, context);
      const label = link?.matches(".md-link") ? scanPictureLabel(markup.label, context.linkDefinitions) : null;
      const picture = label && createCellImage(context.dataModule, label, context.sourceNoteId);
      if (picture) link?.replaceChildren(picture);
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
    default: {
      const element = buildElement(FORMATS[markup.type], { class: markup.type === "highlight" && "md-highlight" });
      renderInlineCellContent(element, markup.text, context);
      return element;
    }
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
  text.split(LINE_BREAK).forEach((part, index) => {
    if (index > 0) container.append(document.createElement("br"));
    let at = 0;
    const tokens = scanPropertyTokens(part, { protectedRanges: findHtmlRanges(part) });
    for (const token of tokens) {
      renderTextWithUrls(container, part.slice(at, token.from), context);
      container.append(context.createPropertyField(token.key) ?? token.raw);
      at = token.to;
    }
    renderTextWithUrls(container, part.slice(at), context);
  });
}
