/*
 * Checks the command line and has a folder filled with sample notes made from a seed. Without a
 * folder, with a count that is no positive whole number, or with a folder that holds something
 * already, it prints a message and returns 1 before writing anything.
 */
import { existsSync, readdirSync } from "node:fs";
import { mkdir } from "node:fs/promises";
import { parseArgs } from "node:util";
import { writeSampleVault } from "./sample-vault";

/** `npm run sample-vault -- FOLDER --notes 1000 --seed 1` */
export async function main(args: readonly string[]): Promise<number> {
  const { values, positionals } = parseArgs({
    args: [...args],
    allowPositionals: true,
    options: { notes: { type: "string", default: "200" }, seed: { type: "string", default: "1" } },
  });
  const [folder] = positionals;
  const notes = Number(values.notes);
  if (!folder || !Number.isSafeInteger(notes) || notes < 1) {
    console.error("Usage: npm run sample-vault -- FOLDER [--notes 200] [--seed 1]");
    return 1;
  }
  // A folder that exists but is empty will do.
  if (existsSync(folder) && readdirSync(folder).length > 0) {
    console.error(`${folder} is not empty; a sample vault gets a folder of its own.`);
    return 1;
  }
  await mkdir(folder, { recursive: true });
  // A seed that is no number arrives as NaN, which createRandom turns into 0.
  await writeSampleVault(folder, { notes, seed: Number(values.seed) });
  console.log(`Wrote ${notes} notes to ${folder}.`);
  return 0;
}
