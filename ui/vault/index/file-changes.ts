import type { VaultChange, VaultIndexChangeEvent } from "./changes";
import type { FileKey } from "./records";

/** What became of Markdown files, whether or not they have an id. */
export function fileChangesOf({
  changes,
  files,
}: Pick<VaultIndexChangeEvent, "changes" | "files">): readonly VaultChange[] {
  if (files.length === 0) return changes;
  return [...changes, ...files.filter((change): change is VaultChange => !("from" in change))];
}

/** The keys of files that go by another one now, by those that they had. */
export function newKeysOf({ files }: Pick<VaultIndexChangeEvent, "files">): ReadonlyMap<FileKey, FileKey> {
  return new Map(files.flatMap((change) => ("from" in change ? [[change.from, change.id] as const] : [])));
}
