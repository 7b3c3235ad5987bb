/*
 * Carries one device through its work on a vault, from its inventory over the catch-up to live
 * news. Frames from the peer come in through one entry, which checks them and hands them to the
 * part that fits the state. Puts and moves go into the shared queue of writes, and all other
 * questions about the vault flush that queue first, so that answers keep the order of the frames.
 * What was stored is acknowledged to the device itself and published through the hub, which
 * reaches the other lines. Once ended, a line takes no more frames and never opens again.
 */
import { VAULT_CAPABILITIES } from "../../shared/account/capabilities";
import type { SocketCloseReason } from "../../shared/account/codes";
import { ACCOUNT_LIMITS } from "../../shared/account/limits";
import {
  type FileRevisionPut,
  type FileRevisionRename,
  type FileRewriteAdvisory,
  type FileSyncCatchUpAck,
  type FileSyncSubscribe,
  isVaultClientFrame,
  type VaultClientFrame,
  type VaultServerFrame,
} from "../../shared/account/vault-frames";
import type { Caller } from "../accounts/accounts";
import type { StoredRevision } from "../records/stream-records";
import { CatchUp } from "../streams/catch-up";
import type { Refusal } from "../streams/revision-rules";
import type { LineContext } from "./line-context";
import type { Line, Peer } from "./peer";
import { answerVaultQuestion, type OpenedVault } from "./vault-answers";
import { sizeInFrame, toFileRevision, toMoveRequest, toPutRequest } from "./vault-frames";

/** All lines together. */
export interface LineHub {
  readonly context: LineContext;
  /** Tells the other lines of the vault what this one has stored, with so many sealed bytes. */
  publish(from: VaultLine, revision: StoredRevision, size: number, news: News): void;
  forget(line: VaultLine): void;
}

/** What a line is told. Not all devices know what to do with updates. */
export type News = (takesUpdates: boolean) => VaultServerFrame;

/** What the server can do, in the order in which it says so. */
const CAPABILITIES: readonly string[] = Object.values(VAULT_CAPABILITIES).filter(
  (name) => name !== VAULT_CAPABILITIES.normalBlobInventory,
);

/**
 * One device at work on one vault. It tells what it has, gets what it lacks page by page, and from then on whatever
 * others store. A frame that no client of ours sends ends the line.
 */
export class VaultLine implements Line {
  private readonly context: LineContext;
  private readonly deviceId: string;
  private readonly capabilities: readonly string[];
  private readonly pageSize: number;
  private readonly catchUp: CatchUp;
  /**
   * Goes from telling, while inventory pages come in, to reading, while a page is put together.
   * From there it is paged until the device acknowledges, or live when nothing is left. Any state
   * can turn to ended.
   */
  private state: "telling" | "reading" | "paged" | "live" | "ended" = "telling";
  /**
   * How many inventory pages were taken, which is also the index that the next one must have.
   */
  private inventoryPages = 0;
  /**
   * Set once when the inventory is complete and repeated in each page. Changes that come later
   * don't raise it, so a device may get more revisions than this says.
   */
  private totalChanges = 0;
  private catchUpId = "";

  constructor(
    private readonly hub: LineHub,
    private readonly peer: Peer<VaultServerFrame>,
    readonly vault: OpenedVault,
    first: FileSyncSubscribe,
  ) {
    this.context = hub.context;
    this.deviceId = first.deviceId;
    // Keeps only what both sides can do, in the server's order. Names that the server doesn't know
    // drop out here.
    this.capabilities = CAPABILITIES.filter((name) => first.capabilities.includes(name));
    const { catchUpPageSize, maxCatchUpPageSize } = ACCOUNT_LIMITS;
    // A client may ask for smaller pages, but never for larger ones than the limit.
    this.pageSize = Math.min(first.catchUpPageSize ?? catchUpPageSize, maxCatchUpPageSize);
    this.catchUp = new CatchUp(vault.stream, this.context);
  }

  get isOpen(): boolean {
    return this.state !== "ended";
  }

  get caller(): Caller {
    return this.vault.caller;
  }

  get takesUpdates(): boolean {
    return this.capabilities.includes(VAULT_CAPABILITIES.fileUpdates);
  }

  get stream(): number {
    return this.vault.stream;
  }

  receive(frame: unknown): void {
    if (isVaultClientFrame(frame)) this.take(frame);
    else this.end("bad_request");
  }

