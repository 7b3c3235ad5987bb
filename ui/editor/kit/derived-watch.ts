import { whenDayChanges } from "../../kit/day-change";
import { type DerivedDependencies, derivedDependencies } from "../../note/properties/derived-values";
import { readReference } from "../../note/properties/services";
import { whenDerivedReady } from "../../search/engine/derived";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import type { VaultChange } from "../../vault/index/changes";
import { keyedChangesOf } from "../../vault/index/file-changes";

/** Calls whenever a note's lookups, rollups and formulas may have other values. */
export function watchDerivedValues(
  vault: Pick<VaultDataLayer, "onVaultChange">,
  noteId: string,
  getType: () => string,
  listener: () => void,
): () => void {
  let isStopped = false;
  let known = derivedDependencies(noteId, getType());
  if (known.active && !known.ready) {
    const tell = () => {
      if (isStopped) return;
      known = derivedDependencies(noteId, getType());
      listener();
    };
    // A vault whose relations can't be loaded has no such values to show.
    whenDerivedReady().then(tell, () => {});
  }
  const stop = vault.onVaultChange((event) => {
    const before = known;
    known = derivedDependencies(noteId, getType());
    // What a value came from until now may be what has gone.
    const isAffected = (change: VaultChange) => affects(change, noteId, before) || affects(change, noteId, known);
    if (known.active && (event.fullReset || keyedChangesOf(event).some(isAffected))) listener();
  });
  // They may tell how many days are left.
  const stopFollowing = whenDayChanges(() => known.active && listener());
  return () => {
    isStopped = true;
    stopFollowing();
    stop();
  };
}

function affects(
  { id, changedKeys, relationChanges = [] }: VaultChange,
  noteId: string,
  { ids, rollupProperties }: DerivedDependencies,
): boolean {
  // Typing in the note itself changes its text alone.
  if (id === noteId) return changedKeys?.length !== 0;
  if (ids.has(id)) return true;
  return relationChanges.some(({ property, oldTarget, newTarget }) => {
    const named = rollupProperties.has(property) ? readReference([oldTarget, newTarget], id) : [];
    return named.some(({ key, written }) => (key ?? written) === noteId);
  });
}
