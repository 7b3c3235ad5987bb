import { restAfter } from "../../shared/slices";
import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";
import { fileChangesOf } from "../vault/index/file-changes";
import type { NoteMeta } from "../vault/index/records";
import { isTemplate } from "../vault/index/templates";

const PAUSE_MS = 50;

type Listener = (notes: readonly NoteMeta[]) => void;
type Watched = Pick<VaultDataLayer, "listFilesOfType" | "onVaultChange">;

export function watchTasks(data: Watched, listener: Listener): () => void {
  return watchNotes(data, "task", listener);
}

/**
 * Hands over all notes of a type but templates, also those without an id, at once and after each change of one. The answer
 * ends that.
 */
export function watchNotes(data: Watched, wanted: string, listener: Listener): () => void {
  let known = new Set<string>();
  let timer: ReturnType<typeof setTimeout> | undefined;
  let restsUntil = 0;
  const read = () => {
    const start = performance.now();
    const notes = data.listFilesOfType(wanted).filter((note) => !isTemplate(note));
    known = new Set(notes.map(({ id }) => id));
    listener(notes);
    const end = performance.now();
    restsUntil = end + restAfter(end - start);
  };
  const stop = data.onVaultChange((event) => {
    const { affectedTypes, fullReset } = event;
    const isAffected =
      affectedTypes.includes(wanted) ||
      fileChangesOf(event).some(({ id, meta }) => meta?.type === wanted || (id !== undefined && known.has(id)));
    if (!isAffected && !fullReset) return;
    // A thousand changes in a row are one.
    clearTimeout(timer);
    timer = setTimeout(read, Math.max(PAUSE_MS, restsUntil - performance.now()));
  });
  read();
  return () => {
    clearTimeout(timer);
    stop();
  };
}
