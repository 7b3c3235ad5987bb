/** Nobody has read a question sooner. */
const READING_MS = 500;

const LONG_TEXT = 'textarea, [contenteditable="true"]';
const TEXT = `${LONG_TEXT}, input:not([type="checkbox"], [type="radio"])`;

/**
 * Keeps presses from a question until it can have been read: otherwise the second half of a double click answers it, or
 * an Enter that was meant for a text. Whoever types on hasn't seen it, and the time begins anew.
 */
export class ReadingTime {
  private run = 0;

  constructor(private readonly surface: HTMLElement) {}

  get isOver(): boolean {
    return this.surface.dataset["unread"] === undefined;
  }

  /** For a question that is put now, also in the place of another. The style sheet keeps the pointer out meanwhile. */
  begin(): void {
    const run = ++this.run;
    this.surface.dataset["unread"] = "";
    // Nobody reads before it is drawn, which takes a busy window a while.
    requestAnimationFrame(() => {
      setTimeout(() => {
        if (run === this.run) delete this.surface.dataset["unread"];
      }, READING_MS);
    });
  }

  /** To be told of each key. True where it must press nothing. */
  refuses(event: KeyboardEvent): boolean {
    if (this.run === 0) return false;
    const { key, ctrlKey, metaKey, target } = event;
    const isTypedElsewhere = key.length === 1 && key !== " " && !ctrlKey && !metaKey && !isIn(target, TEXT);
    if (isTypedElsewhere) this.begin();
    return !this.isOver && isPress(event);
  }
}

/** Whether a key presses something. In a text it writes; in a field, Enter presses the button that goes with it. */
export function isPress({ key, ctrlKey, metaKey, target }: KeyboardEvent): boolean {
  if (key === " ") return !isIn(target, TEXT);
  return key === "Enter" && (ctrlKey || metaKey || !isIn(target, LONG_TEXT));
}

function isIn(target: EventTarget | null, selector: string): boolean {
  return target instanceof Element && target.closest(selector) !== null;
}
