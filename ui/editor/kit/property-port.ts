/*
 * Reads, watches and writes the frontmatter properties of one open note. Snapshots from the lease
 * replace the current one whole, are compared key by key and go out as frozen events, with a
 * schema event after the value event when rows may differ. Fields are resolved from that snapshot
 * and cached until the next event or revision. A write passes a refusal check, queues behind an
 * unfinished write of the same key and then goes to the given writer. Releasing ends the
 * subscriptions and refuses new writes, while those already accepted still run.
 */
import { jsonEqual } from "../../../shared/json/values";
import { type PropertyFieldSpec, withOwnChoices } from "../../note/properties/field-spec";
import { isSameValue } from "../../note/properties/held-kind";
import { type ClassifiedField, notePropertyField } from "../../note/properties/schema";
import type { FrontmatterValue } from "../../note/text/records";
import { getNoteTypeRegistry } from "../../note/types/shared-registry";
import { declaredNoteType } from "../../note/types/type-names";
import type { NoteSessionLease } from "../../note-session/lease";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import type {
  PropertyAuthority,
  PropertyPort,
  PropertyPortEvent,
  PropertySnapshot,
  PropertyWriteOptions,
  PropertyWriteResult,
} from "./contracts/property-port";
import { watchDerivedValues } from "./derived-watch";

export type PropertyPortErrorCode = "released" | "invalid-key" | "read-only" | "not-addressable";

/**
 * The record type demands a message for each code, so a new code doesn't compile until it has one.
 */
const MESSAGES: Readonly<Record<PropertyPortErrorCode, (key: string) => string>> = {
  released: () => "This property port has been released.",
  "invalid-key": () => "A non-empty exact property key is required.",
  "read-only": () => "This note is not writable.",
  "not-addressable": (key) => `Property "${key}" is not writable.`,
};

export class PropertyPortError extends Error {
  override readonly name = "PropertyPortError";

  constructor(
    readonly code: PropertyPortErrorCode,
    key = "",
  ) {
    super(MESSAGES[code](key));
  }
}

/** What a port hands to whoever writes the property. */
export interface PropertyWriteRequest {
  /**
   * The state when the write was sent; `getSnapshot` gives the state at the time it is called,
   * which may be newer after an await.
   */
  readonly snapshot: PropertySnapshot;
  readonly getSnapshot: () => PropertySnapshot;
  /**
   * Passed on for inline writes alone, and possibly moved to the current revision first.
   */
  readonly expected?: PropertyWriteOptions["expected"];
  readonly note: PropertySnapshot["values"];
  readonly creating: boolean;
  /**
   * After a queued write this is what the write before it stored, even if `snapshot` doesn't show
   * that yet.
   */
  readonly currentValue: FrontmatterValue | undefined;
}

export interface NotePropertyPortOptions {
  readonly vault: VaultDataLayer;
  readonly writeProperty: (
    noteId: string,
    key: string,
    value: FrontmatterValue | undefined,
    request: PropertyWriteRequest,
  ) => Promise<{ readonly status: "written" } | { readonly status: "conflict"; readonly current: unknown }>;
  /** Tells what a key is in this vault, and when that changes. The window's registry by default. */
  readonly definitions?: PropertyDefinitionSource;
  /** The note is locked: what is typed in it belongs into no settings. */
  readonly isLocked?: () => boolean;
}

export interface PropertyDefinitionSource {
  getRevision(): number;
  subscribe(listener: () => void): () => void;
}

export type PropertySource = Pick<
  NoteSessionLease,
  "identity" | "getPropertySnapshot" | "subscribeProperties" | "getAuthority" | "subscribeAuthority"
>;

/** The live properties of the note that a session holds open. Release it before the session. */
export function createNotePropertyPort(lease: PropertySource, options: NotePropertyPortOptions): PropertyPort {
  return new NotePropertyPort(lease, options);
}

class NotePropertyPort implements PropertyPort {
  private current: PropertySnapshot;
  private currentAuthority: PropertyAuthority;
  private isReleased = false;
  private cacheKey = "";
  /**
   * Null is a cached answer, "no such field"; a key that is missing here hasn't been looked up
   * yet.
   */
  private readonly fields = new Map<string, ClassifiedField | null>();
  /** The latest write of each key that isn't through yet. */
  private readonly writing = new Map<string, Promise<PropertyWriteResult>>();
  /** What was last written here under each key. */
  private readonly written = new Map<string, FrontmatterValue | undefined>();
  private readonly listeners = new Set<(event: PropertyPortEvent) => void>();
  private readonly endings: (() => void)[];
  private readonly definitions: PropertyDefinitionSource;

