import type { BridgeTransport } from "../../shared/bridge/transport";
import { Slices } from "../../shared/slices";
import { RelayedPort } from "./relayed-port";
import { createDecoder, encodeMessage, joinList, type WireMessage } from "./wire";

/** The page waits while bytes are copied, so it sends and takes many of them in parts. */
const PART_BYTES = 256 * 1024;

type SocketFrame = string | Uint8Array<ArrayBuffer>;

export interface PageTransport extends BridgeTransport {
  /** Whether anybody in the page hears a channel. */
  hears(channel: string): boolean;
}

/** The page's end of the socket to the host. It lives as long as the page. */
export function createPageTransport(address: string, platform: string): PageTransport {
  const waiting = new Map<number, { resolve: (value: unknown) => void; reject: (error: Error) => void }>();
  const listeners = new Map<string, Set<(...args: unknown[]) => void>>();
  const ports = new Map<number, RelayedPort>();
  /** What waits for the socket to open, or for the large message before it. */
  const frames: SocketFrame[] = [];
  let isSending = false;
  let lastId = 0;

  const socket = new WebSocket(address);
  socket.binaryType = "arraybuffer";

  const decoder = createDecoder((message) => {
    switch (message.kind) {
      case "reply":
        settle(message.id)?.resolve(message.value);
        break;
      case "list-reply":
        settle(message.id)?.resolve(joinList(message));
        break;
      case "failure":
        settle(message.id)?.reject(new Error(message.message));
        break;
      case "message":
        for (const listener of [...(listeners.get(message.channel) ?? [])]) report(() => listener(...message.args));
        break;
      case "port":
        report(() => ports.get(message.port)?.receive(message.data));
        break;
      case "close-port":
        report(() => ports.get(message.port)?.closed());
        break;
    }
  }, fetchBytes);
  socket.onmessage = ({ data }) => {
    if (typeof data === "string") decoder.text(data);
    else decoder.binary(new Uint8Array(data as ArrayBuffer));
  };
  socket.onopen = () => void sendFrames();
  socket.onclose = () => {
    for (const { reject } of waiting.values()) reject(new Error(CONNECTION_LOST));
    waiting.clear();
    for (const port of [...ports.values()]) report(() => port.closed());
  };

  function settle(id: number) {
    const call = waiting.get(id);
    waiting.delete(id);
    return call;
  }

  function post(message: WireMessage): void {
    const { text, bytes } = encodeMessage(message);
    frames.push(text, ...partsOf(bytes as readonly Uint8Array<ArrayBuffer>[]));
    if (socket.readyState !== WebSocket.CONNECTING) void sendFrames();
  }

  /** Sends at once, unless that takes long. */
  async function sendFrames(): Promise<void> {
    if (isSending) return;
    isSending = true;
    let slices: Slices | null = null;
    try {
      for (let frame = frames.shift(); frame !== undefined; frame = frames.shift()) {
        socket.send(frame);
        if (frames.length === 0) continue;
        slices ??= new Slices();
        if (slices.due()) await slices.rest();
      }
    } finally {
      isSending = false;
    }
  }

  return {
    platform,
    invoke(channel, ...args) {
      if (socket.readyState > WebSocket.OPEN) return Promise.reject(new Error(CONNECTION_LOST));
      const id = ++lastId;
      return new Promise((resolve, reject) => {
        waiting.set(id, { resolve, reject });
        post({ kind: "call", id, channel, args });
      });
    },
    send(channel, ...args) {
      post({ kind: "message", channel, args });
    },
    on(channel, listener) {
      // A wrapper for each registration, so that the same function can listen twice.
      const entry = (...args: unknown[]) => listener(...args);
      const set = listeners.get(channel) ?? new Set();
      if (set.size === 0) post({ kind: "hearing", channel, on: true });
      listeners.set(channel, set.add(entry));
      return () => {
        if (set.delete(entry) && set.size === 0) post({ kind: "hearing", channel, on: false });
      };
    },
    hears: (channel) => (listeners.get(channel)?.size ?? 0) > 0,
    openPort(channel, message) {
      const id = ++lastId;
      const port = new RelayedPort(post, id, () => ports.delete(id));
      if (socket.readyState > WebSocket.OPEN) {
        port.closed();
        return port;
      }
      ports.set(id, port);
      post({ kind: "open-port", port: id, channel, message });
      return port;
    },
  };
}

function partsOf(arrays: readonly Uint8Array<ArrayBuffer>[]): Uint8Array<ArrayBuffer>[] {
  const parts = arrays.flatMap((bytes) =>
    Array.from({ length: Math.ceil(bytes.length / PART_BYTES) }, (_, part) =>
      bytes.subarray(part * PART_BYTES, (part + 1) * PART_BYTES),
    ),
  );
  // The host waits for a frame also when all arrays are empty.
  return parts.length > 0 ? parts : arrays.slice(0, 1);
}

async function fetchBytes(address: string): Promise<Uint8Array<ArrayBuffer>> {
  const response = await fetch(address);
  if (!response.ok || !response.body) throw new Error(CONNECTION_LOST);
  const reader = response.body.getReader({ mode: "byob" });
  const slices = new Slices();
  let buffer = new ArrayBuffer(Number(response.headers.get("Content-Length")));
  for (let at = 0; at < buffer.byteLength; ) {
    // Every read takes the buffer away and gives it back.
    const { value, done } = await reader.read(new Uint8Array(buffer, at, Math.min(PART_BYTES, buffer.byteLength - at)));
    if (done) throw new Error(CONNECTION_LOST);
    buffer = value.buffer;
    at += value.byteLength;
    if (slices.due()) await slices.rest();
  }
  return new Uint8Array(buffer);
}

const CONNECTION_LOST = "The connection to the application's host process is lost.";

/** One listener's fault must not keep the message from the others. */
function report(run: () => void): void {
  try {
    run();
  } catch (error) {
    reportError(error);
  }
}
