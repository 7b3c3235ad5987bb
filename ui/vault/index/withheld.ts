import type { VaultIndexChangeEvent } from "./changes";
import { fileChangesOf } from "./file-changes";
import type { NoteMeta } from "./records";

/** Whether a note is for its owner's eyes alone. Who has the open vault asks its `mayRead`. */
export function isWithheld(file: Partial<Pick<NoteMeta, "private" | "locked">>): boolean {
  return Boolean(file.private || file.locked);
}

/** The notes that are for their owner's eyes alone since a change. What anybody keeps of them has to go. */
export function becameWithheld(event: Pick<VaultIndexChangeEvent, "changes" | "files">): readonly NoteMeta[] {
  return fileChangesOf(event).flatMap(({ kind, meta, changedKeys }) => {
    const isNews = kind === "updated" && (changedKeys?.some((key) => key === "private" || key === "locked") ?? true);
    return isNews && meta && isWithheld(meta) ? meta : [];
  });
}
