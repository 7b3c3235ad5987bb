import type { SyncStateStore } from "../../records/sync/state-store";
import type { ReplacedFile } from "../../records/sync/synced-vault";

const KEY = "guest-files";
const MOST_BYTES = 1024 ** 3;
/** So much may be forgotten when this device stops: nobody writes a record for each note. */
const FORGETTABLE_BYTES = 16 * 1024 * 1024;

/** A revision of a guest, and by how much it makes its file longer. */
export interface GuestRevision {
  readonly revId: string;
  readonly growth: number;
}

/**
 * How much the guests of a shared folder have brought to this device. They bring no more than a gigabyte before a person
 * here agrees: whoever may write in the folder could otherwise fill the disks of all others. What they replace is
 * kept in the trash or in History, and takes as much room there.
 */
export class GuestFiles {
  private isLoaded = false;
  private bytes = 0;
  private storedBytes = 0;
  private readonly counted = new Set<string>();
  /** What waits until somebody agrees, by revision. */
  private readonly waiting = new Map<string, number>();

  constructor(
    private readonly state: SyncStateStore,
    private readonly scope: string,
    private readonly most = MOST_BYTES,
  ) {}

  /** Whether a revision may come in. */
  async take({ revId, growth }: GuestRevision): Promise<boolean> {
    await this.load();
    if (this.counted.has(revId)) return true;
    const more = Math.max(growth, 0);
    if (this.bytes + more > this.most) {
      this.waiting.set(revId, more);
      return false;
    }
    this.counted.add(revId);
    this.waiting.delete(revId);
    await this.add(more);
    return true;
  }

  /** This device keeps what a revision replaced, whoever sent that. */
  async replaced({ revId, bytes }: Pick<ReplacedFile, "revId" | "bytes">): Promise<void> {
    if (revId !== undefined && this.counted.has(revId)) await this.add(bytes.length);
  }

  /** Somebody agrees to all that waits, and to another gigabyte after it. */
  async allowMore(): Promise<void> {
    await this.load();
    this.bytes = 0;
    for (const growth of this.waiting.values()) this.bytes -= growth;
    await this.store();
  }

  private async add(bytes: number): Promise<void> {
    this.bytes += bytes;
    if (this.bytes - this.storedBytes >= FORGETTABLE_BYTES) await this.store();
  }

  private async load(): Promise<void> {
    if (this.isLoaded) return;
    const stored = await this.state.get(this.scope, KEY);
    // Somebody else was faster.
    if (this.isLoaded) return;
    this.isLoaded = true;
    this.bytes = Number.isSafeInteger(stored) ? (stored as number) : 0;
    this.storedBytes = this.bytes;
  }

  private async store(): Promise<void> {
    this.storedBytes = this.bytes;
    await this.state.write(this.scope, new Map([[KEY, this.bytes]]));
  }
}
