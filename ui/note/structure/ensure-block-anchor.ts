import { parseAtxHeadingLine } from "../text/headings";
import { splitSourceLines } from "../text/source-lines";
import { type AnchorToken, collectAnchorTokens, newAnchorOffset, writeBlockAnchor } from "./anchor-tokens";
import { BLOCK_ANCHOR_ORIGIN, type BlockAnchorPort, type BodyMutation } from "./block-anchor-port";
import { type MarkdownBlock, scanMarkdownBlocks } from "./markdown-blocks";

/** The block to anchor, as the caller found it. */
export type BlockLocation = Pick<MarkdownBlock, "lineStart" | "lineEnd"> & { readonly anchorId?: string | null };

/** The heading that the caller has on screen, and the body it stands in. */
export interface AnchorGuard {
  readonly expectedSource: string;
  /** Refuses the anchor when the text has changed meanwhile, even if it reads the same again. */
  readonly expectedRevision?: object;
  readonly heading: {
    /** The whole line, without its line break. */
    readonly from: number;
    readonly to: number;
    readonly text: string;
    readonly lineStart: number;
    readonly lineEnd: number;
  };
}

export interface EnsureAnchorOptions {
  /** Given for a heading on screen: the anchor is written only while all is as the caller saw it. */
  readonly guard?: AnchorGuard | null;
  /** "mindmap" writes the anchors that mind maps read. */
  readonly marker?: "block" | "mindmap";
}

export type BlockAnchorErrorCode =
  "invalid-evidence" | "source-changed" | "heading-changed" | "ambiguous-anchor" | "session-unavailable";

const MESSAGES: Readonly<Record<BlockAnchorErrorCode, string>> = {
  "invalid-evidence": "What is known of the heading doesn't fit its note.",
  "source-changed": "The note was changed meanwhile.",
  "heading-changed": "The heading is no longer where it was.",
  "ambiguous-anchor": "Another line has the same link ID as the heading.",
  "session-unavailable": "The note is not open for editing.",
};

/** An anchor that was refused; nothing was written. */
export class BlockAnchorError extends Error {
  override readonly name = "BlockAnchorError";

  constructor(readonly code: BlockAnchorErrorCode) {
    super(MESSAGES[code]);
  }
}

/** The id of a block's anchor, which is written into the note when the block has none. */
export function ensureBlockAnchor(
  port: BlockAnchorPort,
  noteId: string,
  block: BlockLocation,
  { guard, marker = "block" }: EnsureAnchorOptions = {},
): Promise<string> {
  return port.withMutationLock(noteId, () =>
    guard ? anchorGuardedHeading(port, noteId, block, guard, marker) : anchorAnyBlock(port, noteId, block),
  );
}

async function anchorAnyBlock(port: BlockAnchorPort, noteId: string, block: BlockLocation): Promise<string> {
  if (block.anchorId) return block.anchorId;
  const edited = await port.applyRegisteredBodyEdit(noteId, { origin: BLOCK_ANCHOR_ORIGIN }, (body) =>
    anchorBlock(body, block),
  );
  if (edited.handled) return edited.value;
  const body = await port.readBody(noteId);
  if (body === null) throw new Error(`ensureBlockAnchor: note not found: ${noteId}`);
  const { value, insert } = anchorBlock(body, block);
  if (!insert) return value;
  let id = value;
  await port.reviseBody(noteId, (current) => {
    const { value: found, insert: added } =
      current === body ? { value, insert } : anchorBlock(current, movedBlock(body, current, block));
    id = found;
    return added ? current.slice(0, added.offset) + added.text + current.slice(added.offset) : current;
  });
  return id;
}

/** Where a block of `body` stands in `current`: the only one with its text, or the one that still is in its place. */
function movedBlock(body: string, current: string, { lineStart }: BlockLocation): BlockLocation {
  const isInPlace = (block: MarkdownBlock) => block.lineStart === lineStart;
  const meant = scanMarkdownBlocks(body).find(isInPlace);
  const alike = scanMarkdownBlocks(current).filter(({ text }) => text === meant?.text);
  const found = alike.length === 1 ? alike[0] : alike.find(isInPlace);
  if (!found) throw new BlockAnchorError("source-changed");
  return found;
}

function anchorBlock(body: string, location: BlockLocation): BodyMutation<string> {
  const block = scanMarkdownBlocks(body).find(({ lineStart }) => lineStart === location.lineStart);
  if (block?.anchorId) return { value: block.anchorId };
  const line = splitSourceLines(body)[block?.lineEnd ?? location.lineEnd];
  if (!line) throw new BlockAnchorError("source-changed");
  const id = newBlockAnchorId(body);
  const text = (line.text === "" ? "" : " ") + writeBlockAnchor(id);
  return { value: id, insert: { offset: line.start + newAnchorOffset(line.text), text } };
}

async function anchorGuardedHeading(
  port: BlockAnchorPort,
  noteId: string,
  block: BlockLocation,
  guard: AnchorGuard,
  marker: "block" | "mindmap",
): Promise<string> {
  validateAnchorGuard(guard);
  const committed = findCommittedAnchor(port.readRegisteredBody(noteId), block, guard, marker);
  if (committed) return committed;
  const { expectedRevision } = guard;
  const options = { origin: BLOCK_ANCHOR_ORIGIN, ...(expectedRevision && { expectedRevision }) };
  const edited = await port.applyRegisteredBodyEdit(noteId, options, (body) =>
    anchorHeadingUnderGuard(body, block, guard, marker),
  );
  if (!edited.handled) throw new BlockAnchorError("session-unavailable");
  return edited.value;
}

