import { idleTurn } from "../../../shared/fs/next-turn";
import { isPlainObject } from "../../../shared/json/values";
import { atOnce, SHORT_SLICE_MS, Slices } from "../../../shared/slices";
import type { SourceFingerprintRecord } from "./records";
import { entriesOf, entryOf } from "./sliced-json";

/** Whoever asks for more before all are read goes through the vault, which takes longest file by file. */
const MAX_LOOKUPS = 8;

interface Stored {
  /** A member of the index's file. */
  readonly member: unknown;
  /** The paths for which it no longer counts. */
  readonly outdated: Set<string>;
  /** Whoever reads on does so where the last one stopped. */
  readonly reading: Generator<void, void, void>;
  lookups: number;
}

/**
 * What each file was when it was read, by its path. The index's file has one for every note, and nobody needs them to
 * show a vault. So they are read once it is shown and the window has nothing else to do, and what somebody asks for before
 * is looked up in the text.
 */
export class SourceFingerprints {
  private readonly known = new Map<string, SourceFingerprintRecord>();
  private stored: Stored | null = null;

  /** Even a few milliseconds now and then would add up while a window waits for one answer of the host after the other. */
  constructor(private readonly whenShown: () => Promise<void>) {}

  get(path: string): SourceFingerprintRecord | null {
    const { stored } = this;
    const known = this.known.get(path);
    if (known || !stored || stored.outdated.has(path)) return known ?? null;
    stored.lookups += 1;
    if (stored.lookups > MAX_LOOKUPS) {
      atOnce(this.readStored());
      return this.known.get(path) ?? null;
    }
    const found = entryOf(stored.member, path);
    return isFingerprint(found) ? found : null;
  }

  set(path: string, fingerprint: SourceFingerprintRecord): void {
    this.stored?.outdated.add(path);
    this.known.set(path, fingerprint);
  }

  delete(path: string): void {
    this.stored?.outdated.add(path);
    this.known.delete(path);
  }

  clear(): void {
    this.known.clear();
    this.stored = null;
  }

  keepStored(member: unknown): void {
    const outdated = new Set<string>();
    const stored = { member, outdated, reading: this.read(member, outdated), lookups: 0 };
    this.stored = stored;
    void this.readWhenIdle(stored);
  }

  /** What changes between two steps is minded. */
  readStored(): Iterable<void> {
    return this.stored?.reading ?? [];
  }

  /** All that are read by now. */
  all(): ReadonlyMap<string, SourceFingerprintRecord> {
    return this.known;
  }

  private async readWhenIdle(stored: Stored): Promise<void> {
    await this.whenShown();
    const slices = new Slices(SHORT_SLICE_MS);
    while (this.stored === stored) {
      await idleTurn();
      while (!slices.due() && !stored.reading.next().done);
    }
  }

  private *read(member: unknown, outdated: ReadonlySet<string>): Generator<void, void, void> {
    const isCurrent = () => this.stored?.member === member;
    try {
      for (const [path, value] of entriesOf(member) ?? []) {
        if (!isCurrent()) return;
        if (isFingerprint(value) && !outdated.has(path)) this.known.set(path, value);
        yield;
      }
    } catch (error) {
      // Notes without one are read again when the vault is compared with the index.
      console.warn("The index of the vault is damaged, and some notes will be read again", error);
    }
    if (isCurrent()) this.stored = null;
  }
}

function isFingerprint(value: unknown): value is SourceFingerprintRecord {
  if (!isPlainObject(value)) return false;
  const { size, modifiedAt, hash } = value;
  return (
    Number.isSafeInteger(size) &&
    (size as number) >= 0 &&
    Number.isFinite(modifiedAt) &&
    (hash === undefined || (typeof hash === "string" && /^[0-9a-f]{64}$/.test(hash)))
  );
}
