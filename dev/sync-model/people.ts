import { folderOf } from "../../shared/fs/paths";
import { sha256Hex } from "../../shared/json/digest";
import { reviewTokenOf } from "../../ui/records/sync/conflict-resolution";
import { syncedFileKind } from "../../ui/records/sync/path-kinds";
import { ATTACHMENTS, Attachments } from "./attachments";
import { areAlike, type ModelDevice } from "./device";
import type { Scheduler } from "./scheduler";
import { idIn, isPrivate, versionsIn, type Words, wasNameless, wordsIn, wordsInFile } from "./words";

/** There is no room beside it for a name with a longer ending. */
const LONG_NAME = `${"a".repeat(250)}.md`;

/** Few, so that names clash all the time. The last three are others of them in another letter case. */
const NAMES = ["a.md", "b.md", "c.png", "F/a.md", "F/d.txt", "G/a.md", "G/c.png", "A.md", "f/a.md", "F/A.md"];
const SECTIONS = ["One", "Two", "Three"];

/** What somebody did to a text, which had these words until then. */
interface Change {
  readonly device: ModelDevice;
  readonly words: readonly string[];
  readonly removed?: string | undefined;
  /** What a note shows since then. */
  readonly shown?: string | undefined;
}

interface Move {
  readonly id: string;
  readonly device: ModelDevice;
  readonly from: string;
  readonly to: string;
}

interface Deletion extends Omit<Move, "to"> {
  readonly text: string;
}

/** What people and their programs do with the files of a device. All of it is done at once. */
export class People {
  constructor(
    private readonly scheduler: Scheduler,
    private readonly words: Words,
    private readonly log: (line: string) => void,
    /** Whether a file of this name goes to the others. */
    private readonly travels: (path: string) => boolean,
    /** Whether somebody shares their vault some day, or its folder F. */
    private readonly sharesVault: boolean,
    /** Whether they share it no longer from the second rest on. */
    private stopsSharing: boolean,
    private readonly devices: () => readonly ModelDevice[],
  ) {
    this.beginsToShare = sharesVault;
    this.attachments = new Attachments(words);
  }

  readonly attachments: Attachments;

  /** Notes of which there are several. */
  private readonly copiedIds = new Set<string | undefined>();
  /** Words of notes of which somebody has made a copy for everybody. */
  private readonly copiedOpenly = new Set<string>();
  /** Words that stood in a note as another program copied it with its id. */
  private readonly copiedWithId = new Set<string>();

  /** Words that were removed from a file of a device since all came to rest, by its name and by its note's id. */
  private readonly removedFrom = new Map<string, readonly string[]>();

  /** Where a program on each device keeps adding to a private note, whatever sync does meanwhile, and that note's id. */
  private readonly diaries = new Map<ModelDevice, { readonly path: string; readonly id: string | undefined }>();
  /** Those of which the note was published on another device since all came to rest. */
  private readonly openDiaries = new Set<ModelDevice>();
  /** Words with which such a program has begun a new file, since another device had moved the note away. */
  private readonly strays = new Set<string>();

  /** Where each device has moved each note from each place since all came to rest, by all three. */
  private readonly moves = new Map<string, Move>();
  /** The notes that somebody has deleted since then. */
  private readonly deletions: Deletion[] = [];
  /** Notes of which nobody can tell where they lie. */
  private readonly scatteredIds = new Set<string>();

  /**
   * Whether a note may lie in several places. If two people move it at the same time, each of them looks for it where they
   * put it: a vault and a shared folder know nothing of each other's order. And a file without an id that takes the place
   * of a note is that note for everybody else, whose id got lost.
   */
  mayLieTwice(noteId: string): boolean {
    return this.copiedIds.has(noteId) || this.scatteredIds.has(noteId);
  }

  /** Whether somebody has copied a note with its id, wherever the copies are now. */
  hasCopies(noteId: string | undefined): boolean {
    return this.copiedIds.has(noteId);
  }

  /** By words: who has exchanged their file with another one since all came to rest, while no ids tell the two apart. */
  private readonly exchangedBy = new Map<string, ModelDevice>();
  /** Those that two people have exchanged at the same time. */
  private readonly exchangedTwice = new Set<string>();

  /**
   * If one of two notes with the same id goes, its changes join the other. Nobody else has the version with which both began.
   * And whoever exchanges two files seems to have written the words of each into the other: two people, in two places.
   */
  readonly mayStandTwice = (word: string): boolean => this.copiedWithId.has(word) || this.exchangedTwice.has(word);

  hasPrivateNotes = false;
  /** Somebody has made a note private that has no id. */
  hasHiddenNameless = false;
  /** Where a file without an id was that somebody has changed and moved at once. A new one there counts as that file. */
  readonly lostTrackAt = new Set<string>();
  hadReaders = false;
  /** The ids and words of private notes that are gone. Others keep what they had of them. */
  readonly leftWithOthers = new Set<string>();
  /** The last word that somebody took out of each note without an id: nothing else tells whose it was. */
  readonly lastWords = new Map<string, string>();
  /** The ids of notes that their owners published after all, while another of their devices may not know yet. */
  private readonly published = new Set<string>();
  /** The words of notes without an id that were published since all came to rest. */
  private readonly publishedNameless = new Set<string>();
  /** Those that their owner hasn't made private again, by their ids and owners. */
  readonly publishedForGood = new Set<string>();
  /** Of these, the ones that were published since all came to rest. */
  private readonly publishedNow = new Set<string>();
  /**
   * The ids of notes that were made private just before their owners published them. If another device has gone on with one in
   * between, it can't tell which came last, and the note may be private in the end.
   */
  private readonly publishedAtOnce = new Set<string>();
  /**
   * Private notes that were changed or published on a device that has lost what it had agreed on with the others. It can't tell whether
   * they were private then, so they stay private there.
   */
  readonly doubtful = new Set<string>();
  /** Those of which all devices of their owners know that they are private. */
  private readonly hidden = new Map<string, string>();
  /** Words that were written into private notes, by the notes' ids. */
  private readonly keptIn = new Map<string, readonly string[]>();
  /** What stood in each note as one of these was written, or had just been removed from it. */
  private readonly keptBeside = new Map<string, readonly string[]>();

  /** By device and path. Some of it may not be saved yet. */
  private readonly typed = new Map<string, readonly string[]>();
  /** Since all came to rest, somebody has typed. */
  private isTyped = false;

  /** What was said of notes in their properties, by the notes' ids. Two people may say it at the same time. */
  private readonly states = new Map<string, readonly string[]>();
  /** Of these, somebody who sets them anew knows what the others had said. */
  private readonly oldStates = new Set<string>();

  /**
   * Notes that went into a shared folder, or out of one, since all came to rest, or whose place a file without an id has.
   * Whoever is asked about two values of theirs may keep both notes.
   */
  private readonly parted = new Set<string>();

  /** The words of each note as that was said. Two devices may have given it an id at the same time, of which one stays. */
  private readonly describedWords = new Map<string, readonly string[]>();

  /** What was said of these notes. */
  statesOf(texts: readonly string[]): readonly string[] {
    return texts.flatMap((text) => {
      const [id, words] = [idIn(text), wordsIn(text)];
      const isMeant = (other: string) =>
        other === id || this.describedWords.get(other)?.some((word) => words.includes(word));
      return id ? [...this.states].flatMap(([other, states]) => (isMeant(other) ? states : [])) : [];
    });
  }

