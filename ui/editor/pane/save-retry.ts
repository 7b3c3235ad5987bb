import type { NoteSessionLease } from "../../shell/note-session/lease";
import { UNSAVED_RETRY_MS } from "../../shell/note-session/limits";
import type { NotePersistenceView } from "../../shell/note-session/records";

/**
 * Tries a save that has failed again and again, since a disk may be back, or have room, without anybody typing. The
 * person hears only of a change.
 */
export class SaveRetry {
  /** What the session says now is of no interest: it tries what has failed before. */
  isTrying = false;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(
    private readonly session: Pick<NoteSessionLease, "flushPersistence" | "getPersistence">,
    private readonly onChange: (view: NotePersistenceView) => void,
  ) {}

  start(failure: Error): void {
    this.stop();
    this.timer = setTimeout(() => void this.retry(failure), UNSAVED_RETRY_MS);
  }

  stop(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
  }

  private async retry(failure: Error): Promise<void> {
    const { timer } = this;
    this.isTrying = true;
    await this.session.flushPersistence().catch(() => {});
    this.isTrying = false;
    // Stopped meanwhile, with the session perhaps gone.
    if (this.timer !== timer) return;
    const view = this.session.getPersistence();
    if (view.error?.message === failure.message) this.start(view.error);
    else this.onChange(view);
  }
}
