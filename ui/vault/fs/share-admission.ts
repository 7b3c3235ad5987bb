import { isHiddenVaultPath, isInFolder, validateVaultRelativePath } from "../../../shared/fs/paths";
import { asPlainObject, isPlainObject } from "../../../shared/json/values";
import { parseShareLinkBinding } from "../../note/links/share-link-bindings";
import { decodeNoteText } from "../../note/text/decode-utf8";
import { parseFrontmatter } from "../../note/text/frontmatter-reader";
import { isHeaderBegun } from "../../note/text/header-layout";
import { INK_LIMITS } from "../../records/ink/constants";
import { inkSidecarPaths } from "../../records/ink/note-paths";
import { CONFLICT_REPORT_SUFFIX } from "../../records/sync/path-kinds";
import type { ShareRefusal } from "../../records/sync/share-refusals";
import { assetMimeTypeForPath, checkAssetAdmission, checkNoteAdmission, isPrivateText } from "./admission";
import { classifyVaultPath, type SidecarKind } from "./classification";
import { placesInShare } from "./places-in-share";
import { validateSidecarBytes } from "./sidecar-validation";

/** What the index tells of a note. */
export interface ShareNote {
  readonly id: string;
  readonly path: string;
  readonly private: boolean;
}

export interface ShareAdmissionContext {
  /** The shared folders here; the empty path is the whole vault. */
  readonly roots: readonly string[];
  /** The vault to which links of shared notes belong. */
  readonly originVaultId?: string;
  /**
   * The file comes from the others, who may still show a note that was taken back since. Its owner has that note; nothing
   * of it leaves, as what the owner changes beside it is asked about once more.
   */
  readonly isIncoming?: boolean;
  /** The file comes from others, and lies here already. What they did to it before its note became private joins it. */
  readonly isHere?: boolean;
  /** The folders are somebody else's. What a card names may be with that person alone, and isn't here. */
  readonly isMember?: boolean;
  /** Notes that the file here shows already. Their owner may have moved them out of the folder since. */
  readonly shownHere?: { has(noteId: string): boolean };
  /** Files that lie elsewhere, and come along into the shared folders before anything of these leaves. */
  readonly comingAlong?: { has(path: string): boolean };
  /** Whether a path belongs to the person alone, also inside a shared folder. */
  isPersonal?(path: string): boolean;
  noteAtPath(path: string): ShareNote | null;
  noteById(noteId: string): ShareNote | null;
  /** The note whose handwriting lies at this path. */
  inkOwnerAtPath?(path: string): ShareNote | null;
  /**
   * Whether one of these notes, of which a file beside a note names no more than the ids, may have been written just now. Without
   * this, they count as gone.
   */
  mayBeUnseen?(path: string, noteIds: readonly string[]): Promise<boolean>;
  /** More than one file has the id. */
  isDuplicate(noteId: string): boolean;
  /** Whether the others have the note at a path, under this id. However many copies it has, it goes on. */
  isWithOthers?(path: string, noteId: string): boolean;
  /** Whether a file lies at a path that is no note. */
  hasAsset?(path: string): boolean;
  /** Whether a file that is no note is its owner's alone, such as a picture that only private notes show. */
  isSecret?(path: string): Promise<boolean>;
  /** What the others have of the file that is about to leave. */
  sharedContent?(): Promise<Uint8Array | null>;
  read(path: string): Promise<Uint8Array>;
}

/** A file that may not leave this device. Its message is the code. */
export class ShareAdmissionError extends Error {
  override readonly name = "ShareAdmissionError";

  constructor(readonly code: ShareRefusal) {
    super(code);
  }
}

/** Nobody can tell yet whether a file may leave. Whoever asks tries again. */
export class UndecidedError extends Error {
  override readonly name = "UndecidedError";
}

