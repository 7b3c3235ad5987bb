import { isInFolder } from "../../../../shared/fs/paths";
import { notePath } from "../../index/path-rules";
import type { NoteMeta } from "../../index/records";
import { isWithheld } from "../../index/withheld";
import type { ReferenceSource } from "../../references/records";
import type { DataLayerInternals } from "../internals";
import { inboxFolder } from "../notes/chosen-folders";
import { activeFolders } from "./workspace-policies";

/** The folders that other people have, too: the owner's, or those that somebody has been given. */
export async function foldersWithOthers(data: DataLayerInternals): Promise<readonly string[]> {
  const { isPersonal, policy } = data.workspace;
  return isPersonal ? ((await data.deps.listSharedFolders?.(data)) ?? []) : activeFolders(policy);
}

/** Whether a path lies where the owner of the vault collects what comes in: that is nobody else's, whatever is shared. */
export function isPersonalInbox(data: DataLayerInternals, path: string): boolean {
  const inbox = data.workspace.isPersonal ? inboxFolder(data) : "";
  return inbox !== "" && isInFolder(path.toLowerCase(), inbox.toLowerCase());
}

/** Whether the people with whom folders are shared have a note, or what lies beside it. */
export function isForOthers(data: DataLayerInternals, shared: readonly string[], source: ReferenceSource): boolean {
  const owner = ownerOf(data, source);
  return owner !== null && isNoteForOthers(data, shared, owner);
}

/** The same as far as the owner's version is concerned: others may have an earlier one of a canvas that stays for now. */
export function isSentToOthers(data: DataLayerInternals, shared: readonly string[], source: ReferenceSource): boolean {
  return isForOthers(data, shared, source) && !isKeptByCards(data, shared, source);
}

/** Whether a canvas stays with its owner for now, since it has a card of a note that others don't have. */
export function isKeptByCards(
  data: DataLayerInternals,
  shared: readonly string[],
  { format, path }: ReferenceSource,
): boolean {
  const cards = format === "canvas" ? data._referenceSources().index.get(path)?.references : undefined;
  return (cards ?? []).some(({ target }) => {
    const note = target.kind === "note" ? data.index.getFile(target.id) : null;
    return note !== null && !isNoteForOthers(data, shared, note);
  });
}

export function isNoteForOthers(data: DataLayerInternals, shared: readonly string[], note: NoteMeta): boolean {
  const path = notePath(note);
  return !isWithheld(note) && shared.some((folder) => isInFolder(path, folder)) && !isPersonalInbox(data, path);
}

export function ownerOf({ index }: DataLayerInternals, { noteId, ownerPath }: ReferenceSource) {
  return noteId === undefined ? index.getBareFile(ownerPath) : index.getNoteMeta(noteId);
}
