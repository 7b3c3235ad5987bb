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
const tableIds = new WeakMap<object, readonly string[]>();

export function inkTableIds(table: InkTable<unknown>): readonly string[] {
  const edited = editedTables.get(table);
  if (edited) return edited.ids();
  let ids = tableIds.get(table);
  if (!ids) {
    ids = Object.keys(table);
    tableIds.set(table, ids);
  }
  return ids;
}

export function inkTableSize(table: InkTable<unknown>): number {
  return editedTables.get(table)?.size ?? inkTableIds(table).length;
}

/** A record of a table. Any object answers to names such as "toString", but has no such record. */
export function inkRecord<Item>(table: InkTable<Item> | undefined, id: string | null | undefined): Item | null {
  return table && typeof id === "string" && Object.hasOwn(table, id) ? table[id]! : null;
}

/** A table that may still be written to, until the sheet that holds it is checked. */
export class InkTableDraft {
  readonly records: InkTable<unknown>;
  private readonly edited: EditedTable;

  constructor(table: InkTable<unknown>) {
    this.edited = EditedTable.from(table);
    this.records = new Proxy(Object.create(null), this.edited);
    editedTables.set(this.records, this.edited);
  }

  set(id: string, record: object | null): void {
    if (RESERVED_INK_KEYS.has(id)) throw new InkFormatError("invalid-model", "Invalid record key or accessor");
    this.edited.put(id, record ?? undefined);
  }
}

/** What answers for the tables that edits made. */
const editedTables = new WeakMap<object, EditedTable>();

/** So many records may differ from the shared ones before all are copied. */
const MAX_EDITS = 256;

/**
 * Lets a table that an edit made be read like any other object while it shares the records of the one before it: a
 * stroke on a page of thousands would otherwise copy all of them.
 */
class EditedTable implements ProxyHandler<Record<string, unknown>> {
  private listed: readonly string[] | null = null;

  private constructor(
    /** Never changes: other versions read it, too. */
    private readonly shared: InkTable<unknown>,
    /** The records that differ; undefined for those that are gone. */
    private readonly edits: Map<string, unknown>,
    public size: number,
  ) {}

  static from(table: InkTable<unknown>): EditedTable {
    const known = editedTables.get(table);
    if (!known) return new EditedTable(table, new Map(), inkTableSize(table));
    if (known.edits.size <= MAX_EDITS) return new EditedTable(known.shared, new Map(known.edits), known.size);
    // Made for many names from the start. Any other object would first be remade for each of a thousand.
    const records: Record<string, unknown> = Object.create(null);
    for (const id of known.ids()) records[id] = known.read(id);
    return new EditedTable(records, new Map(), known.size);
  }

  put(id: string, record: unknown): void {
    const change = Number(record !== undefined) - Number(this.read(id) !== undefined);
    if (change !== 0) this.listed = null;
    this.size += change;
    this.edits.set(id, record);
  }

  ids(): readonly string[] {
    if (!this.listed) {
      const ids = inkTableIds(this.shared).filter((id) => !this.edits.has(id) || this.edits.get(id) !== undefined);
      for (const [id, record] of this.edits) {
        if (record !== undefined && !Object.hasOwn(this.shared, id)) ids.push(id);
      }
      this.listed = ids;
    }
    return this.listed;
  }

  private read(id: string): unknown {
    const record = this.edits.get(id);
    if (record !== undefined || this.edits.has(id)) return record;
    return Object.hasOwn(this.shared, id) ? this.shared[id] : undefined;
  }

  // What the engine asks when somebody reads the table.

  get(_: object, id: string): unknown {
    return this.read(id);
  }

  has(_: object, id: string): boolean {
    return this.read(id) !== undefined;
  }

  ownKeys(): string[] {
    return this.ids() as string[];
  }

  getOwnPropertyDescriptor(_: object, id: string): PropertyDescriptor | undefined {
    const value = this.read(id);
    return value === undefined ? undefined : { value, enumerable: true, configurable: true };
  }

  set(): boolean {
    return false;
  }

  defineProperty(): boolean {
    return false;
  }

  deleteProperty(): boolean {
    return false;
  }
}
