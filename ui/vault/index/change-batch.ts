import { PLANNING_KEYS } from "../../note/types/builtins";
import type { IndexChangeBatch, KeyChange, PathChangeKind, VaultChange } from "./changes";
import { habitFieldsFor } from "./habit-fields";
import { notePath, pathOfFileKey } from "./path-rules";
import { diffRelationTargets } from "./property-rules";
import type { FileKey, NoteMeta } from "./records";
import { isWithheld } from "./withheld";

/** An empty batch. `origin` names who makes the changes, such as "sync", where a change doesn't name it itself. */
export function createIndexChangeBatch(origin: string | null = null): IndexChangeBatch {
  return {
    origin,
    paths: new Map(),
    changes: [],
    files: [],
    indexedDocuments: new Map(),
    affectedTypes: new Set(),
    fullReset: false,
    assetIndexChanged: false,
    indexChanged: false,
    folderStructureChanged: false,
  };
}

export function hasIndexChanges(batch: IndexChangeBatch): boolean {
  return (
    batch.paths.size > 0 ||
    batch.changes.length > 0 ||
    batch.files.length > 0 ||
    batch.indexedDocuments.size > 0 ||
    batch.affectedTypes.size > 0 ||
    batch.fullReset ||
    batch.assetIndexChanged ||
    batch.indexChanged ||
    batch.folderStructureChanged
  );
}

/** Takes out what has changed so far, to be told while the batch is still being filled. */
export function takeChanges(batch: IndexChangeBatch): IndexChangeBatch {
  const taken: IndexChangeBatch = {
    ...batch,
    paths: new Map(batch.paths),
    changes: batch.changes.splice(0),
    files: batch.files.splice(0),
    indexedDocuments: new Map(),
    affectedTypes: new Set(batch.affectedTypes),
  };
  for (const { id } of [...taken.changes, ...taken.files]) {
    const document = batch.indexedDocuments.get(id);
    if (document) taken.indexedDocuments.set(id, document);
    // Other texts are there before their changes are, and belong to those.
    batch.indexedDocuments.delete(id);
  }
  batch.paths.clear();
  batch.affectedTypes.clear();
  const nothing = { fullReset: false, assetIndexChanged: false, indexChanged: false, folderStructureChanged: false };
  Object.assign(batch, nothing);
  return taken;
}

/** A path recorded again keeps its place, and the kind that says what became of it in all. */
export function recordPathChange(batch: IndexChangeBatch, path: string, kind: PathChangeKind): void {
  const before = batch.paths.get(path);
  if (before === "created" && kind === "modified") return;
  batch.paths.set(path, before === "deleted" && kind === "created" ? "modified" : kind);
}

/** A file without a note of its own has moved. */
export function recordPathRename(batch: IndexChangeBatch, from: string, to: string): void {
  recordPathChange(batch, from, "deleted");
  recordPathChange(batch, to, "created");
}

export function recordFolderChange(batch: IndexChangeBatch, path: string, kind: "created" | "deleted"): void {
  recordPathChange(batch, path, kind);
  batch.folderStructureChanged = true;
}

export function recordAffectedType(batch: IndexChangeBatch, type: string): void {
  batch.affectedTypes.add(type);
}

/** Appends a change as it stands. The functions below also record its path and type. */
export function appendVaultChange(batch: IndexChangeBatch, change: VaultChange): void {
  (pathOfFileKey(change.id) === null ? batch.changes : batch.files).push(change);
}

/** A file goes by another key now. Its text is read again under that. */
export function recordKeyChange(batch: IndexChangeBatch, change: KeyChange): void {
  batch.files.push(change);
  batch.indexedDocuments.set(change.from, { kind: "delete", id: change.from });
  batch.indexChanged = true;
}

/** The note that went by this key is there after all. */
export function forgetKeyChange(batch: IndexChangeBatch, from: FileKey): void {
  const at = batch.files.findIndex((change) => "from" in change && change.from === from);
  if (at >= 0) batch.files.splice(at, 1);
}

interface ChangeSource {
  /** Null for another program, also among changes of somebody here. */
  readonly origin?: string | null;
  readonly runId?: string;
}

