import type { VaultFsStat } from "../../../shared/fs/types";

/** A change that sync makes in the vault, and that the watcher will report. */
export interface ExpectedPathChange {
  readonly kind: "upsert" | "delete";
  /** The time that the written file has. */
  readonly modifiedAt: number | null;
}

/** The slowest watchers report within seconds. */
const LIFETIME_MS = 30_000;
/** Watchers report one write several times over. */
const GRACE_MS = 2_000;
const PER_PATH = 8;
const MAX_PATHS = 10_000;

/** Tells the echoes of sync's own writes from the changes of other programs. */
export class ExpectedChanges {
  private readonly changes = new Map<string, (ExpectedPathChange & { expiresAt: number })[]>();

  constructor(private readonly now: () => number) {}

  add(path: string, change: ExpectedPathChange): void {
    this.dropExpired();
    const expected = this.changes.get(path) ?? [];
    expected.push({ ...change, expiresAt: this.now() + LIFETIME_MS });
    this.changes.set(path, expected.slice(-PER_PATH));
    if (this.changes.size > MAX_PATHS) this.changes.delete(this.changes.keys().next().value!);
  }

  /** Those of the paths for which something is expected. */
  among(paths: Iterable<string>): string[] {
    this.dropExpired();
    return [...paths].filter((path) => this.changes.has(path));
  }

  /** Whether what is at a path now, null for nothing, is what sync made of it. */
  matches(path: string, stat: VaultFsStat | null): boolean {
    const match = this.changes
      .get(path)
      ?.find(({ kind, modifiedAt }) =>
        stat ? kind === "upsert" && stat.kind === "file" && modifiedAt === stat.modifiedAt : kind === "delete",
      );
    if (!match) return false;
    match.expiresAt = Math.min(match.expiresAt, this.now() + GRACE_MS);
    return true;
  }

  clear(): void {
    this.changes.clear();
  }

  private dropExpired(): void {
    const now = this.now();
    for (const [path, expected] of this.changes) {
      const kept = expected.filter(({ expiresAt }) => expiresAt > now);
      if (kept.length === 0) this.changes.delete(path);
      else if (kept.length < expected.length) this.changes.set(path, kept);
    }
  }
}
