import { assetOpenRoute } from "../../../../shared/asset-viewer-registry/built-in";
import { fileNameOf, joinPath } from "../../../../shared/fs/paths";
import { withoutComments } from "../../../../shared/up-to-last";
import { shortestFolderQualifier } from "../../../note/links/wikilinks";
import type { MarkdownBlock } from "../../../note/structure/markdown-blocks";
import { cleanHeadingText, parseAtxHeadingLine } from "../../../note/text/headings";
import { withoutLineStart } from "../../../note/text/line-start";
import { withPlainLinks } from "../../../note/text/plain-links";
import { fileKeyOf } from "../../../vault/index/path-rules";
import { encodeForWikilink } from "../../../vault/references/repair-plan";
import { stripInlineMarkup } from "../formatting/strip-markup";
import type { LinkVault } from "./link-vault";

/** A note, or an item that stands for one. */
export interface LinkTargetRecord {
  readonly noteTarget?: string | undefined;
  readonly title?: string | undefined;
  readonly noteTitle?: string | undefined;
  readonly id?: string | null | undefined;
  readonly noteId?: string | undefined;
  readonly subdir?: string | undefined;
  readonly noteSubdir?: string | undefined;
  readonly filename?: string | undefined;
}

export interface BlockLinkRequest {
  readonly noteId: string;
  readonly noteTarget: string;
  readonly block: MarkdownBlock;
  readonly alias?: string | null | undefined;
  /** Without an alias, the first words of the block become one. */
  readonly labelled?: boolean | undefined;
  /** Names a heading by an anchor that outlives its words. */
  readonly forceAnchor?: boolean | undefined;
  readonly dataModule: LinkVault | null;
}

/** The whole inside of a link to a note. One that has to name its file shows the title all the same. */
export function linkInnerForNote(record: LinkTargetRecord, data: LinkVault | null): string {
  const target = linkTargetForNote(record, data);
  const title = record.title ?? record.noteTitle ?? target;
  return `/${target}`.endsWith(`/${title}`) ? target : withAlias(target, cleanLinkAlias(title));
}

/** The same for a file that is no note. Signs that mean something in a link stand in the words alone. */
export function linkInnerForFile(path: string): string {
  const target = encodeForWikilink(path);
  // A picture would show its name as a caption.
  return target === path || assetOpenRoute(path) === "image"
    ? target
    : withAlias(target, cleanLinkAlias(fileNameOf(path)));
}

/**
 * The text that names a note inside a link: its title, with as much of its folder as tells it from its namesakes, or
 * the name of its file where a link can't say the title.
 */
export function linkTargetForNote(record: LinkTargetRecord, data: LinkVault | null): string {
  if (record.noteTarget !== undefined) return record.noteTarget;
  const title = record.title ?? record.noteTitle ?? "Untitled";
  const id = record.id ?? record.noteId;
  const subdir = record.subdir ?? record.noteSubdir ?? "";
  const path = record.filename === undefined ? null : joinPath(subdir, record.filename);
  const key = id ?? (path === null ? null : fileKeyOf(path));
  const text = key === null ? null : data?.getLinkText?.(key);
  if (text) return text;
  const namesakes = data?.resolveAllForTitle?.(title).filter((note) => note.id !== id) ?? [];
  const folder = namesakes.length > 0 ? shortestFolderQualifier({ subdir }, namesakes) : null;
  return folder ? `${folder}/${title}` : title;
}

/** The inside of a link to a heading or another block. The block gets an anchor when the link needs one. */
export async function buildBlockWikilinkInner(request: BlockLinkRequest): Promise<string> {
  const { noteId, noteTarget, block, labelled = false, forceAnchor = false } = request;
  for (const [name, value] of Object.entries({ noteId, noteTarget, block })) {
    if (!value) throw new TypeError(`buildBlockWikilinkInner: ${name} is required`);
  }
  const alias = cleanLinkAlias(request.alias ?? "");
  const heading = block.kind === "heading" && !forceAnchor ? headingText(block) : null;
  if (heading !== null && isPlainFragment(heading)) {
    return withAlias(heading === "" ? noteTarget : `${noteTarget}#${heading}`, alias);
  }
  const anchorId = block.anchorId ?? (await request.dataModule?.ensureBlockAnchor?.(noteId, block));
  if (!anchorId) throw new Error("This block can't be linked to here.");
  return withAlias(`${noteTarget}#^${anchorId}`, alias || (labelled ? cleanLinkAlias(blockLabel(block)) : ""));
}

/** A heading's words. */
export function headingText({ text }: Pick<MarkdownBlock, "text">): string {
  return cleanHeadingText(parseAtxHeadingLine(text)?.text ?? text);
}

/** Signs that mean something inside a link would lead it elsewhere. */
function isPlainFragment(heading: string): boolean {
  return !/[[\]|^]/.test(heading);
}

const LABEL_LENGTH = 80;

/** The words of a block on one line, cut between words. */
export function blockLabel({ text }: Pick<MarkdownBlock, "text">, length = LABEL_LENGTH): string {
  const label = plainBlockText(text);
  if (label.length <= length) return label;
  const cut = label.slice(0, length);
  const words = cut.slice(0, Math.max(cut.lastIndexOf(" "), length / 2));
  // Where no blank parts the words, the cut may leave half an emoji.
  return `${words.replace(/\p{Surrogate}$/u, "").trimEnd()}…`;
}

/** A block as it reads, without its markers and anchors. */
export function plainBlockText(text: string): string {
  const words = withoutComments(text).split("\n").map(withoutLineStart).join("\n");
  return stripInlineMarkup(withPlainLinks(words).replace(/\s\^[\w-]+\s*$/, ""))
    .replace(/\s+/g, " ")
    .trim();
}

/** Words as they can stand behind the bar of a link, where brackets and bars would end it. */
export function cleanLinkAlias(text: string): string {
  return withoutComments(stripInlineMarkup(text.replace(/\[\[(?:[^[\]|]*\|)?([^[\]]*)\]\]/g, "$1")))
    .replace(/[[\]|\\\s]+/g, " ")
    .trim();
}

function withAlias(link: string, alias: string): string {
  return alias ? `${link}|${alias}` : link;
}