export function recordNoteCreated(batch: IndexChangeBatch, meta: NoteMeta, source: ChangeSource = {}): void {
  recordWholeNote(batch, "created", meta, source);
}

export function recordNoteDeleted(batch: IndexChangeBatch, meta: NoteMeta, source: ChangeSource = {}): void {
  recordWholeNote(batch, "deleted", meta, source);
}

export interface NoteUpdateOptions extends ChangeSource {
  readonly oldPath?: string;
  readonly newPath?: string;
  /** Given, even as an empty list, it stands in place of the compared records. */
  readonly changedKeys?: readonly string[];
  readonly bodyChanged?: boolean;
  /** False when the writer publishes the change itself. */
  readonly recordVaultChange?: boolean;
}

export function recordNoteUpdate(
  batch: IndexChangeBatch,
  before: NoteMeta,
  after: NoteMeta,
  options: NoteUpdateOptions = {},
): void {
  const { oldPath = notePath(before), newPath = notePath(after), bodyChanged } = options;
  if (oldPath === newPath) recordPathChange(batch, newPath, "modified");
  else recordPathRename(batch, oldPath, newPath);
  recordAffectedType(batch, after.type);
  recordAffectedType(batch, before.type);
  batch.indexChanged = true;
  if (options.recordVaultChange === false) return;
  const relationChanges = diffRelationTargets(before, after);
  appendVaultChange(batch, {
    kind: "updated",
    id: after.id,
    meta: after,
    ...sourceOf(batch, options),
    ...(oldPath !== newPath && { oldPath }),
    changedKeys: options.changedKeys ?? diffNoteMetaKeys(before, after),
    ...(bodyChanged !== undefined && { bodyChanged }),
    ...(relationChanges.length > 0 && { relationChanges }),
    ...(isWithheld(before) !== isWithheld(after) && { wasWithheld: isWithheld(before) }),
  });
}

/** The fields by which listeners tell whether a change concerns them. */
const COMPARED_FIELDS: readonly (keyof NoteMeta)[] = [
  "title",
  "type",
  "subdir",
  "filename",
  "tags",
  ...PLANNING_KEYS,
  "calendarManagedBodyValid",
  ...habitFieldsFor("changes"),
  "isRecurring",
  "repeatFrequency",
  "private",
  "locked",
  "lockedAssets",
  "created",
  "updated",
  "drawingFile",
  "inkFile",
  "mealPlanning",
];

/** The fields and the custom properties in which two records differ. */
export function diffNoteMetaKeys(before: NoteMeta, after: NoteMeta): string[] {
  const changed: string[] = COMPARED_FIELDS.filter((field) => differ(before[field], after[field]));
  const old = before.custom ?? {};
  const current = after.custom ?? {};
  for (const key of new Set([...Object.keys(old), ...Object.keys(current)])) {
    const [a, b] = [old, current].map((custom) => (Object.hasOwn(custom, key) ? custom[key] : undefined));
    if (differ(a, b) && !changed.includes(key)) changed.push(key);
  }
  return changed;
}

function differ(a: unknown, b: unknown): boolean {
  return a !== b && JSON.stringify(a) !== JSON.stringify(b);
}

function recordWholeNote(
  batch: IndexChangeBatch,
  kind: "created" | "deleted",
  meta: NoteMeta,
  source: ChangeSource,
): void {
  recordPathChange(batch, notePath(meta), kind);
  recordAffectedType(batch, meta.type);
  batch.indexChanged = true;
  // The file of its board is listed as one of its own as long as no note stands for it.
  if (meta.type === "drawing" || meta.type === "canvas") batch.assetIndexChanged = true;
  const relationChanges = kind === "created" ? diffRelationTargets(null, meta) : diffRelationTargets(meta, null);
  appendVaultChange(batch, {
    kind,
    id: meta.id,
    meta,
    ...sourceOf(batch, source),
    ...(relationChanges.length > 0 && { relationChanges }),
  });
}

function sourceOf(
  batch: IndexChangeBatch,
  { origin = batch.origin, runId }: ChangeSource,
): Pick<VaultChange, "origin" | "runId"> {
  return { ...(origin !== null && { origin }), ...(runId !== undefined && { runId }) };
}
