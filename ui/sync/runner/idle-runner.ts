/*
 * Holds a connection to the account server and turns what happens on it into a status for
 * listeners, without syncing a file. Starting derives the credential from the stored key and opens
 * a transport, whose callbacks then drive the status: a message means idle, a lost line means
 * offline, and some reasons for a drop mean an error. The transport field also tells whether the
 * runner is started, and callbacks check it so that a stopped runner stays idle. The last refusal
 * is remembered so that reconnecting doesn't hide it.
 */
import { VAULT_CAPABILITIES } from "../../../shared/account/capabilities";
import type { SocketCloseReason } from "../../../shared/account/codes";
import { vaultCredential } from "../../../shared/account/credentials";
import type { FileSyncSubscribe } from "../../../shared/account/vault-frames";
import { VAULT_KEY_ENTRY } from "../account/constants";
import { createSyncTransport, type SyncTransport, type TransportState } from "../account/sync-transport";
import type { SyncStatus } from "../records/sync-status";
import type { SyncRunner, SyncRunnerOptions } from "./sync-runner";

/** Why the server ends a line for good, as people are told. All else passes by itself. */
const REFUSALS: Partial<Readonly<Record<SocketCloseReason, string>>> = {
  not_found: "This vault is no longer on your account. It may have been deleted on another device.",
  forbidden: "The key on this device isn’t the vault’s. Enter its passphrase again.",
  waitlist_pending: "Your account still waits to be let in.",
  bad_request: "The account server speaks another version of Quimbel. Update Quimbel, or the server.",
};

/** Keeps the line to the server and says how that goes, but leaves all files where they are. */
export class IdleRunner implements SyncRunner {
  readonly writes = null;
  readonly review = null;
  private readonly listeners = new Set<(status: SyncStatus) => void>();
  private current: SyncStatus = { kind: "idle" };
  private transport: SyncTransport | null = null;
  /**
   * Set before the transport is created, because each subscription reads it.
   */
  private credential = "";
  /**
   * While this is set, lineChanged leaves the error standing. A new start or any message from the
   * server clears it.
   */
  private refusal: string | null = null;

  constructor(private readonly options: SyncRunnerOptions) {}

  async start(): Promise<void> {
    if (this.transport) return;
    const key = await this.options.secrets.get(VAULT_KEY_ENTRY + this.options.vaultId);
    // No transport exists yet at this point, so start can be called again once the key is there.
    if (!key) return this.setStatus({ kind: "idle", reason: "missing-key", conflictCount: 0, conflicts: [] });
    this.credential = vaultCredential(key);
    // Must come after the credential is derived, since it overwrites the key's bytes with zeros.
    key.fill(0);
    this.refusal = null;
    this.setStatus({ kind: "initializing", startup: { phase: "connecting", startedAt: Date.now() } });
    this.transport = createSyncTransport({
      connector: this.options.network,
      serverUrl: this.options.serverUrl,
      buildSubscribe: () => this.subscribe(),
      onStateChange: (state) => this.lineChanged(state),
      onMessage: () => this.accepted(),
      onDrop: (reason) => this.dropped(reason),
      onError: (error) => console.warn("[sync] the line to the server failed", error),
    });
  }

  async stop(): Promise<void> {
    const { transport } = this;
    // Cleared before closing, so that a state change or message that still arrives finds no
    // transport and can't replace the idle status.
    this.transport = null;
    transport?.close();
    this.setStatus({ kind: "idle", conflictCount: 0, conflicts: [] });
  }

  status(): SyncStatus {
    return this.current;
  }

  onStatusChange(listener: (status: SyncStatus) => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  async suspendForAppBackground(): Promise<void> {
    this.transport?.suspend();
  }

  async resumeFromAppBackground(): Promise<void> {
    this.transport?.resume();
  }

  async flushLiveDocs(): Promise<void> {}
  async claimVaultLock(): Promise<void> {}
  async dismissRewriteWarning(): Promise<void> {}

  /**
   * Built on request instead of once, so the session token is asked for when a subscription needs
   * it.
   */
  private async subscribe(): Promise<FileSyncSubscribe> {
    const { vaultId, localStateId, session } = this.options;
    return {
      type: "file-sync-subscribe",
      vaultId,
      vaultKey: this.credential,
      deviceId: localStateId,
      // The first page is never asked to go on, so that hardly anything comes.
      capabilities: [VAULT_CAPABILITIES.fileRevisions, VAULT_CAPABILITIES.pagedCatchUp],
      catchUpPageSize: 1,
      known: {},
      suppressed: {},
      accountSessionToken: await session.requireValidSession(),
    };
  }

  private lineChanged(state: TransportState): void {
    // A line that is already offline keeps its first time: if it was lost at 1000 and reports
    // reconnecting again at 5000, since stays 1000.
    if (!this.transport || state !== "reconnecting" || this.refusal !== null || this.current.kind === "offline") return;
    this.setStatus({ kind: "offline", since: Date.now() });
  }

  /** Whatever the server says, it has let us in. */
  private accepted(): void {
    this.refusal = null;
    // This runs for each message, and listeners hear only of the first one that ends another
    // status.
    if (this.transport && this.current.kind !== "idle") {
      this.setStatus({ kind: "idle", conflictCount: 0, conflicts: [] });
    }
  }

  private dropped(reason: string): void {
    const { session, client } = this.options;
    // A password was changed elsewhere, or the clock was. The call finds out, and signs this device out if need be.
    if (reason === "session_invalid") session.withSession((token) => client.me(token)).catch(() => {});
    // The reason can be any string, so only own keys count; "constructor" would otherwise find an
    // inherited member. "session_invalid" has no entry, gives null, and leaves the status to
    // lineChanged.
    const error = Object.hasOwn(REFUSALS, reason) ? REFUSALS[reason as SocketCloseReason]! : null;
    this.refusal = error;
    if (error !== null) this.setStatus({ kind: "error", error, errorCode: reason });
  }

  private setStatus(status: SyncStatus): void {
    this.current = status;
    // The current status is set first, so a listener that calls status() gets the same one.
    // Looping over a copy keeps a listener added meanwhile from being called in this round.
    for (const listener of [...this.listeners]) listener(status);
  }
}
