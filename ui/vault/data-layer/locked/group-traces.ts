/*
 * Goes through the stored view states and rewrites those in which groups of the given properties
 * are folded away. Each is looked at once without a turn, so that untouched records cost no
 * waiting.
 */
import { withoutFoldedGroups } from "../../../records/search/folded-groups";
import type { DataLayerInternals } from "../internals";
import { VIEW_STATE_FOLDER, viewStatePath } from "../settings/view-states";
import { listStateRecords } from "../writing/state-records";

/** Takes the values of a note out of what others remember of their searches: which groups were folded away there. */
export async function forgetFoldedGroups(data: DataLayerInternals, properties: ReadonlySet<string>): Promise<void> {
  for (const path of await listStateRecords(data, VIEW_STATE_FOLDER)) {
    const hasSome = async () => {
      const state = await data._readJson<unknown>(path, null).catch(() => null);
      const next = withoutFoldedGroups(state, properties);
      return next === state ? null : next;
    };
    if (!(await hasSome())) continue;
    const owner = data.index.listNoteMeta().find(({ id }) => viewStatePath(id) === path);
    await data._lockedWrite(owner?.id ?? path, async () => {
      // Computed anew within the turn, since the record may have changed while the turn was
      // awaited. Null then means that nothing needs writing.
      const next = await hasSome();
      if (next) await data.fs.write(path, new TextEncoder().encode(JSON.stringify(next)));
    });
  }
}
