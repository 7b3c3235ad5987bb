/*
 * Shares readings of notes among those who show them, within limits on parallel readings, entries
 * and memory. The first handle for a key opens its source and queues a reading; a free slot starts
 * it, and the accepted result becomes the entry's state, which listeners are told. A change of the
 * source starts this anew, and the last release closes the source but leaves the entry until room
 * is needed. An epoch on each entry tells a current answer from an overtaken one, and an entry has
 * at most one reading under way.
 */
import type { InkSheet } from "../../records/ink/types";
import type { InkPreviewHandle, InkPreviewState } from "../contracts/previews";

/**
 * These three are the defaults and also the highest values the options may ask for.
 */
const MAX_LOADS = 4;
const MAX_ENTRIES = 128;
const MAX_BYTES = 64 * 1024 * 1024;
/** What a sheet takes in memory for each byte of its file. */
const MEMORY_FACTOR = 8;

export type InkPreviewRead =
  | { readonly status: "ready"; readonly bytes: Uint8Array; readonly sheet: InkSheet; readonly revision: string }
  | { readonly status: string & {}; readonly reason?: string | null; readonly bytes?: undefined };

/** Where the sheet of one note comes from, from the first who looks at it until the last has gone. */
export interface InkPreviewPorts {
  read(request: { readonly signal: AbortSignal }): Promise<InkPreviewRead>;
  /** Calls at each change of the source; the answer removes the listener. */
  watch(listener: () => void): () => void;
  close?(): void;
}

export interface InkPreviewCacheOptions<Source> {
  open(source: Source): InkPreviewPorts;
  readonly maxLoads?: number;
  readonly maxEntries?: number;
  readonly maxBytes?: number;
}

/** Sheets that are only looked at. All who look at one note share one reading of it. */
export interface InkPreviewCache<Source> {
  acquire(key: string, source: Source): InkPreviewHandle;
  stats(): {
    readonly entries: number;
    readonly loading: number;
    readonly queued: number;
    readonly retainedBytes: number;
  };
  close(): void;
}

export function createInkPreviewCache<Source>(options: InkPreviewCacheOptions<Source>): InkPreviewCache<Source> {
  const { open, maxLoads = MAX_LOADS, maxEntries = MAX_ENTRIES, maxBytes = MAX_BYTES } = options;
  const isLimit = (value: number, limit: number) => Number.isInteger(value) && value >= 1 && value <= limit;
  if (!isLimit(maxLoads, MAX_LOADS) || !isLimit(maxEntries, MAX_ENTRIES) || !isLimit(maxBytes, MAX_BYTES)) {
    throw new TypeError("Invalid ink preview limits");
  }
  return new PreviewCache(open, { maxLoads, maxEntries, maxBytes });
}

/**
 * The state of one key, shared by its handles. References count the handles not yet released, and
 * the source is open only while there are some. An aborted load stays set until its promise has
 * ended.
 */
interface Entry {
  readonly key: string;
  references: number;
  readonly listeners: Set<(state: InkPreviewState) => void>;
  state: InkPreviewState;
  retainedBytes: number;
  /** Rises whenever what is being read would be out of date. */
  epoch: number;
  source: { readonly ports: InkPreviewPorts; readonly unwatch: () => void } | null;
  load: AbortController | null;
  isQueued: boolean;
}

/**
 * Frozen because the same object is handed to many entries and listeners.
 */
const LOADING: InkPreviewState = Object.freeze({ status: "loading" });
const UNAVAILABLE: InkPreviewState = Object.freeze({ status: "unavailable" });

class PreviewCache<Source> implements InkPreviewCache<Source> {
  /** Least recently asked for first. */
  private readonly entries = new Map<string, Entry>();
  /**
   * Can hold entries that were released or evicted meanwhile; they are passed over when their turn
   * comes.
   */
  private queue: Entry[] = [];
  /**
   * Aborted readings count until they end, so the limit holds for what really runs.
   */
  private loading = 0;
  private retainedBytes = 0;
  private isClosed = false;

