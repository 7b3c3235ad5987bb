import { isPlainObject } from "../../../shared/json/values";
import { atOnce, inSlices } from "../../../shared/slices";
import type { SourceFingerprintRecord } from "./records";
import { entriesOf, entryOf } from "./sliced-json";

/** Whoever asks for more before all are read goes through the vault, which takes longest file by file. */
const MAX_LOOKUPS = 200;

interface Stored {
  /** A member of the index's file. */
  readonly member: unknown;
  /** The paths for which it no longer counts. */
  readonly outdated: Set<string>;
  lookups: number;
}

/**
 * What each file was when it was read, by its path. The index's file has one for every note, and nobody needs them to
 * show a vault. So they are read afterwards, and what somebody asks for before is looked up in the text.
 */
export class SourceFingerprints {
  private readonly known = new Map<string, SourceFingerprintRecord>();
  private stored: Stored | null = null;

  get(path: string): SourceFingerprintRecord | null {
    const { stored } = this;
    const known = this.known.get(path);
    if (known || !stored || stored.outdated.has(path)) return known ?? null;
    if (stored.lookups === 0) void inSlices(this.readStored());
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
    this.stored = { member, outdated: new Set(), lookups: 0 };
  }

  /** What changes between two steps is minded. */
  *readStored(): Generator<void, void, void> {
    const { stored } = this;
    if (!stored) return;
    try {
      for (const [path, value] of entriesOf(stored.member) ?? []) {
        if (this.stored !== stored) return;
        if (isFingerprint(value) && !stored.outdated.has(path)) this.known.set(path, value);
        yield;
      }
    } catch (error) {
      // Notes without one are read again when the vault is compared with the index.
      console.warn("The index of the vault is damaged, and some notes will be read again", error);
    }
    if (this.stored === stored) this.stored = null;
  }

  /** All that are read by now. */
  read(): ReadonlyMap<string, SourceFingerprintRecord> {
    return this.known;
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