  /** The first word of each file that began in the place of another since all came to rest, with the words of that one. */
  private readonly renewals = new Map<string, { readonly device: ModelDevice; readonly before: readonly string[] }>();
  /** Beside which words each was written. */
  private readonly company = new Map<string, { readonly device: ModelDevice; readonly words: readonly string[] }>();
  /** All files, as they were when all came to rest. */
  private readonly restedTexts = new Set<string>();
  /** Those of them that all devices had. */
  private commonTexts: ReadonlySet<string> = new Set();

  /** Since all came to rest. */
  private readonly changes: Change[] = [];
  /**
   * The words of files that somebody has moved into a shared folder since then, also those just removed from them, and on which
   * device they did so last.
   */
  private readonly brought = new Map<string, ModelDevice>();
  /** Whether a part of somebody's vault begins to be shared with the next rest. */
  private beginsToShare: boolean;

  /** By the first words of files without an id: the note that somebody had just deleted there, or moved from there. */
  private readonly successors = new Map<string, string>();

  /**
   * The notes that a text may be for everybody else, although it is another file. Nobody tells that from a note that has
   * lost its id, and if its owner makes that one private, it stays with whoever has it.
   */
  mistakenFor(text: string): string[] {
    return wordsIn(text).flatMap((word) => this.successors.get(word) ?? []);
  }

  /** Whether the server has lost something since then. */
  private isSetBack = false;
  /** From which files went. A server that has lost that gives them to devices that were off. */
  readonly emptied = new Set<string>();

  /** What both sides of a change began with may be gone, and what one of them removed is back then. */
  setBack(): void {
    this.isSetBack = true;
    this.words.copy([...this.removedFrom.values()].flat());
  }

  /** What each device has written since all came to rest. */
  private readonly news = new Map<ModelDevice, string[]>();
  /** What somebody had written just before they could only read: the others may never get it. */
  private readonly lateNews = new Set<string>();
  /** Some may not know yet that they can only read. */
  private readonly barred = new Set<ModelDevice>();
  /** Of these, whose storage was full by then: the application can't write down that they may only read. */
  private readonly barredWhenFull = new Set<ModelDevice>();
  /** What was written into copies of what others share, with no right to change it there. */
  private readonly scribbles = new Map<string, ModelDevice>();
  /** Of these and what stood beside them, what comes to lie beside the folder since all came to rest. */
  private readonly parting = new Set<string>();

  /** Somebody may write no more. What they have just done, the others may get or not. */
  bar(device: ModelDevice): void {
    this.hadReaders = true;
    this.barred.add(device);
    if (device.isFull) this.barredWhenFull.add(device);
    else this.barredWhenFull.delete(device);
    for (const word of this.news.get(device) ?? []) this.lateNews.add(word);
    this.words.loosen(this.news.get(device) ?? []);
    for (const text of Object.values(device.files())) this.partFromWithheld(device, text);
  }

  /**
   * While a copy has the same id, a note doesn't leave. Whatever then happens to it there, all of it comes to lie where files
   * do that are for nobody else.
   */
  private partFromWithheld(device: ModelDevice, text: string): void {
    if (!this.hasCopies(idIn(text))) return;
    for (const word of this.onlyWith(device, wordsIn(text))) this.setApart(device, word);
  }

  /** Whoever may only read has other programs all the same. What these do concerns nobody else. */
  async scribble(device: ModelDevice): Promise<void> {
    const path = this.pick(visibleFiles(device));
    const free = this.pick(this.freeNames(device));
    const chance = this.scheduler.random();
    if (path && chance < 0.3) {
      this.tell(device, `tidies out ${path}`);
      this.endDiary(device);
      const text = device.disk.texts()[path]!;
      const words = wordsIn(text);
      for (const word of words) this.scribbles.delete(word);
      // Not only in a private note of theirs: what they wrote in one that its owner has taken back was here alone, too.
      this.words.loosen(this.onlyWith(device, words));
      this.attachments.delete(device, path, text, this.devices());
      // Of two versions, nobody else has this one, nor of two values the one that they are asked about.
      const isAsked = device.engine?.conflicts().some((conflict) => conflict.path === path);
      if (isAsked) this.words.loosen([...words, ...this.statesOf([text])]);
      // As with what they write, the next start may take that for a change like any other.
      if (device.isFull && this.barredWhenFull.has(device)) this.words.loosen(words);
      await device.disk.delete(path);
      return removeEmptyFolder(device, path);
    }
    if (path && free && chance < 0.4) {
      if (endingOf(path) !== endingOf(free)) return;
      this.tell(device, `has ${path} at ${free}`);
      this.endDiary(device);
      this.attachments.move(device, path, free, this.devices());
      await device.disk.rename(path, free);
      return removeEmptyFolder(device, path);
    }
    const to = chance < 0.6 ? free : path;
    if (!to) return;
    const word = this.words.next();
    this.tell(device, `scribbles ${word} into ${to}`);
    // What no application could write down, the next start takes for a change like any other.
    if (!device.isFull && !device.isFailing) this.words.keep(word, device.owner);
    this.scribbles.set(word, device);
    if (to === free) this.attachments.take(device, to, word, this.devices());
    const text = device.disk.texts()[to] ?? firstText(to, word, chance < 0.5).replace(word, "");
    device.disk.put(to, this.withWord(to, text, word));
  }

  /** Those that nobody else has. */
  private onlyWith({ owner }: ModelDevice, words: readonly string[]): string[] {
    const others = this.devices().filter((device) => device.owner !== owner);
    const theirs = new Set(others.flatMap((device) => Object.values(device.files()).flatMap(wordsInFile)));
    return words.filter((word) => !theirs.has(word));
  }

  /**
   * Somebody lets others see a note again. Whoever has kept it, and wrote in it while they could only read, finds their
   * version beside the folder: nobody can tell what else in it was meant for the others. So does whoever can only read now.
   */
  private partFromScribbles({ owner }: ModelDevice, text: string): void {
    const words = wordsIn(text);
    for (const device of this.devices().filter((other) => other.owner !== owner)) {
      for (const theirs of Object.values(device.files()).map(wordsIn)) {
        const isForNobody =
          this.barred.has(device) || theirs.some((word) => this.scribbles.has(word) || this.lateNews.has(word));
        const isIt = isForNobody && theirs.some((word) => words.includes(word));
        for (const word of isIt ? this.onlyWith(device, theirs) : []) {
          this.parting.add(word);
          this.setApart(device, word);
        }
      }
    }
  }

  private setApart(device: ModelDevice, word: string): void {
    this.words.setApart(word);
    this.scribbles.set(word, device);
  }

  /**
   * Somebody who may write again puts a file there for the others, unless it is a private note. What was added to a picture
   * below their words was for the same people.
   */
  private giveScribbles(path: string, text: string): void {
    const [words, isNote] = [wordsIn(text), path.endsWith(".md")];
    const begin = words.findIndex((word) => this.scribbles.has(word));
    if (begin >= 0 && !isPrivate(text))
      this.words.release(words.filter((word, index) => this.scribbles.has(word) || (!isNote && index > begin)));
  }

  /**
   * Sync hides what a program has begun in a private note's place as soon as it sees that. Elsewhere it is a new file, which
   * somebody has put there for everybody.
   */
  private giveStrays(text: string): void {
    if (!isPrivate(text)) this.words.release(wordsIn(text).filter((word) => this.strays.has(word)));
  }

