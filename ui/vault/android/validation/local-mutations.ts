/*
 * Creates pairs of a flashcard and a habit in a fresh run folder, then times a review, a
 * completion and a change of target for each pair. The mutations go through the data layer of the
 * open vault, one after the other. Counters are read before and after that loop, and the
 * difference shows how many storage calls it took. The result puts the durations next to counts of
 * correct outcomes, so that a fast run with wrong results can be told apart.
 */
import type { DateKey } from "../../../records/routines/date-keys";
import { counterDelta, isTemp } from "./fixtures";
import { filesOf, type ValidationPorts } from "./ports";
import { readRecord, readRun, runFolder } from "./requests";
import { requireDisposableStorage } from "./storage-owner";

const OWNER_FILE = ".quimbel-validation-owner-v1.json";
const ORIGIN = "android-storage-validation";

/** Measures how long a person waits who reviews flashcards and checks habits off. */
export async function runLocalMutationFixture(ports: ValidationPorts, given: unknown) {
  const request = readRecord(given, "local mutation request", ["version", "runId", "iterations"]);
  const runId = readRun(request);
  const iterations = Number(request["iterations"]);
  // The upper bound also keeps the dates made below valid: with 30 iterations the last index is
  // 29, which gives 2026-01-30. Number() lets a numeric string such as "5" through as well.
  if (!runId.startsWith("performance-") || !Number.isSafeInteger(iterations) || iterations < 1 || iterations > 30) {
    throw new TypeError("Invalid Android local mutation fixture bounds.");
  }
  const fs = filesOf(ports);
  await requireDisposableStorage(fs);
  const folder = runFolder(runId);
  // A run ID works once. The owner file below makes the folder exist, so a run that failed halfway
  // has used up its ID too.
  if (await fs.stat(folder)) throw new Error("Android local mutation fixture run ID was already used.");
  const owner = JSON.stringify({ version: 1, kind: ORIGIN });
  await fs.write(`${folder}/${OWNER_FILE}`, new TextEncoder().encode(owner));

  const data = ports.data();
  const cards: string[] = [];
  const habits: string[] = [];
  for (let index = 0; index < iterations; index++) {
    // Padded to three digits, so index 7 becomes 007 in IDs and titles.
    const number = String(index).padStart(3, "0");
    const card = {
      id: `android-validation-f${number}-${runId}`,
      title: `Validation flashcard ${number}`,
      front: `Front ${number}`,
      back: `Back ${number}`,
      language: "en",
    };
    // What create returns is kept, and the later calls use it to address the note.
    cards.push(await data.create("flashcard", card, "## Contexts\n", `${folder}/notes`, ORIGIN));
    const habit = {
      id: `android-validation-h${number}-${runId}`,
      title: `Validation habit ${number}`,
      status: "active",
      habitSchedule: { version: 1, kind: "daily", timezone: "UTC", start: "2026-01-01", pausedUntil: null },
      habitTarget: targetOf(1),
      habitMode: "atLeast",
      habitQuantity: 1,
      habitUnit: "times",
    };
    habits.push(await data.create("habit", habit, "Validation habit body\n", `${folder}/notes`, ORIGIN));
  }

  // Read after the notes were created, so the cost of creating them isn't in the difference.
  const before = ports.counters();
  const times = { cards: [] as number[], completions: [] as number[], details: [] as number[] };
  let [correctFlashcards, correctHabitCompletions] = [0, 0];
  for (const [index, card] of cards.entries()) {
    // Both lists got one entry per round of the loop above, so the index fits both.
    const habit = habits[index]!;
    // A fixed time instead of the clock, one minute later for each card: index 0 is 12:00 UTC,
    // index 29 is 12:29.
    const now = Date.UTC(2026, 0, 1, 12, index);
    // The second argument runs through 1, 2, 3, 4 and starts again, so index 4 gives 1.
    const reviewed = await timed(times.cards, () =>
      data.reviewFlashcard(card, (index % 4) + 1, { now, source: ORIGIN }),
    );
    // The card is new and reviewed once here, so any other number of reps counts as wrong.
    if (reviewed.reps === 1) correctFlashcards += 1;
    const date = `2026-01-${String(index + 1).padStart(2, "0")}` as DateKey;
    const occurredAt = `${date}T12:00:00.000Z`;
    await timed(times.completions, () =>
      data.editHabitOccurrence(habit, { date, status: "completed", occurredAt, source: ORIGIN }),
    );
    // Checked outside timed, so this lookup doesn't lengthen the measured completion.
    if ((await data.listHabitCompletions(habit)).length === 1) correctHabitCompletions += 1;
    // Habits start with a quantity of 1 and get index + 2, so even the first update, to 2, is a
    // real change.
    await timed(times.details, () => data.updateHabitTarget(habit, targetOf(index + 2), { source: ORIGIN }));
  }
  // Taken before the scans below, which would otherwise add their own storage calls.
  const delta = counterDelta(before, ports.counters());

  let unexpectedTempCount = 0;
  for await (const { path } of fs.list(folder, { recursive: true })) if (isTemp(path)) unexpectedTempCount += 1;
  let historyBackedNotes = 0;
  // Looks at cards and habits alike, so 10 iterations can give at most 20, the expected number in
  // the result.
  for (const id of [...cards, ...habits]) if ((await data.getVersions(id)).length > 0) historyBackedNotes += 1;
  return {
    version: 1,
    backend: ports.storage()?.storageAdapter,
    iterations,
    flashcardDurationsMs: times.cards,
    habitCompletionDurationsMs: times.completions,
    habitDetailDurationsMs: times.details,
    correctness: {
      ...{ correctFlashcards, correctHabitCompletions, historyBackedNotes },
      expectedHistoryBackedNotes: 2 * iterations,
      unexpectedTempCount,
    },
    safVaultOperationCalls: callsIn(delta, /^fs\.saf_.+_calls$/),
    directVaultOperationCalls: callsIn(delta, /^fs\.direct_.+_calls$/),
    counterDelta: delta,
  };
}

const targetOf = (quantity: number) => ({ mode: "atLeast", quantity, unit: "times" });

/**
 * Adds a duration once the work has succeeded. A failure passes through to the caller without one.
 */
async function timed<T>(times: number[], work: () => Promise<T>): Promise<T> {
  const startedAt = performance.now();
  const result = await work();
  times.push(Math.max(0, performance.now() - startedAt));
  return result;
}

/**
 * Sums the differences of all counters whose name fits the pattern; two that fit with 3 and 2 give
 * 5.
 */
function callsIn(delta: Readonly<Record<string, number>>, name: RegExp): number {
  return Object.entries(delta).reduce((sum, [key, count]) => (name.test(key) ? sum + count : sum), 0);
}
