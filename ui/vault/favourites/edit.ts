/*
 * Turns an edited list of favourites into changes of a Yjs document and merges them into the
 * current file. The document is rebuilt from the revision the editor started from, and its view is
 * compared with the edited lists, so only real differences become changes. Groups and items take
 * the same path through `applyFavouriteRecords`, and entries that are gone are marked as removed
 * while their records stay. Discarded session layouts follow, then validation, and the merge comes
 * last.
 */
import * as Y from "yjs";
import { canonicalJson } from "../../../shared/json/canonical-json";
import { sha256Hex } from "../../../shared/json/digest";
import { cloneJson, isPlainObject, jsonEqual, type PlainObject } from "../../../shared/json/values";
import {
  checkFavouriteItem,
  DEFAULT_GROUP,
  type FavouriteGroup,
  type FavouriteItem,
  type FavouritesEdit,
  ITEM_FIELDS,
  isFavouriteId,
  isGroupName,
  MAX_RECORDS,
} from "./favourites";
import {
  decodeFavouritesReplica,
  encodeFavouritesReplica,
  type FavouriteRecord,
  type FavouriteRoot,
  favouritesView,
  mergeFavouritesReplicas,
  RANK,
  REMOVED,
  validateFavouritesReplica,
  WORKSPACES,
  withDocument,
} from "./replica";

/**
 * The file after an edit. The edit is worked out against what the editor saw and then merged, so that whatever
 * reached the file meanwhile stays.
 */
export function applyFavouritesEdit(current: Uint8Array, edit: FavouritesEdit): Uint8Array {
  const { baseRevision, next, discardSessionVersions } = edit;
  if (next?.version !== 2 || !Array.isArray(next.groups) || !Array.isArray(next.items)) throw new Error("invalid edit");
  // Groups and items share one limit.
  if (next.groups.length + next.items.length > MAX_RECORDS) throw new Error("record capacity reached");
  if (discardSessionVersions !== undefined && !isDiscardList(discardSessionVersions)) {
    throw new Error("invalid preserved session removal");
  }
  return withDocument(decodeFavouritesReplica(new TextEncoder().encode(baseRevision)), (doc) => {
    const seen = favouritesView(doc);
    // One transaction makes one change of it all. Discards come last, so they act on the layouts
    // that the item edits have left.
    doc.transact(() => {
      applyFavouriteRecords(doc, "groups", seen.groups, next.groups);
      applyFavouriteRecords(doc, "items", seen.items, next.items);
      for (const { sessionId, variantIds } of discardSessionVersions ?? []) discard(doc, sessionId, variantIds);
    });
    // Throws before the merge, so an edit that breaks the document yields no new file.
    validateFavouritesReplica(doc);
    return mergeFavouritesReplicas(current, encodeFavouritesReplica(doc));
  });
}

type Entry = FavouriteGroup | FavouriteItem;

/** Writes what differs between the two lists, and nothing else: other devices may have changed the rest. */
export function applyFavouriteRecords(
  doc: Y.Doc,
  root: FavouriteRoot,
  before: readonly Entry[],
  next: readonly Entry[],
): void {
  const records = doc.getMap<FavouriteRecord>(root);
  const seen = new Map(before.map((entry) => [entry.id, entry as unknown as PlainObject]));
  // Ranks of known entries are left alone unless an id has moved or the length differs. From a, b,
  // c to a, c, the rank of c goes from 2 to 1, while a keeps its 0.
  const isReordered = before.length !== next.length || before.some((entry, index) => entry.id !== next[index]?.id);
  const ids = new Set<string>();
  next.forEach((entry, index) => {
    checkEntry(root, entry, ids);
    // The default group can be shown without having a record. Unchanged and in first place, it
    // needs none, so saving something else doesn't create one.
    if (index === 0 && !records.has(entry.id) && jsonEqual(entry, DEFAULT_GROUP)) return;
    const old = seen.get(entry.id);
    const isNew = !records.has(entry.id);
    const record = records.get(entry.id) ?? createRecord(records, root, entry.id);
    // An id that the editor didn't see may still have a record, marked as removed. It is taken up
    // again, and with no old entry to compare, its given fields are all written.
    if (!old) record.set(REMOVED, false);
    if (!record.has(RANK) || ((isReordered || !old) && record.get(RANK) !== index)) record.set(RANK, index);
    const fresh = entry as unknown as PlainObject;
    for (const field of root === "groups" ? ["name"] : ITEM_FIELDS) {
      // Compares with what the editor saw, not with the record. An entry that was seen but has no
      // record yet gets its fields even if they are equal.
      if (old && !isNew && jsonEqual(fresh[field], old[field])) continue;
      if (fresh[field] !== undefined) record.set(field, fresh[field]);
      else if (record.has(field)) record.delete(field);
    }
    // The layout sits in a map of its own inside the record, so it is written apart from the plain
    // fields.
    if (root === "items" && !jsonEqual(fresh["workspace"], old?.["workspace"])) {
      setWorkspace(record, fresh["workspace"]);
    }
  });
  for (const { id } of before) {
    const record = ids.has(id) ? undefined : records.get(id);
    if (!record) continue;
    // The mark travels through the merge like any other field. Clearing deletes just the layouts
    // this document knows; one that another device added meanwhile survives.
    record.set(REMOVED, true);
    if (seen.get(id)?.["kind"] === "session") workspacesOf(record)?.clear();
  }
}

