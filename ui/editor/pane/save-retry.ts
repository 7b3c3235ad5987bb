import type { NoteSessionLease } from "../../note-session/lease";
import type { NotePersistenceView } from "../../note-session/records";
import { DiskRetry } from "../../vault/data-layer/writing/disk-retry";

/**
 * Tries a save that has failed again and again, since a disk may be back, or have room, without anybody typing. The
 * person hears only of a change.
 */
export class SaveRetry {
  /** What the session says now is of no interest: it tries what has failed before. */
  isTrying = false;
  private failure: Error | null = null;
  private readonly nextTry = new DiskRetry(() => void this.retry());

  constructor(
    private readonly session: Pick<NoteSessionLease, "flushPersistence" | "getPersistence">,
    private readonly onChange: (view: NotePersistenceView) => void,
  ) {}

  start(failure: Error): void {
    this.failure = failure;
    this.nextTry.wait();
  }

  stop(): void {
    this.failure = null;
    this.nextTry.stop();
  }

  private async retry(): Promise<void> {
    const { failure } = this;
    this.isTrying = true;
    await this.session.flushPersistence().catch(() => {});
    this.isTrying = false;
    // Stopped meanwhile, with the session perhaps gone.
    if (!failure || this.failure !== failure) return;
    const view = this.session.getPersistence();
    if (view.error?.message === failure.message) this.start(view.error);
    else this.onChange(view);
  }
}
