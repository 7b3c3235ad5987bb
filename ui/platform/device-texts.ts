import { type DeviceTextFiles, fileOfText, LAST_WORDS_TEXTS, textOfFile } from "../../shared/bridge/device-texts";
import { isErrorNamed } from "../../shared/fs/errors";
import { WriteQueues } from "../../shared/write-queues";

/** Below the browser's private files. */
const FOLDER = ".quimbel-texts";

/** What is known of how people left the window: names of notes, what was searched for, values by which lists are grouped. */
const WINDOW_TEXTS = [
  "quimbel:workspace",
  "quimbel:closed-tabs:",
  "quimbel:last-note:",
  "quimbel:recent:",
  "quimbel:saved-view-groups:",
  "quimbel:notes-list-collapse",
  "quimbel:inbox-collapse:",
];

/** What earlier versions kept in the browser's own store. */
const MOVED = [
  ...WINDOW_TEXTS,
  "quimbel:new-rows:",
  LAST_WORDS_TEXTS,
  "quimbel-translations",
  "quimbel-ai-asked",
  "quimbel-ai-conversation:",
  "quimbel-ai-current:",
  "quimbel-ai-draft:",
];

const beginsWith = (name: string, prefixes: readonly string[]) => prefixes.some((prefix) => name.startsWith(prefix));

/** What both a store of the browser and the texts of this device can do. */
export type TextStore = Pick<Storage, "length" | "key" | "getItem" | "setItem" | "removeItem">;

/**
 * Where people's words go that this device keeps outside of their folder. In the browser's own stores they could be read
 * for weeks after they were deleted, also those of a note that is locked by now.
 */
export class DeviceTexts {
  private readonly queues = new WriteQueues();
  private readonly stores = new Map<string, OpenTexts>();
  /** What the disk doesn't have yet. */
  readonly unwritten = new Map<string, string | null>();

  constructor(
    private readonly files: DeviceTextFiles,
    /** Other windows may change them, too. */
    private readonly areShared: boolean,
    private readonly old: TextStore | undefined = globalThis.localStorage,
  ) {}

  async read(name: string): Promise<string | null> {
    const old = beginsWith(name, MOVED) ? (this.old?.getItem(name) ?? null) : null;
    if (old !== null) {
      await this.write(name, old);
      this.old?.removeItem(name);
    }
    return this.queues.run(name, () => this.files.read(name));
  }

  /** Those that begin so. */
  async names(...prefixes: readonly string[]): Promise<readonly string[]> {
    const old = Array.from({ length: this.old?.length ?? 0 }, (_, at) => this.old?.key(at) ?? "");
    const names = new Set([...(await this.files.names()), ...old.filter((name) => beginsWith(name, MOVED))]);
    return [...names].filter((name) => beginsWith(name, prefixes));
  }

  /** Null removes a text. Writes of one text come in their order. */
  async write(name: string, text: string | null): Promise<void> {
    this.unwritten.set(name, text);
    await this.queues.run(name, async () => {
      // A newer text may wait by then.
      if (this.unwritten.get(name) !== text) return;
      await this.files.write(name, text);
      if (this.unwritten.get(name) === text) this.unwritten.delete(name);
    });
  }

  /** The texts whose names begin with one of these, to be read and changed without waiting once they are loaded. */
  store(prefixes: readonly string[]): OpenTexts {
    const key = prefixes.join();
    const texts = this.stores.get(key) ?? new OpenTexts(this, prefixes, this.areShared);
    this.stores.set(key, texts);
    return texts;
  }

  async open(prefixes: readonly string[]): Promise<TextStore> {
    const texts = this.store(prefixes);
    await texts.load();
    return texts;
  }

  /** Removes what is kept of one vault. */
  async forgetVault(vaultKey: string): Promise<void> {
    for (const name of await this.names("quimbel")) {
      if (!`${name}:`.includes(`:${vaultKey}:`)) continue;
      for (const store of this.stores.values()) if (store.getItem(name) !== null) store.removeItem(name);
      await this.write(name, null);
    }
  }

  /** Resolves once everything is written. */
  settled(): Promise<void> {
    return this.queues.settled();
  }
}

class OpenTexts implements TextStore {
  private readonly texts = new Map<string, string>();
  /** What was changed here while the files were read. */
  private readonly changed = new Set<string>();
  private loading: Promise<void> | null = null;

  constructor(
    private readonly device: DeviceTexts,
    private readonly prefixes: readonly string[],
    /** They are read anew each time. */
    private readonly areShared: boolean,
  ) {}

  /** Whoever can't read them goes on without. */
  load(): Promise<void> {
    this.loading ??= this.readAll()
      .catch((error: unknown) => console.warn("[device] Some texts could not be read:", error))
      .finally(() => {
        if (this.areShared) this.loading = null;
      });
    return this.loading;
  }

  private async readAll(): Promise<void> {
    if (this.areShared) this.changed.clear();
    const names = await this.device.names(...this.prefixes);
    const read = new Map(await Promise.all(names.map(async (name) => [name, await this.device.read(name)] as const)));
    for (const name of new Set([...this.texts.keys(), ...names])) {
      if (this.changed.has(name)) continue;
      const text = read.get(name) ?? null;
      if (text === null) this.texts.delete(name);
      else this.texts.set(name, text);
    }
  }

  get length(): number {
    return this.texts.size;
  }

  key(index: number): string | null {
    return [...this.texts.keys()][index] ?? null;
  }

  getItem(name: string): string | null {
    return this.texts.get(name) ?? null;
  }

  setItem(name: string, text: string): void {
    this.texts.set(name, text);
    this.write(name, text);
  }

  removeItem(name: string): void {
    this.texts.delete(name);
    this.write(name, null);
  }

  private write(name: string, text: string | null): void {
    this.changed.add(name);
    this.device.write(name, text).catch((error: unknown) => console.warn(`[device] ${name} could not be kept:`, error));
  }
}

/** The private files of a browser, for an interface without a host. Where there are none, nothing outlasts the window. */
class BrowserTextFiles implements DeviceTextFiles {
  async names(): Promise<readonly string[]> {
    const names: string[] = [];
    for await (const { kind, name } of (await this.folder())?.values() ?? []) {
      const text = kind === "file" ? textOfFile(name) : null;
      if (text !== null) names.push(text);
    }
    return names;
  }

  async read(name: string): Promise<string | null> {
    const file = await this.file(name);
    return file ? (await file.getFile()).text() : null;
  }

  async write(name: string, text: string | null): Promise<void> {
    if (text === null) {
      if (await this.file(name)) await (await this.folder())?.removeEntry(fileOfText(name));
      return;
    }
    const stream = await (await this.file(name, true))?.createWritable();
    await stream?.write(text);
    await stream?.close();
  }

  private async folder(): Promise<FileSystemDirectoryHandle | undefined> {
    const root = await globalThis.navigator?.storage?.getDirectory?.();
    return root?.getDirectoryHandle(FOLDER, { create: true });
  }

  private async file(name: string, create = false): Promise<FileSystemFileHandle | undefined> {
    try {
      return await (await this.folder())?.getFileHandle(fileOfText(name), { create });
    } catch (error) {
      if (!create && isErrorNamed(error, "NotFoundError")) return undefined;
      throw error;
    }
  }
}

/** The texts of this device. */
export const deviceTexts = globalThis.quimbelNative
  ? new DeviceTexts(globalThis.quimbelNative.deviceTexts, false)
  : new DeviceTexts(new BrowserTextFiles(), true);

/** How the window was left. The start loads it before it shows anything of it. */
export const windowTexts = deviceTexts.store(WINDOW_TEXTS);
