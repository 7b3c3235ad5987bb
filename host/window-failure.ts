import { existsSync, rmSync, writeFileSync } from "node:fs";

/** Remembers that the window crashed or stopped answering, also when the application is ended in that state. */
export class WindowFailure {
  constructor(private readonly file: string) {}

  /** A failure is ignored: the next start only knows less. */
  remember(): void {
    try {
      writeFileSync(this.file, "", { mode: 0o600 });
    } catch {}
  }

  forget(): void {
    rmSync(this.file, { force: true });
  }

  /** Whether there was one since this was asked last. */
  take(): boolean {
    const failed = existsSync(this.file);
    if (failed) this.forget();
    return failed;
  }
}
