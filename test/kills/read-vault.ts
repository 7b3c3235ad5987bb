import fs from "node:fs";
import path from "node:path";

interface KnownFile {
  readonly version: string;
  readonly modifiedAt: number;
  readonly text: string;
}

const known = new Map<string, KnownFile>();

/**
 * The texts of all files by their paths; without those the application keeps for itself if `hidden` is false. Nothing
 * else runs meanwhile, and a file that hasn't changed isn't read again.
 */
export function readVault(root: string, { hidden = true } = {}): Map<string, string> {
  const texts = new Map<string, string>();
  const read = (folder: string): void => {
    for (const entry of unlessGone(() => fs.readdirSync(path.join(root, folder), { withFileTypes: true })) ?? []) {
      if (!hidden && entry.name.startsWith(".")) continue;
      const name = path.posix.join(folder, entry.name);
      if (entry.isDirectory()) read(name);
      else {
        const text = unlessGone(() => readFile(path.join(root, name)));
        if (text !== null) texts.set(name, text);
      }
    }
  };
  read("");
  return texts;
}

/** As `readVault`, while others may be at work: what moves meanwhile would be found at both places, or at none. */
export function readVaultAtOnce(root: string): Map<string, string> {
  for (let before = readVault(root); ; ) {
    const now = readVault(root);
    if (now.size === before.size && [...now].every(([path, text]) => before.get(path) === text)) return now;
    before = now;
  }
}

/** When a file was changed that was read last. */
export function modifiedAt(root: string, name: string): number {
  return known.get(path.join(root, name))?.modifiedAt ?? 0;
}

function readFile(file: string): string {
  const { ino, size, mtimeMs: modifiedAt, ctimeMs } = fs.lstatSync(file);
  const version = `${ino} ${size} ${modifiedAt} ${ctimeMs}`;
  const before = known.get(file);
  if (before?.version === version) return before.text;
  const text = fs.readFileSync(file, "utf8");
  known.set(file, { version, modifiedAt, text });
  return text;
}

/** What moves meanwhile is found in the next look. */
function unlessGone<T>(read: () => T): T | null {
  try {
    return read();
  } catch {
    return null;
  }
}