  /** Those that are nowhere on the device any more where they were written. */
  lostScribbles(): string[] {
    return [...this.scribbles].flatMap(([word, { disk }]) => {
      const isThere = Object.values(disk.texts()).some((text) => wordsInFile(text).includes(word));
      return isThere || this.words.mayBeGone(word) ? [] : [word];
    });
  }

  /** What somebody wrote into a file while another gave it a new name, and that now stands in the new file. */
  misplaced(texts: readonly string[]): string[] {
    return [...this.renewals].flatMap(([renewal, { device, before }]) => {
      const [text] = texts.filter((other) => wordsIn(other).includes(renewal));
      return wordsIn(text ?? "").filter((word) => {
        const company = this.company.get(word);
        return company && company.device !== device && before.some((other) => company.words.includes(other));
      });
    });
  }

  /** All are about to come to rest. */
  beginRest(devices: readonly ModelDevice[]): void {
    if (this.beginsToShare) for (const device of devices) this.attachments.agree(device, devices);
  }

  /** Everybody knows of all that was done. */
  rested(devices: readonly ModelDevice[]): void {
    for (const change of this.changes) if (this.mayReturn(change)) this.words.copy([change.removed!]);
    for (const deletion of this.deletions) if (this.isChangedAlike(deletion)) this.words.moveFile(deletion.text);
    this.changes.length = 0;
    this.brought.clear();
    if (!this.beginsToShare) this.stopsSharing = false;
    this.beginsToShare = false;
    this.renewals.clear();
    this.company.clear();
    this.restedTexts.clear();
    for (const { name, disk } of devices) {
      for (const [path, text] of Object.entries(disk.texts())) this.restedTexts.add(`${name} ${path}\n${text}`);
    }
    const [first, ...others] = devices.map(
      ({ disk }) => new Set(Object.entries(disk.texts()).map((file) => file.join("\n"))),
    );
    this.commonTexts = new Set([...first!].filter((file) => others.every((files) => files.has(file))));
    this.attachments.rested();
    // Where another file lies by now that is for everybody, so is what is written in it. So it is if the note has been
    // published, wherever that has gone.
    for (const [device, { path }] of [...this.diaries]) {
      const text = device.disk.texts()[path];
      const isOpen = text === undefined ? this.openDiaries.has(device) : !isPrivate(text);
      if (isOpen) this.endDiary(device);
    }
    this.openDiaries.clear();
    for (const deletion of this.deletions) if (this.isMovedMeanwhile(deletion)) this.keepAsMoved(deletion, devices);
    this.removedFrom.clear();
    this.exchangedBy.clear();
    this.deletions.length = 0;
    this.moves.clear();
    this.parted.clear();
    this.publishedNameless.clear();
    this.publishedNow.clear();
    this.publishedAtOnce.clear();
    this.news.clear();
    this.barred.clear();
    this.parting.clear();
    this.isTyped = false;
    this.isSetBack = false;
    this.typed.clear();
    for (const id of this.states.keys()) this.oldStates.add(id);
    this.hidden.clear();
    // What the trash has says nothing of the note as it is.
    const notes = devices.flatMap((device) =>
      visibleFiles(device).map((path) => {
        const text = device.disk.texts()[path]!;
        return { id: idIn(text), isHidden: isPrivate(text), owner: device.owner };
      }),
    );
    for (const { id, isHidden, owner } of notes) {
      // Of several copies, others may have one.
      const isKnown = id !== undefined && !this.published.has(id) && !this.copiedIds.has(id);
      // Somebody may still be asked about it on one of their devices.
      const isAsked = notes.some((other) => other.id === id && other.owner === owner && !other.isHidden);
      if (isKnown && isHidden && !isAsked) this.hidden.set(id, owner);
    }
  }

  /**
   * The first version of a file in a shared folder doesn't say which one of the vault it follows: its members could find
   * out what stood there before. So if two devices have changed the file just then, what one of them removed may be back. So it
   * may as the folder is given back to the vault: whoever joins both there doesn't say with what it was joined. And what
   * somebody wrote and took out again, while another device moved the file there, that one may only then get from the vault.
   */
  private mayReturn({ device, words, removed }: Change): boolean {
    if (removed === undefined) return false;
    const isSame = (other: Change) => other.device !== device && other.words.some((word) => words.includes(word));
    const isNewThere = this.beginsToShare || this.stopsSharing || words.some((word) => this.brought.has(word));
    const isMovedMeanwhile = words.some((word) => (this.brought.get(word) ?? device) !== device);
    const isOwnNews = this.news.get(device)?.includes(removed) === true;
    return (isOwnNews && isMovedMeanwhile) || (isNewThere && this.changes.some(isSame));
  }

  /**
   * Whether another device has taken the same word out of a file as the one that deleted it afterwards, or has had it show
   * the same. Then the file stays, since somebody has changed it, and has the very text that was deleted.
   */
  private isChangedAlike({ device, text }: Deletion): boolean {
    const isIt = ({ words }: Change) => wordsIn(text).some((word) => words.includes(word));
    const doneBy = (isMeant: (other: ModelDevice) => boolean) =>
      this.changes.flatMap((change) =>
        isMeant(change.device) && isIt(change) ? (change.removed ?? change.shown ?? []) : [],
      );
    const own = doneBy((other) => other === device);
    return doneBy((other) => other !== device).some((done) => own.includes(done));
  }

  /**
   * Whether another device has moved a note from where somebody deleted it. Then it stays, and what was written in it before
   * the deletion follows it: so it may have the very text that was deleted.
   */
  private isMovedMeanwhile({ id, device, from }: Deletion): boolean {
    const places = this.placesElsewhere(device, id, from);
    const isMoved = (move: Move) => move.id === id && move.device !== device && places.includes(move.from);
    return [...this.moves.values()].some(isMoved);
  }

  /** It stays as whoever has moved it had it, who may have missed what others had removed before the deletion. */
  private keepAsMoved({ id, text }: Deletion, devices: readonly ModelDevice[]): void {
    this.words.moveFile(text);
    this.words.copy(devices.flatMap(({ name }) => this.removedFrom.get(name + id) ?? []));
  }

  /** Where others may still have a note that a device has at this path: there, and wherever that has moved it from. */
  private placesElsewhere(device: ModelDevice, id: string, path: string): readonly string[] {
    const isFrom = (move: Move) => move.id === id && move.device === device && move.to === path;
    return [path, ...[...this.moves.values()].filter(isFrom).map(({ from }) => from)];
  }

  /**
   * Words that stand in private notes and their files alone, on all devices. What others than the owner of the folder have
   * once sent, they can't take back: it may be there without any of them having room for it.
   */
  secretWords(devices: readonly ModelDevice[]): string[] {
    const texts = devices.flatMap((device) =>
      visibleFiles(device).map((path) => ({ path, text: device.disk.texts()[path]!, by: device.owner })),
    );
    type File = (typeof texts)[number];
    const isSecret = ({ path, text }: File) =>
      path.endsWith(".md") ? isPrivate(text) : this.attachments.isSecret(text);
    const isTakenBack = ({ path, by }: File) => !path.endsWith(".md") || by === devices[0]!.owner;
    // Of a copy that has the id of a private note, nothing more is sent, nor taken back.
    const shown = new Set([
      ...this.copiedOpenly,
      ...texts.filter((file) => !isSecret(file)).flatMap(({ text }) => wordsIn(text)),
    ]);
    const secret = texts.filter((file) => isSecret(file) && isTakenBack(file));
    return [...new Set(secret.flatMap(({ text }) => wordsIn(text)))].filter((word) => !shown.has(word));
  }

