import { isMissingEntryError } from "../../../shared/fs/errors";
import { isMarkdownPath } from "../../../shared/fs/paths";
import type { RemoteApplyContext } from "../../records/sync/apply";
import type { ManifestEntry } from "../../records/sync/manifest";
import { noteBeside } from "../../vault/fs/classification";
import { isPrivateNote } from "./private-note";

/**
 * Whether what lies at a path is this person's alone, although others have its folder, too: a private or locked note, what
 * stands beside one, or any other file that is marked so. Nothing that others do to theirs may change it.
 */
export async function isSecretHere(
  context: Pick<RemoteApplyContext, "addressing" | "manifest" | "noteOf" | "vault">,
  path: string,
): Promise<boolean> {
  if (context.addressing !== "by-file") return false;
  if (context.manifest.at(path)?.mark === "secret") return true;
  const note = noteOf(context, path);
  if (!isMarkdownPath(note)) return false;
  try {
    return isPrivateNote(context, note, await context.vault.fs.read(note));
  } catch (error) {
    if (isMissingEntryError(error)) return false;
    throw error;
  }
}

/** The note to which a file belongs. Its own path for notes and whatever belongs to none. */
export function noteOf(context: Pick<RemoteApplyContext, "noteOf">, path: string): string {
  return context.noteOf?.(path) ?? noteBeside(path);
}

/**
 * Whether a file keeps its name, whatever the others call theirs: besides what is secret, all that was never sent from
 * where its owner collects what comes in, or a private note was. Elsewhere, nothing would tell any more that it isn't for others.
 */
export async function keepsItsName(
  context: Pick<RemoteApplyContext, "addressing" | "manifest" | "noteOf" | "vault" | "isPersonal" | "isPrivatePlace">,
  { path, serverRevId }: Pick<ManifestEntry, "path" | "serverRevId">,
): Promise<boolean> {
  if (path === null) return false;
  const isOwn = context.isPersonal?.(path) === true || context.isPrivatePlace?.(path) === true;
  return (serverRevId === null && isOwn) || isSecretHere(context, path);
}

/** Whether the last thing that the others have heard of a file is that its owner keeps it to themselves. */
export function isTakenBack(
  { addressing, manifest }: Pick<RemoteApplyContext, "addressing" | "manifest">,
  { file, serverRevId, isWithdrawn }: ManifestEntry,
): boolean {
  if (addressing === "by-path") return false;
  const head = manifest.head(file);
  return isWithdrawn === true || (serverRevId !== null && head?.file === null && head.revId === serverRevId);
}

/** Notes tell themselves who may see them, and so do they for what stands beside them. Any other file can have a mark. */
export function canBeMarked(path: string): boolean {
  return !isMarkdownPath(noteBeside(path));
}
