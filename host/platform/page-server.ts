import { randomBytes, randomUUID, timingSafeEqual } from "node:crypto";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import type { WebSocket, WebSocketServer } from "ws";
import type { ByteStore } from "./channels";
import { APP_ORIGIN, BROWSER_HOST, BROWSER_ORIGIN } from "./origin";
import type { SchemeHandler } from "./ports";
import { Strangers } from "./strangers";

/** The one address that answers without the secret; it only ever leads to the application's start. */
export const ENTRY_PATH = "/?start";
const BRIDGE_PATH = "/bridge";
const BYTES_PATH = "/bridge/bytes/";
const COOKIE = "quimbel";
const MAX_MESSAGE_BYTES = 2 ** 31 - 1;

export interface PageServer {
  readonly port: number;
  /** The cookie that opens the application's pages; only the window gets it. */
  readonly cookie: { readonly name: string; readonly value: string };
  /** What the injected script must show to open the bridge's socket. */
  readonly bridgeAddress: string;
  /** Gets ready for the page's socket. */
  prepareSockets(): void;
  /** Bytes too large for the bridge's socket. */
  readonly bytes: ByteStore;
  /** Makes the next window wait at `ENTRY_PATH` until it may enter. */
  closeEntry(): void;
  /** Lets the window go on to `url`. */
  openEntry(url: string): void;
  setHandler(handler: SchemeHandler): void;
  onSocket(listener: (socket: WebSocket) => void): void;
  close(): void;
}

/**
 * Serves the application's pages and the bridge's socket on the loopback interface. Every other program on
 * the machine can reach the port, so nothing is answered without the secret cookie and the exact host name.
 */
export async function startPageServer(): Promise<PageServer> {
  const secret = randomBytes(32).toString("base64url");
  const ticket = randomBytes(32).toString("base64url");
  let handler: SchemeHandler = async () => new Response("Not ready", { status: 503 });
  let openEntry: (url: string) => void = () => {};
  let entry: Promise<string>;
  const closeEntry = () => {
    entry = new Promise((resolve) => {
      openEntry = resolve;
    });
  };
  closeEntry();

  const server = createServer(async (request, response) => {
    if (!isForUs(request)) return refuse(response, 403);
    if (!hasSecret(request, secret)) {
      if (request.method !== "GET" || request.url !== ENTRY_PATH) return refuse(response, 403);
      // Perhaps the window, which may have to wait for the host.
      strangers.admit(request.socket);
      const headers = { Location: await entry, "Cache-Control": "no-store", Connection: "close" };
      response.writeHead(303, headers).end();
      return;
    }
    strangers.admit(request.socket);
    try {
      if (request.url?.startsWith(BYTES_PATH)) answerBytes(response, takeBytes(request.url));
      else await answer(request, response, handler);
    } catch {
      if (!response.headersSent) refuse(response, 500);
      else response.destroy();
    }
  });
  const strangers = new Strangers(server);

  const left = new Map<string, readonly Uint8Array[]>();
  function takeBytes(address: string): readonly Uint8Array[] | undefined {
    const bytes = left.get(address);
    left.delete(address);
    return bytes;
  }

  // Loaded while the browser starts, since that is what the user waits for.
  let sockets: Promise<WebSocketServer> | null = null;
  const loadSockets = async () => {
    const { WebSocketServer } = await import("ws");
    return new WebSocketServer({ noServer: true, maxPayload: MAX_MESSAGE_BYTES, perMessageDeflate: false });
  };
  let onSocket: (socket: WebSocket) => void = (socket) => socket.terminate();
  server.on("upgrade", async (request, socket, head) => {
    // Node leaves these sockets to us. Whoever breaks off would otherwise end the host.
    socket.on("error", () => socket.destroy());
    const allowed =
      isForUs(request) &&
      hasSecret(request, secret) &&
      request.headers.origin === BROWSER_ORIGIN &&
      sameText(request.url ?? "", `${BRIDGE_PATH}?${ticket}`);
    if (!allowed) {
      socket.end("HTTP/1.1 403 Forbidden\r\nConnection: close\r\n\r\n");
      return;
    }
    strangers.admit(request.socket);
    sockets ??= loadSockets();
    (await sockets).handleUpgrade(request, socket, head, (webSocket) => onSocket(webSocket));
  });

  await new Promise<void>((resolve, reject) => {
    server.once("error", reject);
    server.listen(0, "127.0.0.1", resolve);
  });

  return {
    port: (server.address() as AddressInfo).port,
    cookie: { name: COOKIE, value: secret },
    bridgeAddress: `${BROWSER_ORIGIN.replace("http", "ws")}${BRIDGE_PATH}?${ticket}`,
    bytes: {
      leave(bytes) {
        const address = BYTES_PATH + randomUUID();
        left.set(address, bytes);
        return address;
      },
      clear: () => left.clear(),
    },
    prepareSockets() {
      sockets ??= loadSockets();
    },
    closeEntry,
    openEntry: (url) => openEntry(url),
    setHandler(next) {
      handler = next;
    },
    onSocket(listener) {
      onSocket = listener;
    },
    close() {
      sockets?.then(({ clients }) => {
        for (const client of clients) client.terminate();
      });
      server.closeAllConnections();
      server.close();
    },
  };
}

async function answer(request: IncomingMessage, response: ServerResponse, handler: SchemeHandler): Promise<void> {
  // The address goes to the handler as it was sent: parsing it here would hide a path that climbs out.
  const reply = await handler({ method: request.method ?? "GET", url: APP_ORIGIN + (request.url ?? "/") });
  response.writeHead(reply.status, Object.fromEntries(reply.headers));
  response.end(new Uint8Array(await reply.arrayBuffer()));
}

function answerBytes(response: ServerResponse, bytes: readonly Uint8Array[] | undefined): void {
  if (!bytes) {
    refuse(response, 404);
    return;
  }
  const length = bytes.reduce((sum, part) => sum + part.byteLength, 0);
  // Kept in no cache: it would cost more than the transfer, and leave contents on the disk.
  response.writeHead(200, { "Content-Length": length, "Cache-Control": "no-store" });
  for (const part of bytes) response.write(part);
  response.end();
}

function refuse(response: ServerResponse, status: number): void {
  response.writeHead(status, { "Cache-Control": "no-store" }).end();
}

/** A page elsewhere can point a name of its own at this port; its requests carry that name. */
function isForUs(request: IncomingMessage): boolean {
  return request.headers.host === BROWSER_HOST;
}

function hasSecret(request: IncomingMessage, secret: string): boolean {
  const cookies = (request.headers.cookie ?? "").split("; ");
  return cookies.some((cookie) => sameText(cookie, `${COOKIE}=${secret}`));
}

function sameText(given: string, expected: string): boolean {
  const a = Buffer.from(given);
  const b = Buffer.from(expected);
  return a.length === b.length && timingSafeEqual(a, b);
}
