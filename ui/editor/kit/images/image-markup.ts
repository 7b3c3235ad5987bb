import { assetExtension } from "../../../../shared/asset-viewer-registry/extensions";
import { isImageTarget, readPictureEmbed } from "../preview/asset-links";
import { parseWikilinkParts } from "../preview/wikilinks";
import { isOutsideImage } from "./vault-image";

/** A picture in a line of Markdown. */
export interface ImageEmbed {
  /** Where it begins in its line. */
  readonly index: number;
  readonly raw: string;
  /** The file's name or the address, as written. */
  readonly filename: string;
  readonly alt: string;
  readonly width: number | null;
  readonly height: number | null;
  /** Written as `![[name]]`, which can hold a width. */
  readonly wikiSyntax: boolean;
  readonly externalUrl: string | null;
}

const WIKI_EMBED = /!\[\[([^[\]\r\n]+)\]\]/g;
const MARKDOWN_IMAGE =
  /!\[([^[\]\r\n]*)\]\((?:<([^<>\r\n]+)>|([^\s()]+(?:\([^\s()]*\)[^\s()]*)*))(?:[ \t]+(?:"[^"\r\n]*"|'[^'\r\n]*'|\([^)\r\n]*\)))?[ \t]*\)/g;

/** The pictures of a line, in order. */
export function findImageEmbeds(line: string): ImageEmbed[] {
  if (!line.includes("![")) return [];
  const found: ImageEmbed[] = [];
  for (const { 0: raw, 1: inner = "", index } of line.matchAll(WIKI_EMBED)) {
    const picture = readPictureEmbed(inner);
    if (!picture) continue;
    const { name: filename, caption, width, height } = picture;
    found.push({ index, raw, filename, alt: caption || filename, width, height, wikiSyntax: true, externalUrl: null });
  }
  for (const { 0: raw, 1: alt = "", 2: quoted, 3: bare, index } of line.matchAll(MARKDOWN_IMAGE)) {
    const filename = quoted ?? bare ?? "";
    const externalUrl = isOutsideImage(filename) ? filename : null;
    found.push({
      index,
      raw,
      filename,
      alt: alt || filename,
      width: null,
      height: null,
      wikiSyntax: false,
      externalUrl,
    });
  }
  return found.sort((a, b) => a.index - b.index);
}

/** What an embed shows that is no picture. */
export interface TransclusionTarget {
  readonly title: string;
  readonly heading?: string;
  readonly blockId?: string;
}

/** The note, or the part of it, that stands between the brackets of an embed; null for a picture. */
export function transclusionTargetOf(inner: string): TransclusionTarget | null {
  const { target: title, heading, block } = parseWikilinkParts(inner);
  if (assetExtension(title) !== "" && isImageTarget(title)) return null;
  if (block) return { title, ...(heading?.trim() && { heading }), blockId: block };
  return heading ? { title, heading } : { title };
}
