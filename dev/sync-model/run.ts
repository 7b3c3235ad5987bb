import { ModelDevice } from "./device";
import type { CreateEngine } from "./engine";
import { ModelServer } from "./line";
import { type Action, People } from "./people";
import { Scheduler } from "./scheduler";
import { onStillPlatform } from "./still-platform";
import { Words, wordsIn } from "./words";

export const MACHINE_ACTIONS = ["work", "pause", "connect", "disconnect", "start", "kill", "rest"] as const;

/** What happens, on which device, and the seed of all chance from then on. Any of them can be left out. */
export type Step = readonly [device: number, action: Action | (typeof MACHINE_ACTIONS)[number], seed: number];

export interface RunSetup {
  readonly devices: number;
  /** Devices that take names for the same that differ in letter case alone. */
  readonly folding?: readonly number[];
  /** Of devices whose clocks are a day off. */
  readonly late?: readonly number[];
}

const DAY = 24 * 3600_000;
/** How much happens between two steps at most. */
const TURNS = 40;
/** No exchange takes longer. */
const MAX_TURNS = 40_000;

/** What a run found, with all that happened. */
export interface RunResult {
  readonly problem: string | null;
  readonly log: readonly string[];
}

/** Lets the steps happen to a vault on several devices, brings all to rest, and looks for what got lost. */
export function play(createEngine: CreateEngine, setup: RunSetup, steps: readonly Step[]): Promise<RunResult> {
  return onStillPlatform(async () => {
    const run = new Run(createEngine, setup);
    try {
      for (const step of steps) await run.step(step);
      await run.rest();
      await run.check();
      return { problem: null, log: run.log };
    } catch (error) {
      const problem = error instanceof Problem ? error.message : String((error as Error).stack ?? error);
      return { problem, log: run.log };
    }
  });
}

class Problem extends Error {}

class Run {
  readonly log: string[] = [];
  private readonly scheduler = new Scheduler();
  private readonly server = new ModelServer();
  private readonly words = new Words();
  private readonly people = new People(this.scheduler, this.words, (line) => this.log.push(line));
  private readonly devices: readonly ModelDevice[];
  private failure: unknown;

  constructor(createEngine: CreateEngine, { devices, folding = [], late = [] }: RunSetup) {
    const { scheduler, server } = this;
    this.devices = Array.from({ length: devices }, (_, index) => {
      const foldsCase = folding.includes(index);
      const clockError = late.includes(index) ? -DAY : 0;
      const fail = (error: unknown) => {
        this.failure ??= error;
      };
      return new ModelDevice({ name: `device-${index}`, foldsCase, clockError, createEngine, scheduler, server, fail });
    });
    for (const device of this.devices) device.start();
  }

  async step([index, action, seed]: Step): Promise<void> {
    this.scheduler.seed(seed);
    const device = this.devices[index % this.devices.length]!;
    switch (action) {
      case "work":
        break;
      case "pause":
        this.scheduler.skipTo(this.scheduler.now() + 5000);
        break;
      case "rest":
        await this.rest();
        break;
      case "connect":
      case "disconnect":
      case "start":
      case "kill":
        this.log.push(`${device.name}: ${action}`);
        device[action]();
        break;
      default:
        await this.people.actions[action](device);
    }
    const turns = Math.floor(this.scheduler.random() * TURNS);
    for (let turn = 0; turn < turns; turn += 1) await this.turn();
  }

  private async turn(): Promise<boolean> {
    const isBusy = await this.scheduler.next();
    if (this.failure !== undefined) throw this.failure;
    return isBusy;
  }

  /** All devices run and are connected until nothing is left to do. */
  async rest(): Promise<void> {
    this.log.push("-- all come to rest");
    for (const device of this.devices) {
      device.start();
      device.connect();
    }
    await this.settle();
  }

  async check(): Promise<void> {
    const { devices, server, words } = this;
    const [first, ...others] = devices.map((device) => device.files());
    const kept = devices.map(({ disk }) => Object.values(disk.texts()).join("\n")).join("\n");
    const present = new Set(wordsIn(Object.values(first!).join("\n")));
    const missing = words.missing(present);
    if (missing.length > 0) {
      const [all, found] = [new Set(wordsIn(kept)), missing.join(", ")];
      throw new Problem(missing.every((word) => all.has(word)) ? `only copies have ${found}` : `lost ${found}`);
    }
    others.forEach((files, index) => {
      const differing = [...new Set([...Object.keys(first!), ...Object.keys(files)])].filter(
        (path) => first![path] !== files[path],
      );
      if (differing.length > 0) throw new Problem(`devices 0 and ${index + 1} differ in ${differing.join(", ")}`);
    });
    const returned = words.returned(present);
    if (returned.length > 0) throw new Problem(`removed words are back: ${returned.join(", ")}`);
    const { taken } = server;
    const hour = this.scheduler.now() + 3600_000;
    while (this.scheduler.skipTo(hour)) await this.settle(hour);
    if (server.taken !== taken) throw new Problem("something is sent although nothing changed");
  }

  private async settle(until = Number.POSITIVE_INFINITY): Promise<void> {
    for (let turn = 0; turn < MAX_TURNS; turn += 1) {
      if (!(await this.turn()) && !this.scheduler.skipTo(until)) return;
    }
    throw new Problem("the devices never come to rest");
  }
}