  /** Whether somebody has published a note. One that had no id then may have got one meanwhile, or have another name. */
  private isPublished(path: string, text: string): boolean {
    if (this.published.has(idIn(text) ?? path) || this.published.has(path)) return true;
    return wasNameless(text) && wordsIn(text).some((word) => this.publishedNameless.has(word));
  }

  /** What somebody writes into a private note is for them alone, on whichever of their devices. */
  private keep({ name, owner }: ModelDevice, path: string, text: string, word: string): void {
    const id = idIn(text) ?? path;
    if (this.isPublished(path, text)) return;
    this.words.keep(word, owner);
    this.keptIn.set(id, [...(this.keptIn.get(id) ?? []), word]);
    this.keptBeside.set(word, [...wordsIn(text), ...(this.removedFrom.get(name + path) ?? [])]);
  }

  readonly actions = {
    create: async (device: ModelDevice) => {
      const path = this.pick(this.freeNames(device));
      if (!path) return;
      const word = this.words.next();
      this.tell(device, `creates ${path}: ${word}`);
      device.disk.put(path, firstText(path, word, this.scheduler.random() < 0.7));
      this.takePlace(device, path);
      if (this.beginsToShare) this.replaceUnseen(device, path);
      this.attachments.take(device, path, word, this.devices());
      this.attachments.create(device, path, word);
      this.succeed(device, path, word);
      this.write(device, word);
    },
    createLong: async (device: ModelDevice) => {
      if (device.disk.texts()[LONG_NAME] !== undefined) return;
      const word = this.words.next();
      this.tell(device, `creates a file with a long name: ${word}`);
      device.disk.put(LONG_NAME, firstText(LONG_NAME, word, this.scheduler.random() < 0.7));
      this.takePlace(device, LONG_NAME);
      this.succeed(device, LONG_NAME, word);
      this.write(device, word);
    },
    edit: async (device: ModelDevice) => {
      const path = this.pick(visibleFiles(device));
      if (!path) return;
      const [word, text] = [this.words.next(), device.disk.texts()[path]!];
      this.tell(device, `adds ${word} to ${path}`);
      this.company.set(word, { device, words: wordsIn(text) });
      this.change(device, path, text);
      if (isPrivate(text) || this.hidden.get(idIn(text) ?? path) === device.owner) this.keep(device, path, text, word);
      if (!path.endsWith(".md")) this.attachments.write(device, path, text, word);
      device.disk.put(path, this.withWord(path, text, word));
      this.write(device, word);
      if (this.copiedIds.has(idIn(text))) this.words.copy([word]);
    },
    type: async (device: ModelDevice) => {
      const path = this.pick(visibleFiles(device).filter((name) => name.endsWith(".md")));
      if (!path || !device.hasEditor) return;
      const word = this.words.next();
      this.tell(device, `types ${word} into ${path}`);
      const text = device.disk.texts()[path]!;
      // Nobody may have noticed yet that another program has just made it private, or has put it in another note's place.
      const isNoticed = this.hidden.get(idIn(text) ?? path) === device.owner && !this.hasReplaced(device, path, text);
      if (isPrivate(text) && isNoticed) this.keep(device, path, text, word);
      // An editor rather keeps a line that another program removed beside the one that is typed.
      this.isTyped = true;
      this.typed.set(device.name + path, [...(this.typed.get(device.name + path) ?? []), word]);
      this.words.copy([...this.removedFrom.values()].flat());
      device.type(path, `${word}\n`).then(
        (isSaved) => isSaved && this.write(device, word),
        () => {},
      );
    },
    remove: async (device: ModelDevice) => {
      const path = this.pick(visibleFiles(device));
      const text = path ? device.disk.texts()[path]! : "";
      const word = this.pick(wordsIn(text.replace(STATUS, "")));
      if (!path || !word) return;
      this.tell(device, `removes ${word} from ${path}`);
      const after = text.replaceAll(`${word}\n`, "");
      this.attachments.cut(device, path, text, after);
      this.change(device, path, text, word);
      device.disk.put(path, after);
      this.words.changeFile(after);
      this.removeWord(device, path, word);
      this.mistakeEmpty(path, after);
      if (wordsIn(after).length === 0 && !idIn(after)) this.lastWords.set(path, word);
    },
    /** A program that leaves a file as long as it was, and gives it the time that it had. */
    retouch: async (device: ModelDevice) => {
      const path = this.pick(visibleFiles(device));
      const text = path ? device.disk.texts()[path]! : "";
      const next = this.words.next();
      const word = this.pick(wordsIn(text.replace(STATUS, "")).filter((other) => other.length === next.length));
      if (!path || !word) return;
      this.tell(device, `puts ${next} in place of ${word} in ${path}, which looks as it did`);
      if (isPrivate(text) || this.hidden.get(idIn(text) ?? path) === device.owner) this.keep(device, path, text, next);
      if (!path.endsWith(".md")) this.attachments.write(device, path, text, next);
      this.change(device, path, text, word);
      const { modifiedAt } = (await device.disk.stat(path))!;
      device.disk.put(path, text.replaceAll(word, next), modifiedAt);
      this.removeWord(device, path, word);
      this.write(device, next);
      if (this.copiedIds.has(idIn(text))) this.words.copy([next]);
    },
    /** Somebody gives a property of a note another value. */
    set: async (device: ModelDevice) => {
      const texts = device.disk.texts();
      const path = this.pick(visibleFiles(device).filter((name) => idIn(texts[name]!)));
      if (!path) return;
      const [word, text] = [this.words.next(), texts[path]!];
      const id = idIn(text)!;
      this.tell(device, `sets the status of ${path} to ${word}`);
      this.change(device, path, text);
      if (isPrivate(text) || this.hidden.get(id) === device.owner) this.keep(device, path, text, word);
      device.disk.put(path, text.replace(STATUS, "").replace(/(?<=^id: .*\n)/m, `status: ${word}\n`));
      for (const before of wordsIn(STATUS.exec(text)?.[0] ?? "")) this.removeWord(device, path, before);
      const known = this.states.get(id) ?? [];
      // Of three values that people give at the same time, one is never asked about.
      if (this.oldStates.delete(id) || known.length > 1) this.words.loosen(known);
      this.states.set(id, [...known, word]);
      this.describedWords.set(id, wordsIn(text.replace(STATUS, "")));
      this.write(device, word);
      if (this.copiedIds.has(id)) this.words.loosen([...known, word]);
      // Whoever is asked may keep both notes.
      if (this.parted.has(id) && known.length > 0) this.scatteredIds.add(id);
    },
    move: async (device: ModelDevice) => {
      const [from, to] = [this.pick(visibleFiles(device)), this.pick(this.freeNames(device))];
      if (!from || !to || endingOf(from) !== endingOf(to)) return;
      this.tell(device, `moves ${from} to ${to}`);
      this.endDiary(device);
      const text = device.disk.texts()[from]!;
      // Nobody looks in all folders for what has gone from a name that a new file has.
      if (!idIn(text) && folderOf(from) !== folderOf(to)) this.loseTrack(device, text);
      this.moveWords(device, from, to);
      await device.disk.rename(from, to);
      this.takePlace(device, to);
      await removeEmptyFolder(device, from);
    },
    swap: async (device: ModelDevice) => {
      const from = this.pick(visibleFiles(device));
      const to = this.pick(visibleFiles(device).filter((path) => path !== from && endingOf(path) === endingOf(from!)));
      if (!from || !to) return;
      this.tell(device, `swaps ${from} and ${to}`);
      this.endDiary(device);
      const texts = device.disk.texts();
      this.moveWords(device, from, to);
      this.moveWords(device, to, from);
      // Without two ids nobody can tell an exchange from changes of both.
      const [id, other] = [idIn(texts[from]!), idIn(texts[to]!)];
      if (!id || !other || id === other) {
        this.exchange(device, wordsIn(texts[from]! + texts[to]!));
        if (id && id === other) {
          this.exchangeVersions(device, id, [from, to]);
          // Where somebody else has one of two copies alone by now, what seems to have gone from the other one goes from it.
          this.words.loosen(wordsIn(texts[from]! + texts[to]!).filter((word) => this.exchangedTwice.has(word)));
        }
        // What everybody had in one of two copies stays with them, wherever its owner has put that text.
        if (id && id === other) this.showCopies([texts[from]!, texts[to]!]);
        const [hidden, ...others] = [from, to].filter((path) => isPrivate(texts[path]!));
        if (hidden && others.length === 0) {
          this.seemPublished(device, hidden, texts[hidden]!);
          // And the other one has become private.
          const open = hidden === from ? to : from;
          this.hideWithNote(device, open, texts[open]!);
        }
      }
      await device.disk.rename(from, "swap.tmp");
      await device.disk.rename(to, from);
      await device.disk.rename("swap.tmp", to);
      for (const path of [from, to]) this.takePlace(device, path);
    },
    /** Somebody keeps a file under another name, and begins a new one in its place. */
    renew: async (device: ModelDevice) => {
      const from = this.pick(visibleFiles(device));
      const to = this.pick(this.freeNames(device));
      if (!from || !to || endingOf(from) !== endingOf(to) || device.isConfused) return;
      const word = this.words.next();
      const before = device.disk.texts()[from]!;
      this.tell(device, `moves ${from} to ${to}, and has a new file there: ${word}`);
      this.endDiary(device);
      // It may have left a new file behind a moment ago, from where nobody finds it in another folder.
      if (!idIn(before) && folderOf(from) !== folderOf(to)) this.loseTrack(device, before);
      this.moveWords(device, from, to);
      await device.disk.rename(from, to);
      device.disk.put(from, firstText(from, word, false));
      this.attachments.take(device, from, word, this.devices());
      this.part(before);
      const id = idIn(before);
      if (id) this.successors.set(word, id);
      // For a folder that is shared just then, or into which it goes, the note itself is a new one where it lies now.
      const isNewThere = this.beginsToShare || (this.sharesVault && to.startsWith("F/"));
      if (isNewThere) this.changes.push({ device, words: wordsIn(before) });
      for (const path of [from, to]) this.takePlace(device, path);
      this.write(device, word);
      // Whoever sees one of both places alone can't tell. Without an id, nor can anybody of a private note, or as the folder is
      // shared no longer.
      const isKnown = id !== undefined || !(isPrivate(before) || this.stopsSharing);
      const isSeen = folderOf(from) === folderOf(to) && isKnown;
      if (isSeen && this.restedTexts.has(`${device.name} ${from}\n${before}`))
        this.renewals.set(word, { device, before: wordsIn(before) });
    },
    moveFolder: async (device: ModelDevice) => {
      const [from, to] = this.scheduler.random() < 0.5 ? ["F", "G"] : ["G", "F"];
      for (const path of visibleFiles(device)) {
        const target = to + path.slice(1);
        if (!path.startsWith(`${from}/`) || !this.freeNames(device).includes(target)) continue;
        this.tell(device, `moves ${path} to ${target}`);
        this.endDiary(device);
        this.moveWords(device, path, target);
        await device.disk.rename(path, target);
        this.takePlace(device, target);
        await removeEmptyFolder(device, path);
      }
    },
    /** Somebody puts a file in the place of a folder. */
    flatten: async (device: ModelDevice) => {
      const files = visibleFiles(device).filter((path) => path.startsWith("G/"));
      // One that nobody else knows of would stay in the way.
      if (files.length === 0 || !this.travels("G")) return;
      for (const path of files) await this.deleteFile(device, path);
      // There may be a report of a conflict, which nobody throws away like that.
      if (await device.disk.stat("G")) return;
      const word = this.words.next();
      this.tell(device, `has a file in place of the folder G: ${word}`);
      device.disk.put("G", `${word}\n`);
      this.write(device, word);
    },
    copy: async (device: ModelDevice) => {
      const [from, to] = [this.pick(visibleFiles(device)), this.pick(this.freeNames(device))];
      if (!from || !to || endingOf(from) !== endingOf(to)) return;
      this.tell(device, `copies ${from} to ${to}`);
      const text = device.disk.texts()[from]!;
      device.disk.put(to, text);
      if (!from.endsWith(".md")) this.attachments.copy(from, text);
      this.attachments.take(device, to, text, this.devices());
      this.giveScribbles(to, text);
      this.giveStrays(text);
      // Whatever others had it show, so does this person from now on.
      if (from.endsWith(".md") && !isPrivate(text)) this.attachments.show(device, text, this.devices());
      this.words.copy(wordsIn(text));
      this.copiedIds.add(idIn(text));
      if (idIn(text)) for (const word of wordsIn(text)) this.copiedWithId.add(word);
      this.showCopies([text]);
    },
    delete: async (device: ModelDevice) => {
      const path = this.pick(visibleFiles(device));
      if (path) await this.deleteFile(device, path);
    },
    hide: async (device: ModelDevice) => {
      const path = this.pick(visibleFiles(device).filter((name) => name.endsWith(".md")));
      const text = path ? device.disk.texts()[path]! : "";
      if (!path || isPrivate(text)) return;
      this.tell(device, `makes ${path} private`);
      this.publishedForGood.delete(`${idIn(text)} of ${device.owner}`);
      if (!idIn(text)) this.loseTrack(device, text);
      // Others may have had what lay there a moment ago, and keep that as the private one.
      const before = this.deletions.filter((deletion) => deletion.from === path && !idIn(deletion.text));
      for (const word of before.flatMap((deletion) => wordsIn(deletion.text))) this.leftWithOthers.add(word);
      device.disk.put(path, idIn(text) ? text.replace("---\n", PRIVATE) : `${PRIVATE}---\n${text}`);
      this.hideWithNote(device, path, text);
      this.hasPrivateNotes = true;
      this.hasHiddenNameless ||= !idIn(text);
    },
    show: async (device: ModelDevice) => {
      const texts = device.disk.texts();
      const path = this.pick(visibleFiles(device).filter((name) => isPrivate(texts[name]!)));
      if (!path) return;
      this.tell(device, `lets others see ${path}`);
      this.endDiary(device);
      this.doubtMark(device, texts[path]!);
      // It goes from the vault to the shared folder.
      this.part(texts[path]!);
      this.partFromScribbles(device, texts[path]!);
      // For the others, what they never had is as new as what is written now.
      this.addNews(device, this.onlyWith(device, wordsIn(texts[path]!)));
      // Without an id, it may be another file there than the one that somebody changes meanwhile.
      if (!idIn(texts[path]!)) this.words.copy(wordsIn(texts[path]!));
      this.words.release(wordsIn(texts[path]!));
      const id = idIn(texts[path]!) ?? path;
      this.published.add(id);
      for (const [other, { path: at }] of this.diaries) {
        const isSame = other.owner === device.owner && idIn(other.disk.texts()[at] ?? "") === id;
        if (isSame) this.openDiaries.add(other);
      }
      // Another device may have them, and hears of it later.
      this.words.release(this.keptIn.get(id) ?? []);
      if (wasNameless(texts[path]!)) {
        this.words.release(this.wordsBeside(device, texts[path]!));
        for (const word of wordsIn(texts[path]!)) this.publishedNameless.add(word);
      }
      const after = texts[path]!.replace("private: true\n", "");
      device.disk.put(path, after);
      // On another device, somebody may just have made it private, too.
      if (this.hidden.get(id) === device.owner && !this.isMovedNow(id)) {
        this.publishedForGood.add(`${id} of ${device.owner}`);
        this.publishedNow.add(id);
      } else this.publishedAtOnce.add(id);
      // Another device of theirs may have had it show more meanwhile.
      const versions = this.ownVersions(device, path, texts[path]!);
      for (const text of [after, ...versions]) this.attachments.show(device, text, this.devices());
      // Somebody else may have deleted it as it became private, and it stayed for that.
      this.words.changeFile(after);
    },
    /** The program knows nothing of sync. */
    jot: async (device: ModelDevice) => {
      const texts = device.disk.texts();
      const path =
        this.diaries.get(device)?.path ?? this.pick(visibleFiles(device).filter((name) => isPrivate(texts[name]!)));
      // Somebody has put a file in the place of its folder.
      if (!path || Object.keys(texts).some((other) => path.startsWith(`${other}/`))) return;
      const text = texts[path] ?? "";
      const id = idIn(text) ?? this.diaries.get(device)?.id;
      this.diaries.set(device, { path, id });
      const word = this.words.next();
      this.tell(device, `goes on with ${path}: ${word}`);
      this.change(device, path, text);
      // What goes on in a published note is for everybody, also once another device has moved that away.
      const isForOthers = id !== undefined && this.published.has(id) && !isPrivate(text);
      if (!isForOthers) this.keep(device, path, text, word);
      if (!isPrivate(text)) this.strays.add(word);
      device.disk.put(path, `${text}${word}\n`);
      this.write(device, word);
    },
    /** Somebody puts a file into the vault that a private note of theirs shows. */
    attach: async (device: ModelDevice) => {
      const texts = device.disk.texts();
      const note = this.pick(visibleFiles(device).filter((name) => isPrivate(texts[name]!)));
      const path = this.pick(ATTACHMENTS.filter((name) => texts[name] === undefined && this.isFree(device, name)));
      if (!note || !path) return;
      const word = this.words.next();
      device.onceSecret(path, `${word}\n`, (isKnown) => this.attachTo(device, note, path, word, isKnown));
    },
    /** Somebody has a note show a file, which may be there or not. */
    mention: async (device: ModelDevice) => {
      const texts = device.disk.texts();
      const note = this.pick(visibleFiles(device).filter((name) => name.endsWith(".md")));
      const path = this.pick(ATTACHMENTS);
      if (!note || !path) return;
      this.tell(device, `has ${note} show ${path}`);
      const shown = `![[${path}]]\n`;
      this.change(device, note, texts[note]!, undefined, shown);
      device.disk.put(note, `${texts[note]!}${shown}`);
      // Another device of theirs may have made it private meanwhile. Whoever works here doesn't know, and lets others see it.
      const isPublished = this.publishedForGood.has(`${idIn(texts[note]!)} of ${device.owner}`);
      const isForOthers = isPublished || !isPrivate(texts[note]!);
      // Somebody else may just have made it private, and takes back what it showed.
      const isTakenBack = ({ owner }: ModelDevice) =>
        owner !== device.owner && this.ownVersions({ owner }, note, texts[note]!).some(isPrivate);
      if (this.devices().some(isTakenBack)) this.attachments.wish(shown, this.devices());
      if (isForOthers) this.attachments.show(device, shown, this.devices());
      // Nor does anybody else get what only the private note of the other device shows then.
      const isPrivateElsewhere =
        this.publishedAtOnce.has(idIn(texts[note]!) ?? note) ||
        this.ownVersions(device, note, texts[note]!).some(isPrivate);
      if (!isForOthers || (isPrivateElsewhere && !isPrivate(texts[note]!))) this.hideShown(device, shown);
    },
    choose: async (device: ModelDevice) => {
      const { name, owner, engine, disk } = device;
      const conflict = this.pick(engine?.conflicts() ?? []);
      if (!engine || !conflict) return;
      const { path, conflictId = "" } = conflict;
      const resolution = this.scheduler.random() < 0.5 ? "keep-local" : "keep-incoming";
      this.log(`${name} chooses ${resolution} for ${path}`);
      this.publishedForGood.delete(`${idIn(disk.texts()[path] ?? "")} of ${owner}`);
      this.attachments.touch(owner, path);
      // What the other version had goes, and what somebody removed may come back.
      const texts = disk.texts();
      // Nobody may have noticed yet that it lies elsewhere by now.
      const moved = [...this.moves.values()].filter((move) => move.device === device && move.from === path);
      const places = [path, ...moved.map(({ to }) => to)];
      const versions = [...places.map((at) => texts[at] ?? ""), ...versionsIn(texts[conflict.createdPath!] ?? "")];
      const typed = this.typed.get(name + path) ?? [];
      // Whoever is asked about a note that was deleted elsewhere keeps it there, although somebody may have moved it on.
      const isDeletion = /`edit\/delete conflict`/.test(texts[conflict.createdPath!] ?? "");
      for (const id of isDeletion ? versions.flatMap((text) => idIn(text) ?? []) : []) this.scatteredIds.add(id);
      const words = [...versions.flatMap(wordsIn), ...this.statesOf(versions), ...typed];
      this.words.loosen(words);
      this.words.copy(words);
      // Whoever keeps what they had scribbled gives it to the others.
      if (resolution === "keep-local") this.words.release(words);
      const reviewToken = reviewTokenOf(texts[path] === undefined ? null : sha256Hex(texts[path]));
      void engine.resolveConflict({ path, conflictId, resolution, reviewToken });
    },
  } as const;

