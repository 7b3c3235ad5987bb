import { type DeviceStore, readDeviceKey, writeDeviceKey } from "../../startup/device-keys";
import type { AndroidSafOptions } from "../saf-vault-fs";

const MODES = ["default", "legacy", "enabled", "baseline", "candidate"] as const;
type ValidationMode = (typeof MODES)[number];

/** Where a change of another device can be held for good, so that the driver can end the application there. */
export type ValidationCheckpoint =
  | "after-final-authorization-before-commit"
  | "after-destination-verification-before-state"
  | "after-committed-subset-before-index"
  | "after-settle-during-cleanup"
  | "before-page-ack";

/** Inside the phone's shell, while it copies a file in place. */
const NATIVE_KILL_POINT = "during-visible-copy";
const KILL_POINTS: readonly string[] = [
  "after-final-authorization-before-commit",
  "after-destination-verification-before-state",
  "after-committed-subset-before-index",
  "after-settle-during-cleanup",
  "before-page-ack",
  NATIVE_KILL_POINT,
] satisfies readonly (ValidationCheckpoint | typeof NATIVE_KILL_POINT)[];

const MODE_KEY = "quimbel.android-preimage-validation.mode.v1";
const KILL_POINT_KEY = "quimbel.android-preimage-validation.kill-point.v1";
const GATE_KEY = "quimbel.android-preimage-validation.catch-up-gate.v1";
const ARMED = "armed";
const MARKER_KEY = "quimbel.android-preimage-validation.marker.v1";
const PREPARED_KEY = "quimbel.android-preimage-validation.prepared-run.v1";
const MOST_DURATIONS = 512;

/** What the driver has set for the way to the files. A kill point holds for one start. */
export function takeStorageControls(store: DeviceStore): AndroidSafOptions {
  const isKilled = readDeviceKey(store, KILL_POINT_KEY) === NATIVE_KILL_POINT;
  if (isKilled) writeDeviceKey(store, KILL_POINT_KEY, null);
  return {
    nativePreparedVerifiedWrites: readDeviceKey(store, MODE_KEY) === "candidate",
    ...(isKilled && { preparedVerifiedWriteValidationKillPoint: NATIVE_KILL_POINT }),
  };
}

interface ValidationOptions {
  readonly mode?: unknown;
  readonly killPoint?: unknown;
  readonly catchUpGate?: unknown;
}

/** What the driver sets from outside, and what it reads back after it has ended the application. */
export class ValidationControls {
  activeRunId: string | null = null;
  private readonly durations: number[] = [];
  /** Let the pages of changes go on that wait at the gate. */
  private readonly heldPages: (() => void)[] = [];

  constructor(
    private readonly store: DeviceStore,
    private readonly counters: () => Readonly<Record<string, number>>,
  ) {}

  state() {
    const mode = readDeviceKey(this.store, MODE_KEY);
    return {
      mode: isMode(mode) ? mode : "default",
      killPoint: this.killPoint(),
      marker: parsed(readDeviceKey(this.store, MARKER_KEY)),
      activeRunId: this.activeRunId,
      catchUpGateArmed: this.isGateArmed,
    };
  }

  killPoint(): string | null {
    const stored = readDeviceKey(this.store, KILL_POINT_KEY);
    return stored !== null && KILL_POINTS.includes(stored) ? stored : null;
  }

  configure({ mode, killPoint = null, catchUpGate }: ValidationOptions): void {
    if (!isMode(mode)) throw new TypeError("Invalid Android preimage validation mode.");
    if (killPoint !== null && !KILL_POINTS.includes(killPoint as string)) {
      throw new TypeError("Invalid Android preimage validation checkpoint.");
    }
    // Not `writeDeviceKey`: a driver whose settings were refused has to hear of it.
    this.store.setItem(MODE_KEY, mode);
    if (killPoint === null) this.store.removeItem(KILL_POINT_KEY);
    else this.store.setItem(KILL_POINT_KEY, killPoint as string);
    if (catchUpGate === true) this.store.setItem(GATE_KEY, ARMED);
    else this.releaseCatchUpGate();
    this.store.removeItem(MARKER_KEY);
  }

  /** Holds up what the server sends of changes that this device has missed, for as long as the driver wants. */
  async beforeCatchUpPage(): Promise<void> {
    if (this.isGateArmed) await new Promise<void>((resolve) => this.heldPages.push(resolve));
  }

  releaseCatchUpGate(): void {
    writeDeviceKey(this.store, GATE_KEY, null);
    for (const release of this.heldPages.splice(0)) release();
  }

  private get isGateArmed(): boolean {
    return readDeviceKey(this.store, GATE_KEY) === ARMED;
  }

  /** Never returns where the driver wants the application to end. */
  async checkpoint(name: ValidationCheckpoint): Promise<void> {
    if (this.killPoint() !== name) return;
    this.store.removeItem(KILL_POINT_KEY);
    const marker = { version: 1, checkpoint: name, runId: this.activeRunId, reachedAtMs: Date.now() };
    this.store.setItem(MARKER_KEY, JSON.stringify({ ...marker, counters: this.counters() }));
    console.info(`[android-preimage-validation] reached ${name}`);
    await new Promise(() => {});
  }

  /** The run whose files stand ready to be replaced, also after a restart. */
  get preparedRun(): string | null {
    return readDeviceKey(this.store, PREPARED_KEY);
  }

  set preparedRun(runId: string | null) {
    writeDeviceKey(this.store, PREPARED_KEY, runId);
  }

  recordPage(ms: number): void {
    this.durations.push(wholeMs(ms));
    if (this.durations.length > MOST_DURATIONS) this.durations.shift();
  }

  pageDurations(): readonly number[] {
    return [...this.durations];
  }

  /** Runs while changes of this run arrive. */
  async during<T>(runId: string, work: () => Promise<T>): Promise<T> {
    this.activeRunId = runId;
    try {
      return await work();
    } finally {
      this.activeRunId = null;
    }
  }
}

export function wholeMs(ms: number): number {
  return Math.max(0, Math.round(ms));
}

function isMode(value: unknown): value is ValidationMode {
  return MODES.includes(value as ValidationMode);
}

function parsed(text: string | null): unknown {
  try {
    return text === null ? null : JSON.parse(text);
  } catch {
    return null;
  }
}
