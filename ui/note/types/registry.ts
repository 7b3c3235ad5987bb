/*
 * Keeps the note types and property definitions of the open vault in memory and tells listeners
 * when they change. The first listener starts the watches and a load; when the last one leaves,
 * the watches stop and a running load is dropped. A load reads both sources at once, fills gaps,
 * fetches icons and then swaps the result in without a pause. Requests made during a load are
 * folded into one follow-up, and a raised `epoch` makes an overtaken load end in null with the
 * state untouched. Getters answer from memory, which is empty before the first load and after a
 * failed one.
 */
import type { PropertyDefinitions } from "../properties/definition";
import { deepFreeze, emptyRecord } from "../properties/plain-data";
import { NOTE_TYPE_REGISTRY_PATH, PROPERTY_DEFINITIONS_PATH } from "../registry-files";
import { CREATABLE_NOTE_TYPES } from "./builtins";
import { collectNoteTypeProblems, noteTypeDescendants } from "./family";
import type { NoteTypeFileSnapshot, NoteTypeRegistrySnapshot } from "./note-type";
import type { NoteTypeRegistry, NoteTypeRegistryEvent, TypedNoteMeta, TypedNoteSource } from "./registry-contract";
import { resolveNoteType } from "./resolve";
import { declaredTypeOfMeta } from "./type-names";

type StopWatching = () => void;
type Watch = (callback: () => void) => StopWatching | undefined;

/** What the registry asks of the open vault. Every member may be missing while no vault is open. */
export interface NoteTypeData extends TypedNoteSource {
  /**
   * The answer may have any shape, since `normalizeNoteTypeSnapshot` fills in what is missing.
   */
  getNoteTypeDefs?(): Promise<unknown>;
  onNoteTypeDefsChange?: Watch;
  onPropertyDefsChange?: Watch;
  /**
   * Used for a definitions file whose own hook above is missing.
   */
  onVaultFileChange?(path: string, callback: () => void): StopWatching | undefined;
  onWorkspaceContextChange?: Watch;
}

/** The cache of property definitions that the registry keeps fresh while it watches. */
export interface PropertyDefinitionCache {
  /** The next load reads the file again. With `forget`, what is known is dropped at once. */
  invalidateDefsCache(forget?: boolean): void;
  /**
   * The registry waits for this but drops the result. It takes the definitions from
   * `getPropertyDefinitionsSnapshot` once the load is about to be stored.
   */
  loadDefs?(): Promise<PropertyDefinitions>;
  getPropertyDefinitionsSnapshot(): PropertyDefinitions;
}

export interface NoteTypeRegistryPorts {
  readonly data: NoteTypeData;
  readonly customProperties: PropertyDefinitionCache;
  /** Gives the revision of the property definitions. */
  readonly markPropertyDefinitionsChanged: () => number;
  /** Loads the drawings that the icon references need, so that types show with their icons from the start. */
  readonly ensureVectorIconData?: (references: readonly string[]) => Promise<unknown>;
}

export function createNoteTypeRegistry(ports: NoteTypeRegistryPorts): NoteTypeRegistry {
  return new Registry(ports);
}

class Registry implements NoteTypeRegistry {
  private readonly listeners = new Set<(event: NoteTypeRegistryEvent) => void>();
  private file: NoteTypeFileSnapshot = EMPTY_FILE;
  private propertyDefinitions: PropertyDefinitions = NO_DEFINITIONS;
  /**
   * Built on demand from the file, the property definitions and both counters. Whatever changes
   * one of these must set it back to null, or callers keep getting the old state.
   */
  private snapshot: NoteTypeRegistrySnapshot | null = null;
  private loaded = false;
  private disposed = false;
  /**
   * Goes up when listeners are told. A load that nobody listens to leaves it as it was.
   */
  private generation = 0;
  private propertyGeneration = 0;
  /** Moves on whenever a running load must come to nothing. */
  private epoch = 0;
  private running: Promise<NoteTypeRegistrySnapshot | null> | null = null;
  /**
   * The one follow-up asked for during a running load, however many requests came.
   */
  private pending: { clearProperties: boolean } | null = null;
  private watches: StopWatching[] = [];

  constructor(private readonly ports: NoteTypeRegistryPorts) {}

