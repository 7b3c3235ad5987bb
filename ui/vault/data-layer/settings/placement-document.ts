/*
 * Reads and changes the JSON document that holds Collections, links, files at the top and ranks.
 * Parsers turn unknown values into typed records or null, and readFilePlacements gathers what
 * passes them into sorted lists. Changes go the other way: records are stored in or removed from
 * the same document object under a key derived from the record. When files move or become notes,
 * rewriteRecords reads the lists, maps parents and targets, and swaps the records that differ.
 * Nothing here touches the disk; callers load and save the document.
 */
import { isInFolder } from "../../../../shared/fs/paths";
import { compareText, isPlainObject, type PlainObject } from "../../../../shared/json/values";
import type {
  FileCollection,
  FileLink,
  FileTop,
  PlacementParent,
  PlacementTarget,
} from "../../../records/navigation/placements";
import { fileKeyOf } from "../../index/path-rules";
import type { FileKey } from "../../index/records";
import { folderPathOf } from "../moves/folder-listings";
import type { FileMove } from "../operations/moves";
import type { FileRank, RankedPlacements } from "../operations/views";

// The document of the navigation's placements. Each record is a member of its own, so that two devices that file
// different things never change the same one.

/** The member that is no record: it tells the file's format. */
const FORMAT_KEY = "__schema";
const FORMAT = 1;
/** Ranks sort as text. */
export const FILE_RANK = /^[0-9A-Za-z]{1,200}$/;

/**
 * Has no id of its own: its target identifies it, so a target can have one rank at most under the
 * keys made here.
 */
export type RankRecord = FileRank & { readonly kind: "rank" };
export type PlacementRecord = FileCollection | FileLink | FileTop | RankRecord;

/** Equal for equal targets only. */
export function targetKey(target: PlacementTarget): string {
  return target.kind === "note" ? `note:${target.id}` : `file:${target.path}`;
}

/**
 * A link with id x gets "link:x", while the rank of note a gets "rank:note:a". Changing a link's
 * parent therefore keeps its key, but changing a rank's target gives it another.
 */
function recordKey(record: PlacementRecord): string {
  return `${record.kind}:${record.kind === "rank" ? targetKey(record.target) : record.id}`;
}

export function storeRecord(document: PlainObject, record: PlacementRecord): void {
  document[FORMAT_KEY] = FORMAT;
  document[recordKey(record)] = record;
}

/**
 * Takes the record as it was stored. With a rank whose target was already rewritten, the key would
 * be the new one and the old member would stay.
 */
export function removeRecord(document: PlainObject, record: PlacementRecord): void {
  delete document[recordKey(record)];
}

/**
 * Folder paths are compared letter for letter, so both sides should have gone through
 * parsePlacementParent first.
 */
export function isSameParent(a: PlacementParent, b: PlacementParent): boolean {
  if (a.kind === "folder") return b.kind === "folder" && a.path === b.path;
  return b.kind === "collection" && a.id === b.id;
}

export function parsePlacementParent(value: unknown): PlacementParent | null {
  if (!isPlainObject(value)) return null;
  const { kind, path, id } = value;
  // An empty path is valid here and stands for the root folder, unlike in a target.
  if (kind === "folder" && typeof path === "string") return { kind, path: folderPathOf(path) };
  return kind === "collection" && isText(id) ? { kind, id } : null;
}

export function parsePlacementTarget(value: unknown): PlacementTarget | null {
  if (!isPlainObject(value)) return null;
  const { kind, path, id } = value;
  if (kind === "note" && isText(id)) return { kind, id };
  // The empty string serves as the sign for "no usable file": a wrong kind, a path that is no
  // string and the root all end as null below.
  const file = kind === "file" && typeof path === "string" ? folderPathOf(path) : "";
  return file === "" || file.split("/").some((name) => name === "." || name === "..")
    ? null
    : { kind: "file", path: file };
}

export function parseFileCollection(value: unknown): FileCollection | null {
  if (!isPlainObject(value) || value["kind"] !== "collection") return null;
  const { id, name } = value;
  const parent = parsePlacementParent(value["parent"]);
  const trimmed = typeof name === "string" ? name.trim() : "";
  // Builds a new object from the known members, so anything else in the value is left behind. A
  // name of blanks alone makes the record unreadable.
  return isText(id) && trimmed !== "" && parent ? { kind: "collection", id, name: trimmed, parent } : null;
}

