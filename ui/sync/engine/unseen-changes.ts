import { isMissingEntryError } from "../../../shared/fs/errors";
import { hashOf } from "../../../shared/json/digest";
import type { PresentEntry } from "../../records/sync/apply";
import { LONGEST_READ_BYTES } from "../../records/sync/constants";
import { hashLongContent } from "../safety/long-content";
import type { EngineInternals } from "./internals";

/** All files are read in so many parts, by their numbers. */
export const CONTENT_PARTS = 256;

/**
 * The files of one part that hold something else than this device knows, although nothing shows it: some disks have no
 * time that tells, and nobody hears of what happens while they are elsewhere.
 */
export async function unseenChanges(engine: EngineInternals, part: number): Promise<string[]> {
  const { manifest, vault, longFiles } = engine;
  const changed: string[] = [];
  const isOfPart = (file: string) => (Number.parseInt(file.slice(0, 2), 16) || 0) === part;
  const entries = [...manifest.entries()].filter((entry): entry is PresentEntry => {
    return entry.path !== null && isOfPart(entry.file) && entry.size <= LONGEST_READ_BYTES;
  });
  for (const { path, size, changedAt } of entries) {
    const isLong = longFiles.isLong(path, size);
    // To read all films each day would wear out disks and batteries. Where their times tell enough, nobody has to.
    if (isLong && changedAt !== undefined) continue;
    try {
      const bytes = await vault.fs.read(path);
      const contentHash = await (isLong ? hashLongContent(bytes) : hashOf(bytes));
      if (contentHash !== manifest.at(path)?.contentHash) changed.push(path);
    } catch (error) {
      // It is gone, or held by another program: the next look that somebody asks for tells.
      if (!isMissingEntryError(error)) engine.options.onError(error);
    }
  }
  return changed;
}
