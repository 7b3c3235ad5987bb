/*
 * Builds the frozen handle through which one holder reads and edits a note session that other
 * leases share. Its read methods ask the entry, the body or the file backing at the moment of the
 * call. An edit passes the lease check, the argument checks and then admitEdit before the body is
 * touched. Subscriptions and undo histories are tied to the lease record, so that they end with
 * the lease.
 */
import { createNoteBodyHistory } from "./body-history";
import type { NoteSessionEntry, OpenedNote } from "./entry";
import { NoteSessionReleasedError, NoteSessionRevisionError, NoteSessionUnsupportedError } from "./errors";
import type { NoteBodyHistory, NoteEditOptions, NoteSessionLease, SubscribeOptions } from "./lease";
import type { LeaseRecord } from "./lease-record";
import type { Listeners } from "./listeners";

export function createLease(
  entry: NoteSessionEntry,
  { capabilities, body, file }: OpenedNote,
  record: LeaseRecord,
  release: () => Promise<void>,
): NoteSessionLease {
  const { localOrigin } = record;

  function assertActive(): void {
    if (!record.isActive || entry.isDisposed) throw new NoteSessionReleasedError();
  }

  function subscribe<T>(
    listeners: Listeners<T>,
    getCurrent: () => T,
    listener: (value: T) => void,
    { emitCurrent = true }: SubscribeOptions,
    kind: string,
  ): () => void {
    assertActive();
    if (typeof listener !== "function") throw new TypeError(`${kind} listener is required`);
    // The listener is in place before it gets the current value, and that first call comes before
    // the caller holds the function that removes it.
    const remove = record.endWithLease(listeners.add(listener));
    if (emitCurrent) listener(getCurrent());
    return remove;
  }

  /** Gives the origin that the edit is tagged with. */
  function admitEdit(options: NoteEditOptions): unknown {
    // Permission comes before the revision, so a stale edit of a read-only note fails as
    // read-only.
    entry.assertWritable(options.intent);
    if (options.expectedRevision !== undefined && options.expectedRevision !== body.revision) {
      throw new NoteSessionRevisionError();
    }
    // An origin given as undefined stays undefined; the lease's own stands in just when the option
    // is left out.
    return Object.hasOwn(options, "origin") ? options.origin : localOrigin;
  }

  const lease: NoteSessionLease = {
    get mode() {
      return entry.mode;
    },
    capabilities,
    identity: entry.identity,
    ydoc: body.ydoc,
    ytext: body.ytext,
    localOrigin,

    getCurrent() {
      assertActive();
      return body.snapshot;
    },
    getAuthority() {
      assertActive();
      return entry.authority;
    },
    getPropertySnapshot() {
      assertActive();
      return entry.properties;
    },
    getPersistence() {
      assertActive();
      return file.view;
    },

    subscribe: (listener, options = {}) => subscribe(body.changes, () => body.snapshot, listener, options, "A body"),
    subscribeProperties: (listener, options = {}) =>
      subscribe(entry.propertyChanges, () => entry.properties, listener, options, "A property"),
    subscribeAuthority: (listener, options = {}) =>
      subscribe(entry.authorityChanges, () => entry.authority, listener, options, "An authority"),
    subscribePersistence: (listener, options = {}) =>
      subscribe(file.views, () => file.view, listener, options, "A persistence"),

    getSharedRevisionValue(key, factory) {
      assertActive();
      return body.getSharedRevisionValue(key, factory);
    },

    transact(mutator, options = {}) {
      assertActive();
      if (typeof mutator !== "function") throw new TypeError("A transaction mutator is required");
      body.transact(mutator, admitEdit(options));
    },
    replaceBody(text, options = {}) {
      assertActive();
      if (typeof text !== "string") throw new TypeError("The replacement body must be a string");
      const changed = body.replace(text, admitEdit(options));
      // With force, a text equal to the present one still schedules a save and returns true, which
      // is how a deleted file gets written again.
      if (!options.force) return changed;
      file.scheduleSave("retry");
      return true;
    },
    replaceRange(from, to, text, options = {}) {
      assertActive();
      if (!capabilities.scopedEdits) throw new NoteSessionUnsupportedError("scoped edits");
      if (typeof text !== "string") throw new TypeError("The replacement text must be a string");
      return body.replaceRange(from, to, text, admitEdit(options));
    },

    createBodyHistory(options = {}) {
      assertActive();
      // Does nothing until the history exists and can be tied to the lease, as onRelease closes
      // over it before that.
      let end = () => {};
      const history: NoteBodyHistory = createNoteBodyHistory(
        {
          ytext: body.ytext,
          subscribeAuthority: lease.subscribeAuthority,
          subscribePersistence: lease.subscribePersistence,
        },
        {
          ...options,
          // Stands after the spread and so replaces the caller's onRelease, which it therefore
          // calls itself.
          onRelease() {
            end();
            options.onRelease?.();
          },
        },
      );
      end = record.endWithLease(() => history.release());
      return history;
    },
    // Being async, it turns the error of a released lease into a rejection instead of a throw.
    async flushPersistence() {
      assertActive();
      return file.flush();
    },
    isOwnOrigin: ({ origin }) => origin === localOrigin,
    release,
  };
  // The methods use closures and not `this`, so callers may take them off the lease and call them
  // alone.
  return Object.freeze(lease);
}
