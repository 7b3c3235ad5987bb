import { classifyMediaUrl } from "../../../note/links/media-url";
import { linkedFileOf } from "../../../note/links/wikilinks";
import { valueNamed } from "../../../note/properties/plain-data";
import { BANNER_KEY } from "../../../note/types/builtins";
import { normalizeCardImage } from "../../../records/search/view-options";
import type { CardCover, ViewRow } from "../../contract/columns";
import { VIDEO_THUMBNAIL_ORIGIN } from "../../media/origins";

/**
 * The picture of a row by a view's setting: the note's banner, the value of a property, or the first picture of its
 * text. Of the web's pictures, only those of videos are shown.
 */
export function resolveCardCover(row: ViewRow, setting: unknown): CardCover | null {
  const image = normalizeCardImage(setting);
  const { fit } = image;
  const candidate = candidateOf(row, image);
  if (!candidate) return null;
  if (!/^https?:\/\//i.test(candidate)) return { target: candidate, fit };
  const media = classifyMediaUrl(candidate);
  if (media?.type !== "youtube") return null;
  const target = `${VIDEO_THUMBNAIL_ORIGIN}/vi/${encodeURIComponent(media.id)}/hqdefault.jpg`;
  return { target, fit, external: true, source: candidate };
}

function candidateOf(row: ViewRow, image: ReturnType<typeof normalizeCardImage>): string {
  switch (image.source) {
    case "none":
      return "";
    case "banner":
      return imageText(row, BANNER_KEY);
    case "property":
      return imageText(row, image.key.replace(/^custom:/, ""));
    case "auto":
      return imageText(row, BANNER_KEY) || row.firstBodyImage || "";
  }
}

function imageText(row: ViewRow, property: string): string {
  const value = valueNamed(row.custom, property);
  return typeof value === "string" ? linkedFileOf(value.trim()) : "";
}
