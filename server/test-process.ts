/*
 * Runs the server as a child process with a temporary folder, and learns its address from what it
 * prints. Start makes the folder and the first process; end stops a process, and restart brings up
 * another on the same folder and port; remove ends it for good and deletes the folder.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, rm } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { createInterface } from "node:readline";

/** A server as people start it, in a process of its own, which may be killed and started again. */
export class ServerProcess {
  address = "";
  private child: ChildProcess | null = null;
  /**
   * Port 0 lets the system choose. The port it chose replaces this after the first start, so later
   * starts ask for that one.
   */
  private port = "0";

  private constructor(readonly folder: string) {}

  static async start(): Promise<ServerProcess> {
    const server = new ServerProcess(await mkdtemp(path.join(os.tmpdir(), "quimbel-server-")));
    await server.restart();
    return server;
  }

  /** Starts at the same address as before. */
  async restart(): Promise<void> {
    const env = { ...process.env, QUIMBEL_SERVER_FOLDER: this.folder, QUIMBEL_SERVER_PORT: this.port };
    const program = ["--import", "./test/end-with-driver.mjs", "scripts/run.mjs", "server"];
    const child = spawn(process.execPath, program, { env, stdio: ["pipe", "pipe", "inherit"] });
    this.child = child;
    for await (const line of createInterface({ input: child.stdout })) {
      const address = /^Its address is (\S+)$/.exec(line)?.[1];
      if (address === undefined) continue;
      this.address = address;
      this.port = new URL(address).port;
      return;
    }
    throw new Error("The server didn't start.");
  }

  /** Resolves once the process is gone. */
  async end(signal: NodeJS.Signals): Promise<void> {
    const { child } = this;
    this.child = null;
    if (!child || child.exitCode !== null) return;
    // Listens before the signal goes out, so the exit can't be missed.
    const gone = once(child, "exit");
    child.kill(signal);
    await gone;
  }

  async remove(): Promise<void> {
    await this.end("SIGKILL");
    await rm(this.folder, { recursive: true, force: true });
  }
}
