/*
 * Carries one port over a shared channel: outgoing data gets the port's number and goes to `post`,
 * incoming data reaches the listeners through `receive`. `close` tells the other end and then runs
 * `closed`, which on its own sends nothing.
 */
import type { BridgePort } from "../../shared/bridge/transport";

/** What passes between the two ends of a port. */
export type PortMessage =
  | { readonly kind: "port"; readonly port: number; readonly data?: unknown }
  | { readonly kind: "close-port"; readonly port: number };

/** One end of a port whose messages travel with others, told apart by a number. */
export class RelayedPort implements BridgePort {
  private readonly messageListeners = new Set<(message: unknown) => void>();
  private readonly closeListeners = new Set<() => void>();
  /** What arrived before anybody listened. */
  private early: unknown[] = [];
  private open = true;

  constructor(
    private readonly post: (message: PortMessage) => void,
    private readonly id: number,
    private readonly forget: () => void,
  ) {}

  postMessage(data: unknown): void {
    if (this.open) this.post({ kind: "port", port: this.id, data });
  }

  onMessage(listener: (message: unknown) => void): () => void {
    this.messageListeners.add(listener);
    // `splice` empties the queue before delivery, so the first listener gets the backlog in order
    // and later ones none of it.
    for (const message of this.early.splice(0)) listener(message);
    return () => this.messageListeners.delete(listener);
  }

  onClose(listener: () => void): () => void {
    if (!this.open) listener();
    this.closeListeners.add(listener);
    return () => this.closeListeners.delete(listener);
  }

  close(): void {
    if (!this.open) return;
    this.post({ kind: "close-port", port: this.id });
    this.closed();
  }

  receive(message: unknown): void {
    if (this.messageListeners.size === 0) this.early.push(message);
    for (const listener of [...this.messageListeners]) listener(message);
  }

  closed(): void {
    if (!this.open) return;
    // Set before the callbacks, so a listener that calls `close` again posts nothing and `forget`
    // runs only once.
    this.open = false;
    this.forget();
    for (const listener of [...this.closeListeners]) listener();
  }
}
