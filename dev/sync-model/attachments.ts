import type { ModelDevice } from "./device";
import { type Words, wordsIn } from "./words";

/** What people have notes show. */
export const ATTACHMENTS = ["c.png", "F/d.txt", "G/c.png", "F/e.png"] as const;

interface Placed {
  readonly owner: string;
  readonly path: string;
  readonly word: string;
}

/** Which files that are no notes are somebody's alone, as the people who made them would say. */
export class Attachments {
  /** What each person shows others in their notes. */
  private readonly shown = new Set<string>();
  /** Words of files that may be somebody's alone. That depends on what had left before a private note showed them. */
  private readonly doubtful = new Set<string>();
  /** Files that private notes show and that nobody with their owner's computers has touched since. */
  private placed: Placed[] = [];

  constructor(private readonly words: Words) {}

  /** A private note has a new file. */
  add({ owner }: ModelDevice, path: string, word: string): void {
    this.doubtful.add(word);
    if (this.shown.has(`${owner} ${path}`)) return;
    this.words.keep(word, owner);
    this.placed.push({ owner, path, word });
  }

  /** Somebody lets others see a note with this text. What members name isn't theirs for that. */
  show({ owner, options }: ModelDevice, text: string, devices: readonly ModelDevice[]): void {
    for (const path of filesShownIn(text)) {
      this.shown.add(`${owner} ${path}`);
      this.touch(owner, path);
      const own = devices.filter((device) => device.options.owner === options.owner);
      // Another one may have more in it, or have it elsewhere.
      const words = own.flatMap(({ disk }) => wordsIn(disk.texts()[path] ?? ""));
      this.release(words, owner);
    }
  }

  private release(words: readonly string[], owner: string): void {
    const own = this.words.keptBy(words, owner);
    this.words.release(own);
    for (const word of own) this.doubtful.add(word);
  }

  /** A private note shows these files from now on, or one that shows them becomes private. */
  hide(text: string, texts: Readonly<Record<string, string>>): void {
    for (const path of filesShownIn(text)) for (const word of wordsIn(texts[path] ?? "")) this.doubtful.add(word);
  }

  /** What somebody writes into a file is for the same people. */
  write({ owner }: ModelDevice, text: string, word: string): void {
    const before = wordsIn(text);
    if (before.some((other) => this.doubtful.has(other))) this.doubtful.add(word);
    if (this.words.keptBy(before, owner).length > 0) this.words.keep(word, owner);
  }

  /** Its owner has another file there, or none. */
  touch(owner: string, path: string): void {
    this.placed = this.placed.filter((file) => file.owner !== owner || file.path !== path);
  }

  mayBeSecret(text: string): boolean {
    return wordsIn(text).some((word) => this.doubtful.has(word));
  }

  /** Where a private note shows something else than its owner has put there. */
  exchanged(devices: readonly ModelDevice[]): string[] {
    return this.placed.flatMap(({ owner, path, word }) =>
      devices
        .filter((device) => device.owner === owner)
        .filter(({ disk }) => !wordsIn(disk.texts()[path] ?? "").includes(word))
        .map(({ name }) => `${path} on ${name}`),
    );
  }
}

export function filesShownIn(text: string): string[] {
  return [...text.matchAll(/!\[\[([^\]]+)\]\]/g)].map(([, path]) => path!);
}
