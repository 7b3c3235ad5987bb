import { jsonEqual } from "../../../shared/json/values";
import { inSlices } from "../../../shared/slices";
import { IdBuckets } from "../../note/id-buckets";
import { dependencyKeys, dependencyKeysInSteps, nameKeys, unusedKeys } from "./dependency-keys";
import { keepSame } from "./kept-items";
import { DEFAULT_PAGE_SIZE, MANY_REFERENCES, MAX_PAGE_SIZE } from "./limits";
import { PathSets } from "./path-sets";
import {
  type ReferenceEntry,
  type ReferenceImpact,
  type ReferenceRow,
  type ReferenceSource,
  type ReferenceSourceRecord,
  type ReferenceSpecification,
  type ReferenceTarget,
  referenceTargetKey,
} from "./records";

export interface ImpactOptions {
  readonly excludedOwners?: ReadonlySet<string>;
  readonly offset?: number;
  readonly limit?: number;
  readonly readable?: (source: ReferenceSource) => boolean;
  /** Targets with one identity count as one. */
  readonly identity?: (target: ReferenceTarget) => string;
}

/**
 * The references of all sources, found from either end: who points at a target, whom a move touches, and whose
 * links may lead elsewhere once a file of some name comes or goes. No question passes over all sources.
 */
export class ReferenceDependencyGraph {
  private readonly sources = new Map<string, ReferenceSourceRecord>();
  /** By id or path as they are: the browser keeps a list of all keys, and each new text there lengthens its pauses. */
  private readonly incoming = { note: new Map<string, Incoming>(), path: new Map<string, Incoming>() };
  /** What lies below each folder, at any depth. */
  private readonly sourcesBelow = new PathSets();
  private readonly targetsBelow = new PathSets();
  private readonly shorthandSources = new IdBuckets<string>();
  /** Moves with every change. */
  generation = 0;
  edgeCount = 0;

  get size(): number {
    return this.sources.size;
  }

  /** The stored record itself: read only. */
  get(path: string): ReferenceSourceRecord | undefined {
    return this.sources.get(path);
  }

  records(): IterableIterator<ReferenceSourceRecord> {
    return this.sources.values();
  }

  paths(): IterableIterator<string> {
    return this.sources.keys();
  }

  /** Finds out ahead what takes `replace` the longest with a new source of many references, and holds up nobody. */
  async prepare(record: ReferenceSourceRecord): Promise<PreparedKeys | undefined> {
    const isChange = hasMany(this.sources.get(record.source.path));
    return hasMany(record) && !isChange ? inSlices(dependencyKeysInSteps(record)) : undefined;
  }

  replace(record: ReferenceSourceRecord, prepared?: PreparedKeys): void {
    const { path } = record.source;
    const before = this.sources.get(path);
    if (before && hasMany(before)) {
      this.change(before, record);
      return;
    }
    this.delete(path);
    const references = record.references.map((given) => {
      const { target, bySource } = this.incomingOf(given.target);
      const entry = { ...given, target };
      const known = bySource.get(path);
      if (Array.isArray(known)) known.push(entry);
      else bySource.set(path, known ? [known, entry] : entry);
      return entry;
    });
    const stored: ReferenceSourceRecord = { ...record, source: { ...record.source }, references };
    this.edgeCount += references.length;
    this.sources.set(path, stored);
    for (const folder of foldersOf(path)) this.sourcesBelow.add(folder, path);
    for (const key of prepared ?? dependencyKeys(stored)) this.shorthandSources.append(key, path);
    this.generation += 1;
  }

  /** The same where most references are what they were: only the others are taken out and in. */
  private change(before: ReferenceSourceRecord, record: ReferenceSourceRecord): void {
    const { path } = record.source;
    const { items: references, gone, come } = keepSame(before.references, record.references, isSameEntry);
    const targets = new Set<ReferenceTarget>();
    for (const { target } of gone) targets.add(target);
    for (const [at, given] of come) {
      const { target } = this.incomingOf(given.target);
      references[at] = { ...given, target };
      targets.add(target);
    }
    this.enterAnew(path, references, targets);

    const { items: specifications, ...changed } = keepSame(
      before.specifications ?? [],
      record.specifications ?? [],
      isSameSpecification,
    );
    const stored: ReferenceSourceRecord = {
      ...record,
      source: { ...record.source },
      references,
      ...(record.specifications && { specifications }),
    };
    const keysBefore = dependencyKeys({ ...before, references: gone, specifications: changed.gone });
    const comeSpecifications = changed.come.map(([, specification]) => specification);
    const keys = dependencyKeys({
      ...record,
      references: come.map(([, entry]) => entry),
      specifications: comeSpecifications,
    });
    for (const key of keys) {
      keysBefore.delete(key);
      this.shorthandSources.add(key, path);
    }
    for (const key of unusedKeys(keysBefore, stored)) this.shorthandSources.delete(key, path);
    this.edgeCount += references.length - before.references.length;
    this.sources.set(path, stored);
    this.generation += 1;
  }

