import { type OfficeErrorPlace, OfficePackageError } from "./errors";

/** What one package may cost. Sizes are in bytes, lengths of text in UTF-16 code units. */
export interface OfficeArchiveLimits {
  readonly maxRawBytes: number;
  /** Folders count, too. */
  readonly maxArchiveEntries: number;
  readonly maxEntryBytes: number;
  readonly maxTotalUncompressedBytes: number;
  readonly maxCompressionRatio: number;
  /** Smaller entries may be compressed as much as they like. */
  readonly compressionRatioFloorBytes: number;
  readonly maxRelationshipCount: number;
  readonly maxTextCodeUnits: number;
  readonly maxXmlCodeUnits: number;
  readonly maxOperations: number;
  readonly maxAllocationUnits: number;
}

/** The limits in force: the defaults, which a caller may only lower. */
export function mergeOfficeLimits<Limits extends object>(
  defaults: Limits,
  overrides: Partial<Limits> | undefined = {},
): Limits {
  const merged = { ...defaults };
  for (const [name, value] of Object.entries(overrides) as [keyof Limits, unknown][]) {
    const cap = defaults[name];
    if (
      typeof value !== "number" ||
      !Number.isSafeInteger(value) ||
      value < 0 ||
      typeof cap !== "number" ||
      value > cap
    )
      throw new TypeError(`The limit ${String(name)} can only be lowered.`);
    merged[name] = value as Limits[keyof Limits];
  }
  return Object.freeze(merged);
}

export type OfficeCounters = Readonly<Record<string, number>>;

/**
 * Counts what the reading of one package has cost so far, in work, text and memory, and ends it where a limit is
 * passed or the caller has lost interest. Memory is an estimate.
 */
export class OfficeResourceBudget {
  private readonly values: Record<string, number> = {
    archiveEntries: 0,
    uncompressedBytes: 0,
    relationships: 0,
    xmlCodeUnits: 0,
    textCodeUnits: 0,
    operations: 0,
    allocationUnits: 0,
  };
  /** The one counter that every event of a large part touches. */
  private operations = 0;

  constructor(
    readonly limits: OfficeArchiveLimits,
    readonly signal: AbortSignal | null = null,
    counters: readonly string[] = [],
  ) {
    for (const name of counters) this.values[name] = 0;
  }

  cancel(place?: OfficeErrorPlace): void {
    if (this.signal?.aborted) throw new OfficePackageError("cancelled", place);
  }

  operation(place?: OfficeErrorPlace): void {
    this.cancel(place);
    if (++this.operations > this.limits.maxOperations) throw new OfficePackageError("operation-limit", place);
  }

  allocation(units: number, place?: OfficeErrorPlace): void {
    if (!Number.isSafeInteger(units) || units < 0) throw new OfficePackageError("allocation-limit", place);
    this.add("allocationUnits", units, this.limits.maxAllocationUnits, "allocation-limit", place);
  }

  xml(codeUnits: number, place?: OfficeErrorPlace): void {
    this.add("xmlCodeUnits", codeUnits, this.limits.maxXmlCodeUnits, "code-unit-limit", place);
  }

  /** For text that the reader keeps. */
  text(codeUnits: number, place?: OfficeErrorPlace): void {
    this.add("textCodeUnits", codeUnits, this.limits.maxTextCodeUnits, "code-unit-limit", place);
    this.allocation(codeUnits, place);
  }

  addUncompressed(bytes: number, place?: OfficeErrorPlace): void {
    this.add("uncompressedBytes", bytes, this.limits.maxTotalUncompressedBytes, "archive-size-limit", place);
  }

  /** Counts one thing more of a kind, and throws `code` once there are more than `limit`. */
  increment(counter: string, limit: number, code: string, place?: OfficeErrorPlace): void {
    this.operation(place);
    const count = (this.values[counter] ?? 0) + 1;
    this.values[counter] = count;
    if (count > limit) throw new OfficePackageError(code, place);
  }

  snapshot(): OfficeCounters {
    return Object.freeze({ ...this.values, operations: this.operations });
  }

  private add(counter: string, amount: number, limit: number, code: string, place?: OfficeErrorPlace): void {
    const value = this.values[counter] ?? 0;
    if (value > limit - amount) throw new OfficePackageError(code, place);
    this.values[counter] = value + amount;
  }
}
