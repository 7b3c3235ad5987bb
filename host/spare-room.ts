import { randomBytes } from "node:crypto";
import { link, open, rename, rm, stat, writeFile } from "node:fs/promises";
import path from "node:path";
import { isDiskFullError } from "../shared/fs/errors";
import { WriteQueues } from "../shared/write-queues";

const SPARE_BYTES = 1024 * 1024;
const SPARES = 4;
/** Folders keep the room that names have taken. */
const NAMES = 30;
const NAME_LENGTH = 200;

/**
 * Room for what somebody has typed when the disk has none: files that hold nothing. A text takes the place of one, and the
 * file that it replaces becomes the next.
 */
export class SpareRoom {
  /** One more than there are, for the file that is being replaced. */
  private readonly places: readonly string[];
  private isWhole = false;
  /** Two texts would take the same file. */
  private readonly turns = new WriteQueues();

  /** `ending` has others leave the files alone. */
  constructor(
    private readonly folder: string,
    private readonly ending: string,
  ) {
    this.places = Array.from({ length: SPARES + 1 }, (_, at) => path.join(folder, `spare-${at}${ending}`));
  }

  /** Takes the room again that was used, as far as there is any. */
  async fill(): Promise<void> {
    if (!this.isWhole) void this.inTurn(() => this.fillNow());
    this.isWhole = true;
    await this.turns.settled();
  }

  private async fillNow(): Promise<void> {
    let isNew = false;
    for (const place of this.places.slice(0, SPARES)) {
      try {
        isNew = (await fillFile(place)) || isNew;
      } catch {
        this.isWhole = false;
        await rm(place, { force: true }).catch(() => {});
      }
    }
    if (isNew) await this.makeRoomForNames().catch(() => {});
  }

  /** Has a file hold a text, followed by blanks. Rejects when no room is left for it. */
  write(file: string, text: string): Promise<void> {
    const bytes = Buffer.from(text);
    return this.inTurn(async () => {
      this.isWhole = false;
      const spare = await this.findPlace((size) => size >= SPARE_BYTES);
      if (spare === null || !(await this.isWrittenInto(spare, bytes))) return this.writeInstead(file, bytes);
      try {
        await this.replaceNow(file, spare);
      } catch (error) {
        await overwrite(spare, randomBytes(SPARE_BYTES));
        throw error;
      }
    });
  }

  /** Puts another file in the place of one that may have taken some of this room. */
  async replace(file: string, next: string): Promise<void> {
    if ((await sizeOf(file)) < SPARE_BYTES) await rename(next, file);
    else await this.inTurn(() => this.replaceNow(file, next));
  }

  /** Removes a file that may have taken some of this room. */
  async remove(file: string): Promise<void> {
    if ((await sizeOf(file)) < SPARE_BYTES) return rm(file, { force: true });
    await this.inTurn(async () => {
      const old = await this.takeIn(file, rename);
      if (old === null) await rm(file, { force: true });
      else await overwrite(old, randomBytes(SPARE_BYTES));
    });
  }

  private inTurn<T>(work: () => Promise<T>): Promise<T> {
    return this.turns.run("", work);
  }

  private async findPlace(isMeant: (size: number) => boolean): Promise<string | null> {
    for (const place of this.places) if (isMeant(await sizeOf(place))) return place;
    return null;
  }

  private async isWrittenInto(spare: string, text: Buffer): Promise<boolean> {
    if (text.length > SPARE_BYTES) return false;
    const padded = Buffer.alloc(SPARE_BYTES, " ");
    text.copy(padded);
    try {
      await overwrite(spare, padded);
      return true;
    } catch (error) {
      // Some disks write nothing in place.
      if (isDiskFullError(error)) return false;
      throw error;
    }
  }

  /** With all of the room, for others may not have taken it yet. */
  private async writeInstead(file: string, text: Buffer): Promise<void> {
    const next = `${file}${this.ending}`;
    for (const place of this.places) await rm(place, { force: true });
    try {
      await writeFile(next, text, { mode: 0o600, flush: true });
      await this.replaceNow(file, next);
    } catch (error) {
      await rm(next, { force: true });
      throw error;
    }
  }

  /** Others would take the room at once of a file that is only replaced. */
  private async replaceNow(file: string, next: string): Promise<void> {
    const old = await this.takeIn(file, link);
    await rename(next, file);
    if (old !== null) await overwrite(old, randomBytes(SPARE_BYTES));
  }

  /** Null for a file that took no room, or that isn't missed. */
  private async takeIn(file: string, take: typeof link): Promise<string | null> {
    const place = (await sizeOf(file)) < SPARE_BYTES ? null : await this.findPlace((size) => size === 0);
    if (place === null) return null;
    // Some disks know no second name for a file.
    return take(file, place).then(
      () => place,
      () => null,
    );
  }

  /** A full disk has none for a new name either. */
  private async makeRoomForNames(): Promise<void> {
    const files = Array.from({ length: NAMES }, (_, at) =>
      path.join(this.folder, `${at}`.padEnd(NAME_LENGTH, "-") + this.ending),
    );
    try {
      for (const file of files) await writeFile(file, "", { mode: 0o600 });
    } finally {
      for (const file of files) await rm(file, { force: true });
    }
  }
}

async function sizeOf(file: string): Promise<number> {
  return stat(file).then(
    ({ size }) => size,
    () => 0,
  );
}

/** True when the file took new room. */
async function fillFile(file: string): Promise<boolean> {
  if ((await sizeOf(file)) < SPARE_BYTES) {
    // A disk may keep zeros without taking room for them.
    await writeFile(file, randomBytes(SPARE_BYTES), { mode: 0o600, flush: true });
    return true;
  }
  const handle = await open(file, "r");
  const { buffer } = await handle.read(Buffer.alloc(1), 0, 1, 0).finally(() => handle.close());
  // The power had failed while it held a text.
  if ("[{".includes(buffer.toString("latin1"))) await overwrite(file, randomBytes(SPARE_BYTES));
  return false;
}

async function overwrite(file: string, bytes: Uint8Array): Promise<void> {
  const handle = await open(file, "r+");
  try {
    await handle.write(bytes, 0, bytes.length, 0);
    await handle.sync();
  } finally {
    await handle.close();
  }
}
