import type { ModelDevice } from "./device";
import type { Scheduler } from "./scheduler";
import { type Words, wordsIn } from "./words";

/** Few, so that names clash all the time. The last three are others of them in another letter case. */
const NAMES = ["a.md", "b.md", "c.png", "F/a.md", "F/d.txt", "G/a.md", "G/c.png", "A.md", "f/a.md", "F/A.md"];
const SECTIONS = ["One", "Two", "Three"];

/** What people and their programs do with the files of a device. All of it is done at once. */
export class People {
  constructor(
    private readonly scheduler: Scheduler,
    private readonly words: Words,
    private readonly log: (line: string) => void,
  ) {}

  readonly actions = {
    create: async (device: ModelDevice) => {
      const path = this.pick(this.freeNames(device));
      if (!path) return;
      const word = this.words.next();
      this.tell(device, `creates ${path}: ${word}`);
      device.disk.put(path, firstText(path, word, this.scheduler.random() < 0.7));
      this.words.write(word);
    },
    edit: async (device: ModelDevice) => {
      const path = this.pick(visibleFiles(device));
      if (!path) return;
      const [word, text] = [this.words.next(), device.disk.texts()[path]!];
      this.tell(device, `adds ${word} to ${path}`);
      device.disk.put(path, this.withWord(path, text, word));
      this.words.write(word);
    },
    remove: async (device: ModelDevice) => {
      const path = this.pick(visibleFiles(device));
      const text = path ? device.disk.texts()[path]! : "";
      const word = this.pick(wordsIn(text));
      if (!path || !word) return;
      this.tell(device, `removes ${word} from ${path}`);
      device.disk.put(path, text.replaceAll(`${word}\n`, ""));
      this.words.remove([word]);
    },
    move: async (device: ModelDevice) => {
      const [from, to] = [this.pick(visibleFiles(device)), this.pick(this.freeNames(device))];
      if (!from || !to || endingOf(from) !== endingOf(to)) return;
      this.tell(device, `moves ${from} to ${to}`);
      await device.disk.rename(from, to);
    },
    swap: async (device: ModelDevice) => {
      const from = this.pick(visibleFiles(device));
      const to = this.pick(visibleFiles(device).filter((path) => path !== from && endingOf(path) === endingOf(from!)));
      if (!from || !to) return;
      this.tell(device, `swaps ${from} and ${to}`);
      await device.disk.rename(from, "swap.tmp");
      await device.disk.rename(to, from);
      await device.disk.rename("swap.tmp", to);
    },
    moveFolder: async (device: ModelDevice) => {
      const [from, to] = this.scheduler.random() < 0.5 ? ["F", "G"] : ["G", "F"];
      const names = this.freeNames(device);
      for (const path of visibleFiles(device)) {
        const target = to + path.slice(1);
        if (!path.startsWith(`${from}/`) || !names.includes(target)) continue;
        this.tell(device, `moves ${path} to ${target}`);
        await device.disk.rename(path, target);
      }
    },
    copy: async (device: ModelDevice) => {
      const [from, to] = [this.pick(visibleFiles(device)), this.pick(this.freeNames(device))];
      if (!from || !to || endingOf(from) !== endingOf(to)) return;
      this.tell(device, `copies ${from} to ${to}`);
      const text = device.disk.texts()[from]!;
      device.disk.put(to, text);
      this.words.copy(wordsIn(text));
    },
    delete: async (device: ModelDevice) => {
      const path = this.pick(visibleFiles(device));
      if (!path) return;
      this.tell(device, `deletes ${path}`);
      this.words.remove(wordsIn(device.disk.texts()[path]!));
      await device.disk.delete(path);
    },
  } as const;

  private withWord(path: string, text: string, word: string): string {
    if (!path.endsWith(".md")) return `${text}${word}\n`;
    const section = `# ${this.pick(SECTIONS)}\n`;
    return text.includes(section) ? text.replace(section, `${section}${word}\n`) : `${text}${word}\n`;
  }

  /** Names that another file of the device can take. */
  private freeNames({ disk, options }: ModelDevice): string[] {
    const keyOf = (path: string) => (options.foldsCase ? path.toLowerCase() : path);
    const taken = new Set(Object.keys(disk.texts()).map(keyOf));
    const names = options.foldsCase ? NAMES.slice(0, -3) : NAMES;
    return names.filter((path) => !taken.has(keyOf(path)));
  }

  private tell(device: ModelDevice, what: string): void {
    this.log(`${device.name} ${what}`);
  }

  private pick<T>(list: readonly T[]): T | undefined {
    return list[Math.floor(this.scheduler.random() * list.length)];
  }
}

export type Action = keyof People["actions"];

export function visibleFiles(device: ModelDevice): string[] {
  return Object.keys(device.files()).filter((path) => !path.startsWith(".") && !path.includes(".sync-conflict."));
}

function endingOf(path: string): string {
  return path.slice(path.lastIndexOf("."));
}

function firstText(path: string, word: string, hasId: boolean): string {
  if (!path.endsWith(".md")) return `${word}\n`;
  const header = hasId ? `---\nid: id-${word}\n---\n` : "";
  return `${header}# One\n${word}\n\n# Two\n\n# Three\n`;
}
