import { type ChildProcess, spawn } from "node:child_process";
import type { Readable, Writable } from "node:stream";

/** In characters. */
const MAX_SAID = 4000;
const MAX_LINES = 6;

export interface BrowserExit {
  readonly code: number | null;
  readonly signal: NodeJS.Signals | null;
  /** Why the browser could not be started at all. */
  readonly error?: Error;
}

type Params = Record<string, unknown>;
// biome-ignore lint/suspicious/noExplicitAny: the protocol's answers are typed where they are read.
type Answer = any;
export type BrowserEventListener = (params: Answer, sessionId: string | undefined) => void;

/**
 * A browser process and the private pipe through which it is driven: messages of JSON, each ended by a zero
 * byte. The browser ends by itself when its host is gone, since the pipe then closes.
 */
export class BrowserPipe {
  readonly exited: Promise<BrowserExit>;
  readonly pid: number | undefined;
  private readonly process: ChildProcess;
  private readonly waiting = new Map<
    number,
    { method: string; resolve: (answer: Answer) => void; reject: (error: Error) => void }
  >();
  private readonly listeners = new Map<string, Set<BrowserEventListener>>();
  private parts: Buffer[] = [];
  private lastId = 0;
  private gone = false;
  /** The end of what it has written for whoever started it. */
  private said = "";

  constructor(executable: string, args: readonly string[], env: NodeJS.ProcessEnv) {
    this.process = spawn(executable, ["--remote-debugging-pipe", ...args], {
      env,
      // Ctrl+C in a terminal reaches a whole process group, and the window must not go before it has saved.
      detached: true,
      stdio: ["ignore", "ignore", "pipe", "pipe", "pipe"],
    });
    this.process.stderr?.setEncoding("utf8").on("data", (text: string) => {
      this.said = (this.said + text).slice(-MAX_SAID);
    });
    this.pid = this.process.pid;
    const reader = this.process.stdio[4] as Readable;
    // Once the browser is gone both ends report errors that its exit already tells.
    reader.on("error", () => {});
    this.writer.on("error", () => {});
    reader.on("data", (chunk: Buffer) => this.receive(chunk));
    this.exited = new Promise((resolve) => {
      const end = (exit: BrowserExit) => {
        if (this.gone) return;
        this.gone = true;
        for (const { reject } of this.waiting.values()) reject(this.endedError());
        this.waiting.clear();
        resolve(exit);
      };
      this.process.once("exit", (code, signal) => end({ code, signal }));
      this.process.once("error", (error) => end({ code: null, signal: null, error }));
    });
  }

  get hasEnded(): boolean {
    return this.gone;
  }

  send(method: string, params: Params = {}, sessionId?: string): Promise<Answer> {
    if (this.gone) return Promise.reject(this.endedError());
    const id = ++this.lastId;
    return new Promise((resolve, reject) => {
      this.waiting.set(id, { method, resolve, reject });
      this.writer.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    });
  }

  on(event: string, listener: BrowserEventListener): () => void {
    const set = this.listeners.get(event) ?? new Set();
    this.listeners.set(event, set.add(listener));
    return () => set.delete(listener);
  }

  kill(signal: NodeJS.Signals = "SIGTERM"): void {
    this.process.kill(signal);
  }

  private endedError(): Error {
    // Each begins with numbers and with the place in the browser's sources.
    const lines = this.said
      .trim()
      .replaceAll(/^\[[^\]\s]*\] /gm, "")
      .split("\n")
      .slice(-MAX_LINES);
    return new Error(["The browser has ended.", ...lines].join("\n").trim());
  }

  private get writer(): Writable {
    return this.process.stdio[3] as Writable;
  }

  private receive(chunk: Buffer): void {
    let from = 0;
    for (let end = chunk.indexOf(0); end !== -1; end = chunk.indexOf(0, from)) {
      this.parts.push(chunk.subarray(from, end));
      const text = Buffer.concat(this.parts).toString();
      this.parts = [];
      from = end + 1;
      this.handle(JSON.parse(text));
    }
    if (from < chunk.length) this.parts.push(chunk.subarray(from));
  }

  private handle(message: {
    id?: number;
    method?: string;
    params?: Params;
    sessionId?: string;
    result?: unknown;
    error?: { message: string };
  }): void {
    if (message.id !== undefined) {
      const call = this.waiting.get(message.id);
      this.waiting.delete(message.id);
      if (message.error) call?.reject(new Error(`${call.method}: ${message.error.message}`));
      else call?.resolve(message.result);
      return;
    }
    for (const listener of [...(this.listeners.get(message.method ?? "") ?? [])]) {
      listener(message.params, message.sessionId);
    }
  }
}
