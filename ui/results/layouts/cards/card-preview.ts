/*
 * Fills the lower part of a card with the start of its note, loaded only when the card comes near
 * the viewport. Each rendering is then reworked in a fixed order: a picture that repeats the cover
 * goes, the blocks are cut to the wanted number, and lone media addresses become players or
 * pictures. What was started is registered with the card's endings, so releasing the card stops
 * the loading, the listeners, the media and the surface.
 */
import { fileNameOf } from "../../../../shared/fs/paths";
import { clampPreviewParagraphs } from "../../../editor/kit/preview/clamp-blocks";
import { installValueInteractions } from "../../../editor/properties/value-interactions";
import { mountMarkdownPreviewSurface } from "../../../editor/surfaces/preview/markdown-preview-surface";
import { sourceNoteContextFromRecord } from "../../../editor/surfaces/preview/source-note-context";
import { buildElement } from "../../../kit/build-element";
import { classifyMediaUrl } from "../../../note/links/media-url";
import { isOutsideEvent } from "../../../note/properties/field-class";
import type { ViewRow } from "../../contract/columns";
import type { CardLayoutContext } from "../../contract/layouts";
import { isSharedWorkspace, type MediaData } from "../../media/cover-image";
import { whenNearViewport } from "../../media/near-viewport";
import { renderPropertyMedia } from "../../media/property-media";
import { onCardRelease } from "./card-endings";

const MORE = "quimbel-search-card-preview-more";
/** A preview that says something about the note in place of its text. */
const NOTE = "quimbel-search-card-preview--note";

export interface CardPreviewOptions {
  readonly row: ViewRow;
  readonly context: Pick<CardLayoutContext, "dataApi" | "isRowReadOnly" | "onHoverWikilink" | "resolveCardImage">;
  /** How many blocks of the note's text are shown. */
  readonly blocks: number;
  /** Hears of each rendering, and of null when the note has no text. */
  readonly onRendered?: (rendered: HTMLElement | null) => void;
}

/** Shows the beginning of a note on its card, once the card comes near to what is in view. */
export function mountCardPreview(card: HTMLElement, options: CardPreviewOptions): void {
  const { row, context, blocks, onRendered } = options;
  const preview = buildElement("div", {
    class: `quimbel-search-card-preview ${NOTE} nowheel`,
    "data-search-card-preview": true,
    text: "Loading…",
  });
  card.append(preview);
  let surface: { destroy(): void } | null = null;
  let media: readonly EmbeddedMedia[] = [];
  // Turns false on release. A load can still be waiting for its record then, and must not mount a
  // surface that nothing would destroy.
  let isLive = true;
  const tell = (text: string) => {
    preview.classList.add(NOTE);
    preview.textContent = text;
  };

  const load = async () => {
    const record = await context.dataApi.get(row.id);
    // The error ends in the catch below, which shows "Preview unavailable"; onRendered isn't
    // called for a missing note.
    if (!record) throw new Error("The note is gone.");
    if (!isLive || !preview.isConnected) return;
    if (record.content.trim() === "") {
      tell("No content");
      onRendered?.(null);
      return;
    }
    // What its former self showed is there until now.
    preview.classList.remove(NOTE);
    surface = mountMarkdownPreviewSurface(preview, {
      content: record.content,
      sourceNoteId: row.id,
      sourceNoteContext: sourceNoteContextFromRecord(row.id, record),
      data: context.dataApi,
      readOnly: context.isRowReadOnly(row),
      embeddedIn: null,
      hideBlockAnchors: true,
      onRendered: ({ container }) => {
        // Comes before the trimming, so that the repeated picture doesn't use up one of the wanted
        // blocks.
        dropPictureOfCover(container, context.resolveCardImage(row)?.target);
        trimPreviewBlocks(container, blocks);
        // A new rendering can throw out elements of the one before. Their media are ended here,
        // and those still in place are kept in the list, so that each cleanup stays reachable
        // until release.
        for (const { element, cleanup } of media) if (!container.contains(element)) cleanup();
        media = [
          ...media.filter(({ element }) => container.contains(element)),
          ...(isOutsideEvent(row.custom) ? [] : embedPreviewMediaLinks(container, context.dataApi)),
        ];
        // Needs the finished list, since only now is it known which videos have a player in the
        // text.
        dropCoverOf(card, media);
        onRendered?.(container);
      },
    });
  };
  const { onHoverWikilink } = context;
  const leave = installValueInteractions(preview, {
    vault: context.dataApi,
    sourceNoteId: row.id,
    ...(onHoverWikilink && { onHoverWikilink }),
  });
  const stop = whenNearViewport(preview, () => {
    load().catch(() => {
      if (isLive && preview.isConnected) tell("Preview unavailable");
    });
    return undefined;
  });
  // The surface is read when the card is released, not now: it is null until the note has loaded,
  // and stays so for an empty note.
  onCardRelease(card, () => {
    isLive = false;
    stop();
    leave();
    for (const { cleanup } of media) cleanup();
    surface?.destroy();
  });
}

