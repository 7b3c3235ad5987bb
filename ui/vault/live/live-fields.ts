import * as Y from "yjs";
import { cloneJson, jsonEqual } from "../../../shared/json/values";
import { recordFrom } from "../../note/properties/plain-data";
import { diffTextToEdits } from "../../note/text/diff-text";
import type { FrontmatterValue, NoteFrontmatter } from "../../note/text/records";
import { applyTextEdits } from "./text-edits";

/**
 * Sets a key of a live frontmatter with the least change to what it holds, so that what others change in the same
 * text or list survives. Tells whether anything changed. A series of calls belongs into one transaction.
 */
export function setLiveDocMapField(map: Y.Map<unknown>, key: string, value: unknown): boolean {
  const current = map.get(key);
  if (typeof value === "string") return setText(map, key, current, value);
  if (Array.isArray(value)) return setList(map, key, current, value);
  if (map.has(key) && jsonEqual(plainValue(current), value)) return false;
  map.set(key, plainCopy(value));
  return true;
}

/** Brings a live frontmatter to what a file says. Tells whether anything changed. */
export function applyFrontmatterToLiveMap(map: Y.Map<unknown>, data: NoteFrontmatter): boolean {
  let changed = false;
  for (const key of [...map.keys()]) {
    if (Object.hasOwn(data, key) && data[key] !== undefined) continue;
    map.delete(key);
    changed = true;
  }
  for (const [key, value] of Object.entries(data)) {
    if (value !== undefined && setLiveDocMapField(map, key, value)) changed = true;
  }
  return changed;
}

/** A live frontmatter as it would be read from the file. */
export function liveFrontmatterObject(map: Y.Map<unknown>): NoteFrontmatter {
  return recordFrom([...map.entries()].map(([key, value]) => [key, plainValue(value) as FrontmatterValue] as const));
}

function setText(map: Y.Map<unknown>, key: string, current: unknown, value: string): boolean {
  if (current === value) return false;
  if (!(current instanceof Y.Text)) {
    map.set(key, new Y.Text(value));
    return true;
  }
  const edits = diffTextToEdits(current.toString(), value);
  applyTextEdits(current, edits);
  return edits.length > 0;
}

function setList(map: Y.Map<unknown>, key: string, current: unknown, values: readonly unknown[]): boolean {
  if (!(current instanceof Y.Array)) {
    const list = new Y.Array<unknown>();
    list.push(values.map(plainCopy));
    map.set(key, list);
    return true;
  }
  const old = current.toArray().map(plainValue);
  let same = 0;
  while (same < old.length && same < values.length && jsonEqual(old[same], values[same])) same += 1;
  if (same < old.length) current.delete(same, old.length - same);
  if (same < values.length) current.insert(same, values.slice(same).map(plainCopy));
  return same < old.length || same < values.length;
}

function plainValue(value: unknown): unknown {
  return value instanceof Y.AbstractType ? value.toJSON() : value;
}

/** Shared structures take ordinary objects only, and what a note's header holds has no prototype. */
function plainCopy(value: unknown): unknown {
  return cloneJson(value ?? null);
}
