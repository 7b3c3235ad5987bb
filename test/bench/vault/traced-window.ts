/*
 * Starts the built application as a process of its own and drives its window over the browser's
 * debugging protocol. Every request goes through send, which pairs it with its answer by number;
 * hear receives all messages and sorts answers from trace events. On top of that, run calls a
 * function in the page, and tasksDuring records a trace around some work. Callers get a window
 * from open and have to close it, or the process stays.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import WebSocket from "ws";
import { testEnvironment } from "../../../host/platform/testing";

type Fields = Readonly<Record<string, unknown>>;

interface TraceEvent {
  readonly name: string;
  readonly pid: number;
  readonly tid: number;
  /** How long it computed, in microseconds: what it waited for a busy machine doesn't count. */
  readonly tdur?: number;
  /** How long it took. Some machines count more computing time than that. */
  readonly dur?: number;
}

const MARK = "measured page";

/** The real application's window, without the tests' driver: that would change what is measured. */
export class TracedWindow {
  /**
   * The resolvers of requests still under way, by number. hear removes each once its answer is
   * there.
   */
  private readonly answers = new Map<number, (answer: Fields) => void>();
  private readonly ended: Promise<unknown>;
  private trace: TraceEvent[] = [];
  /**
   * Ends the wait of the current tasksDuring, which puts its own resolver here.
   */
  private traced: () => void = () => {};
  private calls = 0;

  private constructor(
    private readonly host: ChildProcess,
    private readonly socket: WebSocket,
  ) {
    // Listening from the start means that close can't miss an exit that came before it.
    this.ended = once(host, "exit");
    socket.on("message", (data) => this.hear(JSON.parse(String(data))));
  }

  static async open(vault: string, userData: string): Promise<TracedWindow> {
    // Written before the process starts, so that it finds its vault chosen.
    await writeFile(path.join(userData, "vault-selection.json"), JSON.stringify({ version: 1, root: vault }));
    const env = { ...testEnvironment, QUIMBEL_USER_DATA: userData };
    const host = spawn(process.execPath, ["build/host/main.mjs"], { env, stdio: ["ignore", "pipe", "ignore"] });
    try {
      // Waits for a line that says ready. Once that has come, the rejection of a later exit
      // changes nothing.
      await new Promise((resolve, reject) => {
        host.stdout.on("data", (chunk) => /^ready$/m.test(String(chunk)) && resolve(null));
        host.once("exit", () => reject(new Error("The host has ended.")));
      });
      // The browser writes its port to the first line of this file.
      const [port] = (await readFile(path.join(userData, "browser/DevToolsActivePort"), "utf8")).split("\n");
      const targets = (await (await fetch(`http://127.0.0.1:${port}/json`)).json()) as Record<string, string>[];
      const address = targets.find(({ type }) => type === "page")!["webSocketDebuggerUrl"]!;
      // 0 lifts the size limit of a message, as trace data can be large.
      const socket = new WebSocket(address, { maxPayload: 0 });
      await once(socket, "open");
      return new TracedWindow(host, socket);
    } catch (error) {
      // No window is returned to close, so the process has to be ended here.
      host.kill("SIGTERM");
      throw error;
    }
  }

  /** Asks the browser. */
  async send(method: string, params: Fields = {}): Promise<Fields> {
    const id = ++this.calls;
    // The resolver is in place before the request leaves, so no answer can come too early.
    const answer = new Promise<Fields>((resolve) => this.answers.set(id, resolve));
    this.socket.send(JSON.stringify({ id, method, params }));
    const { result, error } = await answer;
    if (error) throw new Error(`${method}: ${JSON.stringify(error)}`);
    return result as Fields;
  }

  /** Runs a function in the page, which sees nothing but what it is given. */
  async run<Given, Result>(work: (given: Given) => Result, given: Given): Promise<Awaited<Result>> {
    // The function travels as its source text, so it can't use imports or variables around it, and
    // what it is given has to survive JSON.
    const expression = `(${work})(${JSON.stringify(given)})`;
    const { result, exceptionDetails } = (await this.send("Runtime.evaluate", {
      expression,
      awaitPromise: true,
      returnByValue: true,
    })) as { result: { value: Awaited<Result> }; exceptionDetails?: unknown };
    if (exceptionDetails) throw new Error(`The page failed: ${JSON.stringify(exceptionDetails)}`);
    return result.value;
  }

  /** What the tasks of the page's main thread computed meanwhile, in milliseconds, the longest first. */
  async tasksDuring(work: () => Promise<unknown>): Promise<readonly number[]> {
    // The trace and its resolver are shared fields, so two of these calls must not overlap.
    this.trace = [];
    const traced = new Promise<void>((resolve) => {
      this.traced = resolve;
    });
    const includedCategories = ["devtools.timeline", "disabled-by-default-devtools.timeline", "blink.user_timing"];
    await this.send("Tracing.start", { traceConfig: { includedCategories }, transferMode: "ReportEvents" });
    // The mark is set by the page's own main thread, so its process and thread numbers tell that
    // thread's tasks from those of others.
    await this.run((name) => void performance.mark(name), MARK);
    await work();
    await this.send("Tracing.end");
    // Events still arrive after the answer to Tracing.end, until the browser reports the trace
    // complete.
    await traced;
    const mark = this.trace.find(({ name }) => name === MARK);
    // Without the mark nothing matches, and the list is empty. The smaller of both times counts:
    // 12,000 computed within 9,000 microseconds gives 9 ms.
    return this.trace
      .filter(({ name, pid, tid }) => name === "RunTask" && pid === mark?.pid && tid === mark.tid)
      .map(({ tdur = 0, dur = tdur }) => Math.min(tdur, dur) / 1000)
      .sort((a, b) => b - a);
  }

  async close(): Promise<void> {
    this.socket.close();
    this.host.kill("SIGTERM");
    await this.ended;
  }

  /**
   * What remains in answer after the named fields is the result or the error that send looks for.
   */
  private hear({ id, method, params, ...answer }: Fields): void {
    if (method === "Tracing.dataCollected") {
      // Pushed one by one, since spreading a very long list into one call can exceed the limit of
      // arguments.
      for (const event of (params as { value: TraceEvent[] }).value) this.trace.push(event);
    } else if (method === "Tracing.tracingComplete") this.traced();
    else if (typeof id === "number") {
      this.answers.get(id)?.(answer);
      this.answers.delete(id);
    }
  }
}
