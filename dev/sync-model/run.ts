import { PathIdentityError } from "../../shared/fs/errors";
import { isInFolder } from "../../shared/fs/paths";
import { CONFLICT_REPORT_SUFFIX } from "../../ui/records/sync/path-kinds";
import { whatMoves } from "../../ui/sync/engine/progress";
import { areAlike, ModelDevice } from "./device";
import type { EnginePorts, ModelServer, ModelSync } from "./engine";
import { type Action, People, visibleFiles } from "./people";
import { Scheduler } from "./scheduler";
import { onStillPlatform } from "./still-platform";
import { doubledWordIn, idIn, isPrivate, versionsIn, Words, wasNameless, wordsIn, wordsInFile } from "./words";

export const MACHINE_ACTIONS = [
  "work",
  "pause",
  "connect",
  "disconnect",
  "start",
  "kill",
  "fault",
  "trouble",
  "full",
  "backUp",
  "setBack",
  "repeat",
  "rest",
  "bar",
  "admit",
  "join",
] as const;

/** What happens, on which device, and the seed of all chance from then on. Any of them can be left out. */
export type Step = readonly [device: number, action: Action | (typeof MACHINE_ACTIONS)[number], seed: number];

export interface RunSetup {
  readonly devices: number;
  /** Devices that take names for the same that differ in letter case alone. */
  readonly folding?: readonly number[];
  /** Of devices whose clocks are a day off. */
  readonly late?: readonly number[];
  /** Of devices on which the whole application runs, with the index and History of the vault. */
  readonly indexed?: readonly number[];
  /** Of devices that lose the kept versions of their files with each start. */
  readonly forgetful?: readonly number[];
  /** Of devices that send only what changed of a note. */
  readonly updating?: readonly number[];
  /** Of devices on which pictures of private notes are added in the application. */
  readonly pasting?: readonly number[];
  /** Of devices whose disks are much faster than any line. */
  readonly swift?: readonly number[];
  /** At the end, the owner has one more computer, and somebody else joins. */
  readonly hasNewcomers?: boolean;
  /** Tells every frame, too. */
  readonly isTraced?: boolean;
}

const HOUR = 3600_000;
const DAY = 24 * HOUR;
/** How much happens between two steps at most. */
const TURNS = 40;
/** No exchange takes longer. */
const MAX_TURNS = 40_000;

/** More conflicts than that come out of each other. */
const MAX_CHOICES = 60;

/** What a run found, with all that happened. */
export interface RunResult {
  readonly problem: string | null;
  readonly log: readonly string[];
}

/** Lets the steps happen to a vault on several devices, brings all to rest, and looks for what got lost. */
export function play(
  sync: ModelSync,
  setup: RunSetup,
  steps: readonly Step[],
  onTaken?: EnginePorts["onTaken"],
): Promise<RunResult> {
  const scheduler = new Scheduler();
  return onStillPlatform(scheduler, async () => {
    const run = new Run(scheduler, sync, setup, onTaken);
    try {
      for (const step of steps) await run.step(step);
      await run.rest();
      await run.checkWords();
      run.checkConflicts();
      await run.chooseAll();
      await run.checkWords();
      run.checkFiles();
      if (sync.movesMeetChanges) run.checkPlaces();
      if (!setup.hasNewcomers) await run.checkNewcomer();
      run.checkPrivacy();
      run.checkAttachments();
      run.checkMarks();
      await run.checkQuiet();
      if (setup.hasNewcomers) await run.checkNewcomers();
      return { problem: null, log: run.log };
    } catch (error) {
      const problem = error instanceof Problem ? error.message : String((error as Error).stack ?? error);
      return { problem, log: run.log };
    } finally {
      if (setup.isTraced) run.tellFiles();
    }
  });
}

class Problem extends Error {}

