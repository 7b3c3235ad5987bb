import { focusableElements } from "./focus";
import { hasOpenKeyLayer, isTopKeyLayer } from "./key-layers";
import { writesWithAlt } from "./option-letters";
import { showToast } from "./toast";

/** Besides the letters. */
const EDITING_KEYS = /^(Enter|Backspace|Delete|Tab|Home|End|Arrow\w+)$/;
/** What is pressed, not written in. */
const PRESSED = 'button, summary, a[href], input:is([type="checkbox"], [type="radio"])';

const TURNS_BETWEEN_KEYS = 8;
/** What takes longer may never come, as from a disk that no longer answers, and nobody could write anywhere. */
const LONGEST_WAIT_MS = 30_000;

/** A key, or a command that was given by one. */
type Kept = KeyboardEvent | (() => void);

/** Where several wait, the keys are meant for what was asked for last. */
let latest: Kept[] | null = null;
/** What is left of the keys that are being handed over. */
let rest: Kept[] = [];

/**
 * Takes what is typed while something that will hear it still loads, unless the person goes on to something else.
 * The answer ends that, and hands it to the element that has the focus by then. If what was waited for has not come,
 * the keys would do harm there, and the text is shown instead, unless it is a secret. `first` is a key that itself
 * came too early. Escape is held only for what opens, and closes it: elsewhere it must be able to end the wait.
 * `dialog` is one that waits itself: what opens over it hears its own keys.
 */
export function keepTyping({
  isSecret = false,
  holdsEscape = false,
  first,
  dialog,
}: {
  readonly isSecret?: boolean;
  readonly holdsEscape?: boolean;
  readonly first?: KeyboardEvent;
  readonly dialog?: HTMLElement;
} = {}): (hasCome: boolean) => void {
  // A key that is handed over may ask for the next thing to wait for, as Enter does after a new note's title.
  const typed: Kept[] = [...(first ? [first] : []), ...rest.splice(0)];
  const wasInLayer = hasOpenKeyLayer();
  const isCovered = () => (dialog ? !isTopKeyLayer(dialog) : hasOpenKeyLayer() && !wasInLayer);
  const take = (event: KeyboardEvent) => {
    if (latest !== typed || !event.isTrusted || isCovered()) return;
    const { key } = event;
    const isHeld = key.length === 1 || EDITING_KEYS.test(key) || (holdsEscape && key === "Escape");
    const isCommand = (event.ctrlKey || event.metaKey || event.altKey) && !writesWithAlt(event);
    if (!isHeld || isCommand || event.isComposing) return;
    event.preventDefault();
    event.stopPropagation();
    typed.push(event);
  };
  const stop = () => {
    if (latest === typed) latest = null;
    window.removeEventListener("keydown", take, { capture: true });
    window.removeEventListener("pointerdown", stop, { capture: true });
  };
  latest = typed;
  window.addEventListener("keydown", take, { capture: true });
  window.addEventListener("pointerdown", stop, { capture: true });
  const handOver = (hasCome: boolean) => {
    clearTimeout(patience);
    stop();
    const kept = typed.splice(0);
    if (!hasCome) {
      // What follows a command was meant for that.
      const command = kept.findIndex((each) => typeof each === "function");
      const lost = kept.splice(0, command < 0 ? kept.length : command);
      if (!isSecret) tellUnwritten(lost);
    }
    if (kept.length > 0) void typeAgain(kept);
  };
  const patience = setTimeout(() => handOver(false), LONGEST_WAIT_MS);
  return handOver;
}

/** For a command after which one writes on elsewhere: it waits until what was typed before it is in its place. */
export function afterKeptTyping(command: () => void): void {
  if (latest) latest.push(command);
  else command();
}

/** Whether somebody keeps what is typed now, and will hand it over. */
export function isTypingKept(): boolean {
  return latest !== null;
}

/**
 * Opens a dialog or menu that has to load first. What is typed meanwhile goes into it, not into the note behind it. Null
 * tells that it can't open after all.
 */
export async function openWhenLoaded<Loaded, Answer>(
  loading: Promise<Loaded>,
  open: (loaded: Loaded) => Answer | Promise<Answer>,
  { isSecret = false }: { readonly isSecret?: boolean } = {},
): Promise<Answer> {
  const handOverTyping = keepTyping({ isSecret, holdsEscape: true });
  let loaded: Loaded | null = null;
  try {
    loaded = await loading;
  } finally {
    handOverTyping(loaded !== null);
  }
  // At once: the first key is handed over in a moment, and the next to keep typing takes all that is left.
  return await open(loaded);
}

/** Goes on once something is ready, such as a file that is to be opened. Where that leads keeps what was typed on. */
export async function goOnWhenReady<Ready>(work: Promise<Ready | null>, goOn: (ready: Ready) => void): Promise<void> {
  await openWhenLoaded(work, (ready) => {
    if (ready !== null) goOn(ready);
  });
}

async function typeAgain(typed: Kept[]): Promise<void> {
  rest = typed;
  while (typed.length > 0) {
    // An editor observes its text, and must have heard of one key, and drawn what follows from it, before the next. No
    // real key gets in between.
    for (let turn = 0; turn < TURNS_BETWEEN_KEYS; turn += 1) await Promise.resolve();
    const event = typed.shift();
    if (!event) return;
    if (typeof event === "function") {
      event();
      continue;
    }
    const { key, code, shiftKey } = event;
    const now = document.activeElement as HTMLElement | null;
    const control = now?.matches(PRESSED) ? now : null;
    const isText = now?.isContentEditable || (!control && now?.matches("input, textarea"));
    // Unlike a new value, this is heard as input and can be undone.
    if (isText && key.length === 1) document.execCommand("insertText", false, key);
    else if (isText && key === "Backspace") document.execCommand("delete");
    else {
      const again = new KeyboardEvent("keydown", { key, code, shiftKey, bubbles: true, cancelable: true });
      const isLeft = now?.dispatchEvent(again) ?? true;
      // Only a real key moves the focus or presses a button by itself.
      if (key === "Tab" && isLeft) focusNext(shiftKey ? -1 : 1);
      else if (isLeft && (key === " " || (key === "Enter" && !control?.matches("input")))) control?.click();
      // A field that only showed its value has opened for whoever types.
      else if (isLeft && key.length === 1 && document.activeElement !== now) {
        document.execCommand("insertText", false, key);
      }
    }
  }
}

function focusNext(step: 1 | -1): void {
  const stops = focusableElements(document);
  const at = stops.indexOf(document.activeElement as HTMLElement);
  const next = at >= 0 ? stops[at + step] : undefined;
  next?.focus();
  if (next instanceof HTMLInputElement) next.select();
}

function tellUnwritten(typed: readonly Kept[]): void {
  let text = "";
  for (const event of typed) {
    if (typeof event === "function") continue;
    const { key } = event;
    if (key === "Backspace") text = text.slice(0, -1);
    else text += key.length === 1 ? key : " ";
  }
  if (text.trim()) showToast({ message: `What you typed was not written: “${text.trim()}”`, duration: 0 });
}
