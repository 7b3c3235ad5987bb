import { STATE_KEYS } from "../../records/sync/constants";
import type { ManifestEntry, ValueClashes } from "../../records/sync/manifest";
import type { SyncStateStore } from "../../records/sync/state-store";
import { CARRIED_REVISION } from "../apply/apply-by-file";
import { canBeMarked } from "../apply/secrecy";
import { isManifestEntry } from "../safety/manifest-entry";
import { reportedSections } from "../safety/unfinished-reports";
import { nothingOf } from "./carry-state";

/**
 * Lets a folder go out under a new key as the files that its members know: each keeps its number, and all have to be
 * sent that may be. Whatever a try has left there that was cut short before that goes.
 */
export async function stageShareState(
  state: SyncStateStore,
  from: string,
  to: string,
  isWithheld: (path: string) => boolean,
): Promise<void> {
  const files = await nothingOf(state, to);
  for await (const [key, value] of state.entries(from, STATE_KEYS.file)) {
    if (!isManifestEntry(value)) continue;
    if (value.path !== null) files.set(key, staged(value, isWithheld(value.path)));
    if (value.path !== null && value.clashes) await takeAlong(state, from, value.file, refsOf(value.clashes), files);
    for (const [section, report] of reportedSections(value)) files.set(section, report);
  }
  await state.write(to, files);
}

function staged(
  { conflict, settles: _, mustSend: __, applying: ___, ...entry }: ManifestEntry,
  isWithheld: boolean,
): ManifestEntry {
  // What the others have stays theirs, whatever their notes show by then.
  const isTheirs = entry.mark === undefined && entry.baseHash !== null && !entry.isWithdrawn;
  const mark = isTheirs && entry.path !== null && canBeMarked(entry.path) && { mark: "shared" as const };
  // What the others have of it goes along, and is no news here. Nor is another name that it has on this device alone.
  const staysTheirs = isWithheld || entry.staysAt !== undefined;
  const isKnown = staysTheirs && !conflict && entry.serverPath !== null && entry.serverRevId !== null;
  if (isKnown) return { ...entry, baseBytesRef: null, conflict, serverRevId: CARRIED_REVISION };
  const withoutBase = { ...entry, ...mark, baseBytesRef: null, baseHash: null };
  if (!conflict?.remote) return { ...withoutBase, conflict: null, serverPath: null, serverRevId: null };
  // Nobody has chosen yet. The others' version goes along as it is, and meets this one again under the new key.
  const { evidenceRefs: _refs, evidenceStatus: _status, ...open } = conflict;
  const isOpen = { ...open, remoteRevId: CARRIED_REVISION };
  return { ...withoutBase, conflict: isOpen, serverRevId: CARRIED_REVISION };
}

/** The versions about which somebody is asked. All else that was kept of the file is of the last key alone. */
async function takeAlong(
  state: SyncStateStore,
  from: string,
  file: string,
  refs: readonly string[],
  files: Map<string, unknown>,
): Promise<void> {
  files.set(STATE_KEYS.baseRefs + file, refs);
  for (const key of refs.flatMap((ref) => [STATE_KEYS.baseInfo + ref, STATE_KEYS.baseBytes + ref])) {
    files.set(key, await state.get(from, key));
  }
}

function refsOf({ values }: ValueClashes): readonly string[] {
  return [...new Set(values.flatMap((clash) => [clash.localBytesRef, clash.presentBytesRef]))];
}
