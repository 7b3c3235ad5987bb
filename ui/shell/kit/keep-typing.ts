/** Where several wait, the keys are meant for what was asked for last. */
let latest: unknown;

/**
 * Takes what is typed while something that will hear it still loads. The answer ends that, and hands it to the
 * element that has the focus by then.
 */
export function keepTyping(): () => void {
  const typed: KeyboardEvent[] = [];
  const take = (event: KeyboardEvent) => {
    const isText = event.key.length === 1 || event.key === "Enter" || event.key === "Backspace";
    if (latest !== take || !isText || event.ctrlKey || event.metaKey || event.altKey || event.isComposing) return;
    event.preventDefault();
    event.stopPropagation();
    typed.push(event);
  };
  latest = take;
  window.addEventListener("keydown", take, { capture: true });
  return () => {
    window.removeEventListener("keydown", take, { capture: true });
    void typeAgain(typed.splice(0));
  };
}

/** Opens a dialog that has to load first. What is typed meanwhile goes into it, not into the note behind it. */
export async function openWhenLoaded<Loaded, Answer>(
  loading: Promise<Loaded>,
  open: (loaded: Loaded) => Promise<Answer>,
): Promise<Answer> {
  const handOverTyping = keepTyping();
  try {
    return open(await loading);
  } finally {
    handOverTyping();
  }
}

async function typeAgain(typed: readonly KeyboardEvent[]): Promise<void> {
  for (const { key, code } of typed) {
    // Unlike a new value, this is heard as input and can be undone.
    if (key.length === 1) document.execCommand("insertText", false, key);
    else if (key === "Backspace") document.execCommand("delete");
    else {
      const again = new KeyboardEvent("keydown", { key, code, bubbles: true, cancelable: true });
      document.activeElement?.dispatchEvent(again);
    }
    // An editor observes its text, and must have heard of this key before the next. No real key gets in between.
    await Promise.resolve();
  }
}
