import { ClosedNotes } from "./closed-notes";
import { createLease } from "./create-lease";
import { NoteSessionEntry, type NoteSessionState } from "./entry";
import { NoteSessionReadOnlyError, NoteSessionReleasedError } from "./errors";
import type { UnsavedText } from "./file-backing";
import type { NoteSessionLease } from "./lease";
import { LeaseRecord } from "./lease-record";
import { LeftTexts } from "./left-texts";
import { MAX_DIAGNOSTIC_ENTRIES, MAX_FLUSHES } from "./limits";
import type { NoteSessionPorts } from "./ports";
import type { NotePersistenceView, NoteSessionIdentity } from "./records";

export interface AcquireOptions {
  /** Bounds the lease's whole life: an abort releases it. */
  readonly signal?: AbortSignal;
}

export interface PausedNoteInput {
  /** Saves every open note. Rejects at the first that can't be saved. */
  flush(): Promise<void>;
  /** Ends every pause, not only this one. */
  resume(): void;
}

export interface UnsavedNoteText extends UnsavedText {
  readonly noteId: string;
  /** Null for a locked note, of which nothing leaves the window unsealed. */
  readonly title: string | null;
}

export interface NoteSessionDiagnostics {
  readonly entryCount: number;
  readonly leaseCount: number;
  readonly counts: Readonly<Partial<Record<NoteSessionState, number>>>;
  readonly entries: readonly {
    readonly state: NoteSessionState;
    readonly leaseCount: number;
    readonly revision: number;
    readonly persistence: NotePersistenceView["status"] | null;
  }[];
  readonly truncated: boolean;
}

/** Holds the open notes: one entry for each, however many views there are. */
export interface NoteSessionRegistry {
  acquire(identity: NoteSessionIdentity, options?: AcquireOptions): Promise<NoteSessionLease>;
  pauseInput(): PausedNoteInput;
  /** Saves what can be saved now, as when the window is hidden. Never rejects. */
  flush(): Promise<void>;
  /** The notes whose files don't have all of their text yet. */
  unsavedTexts(): readonly UnsavedNoteText[];
  /** Saves the open locked notes. False when one of them has text that isn't saved. */
  flushLocked(): Promise<boolean>;
  getDiagnostics(): NoteSessionDiagnostics;
  /** Drops every session as it is. */
  reset(): void;
}

