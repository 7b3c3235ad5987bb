import { getMobileShell } from "../platform/mobile/mobile-shell";
import type { SyncStatus } from "../records/sync/sync-status";

/** What a phone's shell offers to keep the screen on. */
export interface ScreenLivenessPort {
  setEnabled(request: { readonly enabled: boolean }): Promise<{ readonly enabled: boolean }>;
}

const PLUGIN = "ScreenLiveness";

/** Null where the screen is left to the system. */
export function getScreenLivenessPort(shell = getMobileShell()): ScreenLivenessPort | null {
  if (shell?.platform !== "android") return null;
  const isPort = (plugin: object | undefined): plugin is ScreenLivenessPort =>
    typeof (plugin as Partial<ScreenLivenessPort> | undefined)?.setEnabled === "function";
  try {
    const known = shell.plugins?.[PLUGIN];
    const plugin = isPort(known) ? known : shell.registerPlugin?.(PLUGIN);
    return isPort(plugin) ? plugin : null;
  } catch {
    return null;
  }
}

export interface ScreenLivenessOptions {
  readonly enabled: boolean;
  readonly port: ScreenLivenessPort | null;
  readonly visibility: Pick<Document, "hidden" | "addEventListener" | "removeEventListener"> | null;
  readonly onOutcome?: (
    action: "acquire" | "release",
    result: "applied" | "failed" | "unsupported",
    reason: string,
  ) => void;
}

const CATCH_UP = "remote-catch-up";

/**
 * Keeps a phone's screen on while it takes in what other devices have written: most phones stop everything a moment after
 * the screen goes dark.
 */
export class ScreenLiveness {
  private isWanted = false;
  private isVisible: boolean;
  private isApplied = false;
  private isDestroyed = false;
  private reason = "explicit";
  private applying: Promise<void> = Promise.resolve();

  constructor(private readonly options: ScreenLivenessOptions) {
    const { enabled, port, visibility, onOutcome } = options;
    this.isVisible = visibility !== null && !visibility.hidden;
    visibility?.addEventListener("visibilitychange", this.look);
    if (!enabled || !port) onOutcome?.("acquire", "unsupported", CATCH_UP);
  }

  status(status: SyncStatus): Promise<void> {
    this.isWanted = status.kind === "syncing" && status.pendingRemote > 0;
    this.reason = this.isWanted ? CATCH_UP : status.kind === "syncing" ? "page-drain" : status.kind;
    return this.apply();
  }

  release(reason = "explicit"): Promise<void> {
    this.isWanted = false;
    this.reason = reason;
    return this.apply();
  }

  async destroy(): Promise<void> {
    if (this.isDestroyed) return;
    this.options.visibility?.removeEventListener("visibilitychange", this.look);
    this.isVisible = false;
    const released = this.release("teardown");
    this.isDestroyed = true;
    await released;
  }

  private readonly look = () => {
    this.isVisible = !this.options.visibility!.hidden;
    this.reason = this.isVisible ? CATCH_UP : "hidden";
    void this.apply();
  };

  private get isDue(): boolean {
    return this.isWanted && this.isVisible && !this.isDestroyed;
  }

  /** One after the other: a call may take longer than the next status. */
  private apply(): Promise<void> {
    this.applying = this.applying.then(() => this.applyNow());
    return this.applying;
  }

  private async applyNow(): Promise<void> {
    const { enabled, port, onOutcome } = this.options;
    while (enabled && port && this.isApplied !== this.isDue) {
      const wanted = this.isDue;
      const action = wanted ? "acquire" : "release";
      const reason = wanted ? CATCH_UP : this.reason;
      try {
        if ((await port.setEnabled({ enabled: wanted })).enabled !== wanted) {
          throw new Error("Native screen-liveness state mismatch");
        }
      } catch (error) {
        console.warn("[sync] the screen could not be kept on, or let go", error);
        onOutcome?.(action, "failed", reason);
        return;
      }
      this.isApplied = wanted;
      onOutcome?.(action, "applied", reason);
    }
  }
}
