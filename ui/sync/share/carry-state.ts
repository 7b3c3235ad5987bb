import { wasSetBack } from "../../../shared/account/share-records";
import { STATE_KEYS, STATE_PAGE_BYTES } from "../../records/sync/constants";
import type { ManifestEntry } from "../../records/sync/manifest";
import type { SharedWorkspaceMetadata } from "../../records/sync/shared-workspace";
import type { SyncStateStore } from "../../records/sync/state-store";
import type { SharedWorkspaceBinding } from "../../records/sync/sync-binding";
import { CARRIED_REVISION } from "../apply/apply-by-file";
import { isManifestEntry } from "../safety/manifest-entry";
import { sizeOfRecord } from "../safety/record-size";
import { reportedSections } from "../safety/unfinished-reports";
import { workspaceStateScope } from "./state-scopes";

/**
 * What holds under any key: kept versions, whether what was changed here is for nobody else, and which deletions
 * somebody has yet to decide about.
 */
const LASTING = [
  ...[STATE_KEYS.baseRefs, STATE_KEYS.baseInfo, STATE_KEYS.baseBytes],
  ...[STATE_KEYS.forNobody, STATE_KEYS.undecidedDeletions],
];

/**
 * Takes what this device knows of its shared files along to the share's next key. There the server names other revisions,
 * so that each file waits for its own; what was changed here meanwhile is joined with it, and leaves under the new key.
 */
export async function carryShareStateToGeneration(
  state: SyncStateStore,
  binding: SharedWorkspaceBinding,
  { roots, keyGeneration }: SharedWorkspaceMetadata,
): Promise<void> {
  const { localStateId } = binding;
  const isSetBack = wasSetBack(binding.keyGeneration, keyGeneration);
  const from = workspaceStateScope(localStateId, binding);
  const to = workspaceStateScope(localStateId, { ...binding, keyGeneration });
  for (const { rootScopeId } of roots)
    await carryRoot(state, `${from}:${rootScopeId}`, `${to}:${rootScopeId}`, isSetBack);
}

/**
 * The same for one folder of a share. `from` and `to` are the scopes of its records. With `isSetBack`, the server was
 * restored from a backup meanwhile, and may know less than this device. That may also bring back a former key, whose files
 * have long been deleted or moved here: whatever is left of it goes.
 */
export async function carryRoot(state: SyncStateStore, from: string, to: string, isSetBack = false): Promise<void> {
  if (to !== from) await state.write(to, await nothingOf(state, to));
  // Nothing syncs meanwhile, and the disk takes about as long for one record as for a hundred.
  let records = new Map<string, unknown>();
  let size = 0;
  for await (const [key, value] of carriedRecords(state, from, isSetBack)) {
    records.set(key, value);
    size += sizeOfRecord(value);
    if (size < STATE_PAGE_BYTES) continue;
    await state.write(to, records);
    [records, size] = [new Map(), 0];
  }
  await state.write(to, records);
}

async function* carriedRecords(
  state: SyncStateStore,
  from: string,
  isSetBack: boolean,
): AsyncGenerator<readonly [key: string, value: unknown]> {
  for (const prefix of LASTING) yield* state.entries(from, prefix);
  for await (const [key, value] of state.entries(from, STATE_KEYS.file)) {
    if (!isManifestEntry(value)) continue;
    yield* reportedSections(value);
    yield [key, carried(value, isSetBack)];
  }
}

/** What removes all records of a scope. */
export async function nothingOf(state: SyncStateStore, scope: string): Promise<Map<string, unknown>> {
  const records = new Map<string, unknown>();
  for await (const [key] of state.entries(scope, "")) records.set(key, undefined);
  return records;
}

function carried(before: ManifestEntry, isSetBack: boolean): ManifestEntry {
  // Each file has to take in its first revision under the new key, also a note that was kept apart until now.
  const { conflict: _, settles: __, mustSend: ___, keptApart: ____, applying, ...rest } = before;
  const agreed = { serverPath: null, serverRevId: CARRIED_REVISION };
  // What a crash cut short may be in the file.
  const entry = { ...rest, ...(applying && { applying: { ...applying, ...agreed } }), conflict: null };
  // Nobody else knows of it yet.
  if (entry.serverRevId === null) return entry;
  // Nothing comes of one that was taken back, and it stays all the same.
  const place = entry.isWithdrawn && { serverPath: entry.serverPath };
  return { ...entry, ...agreed, ...place, ...(isSetBack && { mayBeLost: true }) };
}
