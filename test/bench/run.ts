/*
 * Loads the chosen measurements through `runProgram` and calls the default export of each with a
 * Bench of its own. That Bench notes every temporary folder in an array it shares with `main`,
 * which deletes them once the measurement ends, even by an error. A failure is printed and the
 * next measurement still runs, but the result is then 1. The paths are relative, so the working
 * directory must be the root of the project.
 */
import { mkdtemp, readdir, rm } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import type { Bench, Measurement } from "./bench";

const NOT_MEASUREMENTS = new Set(["run.ts", "bench.ts"]);

/** Runs the named measurements, or all, one after the other and prints `name ours reference ratio`. */
export async function main(
  names: readonly string[],
  tools: { runProgram(entry: string): Promise<unknown> },
): Promise<number> {
  const files = (await readdir("test/bench")).filter((file) => file.endsWith(".ts") && !NOT_MEASUREMENTS.has(file));
  const chosen = names.length > 0 ? names.map((name) => `${name}.ts`) : files.sort();
  const unknown = chosen.filter((file) => !files.includes(file));
  if (unknown.length > 0) {
    console.error(`No such measurement: ${unknown.join(", ")}. There are: ${files.join(", ")}`);
    return 1;
  }
  console.log(["name".padEnd(44), "ours ms".padStart(10), "ref. ms".padStart(10), "ratio".padStart(7)].join(" "));
  let failed = 0;
  for (const file of chosen) {
    const folders: string[] = [];
    try {
      const { default: measure } = (await tools.runProgram(`test/bench/${file}`)) as { default: Measurement };
      await measure(createBench(folders));
    } catch (error) {
      failed++;
      console.error(`${file}:`, error);
    } finally {
      for (const folder of folders) await rm(folder, { recursive: true, force: true, maxRetries: 5 });
    }
  }
  return failed > 0 ? 1 : 0;
}

function createBench(folders: string[]): Bench {
  return {
    row(name, ours, reference) {
      // A reference of 0 would give no usable ratio, so a dash stands in its place.
      const ratio = reference > 0 ? (ours / reference).toFixed(2) : "-";
      console.log(
        [name.padEnd(44), ours.toFixed(2).padStart(10), reference.toFixed(2).padStart(10), ratio.padStart(7)].join(" "),
      );
    },
    async median(work, runs = 5) {
      // Warms up and isn't timed, so `work` runs once more than `runs` says: six times by default,
      // with the third smallest of five times as the result. Work that changes something must bear
      // being repeated.
      await work();
      const times: number[] = [];
      for (let run = 0; run < runs; run++) {
        const start = performance.now();
        await work();
        times.push(performance.now() - start);
      }
      return times.sort((a, b) => a - b)[Math.floor(runs / 2)]!;
    },
    async folder() {
      const folder = await mkdtemp(path.join(os.tmpdir(), "quimbel-bench-"));
      folders.push(folder);
      return folder;
    },
  };
}
