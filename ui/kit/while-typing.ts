/** What is typed without a pause is handed over this often: a crash costs no more. */
const HAND_OVER_MS = 1000;

/**
 * Hands over what is being typed, wherever that can be taken half-typed: a second after the first letter that nobody has
 * yet, however fast others follow. It never ends what the person is doing.
 */
export class TypingClock {
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly handOver: () => void) {}

  /** Something was typed, pasted or removed. */
  typed(): void {
    this.timer ??= setTimeout(() => {
      this.timer = undefined;
      this.handOver();
    }, HAND_OVER_MS);
  }

  /** All was handed over already, or is to go nowhere. The next letter starts a second of its own. */
  stop(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
  }
}

/** Hands over what is typed in a field, or in any field within an element. The answer ends that. */
export function whileTyping(element: HTMLElement, handOver: () => void): () => void {
  const clock = new TypingClock(handOver);
  const typed = () => clock.typed();
  element.addEventListener("input", typed);
  return () => {
    element.removeEventListener("input", typed);
    clock.stop();
  };
}
