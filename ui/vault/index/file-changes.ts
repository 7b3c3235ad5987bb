import type { VaultChange, VaultIndexChangeEvent } from "./changes";
import { pathOfFileKey } from "./path-rules";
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

/** The same for who keeps something of each file by its key: under its old one a file is gone. */
export function keyedChangesOf({
  changes,
  files,
}: Pick<VaultIndexChangeEvent, "changes" | "files">): readonly VaultChange[] {
  if (files.length === 0) return changes;
  const others = files.flatMap((change): VaultChange[] => {
    if (!("from" in change)) return [change];
    const { kind, from, id, meta } = change;
    if (pathOfFileKey(from) === null) return [];
    // One that got an id is among the created notes.
    return [{ kind: "deleted", id: from, meta }, ...(kind === "moved" ? [{ kind: "created", id, meta } as const] : [])];
  });
  return [...changes, ...others];
}