class Run {
  readonly log: string[] = [];
  private readonly server: ModelServer;
  private readonly words = new Words();
  private readonly people: People;
  private readonly devices: ModelDevice[];
  private readonly createDevice: (index: number) => ModelDevice;
  private readonly knowsByIds: boolean;
  private failure: unknown;
  /** A device may not have stored that it knows a file. */
  private hadTrouble = false;
  private wasSetBack = false;
  private hasLied = false;
  private hasRested = false;
  private hasJoined = false;
  /** Whose devices are yet to join, by their names. */
  private readonly newcomers: Readonly<Record<string, string>>;

  constructor(
    private readonly scheduler: Scheduler,
    {
      newcomers = {},
      createServer,
      createEngine,
      files = {},
      travels = () => true,
      sharesVault = false,
      stopsSharing = false,
      knowsNotesByIds = false,
    }: ModelSync,
    {
      devices,
      folding = [],
      late = [],
      indexed = [],
      forgetful = [],
      updating = [],
      pasting = [],
      swift = [],
      hasNewcomers = false,
      isTraced = false,
    }: RunSetup,
    onTaken: EnginePorts["onTaken"],
  ) {
    const server = createServer();
    this.server = server;
    this.newcomers = newcomers;
    this.knowsByIds = knowsNotesByIds;
    this.people = new People(
      scheduler,
      this.words,
      (line) => this.log.push(line),
      travels,
      sharesVault,
      stopsSharing,
      () => this.devices,
    );
    this.createDevice = (index) => {
      // A folder that always lies there leaves no room for what differs from it in letter case alone.
      const foldsCase = folding.includes(index) && Object.keys(files).length === 0;
      const clockError = late.includes(index) ? -DAY : 0;
      const fail = (error: unknown) => {
        this.failure ??= error;
      };
      const trace = isTraced ? { trace: (line: string) => this.log.push(`    ${line}`) } : {};
      const world = { files, createEngine, scheduler, server, fail, ...trace, ...(onTaken && { onTaken }) };
      const isIndexed = index < devices ? indexed.includes(index) : hasNewcomers || indexed.length > 0;
      const isForgetful = forgetful.includes(index);
      const name = `device-${index}`;
      const sendsUpdates = updating.includes(index);
      const isPasting = pasting.includes(index);
      const isSwift = swift.includes(index) || (swift.length > 0 && index >= devices);
      const habits = { foldsCase, clockError, isIndexed, isForgetful, sendsUpdates, isPasting, isSwift };
      return new ModelDevice({ name, owner: server.ownerOf(name), ...habits, ...world });
    };
    this.devices = Array.from({ length: devices }, (_, index) => this.createDevice(index));
    for (const device of this.devices) device.start();
  }

  async step([index, action, seed]: Step): Promise<void> {
    this.scheduler.seed(seed);
    const device = this.devices[index % this.devices.length]!;
    switch (action) {
      case "work":
        break;
      case "pause":
        this.scheduler.skipTo(this.scheduler.now() + 5000);
        break;
      case "fault": {
        const steps = 1 + Math.floor(this.scheduler.random() * 30);
        this.log.push(`${device.name}: the storage fails in ${steps} steps`);
        device.failStorageIn(steps);
        this.hadTrouble = true;
        break;
      }
      case "trouble": {
        const trouble = this.scheduler.random() < 0.5 ? "full" : "busy";
        this.log.push(`${device.name}: the storage is ${trouble}`);
        device.setTrouble(trouble);
        this.hadTrouble = true;
        break;
      }
      case "full":
        this.log.push("the server is full");
        this.server.setFull(true);
        break;
      case "backUp":
        this.log.push("the server is backed up");
        this.server.backUp();
        break;
      case "setBack":
        for (const each of this.devices) each.disconnect();
        if (!(await this.server.setBack())) break;
        this.log.push("the server is restored from its backup");
        this.people.setBack();
        this.wasSetBack = true;
        break;
      case "repeat":
        this.log.push(`the server gives out once more: ${this.server.repeat(this.scheduler.random)}`);
        this.hasLied = true;
        break;
      case "rest":
        await this.rest();
        break;
      case "bar":
        this.log.push(`${device.name} may only read`);
        this.people.bar(device);
        this.server.setReader?.(device.name, true);
        break;
      case "admit":
        this.log.push(`${device.name} may write`);
        this.server.setReader?.(device.name, false);
        break;
      case "join":
        await this.join();
        break;
      case "connect":
      case "disconnect":
      case "start":
      case "kill":
        this.log.push(`${device.name}: ${action}`);
        device[action]();
        break;
      default:
        // Their system refuses some names at that moment.
        await (device.isReader ? this.people.scribble(device) : this.people.actions[action](device)).catch(
          (error: unknown) => {
            if (!(error instanceof PathIdentityError)) throw error;
          },
        );
    }
    const turns = Math.floor(this.scheduler.random() * TURNS);
    for (let turn = 0; turn < turns; turn += 1) await this.turn();
  }

