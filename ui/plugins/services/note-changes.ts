import type { VaultDataLayer } from "../../vault/data-layer/internals";
import type { VaultIndexChangeEvent } from "../../vault/index/changes";

/** A note that changed, with whoever changed it. */
export interface NoteChange {
  readonly id: string;
  readonly origin?: string;
}

/** What plug-ins may hear of a change. Of notes that they can't see, only that one has gone. */
export function visibleNoteChanges(
  data: Pick<VaultDataLayer, "readablePluginNoteMeta">,
  { changes, files }: VaultIndexChangeEvent,
): readonly NoteChange[] {
  return [...changes, ...files].filter(({ id, kind, ...change }) => {
    const isPrivate = "meta" in change && change.meta?.private;
    return !isPrivate && (kind === "deleted" || data.readablePluginNoteMeta(id) !== null);
  });
}
