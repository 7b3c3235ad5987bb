/** So long after the last key or press, nobody is in the middle of a word or a double click. */
const QUIET_MS = 700;

/**
 * Lets questions wait until the person stops typing and pressing: a dialog would swallow the rest of the word, and a
 * second press that was meant for something else would answer it.
 */
export class TypingPause {
  private readonly listening = new AbortController();
  private isLetterLast = false;

  /** Whoever wasn't there before can't know when something was pressed last, and names the present moment. */
  constructor(private lastPressAt = Number.NEGATIVE_INFINITY) {
    const heard = (event: Event) => {
      this.lastPressAt = performance.now();
      this.isLetterLast = event instanceof KeyboardEvent && isLetter(event);
    };
    for (const type of ["keydown", "pointerdown"]) {
      document.addEventListener(type, heard, { capture: true, signal: this.listening.signal });
    }
  }

  /** Whether somebody is in the middle of a word, rather than having asked for something. */
  get isInWord(): boolean {
    return this.isLetterLast && this.left() > 0;
  }

  async wait(): Promise<void> {
    for (let left = this.left(); left > 0; left = this.left()) {
      await new Promise((resolve) => {
        setTimeout(resolve, left);
      });
    }
  }

  dispose(): void {
    this.listening.abort();
  }

  private left(): number {
    return this.lastPressAt + QUIET_MS - performance.now();
  }
}

function isLetter({ key, ctrlKey, metaKey, isComposing }: KeyboardEvent): boolean {
  return isComposing || (key.length === 1 && !ctrlKey && !metaKey);
}

/** Resolves once nobody has pressed anything for a moment. */
export async function whenTypingRests(): Promise<void> {
  const typing = new TypingPause(performance.now());
  await typing.wait().finally(() => typing.dispose());
}