  /** The note may have gone or changed since somebody chose the file. */
  private attachTo(device: ModelDevice, note: string, path: string, word: string, isKnown: boolean): void {
    const { [note]: text, [path]: other } = device.disk.texts();
    if (other !== undefined || !this.isFree(device, path)) {
      // The application takes whatever lies there by now for the file that it was told of.
      if (isKnown) this.attachments.doubt(`![[${path}]]`, [device]);
      return;
    }
    this.tell(device, `has ${note} show a new file ${path}: ${word}`);
    const isPublished = this.isPublished(note, text ?? "") || (text !== undefined && !isPrivate(text));
    const shown = `![[${path}]]`;
    // Until the application has seen the file, the note shows another one of that name. So may their other computer have
    // one, and nobody can tell which one the note means.
    if (!isPublished) this.hideShown(device, shown);
    if (text !== undefined) {
      this.change(device, note, text);
      device.disk.put(note, `${text}![[${path}]]\n`);
    }
    device.disk.put(path, `${word}\n`);
    if (isPublished) this.attachments.show(device, shown, this.devices());
    this.attachments.add(device, path, word, this.devices(), isKnown);
    this.write(device, word);
  }

  /** A private note shows files from now on. What everybody has stays everybody's. */
  private hideShown(device: ModelDevice, shown: string): void {
    this.attachments.hide(device, shown, this.devices(), (...file) => this.commonTexts.has(file.join("\n")));
  }

