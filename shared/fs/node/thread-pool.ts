// The clock that a test turns isn't that of the threads, which outlive it.
import { clearTimeout, setTimeout } from "node:timers";
import { Worker } from "node:worker_threads";

/** A thread holds some megabytes, and most of the day nobody looks at many files. */
const IDLE_MS = 5_000;

/** Threads that run one program, for work whose calls may block. They start when there is work, and end after it. */
export class ThreadPool<Job, Answer> {
  private readonly threads = new Set<PoolThread<Job, Answer>>();

  /** The program gives one answer for each message, in their order. It can use nothing that stands outside of it. */
  constructor(
    private readonly program: string,
    private readonly most: number,
  ) {}

  /** Whether a thread runs already, so that nobody waits for its start. */
  get isReady(): boolean {
    return [...this.threads].some((thread) => thread.isReady);
  }

  /** Starts a thread for whoever asks soon. */
  prepare(): void {
    if (this.threads.size === 0) this.start();
  }

  /** Fails when the thread ends before it has answered. */
  ask(job: Job): Promise<Answer> {
    const byLoad = [...this.threads].sort((a, b) => a.load - b.load);
    // To start takes longer than most jobs: while a thread runs, another one is started for those that come later.
    const ready = byLoad.find((thread) => thread.isReady);
    const mayStart = this.threads.size < this.most && byLoad[0]?.load !== 0;
    const started = mayStart ? this.start() : byLoad[0]!;
    return (ready ?? started).ask(job);
  }

  private start(): PoolThread<Job, Answer> {
    const thread = new PoolThread<Job, Answer>(this.program, () => this.threads.delete(thread));
    this.threads.add(thread);
    return thread;
  }
}

class PoolThread<Job, Answer> {
  isReady = false;
  /** In the order in which the thread answers. */
  private readonly waiting: { resolve(answer: Answer): void; reject(error: Error): void }[] = [];
  private readonly worker: Worker;
  private idle: NodeJS.Timeout | undefined;

  constructor(
    program: string,
    private readonly ended: () => void,
  ) {
    // Started from its text, so that it needs no file of its own wherever this module is bundled.
    this.worker = new Worker(program, { eval: true, execArgv: [] });
    this.worker.unref();
    this.worker.on("online", () => {
      this.isReady = true;
      this.rest();
    });
    this.worker.on("message", (answer: Answer) => {
      this.waiting.shift()?.resolve(answer);
      this.rest();
    });
    this.worker.on("error", () => this.end()).on("exit", () => this.end());
  }

  get load(): number {
    return this.waiting.length;
  }

  ask(job: Job): Promise<Answer> {
    clearTimeout(this.idle);
    this.worker.ref();
    return new Promise((resolve, reject) => {
      this.worker.postMessage(job);
      this.waiting.push({ resolve, reject });
    });
  }

  private rest(): void {
    if (this.waiting.length > 0) return;
    this.worker.unref();
    clearTimeout(this.idle);
    this.idle = setTimeout(() => this.end(), IDLE_MS).unref();
  }

  private end(): void {
    this.ended();
    clearTimeout(this.idle);
    void this.worker.terminate();
    for (const { reject } of this.waiting.splice(0)) reject(new Error("The thread has ended."));
  }
}
