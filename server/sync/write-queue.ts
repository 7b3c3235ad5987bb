import type { SocketCloseReason } from "../../shared/account/codes";
import { isFullError } from "../records/database";
import type { StreamRecords } from "../records/stream-records";
import type { Turns } from "./peer";

/** Writes that have come at the same time share one flush of the disk, up to so many and so large. */
const MAX_PENDING = 500;
const MAX_PENDING_BYTES = 32 * 1024 * 1024;

/** A revision or a move that waits to be stored. */
export interface PendingWrite {
  readonly line: {
    readonly isOpen: boolean;
    end(reason: SocketCloseReason): void;
  };
  /** What it holds, in bytes. */
  readonly size: number;
  /** Runs within a transaction, perhaps twice. Gives what is to be said once everything is on the disk. */
  store(): () => void;
  /** Says that the disk has no room for it. */
  refuse(): void;
}

/** Stores what all lines send, in its order. Nobody hears of a write before it is on the disk. */
export class WriteQueue {
  private pending: PendingWrite[] = [];
  private pendingBytes = 0;

  constructor(
    private readonly records: StreamRecords,
    private readonly turns: Turns,
    /** Told of what must not happen. */
    private readonly onError: (error: unknown) => void,
  ) {}

  add(write: PendingWrite): void {
    this.pending.push(write);
    this.pendingBytes += write.size;
    if (this.pending.length === MAX_PENDING || this.pendingBytes > MAX_PENDING_BYTES) this.flush();
    else if (this.pending.length === 1) this.flushOnceQuiet(0);
  }

  /** Stores what waits, and answers it. */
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
        this.onError(error);
      }
    }
  }

  /** Flushing the disk takes longer than all else, so that whatever is just arriving comes along. */
  private flushOnceQuiet(seen: number): void {
    this.turns.soon(() => {
      if (this.pending.length > seen) this.flushOnceQuiet(this.pending.length);
      else this.flush();
    });
  }

  private store(writes: readonly PendingWrite[]): readonly (() => void)[] {
    try {
      return this.records.transaction(() => writes.filter(({ line }) => line.isOpen).map((write) => write.store()));
    } catch (error) {
      // One of them may be to blame, and the others must not suffer for it.
      if (writes.length > 1) return writes.flatMap((write) => this.store([write]));
      if (isFullError(error)) return writes.map((write) => () => write.refuse());
      this.onError(error);
      return writes.map(
        ({ line }) =>
          () =>
            line.end("server_error"),
      );
    }
  }
}
