import type { IncomingRevision } from "../../records/sync/apply";
import { isOtherFile } from "../apply/note-identity";
import type { WaitingRevision } from "./incoming-queue";
import type { EngineInternals } from "./internals";

// Whoever brings a deleted file of a shared folder back makes a new one there. A device that was away hears of both at
// once, and what somebody has written here meanwhile is to join the new file.

/** What has come of the deletion of the file that lies here in the place of a new one. */
export function deletionOfLast(
  { addressing, incoming, manifest }: EngineInternals,
  { path, bytes, meta }: IncomingRevision,
): WaitingRevision | undefined {
  const last = addressing === "by-file" && bytes !== null && !manifest.get(meta.file) ? manifest.at(path) : undefined;
  if (!last || last.serverRevId === null) return undefined;
  return incoming.revisions().find(({ received, file }) => received.deleted && file === last.file);
}

/** Whether a deleted file is about to come back. Null while nobody can tell, since what comes there isn't open yet. */
export async function isComingBack(engine: EngineInternals, { path, meta }: IncomingRevision): Promise<boolean | null> {
  const { incoming, manifest } = engine;
  const entry = manifest.get(meta.file);
  if (entry?.path == null) return false;
  const next = incoming.revisions().filter(({ received }) => !received.deleted && received.path === path);
  for (const { opened } of next) {
    if (opened === null) return null;
    if (opened.kind === "opened" && !(await isOtherFile(engine, entry, opened.revision))) return true;
  }
  return false;
}
