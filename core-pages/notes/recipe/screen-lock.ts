/** The part of the platform that keeps a screen on. */
export type WakeLockService = Pick<WakeLock, "request">;

/** Keeps the screen on from `start` to `stop`, as far as the platform lets it. */
export class ScreenLock {
  private lock: WakeLockSentinel | null = null;
  private isWanted = false;
  private isAsking = false;

  constructor(
    private readonly service: WakeLockService | undefined,
    private readonly page: Document,
    /** Called whenever the lock is won or lost. */
    private readonly onChange: () => void,
  ) {}

  get isHeld(): boolean {
    return this.lock !== null;
  }

  start(): void {
    this.isWanted = true;
    this.page.addEventListener("visibilitychange", this.ask);
    void this.ask();
  }

  stop(): void {
    this.isWanted = false;
    this.page.removeEventListener("visibilitychange", this.ask);
    void this.lock?.release().catch(() => {});
    this.lock = null;
  }

  /** The platform takes the lock from a hidden page, so it is asked for again when that is back. */
  private readonly ask = async (): Promise<void> => {
    if (!this.service || this.lock || this.isAsking || this.page.visibilityState === "hidden") return;
    this.isAsking = true;
    const lock = await this.service.request("screen").catch(() => null);
    this.isAsking = false;
    if (!lock) return;
    if (!this.isWanted) {
      void lock.release().catch(() => {});
      return;
    }
    this.lock = lock;
    lock.addEventListener("release", () => {
      if (this.lock !== lock) return;
      this.lock = null;
      this.onChange();
    });
    this.onChange();
  };
}