  /** Takes a frame that was looked at. */
  take(frame: VaultClientFrame): void {
    if (!this.isOpen) return;
    if (frame.type === "ping") this.peer.send({ type: "pong" });
    else if (frame.vaultId !== this.vault.vaultId) this.end("bad_request");
    else if (frame.type === "file-revision-put") this.put(frame);
    else if (frame.type === "file-revision-rename") this.move(frame);
    else {
      // What came before is answered before.
      this.context.writes.flush();
      // A further subscribe frame on an open line is the next page of the inventory.
      if (frame.type === "file-sync-subscribe") this.takeInventory(frame);
      else if (frame.type === "file-sync-catch-up-ack") this.takeAck(frame);
      else for (const answer of answerVaultQuestion(this.context, this.vault, frame)) this.peer.send(answer);
    }
  }

  /** News for a device that has everything before it. One that hasn't finds it among what it still gets. */
  tell(news: VaultServerFrame): void {
    // News that comes in any other state is dropped here, as the catch-up reads it from the
    // records later.
    if (this.state === "live") this.peer.send(news);
  }

  warn(advisory: FileRewriteAdvisory): void {
    if (this.capabilities.includes(VAULT_CAPABILITIES.rewriteAdvisories)) this.tell(advisory);
  }

  end(reason: SocketCloseReason): void {
    if (!this.isOpen) return;
    // Leaving comes first because closing the socket calls back into leave. By then the state is
    // ended already.
    this.leave();
    this.peer.close(reason);
  }

  /** The other end is gone. */
  leave(): void {
    this.state = "ended";
    // Runs again when both the line and its socket end, so the hub has to bear being asked to
    // forget a line twice.
    this.hub.forget(this);
  }

  private takeInventory({ known, suppressed, resumeCursor, inventoryPage }: FileSyncSubscribe): void {
    // Without a page given, the frame counts as the whole inventory.
    const { index, final } = inventoryPage ?? { index: 0, final: true };
    // Pages must come without gaps or repeats, and none after the final one. After page 0 only
    // index 1 will do.
    if (this.state !== "telling" || index !== this.inventoryPages) {
      this.end("bad_request");
      return;
    }
    this.inventoryPages += 1;
    if (resumeCursor !== undefined) this.catchUp.resume(resumeCursor);
    this.catchUp.takeKnown(known);
    this.catchUp.takeSuppressed(suppressed);
    if (!final) return;
    this.totalChanges = this.catchUp.remaining;
    this.readNextPage();
  }

  private takeAck({ catchUpId }: FileSyncCatchUpAck): void {
    // Only the page that was sent last can be acknowledged, and only once: reading the next one
    // changes the state, so a second ack for the same page ends the line.
    if (this.state === "paged" && catchUpId === this.catchUpId) this.readNextPage();
    else this.end("bad_request");
  }

  private readNextPage(): void {
    this.state = "reading";
    // The steps share turns with other work, so the page may be done only later. The reading state
    // refuses acks until then.
    this.context.turns.through(this.pageSteps(), () => this.end("server_error"));
  }

  private *pageSteps(): Generator<void, void> {
    const { records } = this.context;
    const isPaged = this.capabilities.includes(VAULT_CAPABILITIES.pagedCatchUp);
    const { vaultId } = this.vault;
    // A device without pages gets any number of revisions at once, though still no more bytes than
    // a frame may have.
    const { changes, isLast } = yield* this.catchUp.next({
      maxRevisions: isPaged ? this.pageSize : Number.POSITIVE_INFINITY,
      maxBytes: isPaged ? ACCOUNT_LIMITS.maxCatchUpPageBytes : ACCOUNT_LIMITS.maxFrameBytes,
      render: (revision) => {
        const change = toFileRevision(records, vaultId, revision);
        return { change, bytes: sizeInFrame(change) };
      },
    });
    // The line may have ended while the steps waited for their turn.
    if (!this.isOpen) return;
    const { totalChanges, capabilities } = this;
    const resumeCursor = changes.at(-1)?.revId;
    // With pages, even the last changes go out as a page to be acknowledged, and the closing frame
    // follows with an empty list. Without pages, the last changes travel in the closing frame
    // itself.
    if (resumeCursor !== undefined && (isPaged || !isLast)) {
      this.state = "paged";
      // The id of the page is the id of its last revision. The same value serves as the cursor
      // from which a later connection can go on.
      this.catchUpId = resumeCursor;
      const page = { catchUpId: this.catchUpId, revisions: changes, totalChanges, resumeCursor };
      this.peer.send({ type: "file-sync-catch-up", vaultId, ...page });
    } else {
      // Nobody had a turn since the last look at the heads, so that nothing falls in between.
      this.state = "live";
      this.peer.send({ type: "file-sync-ok", vaultId, changes, missingLocal: this.catchUp.missing, capabilities });
    }
  }

