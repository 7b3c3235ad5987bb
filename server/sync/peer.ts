import type { SocketCloseReason } from "../../shared/account/codes";

/** The other end of a line: a socket, or a device in the same process. */
export interface Peer<Frame> {
  send(frame: Frame): void;
  /** Nothing goes out or comes in any more. */
  close(reason: SocketCloseReason): void;
}

/** When work is done. In a test everything happens at once. */
export interface Turns {
  /** Once what has arrived by now is taken in. */
  soon(work: () => void): void;
  /** Step by step, while others get their turns. */
  through(steps: Iterable<unknown>): void;
}
