/*
 * Keeps the lines of connected devices, grouped by the stream of their vault, and hands a stored
 * revision to the other lines on that stream. A line comes in through open, which checks the
 * session and the vault before it creates anything, and goes out through forget. Publishing also
 * feeds a watch for the stream, and when that reports an incident, every line on the stream is
 * warned, the writer's too.
 */
import type { FileSyncSubscribe, VaultServerFrame } from "../../shared/account/vault-frames";
import type { Accounts } from "../accounts/accounts";
import type { Vaults } from "../accounts/vaults";
import type { StoredRevision } from "../records/stream-records";
import { RewriteWatch } from "../streams/rewrite-watch";
import type { LineContext } from "./line-context";
import { OpenLines } from "./open-lines";
import type { Peer } from "./peer";
import { type LineHub, type News, VaultLine } from "./vault-line";

/** More than one person has. */
const MAX_DEVICES = 200;

export interface VaultLinesOptions {
  readonly accounts: Accounts;
  readonly vaults: Vaults;
  readonly context: LineContext;
}

/** All devices that are at work on their vaults. What one of them stores, the others get. */
export class VaultLines implements LineHub {
  readonly context: LineContext;
  private readonly lines = new OpenLines<VaultLine>(MAX_DEVICES);
  private readonly watches = new Map<number, RewriteWatch>();

  constructor(private readonly options: VaultLinesOptions) {
    this.context = options.context;
  }

  /** The line of a device that has sent its first frame. Throws a `CallError` when the vault isn't for it. */
  open(peer: Peer<VaultServerFrame>, frame: FileSyncSubscribe): VaultLine {
    const caller = this.options.accounts.authorise(frame.accountSessionToken ?? "");
    this.options.accounts.requireSync(caller);
    // The user comes from the session, not from the frame, so a frame can't open a vault in
    // somebody else's name.
    const { vaultId, streamId: stream } = this.options.vaults.open(caller.userId, frame.vaultId, frame.vaultKey);
    const line = new VaultLine(this, peer, { vaultId, stream, caller }, frame);
    this.lines.add(line);
    line.take(frame);
    return line;
  }

  forget(line: VaultLine): void {
    this.lines.remove(line);
    // A watch lasts as long as its stream has a line; without this the map would keep one for
    // every stream ever written to.
    if (this.lines.on(line.stream).length === 0) this.watches.delete(line.stream);
  }

  /** Ends the lines whose session or vault has ended. */
  recheck(): void {
    for (const line of this.lines.all()) {
      const { caller, vaultId } = line.vault;
      if (!this.options.accounts.isSignedIn(caller)) line.end("session_invalid");
      else if (!this.options.vaults.has(caller.userId, vaultId)) line.end("not_found");
    }
  }

  publish(from: VaultLine, revision: StoredRevision, size: number, news: News): void {
    const lines = this.lines.on(from.stream);
    if (lines.length === 0) return;
    for (const takesUpdates of [true, false]) {
      const others = lines.filter((line) => line !== from && line.takesUpdates === takesUpdates);
      // News is built at most once for each kind of line, and not at all if no other line is of
      // that kind. With two others that take updates and one that doesn't, it runs twice for three
      // tells.
      const frame = others.length > 0 && news(takesUpdates);
      for (const line of others) if (frame) line.tell(frame);
    }
    const watch = this.watches.get(from.stream) ?? new RewriteWatch();
    this.watches.set(from.stream, watch);
    const incident = watch.note(revision, size);
    if (!incident) return;
    const [type, reason] = ["file-rewrite-advisory", "high-rate-alternating-writers"] as const;
    const advisory = { type, vaultId: from.vault.vaultId, incidentId: revision.revId, reason, ...incident };
    for (const line of lines) line.warn(advisory);
  }
}