  /** Lists the references of a source to some targets anew. */
  private enterAnew(path: string, references: readonly ReferenceEntry[], targets: ReadonlySet<ReferenceTarget>): void {
    const changed = new Map<ReferenceTarget, ReferenceEntry[]>();
    for (const target of targets) changed.set(target, []);
    for (const entry of references) changed.get(entry.target)?.push(entry);
    for (const [target, entries] of changed) {
      if (entries.length > 0) this.incomingOf(target).bySource.set(path, entries.length === 1 ? entries[0]! : entries);
      else this.leave(path, target);
    }
  }

  /** The source refers to the target no more. */
  private leave(path: string, target: ReferenceTarget): void {
    const bySource = this.sourcesOf(target);
    if (!bySource?.delete(path) || bySource.size > 0) return;
    const key = addressOf(target);
    this.incoming[target.kind].delete(key);
    for (const folder of targetFolders(target)) this.targetsBelow.delete(folder, key);
  }

  delete(path: string): void {
    const record = this.sources.get(path);
    if (!record) return;
    for (const key of dependencyKeys(record)) this.shorthandSources.delete(key, path);
    for (const { target } of record.references) this.leave(path, target);
    this.edgeCount -= record.references.length;
    this.sources.delete(path);
    for (const folder of foldersOf(path)) this.sourcesBelow.delete(folder, path);
    this.generation += 1;
  }

  clear(): void {
    this.edgeCount = 0;
    for (const map of [this.sources, this.incoming.note, this.incoming.path]) map.clear();
    for (const map of [this.sourcesBelow, this.targetsBelow, this.shorthandSources]) map.clear();
    this.generation += 1;
  }

  /** The sources with references to the note. */
  dependingOnNote(id: string): string[] {
    return [...(this.incoming.note.get(id)?.bySource.keys() ?? [])];
  }

  /** The sources whose references lead to the path, or might if the file came, went or moved. */
  dependingOnPath(path: string): Set<string> {
    const found = new Set(this.incoming.path.get(path)?.bySource.keys());
    for (const key of [path, ...nameKeys(path)]) {
      for (const source of this.shorthandSources.ids(key)) found.add(source);
    }
    return found;
  }

  /** The records of what lies at or below the moved paths, and of what refers to something there. */
  affectedByMoves(moves: readonly { readonly from: string }[]): ReferenceSourceRecord[] {
    const found = new Set<string>();
    for (const { from } of moves) {
      if (this.sources.has(from)) found.add(from);
      for (const path of this.sourcesBelow.get(from)) found.add(path);
      for (const target of [from, ...this.targetsBelow.get(from)]) {
        for (const path of this.incoming.path.get(target)?.bySource.keys() ?? []) found.add(path);
      }
    }
    return [...found].map((path) => this.sources.get(path)!);
  }

  /** Each reference to the target, as a copy. */
  *visit(target: ReferenceTarget): IterableIterator<ReferenceRow> {
    for (const [path, entries] of this.sourcesOf(target) ?? []) {
      for (const entry of entriesOf(entries)) yield rowOf(entry, this.sources.get(path)!.source);
    }
  }

