/*
 * Builds three devices on one server and one scheduler and moves them on turn by turn. A test
 * changes the disks or the connections itself, then calls rest to let everything settle, or work
 * for a limited number of turns. A failure that a device reports is kept and thrown from the next
 * turn, so it reaches the test that is waiting.
 */
import { createRandom } from "../sample-vault/sample-vault";
import { ModelDevice } from "./device";
import type { ModelSync } from "./engine";
import { Scheduler } from "./scheduler";

const MAX_TURNS = 40_000;
const HOUR = 3600_000;

/** Three devices on which a test itself says what happens. */
export class Friends {
  readonly scheduler = new Scheduler();
  private failure: unknown;
  readonly devices: readonly ModelDevice[];

  constructor(sync: ModelSync, seed: number, isIndexed?: boolean) {
    const server = sync.createServer();
    const { files = {}, createEngine } = sync;
    const random = createRandom(seed);
    this.scheduler.seed(seed);
    this.devices = [0, 1, 2].map((index) => {
      const name = `device-${index}`;
      // Draws come from the seed in a fixed order. Where isIndexed is given its draw is skipped,
      // so the same seed then gives other values for sendsUpdates.
      const habits = {
        foldsCase: false,
        clockError: 0,
        isIndexed: isIndexed ?? random() < 0.5,
        isForgetful: false,
        isPasting: false,
        isSwift: false,
      };
      const fail = (error: unknown) => {
        // The first failure stays, as later ones may only follow from it.
        this.failure ??= error;
      };
      const world = { files, createEngine, scheduler: this.scheduler, server, fail };
      const sendsUpdates = random() < 0.5;
      return new ModelDevice({ name, owner: server.ownerOf(name), ...habits, sendsUpdates, ...world });
    });
  }

  /** Until nothing is left to do for these devices. The others stay as they are. */
  async rest(devices = this.devices): Promise<void> {
    for (const device of devices) {
      device.start();
      device.connect();
      device.engine?.beginSharing?.();
    }
    // What may not leave is looked at again and again.
    const end = this.scheduler.now() + 2 * HOUR;
    // The end is fixed before the loop, since work that comes back again and again would otherwise
    // push it away for ever. It is over when a turn had nothing to do and the clock finds nothing
    // more before that end.
    for (let turn = 0; turn < MAX_TURNS; turn += 1) {
      if (!(await this.turn()) && !this.scheduler.skipTo(end)) return;
    }
    throw new Error("The devices never come to rest");
  }

  async work(turns: number): Promise<void> {
    for (let turn = 0; turn < turns; turn += 1) {
      // An idle turn moves the clock by 200 ms, so 2000 idle turns come to 400 seconds.
      if (!(await this.turn())) this.scheduler.skipTo(this.scheduler.now() + 200);
    }
  }

  private async turn(): Promise<boolean> {
    const isBusy = await this.scheduler.next();
    if (this.failure !== undefined) throw this.failure;
    return isBusy;
  }
}
