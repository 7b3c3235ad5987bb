/** So long after the last key, nobody is in the middle of a word. */
const QUIET_MS = 700;

/** Lets questions wait until the person stops typing: a dialog would swallow the rest of the word. */
export class TypingPause {
  private readonly listening = new AbortController();

  /** Whoever wasn't there before can't know when the last key was pressed, and names the present moment. */
  constructor(private lastKeyAt = Number.NEGATIVE_INFINITY) {
    const heard = () => {
      this.lastKeyAt = performance.now();
    };
    document.addEventListener("keydown", heard, { capture: true, signal: this.listening.signal });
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
    return this.lastKeyAt + QUIET_MS - performance.now();
  }
}

/** Resolves once nobody has pressed a key for a moment. */
export async function whenTypingRests(): Promise<void> {
  const typing = new TypingPause(performance.now());
  await typing.wait().finally(() => typing.dispose());
}