/** Nobody writes a longer one, and windows that open it would stand still. */
const MAX_SHARED_NOTE_BYTES = 16 * 1024 * 1024;
const MAX_SIDECAR_BYTES = 100 * 1024 * 1024 - 28;
export const MAX_COLLABORATIVE_LINKS_BYTES = 1024 * 1024;
const SIDECAR_LIMITS: Partial<Record<SidecarKind, number>> = {
  ink: INK_LIMITS.bytes,
  links: MAX_COLLABORATIVE_LINKS_BYTES,
};

/**
 * May a file go to other people? Refuses with a `ShareAdmissionError` if it may not. Of a long one its size is enough, as
 * long as nobody sends it. Null stands for a deletion.
 */
export async function admitShareContent(
  context: ShareAdmissionContext,
  path: string,
  content: Uint8Array | number | null,
): Promise<void> {
  if (context.isPersonal?.(path)) return refuse("personal-inbox");
  if (rootOf(context, path) === null) return refuse("outside-share-root");
  const refusal = refusalOfSharedName(path);
  if (refusal) return refuse(refusal);
  if (content === null) return;
  const place = classifyVaultPath(path);
  if (place.category === "ordinary-asset") return admitAsset(context, path, content);
  if (typeof content === "number") throw new TypeError("Whether a note may leave, its text tells.");
  if (place.category === "note-sidecar") return admitSidecar(context, path, place.sidecarKind, content);
  return admitNote(context, path, content);
}

/**
 * The same as far as a file's name tells, by its path in the shared folder: notes, what lies beside them, and files that
 * only show something may travel. Neither settings, nor anything that is hidden or could be started gets in or out. Nobody
 * asks for more where a file comes from others, or where the vault is to know which files a share leaves to it.
 */
export function refusalOfSharedName(path: string): ShareRefusal | null {
  if (isHiddenVaultPath(path)) return "unshareable-content";
  if (path.toLowerCase().endsWith(CONFLICT_REPORT_SUFFIX)) return "conflict-report";
  // One with a name that not every device can store travels, too: it stays as the others have it, and is named.
  const { category } = classifyVaultPath(validateVaultRelativePath(path) ?? `file${/(\.\w+)*$/.exec(path)![0]}`);
  if (category === "ordinary-asset") return assetMimeTypeForPath(path) === null ? "unsupported-type" : null;
  return category === "ordinary-note" || category === "note-sidecar" ? null : "unshareable-content";
}

/**
 * The same as far as the size of a file tells, and of one that only shows something its content. It is asked of what
 * leaves and of what comes.
 */
export function refusalOfSharedContent(path: string, content: Uint8Array | number): ShareRefusal | null {
  const place = classifyVaultPath(path);
  const size = typeof content === "number" ? content : content.length;
  if (place.category === "note-sidecar") {
    return size > (SIDECAR_LIMITS[place.sidecarKind] ?? MAX_SIDECAR_BYTES) ? "sidecar-too-large" : null;
  }
  if (place.category !== "ordinary-asset") return size > MAX_SHARED_NOTE_BYTES ? "oversized" : null;
  const admission = checkAssetAdmission(path, content);
  return admission.ok ? null : admission.code;
}

async function admitAsset(
  { isSecret }: ShareAdmissionContext,
  path: string,
  content: Uint8Array | number,
): Promise<void> {
  const refusal = refusalOfSharedContent(path, content);
  if (refusal) refuse(refusal);
  if (typeof content !== "number" && isPrivateText(content)) refuse("private-note");
  if (await isSecret?.(path)) refuse("private-asset");
}

/** The first shared folder that the path lies in. A shared folder doesn't lie in itself. */
function rootOf({ roots, isPersonal }: ShareAdmissionContext, path: string): string | null {
  if (validateVaultRelativePath(path) === null || isPersonal?.(path)) return null;
  return roots.find((root) => path !== root && isInFolder(path, root)) ?? null;
}

