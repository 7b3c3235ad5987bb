import type { VaultFsStat } from "../../../shared/fs/types";

/** A change that sync makes in the vault, and that the watcher will report. */
export interface ExpectedPathChange {
  readonly kind: "upsert" | "delete";
  /** The time that the written file has. */
  readonly modifiedAt: number | null;
  /** Its length, if that is known. Some storages give all files of a moment the same time. */
  readonly size?: number | undefined;
}

/** The slowest watchers report within seconds. */
const LIFETIME_MS = 30_000;
/** Watchers report one write several times over. */
const GRACE_MS = 2_000;
const MAX_PATHS = 10_000;

/** Tells the echoes of sync's own writes from the changes of other programs. */
export class ExpectedChanges {
  /** What sync did last at each path. */
  private readonly changes = new Map<string, ExpectedPathChange & { readonly expiresAt: number }>();

  constructor(private readonly now: () => number) {}

  add(path: string, change: ExpectedPathChange): void {
    this.dropExpired();
    this.changes.set(path, { ...change, expiresAt: this.now() + LIFETIME_MS });
    if (this.changes.size > MAX_PATHS) this.changes.delete(this.changes.keys().next().value!);
  }

  /** Those of the paths for which something is expected. */
  among(paths: Iterable<string>): string[] {
    this.dropExpired();
    return [...paths].filter((path) => this.changes.has(path));
  }

  /** Whether what is at a path now, null for nothing, is what sync made of it. */
  matches(path: string, stat: VaultFsStat | null): boolean {
    const expected = this.changes.get(path);
    if (!expected) return false;
    const { kind, modifiedAt, size = stat?.size, expiresAt } = expected;
    const isEcho = stat
      ? kind === "upsert" && stat.kind === "file" && modifiedAt === stat.modifiedAt && size === stat.size
      : kind === "delete";
    // Once somebody else has changed it, the same as before is news as well.
    if (isEcho) this.changes.set(path, { ...expected, expiresAt: Math.min(expiresAt, this.now() + GRACE_MS) });
    else this.changes.delete(path);
    return isEcho;
  }

  clear(): void {
    this.changes.clear();
  }

  private dropExpired(): void {
    const now = this.now();
    for (const [path, { expiresAt }] of this.changes) if (expiresAt <= now) this.changes.delete(path);
  }
}
