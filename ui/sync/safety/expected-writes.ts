import { metrics } from "../../vault/fs/metrics";
import { EXPECTED_WRITE_GRACE_MS, EXPECTED_WRITES_PER_PATH, MAX_EXPECTED_WRITES_PER_PATH } from "../records/constants";

/** A write of sync itself, which the watcher will tell as if somebody else had made it. */
export interface ExpectedWriteMarker {
  readonly path: string;
  /** SHA-256 in lower-case hexadecimal; null announces a deletion. */
  readonly contentHash: string | null;
  readonly source: "local" | "remote" | "merge" | "delete";
  /** The last moment at which it counts. */
  readonly expiresAt: number;
  /** Of a write that is announced before it begins, and once more when the bytes are there. */
  readonly id?: string;
}

export type ExpectedWriteMatch =
  | { readonly kind: "none" }
  | { readonly kind: "match"; readonly marker: ExpectedWriteMarker }
  | { readonly kind: "mismatch"; readonly marker: ExpectedWriteMarker; readonly actualHash: string | null };

type RemovalReason = "expired" | "evicted" | "cleared";

export interface ExpectedWriteOptions {
  /** Hears of every marker that goes without being replaced. What it throws is its own business. */
  readonly onRemoved?: (reason: RemovalReason, marker: ExpectedWriteMarker) => void;
}

interface HeldMarker {
  readonly marker: ExpectedWriteMarker;
  readonly isMatched: boolean;
}

/** Recognises sync's own writes among what a watcher tells. The markers of a path stand in the order in which they came. */
export class ExpectedWriteRegistry {
  private readonly paths = new Map<string, readonly HeldMarker[]>();

  constructor(private readonly options: ExpectedWriteOptions = {}) {}

  /** Without a time, dead markers of the path stay until somebody asks for it. */
  markExpectedWrite(marker: ExpectedWriteMarker, now?: number): void {
    const { path, id, contentHash, source } = marker;
    const held = now === undefined ? (this.paths.get(path) ?? []) : this.live(path, now);
    const index = held.findIndex(({ marker: other }) =>
      id === undefined
        ? other.id === undefined && other.contentHash === contentHash && other.source === source
        : other.id === id,
    );
    const next = { marker: { ...marker }, isMatched: false };
    this.hold(path, this.withinBounds(index < 0 ? [...held, next] : held.with(index, next)));
  }

  /** Whether what is at the path now, null for nothing, is what a write was to leave there. */
  consumeIfHashMatches(path: string, actualHash: string | null, now: number): ExpectedWriteMatch {
    const held = this.live(path, now);
    const [first] = held;
    if (!first) return { kind: "none" };
    const index = held.findIndex(({ marker }) => marker.contentHash === actualHash);
    if (index < 0) return { kind: "mismatch", marker: { ...first.marker }, actualHash };
    // Some watchers tell one write several times.
    const { marker } = held[index]!;
    const matched = { ...marker, expiresAt: Math.min(marker.expiresAt, now + EXPECTED_WRITE_GRACE_MS) };
    this.hold(path, held.with(index, { marker: matched, isMatched: true }));
    return { kind: "match", marker: { ...matched } };
  }

  hasPending(path: string, now: number): boolean {
    return this.live(path, now).length > 0;
  }

  hasRecentlyMatched(now: number): boolean {
    for (const held of this.paths.values()) {
      if (held.some(({ marker, isMatched }) => isMatched && now <= marker.expiresAt)) return true;
    }
    return false;
  }

  /** All markers of a path, or those of one write. */
  clear(path: string, id?: string): void {
    const held = this.paths.get(path) ?? [];
    const goes = ({ marker }: HeldMarker) => id === undefined || marker.id === id;
    this.hold(
      path,
      held.filter((one) => !goes(one)),
    );
    for (const one of held) if (goes(one)) this.tell("cleared", one);
  }

  reset(): void {
    this.paths.clear();
  }

  private live(path: string, now: number): readonly HeldMarker[] {
    const held = this.paths.get(path) ?? [];
    const live = held.filter(({ marker }) => now <= marker.expiresAt);
    if (live.length === held.length) return held;
    this.hold(path, live);
    metrics.counter("sync.expected_write_expired").inc(held.length - live.length);
    for (const one of held) if (!live.includes(one)) this.tell("expired", one);
    return live;
  }

  /** Of too many, those go first whose echo came. */
  private withinBounds(held: readonly HeldMarker[]): readonly HeldMarker[] {
    let kept = held;
    while (kept.length > EXPECTED_WRITES_PER_PATH) {
      const matched = kept.findIndex(({ isMatched }) => isMatched);
      if (matched < 0 && kept.length <= MAX_EXPECTED_WRITES_PER_PATH) break;
      const gone = kept[Math.max(0, matched)]!;
      kept = kept.filter((one) => one !== gone);
      const kind = gone.isMatched ? "matched" : "unobserved";
      metrics.counter(`sync.expected_write_marker_evicted_${kind}`).inc();
      this.tell("evicted", gone);
    }
    return kept;
  }

  private hold(path: string, held: readonly HeldMarker[]): void {
    if (held.length > 0) this.paths.set(path, held);
    else this.paths.delete(path);
  }

  private tell(reason: RemovalReason, { marker }: HeldMarker): void {
    try {
      this.options.onRemoved?.(reason, { ...marker });
    } catch {
      // The registry goes on whatever its listener does.
    }
  }
}
