/** One end of a way of its own between the window and the host, for as long as neither closes it. */
export interface BridgePort {
  postMessage(message: unknown): void;
  onMessage(listener: (message: unknown) => void): () => void;
  /** Also tells who asks when the port is closed already. */
  onClose(listener: () => void): () => void;
  close(): void;
}

/**
 * What carries the named channels between the window and the host. Arguments and replies are plain
 * values: JSON with `Uint8Array` allowed anywhere inside. `undefined` members vanish as in JSON.
 */
export interface BridgeTransport {
  /** The host's operating system, as Node names it ("linux", "darwin", "win32"). */
  readonly platform: string;
  /** Sends a request and gives the host's reply; a failure on the host rejects with its message. */
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  /** Sends a message that gets no reply. */
  send(channel: string, ...args: unknown[]): void;
  /** Hears what the host pushes on a channel; the answer removes the listener. */
  on(channel: string, listener: (...args: unknown[]) => void): () => void;
  /** Sends a message together with a port, and gives this side's end of it. */
  openPort(channel: string, message: unknown): BridgePort;
}
