import type { SocketCloseReason } from "../../shared/account/codes";
import type { Caller } from "../accounts/accounts";

/** The other end of a line: a socket, or a device in the same process. */
export interface Peer<Frame> {
  /** `onSent` is called once the frame has left, so that no more is made than the other end reads. */
  send(frame: Frame, onSent?: () => void): void;
  /** Nothing goes out or comes in any more. */
  close(reason: SocketCloseReason): void;
}

/** This end: what a device is at work on. */
export interface Line {
  readonly caller: Caller;
  /** Takes whatever a device sends. */
  receive(frame: unknown): void;
  /** The other end is gone. */
  leave(): void;
}

/** When work is done. In a test everything happens at once. */
export interface Turns {
  /** Once what has arrived by now is taken in. */
  soon(work: () => void): void;
  /** Step by step, while others get their turns. `onFailure` is for whoever waits for what they come to. */
  through(steps: Iterable<unknown>, onFailure: () => void): void;
}