/** Keeps the first blocks of a rendered text, and says that there are more. */
export function trimPreviewBlocks(container: HTMLElement, wanted: number): void {
  // The line from an earlier pass is taken out before counting, or it would pass for a block of
  // the text.
  const before = [...container.children].filter((child) => child.classList.contains(MORE));
  for (const line of before) line.remove();
  const count = Math.max(0, Math.trunc(wanted) || 0);
  const isBlank = (element: Element) => element.classList.contains("md-blank-line");
  const blocks = [...container.children].filter((child) => !isBlank(child));
  clampPreviewParagraphs(container, count);
  // An earlier line means that text was already cut, even if the rest now fits. With five blocks
  // and two wanted, the first pass leaves two and the line; a second pass finds just two blocks
  // and must still put the line back. A container without any element gets none.
  if (!container.firstElementChild || (before.length === 0 && blocks.length <= count)) return;
  const label = "More in the note";
  container.append(buildElement("div", { class: MORE, title: label, "aria-label": label, text: "…" }));
}

interface EmbeddedMedia {
  readonly element: HTMLElement;
  readonly cleanup: () => void;
  /** Empty for what is no video. */
  readonly videoId: string;
}

/** Shows the players and pictures of addresses that stand alone in a paragraph. */
export function embedPreviewMediaLinks(container: HTMLElement, dataApi: MediaData): EmbeddedMedia[] {
  if (isSharedWorkspace(dataApi)) return [];
  const embedded: EmbeddedMedia[] = [];
  for (const paragraph of container.querySelectorAll("p")) {
    // The link must be the only element and its text must equal its address, so a link with a
    // label of its own, or with words around it, stays a link.
    const [link, ...others] = paragraph.children;
    const address = link instanceof HTMLAnchorElement ? (link.getAttribute("href") ?? "") : "";
    if (!address || others.length > 0 || paragraph.textContent?.trim() !== address) continue;
    const media = classifyMediaUrl(address);
    if (!media) continue;
    const element = buildElement("div", { class: "quimbel-search-card-preview-media nodrag" });
    const cleanup = renderPropertyMedia(element, address, { dataApi });
    // Without a cleanup nothing was rendered, so the paragraph stays as it was. The list of
    // paragraphs is a fixed one, which allows replacing them inside the loop.
    if (!cleanup) continue;
    paragraph.replaceWith(element);
    embedded.push({ element, cleanup, videoId: media.type === "youtube" ? media.id : "" });
  }
  return embedded;
}

/** The picture that a text begins with isn't shown again under itself. */
function dropPictureOfCover(container: HTMLElement, cover: string | undefined): void {
  const first = container.querySelector(":scope > :not(.md-blank-line)");
  const picture = first?.querySelector<HTMLElement>(":scope > .md-image-embed:only-child");
  // A first block that also holds words is kept, as they would vanish with the picture.
  if (!cover || !first || !picture || first.textContent?.trim()) return;
  // Only the file names are compared, so the same file written with and without its folder still
  // matches.
  if (fileNameOf(picture.dataset["filename"] ?? "") === fileNameOf(cover)) first.remove();
}

/** One video shows once: as a player it needs no picture above. */
function dropCoverOf(card: HTMLElement, media: readonly EmbeddedMedia[]): void {
  const cover = card.querySelector<HTMLElement>(":scope > .quimbel-search-card-cover[data-video-thumb]");
  // Pictures and other media carry an empty videoId, which must never count as a match. The
  // cover's own ending stays registered with the card and runs on release.
  if (!cover || !media.some(({ videoId }) => videoId !== "" && videoId === cover.dataset.videoThumb)) return;
  cover.remove();
  card.classList.remove("quimbel-search-card--cover");
}