  /**
   * Resolves to null when the load was overtaken or the registry is disposed. During a running
   * load it returns that load's promise, not the follow-up's.
   */
  load(): Promise<NoteTypeRegistrySnapshot | null> {
    return this.startLoad(false);
  }

  /**
   * Waits until no load is running, follow-ups included. Failures are swallowed, so the snapshot
   * may be the empty one.
   */
  async settle(): Promise<NoteTypeRegistrySnapshot> {
    if (!this.running) await this.load().catch(ignore);
    while (this.running) await this.running.catch(ignore);
    return this.getSnapshot();
  }

  /**
   * Unlike `settle`, this rejects when a load fails. It starts no load if one has already
   * succeeded, and a disposed registry gives the empty snapshot.
   */
  async ensureLoaded(): Promise<NoteTypeRegistrySnapshot> {
    // A load that a change of workspace overtook says nothing about the workspace that is open now.
    while (!this.loaded && !this.disposed) await (this.running ?? this.load());
    return this.getSnapshot();
  }

  /**
   * Forgets everything without telling listeners or starting a load. The watches stay in place.
   */
  invalidate(clearPropertyCache = true): void {
    this.overtake();
    this.reset(clearPropertyCache);
  }

  getSnapshot(): NoteTypeRegistrySnapshot {
    this.snapshot ??= deepFreeze({
      ...this.file,
      propertyDefinitions: this.propertyDefinitions,
      generation: this.generation,
      propertyGeneration: this.propertyGeneration,
    });
    return this.snapshot;
  }

  getNoteTypes() {
    return this.file.definitions;
  }

  getBuiltinOverrides() {
    return this.file.builtinOverrides;
  }

  getPropertyDefinitions() {
    return this.propertyDefinitions;
  }

  /**
   * As an arrow function it keeps its `this` when passed on alone. In
   * `names.map(registry.resolve)` the index arrives as `context`; being no object, it is ignored
   * and the registry's own snapshot is used.
   */
  resolve: NoteTypeRegistry["resolve"] = (name = "note", context) =>
    resolveNoteType(name, context && typeof context === "object" ? context : { snapshot: this.getSnapshot() });

  getProblems(type?: string) {
    return collectNoteTypeProblems(this.getSnapshot(), type);
  }

  isCreatable(name: string): boolean {
    // Asks for an own key, so “constructor” isn't taken for a custom type.
    return CREATABLE_NOTE_TYPES.includes(name) || Object.hasOwn(this.file.definitions, name);
  }

  getDescendants(name: string, options: { readonly includeSelf?: boolean } = {}) {
    return noteTypeDescendants(name, { definitions: this.file.definitions, includeSelf: options.includeSelf });
  }

  getCounts({ data = this.ports.data }: { readonly data?: TypedNoteSource } = {}): ReadonlyMap<string, number> {
    // A map starts empty for any name, while a plain object would already hold something under
    // “constructor”.
    const counts = new Map<string, number>();
    for (const meta of data.listFiles?.() ?? []) {
      const type = declaredTypeOfMeta(meta);
      counts.set(type, (counts.get(type) ?? 0) + 1);
    }
    return counts;
  }

  getUsageCount(name: string, options?: { readonly data?: TypedNoteSource }): number {
    return this.getCandidates(name, options).length;
  }

  getCandidates(name: string, { data = this.ports.data }: { readonly data?: TypedNoteSource } = {}): TypedNoteMeta[] {
    return [...(data.listFiles?.() ?? [])].filter((meta) => declaredTypeOfMeta(meta) === name);
  }

  getGeneration(): number {
    return this.generation;
  }

  getPropertyRevision(): number {
    return this.propertyGeneration;
  }

  /**
   * A set holds a function once: subscribing the same one twice gives one call per event, and
   * either stop function removes it.
   */
  subscribe(
    listener: (event: NoteTypeRegistryEvent) => void,
    { emitCurrent = false }: { readonly emitCurrent?: boolean } = {},
  ): () => void {
    if (typeof listener !== "function") throw new TypeError("A note-type listener is required");
    if (this.disposed) throw new Error("The note-type registry has been disposed");
    const isFirst = this.listeners.size === 0;
    this.listeners.add(listener);
    if (isFirst) this.startWatching();
    if (emitCurrent) tell(listener, this.event());
    let subscribed = true;
    return () => {
      // Without this flag, an old stop function called again could end a later subscription of the
      // same listener.
      if (!subscribed) return;
      subscribed = false;
      if (this.listeners.delete(listener) && this.listeners.size === 0) this.stopWatching();
    };
  }

