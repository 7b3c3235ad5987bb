import type { VaultDataLayer } from "../vault/data-layer/internals";
import type { NoteMeta } from "../vault/index/records";

const REST_MS = 50;

/** Hands over all tasks of a vault, at once and after each change of one. The answer ends that. */
export function watchTasks(
  data: Pick<VaultDataLayer, "listAllMeta" | "onVaultChange">,
  listener: (tasks: readonly NoteMeta[]) => void,
): () => void {
  let known = new Set<string>();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const read = () => {
    const tasks = data.listAllMeta().filter(({ type }) => type === "task");
    known = new Set(tasks.map(({ id }) => id));
    listener(tasks);
  };
  const stop = data.onVaultChange(({ changes, fullReset }) => {
    const isAffected = changes.some(({ id, meta }) => meta?.type === "task" || (id !== undefined && known.has(id)));
    if (!isAffected && !fullReset) return;
    // A thousand changes in a row are one.
    clearTimeout(timer);
    timer = setTimeout(read, REST_MS);
  });
  read();
  return () => {
    clearTimeout(timer);
    stop();
  };
}
