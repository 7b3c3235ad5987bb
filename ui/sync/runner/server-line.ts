import type { SocketCloseReason } from "../../../shared/account/codes";
import { createSyncTransport, type OutgoingMessage, type SyncTransport } from "../account/sync-transport";
import type { SyncRunnerOptions } from "./sync-runner";

/** Why the server ends a line for good, as people are told. All else passes by itself. */
type Refusals = Partial<Readonly<Record<SocketCloseReason, string>>>;

const REFUSALS: Refusals = {
  waitlist_pending: "Your account still waits to be let in.",
  bad_request: "The account server speaks another version of Quimbel. Update Quimbel, or the server.",
};

export type LineState =
  | { readonly kind: "connecting" | "open" }
  | { readonly kind: "offline"; readonly since: number }
  | { readonly kind: "refused"; readonly error: string; readonly errorCode: string };

export interface ServerLineOptions<Frame>
  extends Pick<SyncRunnerOptions, "network" | "serverUrl" | "session" | "client"> {
  isFrame(value: unknown): value is Frame;
  /** Reasons of this kind of line besides those that every line has. */
  readonly refusals: Refusals;
  /** What goes first over each new line. */
  buildSubscribe(accountSessionToken: string): Promise<readonly object[]>;
  onFrame(frame: Frame): void;
  onState(state: LineState): void;
  now(): number;
}

/** The line of one vault or share to the account server, for as long as its sync runs. */
export class ServerLine<Frame = unknown> {
  private readonly transport: SyncTransport;
  private current: LineState = { kind: "connecting" };

  constructor(private readonly options: ServerLineOptions<Frame>) {
    const { network, serverUrl, now } = options;
    this.transport = createSyncTransport({
      connector: network,
      serverUrl,
      buildSubscribe: () => this.subscribe(),
      onStateChange: (state) => {
        const { current } = this;
        if (state !== "reconnecting" || current.kind === "refused") return;
        // Also of a line over which the server has said nothing yet: whoever has asked something over it would wait on.
        this.enter(current.kind === "offline" ? current : { kind: "offline", since: now() });
      },
      onMessage: (frame) => this.receive(frame),
      onDrop: (reason) => this.dropped(reason),
      onError: (error) => console.warn("[sync] the line to the server failed", error),
    });
  }

  get state(): LineState {
    return this.current;
  }

  send(message: OutgoingMessage): Promise<void> {
    return this.transport.send(message);
  }

  suspend(): void {
    this.transport.suspend();
  }

  resume(): void {
    this.transport.resume();
  }

  close(): void {
    this.transport.close();
  }

  private async subscribe(): Promise<readonly object[]> {
    const { session, buildSubscribe } = this.options;
    return buildSubscribe(await session.requireValidSession());
  }

  private receive(frame: unknown): void {
    if (!this.options.isFrame(frame)) throw new TypeError("The server sent a frame that nobody knows.");
    // Whatever it says, it has let us in.
    if (this.current.kind !== "open") this.enter({ kind: "open" });
    this.options.onFrame(frame);
  }

  private dropped(reason: string): void {
    const { session, client } = this.options;
    // A password was changed elsewhere, or the clock was. The call finds out, and signs this device out if need be.
    if (reason === "session_invalid") session.withSession((token) => client.me(token)).catch(() => {});
    const refusals = { ...REFUSALS, ...this.options.refusals };
    const error = Object.hasOwn(refusals, reason) ? refusals[reason as SocketCloseReason]! : null;
    if (error !== null) this.enter({ kind: "refused", error, errorCode: reason });
  }

  private enter(state: LineState): void {
    this.current = state;
    this.options.onState(state);
  }
}
