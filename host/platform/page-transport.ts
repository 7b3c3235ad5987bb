import type { BridgeTransport } from "../../shared/bridge/transport";
import { createDecoder, encodeMessage, type WireMessage } from "./wire";

/** The page waits while an array is sent. From this size on, it waits less for a blob. */
const SENT_AS_BLOB_BYTES = 1024 * 1024;

export interface PageTransport extends BridgeTransport {
  /** Whether anybody in the page hears a channel. */
  hears(channel: string): boolean;
}

/** The page's end of the socket to the host. It lives as long as the page. */
export function createPageTransport(address: string, platform: string): PageTransport {
  const waiting = new Map<number, { resolve: (value: unknown) => void; reject: (error: Error) => void }>();
  const listeners = new Map<string, Set<(...args: unknown[]) => void>>();
  const ports = new Map<number, MessagePort>();
  let queue: WireMessage[] = [];
  let lastId = 0;

  const socket = new WebSocket(address);
  socket.binaryType = "arraybuffer";

  const decoder = createDecoder((message) => {
    switch (message.kind) {
      case "reply":
        settle(message.id)?.resolve(message.value);
        break;
      case "failure":
        settle(message.id)?.reject(new Error(message.message));
        break;
      case "message":
        for (const listener of [...(listeners.get(message.channel) ?? [])]) report(() => listener(...message.args));
        break;
      case "port":
        ports.get(message.port)?.postMessage(message.data);
        break;
      case "close-port":
        ports.get(message.port)?.close();
        ports.delete(message.port);
        break;
    }
  }, fetchBytes);
  socket.onmessage = ({ data }) => {
    if (typeof data === "string") decoder.text(data);
    else decoder.binary(new Uint8Array(data as ArrayBuffer));
  };
  socket.onopen = () => {
    const early = queue;
    queue = [];
    for (const message of early) post(message);
  };
  socket.onclose = () => {
    for (const { reject } of waiting.values()) reject(new Error(CONNECTION_LOST));
    waiting.clear();
    for (const port of ports.values()) port.close();
    ports.clear();
  };

  function settle(id: number) {
    const call = waiting.get(id);
    waiting.delete(id);
    return call;
  }

  function post(message: WireMessage): void {
    if (socket.readyState === WebSocket.CONNECTING) {
      queue.push(message);
      return;
    }
    const { text, bytes } = encodeMessage(message);
    socket.send(text);
    const [first, ...more] = bytes as Uint8Array<ArrayBuffer>[];
    if (!first) return;
    const isSmall = more.length === 0 && first.byteLength < SENT_AS_BLOB_BYTES;
    socket.send(isSmall ? first : new Blob([first, ...more]));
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
    postPort(channel, message, port) {
      const id = ++lastId;
      ports.set(id, port);
      port.onmessage = ({ data }) => post({ kind: "port", port: id, data });
      port.addEventListener("close", () => {
        if (ports.delete(id)) post({ kind: "close-port", port: id });
      });
      post({ kind: "open-port", port: id, channel, message });
    },
  };
}

async function fetchBytes(address: string): Promise<Uint8Array<ArrayBuffer>> {
  const response = await fetch(address);
  if (!response.ok) throw new Error(CONNECTION_LOST);
  return new Uint8Array(await response.arrayBuffer());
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
