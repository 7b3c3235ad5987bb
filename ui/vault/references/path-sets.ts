/** Sets of paths by key. Nearly all of them hold a single path, which then needs no set of its own. */
export class PathSets {
  private readonly paths = new Map<string, string | Set<string>>();

  get(key: string): Iterable<string> {
    const found = this.paths.get(key);
    return found === undefined ? [] : typeof found === "string" ? [found] : found;
  }

  add(key: string, path: string): void {
    const found = this.paths.get(key);
    if (found === undefined) this.paths.set(key, path);
    else if (typeof found !== "string") found.add(path);
    else if (found !== path) this.paths.set(key, new Set([found, path]));
  }

  delete(key: string, path: string): void {
    const found = this.paths.get(key);
    if (found === path) this.paths.delete(key);
    else if (typeof found === "object" && found.delete(path) && found.size === 0) this.paths.delete(key);
  }

  clear(): void {
    this.paths.clear();
  }
}