  constructor(
    private readonly open: (source: Source) => InkPreviewPorts,
    private readonly limits: { readonly maxLoads: number; readonly maxEntries: number; readonly maxBytes: number },
  ) {}

  acquire(key: string, source: Source): InkPreviewHandle {
    if (this.isClosed) throw new Error("Ink preview cache closed");
    const entry = this.entries.get(key) ?? this.addEntry(key);
    // Connecting comes before the count goes up, so a source that fails to open leaves no
    // reference behind.
    if (entry.references === 0) this.connect(entry, source);
    entry.references += 1;
    // Taking the key out and putting it back moves it to the end of the map, which keeps the order
    // that eviction relies on.
    this.entries.delete(key);
    this.entries.set(key, entry);
    if (entry.references === 1) this.reload(entry);
    return this.makeHandle(entry);
  }

  stats() {
    const { entries, loading, queue, retainedBytes } = this;
    return { entries: entries.size, loading, queued: queue.length, retainedBytes };
  }

  close(): void {
    if (this.isClosed) return;
    this.isClosed = true;
    for (const entry of [...this.entries.values()]) this.evict(entry);
    this.queue = [];
  }

  private addEntry(key: string): Entry {
    // Evicts only as many idle entries as needed, the least recently asked for first. If all are
    // in use, the new key is refused and no one loses a preview.
    for (const entry of this.unused()) {
      if (this.entries.size < this.limits.maxEntries) break;
      this.evict(entry);
    }
    if (this.entries.size >= this.limits.maxEntries) throw new Error("Ink preview capacity reached");
    const entry: Entry = {
      key,
      references: 0,
      listeners: new Set(),
      state: LOADING,
      retainedBytes: 0,
      epoch: 0,
      source: null,
      load: null,
      isQueued: false,
    };
    this.entries.set(key, entry);
    return entry;
  }

  private unused(): readonly Entry[] {
    // An entry whose load hasn't ended isn't offered for eviction, even if nobody holds it.
    return [...this.entries.values()].filter((entry) => entry.references === 0 && !entry.load);
  }

  private connect(entry: Entry, source: Source): void {
    let ports: InkPreviewPorts | null = null;
    try {
      ports = this.open(source);
      const unwatch = ports.watch(() => this.reload(entry));
      entry.source = { ports, unwatch };
    } catch (error) {
      // If watching fails, the ports are open but not yet stored in the entry, so evicting
      // wouldn't close them.
      ports?.close?.();
      this.evict(entry);
      throw error;
    }
  }

  private makeHandle(entry: Entry): InkPreviewHandle {
    const own = new Set<(state: InkPreviewState) => void>();
    let isReleased = false;
    return {
      state: () => entry.state,
      subscribe: (listener) => {
        if (isReleased) throw new Error("Ink preview released");
        // One of its own, so that a listener that two handles share is removed once.
        const call = (state: InkPreviewState) => listener(state);
        own.add(call);
        entry.listeners.add(call);
        // A new listener hears the present state at once and needn't ask for it first.
        tell(call, entry.state);
        return () => {
          own.delete(call);
          entry.listeners.delete(call);
        };
      },
      release: () => {
        // A second release must not count, or it would take away the reference of another handle.
        if (isReleased) return;
        isReleased = true;
        for (const listener of own) entry.listeners.delete(listener);
        entry.references -= 1;
        if (entry.references === 0) {
          this.disconnect(entry);
          entry.listeners.clear();
        }
      },
    };
  }

  /** What was read stays for the next who asks, until its memory is needed. */
  private disconnect(entry: Entry): void {
    entry.epoch += 1;
    entry.load?.abort();
    const { source } = entry;
    // Cleared before the callbacks run, so that a later disconnect of the same entry, by eviction
    // or by a release after closing, doesn't close the source twice.
    entry.source = null;
    source?.unwatch();
    source?.ports.close?.();
  }

