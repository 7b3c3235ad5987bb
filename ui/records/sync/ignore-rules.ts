import { isMissingEntryError } from "../../../shared/fs/errors";
import type { IVaultFs } from "../../../shared/fs/types";

/** Names what stays on this device, a pattern on each line. It stays there itself. */
export const IGNORE_FILE = ".quimbelignore";

/** Nobody writes more by hand, and each one is tried with every file. */
const MAX_RULES = 1000;

/** What the person keeps on this device. */
export class IgnoreRules {
  private matchers: readonly ((path: string) => boolean)[] = [];

  async load(fs: Pick<IVaultFs, "read">): Promise<void> {
    const bytes = await fs.read(IGNORE_FILE).catch((error: unknown) => {
      if (isMissingEntryError(error)) return new Uint8Array();
      throw error;
    });
    const lines = new TextDecoder().decode(bytes).split(/\r?\n/);
    const patterns = lines.map((line) => line.trim()).filter((line) => line !== "" && !line.startsWith("#"));
    this.matchers = patterns.slice(0, MAX_RULES).map(ignorePatternMatcher);
  }

  readonly has = (path: string): boolean => this.matchers.some((matches) => matches(path));
}

/**
 * Whether a pattern names a file, or a folder above it. "*" and "?" stand for anything but a slash, "**" for anything at
 * all. A pattern with a slash before it begins at the vault's root. Takes time by the length of both alone: a regular
 * expression with many stars would try every way to share a name between them.
 */
export function ignorePatternMatcher(pattern: string): (path: string) => boolean {
  const isAnchored = pattern.startsWith("/");
  const parts = pattern.replace(/^\/|\/+$/g, "").match(/\*\*+|./gu) ?? [];
  if (parts.length === 0) return () => false;
  const isRun = (index: number) => parts[index]?.startsWith("*") === true;
  return (path) => {
    /** After how many of the parts the path may stand now. */
    let reached = new Set<number>();
    const reach = (states: Set<number>, from: number) => {
      states.add(from);
      // A star may stand for nothing.
      for (let index = from; isRun(index); index += 1) states.add(index + 1);
    };
    let before = "";
    for (const character of path) {
      if (character === "/" && reached.has(parts.length)) return true;
      if (before === "" || (before === "/" && !isAnchored)) reach(reached, 0);
      const next = new Set<number>();
      for (const index of reached) {
        const part = parts[index];
        if (part === undefined) continue;
        if (isRun(index) && (part !== "*" || character !== "/")) reach(next, index);
        else if (part === character || (part === "?" && character !== "/")) reach(next, index + 1);
      }
      reached = next;
      before = character;
    }
    return reached.has(parts.length);
  };
}
