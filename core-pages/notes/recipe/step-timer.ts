export type StepTimerStatus = "idle" | "running" | "paused" | "done";

/** How often a running timer looks at the clock. */
const TICK_MS = 250;

export interface StepTimerClock {
  /** The time in milliseconds. */
  readonly now?: () => number;
  /** Calls again and again; the answer goes to `cancel`. */
  readonly schedule?: (tick: () => void, ms: number) => unknown;
  readonly cancel?: (handle: unknown) => void;
  readonly tickMs?: number;
}

export interface StepTimerOptions extends StepTimerClock {
  readonly seconds: number;
  readonly label?: string;
  readonly onChange?: (timer: StepTimer) => void;
  readonly onDone?: (timer: StepTimer) => void;
}

export function createStepTimer(options: StepTimerOptions): StepTimer {
  return new StepTimer(options);
}

/**
 * A countdown. It never counts its ticks, but reads the clock: they come late in a hidden window, and not at all while
 * the computer sleeps.
 */
export class StepTimer {
  readonly label: string;
  readonly seconds: number;
  private state: StepTimerStatus = "idle";
  /** What was left when it last stood still, in milliseconds. */
  private banked: number;
  private startedAt = 0;
  private ticking: { readonly handle: unknown } | null = null;
  private onChange: StepTimerOptions["onChange"];
  private onDone: StepTimerOptions["onDone"];

  constructor(private readonly options: StepTimerOptions) {
    this.label = options.label ?? "";
    // What is no number counts as no time.
    this.seconds = Math.max(0, options.seconds || 0);
    this.banked = this.seconds * 1000;
    this.onChange = options.onChange;
    this.onDone = options.onDone;
  }

  get status(): StepTimerStatus {
    return this.state;
  }

  /** The seconds that are left. */
  remaining(): number {
    const passed = this.state === "running" ? this.now() - this.startedAt : 0;
    return Math.max(0, this.banked - passed) / 1000;
  }

  start(): void {
    if (this.state !== "idle" && this.state !== "paused") return;
    if (this.banked <= 0) {
      this.finish();
      return;
    }
    const { schedule = setInterval, tickMs = TICK_MS } = this.options;
    this.startedAt = this.now();
    this.ticking = { handle: schedule(() => this.tick(), tickMs) };
    this.enter("running");
  }

  pause(): void {
    if (this.state !== "running") return;
    this.banked = this.remaining() * 1000;
    this.stopTicking();
    this.enter("paused");
  }

  reset(): void {
    this.stopTicking();
    this.banked = this.seconds * 1000;
    this.enter("idle");
  }

  /** What a press on it does: start, pause, go on and, at the end, be ready for another time. */
  toggle(): void {
    if (this.state === "running") this.pause();
    else if (this.state === "done") this.reset();
    else this.start();
  }

  destroy(): void {
    this.stopTicking();
    this.onChange = undefined;
    this.onDone = undefined;
  }

  private now(): number {
    return (this.options.now ?? Date.now)();
  }

  private tick(): void {
    if (this.remaining() <= 0) this.finish();
    else this.onChange?.(this);
  }

  private finish(): void {
    this.stopTicking();
    this.banked = 0;
    this.enter("done");
    this.onDone?.(this);
  }

  private enter(state: StepTimerStatus): void {
    this.state = state;
    this.onChange?.(this);
  }

  private stopTicking(): void {
    if (!this.ticking) return;
    const { cancel = (handle) => clearInterval(handle as ReturnType<typeof setInterval>) } = this.options;
    cancel(this.ticking.handle);
    this.ticking = null;
  }
}

/** What is left, as clocks show it: "9:05" or "1:00:00". */
export function clockText(seconds: number): string {
  const whole = Math.ceil(seconds);
  const [hours, minutes] = [Math.floor(whole / 3600), Math.floor(whole / 60) % 60];
  const tail = String(whole % 60).padStart(2, "0");
  return hours > 0 ? `${hours}:${String(minutes).padStart(2, "0")}:${tail}` : `${minutes}:${tail}`;
}
