import fs from "node:fs";
import path from "node:path";
import { promisify } from "node:util";
import { splitPath } from "../paths";
import { lstatMany } from "./lstat-many";

const readdir = promisify(fs.readdir);

/** Whether names that differ only in letter case meet in one entry below a folder, as on most sticks. */
export class LetterCase {
  private ignored: boolean | null = null;

  constructor(private readonly root: string) {}

  async isIgnored(): Promise<boolean> {
    if (this.ignored !== null) return this.ignored;
    const names: readonly string[] = await readdir(this.root).catch(() => []);
    for (const name of names) {
      if (!/^[ -~]*[a-z][ -~]*$/i.test(name)) continue;
      const other = name === name.toUpperCase() ? name.toLowerCase() : name.toUpperCase();
      const [one, two] = await lstatMany([name, other].map((each) => path.join(this.root, each)));
      if (!one || one instanceof Error || two instanceof Error) continue;
      // Some disks give one entry another number under each name.
      this.ignored = two !== null && !names.includes(other);
      return this.ignored;
    }
    return false;
  }
}

/** The names below a folder as they are stored at this moment, in whichever Unicode form. Each folder is read once. */
export class StoredNames {
  private readonly folders = new Map<string, Promise<ReadonlySet<string> | null>>();

  constructor(private readonly root: string) {}

  /**
   * Whether a path that leads to an entry is spelled as that and all folders above it are stored. A folder that can't be
   * listed for a moment says nothing against it, or all of its files would be gone.
   */
  async has(entry: string): Promise<boolean> {
    if (entry === "") return true;
    const { subdir: folder, filename: name } = splitPath(entry);
    let names = this.folders.get(folder);
    if (!names) {
      names = readdir(path.join(this.root, folder)).then(
        (list) => new Set(list.map(composed)),
        () => null,
      );
      this.folders.set(folder, names);
    }
    return (await names)?.has(composed(name)) !== false && this.has(folder);
  }
}

function composed(name: string): string {
  return name.normalize("NFC");
}