  /**
   * The old sheet's memory is given back and its state replaced together, so that no state shows a
   * sheet that is no longer counted.
   */
  private reload(entry: Entry): void {
    entry.epoch += 1;
    entry.load?.abort();
    this.giveBack(entry);
    this.setState(entry, LOADING);
    this.enqueue(entry);
  }

  private enqueue(entry: Entry): void {
    // While a load is still ending, the entry isn't queued; the end of that load sees the changed
    // epoch and queues it then.
    if (!entry.isQueued && !entry.load && entry.references > 0 && !this.isClosed) {
      entry.isQueued = true;
      this.queue.push(entry);
    }
    this.loadNext();
  }

  private loadNext(): void {
    while (!this.isClosed && this.loading < this.limits.maxLoads && this.queue.length > 0) {
      const entry = this.queue.shift()!;
      entry.isQueued = false;
      // The load raises the count before its first await, so the loop's condition already sees it.
      if (this.isLive(entry)) void this.load(entry);
    }
  }

  private async load(entry: Entry): Promise<void> {
    const load = new AbortController();
    const { epoch } = entry;
    entry.load = load;
    this.loading += 1;
    // An answer counts only if the entry is still held, and nothing has changed or aborted the
    // reading since it began.
    const isWanted = () => this.isLive(entry) && !load.signal.aborted && entry.epoch === epoch;
    try {
      // Who lets go at once, as a card that is scrolled past, causes no reading.
      await Promise.resolve();
      // After a release the source is null, so nothing is read and the result is undefined.
      const result = await entry.source?.ports.read({ signal: load.signal });
      if (result && isWanted()) this.accept(entry, result);
    } catch {
      if (isWanted()) this.setState(entry, UNAVAILABLE);
    } finally {
      this.loading -= 1;
      // Must be cleared before the entry is queued again, because an entry with a load is refused
      // there.
      entry.load = null;
      if (this.isLive(entry) && entry.epoch !== epoch) this.enqueue(entry);
      else this.loadNext();
    }
  }

  private accept(entry: Entry, result: InkPreviewRead): void {
    const bytes = result.bytes ? result.bytes.byteLength * MEMORY_FACTOR : 0;
    // With a limit of 200 and an idle sheet of 160, another 160 evicts the idle one. Had that one
    // been in use, the state would be "capacity", which stays until the source changes or the
    // entry is acquired afresh.
    for (const other of this.unused()) {
      if (this.retainedBytes + bytes <= this.limits.maxBytes) break;
      this.evict(other);
    }
    if (this.retainedBytes + bytes > this.limits.maxBytes) {
      this.setState(entry, Object.freeze({ status: "capacity" }));
      return;
    }
    entry.retainedBytes = bytes;
    this.retainedBytes += bytes;
    const state: InkPreviewState = result.bytes
      ? { status: "ready", sheet: result.sheet, revision: result.revision }
      : { status: result.status, reason: result.reason ?? null };
    this.setState(entry, Object.freeze(state));
  }

  private evict(entry: Entry): void {
    this.disconnect(entry);
    this.giveBack(entry);
    // Compared by identity, so that an entry already replaced under its key doesn't remove its
    // successor.
    if (this.entries.get(entry.key) === entry) this.entries.delete(entry.key);
    this.setState(entry, UNAVAILABLE);
  }

  private giveBack(entry: Entry): void {
    this.retainedBytes -= entry.retainedBytes;
    // Set to zero so that giving back twice subtracts only once.
    entry.retainedBytes = 0;
  }

  private isLive(entry: Entry): boolean {
    return !this.isClosed && entry.references > 0 && this.entries.get(entry.key) === entry;
  }

  private setState(entry: Entry, state: InkPreviewState): void {
    entry.state = state;
    // Goes through a copy, because a listener may unsubscribe itself or others while it is told.
    for (const listener of [...entry.listeners]) tell(listener, state);
  }
}

/** One who fails doesn't keep the others from hearing. */
function tell(listener: (state: InkPreviewState) => void, state: InkPreviewState): void {
  try {
    listener(state);
  } catch (error) {
    console.error(error);
  }
}
