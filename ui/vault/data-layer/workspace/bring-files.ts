import { isErrorNamed } from "../../../../shared/fs/errors";
import { fileNameOf, folderOf, joinPath } from "../../../../shared/fs/paths";
import { admitShareContent } from "../../fs/share-admission";
import type { ReferenceSource } from "../../references/records";
import { orderMoves } from "../../references/repair-plan";
import type { DataLayerInternals } from "../internals";
import { inLinkTurn } from "../links/link-turns";
import { knownFolder } from "../notes/note-names";
import { ATTACHMENTS_FOLDER } from "../operations/assets";
import type { FileMove } from "../operations/file-operations";
import type { LeftFile, ShownFile, ShownFiles } from "../operations/sharing";
import { isPlainFile, sameBytes } from "../writing/file-comparison";
import { isForOthers, isSentToOthers } from "./audience";
import { shareAdmissionContext } from "./share-publication";
import { findShownFiles, nameKeyOf, type ShownChoice } from "./shown-files";

/** A file that has come to a shared folder, and where it was, or still is. */
export interface BroughtFile extends FileMove {
  readonly isCopy: boolean;
}

/**
 * Has the files that notes of a shared folder show from elsewhere come along into its attachments. One that is needed where
 * it lies is copied, and the shared notes show the copy. It bears a name that no other file has: by a name alone, notes
 * outside would show what others can replace.
 */
export async function bringShownFiles(
  data: DataLayerInternals,
  folder: string,
  choice: ShownChoice,
): Promise<Pick<ShownFiles, "left" | "waiting"> & { readonly files: readonly BroughtFile[] }> {
  const { files, waiting, left: undecided } = await findShownFiles(data, [folder], choice);
  const left = [...undecided];
  if (files.length === 0) return { files: [], left, waiting };
  const target = knownFolder(data, joinPath(folder, ATTACHMENTS_FOLDER));
  const names = new FileNames(data);
  const moved = await moveFiles(
    data,
    files.filter(({ isNeededHere }) => !isNeededHere),
    target,
    names,
    left,
  );
  const needed = files.filter(({ isNeededHere }) => isNeededHere);
  return { files: [...moved, ...(await copyFiles(data, needed, folder, target, names, left))], left, waiting };
}

/** Others are to have these files, under the names that they get here. */
const SEEN = { tellsOthers: true };

/** How many files of the vault have a name, whatever folder they lie in. */
class FileNames {
  private readonly counts = new Map<string, number>();

  constructor({ index }: DataLayerInternals) {
    for (const { path } of index.listAssetMeta()) this.add(fileNameOf(path));
  }

  count(name: string): number {
    return this.counts.get(nameKeyOf(name)) ?? 0;
  }

  add(name: string): void {
    this.counts.set(nameKeyOf(name), this.count(name) + 1);
  }

  /** Of a name with numbers behind it, the first that is free. */
  free(name: string): string {
    for (let number = 2; ; number += 1) if (this.count(numbered(name, number)) === 0) return numbered(name, number);
  }
}

function numbered(name: string, number: number): string {
  const dot = name.lastIndexOf(".");
  return dot > 0 ? `${name.slice(0, dot)}-${number}${name.slice(dot)}` : `${name}-${number}`;
}

async function moveFiles(
  data: DataLayerInternals,
  files: readonly ShownFile[],
  folder: string,
  names: FileNames,
  left: LeftFile[],
): Promise<readonly BroughtFile[]> {
  const before = new Map<string, string>();
  for (const { path } of files) {
    const name = fileNameOf(path);
    const isAlone = names.count(name) === 1;
    const now = isAlone ? path : await data.renameVaultFile(path, names.free(name), SEEN);
    if (!isAlone) names.add(fileNameOf(now));
    before.set(`raw:${now}`, path);
  }
  const moved: BroughtFile[] = [];
  const onFileMoved = (item: string, to: string) => moved.push({ from: before.get(item)!, to, isCopy: false });
  for (const { item, reason } of await data.moveFiles([...before.keys()], folder, { onFileMoved, links: SEEN })) {
    left.push({ path: before.get(item)!, error: reason });
  }
  return moved;
}

