import { isMissingEntryError } from "../../../shared/fs/errors";
import { folderOf } from "../../../shared/fs/paths";
import type { IVaultFs } from "../../../shared/fs/types";

/** Names what stays on this device, a pattern on each line. It stays there itself. */
export const IGNORE_FILE = ".quimbelignore";

/** Nobody writes more by hand, and each one is tried with every file. */
const MAX_RULES = 1000;

/** What the person keeps on this device. */
export class IgnoreRules {
  private matchers: readonly ((path: string) => boolean)[] = [];
  private begun = 0;
  private taken = 0;

  async load(fs: Pick<IVaultFs, "read">): Promise<void> {
    const reading = ++this.begun;
    const bytes = await fs.read(IGNORE_FILE).catch((error: unknown) => {
      if (isMissingEntryError(error)) return new Uint8Array();
      throw error;
    });
    // Somebody else has read it later, and is done already.
    if (reading < this.taken) return;
    this.taken = reading;
    this.take(new TextDecoder().decode(bytes));
  }

  take(text: string): void {
    const patterns = text.split(/\r?\n/).filter(isPattern);
    this.matchers = patterns.slice(0, MAX_RULES).map((line) => ignorePatternMatcher(line.trim()));
  }

  readonly has = (path: string): boolean => this.matchers.some((matches) => matches(path));
}

function isPattern(line: string): boolean {
  return line.trim() !== "" && !line.trim().startsWith("#");
}

/** The rules with another one, where the first stands that keeps a path here. */
export function withRule(text: string, rule: string, path: string): string {
  const lines = linesOf(text);
  const at = lines.findIndex((line) => isPattern(line) && ignorePatternMatcher(line.trim())(path));
  const [ending = "\n"] = /\r?\n/.exec(text) ?? [];
  return lines.toSpliced(Math.max(0, at), 0, rule + ending).join("");
}

export function withoutRule(text: string, rule: string): string {
  return linesOf(text)
    .filter((line) => line.trim() !== rule)
    .join("");
}

/** The rules without those that named this path alone. What stands for any name may be meant for files that are to come. */
export function withoutRulesFor(
  text: string,
  path: string,
  isAnythingThere: (matches: (path: string) => boolean) => boolean,
): string {
  const isLeft = (line: string) => {
    const pattern = line.trim();
    if (!isPattern(line) || /[*?]/.test(pattern)) return true;
    const matches = ignorePatternMatcher(pattern);
    return !matches(path) || matches(folderOf(path)) || isAnythingThere(matches);
  };
  return linesOf(text).filter(isLeft).join("");
}

/** Each with its ending. */
const linesOf = (text: string) => text.match(/[^\n]*\n|[^\n]+$/g) ?? [];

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
