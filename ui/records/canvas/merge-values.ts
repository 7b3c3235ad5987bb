/*
 * Merges three versions of a JSON value by recursion: a side that left the base alone yields to
 * the other, and where both changed it, objects are split by member and lists by element.
 * mergeCanvasValues and mergeCanvasIdentityArrays call each other on the way down, and the first
 * conflict met ends the whole merge. Absence travels as undefined, so a deletion is weighed like
 * any other change.
 */
import { cloneJson, compareText, isPlainObject, jsonEqual, type PlainObject } from "../../../shared/json/values";
import { ownValue } from "../../note/properties/plain-data";

/** What merging three versions of a value gives. An absent value means that the member goes. */
export type ValueMerge =
  { readonly kind: "clean"; readonly value: unknown } | { readonly kind: "conflict"; readonly reason: string };

/** Merges two versions of a JSON value by what each changed. Lists merge by the identity of their elements. */
export function mergeCanvasValues(base: unknown, ours: unknown, theirs: unknown): ValueMerge {
  // The same change on both sides is no conflict: base 1, ours 2, theirs 2 gives 2.
  if (jsonEqual(ours, theirs)) return clean(ours);
  if (jsonEqual(ours, base)) return clean(theirs);
  // With base 1, ours undefined and theirs 1, the result is undefined, and the caller leaves the
  // member out.
  if (jsonEqual(theirs, base)) return clean(ours);
  if (Array.isArray(base) && Array.isArray(ours) && Array.isArray(theirs)) {
    return mergeCanvasIdentityArrays(base, ours, theirs);
  }
  if (Array.isArray(base) || Array.isArray(ours) || Array.isArray(theirs)) {
    return conflict("concurrent Canvas array edits require review");
  }
  // Deleting an object that the other side edited ends here too, since undefined is no plain
  // object. So do two different objects added under one name, for want of a base.
  if (!isPlainObject(base) || !isPlainObject(ours) || !isPlainObject(theirs)) {
    return conflict("overlapping Canvas scalar edits require review");
  }
  const merged: PlainObject = {};
  const names = new Set([...Object.keys(base), ...Object.keys(ours), ...Object.keys(theirs)]);
  // Sorting makes the conflict reported first the same whichever device's version is passed as
  // ours.
  for (const name of [...names].sort(compareText)) {
    const member = mergeCanvasValues(ownValue(base, name), ownValue(ours, name), ownValue(theirs, name));
    if (member.kind === "conflict") return member;
    // Assigning to this name would set the prototype of the result instead of adding a member.
    if (member.value !== undefined && name !== "__proto__") merged[name] = member.value;
  }
  return clean(merged);
}

/**
 * Settles which elements survive, then their order. Base a, b, c with ours c, a, b and theirs a,
 * b, c, d gives c, a, b, d.
 */
export function mergeCanvasIdentityArrays(
  base: readonly unknown[],
  ours: readonly unknown[],
  theirs: readonly unknown[],
): ValueMerge {
  const before = byIdentity(base);
  const left = byIdentity(ours);
  const right = byIdentity(theirs);
  if (!before || !left || !right) return conflict("concurrent Canvas array edits require stable identities");
  const kept = new Map<string, unknown>();
  const identities = new Set([...before.keys(), ...left.keys(), ...right.keys()]);
  for (const identity of [...identities].sort(compareText)) {
    const element = mergeCanvasValues(before.get(identity), left.get(identity), right.get(identity));
    if (element.kind === "conflict") return element;
    if (element.value !== undefined) kept.set(identity, element.value);
  }
  // Additions and dropped elements are left out, so that neither passes for a reordering.
  const inBase = (side: ReadonlyMap<string, unknown>) =>
    [...side.keys()].filter((identity) => before.has(identity) && kept.has(identity));
  const baseOrder = inBase(before);
  const ourOrder = inBase(left);
  const theirOrder = inBase(right);
  const oursReordered = !sameOrder(
    ourOrder,
    baseOrder.filter((identity) => left.has(identity)),
  );
  const theirsReordered = !sameOrder(
    theirOrder,
    baseOrder.filter((identity) => right.has(identity)),
  );
  if (oursReordered && theirsReordered && !sameOrder(ourOrder, theirOrder)) {
    return conflict("concurrent Canvas identity order edits require review");
  }
  const order = oursReordered ? ourOrder : theirsReordered ? theirOrder : baseOrder;
  // New elements go to the end in sorted order, not where a side inserted them: base a, ours x, a
  // and theirs a, m give a, m, x.
  const added = [...kept.keys()].filter((identity) => !before.has(identity));
  return { kind: "clean", value: [...new Set([...order, ...added])].map((identity) => kept.get(identity)) };
}

export function sameOrder(a: readonly string[], b: readonly string[]): boolean {
  return a.length === b.length && a.every((entry, index) => entry === b[index]);
}

/** The elements of a list by identity, or null when one has none or two share it. */
function byIdentity(list: readonly unknown[]): Map<string, unknown> | null {
  const elements = new Map<string, unknown>();
  for (const element of list) {
    // Lists of ids, such as the children of a frame, hold texts that are their own identity.
    const id = isPlainObject(element) ? element["id"] : element;
    if (typeof id !== "string" && typeof id !== "number") return null;
    // The type in the key keeps the number 1 and the text "1" apart.
    const identity = `${typeof id}:${id}`;
    if (elements.has(identity)) return null;
    elements.set(identity, element);
  }
  return elements;
}

function clean(value: unknown): ValueMerge {
  return { kind: "clean", value: cloneJson(value) };
}

function conflict(reason: string): ValueMerge {
  return { kind: "conflict", reason };
}