  /** Somebody has exchanged two files with these words, of which nobody else can tell that. */
  private exchange(device: ModelDevice, words: readonly string[]): void {
    this.words.copy(words);
    for (const word of words) {
      // What others write at the place to which a new file came that way gets into that.
      this.renewals.delete(word);
      if ((this.exchangedBy.get(word) ?? device) !== device) this.exchangedTwice.add(word);
      this.exchangedBy.set(word, device);
    }
  }

  private showCopies(texts: readonly string[]): void {
    for (const word of texts.filter((text) => !isPrivate(text)).flatMap(wordsIn)) this.copiedOpenly.add(word);
  }

  /** What a note shows that becomes private. */
  private hideWithNote(device: ModelDevice, path: string, text: string): void {
    // Another device of theirs may have had it show more meanwhile.
    const versions = this.ownVersions(device, path, text);
    for (const version of versions) this.attachments.hide(device, version, this.devices());
    // So may somebody else, and that is taken back with it.
    for (const version of this.versionsOfOthers(device, path, text)) {
      const added = version.split("\n").filter((line) => !text.includes(line));
      this.attachments.wish(added.join("\n"), this.devices());
    }
  }

  /**
   * Where a private note was, its other version lies now that isn't private. For other devices, somebody has let others see
   * the note, with what was added to it there.
   */
  private seemPublished(device: ModelDevice, path: string, text: string): void {
    const id = idIn(text);
    this.published.add(id ?? path);
    const [here, beside] = [wordsIn(text), id ? [] : this.wordsBeside(device, text)];
    const added = [...(this.keptIn.get(id ?? path) ?? []), ...beside].filter((word) => !here.includes(word));
    this.words.release(added);
    const versions = this.ownVersions(device, path, text).filter((version) => version !== text);
    for (const version of versions) this.attachments.show(device, version, this.devices());
  }

