import { showConfirmDialog } from "../../kit/dialogs";
import { openExternalLink } from "./external-links";

/**
 * For words of somebody who has read notes and isn't the person: the address of a link could carry away what they say.
 * Whoever presses one sees first where it leads. The answer ends that.
 */
export function askBeforeLeaving(element: HTMLElement, whose: "A plugin" | "The assistant"): () => void {
  const listening = new AbortController();
  const ask = async (event: Event) => {
    // Diagrams have links, too. Those into a PDF stay in the vault.
    const link = event.target instanceof Element && event.target.closest("a:not(.md-pdf-annotation-jump)");
    if (!link) return;
    event.preventDefault();
    event.stopPropagation();
    const address = link.getAttribute("href") ?? link.getAttribute("xlink:href") ?? "";
    if (!URL.canParse(address)) return;
    const { href } = new URL(address);
    const isSure = await showConfirmDialog({
      heading: "Open this address?",
      message: `${whose} shows this link. Whoever runs the site learns what the address holds: ${href}`,
      confirmText: "Open",
      cancelText: "Cancel",
      careful: true,
    });
    if (isSure) await openExternalLink(href);
  };
  for (const type of ["click", "auxclick"]) {
    element.addEventListener(type, ask, { capture: true, signal: listening.signal });
  }
  return () => listening.abort();
}