  private put(frame: FileRevisionPut): void {
    const request = toPutRequest(frame, this.deviceId);
    if (!request) {
      this.end("bad_request");
      return;
    }
    const { vaultId, path, clientSeq } = frame;
    this.context.writes.add({
      line: this,
      size: request.content?.length ?? 0,
      // Storing sends nothing itself. It returns the function that answers, for a refusal as well
      // as for success.
      store: () => {
        const result = this.context.rules.put(this.vault.stream, request);
        if (result.status !== "stored") return () => this.refuse(path, clientSeq, result);
        const { revision, isRepeated } = result;
        return () => {
          this.peer.send({ type: "file-revision-ack", vaultId, path, clientSeq, revId: revision.revId });
          // A put that came before gets its ack again, but the others have heard of it already.
          if (!isRepeated) {
            // Counts the blob's stated size, or else the decoded content, and 0 for a deletion.
            const size = frame.blobSize ?? request.content?.length ?? 0;
            this.publish([revision], size, (takesUpdates) => this.newsOf(revision, frame, takesUpdates));
          }
        };
      },
      refuse: () => this.refuse(path, clientSeq, { status: "full" }),
    });
  }

  /** What was sent goes on as it came, unless that is an update for a device that wants whole contents. */
  private newsOf(
    stored: StoredRevision,
    { vaultId, isUpdate, encryptedContent }: FileRevisionPut,
    takesUpdates: boolean,
  ): VaultServerFrame {
    const { records } = this.context;
    // A null content is passed on as it is and isn't read from the records, because only undefined
    // brings in the default. With a head "a" and an update "b", a device that takes updates gets
    // "b", and any other gets the stored whole, "ab".
    const revision =
      isUpdate && !takesUpdates
        ? toFileRevision(records, vaultId, stored)
        : { ...toFileRevision(records, vaultId, stored, encryptedContent), ...(isUpdate && { isUpdate }) };
    return { type: "file-revision", vaultId, revision };
  }

  private move(frame: FileRevisionRename): void {
    const request = toMoveRequest(frame, this.deviceId);
    const { vaultId, fromPath, toPath, clientSeq } = frame;
    this.context.writes.add({
      line: this,
      size: 0,
      store: () => {
        const result = this.context.rules.move(this.vault.stream, request);
        // The path given here serves for errors only. A conflict names the address where it arose,
        // which may be the target.
        if (result.status !== "stored") return () => this.refuse(fromPath, clientSeq, result);
        const { to, from, isRepeated } = result;
        return () => {
          const revIds = { fromRevId: from.revId, toRevId: to.revId };
          this.peer.send({ type: "file-revision-rename-ack", vaultId, clientSeq, fromPath, toPath, ...revIds });
          if (!isRepeated) {
            // Both revisions go out in one frame with whole contents, so it is the same for
            // devices with and without updates. The size is 0 because a move brings no new
            // content.
            this.publish([to, from], 0, () => ({
              type: "file-revision-renamed",
              vaultId,
              toRevision: toFileRevision(this.context.records, vaultId, to),
              fromRevision: toFileRevision(this.context.records, vaultId, from),
            }));
          }
        };
      },
      refuse: () => this.refuse(fromPath, clientSeq, { status: "full" }),
    });
  }

  /**
   * The first revision alone is handed to the hub, while the catch-up is told of each. For a move
   * the first is the one at the new path.
   */
  private publish(revisions: readonly [StoredRevision, ...StoredRevision[]], size: number, news: News): void {
    // What a device has made itself isn't among what it still gets.
    if (this.state !== "live") for (const revision of revisions) this.catchUp.takeOwn(revision);
    this.hub.publish(this, revisions[0], size, news);
  }

  private refuse(path: string, clientSeq: number, refusal: Refusal): void {
    const { vaultId } = this.vault;
    if (refusal.status === "conflict") {
      const { address, current: head } = refusal;
      // Null means that the address has no revision. A deleted file still has a head, which is
      // sent with its deletion.
      const current = head ? toFileRevision(this.context.records, vaultId, head) : null;
      this.peer.send({ type: "file-revision-conflict", vaultId, path: address, clientSeq, current });
    } else {
      const [code, message] = PUT_ERRORS[refusal.status];
      this.peer.send({ type: "error", vaultId, code, message, path, clientSeq });
    }
  }
}

const PUT_ERRORS = {
  full: ["storageFull", "There is no room left on the server."],
  "blob-missing": ["blobMissing", "The file's content has to be sent again."],
} as const;
