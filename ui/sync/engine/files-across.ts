import type { VaultFsStat } from "../../../shared/fs/types";
import type { ManifestEntry } from "../../records/sync/manifest";
import { isMovableText } from "../../records/sync/path-kinds";
import { readOrNull } from "../../vault/data-layer/writing/vault-documents";
import { partLeftIn } from "../apply/note-identity";
import { acceptedContent } from "./accepted-content";
import type { EngineInternals } from "./internals";
import { untilGone } from "./until-gone";

// Neither the vault nor a shared folder in it looks at the files of the other one. Of those without an id, only the storage's
// numbers tell that one has gone there.

export type FilesByNumber = ReadonlyMap<number, VaultFsStat>;

/** What lies on the other side of the edges of shared folders. */
export async function filesAcross(engine: EngineInternals): Promise<FilesByNumber> {
  const { options, isShared } = engine;
  return options.before?.filesOutside() ?? filesByNumber(engine, isShared);
}

export async function filesByNumber(
  { vault }: EngineInternals,
  isMeant: (path: string) => boolean,
): Promise<FilesByNumber> {
  const files = new Map<number, VaultFsStat>();
  for await (const entry of untilGone(vault.fs.walk(""))) {
    if (entry.inode !== undefined && entry.kind === "file" && isMeant(entry.path)) files.set(entry.inode, entry);
  }
  return files;
}

/**
 * Whether what lies in the place of a text without an id may be a new file. Programs may give it another number with each save:
 * all files are only looked at if most of its words are gone.
 */
export async function mayHaveCrossed(
  engine: EngineInternals,
  { file, serverRevId, inode }: ManifestEntry,
  path: string,
  present: number | undefined,
): Promise<boolean> {
  const { options, remote, vault } = engine;
  const hasEdges = options.before !== undefined || remote.hasShares;
  if (!hasEdges || inode === undefined || inode === present || !isMovableText(path)) return false;
  const before = await acceptedContent(engine, file, serverRevId);
  const bytes = before && (await readOrNull(vault.fs, path));
  return before !== null && bytes !== null && partLeftIn(bytes, before) <= 0.5;
}
