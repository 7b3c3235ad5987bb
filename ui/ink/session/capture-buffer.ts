import { INK_LIMITS } from "../../records/ink/constants";
import { encodeInkPoints } from "../../records/ink/points";
import type { InkChannels, InkPointSample } from "../../records/ink/types";

const MAX_BATCH = 1024;

/** The samples of a stroke in progress, as they will be stored. */
export class InkCaptureBuffer {
  private readonly accepted: InkPointSample[] = [];

  constructor(
    readonly channels: InkChannels,
    private readonly capacity: number = INK_LIMITS.samplesPerStroke,
  ) {}

  get samples(): readonly InkPointSample[] {
    return this.accepted;
  }

  /** Takes a batch whole or not at all. */
  append(samples: readonly InkPointSample[]): void {
    const isTooMany = samples.length > MAX_BATCH || this.accepted.length + samples.length > this.capacity;
    if (!Array.isArray(samples) || isTooMany) throw new RangeError("Ink capture capacity reached");
    const batch = samples.map((sample) => quantise(sample, this.channels));
    const first = this.accepted[0] ?? batch[0];
    let last = this.accepted.at(-1)?.timeMs ?? Number.NEGATIVE_INFINITY;
    for (const { x, y, timeMs } of batch) {
      const isSound =
        timeMs >= last &&
        timeMs - first!.timeMs <= INK_LIMITS.durationMs &&
        Math.abs(x - first!.x) <= INK_LIMITS.coordinate &&
        Math.abs(y - first!.y) <= INK_LIMITS.coordinate;
      if (!isSound) throw new RangeError("Invalid ink sample sequence");
      last = timeMs;
    }
    this.accepted.push(...batch);
  }
}

/** The sample as the stored stroke will give it back, so that the ink doesn't move when the pen is lifted. */
function quantise(sample: InkPointSample, channels: InkChannels): InkPointSample {
  const { x, y } = encodeInkPoints([sample], channels).origin;
  const { timeMs, pressure = 0.5, altitude, azimuth } = sample;
  const tilt = channels === "xypt-tilt" && altitude !== undefined && azimuth !== undefined && { altitude, azimuth };
  return Object.freeze({ x, y, timeMs, pressure, ...tilt });
}