  /**
   * Nobody waits for this load, so its error ends here. Listeners have been told of the failure by
   * then.
   */
  refresh(): void {
    this.startLoad(true).catch(ignore);
  }

  dispose(): void {
    if (this.disposed) return;
    // Set first, so that no load can start from here on and a running one finds itself overtaken.
    this.disposed = true;
    this.stopWatching();
    this.listeners.clear();
    this.reset(true);
  }

  private startLoad(clearProperties: boolean): Promise<NoteTypeRegistrySnapshot | null> {
    if (this.disposed) return Promise.resolve(null);
    if (this.running) {
      // Clearing wins when requests are merged: one with false and one with true give a follow-up
      // that clears the property cache.
      this.pending = { clearProperties: clearProperties || this.pending?.clearProperties === true };
      return this.running;
    }
    const load = this.runLoad(clearProperties).finally(() => {
      // An overtaken load ends later than its successor began, and must not empty the successor's
      // place.
      if (this.running !== load) return;
      this.running = null;
      const { pending } = this;
      this.pending = null;
      // Without a listener the follow-up is dropped.
      if (pending && !this.disposed && this.listeners.size > 0) {
        this.startLoad(pending.clearProperties).catch(ignore);
      }
    });
    this.running = load;
    return load;
  }

  private async runLoad(clearProperties: boolean): Promise<NoteTypeRegistrySnapshot | null> {
    const { epoch } = this;
    const overtaken = () => this.disposed || this.epoch !== epoch;
    const { data, customProperties } = this.ports;
    try {
      // Has to come before `loadDefs`, which could otherwise answer from the cache.
      if (clearProperties) customProperties.invalidateDefsCache();
      const [read] = await Promise.all([data.getNoteTypeDefs?.(), customProperties.loadDefs?.()]);
      if (overtaken()) return null;
      const file = normalizeNoteTypeSnapshot(read);
      // A type without its icon is still a type.
      await this.ports.ensureVectorIconData?.(iconReferencesOf(file)).catch(ignore);
      // Checked again because the registry may have moved on while the icons were loading. Nothing
      // below waits, so no other code sees a half-stored result.
      if (overtaken()) return null;
      this.file = file;
      this.propertyDefinitions = deepFreeze(customProperties.getPropertyDefinitionsSnapshot());
      this.loaded = true;
    } catch (error) {
      if (overtaken()) return null;
      // Old types are dropped rather than kept after a failure. Listeners hear of the empty state
      // before the caller gets the error.
      this.reset(false);
      this.notify();
      throw error;
    }
    // `notify` clears the cached snapshot too, but returns early when nobody listens.
    this.snapshot = null;
    this.notify();
    return this.getSnapshot();
  }

  /** Lets a running load come to nothing, so that the next one starts at once. */
  private overtake(): void {
    this.epoch += 1;
    // Gives the abandoned promise a handler, so that a rejection isn't reported as unhandled.
    this.running?.catch(ignore);
    this.running = null;
    this.pending = null;
  }

  private reset(clearPropertyCache: boolean): void {
    this.loaded = false;
    this.file = EMPTY_FILE;
    this.propertyDefinitions = NO_DEFINITIONS;
    this.snapshot = null;
    if (clearPropertyCache) this.ports.customProperties.invalidateDefsCache(true);
  }

  private notify(): void {
    if (this.listeners.size === 0) return;
    this.propertyGeneration = this.ports.markPropertyDefinitionsChanged();
    this.generation += 1;
    this.snapshot = null;
    // The counters must have moved before this, because the event and its snapshot carry them.
    const event = this.event();
    // Goes through a copy, so a listener added during the round waits for the next event, and one
    // removed during it still gets this one.
    for (const listener of [...this.listeners]) tell(listener, event);
  }

