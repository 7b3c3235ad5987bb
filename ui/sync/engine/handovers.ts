/** The files that a shared folder carries from now on, by their numbers. Some may still have to go from the server. */
export class Handovers {
  /** Of a file that waits, the share didn't have all yet when it was asked last. */
  private readonly files = new Map<string, "due" | "waits">();

  get size(): number {
    return this.files.size;
  }

  has(file: string): boolean {
    return this.files.has(file);
  }

  add(file: string): void {
    if (!this.has(file)) this.files.set(file, "due");
  }

  wait(file: string): void {
    this.files.set(file, "waits");
  }

  isWaiting(file: string): boolean {
    return this.files.get(file) === "waits";
  }

  delete(file: string): void {
    this.files.delete(file);
  }

  /** The share has more than before, of this file or of any. False if nothing waited for that. */
  askAgain(file?: string): boolean {
    const asked = file === undefined ? [...this.files.keys()] : [file];
    const waiting = asked.filter((other) => this.files.get(other) === "waits");
    for (const other of waiting) this.files.set(other, "due");
    return waiting.length > 0;
  }

  replace(files: Iterable<string>): void {
    const before = new Map(this.files);
    this.files.clear();
    for (const file of files) this.files.set(file, before.get(file) ?? "due");
  }

  *due(): Generator<string> {
    for (const [file, state] of this.files) if (state === "due") yield file;
  }
}
