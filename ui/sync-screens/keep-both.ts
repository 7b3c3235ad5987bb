import { fileNameOf, folderOf, isInFolder } from "../../shared/fs/paths";
import { VAULT_CONFIG_FOLDER } from "../note/registry-files";
import { patchNoteFile } from "../note/text/note-file";
import { allocateInkDuplicateIds } from "../records/ink/duplicate-sheet";
import { parseInkDocumentInSlices } from "../records/ink/ink-document";
import { isLockedNoteHeader } from "../records/locked-notes/locked-note-file";
import type { ConflictReview, ReviewedVersion } from "../records/sync/conflict-review";
import { syncedFileKind } from "../records/sync/path-kinds";
import { parseNoteFile } from "../vault/data-layer/notes/note-files";
import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";
import { saveBeside } from "../vault/fs/save-beside";

type ActiveReview = Extract<ConflictReview, { state: "active" }>;
type Files = Pick<VaultDataLayer, "statFile" | "writeFileNew" | "readInk" | "prepareInkDuplicate" | "createInk">;

export interface KeptCopy {
  readonly name: string;
  /** Which version then stays in the file's place. */
  readonly resolution: "keep-local" | "keep-incoming";
}

/** Whether both versions can stand beside each other: files of their own can, and those that belong to a note can't. */
export function canKeepBoth(path: string, { local, incoming }: ActiveReview): boolean {
  const [ours, theirs] = [bytesOf(local), bytesOf(incoming)];
  if (!ours || !theirs || isInFolder(path, VAULT_CONFIG_FOLDER)) return false;
  const kind = syncedFileKind(path);
  if (kind === "note") return !isLocked(ours) || !isLocked(theirs);
  return ["opaque", "text", "drawing", "ink"].includes(kind);
}

/**
 * Whether a note is locked in one version: whichever is kept, the other is gone for good, since nothing readable may stay
 * of a locked note.
 */
export function isLockedInOne(path: string, { local, incoming }: ActiveReview): boolean {
  return syncedFileKind(path) === "note" && [bytesOf(local), bytesOf(incoming)].some((note) => note && isLocked(note));
}

/** Saves one version as a file of its own. The conflict is still to be ended. */
export async function saveOtherVersion(data: Files, path: string, review: ActiveReview): Promise<KeptCopy> {
  if (syncedFileKind(path) === "ink") return copyHandwriting(data, path, bytesOf(review.local)!);
  const filename = fileNameOf(path).replace(/(?=\.[^.]*$)|$/, " (other version)");
  const isNote = syncedFileKind(path) === "note";
  const incoming = bytesOf(review.incoming)!;
  const staysIncoming = isNote && isLocked(incoming);
  const bytes = staysIncoming ? bytesOf(review.local)! : incoming;
  const content = isNote ? asAnotherNote(bytes, "other version") : bytes;
  const name = fileNameOf(await saveBeside(data, path, filename, content));
  return { name, resolution: staysIncoming ? "keep-incoming" : "keep-local" };
}

/** What is sealed opens only as the note that it was sealed for. */
function isLocked(note: Uint8Array): boolean {
  return isLockedNoteHeader(parseNoteFile(note).frontmatter);
}

function bytesOf({ content }: ReviewedVersion): Uint8Array | null {
  return content.availability === "available" ? content.bytes : null;
}

/** Two notes can't have one id. This one gets its own when somebody opens it. `mark` tells their titles apart. */
export function asAnotherNote(bytes: Uint8Array, mark: string): Uint8Array {
  const { frontmatter, content, rawText, isUtf8 } = parseNoteFile(bytes);
  if (!isUtf8) return bytes;
  const { id: _, title, ...others } = frontmatter;
  const named = typeof title === "string" && title !== "" ? { title: `${title} (${mark})` } : {};
  return new TextEncoder().encode(patchNoteFile(rawText, { ...others, ...named }, content));
}

/** A page belongs to its note: the copy gets one, and the incoming version takes the place of the old page. */
async function copyHandwriting(data: Files, path: string, local: Uint8Array): Promise<KeptCopy> {
  const { id: sourceId } = await parseInkDocumentInSlices(local);
  const current = await data.readInk(sourceId);
  const name = "Ink copy";
  if (current.status === "ready") {
    const prepared = await data.prepareInkDuplicate(sourceId, {
      ...allocateInkDuplicateIds(current.sheet, () => crypto.randomUUID()),
      operationId: crypto.randomUUID(),
      noteId: crypto.randomUUID(),
      title: name,
      subdir: folderOf(path),
      createdAt: Date.now(),
      expectedRevision: current.revision,
      expectedLifecycleRevision: current.lifecycleRevision,
    });
    const created = prepared.status === "prepared" ? await data.createInk(prepared.request) : null;
    if (created && created.status !== "blocked") return { name, resolution: "keep-incoming" };
  }
  throw new Error("The handwriting could not be copied. No changes were made; please retry.");
}
