import { assetOpenRoute } from "../../../shared/asset-viewer-registry/built-in";
import { decodeReadable } from "../../../shared/decode-readable";
import { fileNameOf, folderOf, isMarkdownPath, normalizePathSegments } from "../../../shared/fs/paths";
import { cloneJson } from "../../../shared/json/values";
import { parseEmbedTarget, parseLocalLinkDestination } from "../../note/links/link-destinations";
import type { PathMove } from "../../records/workspace/navigation-paths";
import type { ReferenceRepairEdit } from "./ports";
import { CARD_KINDS, type ReferenceEntry, type ReferenceSourceRecord } from "./records";
import { namesWholeFile } from "./written-path";

/** What one source needs so that its references follow moved files. */
export interface ReferenceRepairPlan {
  /** As it was before the moves. */
  readonly record: ReferenceSourceRecord;
  readonly edits: readonly ReferenceRepairEdit[];
}

/** Moves in the order in which they are tried for a path: that of a file before that of its folder. */
export function orderMoves<Move extends PathMove>(moves: readonly Move[]): Move[] {
  return [...moves].sort((a, b) => b.from.length - a.from.length);
}

/**
 * Works out the new text of every path in a source, written as the old one was. Takes ordered moves, in a list that
 * doesn't change any more.
 */
export function planReferenceRepair(record: ReferenceSourceRecord, moves: readonly PathMove[]): ReferenceRepairPlan {
  const { path } = record.source;
  const source = { before: path, after: pathAfterMoves(path, moves) };
  const edits = record.references.flatMap((entry) => repairOf(entry, source, moves) ?? []);
  return { record: cloneJson(record), edits };
}

/** What one reference of a source needs. Null if it stays as it is. */
export function repairOf(
  entry: ReferenceEntry,
  source: MovedFile,
  moves: readonly PathMove[],
): ReferenceRepairEdit | null {
  if (entry.target.kind !== "path" || followsByName(entry)) return null;
  const target = { before: entry.target.path, after: pathAfterMoves(entry.target.path, moves) };
  const isFromRoot = countsFromRoot(entry);
  // With its folder, all that stands beside it comes along.
  const isMovedAlone = movedPaths(moves).has(source.before);
  // Such a card is found from where its own file lies.
  const isCardFromAround = entry.pathStyle === "canonical" && CARD_KINDS.has(entry.kind) && entry.raw !== target.before;
  const isContested = mayLeadElsewhere(entry, moves) || (isFromRoot && isMovedAlone);
  // Only a relative path depends on where its own file lies.
  const isTouched =
    target.before !== target.after ||
    ((entry.pathStyle === "relative" || isCardFromAround) && source.before !== source.after && !leadsNowhere(entry)) ||
    isContested;
  const after = isTouched ? repairedText(entry, source, target) : null;
  // Whether another file stands beside the note then, and comes first, is seen once all have moved.
  if (after === null || (after === entry.raw && !(isFromRoot && isContested))) return null;
  return { kind: entry.kind, locator: entry.locator, before: entry.raw, after };
}

/**
 * Whether there is nothing for a link to follow, as in `[page kind](g)`. A picture that is missing may still be on its
 * way from another device.
 */
function leadsNowhere({ resolution, target }: ReferenceEntry): boolean {
  if (resolution !== "missing" || target.kind !== "path") return false;
  return isMarkdownPath(target.path) || assetOpenRoute(target.path) === null;
}

/** A wikilink to a Markdown file names it by its title or name, and follows like all links between such files. */
function followsByName({ kind, target }: ReferenceEntry): boolean {
  return (kind === "wikilink" || kind === "wiki-image") && target.kind === "path" && isMarkdownPath(target.path);
}

/** Whether a Markdown link names its file as seen from the vault's root, though nothing in it says so. */
export function countsFromRoot({ kind, pathStyle }: ReferenceEntry): boolean {
  return pathStyle === "canonical" && (kind === "markdown-link" || kind === "markdown-image");
}

/** A name alone finds one file of several, and a path one of two. Another one may come before it now. */
function mayLeadElsewhere(entry: ReferenceEntry, moves: readonly PathMove[]): boolean {
  const { pathStyle, resolution, target } = entry;
  if ((pathStyle !== "wiki" && !countsFromRoot(entry)) || resolution === "missing" || target.kind !== "path")
    return false;
  let names = movedNames.get(moves);
  if (!names) {
    names = new Set(moves.flatMap(({ from, to }) => [from, to]).map((path) => fileNameOf(path).toLowerCase()));
    movedNames.set(moves, names);
  }
  return names.has(fileNameOf(target.path).toLowerCase());
}

const movedNames = new WeakMap<readonly PathMove[], ReadonlySet<string>>();

/** The moves by their old paths: thousands of files may move at once, and all that refers to them asks. */
const destinations = new WeakMap<readonly PathMove[], ReadonlyMap<string, string>>();

/**
 * Where a path leads after ordered moves: that of a moved file, or of a file inside a moved folder. The list must not
 * change after the first call.
 */
export function pathAfterMoves(path: string, moves: readonly PathMove[]): string {
  const byOldPath = movedPaths(moves);
  for (let end = path.length; end > 0; end = path.lastIndexOf("/", end - 1)) {
    const to = byOldPath.get(path.slice(0, end));
    if (to !== undefined) return to + path.slice(end);
  }
  return path;
}

function movedPaths(moves: readonly PathMove[]): ReadonlyMap<string, string> {
  let byOldPath = destinations.get(moves);
  if (!byOldPath) {
    // The first of two moves of one path counts.
    byOldPath = new Map(moves.map(({ from, to }) => [from, to] as const).reverse());
    destinations.set(moves, byOldPath);
  }
  return byOldPath;
}

