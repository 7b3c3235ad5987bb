import { shellActions } from "../../../records/workspace/shell-actions";
import { openExternalLink } from "../external-links";
import { type AssetVault, openAssetTarget } from "../open-asset";
import { isImageTarget } from "../preview/asset-links";
import { readWikilinkClickDetail, readWikilinkTarget } from "../preview/wikilinks";
import { parsePdfAnnotationLink } from "./pdf-annotations";

export function stopPress(event: Event): void {
  event.preventDefault();
  event.stopPropagation();
}

/** Tells the page around an element what was pressed. */
export function tell(element: Element, type: "wikilinkClick" | "tagClick" | "wikilinkReconnect", detail: unknown) {
  element.dispatchEvent(new CustomEvent(type, { bubbles: true, detail }));
}

/** Follows a link to a note or a file. False for one that names nothing. */
export function pressWikilink(
  root: Element,
  link: HTMLElement,
  sourceNoteId: string,
  vault: AssetVault | null,
): boolean {
  const { lostPath } = link.dataset;
  if (lostPath) {
    // It opens all the same where somebody has made the file meanwhile, and says what is missing where not.
    void openAssetTarget(vault, lostPath, { sourceNoteId, besideNote: true });
    return true;
  }
  const target = readWikilinkTarget(link);
  if (!target) return false;
  if (isImageTarget(target)) void openAssetTarget(vault, target, { sourceNoteId });
  else tell(root, "wikilinkClick", readWikilinkClickDetail(link, { sourceNoteId }));
  return true;
}

/** Follows a link that leads out of the vault, or into a PDF. */
export function openAddress(address: string): void {
  if (!openPdfLink(address)) void openExternalLink(address);
}

/** Opens a PDF where an annotation stands. False for an address that leads to none. */
export function openPdfLink(address: string): boolean {
  const link = parsePdfAnnotationLink(address);
  if (link) shellActions.navigateToPdf?.(link.pdfPath, link.annotationId);
  return link !== null;
}
