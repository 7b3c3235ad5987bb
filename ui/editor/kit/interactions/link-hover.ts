/*
 * Shows what a link leads to when the mouse stays on it or a finger is held on it, and offers a
 * button that changes the alias of a link in an editor. Listeners on a root element find the link,
 * linkHoverTarget turns it into a payload, and the hover callback turns that into a title and
 * options for the float. Web links give no payload, so they get the button alone. The listeners
 * share the hovered link, the button and the timers, which the returned function clears.
 */
import type { EditorView } from "@codemirror/view";
import { buildElement } from "../../../kit/build-element";
import { anchorRectOf } from "../../../kit/note-open-button";
import type { HoverFloatOptions } from "../../../records/workspace/page-context";
import type { HoverCallback, HoverPayload, OpenHoverFloat } from "../contracts/link-hover";
import { parseWikilinkParts, readWikilinkClickDetail, readWikilinkTarget } from "../preview/wikilinks";
import { editorSourceNoteId } from "../state-values";
import { type EditorLinkRange, findLinkAtElement } from "./link-alias";
import { parsePdfAnnotationLink } from "./pdf-annotations";
import "./interactions.css";

const PREVIEW_DELAY_MS = 350;
const LONG_PRESS_MS = 500;
const BUTTON_LINGERS_MS = 120;
/** In pixels, as its style has it. */
const BUTTON_SIZE = 24;

const PDF_LINKS = ".cm-pdf-annotation-jump, .md-pdf-annotation-jump";
const LINKS = `.cm-wikilink, .cm-md-link, .cm-url-link, .md-wikilink, ${PDF_LINKS}`;

/** Makes a callback that shows what a link leads to. Null where nothing can show it. */
export function createHoverWikilinkCallback(
  open: OpenHoverFloat | null | undefined,
  scheduleDismiss?: () => void,
): HoverCallback | null {
  if (!open) return null;
  const callback: HoverCallback = (payload, rect) => {
    if (typeof payload === "string") open(payload, rect, {});
    else if ("pdfPath" in payload) {
      const { pdfPath, annotationId } = payload;
      open(pdfPath, rect, { pdfPath, ...(annotationId && { annotationId }) });
    } else {
      const written = payload.target || payload.raw;
      // A known name goes before the written text, which may carry a heading or block: "A#^b"
      // opens as "A". If parsing leaves no title, the text is passed as written.
      open(payload.name || parseWikilinkParts(written, null).target || written, rect, hoverOptions(payload));
    }
  };
  // Carried on the function itself, so that installLinkHover can ask for the float to close when
  // the pointer leaves, without knowing who shows it.
  if (scheduleDismiss) callback._scheduleTopDismiss = scheduleDismiss;
  return callback;
}

/**
 * The kinds of payload carry different fields, so each is copied only if present. The line is
 * compared with null because 0 is the first line.
 */
function hoverOptions(payload: Exclude<HoverPayload, string>): HoverFloatOptions {
  const { noteId, blockId, heading, sourceNoteId, lineNumber, highlightLine } = payload as Partial<
    Exclude<ReturnType<typeof readWikilinkClickDetail>, string>
  >;
  return {
    ...(noteId && { noteId }),
    ...(blockId && { blockId }),
    ...(heading && { heading }),
    ...(sourceNoteId && { sourceNoteId }),
    ...(lineNumber != null && { lineNumber }),
    ...(highlightLine === true && { highlightLine }),
  };
}

/** What a drawn link leads to, as far as it can be shown: not what lies outside the vault. */
export function linkHoverTarget(link: HTMLElement): HoverPayload | null {
  const { dataset } = link;
  if (link.matches(PDF_LINKS)) {
    const place = parsePdfAnnotationLink(dataset.href ?? link.getAttribute("href") ?? "");
    // An address that can't be read gives null here, and no preview opens.
    return place && { kind: "pdf", ...place };
  }
  // Must come before the next check, which would give null for an element that also has the class
  // of a Markdown link.
  if (link.matches(".cm-html-file-link")) return dataset.htmlPath || null;
  return link.matches(".cm-md-link, .cm-url-link") ? null : wikilinkHoverTarget(link);
}

/** With the note that the link means, where that is known: another one may have the same title. */
export function wikilinkHoverTarget(link: HTMLElement): HoverPayload | null {
  // A link without a target ends here with its empty value. The name is added only to a payload
  // that is an object; a plain string stays as it is.
  const target = readWikilinkTarget(link) && readWikilinkClickDetail(link);
  const name = link.dataset.wikilinkNoteTarget;
  return target && typeof target === "object" && name ? { ...target, name } : target;
}

type EditAlias = (view: EditorView, link: EditorLinkRange) => unknown;