  /** What a note is on all devices of whoever works at this one. */
  private ownVersions({ owner }: Pick<ModelDevice, "owner">, path: string, text: string): string[] {
    const id = idIn(text);
    // Without an id, only its words tell that another one has moved it meanwhile.
    const isMoved = (at: string, other: string) =>
      !id && !idIn(other) && at.endsWith(".md") && !at.startsWith(".") && sharesWord(text, other);
    // One of them may have got its id meanwhile.
    const isIt = ([at, other]: [string, string]) =>
      id && idIn(other) ? idIn(other) === id : at === path || isMoved(at, other);
    const own = this.devices().filter((device) => device.owner === owner);
    return own.flatMap(({ disk }) => Object.entries(disk.texts()).flatMap((file) => (isIt(file) ? file[1] : [])));
  }

  /** And on those of everybody else. */
  private versionsOfOthers(device: ModelDevice, path: string, text: string): string[] {
    const others = this.devices().filter(({ owner }) => owner !== device.owner);
    return others.flatMap((other) => this.ownVersions(other, path, text));
  }

  /** What somebody has in their files beside any word of a text, on all their devices: it may have another name there. */
  private wordsBeside({ owner }: ModelDevice, text: string): string[] {
    const words = wordsIn(text);
    const own = this.devices().filter((device) => device.owner === owner);
    const found = own.flatMap(({ disk }) => Object.values(disk.texts()).map(wordsIn));
    const beside = new Set([words, ...found.filter((others) => others.some((word) => words.includes(word)))].flat());
    // Those beside which they were written may be gone since.
    for (const [word, before] of this.keptBeside) if (before.some((other) => beside.has(other))) beside.add(word);
    return [...beside];
  }

  private async deleteFile(device: ModelDevice, path: string): Promise<void> {
    const text = device.disk.texts()[path]!;
    this.tell(device, `deletes ${path}`);
    this.endDiary(device);
    this.emptied.add(path);
    this.attachments.delete(device, path, text, this.devices());
    // Whatever comes back of it says itself who may see it.
    this.publishedForGood.delete(`${idIn(text)} of ${device.owner}`);
    this.words.deleteFile(text);
    const id = idIn(text);
    // Nobody may have noticed yet that it was published. What was taken back for a moment only, others keep as well.
    const isUnnoticed = id !== undefined && (this.hidden.has(id) || this.publishedAtOnce.has(id));
    const isTheirsAlone = isPrivate(text) || isUnnoticed;
    // What others have of it may be older, and have no word that is still in it.
    for (const version of isTheirsAlone ? [text, ...this.versionsOfOthers(device, path, text)] : []) {
      for (const trait of [idIn(version) ?? [], wordsIn(version)].flat()) this.leftWithOthers.add(trait);
    }
    this.deletions.push({ id: id ?? `at ${path}`, device, from: path, text });
    this.words.loosen(this.statesOf([text]));
    // Whoever changed or moved the file meanwhile keeps it as it was there.
    // Sync may have given it another name since.
    const places = [path, ...(id ? [id] : [])];
    this.words.copy(places.flatMap((place) => this.removedFrom.get(device.name + place) ?? []));
    this.loseTrack(device, text);
    // It may have come just before the application was killed, which knows nothing of it then.
    if (device.isConfused) this.words.moveFile(text);
    await device.disk.delete(path);
    await removeEmptyFolder(device, path);
  }

  /**
   * Whoever moves a file and then deletes or changes it may do so before anybody has looked. Then the new file in its former
   * place is for everybody the same one with another text.
   */
  private loseTrack(device: ModelDevice, text: string): void {
    for (const [renewal, { device: mover, before }] of this.renewals) {
      if (mover === device && wordsIn(text).some((word) => before.includes(word))) this.renewals.delete(renewal);
    }
  }

  private change(device: ModelDevice, path: string, text: string, removed?: string, shown?: string): void {
    this.doubtMark(device, text);
    if (!idIn(text)) this.loseTrack(device, text);
    // An application that doesn't know yet that a picture came takes all of the next one for its own.
    if (device.isConfused && syncedFileKind(path) === "opaque") this.words.copy(wordsIn(text));
    this.changes.push({ device, words: wordsIn(text), removed, shown });
  }

  private doubtMark({ owner, options }: ModelDevice, before: string): void {
    if (options.isForgetful && isPrivate(before)) this.doubtful.add(`${idIn(before)} of ${owner}`);
  }

  private removeWord(device: ModelDevice, path: string, word: string): void {
    this.words.remove(word);
    this.attachments.touch(device.owner, path);
    // Another file may have it as well, such as one that was begun in the place of a deleted one.
    const isElsewhere = ([at, text]: [string, string]) => at !== path && wordsIn(text).includes(word);
    if (Object.entries(device.files()).some(isElsewhere)) this.words.copy([word]);
    // An editor may still have it when the note is private no more.
    this.words.release([word]);
    // An application that doesn't know yet that the word came takes it for news when it comes again.
    if (this.isTyped || this.isSetBack || device.isConfused) this.words.copy([word]);
    for (const place of new Set([path, idIn(device.disk.texts()[path] ?? "") ?? path])) {
      const key = device.name + place;
      this.removedFrom.set(key, [...(this.removedFrom.get(key) ?? []), word]);
    }
  }

  private write(device: ModelDevice, word: string): void {
    this.words.write(word);
    this.addNews(device, [word]);
    // Whoever hasn't heard yet that others may see the note again goes on with their own version of it.
    const texts = Object.values(device.files()).map(wordsIn);
    const isParting = texts.some((words) => words.includes(word) && words.some((other) => this.parting.has(other)));
    if (isParting) this.setApart(device, word);
  }