function checkEntry(root: FavouriteRoot, entry: Entry, ids: Set<string>): void {
  // `ids` grows with each checked entry, so the second of two equal ids fails. The caller also
  // uses it to tell which earlier entries are gone.
  if (!isPlainObject(entry) || !isFavouriteId(entry.id) || ids.has(entry.id)) {
    throw new Error("duplicate or invalid identity");
  }
  ids.add(entry.id);
  if (root === "items") checkFavouriteItem(entry);
  else if (Object.keys(entry).some((key) => key !== "id" && key !== "name") || !isGroupName(entry["name"])) {
    throw new Error("invalid group");
  }
}

function createRecord(records: Y.Map<FavouriteRecord>, root: FavouriteRoot, id: string): FavouriteRecord {
  const record: FavouriteRecord = new Y.Map();
  // Put into the document before it is filled: the caller reads the record right away, and a Yjs
  // map can't be read reliably until it belongs to a document.
  records.set(id, record);
  if (root === "items") record.set(WORKSPACES, new Y.Map());
  return record;
}

function setWorkspace(record: FavouriteRecord, workspace: unknown): void {
  if (workspace !== undefined && !isPlainObject(workspace)) throw new Error("workspace must be an object");
  let workspaces = workspacesOf(record);
  if (!workspaces) {
    workspaces = new Y.Map();
    record.set(WORKSPACES, workspaces);
  }
  // This edit leaves one layout at most, and none for `undefined`. Two devices that save different
  // layouts at once use different keys, so both are there after the merge.
  workspaces.clear();
  if (workspace) workspaces.set(variantIdOf(workspace), cloneJson(workspace));
}

/** Made from the layout, so that two devices that save the same one save it once. */
function variantIdOf(workspace: PlainObject): string {
  // Key order makes no difference: {"a":1,"b":2} and {"b":2,"a":1} get the same id.
  return sha256Hex(canonicalJson(cloneJson(workspace)));
}

function discard(doc: Y.Doc, sessionId: string, variantIds: readonly string[]): void {
  const record = doc.getMap<FavouriteRecord>("items").get(sessionId);
  const workspaces = record && workspacesOf(record);
  // Ids that are no longer held are skipped. If a session holds x and y, discarding x and z leaves
  // y; discarding y then empties it and marks it as removed. When nothing matches, the record
  // stays untouched, even with no layouts.
  const held = variantIds.filter((id) => workspaces?.has(id));
  if (!workspaces || held.length === 0) return;
  for (const id of held) workspaces.delete(id);
  if (workspaces.size === 0) record.set(REMOVED, true);
}

function workspacesOf(record: FavouriteRecord): Y.Map<unknown> | null {
  const workspaces = record.get(WORKSPACES);
  return workspaces instanceof Y.Map ? workspaces : null;
}

/**
 * Empty lists pass, and then nothing is discarded.
 */
function isDiscardList(list: unknown): boolean {
  return (
    Array.isArray(list) &&
    list.every(
      (entry) =>
        isPlainObject(entry) &&
        isFavouriteId(entry["sessionId"]) &&
        Array.isArray(entry["variantIds"]) &&
        entry["variantIds"].every(isFavouriteId),
    )
  );
}
