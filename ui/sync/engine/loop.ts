import { messageOf } from "../../../shared/error-message";
import { isDiskFullError } from "../../../shared/fs/errors";
import type { OutboxAnswer } from "../safety/file-outbox";
import { takeAnswer } from "./answers";
import { nextOutgoing, nextTakenBack, nextWritten } from "./dispatch";
import { nextGivingWay } from "./give-way";
import { nextIncoming, nextSettlement } from "./intake";
import type { EngineInternals } from "./internals";
import { observe } from "./observe";
import { LineLostError } from "./questions";
import { nextUntoldChoice } from "./unfinished-reports";
import { Waits } from "./waits";
import { nextDoubt } from "./withdrawals";
import type { Work } from "./work";

/** After a failure that concerns more than one file. */
const PAUSE_MS = 5000;
/** Most trouble of a storage is over by then. */
const TOLD_FAILURES = 3;
/** So long the others wait for what somebody writes while more and more is to be taken in here. */
const WRITTEN_MS = 1000;

/** Does what there is to do, one thing after the other: only one of them at a time changes what this device knows. */
export class EngineLoop {
  /** Paths to look at, and whether their files are to be read although they seem unchanged. */
  private readonly due = new Map<string, boolean>();
  private readonly answers: OutboxAnswer[] = [];
  /** Settles once the answers are stored that are being taken in, whether or not that works; null while there are none. */
  storing: Promise<unknown> | null = null;
  private readonly asked: Work[] = [];
  /** How many paths are being looked at, and how many of these were read. */
  private observing = 0;
  private read = 0;
  private running: Promise<void> | null = null;
  /** Also while the first work begins, which may wake it once more: a second run would do things at the same time. */
  private isRunning = false;
  /** Somebody has called while it ran. */
  private isWoken = false;
  /** Also until the records are read. */
  private isPaused = true;
  private isStopped = false;
  /** The last thing that was tried failed since this device's disk is full. */
  isOutOfRoom = false;
  private failures = 0;
  private lastFailure = "";
  /** When somebody last looked for what was written here, or anything began to come; null while nothing does. */
  private writtenAt: number | null = null;
  private readonly waits = new Waits();

  constructor(private readonly engine: EngineInternals) {}

  /** Paths that changed, and of which nothing is known yet. */
  get unseen(): number {
    return this.due.size + this.observing;
  }

  /** How many of them are still to be read: at least one until what was found is known. */
  get unread(): number {
    return Math.max(Math.min(1, this.unseen), this.unseen - this.read);
  }

  /** Why nothing has worked for a while; null while all is well. */
  get failure(): string | null {
    return this.failures < TOLD_FAILURES || this.isOutOfRoom ? null : this.lastFailure;
  }

  begin(): void {
    this.isPaused = false;
    this.wake();
  }

  look(paths: Iterable<string>, isDoubted = false): void {
    for (const path of paths) this.due.set(path, isDoubted || this.due.get(path) === true);
    this.wake();
  }

  /** The same at once, for work that begins with `do` and has to know what lies there. */
  lookAtOnce(paths: Iterable<string>): Promise<void> {
    this.look(paths);
    return this.due.size > 0 ? this.observe(new Map(this.due)) : Promise.resolve();
  }

  /** Does something that a person asked for, before anything else. */
  do<T>(work: () => Promise<T>): Promise<T> {
    const begin = () => (this.isStopped ? Promise.reject(new Error("Sync has ended.")) : work());
    if (this.isStopped) return begin();
    return new Promise((resolve, reject) => {
      this.asked.push(() => begin().then(resolve, reject));
      this.wake();
    });
  }

  /** Does something once there is a line, and again over the next one if that breaks meanwhile. */
  async overLine(work: Work): Promise<void> {
    const isConnected = await this.waits.until(() => this.engine.line !== "none");
    if (!isConnected) return;
    await this.do(work).catch((error: unknown) => {
      if (!(error instanceof LineLostError)) throw error;
      return this.overLine(work);
    });
  }

  answer(answer: OutboxAnswer): void {
    this.answers.push(answer);
    this.wake();
  }

  /** What is still to be taken in of its answers comes again with the next line, whose server may have lost it meanwhile. */
  lineLost(): void {
    this.answers.length = 0;
  }

  wake(): void {
    this.isWoken = true;
    if (this.isRunning || this.isPaused || this.isStopped) return;
    this.isWoken = false;
    this.isRunning = true;
    this.running = this.run().finally(() => {
      this.running = null;
      this.isRunning = false;
      // There may be more since the last look for it.
      if (this.isWoken) this.wake();
      this.changed();
    });
  }