  /** Somebody has a new computer, or is new in the folder. */
  private async join(): Promise<void> {
    const [newcomer] = this.yetToJoin();
    if (!newcomer) return;
    const device = this.welcome(...newcomer);
    // What the vault says of shared folders comes with all else.
    const turns = Math.floor(this.scheduler.random() * 10);
    for (let turn = 0; turn < turns; turn += 1) await this.turn();
    if (this.hasRested) device.engine?.beginSharing?.();
  }

  private yetToJoin(): readonly (readonly [string, string])[] {
    return Object.entries(this.newcomers).filter(([name]) => !this.devices.some((device) => device.name === name));
  }

  private welcome(name: string, person: string): ModelDevice {
    this.log.push(`${person} has ${name}`);
    this.hasJoined = true;
    this.server.welcome?.(name, person);
    const device = this.createDevice(Number(name.slice(-1)));
    this.devices.push(device);
    device.start();
    device.connect();
    return device;
  }

  private async turn(): Promise<boolean> {
    const isBusy = await this.scheduler.next();
    if (this.failure !== undefined) throw this.failure;
    return isBusy;
  }

  /** All devices run and are connected until nothing is left to do. */
  async rest(): Promise<void> {
    this.log.push("-- all come to rest");
    this.people.beginRest(this.devices);
    this.server.setFull(false);
    for (const device of this.devices) {
      this.server.setReader?.(device.name, false);
      device.setTrouble(null);
      device.start();
      device.connect();
      device.engine?.beginSharing?.();
    }
    await this.settle();
    const cleared = await Promise.all(this.devices.map((device) => device.clearLeftovers()));
    if (cleared.includes(true)) await this.settle();
    const misplaced = this.people.misplaced(Object.values(this.devices[0]!.files()));
    if (misplaced.length > 0) throw new Problem(`the new file has what was written into the old one: ${misplaced}`);
    this.checkProgress();
    this.people.rested(this.devices);
    this.hasRested = true;
  }

  /** Nobody reads that something is on its way where nothing is. */
  private checkProgress(): void {
    for (const { name, engine } of this.devices) {
      const progress = engine?.progress?.();
      const { pendingLocal = 0, pendingRemote = 0 } = progress ? whatMoves(progress) : {};
      if (pendingLocal + pendingRemote > 0)
        throw new Problem(`${name} still counts ${pendingLocal} to send and ${pendingRemote} to take in`);
    }
  }

  /** Somebody settles every conflict. */
  async chooseAll(): Promise<void> {
    for (let count = 0; count < MAX_CHOICES; count += 1) {
      const device = this.devices.find(({ engine }) => engine!.conflicts().length > 0);
      if (!device) return;
      await this.people.actions.choose(device);
      await this.settle();
    }
    throw new Problem("there is always another conflict");
  }

