import { getWorkspaceScope } from "../workspace-scope";

/** A disk that has refused something is asked this often whether it takes files again. */
const LOOK_MS = 1500;
/** What fails although the disk takes files is tried this often at last. */
const MAX_WAIT_MS = 15_000;

/**
 * Tries again what could not be written, soon after the disk has room for it. Until then the disk is only asked for a
 * small file: a save of everything that waits would burden it for nothing.
 */
export class DiskRetry {
  private timer: ReturnType<typeof setTimeout> | undefined;
  private delayMs = LOOK_MS;
  private triedAt = Number.NEGATIVE_INFINITY;

  constructor(private readonly retry: () => void) {}

  /** To be called after each failure. */
  wait(): void {
    this.stop();
    // This failure has nothing to do with the last one.
    if (performance.now() - this.triedAt > MAX_WAIT_MS) this.delayMs = LOOK_MS;
    this.timer = setTimeout(() => void this.look(), this.delayMs);
  }

  stop(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
  }

  private async look(): Promise<void> {
    const { timer } = this;
    const takesFiles = await diskTakesFiles();
    // Stopped meanwhile, or it waits anew.
    if (this.timer !== timer) return;
    if (!takesFiles) {
      this.delayMs = LOOK_MS;
      this.wait();
      return;
    }
    this.timer = undefined;
    this.delayMs = Math.min(2 * this.delayMs, MAX_WAIT_MS);
    this.triedAt = performance.now();
    this.retry();
  }
}

let looking: Promise<boolean> | null = null;

/** One look serves all who wait for it. */
function diskTakesFiles(): Promise<boolean> {
  const { dataLayer } = getWorkspaceScope();
  looking ??= (dataLayer ? dataLayer.takesFiles() : Promise.resolve(true)).finally(() => {
    looking = null;
  });
  return looking;
}