async function admitNote(context: ShareAdmissionContext, path: string, bytes: Uint8Array): Promise<void> {
  const refusal = refusalOfSharedContent(path, bytes);
  if (refusal) refuse(refusal);
  const admission = checkNoteAdmission(bytes, context.noteAtPath(path)?.id);
  if (!admission.ok) refuse(admission.code);
  const { id } = readNote(bytes).data;
  if (typeof id !== "string" || id.trim() === "") {
    return refuse(isHeaderBegun(decodeNoteText(bytes)) ? "unfinished-header" : "missing-note-identity");
  }
  if (context.isWithOthers?.(path, id)) return;
  const other = context.noteById(id);
  const isTaken =
    context.isDuplicate(id) ||
    (other !== null && other.path !== path && (await holdsIdentity(context, other.path, id)));
  if (isTaken) refuse("duplicate-note-identity");
}

/** Whether several files have a note's id, and nobody can tell yet which one the others get. */
function isAmbiguous(context: ShareAdmissionContext, noteId: string): boolean {
  if (context.isIncoming || !context.isDuplicate(noteId)) return false;
  return !context.isWithOthers?.(context.noteById(noteId)?.path ?? "", noteId);
}

/** Whether a file has the id by now. One that can't be read may well have it. */
async function holdsIdentity(context: ShareAdmissionContext, path: string, id: string): Promise<boolean> {
  try {
    return readNote(await context.read(path)).data["id"] === id;
  } catch (error) {
    return !(error instanceof Error && error.name === "NotFoundError");
  }
}

async function admitSidecar(
  context: ShareAdmissionContext,
  path: string,
  kind: SidecarKind,
  bytes: Uint8Array,
): Promise<void> {
  const refusal = refusalOfSharedContent(path, bytes);
  if (refusal) return refuse(refusal);
  const owner =
    kind === "ink" ? (context.inkOwnerAtPath?.(path) ?? null) : context.noteAtPath(path.replace(SIDECAR_ENDING, ".md"));
  const isHidden = owner?.private === true && !context.isHere;
  const isOut = !owner || isHidden || isAmbiguous(context, owner.id) || rootOf(context, owner.path) === null;
  const text = isOut ? null : await context.read(owner.path).catch(() => null);
  const admission = text && checkNoteAdmission(text, owner!.id);
  const isOpen = admission?.ok || (context.isHere && admission?.code === "private-note");
  if (isOut || !text || !isOpen) return refuse("sidecar-owner-unavailable");
  if (kind === "ink") return admitHandwriting(context, path, bytes, { owner, text });
  if (kind === "links") checkCollaborativeLinks(context, owner, bytes);
  const check = (isApprovedAssetPath: (asset: string) => boolean) =>
    validateSidecarBytes({
      ...{ path, bytes, isApprovedAssetPath },
      accessibleNoteIds: { has: (id) => mayShow(context, id) && !isAmbiguous(context, id) },
      isMissingNote: (id) => context.noteById(id) === null,
    });
  let result = check((asset) => isSharedAsset(context, asset));
  if (!result.ok && result.code === "unsafe-asset") {
    // It may be gone, or private: somebody else has put it there, by its path in their vault.
    const known = await namedByShared(context, path);
    result = check((asset) => known.has(asset) || isSharedAsset(context, asset));
  }
  if (!result.ok) {
    // Files from elsewhere come along once nothing else keeps a canvas here: that is what its owner has to hear of.
    const others = result.code === "unsafe-asset" ? check(() => true) : result;
    return refuse(others.ok ? result.code : others.code);
  }
  if (context.isIncoming) return;
  const unknown = result.targetNoteIds.filter((id) => context.noteById(id) === null);
  if (unknown.length > 0 && (await context.mayBeUnseen?.(path, unknown))) {
    throw new UndecidedError("A note that it shows may have been written just now.");
  }
  // A note may have become private since the index last saw it.
  for (const id of result.targetNoteIds) {
    const target = context.noteById(id);
    if (target && !checkNoteAdmission(await context.read(target.path), id).ok) return refuse("private-sidecar-target");
  }
}