/** Shows what the link under the pointer leads to, and a button to change its words. The answer takes both away. */
export function installLinkHover(
  root: HTMLElement,
  onHover: HoverCallback | null | undefined,
  editAlias?: EditAlias | null,
  getView?: () => EditorView | null | undefined,
): () => void {
  if (!onHover && !editAlias) return () => {};
  const listening = new AbortController();
  const { signal } = listening;
  let hovered: HTMLElement | null = null;
  let preview: ReturnType<typeof setTimeout> | undefined;
  let longPress: ReturnType<typeof setTimeout> | undefined;
  let wasLongPress = false;
  // The kind of pointer seen last. Browsers send mouse events after a tap as well, and this keeps
  // them from counting as hovering.
  let pointerType = "mouse";
  let button: HTMLElement | null = null;
  let hiding: ReturnType<typeof setTimeout> | undefined;

  /** Editors inside this one show their links themselves. */
  const linkOf = (target: EventTarget | null) => {
    const link = target instanceof Element ? target.closest<HTMLElement>(LINKS) : null;
    const editor = link?.closest(".cm-editor");
    const view = getView?.();
    // The nearest editor around the link must be this one. Outside any editor, or without a view,
    // the link is taken as it is.
    return view && editor && editor !== view.dom ? null : link;
  };

  const show = (link: HTMLElement) => {
    // The editor may have redrawn the link during the wait, and an element that has left the
    // document has no place to show a preview at.
    const payload = link.isConnected ? linkHoverTarget(link) : null;
    if (!payload || !onHover) return;
    const sourceNoteId = getView?.()?.state.facet(editorSourceNoteId);
    // The payload of a file is a bare path, which doesn't tell the note it was written in. Where
    // that note is known, the path is wrapped in an object that names it.
    const isFile = typeof payload === "string" && link.matches(".cm-html-file-link, .cm-wikilink--asset");
    const name = link.dataset.wikilinkNoteTarget;
    const file = { ...(name && { name }), target: payload as string, raw: payload as string };
    onHover(isFile && sourceNoteId ? { ...file, sourceNoteId } : payload, anchorRectOf(link));
  };

  const hideButton = () => {
    // A timer left over from the last button would otherwise remove the next one early.
    clearTimeout(hiding);
    button?.remove();
    button = null;
  };
  const hideSoon = () => {
    clearTimeout(hiding);
    // Gives the pointer time to get from the link to the button, which lies outside it. Entering
    // the button stops this timer, and leaving it starts it again.
    hiding = setTimeout(hideButton, BUTTON_LINGERS_MS);
  };
  const showButton = (element: HTMLElement) => {
    const view = getView?.();
    if (!editAlias || !view || view.state.readOnly) return;
    const link = findLinkAtElement(view, element);
    if (!link) return;
    hideButton();
    // A link whose right edge is at 200 and top at 100 gets its button at left 192 and top 76.
    // With its top at 10 the result would be -14, so 0 keeps the button in the window.
    const { right, top } = element.getBoundingClientRect();
    button = buildElement("button", {
      type: "button",
      class: "cm-link-alias-edit kit-glyph",
      title: "Edit link alias",
      "aria-label": "Edit link alias",
      text: "✎",
      // Above the end of the link: the note's preview opens beside it.
      style: `left: ${Math.round(right - 8)}px; top: ${Math.round(Math.max(0, top - BUTTON_SIZE))}px`,
      onPointerenter: () => clearTimeout(hiding),
      onPointerleave: hideSoon,
    });
    button.addEventListener(
      "mousedown",
      (event) => {
        // Keeps the press from moving the focus out of the editor and from reaching listeners
        // further in or out.
        event.preventDefault();
        event.stopPropagation();
        hideButton();
        const current = getView?.();
        if (current) void editAlias(current, link);
      },
      true,
    );
    document.body.append(button);
  };

  root.addEventListener(
    "pointerover",
    (event) => {
      // Heard in the capture phase, so that nothing inside the root can hold it back, and before
      // the mousemove that reads it.
      pointerType = event.pointerType;
    },
    { capture: true, signal },
  );
  // A link that appears under a resting pointer is entered too, but nobody asked to see what it leads to.
  root.addEventListener(
    "mousemove",
    (event) => {
      const link = linkOf(event.target);
      // Further moves within the same link end here, so they neither restart the delay nor build
      // the button again.
      if (pointerType !== "mouse" || !link || link === hovered) return;
      hovered = link;
      clearTimeout(preview);
      showButton(link);
      if (onHover) preview = setTimeout(() => show(link), PREVIEW_DELAY_MS);
    },
    { signal },
  );
  // Whoever presses has seen enough: a preview would cover what comes next.
  root.addEventListener("mousedown", () => clearTimeout(preview), { capture: true, signal });
  root.addEventListener(
    "mouseout",
    (event) => {
      // Going from one part of a link to another is not leaving it.
      if (!hovered || (event.relatedTarget instanceof Node && hovered.contains(event.relatedTarget))) return;
      clearTimeout(preview);
      hovered = null;
      hideSoon();
      onHover?._scheduleTopDismiss?.();
    },
    { signal },
  );
  if (onHover && "ontouchstart" in window) {
    const stopWaiting = () => {
      clearTimeout(longPress);
      wasLongPress = false;
    };
    const start = (event: TouchEvent) => {
      const link = linkOf(event.target);
      if (!link) return;
      // Drops the timer of an earlier touch, so that a second finger can't leave two running.
      stopWaiting();
      longPress = setTimeout(() => {
        wasLongPress = true;
        show(link);
      }, LONG_PRESS_MS);
    };
    root.addEventListener("touchstart", start, { passive: true, signal });
    // A finger that moves is scrolling, so the wait ends.
    root.addEventListener("touchmove", stopWaiting, { passive: true, signal });
    root.addEventListener("touchcancel", stopWaiting, { signal });
    // Not passive, unlike the two above, because it may call preventDefault. The flag has to be
    // read before stopWaiting resets it.
    root.addEventListener(
      "touchend",
      (event) => {
        // The end of a long press is no click.
        if (wasLongPress) event.preventDefault();
        stopWaiting();
      },
      { signal },
    );
  }
  return () => {
    // Takes off the listeners on the root at once. The timers and the button, which hangs on the
    // body, don't depend on the signal and are cleared one by one.
    listening.abort();
    clearTimeout(preview);
    clearTimeout(longPress);
    hideButton();
  };
}
