/*
 * Turns the bytes of a favourites file into a Yjs document and back, and reads a plain view of
 * groups and items out of it. Bytes come in through `decodeFavouritesReplica`, which checks the
 * wrapper, applies the update and validates the records, so that the view and the merge can rely
 * on finite ranks and known fields. `withDocument` holds a document just as long as the work on it
 * takes. Files and revisions come from the same text, so equal states compare as equal strings.
 */
import * as Y from "yjs";
import { fromBase64, toBase64 } from "../../../shared/base64";
import { compareText, isPlainObject } from "../../../shared/json/values";
import {
  checkFavouriteItem,
  DEFAULT_GROUP,
  type FavouriteGroup,
  type FavouriteItem,
  type FavouritesDocument,
  ITEM_FIELDS,
  isFavouriteId,
  isGroupName,
  MAX_RECORDS,
  MAX_REPLICA_BYTES,
  REPLICA_VERSION,
  type WorkspaceVariant,
} from "./favourites";

// The file holds a replica, so that edits of two devices merge. A record is a shared map, and stays for good: what
// was removed carries a mark.

export type FavouriteRoot = "groups" | "items";
export type FavouriteRecord = Y.Map<unknown>;

/**
 * Sorts the records of a root. It must be a finite number, since `inOrder` subtracts ranks.
 */
export const RANK = "__rank";
/**
 * Only `true` means removed; a missing mark and `false` both leave the record in view.
 */
export const REMOVED = "__removed";
/** The saved layouts of a session, by a name made from the layout. */
export const WORKSPACES = "__workspaces";

const ROOTS = ["groups", "items"] as const;
const GROUP_KEYS: ReadonlySet<string> = new Set(["name", RANK, REMOVED]);
/**
 * Neither "id" nor "workspace" is among them: the id is the record's key, and the layout is read
 * from the container. A record that stores either as a field is refused.
 */
const PLAIN_FIELDS: ReadonlySet<string> = new Set(ITEM_FIELDS);

/** The checked document in a file. The caller destroys it. */
export function decodeFavouritesReplica(bytes: Uint8Array): Y.Doc {
  // Comes before any parsing, so a file that is too large costs no decoding.
  if (bytes.length > MAX_REPLICA_BYTES) throw new Error("replica exceeds capacity");
  const file: unknown = JSON.parse(new TextDecoder().decode(bytes));
  if (
    !isPlainObject(file) ||
    file["version"] !== REPLICA_VERSION ||
    typeof file["state"] !== "string" ||
    Object.keys(file).length !== 2
  ) {
    throw new Error("unsupported settings format; use the one-off cutover tool");
  }
  // Both roots exist before the update is applied. An empty state thus also counts two, and any
  // other name in the update makes the count differ.
  const doc = newDocument();
  try {
    Y.applyUpdate(doc, fromBase64(file["state"]));
    // Yjs doesn't throw when an update builds on operations it lacks, but sets it aside. Without
    // this check such a file would read as complete, with changes left out.
    if (doc.store.pendingStructs || doc.store.pendingDs) throw new Error("incomplete replica state");
    if (doc.share.size !== ROOTS.length) throw new Error("unexpected replica root");
    validateFavouritesReplica(doc);
    return doc;
  } catch (error) {
    // On failure nobody receives the document, so it has to be destroyed here.
    doc.destroy();
    throw error;
  }
}

/** The same bytes for the same state, on every device. */
export function encodeFavouritesReplica(doc: Y.Doc): Uint8Array {
  return new TextEncoder().encode(replicaText(doc));
}

/** What a vault without the file has: the base of its first edit. */
export function emptyFavouritesDocument(): Uint8Array {
  return withDocument(newDocument(), encodeFavouritesReplica);
}

/** What a file says. Fails when it is no sound replica. */
export function parseFavourites(bytes: Uint8Array): FavouritesDocument {
  return withDocument(decodeFavouritesReplica(bytes), favouritesView);
}

/** One file with what both hold. */
export function mergeFavouritesReplicas(one: Uint8Array, other: Uint8Array): Uint8Array {
  return withDocument(decodeFavouritesReplica(one), (doc) => {
    // Yjs skips operations that the first document already has, so shared history isn't doubled.
    // If the second file is refused, the outer `withDocument` still destroys the first document.
    withDocument(decodeFavouritesReplica(other), (second) => Y.applyUpdate(doc, Y.encodeStateAsUpdate(second)));
    // Two sound files can be too much together: 12,000 records in one and 12,000 others in the
    // other make 24,000, above the limit of 20,000.
    validateFavouritesReplica(doc);
    return encodeFavouritesReplica(doc);
  });
}

/**
 * `work` has to finish before it returns. A promise would go on with a document already destroyed.
 */
