import { isInFolder } from "../../../../shared/fs/paths";
import { Slices } from "../../../../shared/slices";
import { admitShareContent } from "../../fs/share-admission";
import { notePath } from "../../index/path-rules";
import type { FileKey } from "../../index/records";
import { isWithheld } from "../../index/withheld";
import type { ReferenceEntry, ReferenceSource } from "../../references/records";
import type { DataLayerInternals } from "../internals";
import { ATTACHMENTS_FOLDER } from "../operations/assets";
import type { ShownFile, ShownFiles } from "../operations/sharing";
import { NOTE_COMPANION_SUFFIXES, pathBesideNote } from "../vault-files";
import { isPersonalInbox, refusalIn, shareAdmissionContext } from "./share-publication";

/** Notes by their keys, with files that are none of theirs. */
export type ShownNotes = ReadonlyMap<FileKey, ReadonlySet<string>>;

/**
 * The files that notes of a shared folder show from elsewhere in the vault, where the others don't have them: those of all
 * its notes, or of some. What has to stay with its owner is named apart.
 */
export async function findShownFiles(
  data: DataLayerInternals,
  folder: string,
  notes?: ShownNotes,
): Promise<ShownFiles> {
  // Also what was typed a moment ago.
  await data.getFileReferences([], { limit: 0 });
  const shown = await sourcesByFile(data, folder, notes);
  const stats = await data.fs.statMany([...shown.keys()]);
  const [files, heldBack]: [ShownFile[], ShownFiles["heldBack"][number][]] = [[], []];
  const isNeededHere = neededHere(data, folder);
  // Whoever is asked about a file has to say whether it may go at all, wherever it will lie.
  const context = shareAdmissionContext(data, [""]);
  for (const [path, sources] of shown) {
    const { kind, symbolicLink, size = 0 } = stats.get(path) ?? {};
    // What a link of the system leads to may lie outside the vault.
    if (kind !== "file" || symbolicLink) continue;
    const code = data._staysOnDevice(path)
      ? "kept-here"
      : await admitShareContent(context, path, size).then(() => null, refusalIn);
    if (code === null) files.push({ path, size, sources, isNeededHere: isNeededHere(path) });
    else heldBack.push({ path, code });
  }
  return { files, heldBack };
}

/** What of a shared folder shows which files that lie elsewhere. */
async function sourcesByFile(
  data: DataLayerInternals,
  folder: string,
  notes: ShownNotes | undefined,
): Promise<ReadonlyMap<string, readonly string[]>> {
  const found = new Map<string, string[]>();
  if (folder === "") return found;
  const slices = new Slices();
  for (const { source, references } of data._referenceSources().index.affectedByMoves([{ from: folder }])) {
    if (slices.due()) await slices.rest();
    const key = ownerOf(data, source)?.id;
    if (key === undefined || (notes && !notes.has(key)) || !isForOthers(data, folder, source)) continue;
    for (const path of filesOutside(data, folder, references)) {
      if (!notes?.get(key)?.has(path)) found.set(path, [...(found.get(path) ?? []), source.path]);
    }
  }
  return found;
}

function filesOutside(
  { index }: DataLayerInternals,
  folder: string,
  references: readonly ReferenceEntry[],
): ReadonlySet<string> {
  const paths = references.flatMap(({ target }) => (target.kind === "path" ? [target.path] : []));
  return new Set(paths.filter((path) => !isInFolder(path, folder) && index.getAssetMeta(path) !== null));
}

/** The files outside a folder that one note shows, wherever it lies by now. */
export async function filesShownFromOutside(
  data: DataLayerInternals,
  folder: string,
  note: FileKey,
): Promise<readonly string[]> {
  const file = data.getFile(note);
  if (!file) return [];
  await data.getFileReferences([], { limit: 0 });
  const { index } = data._referenceSources();
  const path = notePath(file);
  const sources = [path, ...NOTE_COMPANION_SUFFIXES.map((suffix) => pathBesideNote(path, suffix))];
  return [...new Set(sources.flatMap((each) => [...filesOutside(data, folder, index.get(each)?.references ?? [])]))];
}

/**
 * Tells whether a file has to stay where it is. Something else shows it, too, or a person has put it there: only among the
 * vault's attachments nobody has chosen its place.
 */
function neededHere(data: DataLayerInternals, folder: string): (path: string) => boolean {
  const { index } = data._referenceSources();
  // Their text can't be searched, nor can it follow a file before somebody opens it.
  const sealed = new Set(data.listFiles().flatMap(({ lockedAssets }) => lockedAssets ?? []));
  return (path) =>
    !isInFolder(path, ATTACHMENTS_FOLDER) ||
    sealed.has(path) ||
    [...index.visit({ kind: "path", path })].some(({ source }) => !isForOthers(data, folder, source));
}

/** Whether the people with whom a folder is shared have a note, or what lies beside it. */
export function isForOthers(data: DataLayerInternals, folder: string, source: ReferenceSource): boolean {
  const owner = ownerOf(data, source);
  const path = owner && notePath(owner);
  return path !== null && !isWithheld(owner!) && isInFolder(path, folder) && !isPersonalInbox(data, path);
}

function ownerOf({ index }: DataLayerInternals, { noteId, ownerPath }: ReferenceSource) {
  return noteId === undefined ? index.getBareFile(ownerPath) : index.getNoteMeta(noteId);
}
