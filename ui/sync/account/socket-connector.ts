/** An open line to the server. It has one handler of each kind; a later one takes the place of the earlier. */
export interface SocketConnection {
  send(bytes: Uint8Array<ArrayBuffer>): Promise<void>;
  close(): Promise<void>;
  onMessage(handler: (message: string | Uint8Array) => void): void;
  onClose(handler: (reason: string) => void): void;
  /** Asks for a sign of life. */
  ping?(): void;
  /** Called for each sign of life, asked for or not. */
  onPong?(handler: () => void): void;
}

export interface SocketConnector {
  connect(address: string, access: string, options?: { readonly signal?: AbortSignal }): Promise<SocketConnection>;
}

const PING = new TextEncoder().encode(JSON.stringify({ type: "ping" }));

/** Opens sockets of the browser. It hides their own pings from the page, so that ours are frames like all others. */
export class WebSocketConnector implements SocketConnector {
  constructor(private readonly create: (address: string) => WebSocket = (address) => new WebSocket(address)) {}

  connect(
    address: string,
    _access = "",
    { signal }: { readonly signal?: AbortSignal } = {},
  ): Promise<SocketConnection> {
    return new Promise((resolve, reject) => {
      const aborted = () => signal?.reason ?? new DOMException("Connection aborted", "AbortError");
      if (signal?.aborted) return reject(aborted());
      const socket = this.create(address);
      socket.binaryType = "arraybuffer";
      const opening = new AbortController();
      const on = (type: string, listener: (event: Event) => void) =>
        socket.addEventListener(type, listener, { signal: opening.signal });
      const fail = (error: unknown) => {
        opening.abort();
        reject(error);
      };
      signal?.addEventListener(
        "abort",
        () => {
          fail(aborted());
          socket.close();
        },
        { signal: opening.signal },
      );
      on("close", (event) => fail(new Error(`WebSocket closed before opening: ${(event as CloseEvent).code}`)));
      on("error", () => fail(new Error(`WebSocket connection failed: ${address}`)));
      on("open", () => {
        opening.abort();
        resolve(new BrowserConnection(socket));
      });
    });
  }
}

class BrowserConnection implements SocketConnection {
  private takeMessage = (_message: string | Uint8Array) => {};
  private takeClose = (_reason: string) => {};
  private takePong = () => {};
  private given = 0;
  /** How much had left at the last ping. */
  private gone = 0;

  constructor(private readonly socket: WebSocket) {
    socket.onmessage = ({ data }: MessageEvent<ArrayBuffer | string>) => {
      this.takePong();
      this.takeMessage(typeof data === "string" ? data : new Uint8Array(data));
    };
    socket.onclose = ({ reason, code }) => this.takeClose(reason || `code ${code}`);
  }

  async send(bytes: Uint8Array<ArrayBuffer>): Promise<void> {
    if (this.socket.readyState !== WebSocket.OPEN) throw new Error("The line to the server is closed.");
    this.given += bytes.length;
    this.socket.send(bytes);
  }

  async close(): Promise<void> {
    this.socket.close();
  }

  onMessage(handler: (message: string | Uint8Array) => void): void {
    this.takeMessage = handler;
  }

  onClose(handler: (reason: string) => void): void {
    this.takeClose = handler;
  }

  onPong(handler: () => void): void {
    this.takePong = handler;
  }

  ping(): void {
    if (this.socket.readyState !== WebSocket.OPEN) return;
    const gone = this.given - this.socket.bufferedAmount;
    // A large file takes longer than a ping waits for its answer. That some of it has left is one, too.
    if (gone > this.gone) this.takePong();
    this.gone = gone;
    if (this.socket.bufferedAmount === 0) this.socket.send(PING);
  }
}
