import { isHiddenVaultPath } from "../../../shared/fs/paths";
import type { FileElsewhere, SeenFile } from "../../records/sync/apply";
import type { ManifestEntry } from "../../records/sync/manifest";
import { isMovableText } from "../../records/sync/path-kinds";
import { readOrNull } from "../../vault/data-layer/writing/vault-documents";
import { extensionOf } from "../../vault/fs/classification";
import { partLeftIn } from "../apply/note-identity";
import { acceptedContent } from "./accepted-content";
import type { EngineInternals } from "./internals";
import { untilGone } from "./until-gone";

// Neither the vault nor a shared folder in it looks at the files of the other one. Of those without an id, only the storage's
// numbers tell that one has gone there.

export type FilesByNumber = ReadonlyMap<number, FileElsewhere>;

/** What lies on the other side of the edges of shared folders. */
export async function filesAcross(engine: EngineInternals): Promise<FilesByNumber> {
  const { options, isShared } = engine;
  return options.before?.filesOutside() ?? filesByNumber(engine, isShared);
}

export async function filesByNumber(
  { vault }: EngineInternals,
  isMeant: (path: string) => boolean,
): Promise<FilesByNumber> {
  const files = new Map<number, FileElsewhere>();
  for await (const { path, kind, inode, size, modifiedAt } of untilGone(vault.fs.walk(""))) {
    if (inode === undefined || kind !== "file" || !isMeant(path)) continue;
    files.set(inode, { size, modifiedAt, read: () => readOrNull(vault.fs, path) });
  }
  return files;
}

/**
 * Whether a text without an id lies on the other side of a shared folder's edge by now, and another one at its path. Programs may
 * give it another number with each save: `listAcross` is only asked if most of its words are gone, or if what lies there is a
 * version of it that was across until now.
 */
export async function hasCrossed(
  engine: EngineInternals,
  { file, serverRevId, inode, size, mtime }: ManifestEntry,
  path: string,
  present: SeenFile,
  listAcross: () => Promise<FilesByNumber>,
): Promise<boolean> {
  const { options, remote, vault } = engine;
  const hasEdges = options.before !== undefined || remote.hasShares;
  if (!hasEdges || inode === undefined || inode === present.inode || !isMovableText(path)) return false;
  const before = await acceptedContent(engine, file, serverRevId);
  const bytes = before && (await readOrNull(vault.fs, path));
  if (!before || !bytes) return false;
  const numberAcross = () => options.before?.numberOf(path, null, present) ?? remote.numberInShare(path, null, present);
  if (partLeftIn(bytes, before) > 0.5 && (await numberAcross()) !== file) return false;
  return isAmong(await listAcross(), { inode, size, mtime }, before);
}

/**
 * Whether the text that had the place of another one without an id lies elsewhere by now, wherever that is: then what lies there
 * is a new one, and none of the two has been looked at yet.
 */
export async function hasMadeWay(
  engine: EngineInternals,
  { file, serverRevId, inode, size, mtime, contentHash }: ManifestEntry,
  path: string,
  present: SeenFile | undefined,
  listFiles = filesByNumber,
): Promise<boolean> {
  const isOther = inode !== undefined && inode !== present?.inode && contentHash !== present?.contentHash;
  const before = present && isOther && isMovableText(path) ? await acceptedContent(engine, file, serverRevId) : null;
  if (!before) return false;
  // Editors may keep the text before as "a.md~", which is still the same file for everybody.
  const isAlike = (other: string) => extensionOf(other) === extensionOf(path) && !isHiddenVaultPath(other);
  return isAmong(await listFiles(engine, isAlike), { inode, size, mtime }, before);
}

async function isAmong(
  files: FilesByNumber,
  { inode, size, mtime }: Pick<ManifestEntry, "inode" | "size" | "mtime">,
  before: Uint8Array,
): Promise<boolean> {
  const there = files.get(inode!);
  if (!there || (there.size === size && there.modifiedAt === mtime)) return there !== undefined;
  // Somebody has written in it as well, or it is another file that has got its number.
  const text = await there.read();
  return text !== null && partLeftIn(text, before) >= 0.5;
}
