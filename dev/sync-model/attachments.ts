import { folderOf, isHiddenVaultPath, joinPath } from "../../shared/fs/paths";
import { extensionOf } from "../../ui/vault/fs/classification";
import { areAlike, type ModelDevice } from "./device";
import { idIn, isPrivate, type Words, wordsIn } from "./words";

/** What people have notes show. */
export const ATTACHMENTS = ["c.png", "F/d.txt", "G/c.png", "F/e.png"] as const;

interface Placed {
  readonly owner: string;
  readonly path: string;
  readonly word: string;
}

const isNote = (path: string) => path.endsWith(".md");

/** Which files that are no notes are somebody's alone, as the people who made them would say. */
export class Attachments {
  /** What each person shows others in their notes. */
  private readonly shown = new Set<string>();
  /** Words of files that may be somebody's alone. That depends on what had left before a private note showed them. */
  private readonly doubtful = new Set<string>();
  /** Where such a file has no words any more. */
  private readonly emptied = new Set<string>();
  /** Files that private notes show and that nobody with their owner's computers has touched since. */
  private placed: Placed[] = [];
  /** Those that another program has added to private notes since all came to rest. Nobody may have looked at them yet. */
  private unseen: Placed[] = [];
  /** By its words, as what and where the application knows a file that was added or copied since then. */
  private readonly told = new Map<string, { readonly path: string; readonly text: string }>();
  /**
   * Where somebody has changed or deleted a file since all came to rest, with what was deleted. A new one there may count as
   * that one.
   */
  private readonly touched = new Map<string, string>();

  /** New files since all came to rest. */
  private fresh: Placed[] = [];

  /** What others had a note show just as it became private. New files of that name may be somebody's alone. */
  private wished: string[] = [];

  /** What another program has moved away from these places since all came to rest. */
  private readonly movedOn = new Map<string, string>();

  /** What private notes showed that are gone since all came to rest. Nobody may have noticed yet. */
  private readonly leftBehind = new Set<string>();

  constructor(private readonly words: Words) {}

  /** A private note has a new file. The application knows at once whose it is if somebody has added it there. */
  add(device: ModelDevice, path: string, word: string, devices: readonly ModelDevice[], isSeen: boolean): void {
    const { owner } = device;
    this.doubtful.add(word);
    // Before anybody has looked, the file that lay there until now may count as the one which the note shows.
    for (const before of wordsIn(this.movedOn.get(`${owner} ${path}`) ?? "")) this.doubtful.add(before);
    const isKnown = this.isShown(owner, path) || this.touched.has(`${owner} ${path}`);
    if (isKnown || devices.some((other) => isShownWithoutId(other, path))) return;
    this.words.keep(word, owner);
    if (isSeen) this.told.set(word, { path, text: `${word}\n` });
    else this.unseen.push({ owner, path, word });
    // Of two files that one person gives the same name on two computers, one gets another. A note that shows both has the
    // same line on each, which may become one.
    const isTwice = devices.some((other) => other !== device && other.owner === owner && other.disk.texts()[path]);
    if (isTwice) this.touch(owner, path);
    else this.placed.push({ owner, path, word });
  }

  /** Somebody lets others see a note with this text. What members name isn't theirs for that. */
  show({ owner, options }: ModelDevice, text: string, devices: readonly ModelDevice[]): void {
    for (const path of filesShownIn(text)) {
      this.shown.add(`${owner} ${path}`);
      this.touch(owner, path);
      const own = devices.filter((device) => device.options.owner === options.owner);
      // Another one may have more in it, or have it elsewhere.
      const files = own.flatMap(({ disk }) => Object.entries(disk.texts()));
      const words = files.flatMap(([at, file]) => (isNamedBy(at, path) ? wordsIn(file) : []));
      this.release(words, owner);
    }
  }

  private release(words: readonly string[], owner: string): void {
    const own = this.words.keptBy(words, owner);
    this.words.release(own);
    for (const word of own) this.doubtful.add(word);
  }

  /** A private note shows these files from now on, or one that shows them becomes private. */
  hide(
    { owner }: ModelDevice,
    text: string,
    devices: readonly ModelDevice[],
    isKnown?: (path: string, text: string) => boolean,
  ): void {
    const own = devices.filter((device) => device.owner === owner);
    this.doubt(text, own, isKnown);
  }