export function createNoteSessionRegistry(
  ports: NoteSessionPorts,
  workspaceKey: (identity: NoteSessionIdentity) => string = () => "",
): NoteSessionRegistry {
  const entries = new Set<NoteSessionEntry>();
  const leftTexts = new LeftTexts(ports.isNoteLocked);
  const closedNotes = new ClosedNotes(ports);
  /** Closed notes whose text couldn't be saved, with what ends the message and the wait for another try. */
  const unsaved = new Map<NoteSessionEntry, () => void>();
  let inputPaused = false;

  async function acquire(identity: NoteSessionIdentity, { signal }: AcquireOptions = {}): Promise<NoteSessionLease> {
    if (inputPaused) throw new NoteSessionReadOnlyError("storage-switch");
    if (signal?.aborted) throw new NoteSessionReleasedError();
    const key = keyOf(identity);
    const entry = takeBack(key) ?? createEntry(identity);
    const record = new LeaseRecord();
    entry.leases.add(record);

    let released: Promise<void> | null = null;
    const release = () => {
      released ??= releaseRecord(entry, record);
      return released;
    };
    const aborted = new Promise<never>((_, reject) => {
      const abort = () => {
        release();
        reject(new NoteSessionReleasedError());
      };
      signal?.addEventListener("abort", abort, { once: true });
      record.endWithLease(() => signal?.removeEventListener("abort", abort));
    });
    try {
      const opened = await Promise.race([entry.ready, aborted]);
      if (!record.isActive || entry.isDisposed) throw new NoteSessionReleasedError();
      return createLease(entry, opened, record, release);
    } catch (error) {
      void release();
      throw error;
    }
  }

  function keyOf(identity: NoteSessionIdentity): string {
    return JSON.stringify([identity.noteId, workspaceKey(identity)]);
  }

  function takeBack(key: string): NoteSessionEntry | null {
    const entry = [...entries].find((other) => !other.isDisposed && other.key === key);
    if (!entry) return null;
    if (entry.state === "closing") {
      entry.state = "open";
      if (entry.opened) entry.opened.file.savesAtOnce = false;
    }
    forgetUnsaved(entry);
    return entry;
  }

  function createEntry(identity: NoteSessionIdentity): NoteSessionEntry {
    const entry = new NoteSessionEntry(keyOf, identity, ports, leftTexts, closedNotes, inputPaused, settle);
    entries.add(entry);
    // A start that failed is no reason not to try again; one that ended with no lease left must not stay.
    entry.ready.then(
      () => {
        if (entry.leases.size === 0) void close(entry);
      },
      () => remove(entry),
    );
    return entry;
  }

  async function releaseRecord(entry: NoteSessionEntry, record: LeaseRecord): Promise<void> {
    record.end();
    entry.leases.delete(record);
    if (entry.leases.size > 0) return;
    if (entry.opened) await close(entry);
  }

  /** Ends an entry without leases, once its text is safe. */
  async function close(entry: NoteSessionEntry): Promise<void> {
    const file = entry.opened?.file;
    if (!file) return remove(entry);
    if (entry.isDisposed) return;
    entry.state = "closing";
    file.savesAtOnce = true;
    // The reason of a failure stands in the entry.
    await file.flush().catch(() => {});
    await settle(entry);
  }

  async function settle(entry: NoteSessionEntry): Promise<void> {
    const file = entry.opened?.file;
    if (!file || entry.state !== "closing" || file.isBusy) return;
    if (file.hasPendingSave && file.isRefused) {
      const { failure } = file;
      await file.keepInHistory();
      if (failure && file.isAtRest) ports.reportKeptInHistory(entry.identity, failure);
    }
    if (entry.state !== "closing" || file.isBusy) return;
    if (file.isAtRest) {
      forgetUnsaved(entry);
      remove(entry);
    } else keepUnsaved(entry, file.failure ?? new Error("The note body was not persisted"));
  }

  /** The text stays here until it is saved, and the person hears of it. */
  function keepUnsaved(entry: NoteSessionEntry, error: Error): void {
    if (unsaved.has(entry)) return;
    const retry = () => {
      forgetUnsaved(entry);
      void close(entry);
    };
    const endReport = ports.reportUnsavedNote({
      identity: entry.identity,
      error,
      getText: () => entry.opened?.body.text ?? "",
      retry,
    });
    const nextTry = ports.createRetry(() => {
      nextTry.wait();
      if (entry.state === "closing") void close(entry);
    });
    nextTry.wait();
    unsaved.set(entry, () => {
      nextTry.stop();
      endReport();
    });
  }

  function forgetUnsaved(entry: NoteSessionEntry): void {
    const end = unsaved.get(entry);
    unsaved.delete(entry);
    end?.();
  }

  function remove(entry: NoteSessionEntry): void {
    entries.delete(entry);
    entry.dispose();
  }

  async function flushEntry(entry: NoteSessionEntry): Promise<void> {
    await (await entry.ready).file.flush();
  }

  /** A text that no file takes any more must not hold the window open for ever. In History it is safe. */
  async function giveUp({ opened }: NoteSessionEntry, error: unknown): Promise<void> {
    const file = opened?.file;
    if (file?.isRefused) await file.keepInHistory();
    if (!file?.isAtRest) throw error;
  }

  return Object.freeze({
    acquire,
    pauseInput() {
      inputPaused = true;
      leftTexts.clear();
      closedNotes.clear();
      for (const entry of entries) entry.setInputPaused(true);
      return {
        async flush() {
          for (const entry of [...entries]) await flushEntry(entry).catch((error) => giveUp(entry, error));
        },
        resume() {
          inputPaused = false;
          for (const entry of entries) entry.setInputPaused(false);
        },
      };
    },
    async flush() {
      await Promise.allSettled([...entries].map(flushEntry));
    },
    unsavedTexts() {
      return [...entries].flatMap(({ identity, opened }) => {
        const unsaved = opened?.file.unsavedText;
        return unsaved ? [{ ...unsaved, noteId: identity.noteId, title: ports.getOpenTitle(identity) }] : [];
      });
    },
    async flushLocked() {
      leftTexts.forgetLocked();
      const unsaved = () =>
        [...entries].filter(
          ({ identity, opened }) => ports.isNoteLocked(identity.noteId, identity) && opened?.file.isAtRest === false,
        );
      // What is typed while the others are saved counts, too.
      for (let tries = 0; tries < MAX_FLUSHES; tries += 1) {
        const waiting = unsaved();
        if (waiting.length === 0) return true;
        const results = await Promise.allSettled(waiting.map(flushEntry));
        if (results.some(({ status }) => status === "rejected")) return false;
      }
      return unsaved().length === 0;
    },
    getDiagnostics() {
      const all = [...entries];
      const counts: Partial<Record<NoteSessionState, number>> = {};
      for (const { state } of all) counts[state] = (counts[state] ?? 0) + 1;
      return {
        entryCount: all.length,
        leaseCount: all.reduce((sum, { leases }) => sum + leases.size, 0),
        counts,
        entries: all.slice(0, MAX_DIAGNOSTIC_ENTRIES).map(({ state, leases, opened }) => ({
          state,
          leaseCount: leases.size,
          revision: opened?.body.revision ?? 0,
          persistence: opened?.file.view.status ?? null,
        })),
        truncated: all.length > MAX_DIAGNOSTIC_ENTRIES,
      };
    },
    reset() {
      for (const entry of [...entries]) {
        forgetUnsaved(entry);
        for (const record of entry.leases) record.end();
        entry.leases.clear();
        remove(entry);
      }
      leftTexts.clear();
      closedNotes.clear();
    },
  } satisfies NoteSessionRegistry);
}