  private addNews(device: ModelDevice, words: readonly string[]): void {
    this.news.set(device, [...(this.news.get(device) ?? []), ...words]);
    if (this.barred.has(device)) this.words.loosen(words);
  }

  /** Whoever gives files other names has seen to their programs. */
  private endDiary(device: ModelDevice): void {
    this.diaries.delete(device);
  }

  /** A file without an id that is changed right before or after its move is another one for everybody else. */
  private moveWords(device: ModelDevice, path: string, to: string): void {
    const text = device.disk.texts()[path]!;
    this.attachments.move(device, path, to, this.devices());
    this.giveScribbles(to, text);
    this.giveStrays(text);
    const id = idIn(text);
    this.emptied.add(path);
    if (!id && !this.restedTexts.has(`${device.name} ${path}\n${text}`)) this.lostTrackAt.add(path);
    this.words.moveFile(text);
    const [removed, removedThere] = [path, to].map((at) => this.removedFrom.get(device.name + at) ?? []);
    this.removedFrom.set(device.name + to, [...removed!, ...removedThere!]);
    if (path.startsWith("F/") !== to.startsWith("F/")) this.part(text);
    const had = [...wordsIn(text), ...removed!];
    if (this.sharesVault && to.startsWith("F/")) for (const word of had) this.brought.set(word, device);
    if (!id) this.words.copy(had);
    this.rememberMove(device, id ?? `at ${path}`, path, to);
    if (id && this.publishedNow.has(id)) this.publishedForGood.delete(`${id} of ${device.owner}`);
  }

  /**
   * Whoever moves a private note and lets others see it, both at once, may have made a copy for them: then nothing of what
   * their other computers write in the note is to get out, and it may stay private.
   */
  private isMovedNow(id: string): boolean {
    return [...this.moves.values()].some((move) => move.id === id);
  }

  /** Whether another note went from a place since all came to rest: an application may still open that one there. */
  private hasReplaced(device: ModelDevice, path: string, text: string): boolean {
    const isOther = (move: Move) => move.device === device && move.from === path && move.id !== idIn(text);
    return [...this.moves.values()].some(isOther);
  }

  /** Whoever moves a note on has moved it from where others still have it. */
  private rememberMove(device: ModelDevice, id: string, path: string, to: string): void {
    const moves = [...this.moves.values()].filter((move) => move.id === id);
    for (const from of this.placesElsewhere(device, id, path)) {
      const isElsewhere = (move: Move) => move.device !== device && move.from === from && move.to !== to;
      if (moves.some(isElsewhere)) this.scatteredIds.add(id);
      this.moves.set(`${id} ${device.name} ${from}`, { id, device, from, to });
    }
  }

  /**
   * While another device's move of a note comes here, two versions of it may lie in both places. Whoever exchanges them seems
   * to take out of one what only that had, and both become one note again.
   */
  private exchangeVersions(device: ModelDevice, id: string, places: readonly [string, string]): void {
    const theirs = [...this.moves.values()].filter((move) => move.device !== device && move.id === id);
    const isOnItsWay = theirs.some(({ from, to }) => places.includes(from) && places.includes(to));
    // They may have moved it on by now.
    const hasMovedOn = places.every((place) => theirs.some(({ from }) => from === place));
    if (!isOnItsWay && !hasMovedOn) return;
    const [here, there] = places.map((path) => wordsIn(device.disk.texts()[path]!));
    this.words.loosen([...here!, ...there!].filter((word) => !here!.includes(word) || !there!.includes(word)));
  }

  private part(text: string): void {
    const id = idIn(text);
    if (id) this.parted.add(id);
    if (id && this.statesOf([text]).length > 1) this.scatteredIds.add(id);
  }

  /** Once somebody has put a file there. */
  private takePlace(device: ModelDevice, path: string): void {
    const text = device.disk.texts()[path]!;
    this.mistakeEmpty(path, text);
    if (idIn(text)) return;
    for (const gone of [...this.moves.values(), ...this.deletions]) {
      if (gone.device === device && gone.from === path) this.scatteredIds.add(gone.id);
    }
  }

  /** Without an id, a new file has the place of one that another device already has there, and this one has yet to get. */
  private replaceUnseen(device: ModelDevice, path: string): void {
    if (idIn(device.disk.texts()[path]!)) return;
    for (const { name, disk } of this.devices()) {
      const text = disk.texts()[path];
      if (name === device.name || text === undefined || idIn(text)) continue;
      this.changes.push({ device, words: [...wordsIn(text), ...(this.removedFrom.get(name + path) ?? [])] });
    }
  }

  /** A new file without an id may be the note for everybody else that was just deleted there. */
  private succeed(device: ModelDevice, path: string, word: string): void {
    const before = this.deletions.findLast((deletion) => deletion.device === device && deletion.from === path);
    if (before && !idIn(device.disk.texts()[path]!)) this.successors.set(word, before.id);
  }

  /**
   * Nothing but its name tells what a note without words is. If another device has a file there that has no id, both become
   * one, and the note may still lie elsewhere for somebody who has gone on with it.
   */
  private mistakeEmpty(path: string, text: string): void {
    for (const { disk } of this.devices()) {
      const texts = [text, disk.texts()[path] ?? text];
      const ids = texts.flatMap((one) => idIn(one) ?? []);
      const isEmpty = texts.some((one) => wordsIn(one).length === 0);
      if (ids.length === 1 && isEmpty) this.scatteredIds.add(ids[0]!);
    }
  }

  private withWord(path: string, text: string, word: string): string {
    if (!path.endsWith(".md")) return `${text}${word}\n`;
    const section = `# ${this.pick(SECTIONS)}\n`;
    return text.includes(section) ? text.replace(section, `${section}${word}\n`) : `${text}${word}\n`;
  }

  /** Names that another file of the device can take. */
  private freeNames(device: ModelDevice): string[] {
    return NAMES.filter((path) => this.isFree(device, path));
  }

  private isFree({ disk, options }: ModelDevice, path: string): boolean {
    const isIn = (name: string, folder: string) => name.startsWith(`${folder}/`);
    return !Object.keys(disk.texts()).some(
      (other) =>
        other === path || isIn(path, other) || isIn(other, path) || (options.foldsCase && areAlike(path, other)),
    );
  }

  private tell(device: ModelDevice, what: string): void {
    this.log(`${device.name} ${what}`);
  }

  private pick<T>(list: readonly T[]): T | undefined {
    return list[Math.floor(this.scheduler.random() * list.length)];
  }
}

export type Action = keyof People["actions"];

const PRIVATE = "---\nprivate: true\n";
const STATUS = /^status: .*\n/m;

export function visibleFiles(device: ModelDevice): string[] {
  return Object.keys(device.files()).filter((path) => !path.startsWith(".") && !path.includes(".sync-conflict."));
}

/** Its name is free again, however it is spelled. */
async function removeEmptyFolder({ disk }: ModelDevice, path: string): Promise<void> {
  if (path.includes("/")) await disk.deleteDir(path.split("/")[0]!).catch(() => {});
}

function endingOf(path: string): string {
  return path.slice(path.lastIndexOf("."));
}

function sharesWord(text: string, other: string): boolean {
  const words = wordsIn(text);
  return wordsIn(other).some((word) => words.includes(word));
}

function firstText(path: string, word: string, hasId: boolean): string {
  if (!path.endsWith(".md")) return `${word}\n`;
  const header = hasId ? `---\nid: id${word.slice(1, -1)}\n---\n` : "";
  return `${header}# One\n${word}\n\n# Two\n\n# Three\n`;
}