  /** Whatever somebody wrote and nobody removed is in a file, or in the report of an open conflict. */
  async checkWords(): Promise<void> {
    const { devices } = this;
    const present = new Set(devices.flatMap((device) => Object.values(device.files()).flatMap(wordsInFile)));
    // Of two values of one property, somebody is asked about the other one, once they have settled all else.
    for (const device of devices) {
      const asked = device.engine?.conflicts() ?? [];
      // A device that loses kept versions has the other value in its History alone.
      const isAsked = (path: string) => device.options.isForgetful || asked.some((conflict) => conflict.path === path);
      // One that was moved away since is in the report alone, and its value comes next.
      const reports = new Set(asked.map(({ createdPath }) => createdPath));
      const texts = Object.entries(device.files()).flatMap(([path, text]) =>
        isAsked(path) ? [text] : reports.has(path) ? versionsIn(text) : [],
      );
      for (const word of this.people.statesOf(texts)) present.add(word);
    }
    if (this.words.missing(present).length > 0) this.words.loosen(await this.valuesAskedAbout());
    const missing = [...this.words.missing(present), ...this.people.lostScribbles()];
    if (missing.length === 0) return;
    const kept = new Set(devices.flatMap(({ disk }) => Object.values(disk.texts()).flatMap(wordsInFile)));
    const isKept = missing.every((word) => kept.has(word));
    // Whoever gives out old files as new ones can say that somebody took a word out. Each device still has what went from it.
    if (isKept && this.hasLied) return;
    throw new Problem(`${isKept ? "only copies have" : "lost"} ${missing.join(", ")}`);
  }

  /**
   * The values of notes that people still have to choose. Of two notes that were exchanged before anybody could tell them apart,
   * only the question itself says whose value it is about.
   */
  private async valuesAskedAbout(): Promise<string[]> {
    const reviews = this.devices.flatMap(({ engine }) =>
      engine!.conflicts().map(({ path, conflictId = "" }) => engine!.inspectConflict(path, conflictId)),
    );
    await this.settle();
    const values = (await Promise.all(reviews)).flatMap((review) => (review.state === "values" ? review.values : []));
    return values.flatMap(({ local }) => wordsIn(String(local)));
  }

