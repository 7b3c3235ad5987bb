import { RESERVED_INK_KEYS } from "./constants";
import { InkFormatError } from "./errors";
import type { InkSheet, InkTable, InkTableName } from "./types";

// An edit of a page with thousands of strokes touches a handful of records. Whatever is known of the sheet before it
// (that it is valid, its order, its layout) then holds for all others, as long as it is known which ones were touched.

/** The ids of touched records by table. The page counts as a table with the id of the sheet. */
export type InkTouchedRecords = ReadonlyMap<InkTableName | "page", ReadonlySet<string>>;

interface Origin {
  /** Held weakly: a sheet keeps no older version alive. */
  readonly from: WeakRef<InkSheet>;
  readonly touched: InkTouchedRecords;
  /** That of the older version, which may be gone by the time when somebody asks for those before it. */
  readonly before: Origin | null;
  readonly depth: number;
}

const origins = new WeakMap<InkSheet, Origin>();

/** No edit is made of more steps than this. */
const MAX_STEPS = 512;

/** Remembers what a new sheet was made from, and which records may differ. */
export function recordInkOrigin(sheet: InkSheet, from: InkSheet, touched: InkTouchedRecords): void {
  if (sheet === from) return;
  const known = origins.get(from);
  const before = known && known.depth < MAX_STEPS ? known : null;
  origins.set(sheet, { from: new WeakRef(from), touched, before, depth: before ? before.depth + 1 : 0 });
}

/** The sheet that this one was made from, if it still exists. */
export function inkOriginOf(sheet: InkSheet): { readonly from: InkSheet; readonly touched: InkTouchedRecords } | null {
  const origin = origins.get(sheet);
  const from = origin?.from.deref();
  return origin && from ? { from, touched: origin.touched } : null;
}

/**
 * The nearest earlier version that `accepts`, with the records that may differ from it by now, or null when there is
 * none any more.
 */
export function findInkAncestor(
  sheet: InkSheet,
  accepts: (ancestor: InkSheet) => boolean,
): { readonly from: InkSheet; readonly touched: InkTouchedRecords } | null {
  const first = origins.get(sheet);
  const nearest = first?.from.deref();
  if (nearest && accepts(nearest)) return { from: nearest, touched: first!.touched };
  const touched = new Map<InkTableName | "page", Set<string>>();
  for (let origin = first ?? null; origin; origin = origin.before) {
    for (const [table, ids] of origin.touched) {
      const known = touched.get(table);
      if (!known) touched.set(table, new Set(ids));
      else for (const id of ids) known.add(id);
    }
    const from = origin.from.deref();
    if (from && accepts(from)) return { from, touched };
  }
  return null;
}

/** The ids of tables, each listed once. The engine takes longer to list them than to read all records. */
const tableIds = new WeakMap<object, string[]>();

export function inkTableIds(table: InkTable<unknown>): readonly string[] {
  let ids = tableIds.get(table);
  if (!ids) {
    ids = Object.keys(table);
    tableIds.set(table, ids);
  }
  return ids;
}

/** A record of a table. Any object answers to names such as "toString", but has no such record. */
export function inkRecord<Item>(table: InkTable<Item> | undefined, id: string | null | undefined): Item | null {
  return table && typeof id === "string" && Object.hasOwn(table, id) ? table[id]! : null;
}

/** A table that may still be written to, until the sheet that holds it is checked. */
export class InkTableDraft {
  /** Made for many names from the start. Any other object would first be remade for each of a thousand. */
  readonly records: Record<string, unknown> = Object.create(null);

  constructor(table: InkTable<unknown>) {
    const ids = inkTableIds(table);
    // Many times faster than spreading the table.
    for (const id of ids) this.records[id] = table[id];
    tableIds.set(this.records, ids.slice());
  }

  set(id: string, record: object | null): void {
    if (RESERVED_INK_KEYS.has(id)) throw new InkFormatError("invalid-model", "Invalid record key or accessor");
    if (record === null) {
      delete this.records[id];
      tableIds.delete(this.records);
      return;
    }
    if (!Object.hasOwn(this.records, id)) tableIds.get(this.records)?.push(id);
    this.records[id] = record;
  }
}