  /** Counts the references to the targets, and gives one page of them. */
  impact(targets: readonly ReferenceTarget[], options: ImpactOptions = {}): ReferenceImpact {
    const { excludedOwners, offset = 0, limit = DEFAULT_PAGE_SIZE, readable, identity = referenceTargetKey } = options;
    const pageSize = Math.min(MAX_PAGE_SIZE, Math.max(0, limit));
    const rows: ReferenceRow[] = [];
    const countedSources = new Set<string>();
    const countedTargets = new Set<string>();
    let count = 0;
    let found = 0;
    for (const target of new Map(targets.map((target) => [referenceTargetKey(target), target])).values()) {
      let isReferredTo = false;
      for (const [path, entries] of this.sourcesOf(target) ?? []) {
        const { source } = this.sources.get(path)!;
        if (excludedOwners?.has(source.ownerPath) || readable?.(source) === false) continue;
        isReferredTo = true;
        for (const entry of entriesOf(entries)) {
          count += entry.count;
          countedSources.add(sourceIdentity(entry, source));
          if (found >= offset && rows.length < pageSize) rows.push(rowOf(entry, source));
          found += 1;
        }
      }
      if (isReferredTo) countedTargets.add(identity(target));
    }
    return {
      count,
      sourceCount: countedSources.size,
      targetCount: countedTargets.size,
      rows,
      hasMore: found > offset + rows.length,
    };
  }

  private sourcesOf(target: ReferenceTarget): Incoming["bySource"] | undefined {
    return this.incoming[target.kind].get(addressOf(target))?.bySource;
  }

  private incomingOf(target: ReferenceTarget): Incoming {
    const key = addressOf(target);
    const known = this.incoming[target.kind];
    let incoming = known.get(key);
    if (!incoming) {
      incoming = { target: { ...target }, bySource: new Map() };
      known.set(key, incoming);
      for (const folder of targetFolders(target)) this.targetsBelow.add(folder, key);
    }
    return incoming;
  }
}

/** Of a record, from `dependencyKeys`. */
export type PreparedKeys = ReadonlySet<string>;

interface Incoming {
  /** The same object in every entry: there are far fewer targets than references. */
  readonly target: ReferenceTarget;
  /** Nearly all sources name a target once, which needs no list. */
  readonly bySource: Map<string, ReferenceEntry | ReferenceEntry[]>;
}

function hasMany(record: ReferenceSourceRecord | undefined): boolean {
  return record !== undefined && record.references.length + (record.specifications?.length ?? 0) > MANY_REFERENCES;
}

function entriesOf(found: ReferenceEntry | ReferenceEntry[]): readonly ReferenceEntry[] {
  return Array.isArray(found) ? found : [found];
}

function addressOf(target: ReferenceTarget): string {
  return target.kind === "note" ? target.id : target.path;
}

function targetFolders(target: ReferenceTarget): string[] {
  return target.kind === "path" ? foldersOf(target.path) : [];
}

/** Every folder on the way to a path. */
function foldersOf(path: string): string[] {
  const folders: string[] = [];
  for (let end = path.indexOf("/"); end >= 0; end = path.indexOf("/", end + 1)) folders.push(path.slice(0, end));
  return folders;
}

/** Routines share one file, and count one by one. */
function sourceIdentity(entry: ReferenceEntry, source: ReferenceSource): string {
  return source.noteId ?? (entry.kind === "import-source" ? `${source.path}:${entry.locator}` : source.ownerPath);
}

function rowOf(entry: ReferenceEntry, source: ReferenceSource): ReferenceRow {
  const { canvasCard } = entry;
  return {
    ...entry,
    target: { ...entry.target },
    ...(canvasCard && { canvasCard: { ...canvasCard } }),
    source: { ...source },
  };
}

function isSameEntry(a: ReferenceEntry, b: ReferenceEntry): boolean {
  return (
    isSameText(a, b) && a.resolution === b.resolution && a.pathStyle === b.pathStyle && isSameTarget(a.target, b.target)
  );
}

function isSameSpecification(a: ReferenceSpecification, b: ReferenceSpecification): boolean {
  return isSameText(a, b) && a.bindingSpec === b.bindingSpec && a.noteTarget === b.noteTarget;
}

function isSameText(a: ReferenceEntry | ReferenceSpecification, b: ReferenceEntry | ReferenceSpecification): boolean {
  return (
    a.raw === b.raw &&
    a.count === b.count &&
    a.kind === b.kind &&
    a.locator === b.locator &&
    a.label === b.label &&
    jsonEqual(a.canvasCard, b.canvasCard)
  );
}

function isSameTarget(a: ReferenceTarget, b: ReferenceTarget): boolean {
  return a.kind === "note" ? b.kind === "note" && a.id === b.id : b.kind === "path" && a.path === b.path;
}