  private event(): NoteTypeRegistryEvent {
    const { generation, propertyGeneration } = this;
    return Object.freeze({ generation, propertyGeneration, snapshot: this.getSnapshot() });
  }

  private startWatching(): void {
    // Drops a load begun before anything was watched, since a change during it would have gone
    // unnoticed.
    this.overtake();
    const { data } = this.ports;
    const refresh = () => this.refresh();
    const watchFile = (path: string) => data.onVaultFileChange?.(path, refresh);
    this.watches = [
      watch(() =>
        data.onNoteTypeDefsChange ? data.onNoteTypeDefsChange(refresh) : watchFile(NOTE_TYPE_REGISTRY_PATH),
      ),
      watch(() =>
        data.onPropertyDefsChange ? data.onPropertyDefsChange(refresh) : watchFile(PROPERTY_DEFINITIONS_PATH),
      ),
      watch(() => data.onWorkspaceContextChange?.(() => this.restart())),
    ];
    // Comes after the watches are set, so that a change during this read leads to a follow-up.
    this.refresh();
  }

  private stopWatching(): void {
    this.overtake();
    const { watches } = this;
    // Emptied before the calls, so a stop function that leads back here finds nothing to stop
    // twice.
    this.watches = [];
    for (const stop of watches) attempt(stop);
  }

  /** Another workspace is open: nothing known of the last one holds. */
  private restart(): void {
    this.stopWatching();
    // Sends no event. Listeners hear of the new workspace when its load ends.
    this.reset(true);
    if (this.listeners.size > 0 && !this.disposed) this.startWatching();
  }
}

/**
 * Stands below the class whose fields use it, which works because field values are set when a
 * registry is created, after the module has run.
 */
const NO_DEFINITIONS: PropertyDefinitions = Object.freeze(emptyRecord<never>());

const EMPTY_FILE: NoteTypeFileSnapshot = deepFreeze({
  state: "absent",
  definitions: emptyRecord<never>(),
  builtinOverrides: emptyRecord<never>(),
  inert: emptyRecord<never>(),
  diagnostics: [],
  sourceRevision: null,
});

/** The snapshot of the registry file in its full form, whatever the data layer gave. */
export function normalizeNoteTypeSnapshot(read: unknown): NoteTypeFileSnapshot {
  // Also covers a vault without `getNoteTypeDefs`, where the read gives undefined.
  if (typeof read !== "object" || read === null) return EMPTY_FILE;
  const given = read as Partial<NoteTypeFileSnapshot>;
  // Fills gaps but doesn't check contents. An answer with just `state` and `definitions` gets
  // empty overrides, no diagnostics and a null revision.
  return deepFreeze({
    state: given.state ?? "absent",
    definitions: given.definitions ?? EMPTY_FILE.definitions,
    builtinOverrides: given.builtinOverrides ?? EMPTY_FILE.builtinOverrides,
    inert: given.inert ?? EMPTY_FILE.inert,
    diagnostics: Array.isArray(given.diagnostics) ? given.diagnostics : [],
    sourceRevision: given.sourceRevision ?? null,
  });
}

function iconReferencesOf(file: NoteTypeFileSnapshot): string[] {
  const types = [...Object.values(file.definitions), ...Object.values(file.builtinOverrides)];
  // Two types with the same icon ask for it once, and types without one add nothing.
  return [...new Set(types.flatMap(({ icon }) => (icon ? [icon] : [])))];
}

/** A vault without the hook is watched by nothing; that is no reason to fail. */
function watch(register: () => StopWatching | undefined): StopWatching {
  let stop: StopWatching | undefined;
  attempt(() => {
    stop = register();
  });
  // A missing hook, or one that throws, gives a stop function that does nothing, so `watches`
  // holds nothing but functions.
  return stop ?? ignore;
}

function tell(listener: (event: NoteTypeRegistryEvent) => void, event: NoteTypeRegistryEvent): void {
  try {
    listener(event);
  } catch (error) {
    // One broken listener must not keep the others, or the load itself, from finishing.
    console.error("A note-type listener failed", error);
  }
}

function attempt(work: () => void): void {
  try {
    work();
  } catch {
    // Nothing to undo: the watch just isn't there.
  }
}

function ignore(): void {}
