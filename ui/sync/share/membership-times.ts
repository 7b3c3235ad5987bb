import type { SharedWorkspaceMetadata } from "../../records/sync/shared-workspace";
import type { SyncStateStore } from "../../records/sync/state-store";
import type { SharedWorkspaceBinding } from "../../records/sync/sync-binding";
import { rememberForNobody } from "../engine/for-nobody";
import { workspaceStateScope } from "./state-scopes";

const JOINED_AT = "joined-at";
/** Somebody is in a share that was never that long ago. */
const UNKNOWN = 0;

/**
 * Remembers since when this account is in a share. Whoever was let in again has kept a copy meanwhile, and what they did
 * with it was for nobody else: what they tidied out comes back to them, and what they wrote stays here.
 */
export async function followMembership(
  state: SyncStateStore,
  binding: SharedWorkspaceBinding,
  { roots }: Pick<SharedWorkspaceMetadata, "roots">,
  joinedAt: number,
): Promise<void> {
  const known = await state.get(binding.localStateId, JOINED_AT);
  if (known === joinedAt) return;
  const scope = workspaceStateScope(binding.localStateId, binding);
  // First: a start that is cut short then does it again.
  for (const { rootScopeId } of known === undefined ? [] : roots) {
    await rememberForNobody(state, `${scope}:${rootScopeId}`, "all");
  }
  await state.write(binding.localStateId, new Map([[JOINED_AT, joinedAt]]));
}

/** The folder held a copy of the share before, whatever this device still knows of that. */
export function forgetMembership(state: SyncStateStore, localStateId: string): Promise<void> {
  return state.write(localStateId, new Map([[JOINED_AT, UNKNOWN]]));
}