export function withDocument<T>(doc: Y.Doc, work: (doc: Y.Doc) => T): T {
  try {
    return work(doc);
  } finally {
    doc.destroy();
  }
}

export function validateFavouritesReplica(doc: Y.Doc): void {
  // Runs on across both roots and counts removed records too: the 20,000th passes, the next one
  // throws.
  let count = 0;
  for (const root of ROOTS) {
    for (const [id, record] of doc.getMap(root)) {
      count += 1;
      if (count > MAX_RECORDS) throw new Error("record capacity reached");
      if (!isFavouriteId(id) || !(record instanceof Y.Map)) throw new Error("invalid record identity");
      // `Number.isFinite` converts nothing, so a missing rank and the text "1" fail like NaN does.
      if (!Number.isFinite(record.get(RANK))) throw new Error("invalid record order");
      const removed = record.get(REMOVED);
      if (removed !== undefined && typeof removed !== "boolean") throw new Error("invalid removal state");
      if (root === "groups") {
        if ([...record.keys()].some((key) => !GROUP_KEYS.has(key))) throw new Error("unexpected group field");
        if (!isGroupName(record.get("name"))) throw new Error("invalid group");
      } else {
        // Needed for notes and assets as well. `readVariants` takes a missing container for an
        // empty one, so reading alone wouldn't notice.
        if (!(record.get(WORKSPACES) instanceof Y.Map)) throw new Error("missing workspace container");
        // Reading refuses unknown fields and nested shared types; the check after it judges the
        // plain values.
        checkFavouriteItem(readFavouriteItem(id, record));
      }
    }
  }
}

export function readFavouriteItem(id: string, record: FavouriteRecord): FavouriteItem {
  const item: Record<string, unknown> = { id };
  for (const [key, value] of record) {
    if (key === RANK || key === REMOVED || key === WORKSPACES) continue;
    if (!PLAIN_FIELDS.has(key)) throw new Error("unexpected item field");
    if (value instanceof Y.AbstractType) throw new Error("invalid item field type");
    item[key] = value;
  }
  const variants = readVariants(record.get(WORKSPACES));
  // The layout with the lowest id stands as `workspace`, so devices with the same state show the
  // same one. With an empty container both fields stay away.
  if (variants[0]) {
    item["workspace"] = variants[0].workspace;
    item["workspaceVariants"] = variants;
  }
  return item as unknown as FavouriteItem;
}

function readVariants(workspaces: unknown): WorkspaceVariant[] {
  if (workspaces === undefined) return [];
  if (!(workspaces instanceof Y.Map)) throw new Error("invalid workspace versions");
  return [...workspaces.entries()]
    .sort(([a], [b]) => compareText(a, b))
    .map(([id, workspace]) => {
      if (!isFavouriteId(id) || !isPlainObject(workspace)) throw new Error("invalid workspace");
      return { id, workspace };
    });
}

export function favouritesView(doc: Y.Doc): FavouritesDocument {
  const groups: FavouriteGroup[] = inOrder(doc, "groups")
    .filter(([, record]) => record.get(REMOVED) !== true)
    .map(([id, record]) => ({ id, name: record.get("name") as string }));
  // Also applies when the default group's record is marked as removed. It must come before
  // `known`, which items fall back on.
  if (!groups.some((group) => group.id === DEFAULT_GROUP.id)) groups.unshift(DEFAULT_GROUP);
  const known = new Set(groups.map((group) => group.id));
  const items: FavouriteItem[] = [];
  const removedItems: FavouriteItem[] = [];
  for (const [id, record] of inOrder(doc, "items")) {
    const item = readFavouriteItem(id, record);
    // An item in "work" shows under "general" once "work" is removed. Only the view says so; the
    // record keeps its own group id.
    const groupId = item.groupId !== undefined && known.has(item.groupId) ? item.groupId : DEFAULT_GROUP.id;
    (record.get(REMOVED) === true ? removedItems : items).push({ ...item, groupId });
  }
  return { version: 2, revision: replicaText(doc), groups, items, removedItems };
}

/** Two devices may give the same rank: then the ids decide, which are the same everywhere. */
function inOrder(doc: Y.Doc, root: FavouriteRoot): [string, FavouriteRecord][] {
  const records = [...doc.getMap<FavouriteRecord>(root).entries()];
  // Equal ranks give 0, which lets `||` go on to the ids: "a" and "b", both at rank 1, come out as
  // "a", "b".
  return records.sort(
    ([a, first], [b, second]) => (first.get(RANK) as number) - (second.get(RANK) as number) || compareText(a, b),
  );
}

function newDocument(): Y.Doc {
  const doc = new Y.Doc();
  for (const root of ROOTS) doc.getMap(root);
  return doc;
}

function replicaText(doc: Y.Doc): string {
  return JSON.stringify({ version: REPLICA_VERSION, state: toBase64(Y.encodeStateAsUpdate(doc)) });
}