/** All notes name their copies at once: each has one version more in its history. */
async function copyFiles(
  data: DataLayerInternals,
  files: readonly ShownFile[],
  folder: string,
  target: string,
  names: FileNames,
  left: LeftFile[],
): Promise<readonly BroughtFile[]> {
  const copies: BroughtFile[] = [];
  for (const { path } of files) {
    try {
      const to = await placeCopy(data, await data.fs.read(path), fileNameOf(path), folder, target, names);
      copies.push({ from: path, to, isCopy: true });
    } catch (error) {
      left.push({ path, error });
    }
  }
  const sources = new Set(files.flatMap((file) => file.sources));
  await leadTo(
    data,
    orderMoves(copies),
    (source) => sources.has(source.path) && isSentToOthers(data, [folder], source),
  );
  return copies;
}

/** Has some of the files that show others show their copies, or the other way round. */
function leadTo(
  data: DataLayerInternals,
  moves: readonly FileMove[],
  isMeant: (source: ReferenceSource) => boolean,
): Promise<void> {
  return inLinkTurn(data, async () => {
    const { index } = data._referenceSources();
    const sources = moves.flatMap(({ from }) =>
      [...index.visit({ kind: "path", path: from })].map((row) => row.source),
    );
    const paths = new Set(sources.filter(isMeant).map(({ path }) => path));
    const follow = await data.planMoveIn(moves, [...paths]);
    await follow();
  });
}

/** Writes the copy, or finds the one that other notes show already, or that was made before the application ended. */
async function placeCopy(
  data: DataLayerInternals,
  bytes: Uint8Array,
  wanted: string,
  folder: string,
  target: string,
  names: FileNames,
): Promise<string> {
  for (let number = 2; ; number += 1) {
    const name = numbered(wanted, number);
    const path = joinPath(target, name);
    if (names.count(name) > 0) {
      if (await isSharedCopy(data, path, bytes, folder)) return path;
      continue;
    }
    names.add(name);
    try {
      await data.saveNewAsset(path, bytes);
      return path;
    } catch (error) {
      // Another program was faster.
      if (!isErrorNamed(error, "AlreadyExistsError")) throw error;
    }
  }
}

async function isSharedCopy(
  data: DataLayerInternals,
  path: string,
  bytes: Uint8Array,
  folder: string,
): Promise<boolean> {
  const stat = await data.fs.stat(path);
  if (!isPlainFile(stat) || stat.size !== bytes.length) return false;
  if (!sameBytes(await data.fs.read(path), bytes)) return false;
  // One that only a private note shows stays that note's.
  return admitShareContent(shareAdmissionContext(data, [folder]), path, bytes).then(
    () => true,
    () => false,
  );
}

/**
 * Puts files back that came along with notes which have left the folder again, as after an undo. What anybody shows there by
 * now, or has changed, stays. Gives those that others still show.
 */
export async function takeBackFiles(
  data: DataLayerInternals,
  folder: string,
  files: readonly BroughtFile[],
): Promise<readonly BroughtFile[]> {
  const stillShown: BroughtFile[] = [];
  for (const file of files) {
    const { from, to, isCopy } = file;
    // Also what was typed a moment ago.
    await data.getFileReferences([], { limit: 0 });
    const { index } = data._referenceSources();
    const isOutside = (source: ReferenceSource) => !isForOthers(data, [folder], source);
    const isShownThere = ![...index.visit({ kind: "path", path: to })].every(({ source }) => isOutside(source));
    if (isShownThere) stillShown.push(file);
    if (!isCopy && !isShownThere) await moveBack(data, to, from);
    if (!isCopy || !(await areAlike(data, from, to))) continue;
    await leadTo(data, [{ from: to, to: from }], isOutside);
    if (!isShownThere) await data.deleteVaultFile(to);
  }
  return stillShown;
}

async function moveBack(data: DataLayerInternals, path: string, to: string): Promise<void> {
  if (!isPlainFile(await data.fs.stat(path))) return;
  const now = await data.moveVaultFile(path, folderOf(to));
  if (now !== to) await data.renameVaultFile(now, fileNameOf(to));
}

async function areAlike({ fs }: DataLayerInternals, path: string, other: string): Promise<boolean> {
  const stats = await fs.statMany([path, other]);
  const [size, otherSize] = [path, other].map((each) => stats.get(each)?.size);
  return size !== undefined && size === otherSize && sameBytes(await fs.read(path), await fs.read(other));
}