  /** Somebody has a note show something that somebody else may have made private by now. */
  wish(text: string, devices: readonly ModelDevice[]): void {
    this.wished.push(...filesShownIn(text));
    this.doubt(text, devices);
  }

  /** Whatever a text shows on these devices may be somebody's alone. */
  doubt(
    text: string,
    devices: readonly ModelDevice[],
    isKnown: (path: string, text: string) => boolean = () => false,
  ): void {
    for (const { disk } of devices) {
      const texts = disk.texts();
      const shown = filesShownIn(text).flatMap((path) => leadsTo(path, texts));
      for (const path of shown) {
        if (isKnown(path, texts[path]!)) continue;
        const words = wordsIn(texts[path]!);
        for (const word of words) this.doubtful.add(word);
        if (words.length === 0) this.emptied.add(path);
      }
    }
    // What was deleted elsewhere may still come, and stay where a private note shows it by then.
    const gone = devices.flatMap(({ owner }) => filesShownIn(text).map((path) => this.touched.get(`${owner} ${path}`)));
    for (const word of gone.flatMap((deleted = "") => wordsIn(deleted))) this.doubtful.add(word);
  }

  /** A private note goes. Of files that nobody has had time to look at, nobody can tell later that they belonged to it. */
  private leave({ owner }: ModelDevice, text: string, devices: readonly ModelDevice[]): void {
    const shown = new Set(filesShownIn(text));
    for (const path of shown) this.leftBehind.add(`${owner} ${path}`);
    const isIt = (file: Placed) => file.owner === owner && shown.has(file.path);
    for (const { path, word } of this.unseen.filter(isIt)) {
      const texts = devices.map(({ disk }) => disk.texts()[path] ?? "");
      this.release([word, ...texts.flatMap(wordsIn)], owner);
    }
    for (const { path } of this.placed.filter(isIt)) this.touch(owner, path);
  }

  /** Somebody deletes a file. If nobody has had time to look at it, nobody can tell later what a copy was made of. */
  delete(device: ModelDevice, path: string, text: string, devices: readonly ModelDevice[]): void {
    const { owner, disk } = device;
    const words = wordsIn(text);
    const isCopied = Object.entries(disk.texts()).some(
      ([at, other]) => at !== path && wordsIn(other).some((word) => words.includes(word)),
    );
    if (isCopied && this.isUnseen(owner, path)) this.release(words, owner);
    this.touch(owner, path, text);
    this.mistake();
    if (isPrivate(text)) this.leave(device, text, devices);
  }

  /** A file has another name. If nobody has had time to look at it, nobody can tell later that a private note showed it. */
  move(device: ModelDevice, path: string, to: string, devices: readonly ModelDevice[]): void {
    const { owner, disk } = device;
    const text = disk.texts()[path]!;
    // Whoever puts it where a note for all shows it lets everybody see it.
    const isOpen = ([at, note]: readonly [string, string]) =>
      isNote(at) && !isPrivate(note) && filesShownIn(note).some((name) => isNamedBy(to, name));
    const isShown = Object.entries(disk.texts()).some(isOpen);
    if (isShown || this.isUnseen(owner, path) || this.isStray(to, text)) this.release(wordsIn(text), owner);
    for (const place of [path, to]) this.touch(owner, place);
    this.movedOn.set(`${owner} ${path}`, text);
    if (wordsIn(text).length === 0 && this.emptied.has(path)) this.emptied.add(to);
    this.take(device, to, text, devices);
  }

  /** Somebody has a new file. */
  create({ owner }: ModelDevice, path: string, word: string): void {
    if (isNote(path)) return;
    this.fresh.push({ owner, path, word });
    this.mistake();
  }

  /**
   * A new file may count as a private one of its kind that is gone: somebody could have renamed and changed that, and nothing
   * would tell the two apart.
   */
  private mistake(): void {
    const gone = [...this.touched].filter(([, text]) => wordsIn(text).some((word) => this.doubtful.has(word)));
    for (const { owner, path, word } of this.fresh) {
      const isAlike = (place: string) => place.startsWith(`${owner} `) && extensionOf(place) === extensionOf(path);
      if (gone.some(([place, text]) => isAlike(place) && !text.includes(word))) this.doubtful.add(word);
    }
  }