  constructor(
    private readonly lease: PropertySource,
    private readonly options: NotePropertyPortOptions,
  ) {
    this.definitions = options.definitions ?? registryDefinitions;
    this.current = lease.getPropertySnapshot() as PropertySnapshot;
    this.currentAuthority = lease.getAuthority().status;
    // The snapshot and authority were just read above, so being told them again would publish
    // events about nothing new.
    const later = { emitCurrent: false };
    this.endings = [
      lease.subscribeProperties((snapshot) => this.takeValues(snapshot as PropertySnapshot), later),
      lease.subscribeAuthority(({ status }) => {
        if (status === this.currentAuthority) return;
        this.currentAuthority = status;
        this.publish({ kind: "authority" });
      }, later),
      this.definitions.subscribe(() => this.publish({ kind: "schema" })),
      watchDerivedValues(
        options.vault,
        lease.identity.noteId,
        () => declaredNoteType(this.current.values),
        () => this.publish({ kind: "schema", derived: true }),
      ),
    ];
  }

  resolve(key: string): PropertyFieldSpec | null {
    if (this.isReleased || typeof key !== "string") return null;
    // With revision 2, schema revision 1 and a writable note this is "2:1:writable"; a change in
    // one of the three drops all cached fields.
    const cacheKey = `${this.current.revision}:${this.schemaRevision()}:${this.currentAuthority}`;
    if (cacheKey !== this.cacheKey) {
      this.fields.clear();
      this.cacheKey = cacheKey;
    }
    let field = this.fields.get(key);
    if (field === undefined) {
      const { values } = this.current;
      // The note's type and its other values go in as well, so the result for one key can depend
      // on the rest of the frontmatter.
      field = notePropertyField(key, {
        noteType: declaredNoteType(values),
        frontmatter: values,
        customValues: values,
        readOnly: this.currentAuthority !== "writable",
      });
      if (field && this.options.isLocked?.()) field = withOwnChoices(field);
      this.fields.set(key, field);
    }
    return field;
  }

  snapshot(): PropertySnapshot {
    return this.current;
  }

  get(key: string): FrontmatterValue | undefined {
    // Asks for an own key first, so a name such as "toString" isn't answered from the object's
    // prototype.
    return this.has(key) ? this.current.values[key] : undefined;
  }

  has(key: string): boolean {
    return Object.hasOwn(this.current.values, key);
  }

  pending(key: string): boolean {
    // Stays true until the last queued write of the key has ended, whatever its result.
    return this.writing.has(key);
  }

  authority(): PropertyAuthority {
    // A released port no longer hears of authority changes, so it stops reporting the last one it
    // knew.
    return this.isReleased ? "revoked" : this.currentAuthority;
  }

  schemaRevision(): number {
    return this.definitions.getRevision();
  }

  /**
   * By default the listener is called once before this returns, so it can't rely on having the
   * unsubscribe function yet.
   */
  subscribe: PropertyPort["subscribe"] = (listener, { emitCurrent = true } = {}) =>
    this.listen(listener, emitCurrent ? "value" : null);

  subscribeProperties: PropertyPort["subscribe"] = (listener, { emitCurrent = true } = {}) =>
    this.listen(only("value", listener), emitCurrent ? "value" : null);

  subscribeAuthority: PropertyPort["subscribe"] = (listener, { emitCurrent = true } = {}) =>
    this.listen(only("authority", listener), emitCurrent ? "authority" : null);

  /**
   * Unlike the other subscriptions, this one doesn't report the current state unless asked to.
   */
  subscribeSchema: PropertyPort["subscribe"] = (listener, { emitCurrent = false } = {}) =>
    this.listen(only("schema", listener), emitCurrent ? "schema" : null);

  async write(
    key: string,
    value: FrontmatterValue | undefined,
    options: PropertyWriteOptions = {},
  ): Promise<PropertyWriteResult> {
    // Decided at the call and not again when a queued write gets its turn; that is why a write
    // accepted before the release still goes out.
    const refusal = this.refusalOf(key);
    if (refusal) return { status: "rejected", error: new PropertyPortError(refusal, key) };
    // Of two values given in quick succession the second counts, also when the port is released before its turn.
    const sending =
      this.writing
        .get(key)
        ?.then(({ status }) =>
          this.send(key, value, options, status === "written" ? this.written.get(key) : this.get(key)),
        ) ?? this.send(key, value, options, this.get(key));
    // Must be set before the first await, so that a second call in the same tick finds this write
    // and queues behind it.
    this.writing.set(key, sending);
    const result = await sending;
    // A later write of the key may have taken the entry. With "doing" and then "done", the end of
    // "doing" leaves the entry of "done" in place.
    if (this.writing.get(key) === sending) this.writing.delete(key);
    return result;
  }

  /** Never rejects. */
  private async send(
    key: string,
    value: FrontmatterValue | undefined,
    { source = "inline", expected }: PropertyWriteOptions,
    currentValue: FrontmatterValue | undefined,
  ): Promise<PropertyWriteResult> {
    const snapshot = this.current;
    // The call itself stands inside the try, so a writer that throws before it returns a promise
    // also ends as a rejected result.
    try {
      const result = await this.options.writeProperty(this.lease.identity.noteId, key, value, {
        snapshot,
        getSnapshot: () => this.current,
        note: snapshot.values,
        creating: currentValue === undefined,
        currentValue,
        ...(source === "inline" && expected && { expected: this.expectationNow(key, expected) }),
      });
      // Recorded before the result is handed on, since the next write in the queue reads it as its
      // current value and `expectationNow` compares with it.
      if (result.status === "written") this.written.set(key, value);
      // The revision is the one the port knows now; it may not yet include this write if the note
      // hasn't reported it.
      return result.status === "conflict" ? result : { ...result, revision: this.current.revision };
    } catch (error) {
      return { status: "rejected", error: error instanceof Error ? error : new Error(String(error)) };
    }
  }