/** Checks that the guard agrees with itself. */
function validateAnchorGuard({ expectedSource, expectedRevision, heading }: AnchorGuard): void {
  const line = typeof expectedSource === "string" ? splitSourceLines(expectedSource)[heading?.lineStart] : undefined;
  const hasRevision =
    (typeof expectedRevision === "object" && expectedRevision !== null) ||
    ["function", "undefined"].includes(typeof expectedRevision);
  if (
    !line ||
    !hasRevision ||
    heading.lineEnd !== heading.lineStart + 1 ||
    heading.from !== line.start ||
    heading.to !== line.contentEnd ||
    heading.text !== line.text
  ) {
    throw new BlockAnchorError("invalid-evidence");
  }
}

const COMMENT_PIECE = /^ <!--\^=([A-Za-z0-9_-]{8,})-->$/;
const NODE_PIECE = /^ <!--mm:([A-Za-z0-9]{2,16})(?: bg=#[0-9A-Fa-f]{6})?-->$/;
const NODE_ANCHOR = /<!--mm:([A-Za-z0-9]{2,16})(?: bg=#[0-9A-Fa-f]{6})?-->/g;

/** The anchor that an earlier attempt wrote whose answer got lost: the only difference to what the caller saw. */
function findCommittedAnchor(
  body: string | null,
  block: BlockLocation,
  { expectedSource, heading }: AnchorGuard,
  marker: "block" | "mindmap",
): string | null {
  if (body === null || body === expectedSource || !isHeadingsLine(block, heading)) return null;
  const offset = heading.from + newAnchorOffset(heading.text);
  const before = expectedSource.slice(0, offset);
  const after = expectedSource.slice(offset);
  const piece = body.slice(before.length, body.length - after.length);
  if (body !== before + piece + after) return null;
  const id = (marker === "mindmap" ? NODE_PIECE : COMMENT_PIECE).exec(piece)?.[1];
  if (id === undefined) return null;
  const anchors = anchorsOf(body);
  if (marker === "mindmap") return occurrences(nodeIdsOf(body), id) === 1 && !anchors.has(id) ? id : null;
  const anchored = scanMarkdownBlocks(body).find(({ lineStart }) => lineStart === heading.lineStart);
  return anchored?.kind === "heading" && anchored.anchorId === id && anchors.get(id)?.length === 1 ? id : null;
}

function anchorHeadingUnderGuard(
  body: string,
  location: BlockLocation,
  { expectedSource, heading }: AnchorGuard,
  marker: "block" | "mindmap",
): BodyMutation<string> {
  if (body !== expectedSource) throw new BlockAnchorError("source-changed");
  const block = scanMarkdownBlocks(body).find(({ lineStart }) => lineStart === heading.lineStart);
  if (!isHeadingsLine(location, heading) || block?.kind !== "heading" || !parseAtxHeadingLine(heading.text)?.text) {
    throw new BlockAnchorError("heading-changed");
  }
  const anchors = anchorsOf(body);
  if (block.anchorId) {
    if (anchors.get(block.anchorId)?.length !== 1) throw new BlockAnchorError("ambiguous-anchor");
    return { value: block.anchorId };
  }
  const offset = heading.from + newAnchorOffset(heading.text);
  if (marker === "block") {
    const id = newBlockAnchorId(body);
    return { value: id, insert: { offset, text: ` ${writeBlockAnchor(id)}` } };
  }
  if (heading.text.includes("<!--mm:")) throw new BlockAnchorError("ambiguous-anchor");
  const nodeIds = nodeIdsOf(body);
  const id = newNodeAnchorId((candidate) => anchors.has(candidate) || nodeIds.includes(candidate));
  return { value: id, insert: { offset, text: ` <!--mm:${id}-->` } };
}

function isHeadingsLine(block: BlockLocation, heading: AnchorGuard["heading"]): boolean {
  return block.lineStart === heading.lineStart && block.lineEnd === heading.lineStart;
}

function anchorsOf(body: string): ReadonlyMap<string, readonly AnchorToken[]> {
  // Only the ids and their number matter here.
  return collectAnchorTokens(body.split("\n"), []);
}

function nodeIdsOf(body: string): string[] {
  return Array.from(body.matchAll(NODE_ANCHOR), (match) => match[1] ?? "");
}

function occurrences(ids: readonly string[], id: string): number {
  return ids.filter((candidate) => candidate === id).length;
}

const BLOCK_ID_LENGTH = 10;
const NODE_ID_LENGTH = 8;
const ID_ALPHABET = "abcdefghijklmnopqrstuvwxyz0123456789";

function newBlockAnchorId(body: string): string {
  // An id may also stand in code, where a search of the text would find it.
  return newId(BLOCK_ID_LENGTH, (candidate) => body.includes(candidate));
}

/** An id for a mind map's own anchor that the note doesn't use yet. */
export function newNodeAnchorId(isTaken: (id: string) => boolean): string {
  return newId(NODE_ID_LENGTH, isTaken);
}

function newId(length: number, taken: (id: string) => boolean): string {
  while (true) {
    const bytes = crypto.getRandomValues(new Uint8Array(length));
    const id = Array.from(bytes, (byte) => ID_ALPHABET[byte % ID_ALPHABET.length]).join("");
    if (!taken(id)) return id;
  }
}
