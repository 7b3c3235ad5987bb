import type { Duplex } from "node:stream";
import type { WebSocket } from "ws";
import type { SocketCloseReason } from "../../shared/account/codes";
import { ACCOUNT_LIMITS } from "../../shared/account/limits";
import { isPlainObject } from "../../shared/json/values";
import { CallError } from "../call-error";
import type { FairTurns, Worker } from "./fair-turns";
import { decodeFrame, type FrameEncoder } from "./frame-text";
import type { Line, Peer } from "./peer";

/** How long a socket may stay before it says what it is for. */
const IDLE_MS = 10_000;
/** Nobody has read so much yet: news would only pile up. Catching up brings them. */
const MAX_UNREAD_BYTES = 32 * 1024 * 1024;
/** With so much on its way to or from a client, nothing more is taken from it. */
const BUSY_BYTES = 1024 * 1024;
/** The code for what the application decides. The reason says more. */
const CLOSE_CODE = 4000;

/** The line that a first frame asks for; null when the other end was told why there is none. */
export type OpenLine = (peer: Peer<object>, frame: unknown) => Line | null;

/** What all sockets share. */
export interface SocketContext {
  readonly openLine: OpenLine;
  readonly turns: FairTurns;
  readonly encoder: FrameEncoder;
  /** Counts what is kept in memory for a socket, or no longer. */
  hold(bytes: number): void;
  /** The socket has said who it is. */
  onSubscribed(): void;
  /** Told of what must not happen. */
  onError(error: unknown): void;
}

/** The socket of a device. Whatever comes in is looked at before it counts, and ends this socket alone. */
export class SyncSocket implements Peer<object>, Worker {
  private heldBytes = 0;
  private line: Line | null = null;
  private isClosed = false;
  private isGone = false;
  private waiting: Buffer[] = [];
  private waitingBytes = 0;
  /** Of a frame that hasn't come whole. */
  private partial = 0;
  private readBytes = 0;
  private seenBytes = -1;
  private readonly idle = setTimeout(() => this.close("idle"), IDLE_MS);

  constructor(
    private readonly webSocket: WebSocket,
    private readonly stream: Duplex,
    /** Where it comes from. */
    private readonly from: string,
    private readonly context: SocketContext,
  ) {
    stream.on("data", (part: Buffer) => this.count(part.length));
    webSocket.on("message", (data) => this.receive(data as Buffer));
    // Whatever is wrong with the bytes, the socket closes after it.
    webSocket.on("error", () => {});
    webSocket.on("close", () => {
      clearTimeout(this.idle);
      this.leave();
      this.hold(-this.heldBytes);
      this.isGone = true;
    });
  }

  /** What the server keeps in memory for it. */
  get held(): number {
    return this.heldBytes;
  }

  get owner(): string {
    return this.line?.caller.userId ?? this.from;
  }

  send(frame: object, onSent?: () => void): void {
    if (this.isClosed) return;
    if (this.webSocket.bufferedAmount > MAX_UNREAD_BYTES) {
      this.drop();
      return;
    }
    const bytes = this.context.encoder.encode(frame);
    this.hold(bytes.length);
    // Many short answers go out together.
    this.stream.cork();
    process.nextTick(() => this.stream.uncork());
    this.webSocket.send(bytes, { binary: false }, () => {
      this.hold(-bytes.length);
      this.goOn();
      onSent?.();
    });
  }

  close(reason: SocketCloseReason): void {
    if (this.isClosed) return;
    this.webSocket.close(CLOSE_CODE, reason);
    this.leave();
  }

  /** Ends it without a word. */
  drop(): void {
    this.webSocket.terminate();
    this.leave();
  }

  /** Drops a socket from which nothing has come since the last look, although it was asked to answer. */
  look(): void {
    if (this.readBytes === this.seenBytes && this.webSocket.bufferedAmount === 0) this.drop();
    this.seenBytes = this.readBytes;
    if (!this.isClosed) this.webSocket.ping();
  }

  /** Takes the frames in their order, and no faster than the client takes the answers. */
  work(isOver: () => boolean): boolean {
    while (this.waiting.length > 0 && !this.isBusy && !isOver()) {
      const message = this.waiting.shift()!;
      this.waitingBytes -= message.length;
      this.hold(-message.length);
      this.take(message);
    }
    if (this.waitingBytes < BUSY_BYTES && this.webSocket.isPaused) this.webSocket.resume();
    return this.waiting.length > 0 && !this.isBusy;
  }

  private get isBusy(): boolean {
    return this.webSocket.bufferedAmount >= BUSY_BYTES;
  }

  private goOn(): void {
    if (this.waiting.length > 0 && !this.isBusy) this.context.turns.ask(this);
  }

  private count(bytes: number): void {
    this.readBytes += bytes;
    this.partial += bytes;
    this.hold(bytes);
    // Before anybody knows who it is, a socket sends no more than its first frame.
    if (!this.line && this.readBytes > 2 * ACCOUNT_LIMITS.maxSubscribeFrameBytes) this.stream.destroy();
  }

  private receive(message: Buffer): void {
    this.hold(message.length - this.partial);
    this.partial = 0;
    if (this.isClosed) return;
    this.waiting.push(message);
    this.waitingBytes += message.length;
    if (this.waitingBytes >= BUSY_BYTES) this.webSocket.pause();
    this.goOn();
  }

  private take(message: Buffer): void {
    try {
      const frame = decodeFrame(message);
      if (isPlainObject(frame) && frame["type"] === "ping") this.send({ type: "pong" });
      else if (this.line) this.line.receive(frame);
      else {
        this.line = this.context.openLine(this, frame);
        if (this.isClosed) this.line?.leave();
        clearTimeout(this.idle);
        this.context.onSubscribed();
      }
    } catch (error) {
      if (!(error instanceof CallError)) this.context.onError(error);
      this.close(error instanceof CallError ? toReason(error) : "server_error");
    }
  }

  private leave(): void {
    this.isClosed = true;
    this.waiting = [];
    this.line?.leave();
  }

  private hold(bytes: number): void {
    if (this.isGone) return;
    this.heldBytes += bytes;
    this.context.hold(bytes);
  }
}

function toReason({ code }: CallError): SocketCloseReason {
  switch (code) {
    case "session_invalid":
    case "waitlist_pending":
    case "not_found":
    case "forbidden":
    case "rate_limited":
      return code;
    default:
      return "server_error";
  }
}
