import { SHARE_CAPABILITIES } from "../../shared/account/capabilities";
import type { SocketCloseReason } from "../../shared/account/codes";
import type {
  ShareKeyGenerationMismatch,
  ShareServerFrame,
  ShareSyncRejected,
  ShareSyncSubscribe,
} from "../../shared/account/share-frames";
import type { Accounts } from "../accounts/accounts";
import type { StoredShare } from "../records/share-records";
import type { JoinedShare, Shares } from "../shares/shares";
import { Allowances } from "./allowances";
import type { LineContext } from "./line-context";
import { OpenLines } from "./open-lines";
import type { Peer } from "./peer";
import { type ShareAccess, type ShareHub, ShareLine } from "./share-line";

/** Enough to move a large folder at once. Beyond that every other member's device would only be kept busy. */
const GUEST_WRITES = { most: 2000, perSecond: 20 };
const PRESENCE_NOTICES = { most: 20, perSecond: 4 };

/** More than one person needs: each of their devices has a line for each shared folder. */
const MAX_LINES = 2000;

export interface ShareLinesOptions {
  readonly accounts: Accounts;
  readonly shares: Shares;
  readonly context: LineContext;
}

/** All devices that are at work on shares. What one of them stores, the others get. */
export class ShareLines implements ShareHub {
  readonly context: LineContext;
  private readonly lines = new OpenLines<ShareLine>(MAX_LINES);
  private readonly writes: Allowances;
  private readonly notices: Allowances;

  constructor(private readonly options: ShareLinesOptions) {
    this.context = options.context;
    this.writes = new Allowances(GUEST_WRITES, this.context.world);
    this.notices = new Allowances(PRESENCE_NOTICES, this.context.world);
  }

  /**
   * The line of a device that has sent its first frame; null once it was told why there is none. Throws a `CallError`
   * when its session has ended.
   */
  open(peer: Peer<ShareServerFrame>, frame: ShareSyncSubscribe): ShareLine | null {
    const { accounts, shares } = this.options;
    const caller = accounts.authorise(frame.accountSessionToken);
    accounts.requireSync(caller);
    const refuse = (answer: ShareSyncRejected | ShareKeyGenerationMismatch, reason: SocketCloseReason) => {
      peer.send(answer);
      peer.close(reason);
      return null;
    };
    const { shareSpaceId, keyGeneration } = frame;
    const joined = shares.find(caller.userId, shareSpaceId);
    if (!joined) return refuse(rejection(shareSpaceId, "membership-ended"), "membership_ended");
    if (!frame.capabilities.includes(SHARE_CAPABILITIES[0])) {
      return refuse(rejection(shareSpaceId, "unsupported-capability"), "bad_request");
    }
    const stream = streamOf(joined, keyGeneration);
    if (stream === null) {
      const generations = { requestedKeyGeneration: keyGeneration, activeKeyGeneration: joined.share.generation };
      const about = { shareSpaceId, operation: "subscribe", clientSeq: null } as const;
      return refuse({ type: "share-file-key-generation-mismatch", ...about, ...generations }, "key_changed");
    }
    const opened = { shareSpaceId, keyGeneration, stream, caller };
    const line = new ShareLine(this, peer, opened, this.accessOf(joined, stream), frame);
    this.lines.add(line);
    line.start();
    return line;
  }

  forget(line: ShareLine): void {
    this.lines.remove(line);
  }

  /** Lets all lines know what their shares have become. Those that no longer may be there end. */
  recheck(shareId?: string): void {
    const { accounts, shares } = this.options;
    for (const line of this.lines.all()) {
      const { shareSpaceId, keyGeneration, stream, caller } = line.share;
      if (shareId !== undefined && shareSpaceId !== shareId) continue;
      const joined = shares.find(caller.userId, shareSpaceId);
      if (!accounts.isSignedIn(caller)) line.end("session_invalid");
      else if (!joined) line.end("membership_ended");
      else if (streamOf(joined, keyGeneration) !== stream) line.end("key_changed");
      else line.update(this.accessOf(joined, stream));
    }
  }

  /** Somebody can be invited by now, which only a device of the share's owner can do. */
  remindOwner(shareId: string): void {
    for (const line of this.lines.all()) if (line.share.shareSpaceId === shareId) line.remindOwner();
  }

  waitBeforeWrite({ share, caller }: ShareLine): number {
    return this.writes.take(`${share.shareSpaceId}/${caller.userId}`);
  }

  waitBeforePresence({ share, caller }: ShareLine): number {
    return this.notices.take(`${share.shareSpaceId}/${caller.userId}`);
  }

  publish(from: ShareLine, news: ShareServerFrame): void {
    // Who writes on two computers isn't somebody else.
    const isForOthers = news.type === "share-file-presence";
    for (const line of this.lines.on(from.stream)) {
      if (line !== from && !(isForOthers && line.caller.userId === from.caller.userId)) line.tell(news);
    }
  }

  private accessOf({ share, member }: JoinedShare, stream: number): ShareAccess {
    const isWritable = share.status !== "rotating" || stream === share.nextStreamId;
    const roots = new Set(this.options.shares.roots(share).map(({ rootScopeId }) => rootScopeId));
    return { role: member.role, keyStatus: share.status, isWritable, roots };
  }
}

/** Where a generation's revisions are, for those who may see it. Nobody but the owner sees the next one being filled. */
function streamOf({ share, member }: JoinedShare, keyGeneration: number): number | null {
  if (keyGeneration === share.generation) return share.streamId;
  return member.role === "owner" && isNext(share, keyGeneration) ? share.nextStreamId : null;
}

function isNext({ status, nextGeneration }: StoredShare, keyGeneration: number): boolean {
  return status === "rotating" && keyGeneration === nextGeneration;
}

function rejection(shareSpaceId: string, reason: "membership-ended" | "unsupported-capability"): ShareSyncRejected {
  const supportedCapabilities = [SHARE_CAPABILITIES[0]];
  return { type: "share-file-sync-rejected", shareSpaceId, reason, supportedCapabilities, retryAfterMs: null };
}
