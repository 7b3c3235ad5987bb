/*
 * Derives from the query tree alone what every match must have. One walk collects hints, sets of
 * which a match has at least one value; the other collects exact values that all hold. Both work
 * from the leaves up, count only "=" with a value, and conclude nothing from a negated part. A
 * missing entry means that nothing is known.
 */
import { isBuiltinNoteType } from "../../note/types/builtins";
import type { MetadataNode, SearchQueryNode } from "./query";

type Values = ReadonlySet<string>;
type ValuesByName = ReadonlyMap<string, Values>;
export type HintDimension = "types" | "tags" | "paths";

/** What every match of a query has: one of the types, one of the tags, a place in one of the folders. */
export function collectHintDimensions(
  node: SearchQueryNode | null | undefined,
  positive = true,
): ReadonlyMap<HintDimension, Values> {
  // A second "not" turns the sense back, so a doubly negated condition counts again.
  if (node?.type === "not") return collectHintDimensions(node.child, !positive);
  if (!node || !positive) return new Map();
  if (node.type === "metadata") return hintOf(node);
  if (node.type !== "and" && node.type !== "or") return new Map();
  const sides = node.children.map((child) => collectHintDimensions(child, positive));
  const dimensions = new Map<HintDimension, Values>();
  for (const dimension of ["types", "tags", "paths"] as const) {
    const given = sides.flatMap((side) => side.get(dimension) ?? []);
    // For "and" one side is enough, for "or" each side must name the dimension: `tag:a OR tag:b`
    // gives both tags, `tag:a OR status:x` gives none.
    const isNecessary = node.type === "and" ? given.length > 0 : given.length > 0 && given.length === sides.length;
    if (isNecessary) dimensions.set(dimension, new Set(given.flatMap((values) => [...values])));
  }
  return dimensions;
}

function hintOf({ field, op, value }: MetadataNode): ReadonlyMap<HintDimension, Values> {
  if (op !== "=" || value === "") return new Map();
  const type = value.toLowerCase();
  // Notes of other types keep their type among their properties.
  if (field === "type" && isBuiltinNoteType(type)) return new Map([["types", new Set([type])]]);
  if (field === "tag") return new Map([["tags", new Set([value])]]);
  return field === "path" ? new Map([["paths", new Set([folderOf(value)])]]) : new Map();
}

/**
 * Strips slashes at both ends and keeps those inside: "/a/b//" becomes "a/b", and "/" becomes
 * empty.
 */
export function folderOf(path: string): string {
  return path.replace(/^\/+|(?<!\/)\/+$/g, "");
}

/** The exact values that every match has, and the fields of which a query asks two things at once. */
export interface ImpliedValues {
  /**
   * Only "tag" can have several values here, and a match has all of them.
   */
  readonly fields: ValuesByName;
  readonly conflicts: Values;
}

const NOTHING: ImpliedValues = { fields: new Map(), conflicts: new Set() };

export function collectImpliedPredicates(node: SearchQueryNode | null | undefined, positive = true): ImpliedValues {
  if (node?.type === "not") return collectImpliedPredicates(node.child, !positive);
  if (!node || !positive) return NOTHING;
  if (node.type === "metadata") {
    const { field, op, value } = node;
    return op === "=" && value !== ""
      ? { fields: new Map([[field, new Set([value])]]), conflicts: new Set() }
      : NOTHING;
  }
  if (node.type !== "and" && node.type !== "or") return NOTHING;
  // The fold starts from the first child, because an "or" that started from NOTHING would lose
  // everything.
  const [first = NOTHING, ...others] = node.children.map((child) => collectImpliedPredicates(child, positive));
  return others.reduce(node.type === "and" ? implyBoth : implyEither, first);
}

function implyBoth(a: ImpliedValues, b: ImpliedValues): ImpliedValues {
  const conflicts = new Set([...a.conflicts, ...b.conflicts]);
  const fields = new Map(a.fields);
  for (const [field, values] of b.fields) {
    const known = fields.get(field);
    // A note has several tags, and one of everything else.
    if (!known || field === "tag") fields.set(field, new Set([...(known ?? []), ...values]));
    else if (!isSameSet(known, values)) conflicts.add(field);
  }
  // Deletes again on each step: in `status:a status:b status:a` the third condition would
  // otherwise bring the field back.
  for (const field of conflicts) fields.delete(field);
  return { fields, conflicts };
}

function implyEither(a: ImpliedValues, b: ImpliedValues): ImpliedValues {
  const fields = new Map<string, Values>();
  for (const [field, values] of a.fields) {
    // Keeps what both sides demand: `(tag:a tag:b) OR tag:b` implies just "b".
    const common = [...values].filter((value) => b.fields.get(field)?.has(value));
    if (common.length > 0) fields.set(field, new Set(common));
  }
  // A conflict on one side leaves the other side free to match, so it counts only when both have
  // it.
  return { fields, conflicts: new Set([...a.conflicts].filter((field) => b.conflicts.has(field))) };
}

function isSameSet(a: Values, b: Values): boolean {
  return a.size === b.size && [...a].every((value) => b.has(value));
}
