import { transclusionTargetOf } from "../../kit/images/image-markup";
import { isAssetLinkTarget } from "../../kit/preview/asset-links";
import { type LinkContext, renderWikilink } from "../../kit/preview/wikilinks";

/** The places of a rendered text at which it embeds something else than a picture. */
export const EMBEDS = ".md-transclusion[data-embed-ref]";

/** Puts links in place of embedded files, and of embedded notes where these aren't shown. */
export function linkEmbeds(container: HTMLElement, context: LinkContext, linksNotes: boolean): void {
  for (const place of container.querySelectorAll<HTMLElement>(EMBEDS)) {
    const inner = place.dataset.embedRef ?? "";
    const reference = transclusionTargetOf(inner, context.dataModule);
    if (linksNotes || !reference || isAssetLinkTarget(reference.title)) {
      place.replaceWith(renderWikilink(inner, context));
    }
  }
}

export function showsNotes(container: HTMLElement): boolean {
  return container.querySelector(EMBEDS) !== null;
}
