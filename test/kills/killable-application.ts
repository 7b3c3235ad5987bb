import { once } from "node:events";
import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import type { Socket } from "node:net";
import os from "node:os";
import path from "node:path";
import { browserOn, endLeftoverBrowser } from "../../host/platform/leftover-browser";
import { DrivenApplication, repository } from "../driven-application";
import { ProcessorWait } from "./processor-wait";

export type Refusal = "ENOSPC" | "EROFS";

/** An application whose host dies before a chosen step on the disk, and whose disk can be full or read-only. */
export class KillableApplication extends DrivenApplication {
  /** When the host was gone; settles for each start. */
  private death: Promise<number> = Promise.resolve(0);
  private heldMs = 0;
  private readonly processorWait = new ProcessorWait();
  /** When the disk began to refuse what is written, as `now` tells it; null while it doesn't. */
  private refusedAt: number | null = null;

  static async prepare(
    files: Readonly<Record<string, string | Uint8Array>>,
    env: Readonly<Record<string, string>> = {},
  ): Promise<KillableApplication> {
    const folder = await mkdtemp(path.join(os.tmpdir(), "quimbel-kills-"));
    const application = new KillableApplication(folder, env, path.join(repository, "test/kills/disk.mjs"));
    await mkdir(application.userData);
    await mkdir(application.vault);
    for (const [name, text] of Object.entries(files)) {
      const file = path.join(application.vault, name);
      await mkdir(path.dirname(file), { recursive: true });
      await writeFile(file, text);
    }
    const selection = { version: 1, root: application.vault };
    await writeFile(path.join(application.userData, "vault-selection.json"), JSON.stringify(selection));
    return application;
  }

  /**
   * The time without that in which nothing could be saved: the host was held, the disk refused, or a busy machine gave
   * its processors to others.
   */
  get now(): number {
    return this.refusedAt ?? this.atWork;
  }

  private get atWork(): number {
    return Date.now() - this.heldMs - this.processorWait.ms;
  }

  get isAlive(): boolean {
    return this.host !== null && this.host.exitCode === null && this.host.signalCode === null;
  }

  override async open(): Promise<void> {
    this.refuse(null);
    const opened = super.open();
    const host = this.host!;
    // What the processes have waited can't be read once they are gone.
    const reading = setInterval(() => this.processorWait.ms, 50);
    this.death = once(host, "exit").then(() => {
      clearInterval(reading);
      return this.now;
    });
    await opened;
    this.processorWait.follow(host.pid!, path.join(this.userData, "browser"));
  }

  /** The host will end before it has taken so many steps more. */
  killBeforeStep(step: number): void {
    this.host?.send({ kill: step }, () => {});
  }

  /** Lets this start take longer, as a large vault does. */
  delayIndex(ms: number): void {
    this.host?.send({ indexAfter: ms }, () => {});
  }

  /** Has the host wait before each step on the disk while `look` sees what is there. */
  watchSteps(look: (step: string) => void): void {
    const pipe = this.host?.stdio[4] as Socket;
    pipe.on("data", (steps: Buffer) => {
      // Threads of the host may wait at once.
      for (const line of steps.toString().trim().split("\n")) {
        const [step = "", since] = line.split(" ");
        look(step);
        this.heldMs += Date.now() - Number(since);
        pipe.write(".");
      }
    });
    pipe.on("error", () => {});
    this.host?.send({ watch: true }, () => {});
  }

  /** Has the disk refuse what is written from now on, or no longer. */
  refuse(reason: Refusal | null): void {
    this.host?.send({ refuse: reason }, () => {});
    if (this.refusedAt !== null) this.heldMs += this.atWork - this.refusedAt;
    this.refusedAt = reason && this.atWork;
  }

  /** Has host and window take it for later than it is. The next start knows the time again. */
  async setClock(aheadMs: number): Promise<void> {
    this.host?.send({ clock: aheadMs }, () => {});
    await this.page.evaluate((ahead) => {
      const { timeOrigin } = performance;
      const now = () => Math.round(timeOrigin + performance.now()) + ahead;
      const RealDate = Object.getPrototypeOf(Date).now ? Object.getPrototypeOf(Date) : Date;
      globalThis.Date = class extends RealDate {
        constructor(...given: [number]) {
          super(...(given.length > 0 ? given : [now()]));
        }
        static now = now;
      } as DateConstructor;
    }, aheadMs);
  }

  /**
   * Ends the host now, or waits for the step before which it ends. Gives the time at which it was gone. Its browser then
   * stores what it holds and ends by itself, unless it goes `withBrowser`, as in a power cut.
   */
  async die({ patienceMs = 0, withBrowser = false } = {}): Promise<number> {
    const timer = setTimeout(() => this.host?.kill("SIGKILL"), patienceMs);
    const at = await this.death;
    clearTimeout(timer);
    if (withBrowser) this.killBrowser();
    await this.kill();
    return at;
  }

  private killBrowser(): void {
    const browser = browserOn(path.join(this.userData, "browser"));
    try {
      if (browser !== null) process.kill(browser, "SIGKILL");
    } catch {
      // It has just ended by itself.
    }
  }

  async remove(): Promise<void> {
    await this.kill();
    await endLeftoverBrowser(path.join(this.userData, "browser"));
    await rm(this.folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 });
  }
}
