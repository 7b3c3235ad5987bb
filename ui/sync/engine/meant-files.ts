import { folderOf, joinPath } from "../../../shared/fs/paths";
import type { ManifestEntry } from "../../records/sync/manifest";
import { foldCase } from "../../records/sync/path-kinds";
import type { EngineInternals } from "./internals";

// Of two files of one name, one has another name on this device. Notes name it as everybody else does, and nobody may write
// the other name into them: there it leads nowhere.

/**
 * Where a file lies here that a note means by a path, if another one has that name here. What its owner has taken back goes on
 * to mean what was taken back with it.
 */
export function fileMeantBy(
  { manifest, worklist }: Pick<EngineInternals, "manifest" | "worklist">,
  note: string,
  path: string,
): string | null {
  const isTakenBack = manifest.at(note)?.isWithdrawn === true;
  const there = manifest.at(path);
  const isItself = isTakenBack ? there?.isWithdrawn : there?.serverPath === path && there.mark !== "secret";
  if (isItself) return null;
  for (const file of isTakenBack ? worklist.withdrawn : worklist.odd.keys()) {
    const entry = manifest.get(file);
    if (!entry || (entry.isWithdrawn === true) !== isTakenBack) continue;
    if (namesInNotes(entry).some((name) => foldCase(name) === foldCase(path))) return entry.path;
  }
  return null;
}

/** The paths at which notes look for a file that has another name here. */
export function namesInNotes({
  path,
  serverPath,
  staysAt,
  isWithdrawn,
  formerNames = [],
}: ManifestEntry): readonly string[] {
  if (path === null) return [];
  if (isWithdrawn) return formerNames.map((name) => joinPath(folderOf(path), name));
  return serverPath !== null && serverPath !== path && staysAt === path ? [serverPath] : [];
}