  private isUnseen(owner: string, path: string): boolean {
    return this.unseen.some((file) => file.owner === owner && file.path === path);
  }

  /** Another program copies a file. Its content alone tells of the copy whose it is. */
  copy(path: string, text: string): void {
    for (const word of wordsIn(text)) if (!this.told.has(word)) this.told.set(word, { path, text });
  }

  /**
   * Whether a file has another place and another text than the application knows. Nobody has had time to look at it in
   * between, and nothing tells later which file it is.
   */
  private isStray(path: string, text: string): boolean {
    const known = wordsIn(text).flatMap((word) => this.told.get(word) ?? []);
    return known.some((file) => file.path !== path && file.text !== text);
  }

  /**
   * Somebody begins to share a folder. They are asked about the files in it that no note shows on the device where they do
   * so: another one may have a private note that does, and that nobody has seen yet. It may have more in the file, too.
   */
  agree({ owner, disk }: ModelDevice, devices: readonly ModelDevice[]): void {
    const texts = disk.texts();
    const shown = notesIn(texts).flatMap((note) => filesShownIn(texts[note]!).flatMap((name) => leadsTo(name, texts)));
    for (const [path, text] of Object.entries(texts)) {
      if (isNote(path) || shown.includes(path)) continue;
      const words = wordsIn(text);
      const versions = devices.map((device) => wordsIn(device.disk.texts()[path] ?? ""));
      const isIt = (version: readonly string[]) => version.some((word) => words.includes(word));
      this.release([words, ...versions.filter(isIt)].flat(), owner);
    }
  }

  /** Everybody has seen all files. */
  rested(): void {
    this.unseen = [];
    this.wished = [];
    this.fresh = [];
    this.told.clear();
    this.touched.clear();
    this.leftBehind.clear();
    this.movedOn.clear();
  }

  /** What somebody writes into a file is for the same people. */
  write({ owner }: ModelDevice, path: string, text: string, word: string): void {
    const before = wordsIn(text);
    if (this.isStray(path, `${text}${word}\n`)) this.release(before, owner);
    if (before.length === 0 && this.emptied.has(path)) this.doubtful.add(word);
    if (before.some((other) => this.doubtful.has(other))) this.doubtful.add(word);
    if (this.words.keptBy(before, owner).length > 0) this.words.keep(word, owner);
  }

  /** Somebody takes words out of a file. */
  cut({ owner }: ModelDevice, path: string, text: string, after: string): void {
    if (this.isStray(path, after)) this.release(wordsIn(text), owner);
    if (wordsIn(after).length === 0 && this.mayBeSecret(path, text)) this.emptied.add(path);
  }

  /** Its owner has another file there, or none. Of two with one name, that may be the one with the other name by now. */
  touch(owner: string, path: string, text = ""): void {
    this.touched.set(`${owner} ${path}`, text);
    const isIt = (file: Placed) => file.path === path || text.includes(file.word);
    this.placed = this.placed.filter((file) => file.owner !== owner || !isIt(file));
  }

  /** Whether somebody has let others see a file. A name alone leads to it wherever it lies. */
  private isShown(owner: string, path: string): boolean {
    return ATTACHMENTS.some((name) => isNamedBy(path, name) && this.shown.has(`${owner} ${name}`));
  }

  /** Whether a file is somebody's alone for sure. */
  isSecret(text: string): boolean {
    return wordsIn(text).some((word) => this.words.isKept(word));
  }

  mayBeSecret(path: string, text: string): boolean {
    const words = wordsIn(text);
    return words.length === 0 ? this.emptied.has(path) : words.some((word) => this.doubtful.has(word));
  }

  /** Whether a private note shows a file whose owner has never let anybody see it in another one. */
  isShownInPrivateAlone({ owner, disk }: ModelDevice, path: string): boolean {
    if (this.shown.has(`${owner} ${path}`)) return false;
    const isIt = (shown: string) => isNamedBy(path, shown);
    return Object.values(disk.texts()).some((note) => isPrivate(note) && filesShownIn(note).some(isIt));
  }

