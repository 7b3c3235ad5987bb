import { randomBytes } from "node:crypto";
import { link, open, rename, rm, stat, writeFile } from "node:fs/promises";
import path from "node:path";
import { isDiskFullError } from "../shared/fs/errors";

const SPARE_BYTES = 1024 * 1024;

/**
 * Room for what somebody has typed when the disk has none: four files that hold nothing. A text takes the place of one, and
 * the file that it replaces becomes the next.
 */
export class SpareRoom {
  private readonly files: readonly string[];
  private isWhole = false;
  private filling: Promise<void> = Promise.resolve();

  /** `ending` has others leave the files alone. */
  constructor(
    folder: string,
    private readonly ending: string,
  ) {
    this.files = [1, 2, 3, 4].map((number) => path.join(folder, `spare-${number}${ending}`));
  }

  /** Takes the room again that was used, as far as there is any. */
  fill(): Promise<void> {
    if (!this.isWhole) {
      this.isWhole = true;
      this.filling = this.filling.then(() => this.fillNow());
    }
    return this.filling;
  }

  private async fillNow(): Promise<void> {
    for (const file of this.files) {
      try {
        if (await isSpare(file)) continue;
        // A disk may keep zeros without taking room for them.
        await writeFile(file, randomBytes(SPARE_BYTES), { mode: 0o600, flush: true });
      } catch {
        this.isWhole = false;
        await rm(file, { force: true }).catch(() => {});
      }
    }
  }

  /** Has a file hold a text, followed by blanks. Rejects when no room is left for it. */
  async write(file: string, text: string): Promise<void> {
    await this.filling;
    this.isWhole = false;
    const next = `${file}.text${this.ending}`;
    await this.writeNew(next, text);
    // Others would take the room at once of a file that is only replaced.
    const old = await this.takeIn(file, link);
    await rename(next, file);
    if (old !== null) await overwrite(old, randomBytes(SPARE_BYTES));
  }

  /** Removes a file that may have taken some of this room. */
  async remove(file: string): Promise<void> {
    const old = await this.takeIn(file, rename);
    if (old === null) await rm(file, { force: true });
    else await overwrite(old, randomBytes(SPARE_BYTES));
  }

  /** Null for a file that took none, or that isn't missed. */
  private async takeIn(file: string, take: typeof link): Promise<string | null> {
    if ((await sizeOf(file)) < SPARE_BYTES) return null;
    for (const spare of this.files) {
      if ((await sizeOf(spare)) > 0) continue;
      try {
        await take(file, spare);
        return spare;
      } catch {
        // Some disks know no second name for a file.
      }
    }
    return null;
  }

  /** Where none is left, the file begins empty. */
  private async takeOne(file: string): Promise<void> {
    for (const spare of this.files) if ((await sizeOf(spare)) >= SPARE_BYTES) return rename(spare, file);
    await writeFile(file, "", { mode: 0o600 });
  }

  private async writeNew(file: string, text: string): Promise<void> {
    const bytes = Buffer.from(text);
    const padded = Buffer.alloc(Math.max(bytes.length, SPARE_BYTES), " ");
    bytes.copy(padded);
    try {
      await this.takeOne(file);
      await overwrite(file, padded);
    } catch (error) {
      if (!isDiskFullError(error)) throw error;
      // It is longer, or the disk writes nothing in place.
      for (const each of [file, ...this.files]) await rm(each, { force: true });
      await writeFile(file, bytes, { mode: 0o600, flush: true });
    }
  }
}

async function sizeOf(file: string): Promise<number> {
  return stat(file).then(
    ({ size }) => size,
    () => 0,
  );
}

/** Whether a file holds nothing but room. One that was taken in as the power failed begins as a text. */
async function isSpare(file: string): Promise<boolean> {
  if ((await sizeOf(file)) < SPARE_BYTES) return false;
  const handle = await open(file, "r");
  try {
    const { buffer } = await handle.read(Buffer.alloc(1), 0, 1, 0);
    return !"[{".includes(buffer.toString("latin1"));
  } finally {
    await handle.close();
  }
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
