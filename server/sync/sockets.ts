import type { IncomingMessage } from "node:http";
import type { Duplex } from "node:stream";
import { type RawData, type WebSocket, WebSocketServer } from "ws";
import type { SocketCloseReason } from "../../shared/account/codes";
import { ACCOUNT_LIMITS } from "../../shared/account/limits";
import { isVaultClientFrame, type VaultServerFrame } from "../../shared/account/vault-frames";
import { CallError } from "../call-error";
import type { Peer } from "./peer";
import type { VaultLine } from "./vault-line";
import type { VaultLines } from "./vault-lines";

/** How long a socket may stay before it says what it is for. */
const IDLE_MS = 10_000;
/** Nobody has read so much yet: news would only pile up. Catching up brings them. */
const MAX_WAITING_BYTES = 32 * 1024 * 1024;
/** With so much on its way to a client, its next requests wait. */
const BUSY_BYTES = 1024 * 1024;
/** Sockets of one address that haven't said yet what they are for. */
const MAX_NEW_SOCKETS = 50;
/** How often sockets whose other end has vanished are looked for. */
const LOOK_MS = 60_000;
const GOODBYE_MS = 1000;
/** The code for what the application decides. The reason says more. */
const CLOSE_CODE = 4000;

export interface SocketsOptions {
  readonly lines: VaultLines;
  /** Told of what must not happen. */
  onError(error: unknown): void;
}

/** The sockets of devices. Whatever comes in is looked at before it counts, and ends only the socket it came from. */
export class SyncSockets {
  private readonly server = new WebSocketServer({ noServer: true, maxPayload: ACCOUNT_LIMITS.maxFrameBytes });
  private readonly encoder = new Encoder();
  private readonly newFrom = new Map<string, number>();
  private readonly sockets = new Set<SyncSocket>();
  private readonly looks = setInterval(() => {
    for (const socket of this.sockets) socket.look();
  }, LOOK_MS).unref();

  constructor(private readonly options: SocketsOptions) {}

  accept(request: IncomingMessage, stream: Duplex, head: Buffer, from: string): void {
    const count = this.newFrom.get(from) ?? 0;
    if (count >= MAX_NEW_SOCKETS) {
      stream.destroy();
      return;
    }
    this.newFrom.set(from, count + 1);
    let isNew = true;
    const settle = () => {
      if (!isNew) return;
      isNew = false;
      const left = this.newFrom.get(from)! - 1;
      if (left > 0) this.newFrom.set(from, left);
      else this.newFrom.delete(from);
    };
    stream.once("close", settle);
    this.server.handleUpgrade(request, stream, head, (webSocket) => {
      const socket = new SyncSocket(webSocket, stream, this.encoder, this.options, settle);
      this.sockets.add(socket);
      stream.once("close", () => this.sockets.delete(socket));
    });
  }

  /** Says goodbye to everybody, and waits for nobody. */
  close(): void {
    clearInterval(this.looks);
    for (const socket of this.sockets) socket.close("server_stopping");
    setTimeout(() => {
      for (const socket of this.sockets) socket.drop();
    }, GOODBYE_MS).unref();
  }
}

class SyncSocket implements Peer<VaultServerFrame> {
  private line: VaultLine | null = null;
  private isClosed = false;
  private waiting: RawData[] = [];
  private readonly idle = setTimeout(() => this.close("idle"), IDLE_MS);
  private seenBytes = -1;
  private readBytes = 0;

  constructor(
    private readonly webSocket: WebSocket,
    private readonly stream: Duplex,
    private readonly encoder: Encoder,
    private readonly options: SocketsOptions,
    private readonly onSubscribed: () => void,
  ) {
    stream.on("data", this.count);
    webSocket.on("message", (data) => {
      if (this.isClosed) return;
      this.waiting.push(data);
      this.work();
    });
    // Whatever is wrong with the bytes, the socket closes after it.
    webSocket.on("error", () => {});
    webSocket.on("close", () => {
      this.isClosed = true;
      this.waiting = [];
      clearTimeout(this.idle);
      this.line?.leave();
    });
  }

  send(frame: VaultServerFrame): void {
    if (this.isClosed) return;
    if (this.webSocket.bufferedAmount > MAX_WAITING_BYTES) {
      this.drop();
      return;
    }
    // Many short answers go out together.
    this.stream.cork();
    process.nextTick(() => this.stream.uncork());
    this.webSocket.send(this.encoder.encode(frame), () => this.work());
  }

  close(reason: SocketCloseReason): void {
    if (this.isClosed) return;
    this.isClosed = true;
    this.waiting = [];
    this.webSocket.close(CLOSE_CODE, reason);
    this.line?.leave();
  }

  /** Drops a socket from which nothing has come since the last look, although it was asked to answer. */
  look(): void {
    if (this.readBytes === this.seenBytes && this.webSocket.bufferedAmount === 0) this.drop();
    this.seenBytes = this.readBytes;
    if (!this.isClosed) this.webSocket.ping();
  }

  /** Before anybody knows who it is, a socket sends no more than its first frame. */
  private readonly count = (part: Buffer): void => {
    this.readBytes += part.length;
    if (!this.line && this.readBytes > 2 * ACCOUNT_LIMITS.maxSubscribeFrameBytes) this.stream.destroy();
  };

  drop(): void {
    this.isClosed = true;
    this.webSocket.terminate();
    this.line?.leave();
  }

  /** Takes the frames in their order, and no faster than the client takes the answers. */
  private work(): void {
    while (this.waiting.length > 0 && !this.isClosed && this.webSocket.bufferedAmount < BUSY_BYTES) {
      this.take(this.waiting.shift()!);
    }
    if (this.isClosed) return;
    if (this.waiting.length > 0) this.webSocket.pause();
    else if (this.webSocket.isPaused) this.webSocket.resume();
  }

  private take(data: RawData): void {
    try {
      const frame = decode(data);
      if (!isVaultClientFrame(frame)) this.close("bad_request");
      else if (this.line) this.line.receive(frame);
      else if (frame.type === "ping") this.send({ type: "pong" });
      else if (frame.type === "file-sync-subscribe") {
        this.line = this.options.lines.open(this, frame);
        if (this.isClosed) this.line.leave();
        clearTimeout(this.idle);
        this.onSubscribed();
      } else this.close("bad_request");
    } catch (error) {
      if (!(error instanceof CallError)) this.options.onError(error);
      this.close(error instanceof CallError ? toReason(error) : "server_error");
    }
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

/** Several devices get the same news one after the other, which are written down once. */
class Encoder {
  private frame: VaultServerFrame | null = null;
  private text = "";

  encode(frame: VaultServerFrame): string {
    if (this.frame !== frame) this.text = JSON.stringify(frame);
    this.frame = frame;
    return this.text;
  }
}

const utf8 = new TextDecoder("utf-8", { fatal: true });

function decode(data: RawData): unknown {
  const bytes = Array.isArray(data) ? Buffer.concat(data) : data;
  try {
    return JSON.parse(utf8.decode(bytes));
  } catch {
    return undefined;
  }
}
