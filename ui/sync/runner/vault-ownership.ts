import type { VaultWriterAuthority } from "../../../shared/fs/writer-authority-types";
import { WriteQueues } from "../../../shared/write-queues";
import type { VaultLockManager } from "./vault-lock";

export type VaultRole =
  /** It was closed here. */
  | { readonly kind: "idle" }
  | { readonly kind: "owner" }
  /** Another window has the vault to itself. */
  | { readonly kind: "observer"; readonly ownerId: string; readonly ownerLabel: string }
  /** Nobody can tell who has it. */
  | { readonly kind: "error"; readonly error: string };

export interface VaultOwnershipOptions {
  readonly lock: Pick<
    VaultLockManager,
    "start" | "stop" | "claim" | "suspendForStorageOutage" | "resumeAfterStorageOutage" | "state" | "onStateChange"
  >;
  /** Null for a storage that can't grant exclusive writing: the lock alone decides there. */
  readonly authority: Pick<VaultWriterAuthority, "acquire" | "letGo"> | null;
  /** Takes the role up. Whoever loses the vault has nothing more to write once this resolves. A failure is tried again. */
  take(role: VaultRole): Promise<void>;
  readonly setTimer?: (work: () => void, ms: number) => unknown;
  readonly clearTimer?: (timer: unknown) => void;
}

/** Another program of this computer still has the folder: it lets go soon, or when it ends. */
const RETRY_MS = 1000;
const RETRY_AFTER_FAILURE_MS = 30_000;
const UNKNOWN_OWNER = { ownerId: "unknown", ownerLabel: "another window" };

/**
 * Decides whether this window has the vault to itself. Who is meant to have it stands in the vault's lock, which other
 * computers see, too; that nobody else writes here is granted by the system.
 */
export class VaultOwnership {
  private role: VaultRole | null = null;
  private lastOther = UNKNOWN_OWNER;
  private readonly queue = new WriteQueues();
  private leave = () => {};
  private retry: unknown = null;
  private isRunning = false;

  constructor(private readonly options: VaultOwnershipOptions) {}

  async start(): Promise<void> {
    const { lock } = this.options;
    this.isRunning = true;
    this.leave = lock.onStateChange(() => void this.settle());
    await lock.start();
    await this.settle();
  }

  /** The right to write stays with this window, which may still be open. */
  async stop(): Promise<void> {
    this.isRunning = false;
    this.leave();
    await this.queue.run("", async () => {
      this.cancelRetry();
      this.role = null;
      await this.options.take({ kind: "idle" });
    });
    await this.options.lock.stop();
  }

  /** Takes the vault over from whoever has it. */
  async claim(): Promise<void> {
    await this.options.lock.claim();
    await this.settle();
  }

  /** Begins anew with the role as it is. */
  takeAgain(): Promise<void> {
    return this.queue.run("", async () => {
      if (this.role) await this.take(this.role);
    });
  }

  suspendForStorageOutage(): void {
    this.options.lock.suspendForStorageOutage();
  }

  async resumeAfterStorageOutage(): Promise<void> {
    await this.options.lock.resumeAfterStorageOutage();
    await this.settle();
  }

  private settle(): Promise<void> {
    return this.queue.run("", async () => {
      if (!this.isRunning) return;
      this.cancelRetry();
      const next = await this.nextRole();
      if (next && this.isRunning && !isSame(this.role, next)) await this.take(next);
    });
  }

  private async take(next: VaultRole): Promise<void> {
    const { role } = this;
    this.role = next;
    try {
      await this.options.take(next);
    } catch (error) {
      console.warn("[sync] the vault could not be taken up", error);
      this.role = null;
      this.scheduleRetry(RETRY_AFTER_FAILURE_MS);
    }
    // Another program of this computer waits for it.
    if (role?.kind === "owner" && next.kind === "observer") await this.letGo();
  }

  private async nextRole(): Promise<VaultRole | null> {
    const state = this.options.lock.state();
    switch (state.kind) {
      case "idle":
        return null;
      case "error":
        return state;
      case "observer": {
        const { ownerId, ownerLabel } = state;
        this.lastOther = { ownerId, ownerLabel };
        return { kind: "observer", ownerId, ownerLabel };
      }
      case "owner": {
        if (await this.isGranted()) return { kind: "owner" };
        this.scheduleRetry(RETRY_MS);
        return { kind: "observer", ...this.lastOther };
      }
    }
  }

  private async isGranted(): Promise<boolean> {
    const { authority } = this.options;
    if (!authority) return true;
    return authority.acquire().catch((error: unknown) => {
      console.warn("[sync] the right to write the vault could not be had yet", error);
      return false;
    });
  }

  private async letGo(): Promise<void> {
    await this.options.authority?.letGo().catch((error: unknown) => {
      console.warn("[sync] the vault could not be let go", error);
    });
  }

  private scheduleRetry(ms: number): void {
    const { setTimer = setTimeout } = this.options;
    this.retry = setTimer(() => {
      this.retry = null;
      void this.settle();
    }, ms);
  }

  private cancelRetry(): void {
    const { clearTimer = (timer: unknown) => clearTimeout(timer as ReturnType<typeof setTimeout>) } = this.options;
    if (this.retry !== null) clearTimer(this.retry);
    this.retry = null;
  }
}

function isSame(a: VaultRole | null, b: VaultRole): boolean {
  return JSON.stringify(a) === JSON.stringify(b);
}
