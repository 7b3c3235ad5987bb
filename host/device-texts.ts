import { mkdir, readdir, readFile, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { DEVICE_TEXTS_IPC } from "../shared/bridge/channels";
import { type DeviceTextFiles, fileOfText, ONLY_TEXTS, textOfFile } from "../shared/bridge/device-texts";
import { isDiskFullError } from "../shared/fs/errors";
import { WriteQueues } from "../shared/write-queues";
import type { ChannelEvent, HostChannels } from "./platform/ports";
import { SpareRoom } from "./spare-room";

/** Ends the names of files that are still being written. */
const UNFINISHED = ".new";

/** Keeps texts in a folder of the application's own, which only this user may read. */
export class DeviceTexts implements DeviceTextFiles {
  private readonly queues = new WriteQueues();

  private readonly spare: SpareRoom;

  constructor(
    private readonly folder: string,
    private readonly writeWhole = writeFile,
  ) {
    this.spare = new SpareRoom(folder, UNFINISHED);
  }

  async names(): Promise<readonly string[]> {
    const files = await unlessMissing(readdir(this.folder));
    return (files ?? []).flatMap((file) => (file.endsWith(UNFINISHED) ? [] : (textOfFile(file) ?? [])));
  }

  async read(name: string): Promise<string | null> {
    return this.queues.run(name, () => unlessMissing(readFile(this.fileOf(name), "utf8")));
  }

  async write(name: string, text: string | null): Promise<void> {
    const file = this.fileOf(name);
    await this.queues.run(name, async () => {
      if (text === null) return this.spare.remove(file);
      await mkdir(this.folder, { recursive: true, mode: 0o700 });
      try {
        await this.writeWhole(file + UNFINISHED, text, { mode: 0o600, flush: true });
        await this.spare.replace(file, file + UNFINISHED);
      } catch (error) {
        await rm(file + UNFINISHED, { force: true }).catch(() => {});
        const isOnly = ONLY_TEXTS.some((start) => name.startsWith(start));
        if (!isOnly || !isDiskFullError(error)) throw error;
        await this.spare.write(file, text);
      }
      void this.spare.fill();
    });
  }

  /** Hands a text over: it is gone from here then. */
  async take(name: string): Promise<string | null> {
    const text = await this.read(name);
    if (text !== null) await this.write(name, null);
    return text;
  }

  /** Resolves once everything is written. */
  async settled(): Promise<void> {
    await this.queues.settled();
    await this.spare.fill();
  }

  private fileOf(name: string): string {
    return path.join(this.folder, fileOfText(name));
  }
}

async function unlessMissing<T>(reading: Promise<T>): Promise<T | null> {
  try {
    return await reading;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return null;
    throw error;
  }
}

export function registerDeviceTextsIpc(options: {
  readonly channels: HostChannels;
  readonly isTrustedSender: (event: ChannelEvent) => boolean;
  readonly texts: DeviceTextFiles;
}): void {
  const { channels, isTrustedSender, texts } = options;
  const handle = (channel: string, work: (...args: unknown[]) => Promise<unknown>) => {
    channels.removeHandler(channel);
    channels.handle(channel, (event, ...args) => {
      if (!isTrustedSender(event)) throw new Error("Untrusted request for this device's texts.");
      return work(...args);
    });
  };
  handle(DEVICE_TEXTS_IPC.names, () => texts.names());
  handle(DEVICE_TEXTS_IPC.read, (name) => texts.read(requireName(name)));
  handle(DEVICE_TEXTS_IPC.write, (name, text) => {
    if (typeof text !== "string" && text !== null) throw new TypeError("Unexpected text.");
    return texts.write(requireName(name), text);
  });
}

/** `fileOfText` leaves no separator in a name, but would lead out of the folder by its dots. */
function requireName(name: unknown): string {
  if (typeof name !== "string" || !/^[^.]/.test(name)) throw new TypeError("Unexpected name of a text.");
  return name;
}
