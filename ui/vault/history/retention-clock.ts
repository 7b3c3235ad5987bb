import type { IVaultFs } from "../../../shared/fs/types";
import { DAY_MS, HISTORY_FOLDER } from "../../records/history/constants";

/** The days on which the vault was in use, as the clock told them then. */
export const DAYS_OF_USE_FILE = `${HISTORY_FOLDER}/days-of-use.json`;
const DAYS_THAT_AGREE = 3;
const REMEMBERED_DAYS = 10;

type ClockFs = Pick<IVaultFs, "read" | "write" | "stat">;

const looks = new WeakMap<object, Promise<readonly number[]>>();

/**
 * The time by which old copies may be deleted: one that the clock has told, or passed, on several different days of use.
 * A clock that runs ahead for a day would else delete for good what is meant to stay for months.
 */
export async function agreedTime(fs: ClockFs, now: number): Promise<number> {
  const before = looks.get(fs) ?? readDays(fs);
  const days = before.then((known) => addDay(fs, known, Math.floor(now / DAY_MS)));
  looks.set(fs, days);
  const latest = (await days).slice(-DAYS_THAT_AGREE);
  if (latest.length < DAYS_THAT_AGREE) return Number.NEGATIVE_INFINITY;
  return Math.min(now, (Math.min(...latest) + 1) * DAY_MS);
}

async function readDays(fs: ClockFs): Promise<readonly number[]> {
  try {
    if (!(await fs.stat(DAYS_OF_USE_FILE))) return [];
    const days: unknown = JSON.parse(new TextDecoder().decode(await fs.read(DAYS_OF_USE_FILE)));
    return Array.isArray(days) ? days.filter(Number.isSafeInteger) : [];
  } catch {
    // Counted anew. Until then nothing is deleted.
    return [];
  }
}

async function addDay(fs: ClockFs, known: readonly number[], day: number): Promise<readonly number[]> {
  if (known.includes(day)) return known;
  const days = [...known, day].slice(-REMEMBERED_DAYS);
  try {
    await fs.write(DAYS_OF_USE_FILE, new TextEncoder().encode(JSON.stringify(days)));
    return days;
  } catch {
    return known;
  }
}
