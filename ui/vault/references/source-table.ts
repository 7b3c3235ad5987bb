import { type PreparedKeys, ReferenceDependencyGraph } from "./dependency-graph";
import { MAX_REFERENCE_ENTRIES, MAX_REFERENCE_SOURCES } from "./limits";
import type { ReferenceSourceRecord } from "./records";

/** The records of all sources, and what is the matter with some of them. */
export class ReferenceSourceTable {
  readonly index = new ReferenceDependencyGraph();
  /** Sources without a file. They refer to nothing, but are worth remembering: nobody looks for their file again. */
  readonly absentRecords = new Map<string, ReferenceSourceRecord>();
  /** Their records say what their files say. */
  readonly coverage = new Set<string>();
  readonly failed = new Set<string>();
  readonly unsupported = new Set<string>();
  readonly ambiguous = new Set<string>();

  get(path: string): ReferenceSourceRecord | undefined {
    return this.index.get(path) ?? this.absentRecords.get(path);
  }

  /** Throws, with everything as it was, when the references of the vault are more than fit. */
  replace(record: ReferenceSourceRecord, prepared?: PreparedKeys): void {
    const { index, absentRecords } = this;
    const { path } = record.source;
    if (record.absent) {
      index.delete(path);
      absentRecords.set(path, record);
      return;
    }
    const before = index.get(path);
    const edgeCount = index.edgeCount - (before?.references.length ?? 0) + record.references.length;
    if ((!before && index.size >= MAX_REFERENCE_SOURCES) || edgeCount > MAX_REFERENCE_ENTRIES) {
      throw new Error("Reference analysis exceeds its resource limit");
    }
    absentRecords.delete(path);
    index.replace(record, prepared);
  }

  /** Puts the record in place of what was known, and notes what it says about its source. */
  takeIn(record: ReferenceSourceRecord, prepared?: PreparedKeys): void {
    const { path } = record.source;
    this.replace(record, prepared);
    this.clearMarks(path);
    if (record.unsupported) this.unsupported.add(path);
    if (record.references.some(({ resolution }) => resolution === "ambiguous")) this.ambiguous.add(path);
  }

  forget(path: string): void {
    this.index.delete(path);
    this.absentRecords.delete(path);
    this.clearMarks(path);
  }

  clear(): void {
    this.index.clear();
    this.absentRecords.clear();
    for (const paths of [this.coverage, this.failed, this.unsupported, this.ambiguous]) paths.clear();
  }

  private clearMarks(path: string): void {
    for (const paths of [this.failed, this.unsupported, this.ambiguous]) paths.delete(path);
  }
}
