/*
 * Merges a drawing's scene JSON from three versions: base, ours and theirs. The bytes are parsed,
 * merged member by member at the root, with elements and files merged further by id, and written
 * out as JSON again. A change made on one side alone goes through; where both sides differ,
 * elements go by the newer version, files and view state by theirs, and other root members stop
 * the merge. `lostOurs` travels up from these steps and decides whether the caller also gets our
 * bytes as a backup.
 */
import { isPlainObject, jsonEqual, type PlainObject } from "../../../shared/json/values";
import { ownValue } from "../../note/properties/plain-data";
import type { MergeOutcome, MergeRequest } from "../sync/merge-outcome";

type Merge<T> =
  /** `lostOurs`: something of ours gave way. */
  { readonly value: T; readonly lostOurs: boolean } | { readonly conflict: string };

const OURS_REPLACED = "excalidraw auto-resolution preserved the local drawing before applying the merged server head";

/** Brings two versions of a scene file together, element by element. */
export function mergeExcalidrawDrawing({ base, ours, theirs }: MergeRequest): MergeOutcome {
  const scenes = [base, ours, theirs].map(readScene);
  const [before, left, right] = scenes;
  const merged =
    before && left && right
      ? mergeDrawingScenes(before, left, right)
      : { conflict: "invalid excalidraw json prevents structured merge" };
  if ("conflict" in merged) return { kind: "conflict", reason: merged.conflict, conflictBytes: theirs };
  const bytes = new TextEncoder().encode(JSON.stringify(merged.value, null, 2));
  // A backup needs both: something of ours gave way, and the result differs from our scene. A
  // merge that merely adds their changes to ours has none.
  if (!merged.lostOurs || jsonEqual(merged.value, left)) return { kind: "clean", bytes };
  return { kind: "clean", bytes, localBackup: { bytes: ours, reason: OURS_REPLACED } };
}

/** The same for scenes that are read already. Nothing in them is copied. */
export function mergeDrawingScenes(
  base: Readonly<PlainObject>,
  ours: Readonly<PlainObject>,
  theirs: Readonly<PlainObject>,
): Merge<PlainObject> {
  const merged: PlainObject = {};
  let lostOurs = false;
  for (const name of namesOf(base, ours, theirs)) {
    const versions = [ownValue(base, name), ownValue(ours, name), ownValue(theirs, name)] as const;
    const member =
      name === "elements"
        ? mergeExcalidrawElements(...versions)
        : name === "files"
          ? mergeExcalidrawFiles(...versions)
          : mergeExcalidrawRootMember(name, ...versions);
    // One conflict ends the whole merge; the members merged so far are thrown away.
    if ("conflict" in member) return member;
    lostOurs ||= member.lostOurs;
    setMember(merged, name, member.value);
  }
  return { value: merged, lostOurs };
}

function mergeExcalidrawRootMember(name: string, base: unknown, ours: unknown, theirs: unknown): Merge<unknown> {
  // With `version` 2 in the base, ours 2 and theirs 3 give 3, but ours 3 and theirs 4 are a
  // conflict.
  const changed = oneSided(base, ours, theirs);
  if (changed) return changed;
  // How a drawing is looked at. Whoever saved last, the next one sees.
  return name === "appState"
    ? { value: theirs, lostOurs: true }
    : { conflict: `conflicting excalidraw root key "${name}"` };
}

/**
 * The defaults let a side without `files` count as one with no images. They stand in for undefined
 * only, so a stored null is still refused.
 */
function mergeExcalidrawFiles(base: unknown = {}, ours: unknown = {}, theirs: unknown = {}): Merge<unknown> {
  if (!isPlainObject(base) || !isPlainObject(ours) || !isPlainObject(theirs)) {
    return { conflict: "excalidraw files must be objects" };
  }
  const merged: PlainObject = {};
  let lostOurs = false;
  for (const id of namesOf(base, ours, theirs)) {
    const versions = [ownValue(base, id), ownValue(ours, id), ownValue(theirs, id)] as const;
    // A file changed on both sides is taken from theirs even when theirs has none: the value is
    // then undefined, and `setMember` leaves the entry out.
    const file = oneSided(...versions) ?? { value: versions[2], lostOurs: true };
    lostOurs ||= file.lostOurs;
    setMember(merged, id, file.value);
  }
  return { value: merged, lostOurs };
}