  /** Resolves once the work that is under way is done. No other begins. */
  async stop(): Promise<void> {
    this.isStopped = true;
    await this.running;
    // Whoever has asked for something hears that it isn't done.
    for (const refuse of this.asked.splice(0)) await refuse();
    this.waits.end();
  }

  /** Work has ended, something left or was taken, or the line has come or gone: some may wait for no more. */
  changed(): void {
    this.waits.changed();
  }

  /** Once this device has everything that the server had when the line came up, or the line is gone. */
  caughtUp(): Promise<boolean> {
    return this.waits.until(() => this.engine.line !== "catching-up");
  }

  /** Once all that has come is taken in, or the line is gone. */
  tookIn(): Promise<boolean> {
    const { engine } = this;
    return this.waits.until(() => engine.line === "none" || (engine.line === "live" && engine.incoming.size === 0));
  }

  /** Once everything seen so far is with the server, waits for a person, or has no line to go over. */
  settled(): Promise<boolean> {
    const { engine } = this;
    const isBusy = () =>
      engine.line !== "none" && (engine.incoming.size > 0 || engine.longFiles.size > 0 || engine.outbox.isSending);
    return this.waits.until(() => !this.running && !isBusy());
  }

  /** False if sync ends before. */
  async rest(milliseconds: number): Promise<boolean> {
    let isOver = false;
    this.engine.setTimer(() => {
      isOver = true;
      this.changed();
    }, milliseconds);
    return this.waits.until(() => isOver);
  }

  private async run(): Promise<void> {
    try {
      for (let work = this.next(); work; work = this.next()) {
        await work().catch((error: unknown) => {
          // Whatever wanted to know something asks again over the next line.
          if (!(error instanceof LineLostError)) throw error;
        });
        this.isOutOfRoom = false;
        this.failures = 0;
        this.engine.options.onProgress?.();
      }
      // What wasn't to leave from its file's place may have to leave after all, since that has moved on.
      if (this.engine.outbox.isSending) this.engine.sendNow();
    } catch (error) {
      this.engine.options.onError(error);
      this.isOutOfRoom = isDiskFullError(error);
      this.failures += 1;
      this.lastFailure = messageOf(error);
      this.engine.options.onProgress?.();
      this.isPaused = true;
      this.engine.setTimer(() => this.begin(), PAUSE_MS);
    }
  }

  private next(): Work | null {
    const { engine, due } = this;
    if (this.isStopped) return null;
    const asked = this.asked.shift();
    if (asked) return asked;
    if (this.answers.length > 0) return () => this.takeAnswers(this.answers.splice(0));
    if (due.size > 0) return () => this.observe(new Map(due));
    const work =
      nextDoubt(engine) ??
      this.nextWritten() ??
      nextGivingWay(engine) ??
      nextIncoming(engine) ??
      nextSettlement(engine);
    if (work) return work;
    const { forNobody } = engine;
    if (forNobody.isToBeStored) return () => forNobody.store();
    if (engine.line !== "live") return null;
    return nextTakenBack(engine) ?? (engine.remote.isReadOnly ? nextUntoldChoice(engine) : nextOutgoing(engine));
  }

  /** What comes is mostly taken in at once. */
  private nextWritten(): Work | null {
    const { engine } = this;
    const now = engine.now();
    if (engine.incoming.size === 0) this.writtenAt = null;
    else this.writtenAt ??= now;
    // The clock may have been set back.
    if (this.writtenAt === null || Math.abs(now - this.writtenAt) < WRITTEN_MS) return null;
    this.writtenAt = now;
    return nextWritten(engine);
  }

  /** No two of them are about one file or place. One that couldn't be stored comes again: its entry is still there. */
  private async takeAnswers(answers: readonly OutboxAnswer[]): Promise<void> {
    const first = new Map<number, OutboxAnswer>();
    // What the server had refused may have left once more, and was taken then.
    for (const answer of answers) {
      if (first.has(answer.clientSeq)) this.answers.push(answer);
      else first.set(answer.clientSeq, answer);
    }
    const taken = Promise.allSettled([...first.values()].map((answer) => takeAnswer(this.engine, answer)));
    this.storing = taken;
    const results = await taken;
    this.storing = null;
    for (const result of results) if (result.status === "rejected") throw result.reason;
  }

  private async observe(paths: ReadonlyMap<string, boolean>): Promise<void> {
    this.due.clear();
    this.observing = paths.size;
    try {
      await observe(this.engine, paths, () => {
        this.read += 1;
        this.engine.options.onProgress?.();
      });
    } catch (error) {
      for (const [path, isDoubted] of paths) this.due.set(path, isDoubted);
      throw error;
    } finally {
      this.observing = 0;
      this.read = 0;
    }
  }
}