  /**
   * Of a note in conflict nobody gets any words. That is too much for two values of one property, and two new files that
   * happen to have one name can both stay.
   */
  checkConflicts(): void {
    const files = this.devices.flatMap((device) => Object.entries(device.files()));
    const reports = files.filter(([path]) => path.endsWith(CONFLICT_REPORT_SUFFIX));
    const about = (reason: RegExp) => reports.find(([, text]) => reason.test(text))?.[0];
    const [property, name] = [about(/`frontmatter status/), about(/independent create collision/)];
    if (property) throw new Problem(`a note has stopped because of a property: ${property}`);
    // Of what the server has lost, or tells wrongly, nobody knows which version came first.
    if (name && !this.hadTrouble && !this.wasSetBack && !this.hasLied)
      throw new Problem(`two new files are in conflict for their name: ${name}`);
  }

  /** Private notes still show the files that their owners have put there, and other notes show them by the names they have. */
  checkAttachments(): void {
    const { attachments, emptied } = this.people;
    const exchanged = attachments.exchanged(this.devices);
    if (exchanged.length > 0) throw new Problem(`a private note has lost its file: ${exchanged.join(", ")}`);
    const misled = attachments.misled(this.devices, emptied);
    if (misled.length > 0) throw new Problem(`a note shows a name that no file has any more: ${misled.join(", ")}`);
  }

  /** Nobody has a word of another's private notes and their files, not even in what was replaced. */
  checkPrivacy(): void {
    for (const { name, owner, disk } of this.devices) {
      const leaked = this.words.leaked(Object.values(disk.texts()), owner);
      if (leaked.length > 0) throw new Problem(`${name} has private words of another: ${leaked.join(", ")}`);
    }
  }

  /** A note is private on all devices of its owner, or on none. One of which there are copies may be both. */
  checkMarks(): void {
    const marks = new Map<string, boolean>();
    const [copied, differing] = [new Set<string>(), new Set<string>()];
    for (const device of this.devices) {
      const seen = new Set<string>();
      for (const path of visibleFiles(device)) {
        const text = device.files()[path]!;
        if (text.split("private: true\n").length > 2)
          throw new Problem(`a note says twice that it is private: ${path}`);
        if (!idIn(text)) continue;
        const note = `${idIn(text)} of ${device.owner}`;
        if (seen.has(note) || this.people.hasCopies(idIn(text))) copied.add(note);
        seen.add(note);
        if ((marks.get(note) ?? isPrivate(text)) !== isPrivate(text)) differing.add(note);
        marks.set(note, isPrivate(text));
      }
    }
    const hidden = [...marks].flatMap(([note, isHidden]) => (isHidden && !copied.has(note) ? [note] : []));
    const { publishedForGood, doubtful } = this.people;
    const returned = hidden.find((note) => publishedForGood.has(note) && !doubtful.has(note));
    if (returned) throw new Problem(`a note is private again that its owner has published: ${returned}`);
    const [note] = [...differing].filter((id) => !copied.has(id));
    if (note) throw new Problem(`a note is private on one device alone: ${note}`);
  }

  /** Once nobody has anything left to choose, all devices have the same, and nothing that was removed. */
  checkFiles(): void {
    const { devices } = this;
    const folders = devices.map((device) => device.files());
    const [first, ...others] = folders;
    const all = [...new Set(folders.flatMap((files) => Object.keys(files)))];
    const isFolded = devices.some(({ options }) => options.foldsCase);
    // A private note keeps others from its name and its folder's, and may have another one where it was seen before.
    const hidden = folders.flatMap((files) => Object.entries(files).filter(([, text]) => isPrivate(text)));
    // Others keep what they had of a private note, also where its owner has put another one in its place for them.
    const traitsOfHidden = (text: string) => [...traitsOf(text), ...this.people.mistakenFor(text)];
    const traits = new Set([...this.people.leftWithOthers, ...hidden.flatMap(([, text]) => traitsOfHidden(text))]);
    const { attachments } = this.people;
    // One that keeps its name has the others' file of that name beside it.
    const isBesideOthers = (path: string, files: Readonly<Record<string, string>>) =>
      Object.entries(files).some(
        ([at, text]) => at !== path && withoutNumber(at) === path && folders.some((other) => other[path] === text),
      );
    // Others may have been the first to show it there, in a note that somebody made private before they had that.
    const neverLeft = (path: string) =>
      devices.some((device, index) => {
        const files = folders[index]!;
        const isAlone = folders.some((other) => !(path in other)) || isBesideOthers(path, files);
        return files[path] !== undefined && isAlone && attachments.isShownInPrivateAlone(device, path);
      });
    // Without an id, nobody can tell a private note from another file that others have under its name.
    const isNameless = (path: string) =>
      path.endsWith(".md") && folders.some(({ [path]: text }) => text !== undefined && wasNameless(text));
    const isUnknown = (path: string) =>
      this.people.hasHiddenNameless && (this.people.lostTrackAt.has(path) || (this.knowsByIds && isNameless(path)));
    const isHidden = (path: string) =>
      neverLeft(path) ||
      isUnknown(path) ||
      traits.has(this.people.lastWords.get(path) ?? "") ||
      folders.some(({ [path]: text = "" }) => !path.endsWith(".md") && attachments.mayBeSecret(path, text)) ||
      hidden.some(([at]) => isInFolder(at, path)) ||
      folders.some(({ [path]: text = "" }) =>
        [...traitsOf(text), ...this.people.mistakenFor(text)].some((trait) => traits.has(trait)),
      );
    // Beside a private note, its owner has the file of that name under the next one. Whoever can't have both knows its own.
    const ownName = (path: string) =>
      hidden.map(([at]) => at).find((at) => path !== at && withoutNumber(path) === at) ?? path;
    const isFoldedAway = (path: string) => all.some((other) => areAlike(ownName(path), other));
    const unusable = all.filter((path) => isHidden(path) || (isFolded && isFoldedAway(path)));
    // A device that can't have both leaves the second one out, or where it was.
    const texts = new Set(folders.flatMap((files) => unusable.map((path) => files[path])));
    const isBack = (path: string) => this.mayBeBack(path) && folders.some((files) => !(path in files));
    const isLeft = (path: string) => folders.some((files) => path in files && texts.has(files[path]));
    // Where such a file lies in a folder, nothing else can have that one's name.
    const isTaken = (path: string) => all.some((other) => isInFolder(other, path) && (isBack(other) || isLeft(other)));
    // Where it was, another file may have come since, which has another name there.
    const isAside = (path: string) => /-\d+\.\w+$/.test(path) && isLeft(withoutNumber(path));
    const isOdd = (path: string) => unusable.includes(path) || isTaken(path) || isLeft(path) || isAside(path);
    // What such a server gives out once more may lie beside what became of it, on some devices alone.
    const isRepeated = (path: string) => this.hasLied && folders.some((files) => !(path in files));
    // Others may have a version without a word of a private note that had no id: nothing but its name tells what that is.
    const hasHidden = this.people.hasHiddenNameless || [...traits].some((trait) => trait.startsWith("device-"));
    const isBareOfOthers = (path: string, index: number) =>
      hasHidden && devices[index]!.owner !== devices[0]!.owner && isBare(first![path], folders[index]![path]);
    others.forEach((files, index) => {
      const isMeant = (path: string) => !isOdd(path) && !isRepeated(path) && !isBareOfOthers(path, index + 1);
      const differing = all.filter((path) => first![path] !== files[path] && isMeant(path));
      if (differing.length > 0) throw new Problem(`devices 0 and ${index + 1} differ in ${differing.join(", ")}`);
    });
    // Where a note lies in two places, one may still have what somebody removed at the other.
    const ids = all.map((path) => idIn(first![path] ?? ""));
    const isTwice = (path: string) => ids.filter((id) => id && id === idIn(first![path] ?? "")).length > 1;
    // Where another file has its name by now, it is back under the next one.
    const isReturned = (path: string) => [path, withoutNumber(path)].some((at) => this.mayBeBack(at));
    const returned = this.words.returned(
      all.filter((path) => !isOdd(path) && !isTwice(path) && !isReturned(path)).map((path) => first![path] ?? ""),
    );
    // Without the version that both began with, nobody can tell what was removed from what was added.
    const isForgotten = devices.some(({ options }) => options.isForgetful) || this.people.hadReaders || this.hasLied;
    if (returned.length > 0 && !isForgotten) throw new Problem(`removed words are back: ${returned.join(", ")}`);
    // What such a server brings back is joined with what is there.
    if (this.hasLied) return;
    // Nobody writes one a second time. But of two who wrote beside a word, each may bring one back that somebody had removed
    // since the server's backup.
    const mayStandTwice = (word: string) =>
      this.people.mayStandTwice(word) || (this.wasSetBack && this.words.mayBeGone(word));
    for (const path of all) {
      if (path.startsWith(".") || path.includes("sync-conflict")) continue;
      const twice = doubledWordIn(first![path] ?? "", mayStandTwice);
      if (twice) throw new Problem(`a word stands twice: ${twice} in ${path}`);
    }
    const reports = all.filter((path) => path.endsWith(CONFLICT_REPORT_SUFFIX) && !isBack(path));
    if (reports.length > 0) throw new Problem(`there is a report without a conflict: ${reports.join(", ")}`);
  }

  /**
   * What devices had put there for a while may be back after the server was restored: a report, or one of two files that exchange
   * their names. And a server that lies can bring it there.
   */
  private mayBeBack(path: string): boolean {
    return (this.wasSetBack || this.hasLied) && this.people.emptied.has(path);
  }

  /** A new device gets from the server all that the others have. */
  async checkNewcomer(): Promise<void> {
    const [newcomer] = this.hasJoined ? [] : this.yetToJoin();
    if (!newcomer) return;
    // Nobody needs a share any more whose folder the vault has.
    const engines = this.devices.map(({ engine }) => engine!);
    if (engines.every(({ hasGivenBack }) => hasGivenBack)) for (const engine of engines) engine.endSharing!();
    this.welcome(...newcomer);
    await this.rest();
    this.checkFiles();
  }

  checkPlaces(): void {
    // A server can bring back what went from one of them.
    if (this.hasLied) return;
    const places = new Map<string, string>();
    for (const [path, text] of Object.entries(this.devices[0]!.files())) {
      const id = path.startsWith(".") || path.includes(".sync-conflict.") ? undefined : idIn(text);
      if (id === undefined || this.mayBeBack(path) || this.people.mayLieTwice(id)) continue;
      // Made private without an id, it is another file than the one that others have. An editor may give both the same one later.
      const isOther = this.people.hasHiddenNameless && id.startsWith("device-") && isPrivate(text);
      const note = isOther ? `private ${id}` : id;
      if (places.has(note)) throw new Problem(`a note lies in two places: ${places.get(note)}, ${path}`);
      places.set(note, path);
    }
  }

  async checkQuiet(): Promise<void> {
    const { taken } = this.server;
    const hour = this.scheduler.now() + HOUR;
    while (this.scheduler.skipTo(hour)) await this.settle(hour);
    if (this.server.taken !== taken) throw new Problem("something is sent although nothing changed");
  }

  /**
   * Whoever joins a shared folder gets nothing that its owner has taken back or never shown, and the owner's next computer
   * has all of it without giving anything out.
   */
  async checkNewcomers(): Promise<void> {
    const { words } = this;
    const devices = [...this.devices];
    const owners = devices.filter(({ owner }) => owner === devices[0]!.owner);
    const secrets = this.people.secretWords(devices);
    for (const [name, person] of this.yetToJoin()) {
      const device = this.welcome(name, person);
      await this.settle();
      device.engine?.beginSharing?.();
      await this.settle();
      const present = new Set(Object.values(device.disk.texts()).flatMap(wordsInFile));
      if (person === devices[0]!.owner) {
        const texts = owners.flatMap(({ disk }) => Object.entries(disk.texts()));
        const own = texts.flatMap(([path, text]) => (path.startsWith(".") ? [] : wordsIn(text)));
        const missing = own.filter((word) => !present.has(word) && !words.mayBeGone(word));
        if (missing.length > 0) throw new Problem(`the owner's new computer lacks ${missing.join(", ")}`);
      } else {
        const known = secrets.filter((word) => present.has(word));
        if (known.length > 0) throw new Problem(`somebody who joins has private words: ${known.join(", ")}`);
      }
    }
    this.checkPrivacy();
  }

