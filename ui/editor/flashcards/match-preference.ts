import { readDeviceKey, writeDeviceKey } from "../../vault/startup/device-keys";

const PREFERENCE_KEY = "quimbel-flashcard-matches-enabled";

let enabled: boolean | null = null;
const listeners = new Set<(enabled: boolean) => void>();

/** Whether notes on this device show which of their words are on flashcards. */
export function isFlashcardMatchesEnabled(): boolean {
  enabled ??= readDeviceKey(localStorage, PREFERENCE_KEY) !== "0";
  return enabled;
}

export function setFlashcardMatchesEnabled(value: unknown): boolean {
  const next = value === true;
  if (next === isFlashcardMatchesEnabled()) return next;
  enabled = next;
  writeDeviceKey(localStorage, PREFERENCE_KEY, next ? "1" : "0");
  for (const listener of [...listeners]) {
    try {
      listener(next);
    } catch (error) {
      console.warn("[flashcards] a listener failed", error);
    }
  }
  return next;
}

/** Called at once and after each change. The answer removes the listener. */
export function subscribeFlashcardMatches(listener: (enabled: boolean) => void): () => void {
  const entry = (value: boolean) => listener(value);
  listeners.add(entry);
  entry(isFlashcardMatchesEnabled());
  return () => listeners.delete(entry);
}