  /**
   * Leaves `writing` and `written` alone, because queued writes still need them. A second call
   * does nothing.
   */
  release(): void {
    if (this.isReleased) return;
    this.isReleased = true;
    for (const end of this.endings) end();
    this.listeners.clear();
    this.fields.clear();
  }

  /**
   * Every change of the note has a new revision, also one of another property or of this port. Only a value that
   * somebody else put there contradicts what was edited.
   */
  private expectationNow(key: string, expected: NonNullable<PropertyWriteOptions["expected"]>) {
    const value = this.get(key);
    const isUnchanged =
      jsonEqual(value, expected.value) || (this.written.has(key) && isSameValue(value, this.written.get(key)));
    // Say an edit began at revision 1 with "x" and "mine" was written here since: at revision 3
    // with "mine" the expectation becomes revision 3 and "mine". With "theirs" in the note it
    // stays at revision 1 and "x", so the writer can see the conflict.
    return isUnchanged ? { revision: this.current.revision, value } : expected;
  }

  private refusalOf(key: string): PropertyPortErrorCode | null {
    // Comes first because `resolve` returns null on a released port, which would otherwise be
    // reported as "not-addressable".
    if (this.isReleased) return "released";
    if (typeof key !== "string" || key === "") return "invalid-key";
    if (this.currentAuthority !== "writable") return "read-only";
    const field = this.resolve(key) as ClassifiedField | null;
    return !field || field.readOnly || field.classification !== "addressable" ? "not-addressable" : null;
  }

  private takeValues(snapshot: PropertySnapshot): void {
    const before = this.current.values;
    const after = snapshot.values;
    const changed = changedPropertyKeys(before, after);
    // A new revision with equal values still passes: the snapshot is replaced and a value event
    // without a key goes out.
    if (changed.length === 0 && snapshot.revision === this.current.revision) return;
    // Set before publishing, so listeners that call `get` or `resolve` see the new values.
    this.current = snapshot;
    // A key is named when exactly one changed; without it, listeners must assume that several may
    // have.
    const which = changed.length === 1 ? { key: changed[0] } : {};
    this.publish({ kind: "value", ...which });
    if (changesSchema(changed, before, after)) this.publish({ kind: "schema", ...which });
  }

  private listen(listener: (event: PropertyPortEvent) => void, first: PropertyPortEvent["kind"] | null): () => void {
    // Nothing would be published to it any more, so the caller gets an unsubscribe function that
    // does nothing.
    if (this.isReleased) return () => {};
    // A listener that is given twice is heard twice.
    const own = (event: PropertyPortEvent) => listener(event);
    this.listeners.add(own);
    // Goes to the new listener alone, and its kind matches the filter that `only` may have put
    // around it.
    if (first) own(Object.freeze({ kind: first, snapshot: this.current }));
    return () => this.listeners.delete(own);
  }

  private publish(event: Omit<PropertyPortEvent, "snapshot">): void {
    // Derived values can change without a new revision, which leaves the cache key the same.
    // Clearing first makes listeners that resolve a field during the event get a fresh one.
    this.fields.clear();
    const whole = Object.freeze({ ...event, snapshot: this.current });
    // Loops over a copy, since a set also visits entries added during the loop and a listener may
    // subscribe another one.
    for (const listener of [...this.listeners]) listener(whole);
  }
}

type Values = PropertySnapshot["values"];

/** The keys that came, went or have another value. */
export function changedPropertyKeys(before: Values, after: Values): string[] {
  return [...new Set([...Object.keys(before), ...Object.keys(after)])].filter(
    (key) => Object.hasOwn(before, key) !== Object.hasOwn(after, key) || !jsonEqual(before[key], after[key]),
  );
}

/** Whether a note with these changes has other rows, or rows that may be used differently. */
export function changesSchema(changed: readonly string[], before: Values, after: Values): boolean {
  // A new value is enough for these two keys; any other key has to come or go.
  return changed.some(
    (key) => key === "type" || key === "calendarManaged" || Object.hasOwn(before, key) !== Object.hasOwn(after, key),
  );
}

/**
 * The registry is fetched at each call, not when the module loads.
 */
const registryDefinitions: PropertyDefinitionSource = {
  getRevision: () => getNoteTypeRegistry().getPropertyRevision(),
  subscribe: (listener) => getNoteTypeRegistry().subscribe(() => listener(), { emitCurrent: false }),
};

/**
 * Filters by kind alone; the event reaches the listener unchanged, with its key and snapshot.
 */
function only(kind: PropertyPortEvent["kind"], listener: (event: PropertyPortEvent) => void) {
  return (event: PropertyPortEvent) => {
    if (event.kind === kind) listener(event);
  };
}
