import type { AssetVault } from "../open-asset";
import { openPdfLink, pressWikilink, stopPress, tell } from "./link-presses";

/**
 * Answers presses on the links, tags and footnotes of a rendered note. Of links and tags the page hears as it does from
 * an editor.
 */
export function installPreviewInteractions(
  root: HTMLElement,
  { vault, sourceNoteId = "" }: { readonly vault: AssetVault | null; readonly sourceNoteId?: string },
): () => void {
  const press = (event: MouseEvent): boolean => {
    if (!(event.target instanceof Element)) return false;
    const link = event.target.closest<HTMLElement>(".md-wikilink");
    if (link) {
      if (event.target.closest(".task-link-toggle")) return false;
      if (event.target.closest(".md-wikilink-reconnect")) {
        const { wikilinkTarget = "", wikilinkRaw = "", wikilinkBrokenReason = "target" } = link.dataset;
        const source = link.dataset.wikilinkSourceNoteId || sourceNoteId;
        const broken = { target: wikilinkTarget, raw: wikilinkRaw, reason: wikilinkBrokenReason };
        tell(link, "wikilinkReconnect", source ? { ...broken, sourceNoteId: source } : broken);
        return true;
      }
      return pressWikilink(root, link, link.dataset.wikilinkSourceNoteId || sourceNoteId, vault);
    }
    // What else stands there has a menu, or its row or card has one.
    if (event.button === 2) return false;
    const pill = event.target.closest(".md-tag-pill, .md-mention-pill");
    if (pill && !event.altKey) {
      tell(root, "tagClick", (pill.textContent ?? "").trim());
      return true;
    }
    const footnote = event.target.closest<HTMLElement>(".md-footnote-ref, .md-footnote-backref");
    if (footnote) {
      const other = footnote.matches(".md-footnote-ref") ? "md-footnote-backref" : "md-footnote-ref";
      const marks = [...root.querySelectorAll<HTMLElement>(`.${other}`)];
      const { footnoteLabel } = footnote.dataset;
      marks.find((mark) => mark.dataset.footnoteLabel === footnoteLabel)?.scrollIntoView({ block: "center" });
      return true;
    }
    const anchor = event.target.closest('a[href^="quimbel-pdf:"]');
    return anchor !== null && openPdfLink(anchor.getAttribute("href")!);
  };
  const listening = new AbortController();
  const { signal } = listening;
  const answer = (event: MouseEvent) => {
    // Something around this may have answered already.
    if (!event.defaultPrevented && press(event)) stopPress(event);
  };
  root.addEventListener("mousedown", answer, { capture: true, signal });
  // The press has opened the document already, and the window itself can't show this address. Keys only click.
  const click = (event: MouseEvent) => {
    const anchor = event.target instanceof Element ? event.target.closest('a[href^="quimbel-pdf:"]') : null;
    if (!anchor) return;
    event.preventDefault();
    if (event.detail === 0) openPdfLink(anchor.getAttribute("href")!);
  };
  root.addEventListener("click", click, { capture: true, signal });
  return () => listening.abort();
}
