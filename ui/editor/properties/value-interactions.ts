import { readWikilinkClickDetail, readWikilinkTarget } from "../kit/preview/wikilinks";
import type { HoverWikilink } from "./contracts";

const PILLS = ".md-tag-pill, .md-mention-pill";

/** Lets the links and tags of a shown value be pressed. The answer takes that back. */
export function installValueInteractions(
  root: HTMLElement,
  options: { readonly sourceNoteId?: string; readonly onHoverWikilink?: HoverWikilink } = {},
): () => void {
  const { sourceNoteId, onHoverWikilink } = options;
  const listeners = new AbortController();
  const { signal } = listeners;

  root.addEventListener(
    "mousedown",
    (event) => {
      const pressed = event.target as Element;
      if (event.altKey || pressed.closest(".task-link-toggle")) return;
      const link = pressed.closest<HTMLElement>(".md-wikilink");
      if (link && readWikilinkTarget(link))
        ask("wikilinkClick", readWikilinkClickDetail(link, { sourceNoteId }), event);
      const pill = pressed.closest(PILLS);
      if (pill) ask("tagClick", pill.textContent?.trim(), event);
    },
    { capture: true, signal },
  );
  root.addEventListener(
    "mouseover",
    (event) => {
      const link = (event.target as Element).closest<HTMLElement>(".md-wikilink, .cm-wikilink");
      if (link && !link.contains(event.relatedTarget as Node | null)) onHoverWikilink?.(link, event);
    },
    { signal },
  );

  function ask(type: string, detail: unknown, event: Event): void {
    event.preventDefault();
    event.stopPropagation();
    root.dispatchEvent(new CustomEvent(type, { bubbles: true, detail }));
  }

  return () => listeners.abort();
}
