import { afterEach, expect, it, vi } from "vitest";
import { ModelRun } from "./model-run";

const STEPS_PER_VAULT = 25;
/** How much happens in all. Hours of it find what seconds don't. */
const STEPS = Number(process.env["QUIMBEL_MODEL_STEPS"] ?? 1_000);
/** The first vault, to see a failure again. */
const SEED = Number(process.env["QUIMBEL_MODEL_SEED"] ?? 1);

afterEach(() => vi.restoreAllMocks());

it(
  "never loses a word, a note or the meaning of a link, whatever happens",
  async () => {
    vi.spyOn(console, "warn").mockImplementation(() => {});
    vi.spyOn(console, "error").mockImplementation(() => {});
    const failures: string[] = [];
    for (let seed = SEED; seed < SEED + STEPS / STEPS_PER_VAULT; seed += 1) {
      const run = new ModelRun(seed);
      // A third of a second on a quiet machine: only what never ends takes so long.
      const hangs = new Promise<never>((_, reject) => setTimeout(() => reject(new Error("hangs")), 300_000).unref());
      await Promise.race([run.run(STEPS_PER_VAULT), hangs]).catch((error) => {
        failures.push(`Vault ${seed}: ${error.stack}\n${run.log.join("\n")}`);
      });
    }
    // The shortest story tells most.
    failures.sort((a, b) => a.length - b.length);
    expect(failures.length, failures[0]).toBe(0);
  },
  24 * 3600_000,
);
