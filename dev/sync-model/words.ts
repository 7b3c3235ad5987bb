/** The words that the model's people write. No text has one by chance. */
export function wordsIn(text: string): string[] {
  return text.match(/\bw\d+_/g) ?? [];
}

/** The words in a file. A conflict's report holds the exact bytes of its versions. */
export function wordsInFile(text: string): string[] {
  return [text, ...versionsIn(text)].flatMap(wordsIn);
}

/** The versions in a conflict's report. */
export function versionsIn(report: string): string[] {
  return [...report.matchAll(/^```base64\n([^`]*)^```/gm)].map(([, content]) =>
    Buffer.from(content!, "base64").toString(),
  );
}

const CLASH = /<!-- quimbel:clash-start .*<!-- quimbel:clash-end /gs;

/** A word that somebody has written once and that stands twice, but for passages that show two versions. */
export function doubledWordIn(text: string, mayStandTwice: (word: string) => boolean): string | undefined {
  const words = wordsIn(text.replace(CLASH, ""));
  return words.find((word, index) => words.indexOf(word) !== index && !mayStandTwice(word));
}

/** Which words must be somewhere. */
export class Words {
  private count = 0;
  private readonly written = new Set<string>();
  private readonly removed = new Set<string>();
  private readonly copied = new Set<string>();
  /** They may be there or not. */
  private readonly loose = new Set<string>();
  /** Files as they were when somebody deleted them. */
  private readonly deleted = new Set<string>();
  private readonly moved = new Set<string>();

  /** Whose devices alone may have them. */
  private readonly kept = new Map<string, string>();

  next(): string {
    this.count += 1;
    return `w${this.count}_`;
  }

  write(word: string): void {
    this.written.add(word);
  }

  /** It needn't be in a file that syncs any more. */
  setApart(word: string): void {
    this.written.delete(word);
  }

  /** Somebody wanted it gone. */
  remove(word: string): void {
    this.removed.add(word);
  }

  /** They may be there or not, as in one of two versions between which somebody chose. */
  loosen(words: readonly string[]): void {
    for (const word of words) this.loose.add(word);
  }

  /** Somebody deleted a file. What another had changed in it meanwhile may stay, but not the file as it was. */
  deleteFile(text: string): void {
    const words = wordsIn(text);
    for (const word of words) this.loose.add(word);
    if (words.length > 0) this.deleted.add(text);
  }

  /** They are in several files now, and removed from one of them they aren't gone. */
  copy(words: readonly string[]): void {
    for (const word of words) this.copied.add(word);
  }

  /** Whoever moves a file at the moment of its deletion keeps it. */
  moveFile(text: string): void {
    this.moved.add(text);
  }

  /** A deleted file may have stayed for a word that another had written in it. Whoever takes that out again has seen the rest. */
  changeFile(text: string): void {
    if (this.deleted.has(text)) this.moved.add(text);
  }

  /** It stands in a private note of this person. */
  keep(word: string, owner: string): void {
    this.kept.set(word, owner);
  }

  isKept(word: string): boolean {
    return this.kept.has(word);
  }

  keptBy(words: readonly string[], owner: string): string[] {
    return words.filter((word) => this.kept.get(word) === owner);
  }

  release(words: readonly string[]): void {
    for (const word of words) this.kept.delete(word);
  }

  /** Those of others that somebody has. */
  leaked(texts: readonly string[], owner: string): string[] {
    return texts.flatMap(wordsInFile).filter((word) => (this.kept.get(word) ?? owner) !== owner);
  }

  /** Whether somebody may have wanted it gone. */
  mayBeGone(word: string): boolean {
    return this.removed.has(word) || this.loose.has(word);
  }

  missing(present: ReadonlySet<string>): string[] {
    return [...this.written].filter((word) => !this.removed.has(word) && !this.loose.has(word) && !present.has(word));
  }

  /** What is there although somebody removed it. Where people have to choose, both versions stand. */
  returned(texts: readonly string[]): string[] {
    const present = new Set(texts.flatMap((text) => wordsIn(text.replace(CLASH, ""))));
    const isNews = (word: string) => !this.copied.has(word) && !this.loose.has(word) && present.has(word);
    const files = texts.filter(
      (text) => this.deleted.has(text) && !this.moved.has(text) && !wordsIn(text).some((word) => this.copied.has(word)),
    );
    return [...[...this.removed].filter(isNews), ...files.map((text) => `the file with ${wordsIn(text)}`)];
  }
}

export function idIn(text: string): string | undefined {
  return /^---\n(?:private: true\n)?id: ([\w-]+)/.exec(text)?.[1];
}

/** Whether people have made a note without an id. An editor may have given it one since. */
export function wasNameless(text: string): boolean {
  return (idIn(text) ?? "device-").startsWith("device-");
}

/** Whether a note's header says that nobody but its owner may see it. */
export function isPrivate(text: string): boolean {
  return /^---\n(?:(?!---).*\n)*?private: true\n/.test(text);
}