function mergeExcalidrawElements(base: unknown, ours: unknown, theirs: unknown): Merge<unknown> {
  const [before, left, right] = [byId(base), byId(ours), byId(theirs)];
  if (!before || !left || !right) return { conflict: "excalidraw elements must be arrays of unique id objects" };
  const merged: PlainObject[] = [];
  let lostOurs = false;
  // Their order is how they lie over each other.
  for (const id of new Set([...left.keys(), ...right.keys(), ...before.keys()])) {
    const versions = [before.get(id), left.get(id), right.get(id)] as const;
    const unopposed = oneSided(...versions);
    const element = unopposed ? unopposed.value : pickExcalidrawElement(versions[1], versions[2]);
    // The comparison is by identity, since `pickExcalidrawElement` returns one of the objects it
    // was given. It also holds when we deleted an element that they changed: our deletion gave
    // way.
    lostOurs ||= !unopposed && element === versions[2];
    if (element) merged.push(element);
  }
  return { value: merged, lostOurs };
}

/** The newer version of an element that both sides changed. What one of them deleted stays: somebody still draws on it. */
function pickExcalidrawElement(
  ours: PlainObject | undefined,
  theirs: PlainObject | undefined,
): PlainObject | undefined {
  if (!ours || !theirs) return ours ?? theirs;
  // `version` decides first, and `updated` counts only on a tie.
  for (const member of ["version", "updated"]) {
    const difference = numberOf(ours[member]) - numberOf(theirs[member]);
    if (difference !== 0) return difference > 0 ? ours : theirs;
  }
  // Any rule will do that gives every device the same one.
  return numberOf(ours["versionNonce"]) <= numberOf(theirs["versionNonce"]) ? ours : theirs;
}

/** What comes of a value that at most one side has changed; null when both have. */
function oneSided<T>(base: T, ours: T, theirs: T): { readonly value: T; readonly lostOurs: false } | null {
  if (jsonEqual(ours, theirs) || jsonEqual(theirs, base)) return { value: ours, lostOurs: false };
  return jsonEqual(ours, base) ? { value: theirs, lostOurs: false } : null;
}

function byId(list: unknown): Map<string, PlainObject> | null {
  if (!Array.isArray(list)) return null;
  const elements = new Map<string, PlainObject>();
  for (const element of list) {
    const id = isPlainObject(element) ? element["id"] : undefined;
    // A repeated id would silently replace the earlier element in the map, so the whole list is
    // refused.
    if (typeof id !== "string" || elements.has(id)) return null;
    elements.set(id, element);
  }
  return elements;
}

function readScene(bytes: Uint8Array): PlainObject | null {
  try {
    // `fatal` makes broken UTF-8 throw instead of turning into replacement characters that would
    // then be saved.
    const value: unknown = JSON.parse(new TextDecoder("utf-8", { fatal: true }).decode(bytes));
    return isPlainObject(value) ? value : null;
  } catch {
    return null;
  }
}

function namesOf(...objects: readonly object[]): Set<string> {
  return new Set(objects.flatMap((object) => Object.keys(object)));
}

function setMember(object: PlainObject, name: string, value: unknown): void {
  // Undefined stands for a deleted member. Assigning `__proto__` would change the object's
  // prototype instead of adding a key.
  if (value !== undefined && name !== "__proto__") object[name] = value;
}

function numberOf(value: unknown): number {
  // A missing number would make a difference NaN, which is neither 0 nor above it, so theirs would
  // win without a real comparison.
  return typeof value === "number" && Number.isFinite(value) ? value : 0;
}