  /** For whoever wants to see how it ended. */
  tellFiles(): void {
    for (const device of this.devices) {
      for (const [path, text] of Object.entries(device.disk.texts())) {
        this.log.push(`    ${device.name} has ${path}: ${JSON.stringify(text)}`);
      }
    }
  }

  /** What may not leave is looked at again and again. So is what a new device can't take from a vault whose folder is shared. */
  private get end(): number {
    return this.people.hasPrivateNotes || this.hasJoined ? this.scheduler.now() + 2 * HOUR : Number.POSITIVE_INFINITY;
  }

  private async settle(until = this.end): Promise<void> {
    for (let turn = 0; turn < MAX_TURNS; turn += 1) {
      if (!(await this.turn()) && !this.scheduler.skipTo(until)) return;
    }
    throw new Problem("the devices never come to rest");
  }
}

/** By which versions of one file are known, also in the report of a conflict between them. */
function traitsOf(text: string): string[] {
  return [text, ...versionsIn(text)].flatMap((version) => [idIn(version) ?? [], wordsIn(version)].flat());
}

/** Whether only one of two people has a note, and nothing stands in it. */
function isBare(one: string | undefined, other: string | undefined): boolean {
  const text = one === undefined ? other : other === undefined ? one : undefined;
  return text?.includes("# One\n") === true && wordsIn(text).length === 0;
}

/** The name that a file would have if no other one had that. */
function withoutNumber(path: string): string {
  return path.replace(/-\d+(?=\.\w+$)/, "");
}
