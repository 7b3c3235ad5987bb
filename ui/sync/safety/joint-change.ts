/*
 * Gathers several changes of the sync records into one, as long as no two touch the same file,
 * place or other key. Each change is first reduced to a list of subjects; `add` compares them with
 * those already taken, and copies the change's parts only if none is there.
 */
import type { ManifestEntry, ServerHead, SyncRecordsChange } from "../../records/sync/manifest";
import type { FileOutboxEntry } from "../../records/sync/outbox";

/** Changes of different files and places. It makes no difference whether they are written together. */
export class JointChange implements SyncRecordsChange {
  readonly files = new Map<string, ManifestEntry | null>();
  readonly heads = new Map<string, ServerHead>();
  readonly outbox = new Map<string, FileOutboxEntry | null>();
  readonly sealed = new Map<string, Uint8Array | Blob>();
  readonly others = new Map<string, unknown>();
  private readonly subjects = new Set<string>();

  /** False, and nothing happens, when both are about the same file or place. */
  add(change: SyncRecordsChange): boolean {
    const subjects = subjectsOf(change);
    // This comes before anything is written, so a refused change leaves no trace and can go into
    // another `JointChange`.
    if (subjects.some((subject) => this.subjects.has(subject))) return false;
    for (const subject of subjects) this.subjects.add(subject);
    copy(change.files, this.files);
    copy(change.heads, this.heads);
    copy(change.outbox, this.outbox);
    copy(change.sealed, this.sealed);
    copy(change.others, this.others);
    return true;
  }
}

function copy<T>(from: ReadonlyMap<string, T> | undefined, to: Map<string, T>): void {
  for (const [key, value] of from ?? []) to.set(key, value);
}

function subjectsOf({ files, heads, outbox, sealed, others }: SyncRecordsChange): readonly string[] {
  // A removed file, or one without a place on the server, claims no path.
  const places = [...(files?.values() ?? [])].flatMap((entry) => entry?.serverPath ?? []);
  // The prefixes keep a file and a path of the same text apart. An entry of file 7 at `a.md`
  // claims `file 7` and `path a.md`, and so excludes a later head of `a.md`.
  return [
    ...[files, outbox, sealed].flatMap((part) => [...(part?.keys() ?? [])].map((file) => `file ${file}`)),
    ...[...places, ...(heads?.keys() ?? [])].map((path) => `path ${path}`),
    ...[...(others?.keys() ?? [])].map((key) => `other ${key}`),
  ];
}
