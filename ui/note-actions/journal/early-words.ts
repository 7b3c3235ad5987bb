import { keepTyping } from "../../shell/kit/keep-typing";

/** The journal doesn't need longer to have its caret, or won't get it. */
const LONGEST_WAIT_MS = 10_000;

let finish: ((hasCaret: boolean) => void) | null = null;

/** Whoever asks for a day of the journal writes at once: their words wait until the caret is in it. */
export function keepJournalWords(): void {
  if (finish) return;
  const handOverTyping = keepTyping();
  const timer = setTimeout(() => finish?.(false), LONGEST_WAIT_MS);
  finish = (hasCaret) => {
    finish = null;
    clearTimeout(timer);
    handOverTyping(hasCaret);
  };
}

/** To be called once the day has the caret, or can't have it: then the person is told what wasn't written. */
export function handOverJournalWords(hasCaret: boolean): void {
  finish?.(hasCaret);
}