  /** Somebody has a file at a path from now on, which a private note of theirs may show. */
  take({ owner }: ModelDevice, path: string, text: string, devices: readonly ModelDevice[]): void {
    if (isNote(path)) return;
    const own = devices.filter((device) => device.owner === owner);
    const notes = own.flatMap(({ disk }) =>
      Object.entries(disk.texts()).map(([at, note]) => ({ name: idIn(note) ?? at, note })),
    );
    // Another device of theirs may have had the note show it, and not know yet that it is private.
    const hidden = new Set(notes.flatMap(({ name, note }) => (isPrivate(note) ? name : [])));
    const isIt = (shown: string) => isNamedBy(path, shown);
    const isShown = notes.some(({ name, note }) => hidden.has(name) && filesShownIn(note).some(isIt));
    if (isShown || this.wished.some(isIt) || this.leftBehind.has(`${owner} ${path}`)) {
      for (const word of wordsIn(text)) this.doubtful.add(word);
    }
  }

  /** Files that no note shows any more to which their owner has given them. */
  exchanged(devices: readonly ModelDevice[]): string[] {
    return this.placed.flatMap(({ owner, path, word }) =>
      devices
        .filter((device) => device.owner === owner)
        .filter(({ disk, options }) => {
          const texts = disk.texts();
          // There is no room for it beside a folder that is spelled in another way.
          if (options.foldsCase && Object.keys(texts).some((other) => areAlike(path, other))) return false;
          const notes = notesIn(texts);
          const shownIn = (note: string) => filesShownIn(texts[note]!).map((name) => besideOrAt(note, name, texts));
          // Of several notes with one id, the index knows the links of one alone: those in the others follow nothing.
          const ids = notes.map((note) => idIn(texts[note]!));
          const isCopy = (id: string | undefined) => id !== undefined && ids.indexOf(id) !== ids.lastIndexOf(id);
          const isShown = notes.some((note, at) => !isCopy(ids[at]) && shownIn(note).includes(path));
          // Its name may have been taken on another computer, and the note follows.
          return isShown && !notes.flatMap(shownIn).some((name) => wordsIn(texts[name] ?? "").includes(word));
        })
        .map(({ name }) => `${path} on ${name}`),
    );
  }

  /** Notes that show nothing, since their file has lost a name again that sync alone had given it. */
  misled(devices: readonly ModelDevice[], emptied: ReadonlySet<string>): string[] {
    return devices.flatMap(({ name, disk }) => {
      const texts = disk.texts();
      const visible = Object.keys(texts).filter((path) => !isHiddenVaultPath(path));
      const isLost = (shown: string) =>
        /-\d+\.\w+$/.test(shown) && ![...visible, ...emptied].some((path) => isNamedBy(path, shown));
      return notesIn(texts).flatMap((note) => (filesShownIn(texts[note]!).some(isLost) ? [`${note} on ${name}`] : []));
    });
  }
}

/** Not those that are in History or the trash. */
function notesIn(texts: Readonly<Record<string, string>>): string[] {
  return Object.keys(texts).filter((path) => isNote(path) && !isHiddenVaultPath(path));
}

function isNamedBy(path: string, name: string): boolean {
  return path === name || path.endsWith(`/${name}`);
}

/** Where a link in a note leads first: what lies in the note's folder comes before the same path in the vault. */
function besideOrAt(note: string, name: string, texts: Readonly<Record<string, string>>): string {
  const beside = joinPath(folderOf(note), name);
  return texts[beside] === undefined ? name : beside;
}

/** A link leads to the file that lies at its path, else to any of that name. */
function leadsTo(name: string, texts: Readonly<Record<string, string>>): string[] {
  return texts[name] === undefined ? Object.keys(texts).filter((path) => isNamedBy(path, name)) : [name];
}

/** Nobody can tell who wrote in a note without an id that another program has moved. */
function isShownWithoutId({ disk }: ModelDevice, path: string): boolean {
  return Object.values(disk.texts()).some(
    (note) => !isPrivate(note) && !idIn(note) && filesShownIn(note).includes(path),
  );
}

export function filesShownIn(text: string): string[] {
  return [...text.matchAll(/!\[\[([^\]]+)\]\]/g)].map(([, path]) => path!);
}