/**
 * Members name a file by its path in their own vault, and so does the owner. What others have named may lead nowhere here, as
 * the card of a private file or of a deleted one.
 */
function isSharedAsset(context: ShareAdmissionContext, path: string): boolean {
  if (classifyVaultPath(path).category !== "ordinary-asset") return false;
  return (
    ((context.isIncoming || context.isMember) && context.hasAsset?.(path) === false) ||
    context.comingAlong?.has(path) ||
    rootOf(context, path) !== null ||
    placesInShare(context.roots, path).some((place) => context.hasAsset?.(place))
  );
}

/** The files that the others' version of a canvas or the like names. It can tell them nothing new of these. */
async function namedByShared({ sharedContent }: ShareAdmissionContext, path: string): Promise<ReadonlySet<string>> {
  const bytes = (await sharedContent?.()) ?? null;
  const everything = { accessibleNoteIds: { has: () => true }, isApprovedAssetPath: () => true };
  return new Set(bytes && validateSidecarBytes({ path, bytes, ...everything }).attachmentPaths);
}

const SIDECAR_ENDING = /\.(?:canvas\.json|blocks\.json|outline\.json|links\.json|excalidraw)$/i;

function admitHandwriting(
  context: ShareAdmissionContext,
  path: string,
  bytes: Uint8Array,
  { owner, text }: { readonly owner: ShareNote; readonly text: Uint8Array },
): void {
  const { type, inkFile } = readNote(text).data;
  const pair = inkSidecarPaths({
    type: String(type ?? ""),
    subdir: "",
    filename: owner.path,
    ...(inkFile !== undefined && { inkFile }),
  });
  if (pair?.sidecarPath !== path || rootOf(context, path) !== rootOf(context, owner.path)) {
    refuse("sidecar-owner-unavailable");
  }
  const accessibleNoteIds = new Set([owner.id]);
  const { ok } = validateSidecarBytes({ path, bytes, accessibleNoteIds, expectedOwnerNoteId: owner.id });
  if (!ok) refuse("invalid-ink");
}

function checkCollaborativeLinks(context: ShareAdmissionContext, owner: ShareNote, bytes: Uint8Array): void {
  const { noteId, bindings } = asPlainObject(readJson(bytes));
  if (noteId !== owner.id || !isPlainObject(bindings)) refuse("invalid-collaborative-links");
  for (const [key, value] of Object.entries(bindings)) {
    const binding = parseShareLinkBinding(key, value);
    const isSound =
      binding?.sourceNoteId === owner.id &&
      (binding.state !== "target" ||
        ((context.originVaultId === undefined || binding.target.originVaultId === context.originVaultId) &&
          isShared(context, binding.target.noteId)));
    if (!isSound) refuse("invalid-collaborative-links");
  }
}

/** Whether a canvas or the like may show a note. */
function mayShow(context: ShareAdmissionContext, noteId: string): boolean {
  if (context.isIncoming && context.shownHere?.has(noteId)) return true;
  const note = context.isIncoming ? context.noteById(noteId) : null;
  return note ? rootOf(context, note.path) !== null : isShared(context, noteId);
}

/** Whether the members of the share may know that this note exists. */
function isShared(context: ShareAdmissionContext, noteId: string): boolean {
  const note = context.noteById(noteId);
  return note !== null && !note.private && rootOf(context, note.path) !== null;
}

function readNote(bytes: Uint8Array) {
  return parseFrontmatter(new TextDecoder("utf-8", { fatal: true }).decode(bytes));
}

function readJson(bytes: Uint8Array): unknown {
  try {
    return JSON.parse(new TextDecoder("utf-8", { fatal: true }).decode(bytes));
  } catch {
    return null;
  }
}

function refuse(code: ShareRefusal): never {
  throw new ShareAdmissionError(code);
}
