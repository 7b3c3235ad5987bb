import { fileNameOf, isInFolder } from "../../../../shared/fs/paths";
import { Slices } from "../../../../shared/slices";
import { admitShareContent, ShareAdmissionError } from "../../fs/share-admission";
import type { FileKey } from "../../index/records";
import type { ReferenceEntry } from "../../references/records";
import type { DataLayerInternals } from "../internals";
import { ATTACHMENTS_FOLDER, EMAIL_ATTACHMENTS_FOLDER } from "../operations/assets";
import type { LeftFile, ShownFile, ShownFiles } from "../operations/sharing";
import { isKeptByCards, isNoteForOthers, isSentToOthers, ownerOf } from "./audience";
import { shareAdmissionContext } from "./share-publication";

export interface ShownChoice {
  /** The names of files that others have written into notes, as `nameKeyOf` has them, by the notes' keys: these never come along. */
  readonly theirs: ReadonlyMap<FileKey, ReadonlySet<string>>;
  /** Not what all notes show: with each note, which files, or all. */
  readonly notes?: ReadonlyMap<FileKey, ReadonlySet<string> | "all">;
  /** Not all that they show. */
  readonly files?: ReadonlySet<string>;
  /** Folders besides the vault's own attachments in which nobody has chosen a file's place, as those of other shared folders. */
  readonly attachments?: readonly string[];
}

/**
 * The files that notes of a shared folder show from elsewhere in the vault, where the others don't have them: those of all
 * its notes, or of some. What has to stay with its owner is named apart. `shared` also names what is about to move there.
 */
export async function findShownFiles(
  data: DataLayerInternals,
  shared: readonly string[],
  choice: ShownChoice,
): Promise<ShownFiles> {
  // Also what was typed a moment ago.
  await data.getFileReferences([], { limit: 0 });
  const { shown, waiting } = await sourcesByFile(data, shared, choice);
  const stats = await data.fs.statMany([...shown.keys()]);
  const [files, heldBack, left]: [ShownFile[], ShownFiles["heldBack"][number][], LeftFile[]] = [[], [], []];
  const isNeededHere = neededHere(data, shared, choice.attachments);
  // The question is whether it may go at all, and not from where it lies now. Its owner lets others see these notes: that
  // ends what they have kept to themselves so far.
  const isSecret = (path: string) => data.isSecretFile(path, shared, {});
  const context = { ...shareAdmissionContext(data, [""]), isSecret };
  for (const [path, sources] of shown) {
    const { kind, symbolicLink, size = 0 } = stats.get(path) ?? {};
    // What a link of the system leads to may lie outside the vault.
    if (kind !== "file" || symbolicLink) continue;
    if (data._staysOnDevice(path)) heldBack.push({ path, code: "kept-here" });
    else {
      const refusal = await admitShareContent(context, path, size).then(
        () => null,
        (error: unknown) => ({ error }),
      );
      if (!refusal) files.push({ path, size, sources, isNeededHere: isNeededHere(path) });
      else if (refusal.error instanceof ShareAdmissionError) heldBack.push({ path, code: refusal.error.code });
      // Nobody can tell yet.
      else left.push({ path, error: refusal.error });
    }
  }
  return { files, heldBack, left, waiting };
}

/** What of a shared folder shows which files that lie elsewhere. */
async function sourcesByFile(
  data: DataLayerInternals,
  shared: readonly string[],
  { theirs, notes, files }: ShownChoice,
): Promise<{ readonly shown: ReadonlyMap<string, readonly string[]>; readonly waiting: ReadonlySet<FileKey> }> {
  const [found, waiting] = [new Map<string, string[]>(), new Set<FileKey>()];
  if (shared.includes("")) return { shown: found, waiting };
  const slices = new Slices();
  for (const { source, references } of data
    ._referenceSources()
    .index.affectedByMoves(shared.map((from) => ({ from })))) {
    if (slices.due()) await slices.rest();
    const owner = ownerOf(data, source);
    const wanted = notes && owner ? notes.get(owner.id) : "all";
    if (!owner || !wanted || !isNoteForOthers(data, shared, owner)) continue;
    const isKept = isKeptByCards(data, shared, source);
    for (const path of filesOutside(data, shared, pathsNamedBy(references))) {
      const isWanted = (wanted === "all" || wanted.has(path)) && files?.has(path) !== false;
      if (!isWanted || theirs.get(owner.id)?.has(nameKeyOf(path))) continue;
      if (isKept) waiting.add(owner.id);
      else found.set(path, [...(found.get(path) ?? []), source.path]);
    }
  }
  return { shown: found, waiting };
}

export function pathsNamedBy(references: readonly ReferenceEntry[]): readonly string[] {
  return references.flatMap(({ target }) => (target.kind === "path" ? [target.path] : []));
}

/** Those of some paths that are files outside of these folders, and no notes. */
export function filesOutside(
  { index }: DataLayerInternals,
  folders: readonly string[],
  paths: Iterable<string>,
): ReadonlySet<string> {
  return new Set([...paths].filter((path) => !isInAny(path, folders) && index.getAssetMeta(path) !== null));
}

/**
 * Tells whether a file has to stay where it is. Something else shows it, too, or a person has put it there: only among
 * attachments nobody has chosen its place.
 */
function neededHere(
  data: DataLayerInternals,
  shared: readonly string[],
  attachments: readonly string[] = [],
): (path: string) => boolean {
  const { index } = data._referenceSources();
  // Their text can't be searched, nor can it follow a file before somebody opens it.
  const sealed = new Set(data.listFiles().flatMap(({ lockedAssets }) => lockedAssets ?? []));
  return (path) =>
    !isInAny(path, [ATTACHMENTS_FOLDER, EMAIL_ATTACHMENTS_FOLDER, ...attachments]) ||
    sealed.has(path) ||
    [...index.visit({ kind: "path", path })].some(({ source }) => !isSentToOthers(data, shared, source));
}

/** A file's name, however a link writes it. */
export function nameKeyOf(path: string): string {
  return fileNameOf(path).normalize("NFC").toLowerCase();
}

export function isInAny(path: string, folders: readonly string[]): boolean {
  return folders.some((folder) => isInFolder(path, folder));
}
