/*
 * Drives a `LastWordsKeeper` on fake timers, with a map for the texts of the device and a vault
 * whose answer the test chooses. `type` packs each text against the one before and hands it to the
 * keeper, and `words` reads what has reached the map. The tests thus see when words get there and
 * when they are taken back.
 */
import { beforeEach, expect, it, vi } from "vitest";
import { packWords } from "../../shared/fs/last-words";
import { LastWordsKeeper } from "./last-words";
import type { ServedFiles } from "./vault-files";

const note = { noteId: "plan", heading: "Plan", writing: null };
const kept = new Map<string, string>();
/** What the vault answers once the window is gone. */
let writeLastWords: ServedFiles["writeLastWords"];
let keeper: LastWordsKeeper;
let last: string | undefined;

beforeEach(() => {
  vi.useFakeTimers();
  kept.clear();
  last = undefined;
  const texts = {
    write: async (name: string, text: string | null) => void (text === null ? kept.delete(name) : kept.set(name, text)),
  };
  keeper = new LastWordsKeeper(async (_, work) => work({ writeLastWords } as ServedFiles), texts);
});

async function type(before: string, typed: string): Promise<void> {
  await keeper.keep("desktop:1#writer:2", "Plan.md", packWords({ ...note, before, typed }, last));
  last = typed;
}

/**
 * The name ends in a hash of the path, so only the 29 characters before it are compared.
 */
const words = () => [...kept].map(([name, text]) => [name.slice(0, 29), JSON.parse(text)[0].typed]);

it("has on this device what the vault doesn't take, and nothing of what it does", async () => {
  // Somebody types on, and the note is saved now and then.
  for (let second = 0; second < 5; second += 1) {
    // `before` differs in each round, which starts the wait of 2000 ms anew, so the 1000 ms that
    // follow are never enough to write.
    await type("a".repeat(second), "a".repeat(second + 1));
    await vi.advanceTimersByTimeAsync(1000);
  }
  expect(words()).toEqual([]);
  // `before` is still `aaaa`, so the wait from the last round runs on and writes the newest words
  // after 1000 ms more.
  await type("aaaa", "aaaaa, away");
  await vi.advanceTimersByTimeAsync(2000);
  expect(words()).toEqual([["quimbel:last-words:desktop:1:", "aaaaa, away"]]);
  await type("aaaa", "aaaaa, away for long");
  await vi.advanceTimersByTimeAsync(1000);
  expect(words()).toEqual([["quimbel:last-words:desktop:1:", "aaaaa, away for long"]]);
  await keeper.keep("desktop:1", "Plan.md", null);
  expect(words()).toEqual([]);
});

it.each([
  ["takes them", async () => true, 0],
  ["has other words by then", async () => false, 1],
  ["is away", () => Promise.reject(new Error("Gone")), 1],
  ["never answers", () => new Promise<boolean>(() => {}), 1],
])("leaves them for the next start unless the vault takes them as the window ends: it %s", async (_, answer, left) => {
  writeLastWords = answer;
  await type("a", "ab");
  // Not awaited: with a vault that never answers it would never settle.
  keeper.write().catch(() => {});
  await vi.advanceTimersByTimeAsync(0);
  expect(words()).toHaveLength(left);
});
