import { assetExtension } from "../../../../shared/asset-viewer-registry/extensions";
import { definitionKey, type LinkDefinitions, NO_DEFINITIONS } from "../../../note/links/link-definitions";
import { isImageTarget, readPictureEmbed } from "../preview/asset-links";
import type { LinkData } from "../preview/ports";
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

/** `![alt][name]`, or `![name]` alone. */
const NAMED_IMAGE = /!\[([^[\]\r\n]*)\](?:\[([^[\]\r\n]*)\])?(?![[(])/g;

/** The pictures of a line, in order. */
export function findImageEmbeds(line: string, definitions: LinkDefinitions = NO_DEFINITIONS): ImageEmbed[] {
  if (!line.includes("![")) return [];
  const found: ImageEmbed[] = [];
  for (const { 0: raw, 1: inner = "", index } of line.matchAll(WIKI_EMBED)) {
    const picture = readPictureEmbed(inner);
    if (!picture) continue;
    const { name: filename, caption, width, height } = picture;
    found.push({ index, raw, filename, alt: caption || filename, width, height, wikiSyntax: true, externalUrl: null });
  }
  for (const { 0: raw, 1: alt = "", 2: quoted, 3: bare, index } of line.matchAll(MARKDOWN_IMAGE)) {
    found.push(markdownEmbed(index, raw, alt, quoted ?? bare ?? ""));
  }
  for (const { 0: raw, 1: alt = "", 2: name, index } of definitions.size > 0 ? line.matchAll(NAMED_IMAGE) : []) {
    const filename = definitions.get(definitionKey(name || alt));
    if (filename) found.push(markdownEmbed(index, raw, alt, filename));
  }
  return found.sort((a, b) => a.index - b.index);
}

function markdownEmbed(index: number, raw: string, alt: string, filename: string): ImageEmbed {
  const externalUrl = isOutsideImage(filename) ? filename : null;
  return { index, raw, filename, alt: alt || filename, width: null, height: null, wikiSyntax: false, externalUrl };
}

/** What an embed shows that is no picture. */
export interface TransclusionTarget {
  readonly title: string;
  readonly heading?: string;
  readonly blockId?: string;
}

/** The note, or the part of it, that stands between the brackets of an embed; null for a picture. */
export function transclusionTargetOf(inner: string, data: LinkData | null): TransclusionTarget | null {
  const { target: title, heading, block } = parseWikilinkParts(inner, data);
  if (assetExtension(title) !== "" && isImageTarget(title)) return null;
  if (block) return { title, ...(heading?.trim() && { heading }), blockId: block };
  return heading ? { title, heading } : { title };
}
