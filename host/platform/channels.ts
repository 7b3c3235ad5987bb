import type { WebSocket } from "ws";
import { messageOf } from "../../shared/error-message";
import { APP_ORIGIN } from "./origin";
import type { ChannelEvent, ChannelHandler, HostChannels, HostPort, WindowContents } from "./ports";
import { RelayedPort } from "./relayed-port";
import { createDecoder, encodeMessage, type WireMessage } from "./wire";

type MessageListener = (event: ChannelEvent, ...args: unknown[]) => void;
type PortListener = (event: ChannelEvent, message: unknown, port: HostPort) => void;

/** The handlers of all channels. They stay while pages come and go. */
export class ChannelRegistry implements HostChannels {
  private readonly handlers = new Map<string, ChannelHandler>();
  private readonly listeners = new Map<string, Set<MessageListener>>();
  private readonly portListeners = new Map<string, Set<PortListener>>();

  handle(channel: string, handler: ChannelHandler): void {
    if (this.handlers.has(channel)) throw new Error(`The channel ${channel} already has a handler.`);
    this.handlers.set(channel, handler);
  }

  removeHandler(channel: string): void {
    this.handlers.delete(channel);
  }

  on(channel: string, listener: MessageListener): () => void {
    return add(this.listeners, channel, listener);
  }

  onPort(channel: string, listener: PortListener): () => void {
    return add(this.portListeners, channel, listener);
  }

  async call(event: ChannelEvent, channel: string, args: readonly unknown[]): Promise<unknown> {
    const handler = this.handlers.get(channel);
    if (!handler) throw new Error(`Nothing answers the channel ${channel}.`);
    return handler(event, ...args);
  }

  message(event: ChannelEvent, channel: string, args: readonly unknown[]): void {
    for (const listener of [...(this.listeners.get(channel) ?? [])]) listener(event, ...args);
  }

  /** Gives the port to its listeners; a port that nobody wants is closed. */
  port(event: ChannelEvent, channel: string, message: unknown, port: HostPort): void {
    const listeners = [...(this.portListeners.get(channel) ?? [])];
    if (listeners.length === 0) port.close();
    for (const listener of listeners) listener(event, message, port);
  }
}

function add<T>(all: Map<string, Set<T>>, channel: string, listener: T): () => void {
  const set = all.get(channel) ?? new Set();
  all.set(channel, set.add(listener));
  return () => set.delete(listener);
}

/** Holds bytes until the page has fetched them, once. */
export interface ByteStore {
  /** Gives the address of the bytes. */
  leave(bytes: readonly Uint8Array[]): string;
  /** The page that the bytes were for is gone. */
  clear(): void;
}

/** From a socket, the page takes these in one go, and answers nobody meanwhile. */
const FETCHED_FROM_BYTES = 512 * 1024;

/** The host's end of the sockets that one window's pages open, one after another. */
export class PageConnection implements WindowContents {
  private socket: WebSocket | null = null;
  private heard = new Set<string>();
  private destroyed = false;

  constructor(
    readonly id: number,
    private readonly registry: ChannelRegistry,
    private readonly store: ByteStore,
  ) {}

  send(channel: string, ...args: unknown[]): void {
    if (this.socket) post(this.socket, { kind: "message", channel, args });
  }

  hears(channel: string): boolean {
    return this.heard.has(channel);
  }

  isDestroyed(): boolean {
    return this.destroyed;
  }

  /** Takes the socket of the page that is now in the window; the previous page's is cut. */
  attach(socket: WebSocket): void {
    this.socket?.terminate();
    this.store.clear();
    this.socket = socket;
    const heard = new Set<string>();
    this.heard = heard;
    const ports = new Map<number, RelayedPort>();
    // Only the script injected into the window's top-level page knows the socket's address.
    const event: ChannelEvent = { sender: this, frame: { url: `${APP_ORIGIN}/`, isTopLevel: true } };

    const receive = (message: WireMessage) => {
      switch (message.kind) {
        case "call":
          this.registry.call(event, message.channel, message.args).then(
            (value) => post(socket, { kind: "reply", id: message.id, value }, this.leaveBytes),
            (error) => post(socket, { kind: "failure", id: message.id, message: messageOf(error) }),
          );
          break;
        case "message":
          this.registry.message(event, message.channel, message.args);
          break;
        case "hearing":
          if (message.on) heard.add(message.channel);
          else heard.delete(message.channel);
          break;
        case "open-port": {
          const port = new RelayedPort(
            (out) => post(socket, out),
            message.port,
            () => ports.delete(message.port),
          );
          ports.set(message.port, port);
          this.registry.port(event, message.channel, message.message, port);
          break;
        }
        case "port":
          ports.get(message.port)?.receive(message.data);
          break;
        case "close-port":
          ports.get(message.port)?.closed();
          break;
      }
    };
    const decoder = createDecoder(receive);
    socket.on("message", (data: Buffer<ArrayBuffer>, isBinary) => {
      if (isBinary) decoder.binary(data);
      else decoder.text(data.toString());
    });
    socket.on("error", () => socket.terminate());
    socket.on("close", () => {
      for (const port of [...ports.values()]) port.closed();
      if (this.socket !== socket) return;
      this.store.clear();
      this.socket = null;
      this.heard = new Set();
    });
  }

  /** Large contents are fetched by the page; small ones are quicker on the socket. */
  private readonly leaveBytes = (bytes: readonly Uint8Array[]): string | null => {
    const length = bytes.reduce((sum, part) => sum + part.byteLength, 0);
    return length >= FETCHED_FROM_BYTES ? this.store.leave(bytes) : null;
  };

  destroy(): void {
    this.destroyed = true;
    this.socket?.terminate();
  }
}

function post(socket: WebSocket, message: WireMessage, leave?: (bytes: readonly Uint8Array[]) => string | null): void {
  if (socket.readyState !== socket.OPEN) return;
  const { text, bytes } = encodeMessage(message, leave);
  socket.send(text);
  if (bytes.length > 0) socket.send(bytes.length === 1 ? bytes[0]! : Buffer.concat(bytes));
}
