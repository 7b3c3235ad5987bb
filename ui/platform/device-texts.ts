import { type DeviceTextFiles, fileOfText, textOfFile } from "../../shared/bridge/device-texts";
import { isErrorNamed } from "../../shared/fs/errors";
import { WriteQueues } from "../../shared/write-queues";
import {
  DEVICE_STORES,
  type DeviceStoreId,
  type PrivateFolderName,
  type TextName,
  type TextNames,
  textNamesOf,
} from "./device-stores";

const FOLDER: PrivateFolderName = ".quimbel-texts";

const ALL = (Object.keys(DEVICE_STORES) as DeviceStoreId[]).flatMap(textNamesOf);
const { window: windowStore, newRows, lastWords, translations, conversations } = DEVICE_STORES;

/** What earlier versions kept in the browser's own store. */
const MOVED = [windowStore, newRows, lastWords, translations, conversations].flatMap(({ texts }) => [...texts]);

const beginsWith = (name: string, prefixes: readonly TextNames[]): name is TextName =>
  prefixes.some((prefix) => name.startsWith(prefix));

/** Whether something is filed under a vault's key. Settings have that encoded in their names. */
export function isOfVault(name: string, vaultKey: string): boolean {
  return [vaultKey, encodeURIComponent(vaultKey)].some((key) => `${name}:`.includes(`:${key}:`));
}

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
  readonly unwritten = new Map<TextName, string | null>();

  constructor(
    private readonly files: DeviceTextFiles,
    /** Other windows may change them, too. */
    private readonly areShared: boolean,
    private readonly old: TextStore | undefined = globalThis.localStorage,
  ) {}

  async read(name: TextName): Promise<string | null> {
    const old = beginsWith(name, MOVED) ? (this.old?.getItem(name) ?? null) : null;
    if (old !== null) {
      await this.write(name, old);
      this.old?.removeItem(name);
    }
    return this.queues.run(name, () => this.files.read(name));
  }

  /** Those that begin so. Without a beginning, all. */
  async names(...prefixes: readonly TextName[]): Promise<readonly TextName[]> {
    const old = Array.from({ length: this.old?.length ?? 0 }, (_, at) => this.old?.key(at) ?? "");
    const names = new Set([...(await this.files.names()), ...old.filter((name) => beginsWith(name, MOVED))]);
    return [...names]
      .filter((name) => beginsWith(name, ALL))
      .filter((name) => prefixes.length === 0 || prefixes.some((prefix) => name.startsWith(prefix)));
  }

  /** Null removes a text. Writes of one text come in their order. */
  async write(name: TextName, text: string | null): Promise<void> {
    this.unwritten.set(name, text);
    await this.queues.run(name, async () => {
      // A newer text may wait by then.
      if (this.unwritten.get(name) !== text) return;
      await this.files.write(name, text);
      if (this.unwritten.get(name) === text) this.unwritten.delete(name);
    });
  }

  /** The texts whose names begin with one of these, to be read and changed without waiting once they are loaded. */
  store(prefixes: readonly TextNames[]): OpenTexts {
    const key = prefixes.join();
    const texts = this.stores.get(key) ?? new OpenTexts(this, prefixes, this.areShared);
    this.stores.set(key, texts);
    return texts;
  }

  async open(prefixes: readonly TextNames[]): Promise<TextStore> {
    const texts = this.store(prefixes);
    await texts.load();
    return texts;
  }

  /** Removes those of one vault whose names begin so. */
  async forgetVault(vaultKey: string, prefixes: readonly TextNames[]): Promise<void> {
    for (const name of await this.names(...prefixes)) {
      if (!isOfVault(name, vaultKey)) continue;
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
    private readonly prefixes: readonly TextNames[],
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
    const read = new Map<string, string | null>(
      await Promise.all(names.map(async (name) => [name, await this.device.read(name)] as const)),
    );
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
    if (!beginsWith(name, this.prefixes)) throw new TypeError(`Nobody would find ${name} again.`);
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
export const windowTexts = deviceTexts.store(windowStore.texts);

/** What was being typed where it can't be written before it is whole. The start loads it, too. */
export const halfTypedTexts = deviceTexts.store(DEVICE_STORES.halfTyped.texts);