/** All that the document says and that can be read. */
export function readFilePlacements(document: PlainObject): RankedPlacements {
  const collections: FileCollection[] = [];
  const links: FileLink[] = [];
  const tops: FileTop[] = [];
  const ranks: RankRecord[] = [];
  for (const value of Object.values(document)) {
    const collection = parseFileCollection(value);
    if (collection) collections.push(collection);
    // Skips what is already taken as a Collection, and plain values such as the format number.
    if (collection || !isPlainObject(value)) continue;
    const { kind, id, rank } = value;
    const target = parsePlacementTarget(value["target"]);
    const parent = parsePlacementParent(value["parent"]);
    if (!target) continue;
    // Records that match no branch are left out of the lists but stay in the document.
    if (kind === "link" && isText(id) && parent) links.push({ kind, id, parent, target });
    else if (kind === "top" && isText(id)) tops.push({ kind, id, target });
    else if (kind === "rank" && typeof rank === "string" && FILE_RANK.test(rank)) ranks.push({ kind, target, rank });
  }
  // Settles the order of Collections with equal names, so that the result does not depend on the
  // order of members in the document.
  const byId = (a: { readonly id: string }, b: { readonly id: string }) => compareText(a.id, b.id);
  return {
    collections: collections.sort((a, b) => a.name.localeCompare(b.name) || byId(a, b)),
    links: links.sort(byId),
    tops: tops.sort(byId),
    ranks: ranks.sort((a, b) => compareText(targetKey(a.target), targetKey(b.target))),
  };
}

/** Refuses a parent that lies in the Collection itself. */
export function assertCollectionMoveAllowed(
  { collections }: RankedPlacements,
  id: string,
  parent: PlacementParent,
): void {
  // Walks from the wanted parent up to a folder. If B lies in A and A is to move into B, the walk
  // meets B, then A, which is the id itself, and throws.
  const seen = new Set<string>();
  for (let at: PlacementParent | undefined = parent; at?.kind === "collection"; ) {
    const above: string = at.id;
    if (above === id) throw new Error("Cannot move a Collection into itself");
    // Ends a walk through a loop that the document already contains and that does not include the
    // moved Collection; without this it would run forever.
    if (seen.has(above)) throw new Error("Collection hierarchy contains a cycle");
    seen.add(above);
    // A parent that is not in the list gives undefined, which ends the walk without an error.
    at = collections.find((collection) => collection.id === above)?.parent;
  }
}

/** The Collection and those in it, at any depth. */
export function collectionsWithin({ collections }: RankedPlacements, id: string): Set<string> {
  const within = new Set([id]);
  // Repeats until a pass adds nothing, since a child may be listed before its parent. With C in B
  // listed before B in A, a call for A adds B in the first pass and C in the second; the third
  // finds no growth. Loops end as well, because a set takes each id once.
  for (let size = 0; size !== within.size; ) {
    size = within.size;
    for (const { id: inner, parent } of collections) {
      if (parent.kind === "collection" && within.has(parent.id)) within.add(inner);
    }
  }
  return within;
}

/** Lets placements follow a moved file or folder. Says whether any did. */
export function rewritePlacementFolderPaths(document: PlainObject, move: FileMove): boolean {
  const from = folderPathOf(move.from);
  const to = folderPathOf(move.to);
  if (from === "" || from === to) return false;
  // Going from Work to Job, "Work/In" becomes "Job" plus "/In", and Work itself becomes "Job" plus
  // an empty rest.
  const moved = (path: string) => (isInFolder(path, from) ? to + path.slice(from.length) : path);
  return rewriteRecords(
    document,
    (parent) => (parent.kind === "folder" ? { kind: "folder", path: moved(parent.path) } : parent),
    (target) => (target.kind === "file" ? { kind: "file", path: moved(target.path) } : target),
  );
}

/** Lets placements follow files that have got these ids, by the keys that they had. Says whether any did. */
export function upgradePlacementTargetsToNotes(document: PlainObject, ids: ReadonlyMap<FileKey, string>): boolean {
  return rewriteRecords(
    document,
    (parent) => parent,
    (target) => {
      // A note target is looked up as well, by its present id, so one that was keyed differently
      // before can get its new id too.
      const id = ids.get(target.kind === "file" ? fileKeyOf(target.path) : target.id);
      return id === undefined ? target : { kind: "note", id };
    },
  );
}

function rewriteRecords(
  document: PlainObject,
  rewriteParent: (parent: PlacementParent) => PlacementParent,
  rewriteTarget: (target: PlacementTarget) => PlacementTarget,
): boolean {
  const { collections, links, tops, ranks } = readFilePlacements(document);
  let hasChanged = false;
  for (const record of [...collections, ...links, ...tops, ...ranks]) {
    // A rank or a top has no parent and a Collection has no target; null marks the side that needs
    // no comparison.
    const parent = "parent" in record ? rewriteParent(record.parent) : null;
    const target = "target" in record ? rewriteTarget(record.target) : null;
    const isSame =
      (!parent || isSameParent(parent, (record as FileLink).parent)) &&
      (!target || targetKey(target) === targetKey((record as FileLink).target));
    if (isSame) continue;
    hasChanged = true;
    const next = { ...record, ...(parent && { parent }), ...(target && { target }) } as PlacementRecord;
    // The old member must go before the new one is stored. A link keeps its key when rewritten, so
    // the other order would delete what was just written.
    removeRecord(document, record);
    // A file that was ranked where this one arrives keeps its place.
    if (next.kind !== "rank" || !Object.hasOwn(document, recordKey(next))) storeRecord(document, next);
  }
  return hasChanged;
}

function isText(value: unknown): value is string {
  return typeof value === "string" && value !== "";
}
