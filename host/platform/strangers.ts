import type { Server, Socket } from "node:net";

const MAX_STRANGERS = 64;
const PATIENCE_MS = 10_000;

/**
 * The connections to a local port that haven't shown yet who they are. Every program on the machine can open some, and
 * each takes one of the files that the system grants the host. So none stays for long, and of too many the oldest goes:
 * the window says at once who it is.
 */
export class Strangers {
  private readonly sockets = new Set<Socket>();

  constructor(server: Server) {
    server.on("connection", (socket) => this.add(socket));
  }

  /** Lets a connection stay. */
  admit(socket: Socket): void {
    this.sockets.delete(socket);
  }

  private add(socket: Socket): void {
    this.sockets.add(socket);
    const timer = setTimeout(() => this.turnAway(socket), PATIENCE_MS);
    socket.once("close", () => {
      clearTimeout(timer);
      this.sockets.delete(socket);
    });
    const [oldest] = this.sockets;
    if (oldest && this.sockets.size > MAX_STRANGERS) this.turnAway(oldest);
  }

  private turnAway(socket: Socket): void {
    if (this.sockets.delete(socket)) socket.destroy();
  }
}
