/**
 * Names of files that somebody is about to create. Between finding a name free and creating the file others could
 * find it free too.
 */
export class NameReservations {
  private readonly taken = new Set<string>();
  /** Folders that are about to move, each until its promise resolves. */
  private readonly closed = new Map<string, Promise<void>>();
  private readonly listeners = new Set<() => void>();

  /** Null when somebody else has it. */
  reserve(path: string): (() => void) | null {
    const key = keyOf(path);
    if (this.taken.has(key)) return null;
    this.taken.add(key);
    return () => {
      this.taken.delete(key);
      for (const listener of [...this.listeners]) listener();
    };
  }

  /** To be awaited before a name is reserved: resolves once no folder above the path is about to move. */
  async whenOpen(path: string): Promise<void> {
    for (;;) {
      const above = [...this.closed].find(([folder]) => keyOf(path).startsWith(`${folder}/`));
      if (!above) return;
      await above[1];
    }
  }

  /**
   * Waits for the files that are being created in a folder. Until the answer is called nobody begins another one: it
   * would be created in the old place, or be taken along without anybody knowing.
   */
  async closeFolder(folder: string): Promise<() => void> {
    const key = keyOf(folder);
    let open = () => {};
    const opened = new Promise<void>((resolve) => {
      open = resolve;
    });
    this.closed.set(key, opened);
    const isBusy = () => [...this.taken].some((path) => path.startsWith(`${key}/`));
    while (isBusy()) {
      await new Promise<void>((resolve) => {
        const listener = () => {
          this.listeners.delete(listener);
          resolve();
        };
        this.listeners.add(listener);
      });
    }
    return () => {
      this.closed.delete(key);
      open();
    };
  }
}

/** Some file systems take two names for one when only letter case or Unicode form differ. */
function keyOf(path: string): string {
  return path.normalize("NFC").toLowerCase();
}
