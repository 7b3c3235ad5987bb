import type { IncomingMessage } from "node:http";
import type { Duplex } from "node:stream";
import { WebSocketServer } from "ws";
import { ACCOUNT_LIMITS } from "../../shared/account/limits";
import { FairTurns } from "./fair-turns";
import { FrameEncoder } from "./frame-text";
import { type OpenLine, SyncSocket } from "./sync-socket";

/** Sockets of one address that haven't said yet what they are for. */
const MAX_NEW_SOCKETS = 50;
/** What is kept in memory for all sockets. Beyond it the one with the most goes. */
const MAX_HELD_BYTES = 1024 ** 3;
/** How often sockets whose other end has vanished are looked for. Proxies end lines that are silent for a minute. */
const LOOK_MS = 45_000;
const GOODBYE_MS = 1000;

export interface SocketsOptions {
  readonly openLine: OpenLine;
  /** Told of what must not happen. */
  onError(error: unknown): void;
}

/** The sockets of all devices, which share the server's time and memory. */
export class SyncSockets {
  private readonly server = new WebSocketServer({ noServer: true, maxPayload: ACCOUNT_LIMITS.maxFrameBytes });
  private readonly turns = new FairTurns();
  private readonly encoder = new FrameEncoder();
  private readonly sockets = new Set<SyncSocket>();
  /** How many new ones there are from each address. */
  private readonly newFrom = new Map<string, number>();
  private heldBytes = 0;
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
    const settle = once(() => {
      const left = this.newFrom.get(from)! - 1;
      if (left > 0) this.newFrom.set(from, left);
      else this.newFrom.delete(from);
    });
    stream.once("close", settle);
    this.server.handleUpgrade(request, stream, head, (webSocket) => {
      const { openLine, onError } = this.options;
      const { turns, encoder } = this;
      const hold = (bytes: number) => this.hold(bytes);
      const context = { openLine, turns, encoder, hold, onSubscribed: settle, onError };
      const socket = new SyncSocket(webSocket, stream, from, context);
      this.sockets.add(socket);
      webSocket.once("close", () => this.sockets.delete(socket));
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

  private hold(bytes: number): void {
    this.heldBytes += bytes;
    if (bytes <= 0 || this.heldBytes <= MAX_HELD_BYTES) return;
    const [largest] = [...this.sockets].sort((a, b) => b.held - a.held);
    largest?.drop();
  }
}

function once(work: () => void): () => void {
  let isDone = false;
  return () => {
    if (!isDone) work();
    isDone = true;
  };
}