export interface MovedFile {
  readonly before: string;
  readonly after: string;
}

/** The new text, or null when the old one still leads there. */
function repairedText({ kind, raw, pathStyle }: ReferenceEntry, source: MovedFile, target: MovedFile): string | null {
  switch (kind) {
    case "image-property":
      return repairedImageProperty(raw, target);
    case "canvas-card":
    case "drawing-card":
    case "block-image":
      return repairedCard(raw, source, target);
    case "import-source":
      return target.after;
  }
  if (pathStyle === "pdf") {
    const url = new URL(raw);
    url.searchParams.set("path", target.after);
    return url.href;
  }
  const isWhole = namesWholeFile(raw, target.before);
  if (!isWhole && !parseLocalLinkDestination(raw)) return null;
  let path = target.after;
  if (pathStyle === "relative") {
    path = relativePath(source.after, target.after);
    if (path === relativePath(source.before, target.before)) return null;
    if (raw.startsWith("./") && !path.startsWith(".")) path = `./${path}`;
  } else if (pathStyle === "root") {
    path = `/${path}`;
  }
  // "&#32;" is a blank.
  const suffixStart = isWhole ? -1 : raw.search(/\?|(?<!&)#/);
  const suffix = suffixStart < 0 ? "" : raw.slice(suffixStart);
  const isMarkdown = kind === "markdown-link" || kind === "markdown-image";
  const encoded = isMarkdown ? encodeForMarkdown(path) : encodeForWikilink(path);
  return withKnownSpelling(encoded, suffix === "" ? raw : raw.slice(0, suffixStart)) + suffix;
}

/** What stays of a path is written as it was: there is more than one way to write a blank or a bracket. */
function withKnownSpelling(path: string, old: string): string {
  const before = old.split("/").reverse();
  const after = path.split("/").reverse();
  const isSame = (name: string, at: number) => {
    const [read, known = ""] = [decodeReadable(name), before[at]];
    return read === decodeReadable(known) || read === parseLocalLinkDestination(known)?.path;
  };
  const changed = after.findIndex((name, at) => !isSame(name, at));
  const kept = changed < 0 ? after.length : changed;
  return [...before.slice(0, kept), ...after.slice(kept)].reverse().join("/");
}

/** Somebody else may have put it there, by its path in their own vault: what lies around the shared folder stays theirs. */
function repairedCard(raw: string, source: MovedFile, { before, after }: MovedFile): string {
  if (before.endsWith(`/${raw}`)) return withoutFoldersAround(raw, source.after, { before, after });
  const [written, names] = [raw, before].map((path) => path.split("/").reverse());
  const shared = written!.findIndex((name, at) => name !== names![at]);
  const folder = shared > 0 ? names!.slice(shared).reverse().join("/") : "";
  if (folder === "" || ![source.after, after].every((path) => path.startsWith(`${folder}/`))) return after;
  return written!.slice(shared).reverse().join("/") + after.slice(folder.length);
}

/** A path that begins with a folder around the card's own file goes on to do so, if there still is one. */
function withoutFoldersAround(raw: string, source: string, { before, after }: MovedFile): string {
  const around = before.slice(0, -raw.length);
  const length = after.startsWith(around)
    ? around.length
    : after.length - lastNames(after, raw.split("/").length).length;
  const [top, ...rest] = after.slice(length).split("/");
  return rest.length > 0 && source.startsWith(`${after.slice(0, length)}${top}/`) ? after.slice(length) : after;
}

function lastNames(path: string, count: number): string {
  return path.split("/").slice(-count).join("/");
}

function repairedImageProperty(raw: string, target: MovedFile): string | null {
  const value = parseEmbedTarget(raw);
  if (!value) return null;
  if (normalizePathSegments(value.target) === target.after) return null;
  if (!value.embed) return target.after;
  const text = `![[${target.after}${value.alias && `|${value.alias}`}]]`;
  const back = parseEmbedTarget(text);
  // An embed can't name every file, a plain value can.
  return back?.target === target.after && back.alias === value.alias ? text : target.after;
}

/** The way from the folder of one file to another file. */
export function relativePath(from: string, to: string): string {
  const start = folderOf(from) === "" ? [] : folderOf(from).split("/");
  const end = to.split("/");
  let shared = 0;
  while (shared < start.length && shared < end.length - 1 && start[shared] === end[shared]) shared += 1;
  return [...start.slice(shared).map(() => ".."), ...end.slice(shared)].join("/");
}

export function encodeForMarkdown(path: string): string {
  const encoded = path.split("/").map(encodeURIComponent).join("/");
  // Parentheses may stand in a link as long as they pair up.
  return hasPairedParentheses(encoded) ? encoded : encoded.replace(/[()]/g, percentEncode);
}

function hasPairedParentheses(text: string): boolean {
  let open = 0;
  for (const character of text) {
    if (character === "(") open += 1;
    if (character === ")") open -= 1;
    if (open < 0) return false;
  }
  return open === 0;
}

/** Leaves the path readable, but for what ends a wikilink's target or would be read as something else. */
export function encodeForWikilink(path: string): string {
  const encoded = path.replace(/[%#?^|[\]\\]|^\s|\s$/g, percentEncode);
  return /^[a-z][a-z\d+.-]*:/i.test(encoded) ? encoded.replace(":", percentEncode) : encoded;
}

function percentEncode(character: string): string {
  return `%${character.charCodeAt(0).toString(16).toUpperCase().padStart(2, "0")}`;
}
