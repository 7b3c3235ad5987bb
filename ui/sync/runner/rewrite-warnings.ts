import { holding, isPositive, isText, isWhole, optional } from "../../../shared/account/checks";
import type { FileRewriteAdvisory } from "../../../shared/account/vault-frames";
import type { SyncStateStore } from "../../records/sync/state-store";
import type { SyncRewriteWarning } from "../../records/sync/sync-status";

/** What the server noticed is no news any more after a day. */
const LIFETIME_MS = 24 * 60 * 60 * 1000;
const SCOPE = "rewrite-warnings";

interface StoredWarning extends SyncRewriteWarning {
  readonly incidentId: string;
  readonly receivedAt: number;
  /** Absent until somebody has read it. */
  readonly dismissedAt?: number;
}

const isStoredWarning = holding<StoredWarning>({
  incidentId: isText,
  receivedAt: isWhole,
  revisionCount: isPositive,
  uniquePathCount: isPositive,
  uniqueSourceCount: isPositive,
  dismissedAt: optional(isWhole),
});

export interface RewriteWarningsOptions {
  readonly state: SyncStateStore;
  readonly vaultId: string;
  now(): number;
  /** There is another warning, or none any more. */
  onChange(): void;
}

/** Keeps what the server says of devices that keep replacing each other's versions, until somebody has read it. */
export class RewriteWarnings {
  private latest: StoredWarning | null = null;

  constructor(private readonly options: RewriteWarningsOptions) {}

  /** What is to be shown. */
  get current(): SyncRewriteWarning | null {
    if (!this.latest || this.latest.dismissedAt !== undefined) return null;
    const { revisionCount, uniquePathCount, uniqueSourceCount } = this.latest;
    return { revisionCount, uniquePathCount, uniqueSourceCount };
  }

  async load(): Promise<void> {
    const { state, vaultId, now, onChange } = this.options;
    const stored = await state.get(SCOPE, vaultId);
    if (this.latest || !isStoredWarning(stored) || now() - stored.receivedAt > LIFETIME_MS) return;
    this.latest = stored;
    onChange();
  }

  async hear(advisory: FileRewriteAdvisory): Promise<void> {
    const { incidentId, revisionCount, uniquePathCount, uniqueSourceCount } = advisory;
    if (advisory.vaultId !== this.options.vaultId || incidentId === this.latest?.incidentId) return;
    const receivedAt = this.options.now();
    await this.set({ incidentId, receivedAt, revisionCount, uniquePathCount, uniqueSourceCount });
  }

  async dismiss(): Promise<void> {
    if (this.current) await this.set({ ...this.latest!, dismissedAt: this.options.now() });
  }

  private async set(warning: StoredWarning): Promise<void> {
    const { state, vaultId, onChange } = this.options;
    this.latest = warning;
    onChange();
    await state.write(SCOPE, new Map([[vaultId, warning]]));
  }
}
