import type { FileSyncSubscribe, VaultServerFrame } from "../../shared/account/vault-frames";
import type { Accounts } from "../accounts/accounts";
import type { Vaults } from "../accounts/vaults";
import { CallError } from "../call-error";
import { isFullError } from "../records/database";
import type { StoredRevision } from "../records/stream-records";
import { RewriteWatch } from "../streams/rewrite-watch";
import type { Peer } from "./peer";
import { type LineContext, type LineHub, type PendingWrite, VaultLine } from "./vault-line";

export interface VaultLinesOptions {
  readonly accounts: Accounts;
  readonly vaults: Vaults;
  readonly context: LineContext;
  /** Told of what must not happen. */
  onError(error: unknown): void;
}

/** Writes that have come at the same time share one flush of the disk, up to so many and so large. */
const MAX_PENDING = 500;
const MAX_PENDING_BYTES = 32 * 1024 * 1024;

/** More than the devices of one person need. */
const MAX_LINES = 200;

interface OpenVault {
  readonly lines: Set<VaultLine>;
  readonly watch: RewriteWatch;
}

/** All devices that are at work on their vaults. What one of them stores, the others get. */
export class VaultLines implements LineHub {
  readonly context: LineContext;
  private readonly vaults = new Map<number, OpenVault>();
  private pending: PendingWrite[] = [];
  private pendingBytes = 0;

  constructor(private readonly options: VaultLinesOptions) {
    this.context = options.context;
  }

  /** The line of a device that has sent its first frame. Throws a `CallError` when the vault isn't for it. */
  open(peer: Peer<VaultServerFrame>, frame: FileSyncSubscribe): VaultLine {
    const caller = this.options.accounts.authorise(frame.accountSessionToken ?? "");
    this.options.accounts.requireSync(caller);
    const { vaultId, streamId: stream } = this.options.vaults.open(caller.userId, frame.vaultId, frame.vaultKey);
    if (this.all().filter((line) => line.vault.caller.userId === caller.userId).length >= MAX_LINES) {
      throw new CallError("rate_limited", "Too many devices are connected.");
    }
    const line = new VaultLine(this, peer, { vaultId, stream, caller }, frame);
    const vault = this.vaults.get(stream) ?? { lines: new Set(), watch: new RewriteWatch() };
    this.vaults.set(stream, vault);
    vault.lines.add(line);
    line.receive(frame);
    return line;
  }

  forget(line: VaultLine): void {
    const vault = this.vaults.get(line.vault.stream);
    vault?.lines.delete(line);
    if (vault?.lines.size === 0) this.vaults.delete(line.vault.stream);
  }

  /** Ends the lines whose session or vault has ended. */
  recheck(): void {
    for (const line of this.all()) {
      const { caller, vaultId } = line.vault;
      if (!this.options.accounts.isSignedIn(caller)) line.end("session_invalid");
      else if (!this.options.vaults.has(caller.userId, vaultId)) line.end("not_found");
    }
  }

  write(write: PendingWrite): void {
    this.pending.push(write);
    this.pendingBytes += write.size;
    if (this.pending.length === MAX_PENDING || this.pendingBytes > MAX_PENDING_BYTES) this.flush();
    else if (this.pending.length === 1) this.flushOnceQuiet(0);
  }

  /** Flushing the disk takes longer than all else, so that whatever is just arriving comes along. */
  private flushOnceQuiet(seen: number): void {
    this.context.turns.soon(() => {
      if (this.pending.length > seen) this.flushOnceQuiet(this.pending.length);
      else this.flush();
    });
  }

  flush(): void {
    const writes = this.pending;
    this.pending = [];
    this.pendingBytes = 0;
    if (writes.length === 0) return;
    for (const say of this.store(writes)) {
      try {
        say();
      } catch (error) {
        // It is stored. The device asks again, and gets the same answer.
        this.options.onError(error);
      }
    }
  }

  publish(from: VaultLine, revision: StoredRevision, size: number, news: () => VaultServerFrame): void {
    const vault = this.vaults.get(from.vault.stream);
    if (!vault) return;
    const others = [...vault.lines].filter((line) => line !== from);
    if (others.length > 0) {
      const frame = news();
      for (const line of others) line.tell(frame);
    }
    const incident = vault.watch.note(revision, size);
    if (!incident) return;
    const [type, reason] = ["file-rewrite-advisory", "high-rate-alternating-writers"] as const;
    const advisory = { type, vaultId: from.vault.vaultId, incidentId: revision.revId, reason, ...incident };
    for (const line of vault.lines) line.warn(advisory);
  }

  private all(): readonly VaultLine[] {
    return [...this.vaults.values()].flatMap(({ lines }) => [...lines]);
  }

  private store(writes: readonly PendingWrite[]): readonly (() => void)[] {
    try {
      return this.context.records.transaction(() =>
        writes.filter(({ line }) => line.isOpen).map((write) => write.store()),
      );
    } catch (error) {
      // One of them may be to blame, and the others must not suffer for it.
      if (writes.length > 1) return writes.flatMap((write) => this.store([write]));
      if (isFullError(error)) return writes.map((write) => () => write.refuse());
      this.options.onError(error);
      return writes.map(
        ({ line }) =>
          () =>
            line.end("server_error"),
      );
    }
  }
}
