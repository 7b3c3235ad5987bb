/*
 * Joins a client to a server in the same process, without a network. The first frame that isn't a
 * ping opens a device on the server, and its type chooses between the two kinds of line; later
 * frames go to that device. What the server sends comes back through the handlers in a later turn
 * of the event loop.
 */
import type { TestCore } from "../server/test-core";
import type { SocketConnection, SocketConnector } from "../ui/sync/account/socket-connector";

/** Lines to the vaults and shares of a server in this process, with frames as bytes. */
export function shareLinesOf(core: TestCore): SocketConnector {
  return { connect: async () => new ShareLine(core) };
}

class ShareLine implements SocketConnection {
  private receive = (_bytes: Uint8Array) => {};
  private end = (_reason: string) => {};
  private device: { receive(frame: unknown): void; leave(): void } | null = null;

  constructor(private readonly core: TestCore) {}

  async send(bytes: Uint8Array): Promise<void> {
    const frame = JSON.parse(new TextDecoder().decode(bytes));
    if (frame.type === "ping") return;
    if (this.device) return this.device.receive(frame);
    const send = (news: object, onSent?: () => void) => {
      // By then `open` has returned and `device` is set, so a handler that answers at once reaches
      // it instead of opening another.
      setImmediate(() => this.receive(new TextEncoder().encode(JSON.stringify(news))));
      onSent?.();
    };
    const close = (reason: string) => void setImmediate(() => this.end(reason));
    const { lines, shareLines } = this.core;
    this.device = (frame.type === "file-sync-subscribe" ? lines : shareLines).open({ send, close }, frame);
  }

  async close(): Promise<void> {
    this.device?.leave();
  }

  onMessage(handler: (bytes: Uint8Array) => void): void {
    this.receive = handler;
  }

  onClose(handler: (reason: string) => void): void {
    this.end = handler;
  }
}
