/**
 * Names of files that somebody is about to create. Between finding a name free and creating the file others could
 * find it free too.
 */
export class NameReservations {
  private readonly taken = new Set<string>();

  /** Null when somebody else has it. */
  reserve(path: string): (() => void) | null {
    // Some file systems take two names for one when only letter case or Unicode form differ.
    const key = path.normalize("NFC").toLowerCase();
    if (this.taken.has(key)) return null;
    this.taken.add(key);
    return () => {
      this.taken.delete(key);
    };
  }
}
