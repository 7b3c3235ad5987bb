import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import type { VaultIndexChangeEvent } from "../../vault/index/changes";

/** A note that changed, with whoever changed it. */
export interface NoteChange {
  readonly id: string;
  readonly origin?: string;
}

type Visibility = Pick<VaultDataLayer, "readablePluginNoteMeta">;

/** Works once on each change of the vault, of which many plug-ins hear. It may be one of ten thousand notes. */
export function oncePerChange<T extends object>(
  work: (data: Visibility, event: VaultIndexChangeEvent) => T,
): typeof work {
  const results = new WeakMap<VaultIndexChangeEvent, T>();
  return (data, event) => {
    const result = results.get(event) ?? work(data, event);
    results.set(event, result);
    return result;
  };
}

/** What plug-ins may hear of a change. Of notes that they can't see, only that one has gone. */
export const visibleNoteChanges = oncePerChange((data, { changes, files }): readonly NoteChange[] =>
  [...changes, ...files].filter((change) => {
    const isPrivate = change.meta?.private;
    return !isPrivate && (change.kind === "deleted" || data.readablePluginNoteMeta(change.id) !== null);
  }),
);
