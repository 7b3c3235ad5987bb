import { canTakeFocus, focusableElements, isShown } from "./focus";
import { hasOpenKeyLayer } from "./key-layers";

/** Parts of the window. What has lost the focus in one of them has nothing to do with the others. */
const REGIONS = '[role="tabpanel"], [role="dialog"], [role="menu"], [role="status"], nav, aside, main, body';
/** Where keys become words. Those that are meant for a list must not. */
export const TEXT_FIELDS =
  'input:not([type="checkbox"], [type="radio"], [type="button"]), textarea, [contenteditable="true"]';
const BUTTON = 'button, input[type="checkbox"], input[type="radio"]';
/** What takes something away says so first. Nobody has asked it to do the same to the next one. */
const TAKES_AWAY = /^(remove|delete|discard|clear|dismiss|done|undo|restore|leave|revoke)\b/i;

/** Names what a part of a page is about. The same field of something else is another one: what is typed would change that. */
export const SUBJECT_ATTRIBUTE = "data-subject";

/** Names a control of which several are alike, and which says something else after it was used. */
export const IDENTITY_ATTRIBUTE = "data-identity";

function subjectOf(element: Element): string | undefined {
  return element.closest(`[${SUBJECT_ATTRIBUTE}]`)?.getAttribute(SUBJECT_ATTRIBUTE) ?? undefined;
}

interface Step {
  readonly parent: Element;
  readonly index: number;
}

/** Where an element stands, to go on there when it is taken away. */
class FocusPlace {
  /** From the element outwards, to the end of its part of the window. */
  private readonly path: readonly Step[];
  private readonly subject: string | undefined;
  /** How many say the same there, such as the "Remove" of each row. */
  private readonly alike: number;

  constructor(private readonly element: HTMLElement) {
    const path: Step[] = [];
    let child: Element = element;
    while (child.parentElement && !child.matches(REGIONS)) {
      const parent = child.parentElement;
      path.push({ parent, index: [...parent.children].indexOf(child) });
      child = parent;
    }
    this.path = path;
    this.subject = subjectOf(element);
    this.alike = takesAway(element) ? this.findAlike(child).length : 0;
  }

  private findAlike(within: ParentNode): HTMLElement[] {
    const wanted = identityOf(this.element);
    const alike = [...within.querySelectorAll<HTMLElement>(kindOf(this.element))];
    return alike.filter((other) => identityOf(other) === wanted && subjectOf(other) === this.subject);
  }

  /** The element itself, or the same one drawn anew. */
  findSame(): HTMLElement | null {
    const { element } = this;
    if (canTakeFocus(element)) return element;
    const left = this.path.find(({ parent }) => parent.isConnected);
    if (!left || left.parent.matches("body")) return null;
    // One less: it has gone with what it took away.
    const region = this.path.at(-1)?.parent;
    if (this.alike > 1 && region && this.findAlike(region).length < this.alike) return null;
    return this.findAlike(left.parent).find(canTakeFocus) ?? null;
  }

  /** Or what has taken its place: the next one of its list, the last one, or what the list stands in. */
  findNearest(): HTMLElement | null {
    const same = this.findSame();
    if (same) return same;
    const kind = kindOf(this.element);
    for (const { parent, index } of this.path) {
      if (!isShown(parent)) continue;
      // A caret has a place of its own, and toasts stand among everything else.
      if (parent.matches("body") || parent.closest('[contenteditable="true"]')) return null;
      if (canTakeFocus(parent) && !parent.matches(REGIONS)) return parent as HTMLElement;
      const others = [...parent.children];
      const nearby = [...others.slice(index), ...others.slice(0, index).reverse()];
      const found =
        findIn(nearby, (other) => [other, ...other.querySelectorAll(kind)].filter((each) => each.matches(kind))) ??
        findIn(nearby, (other) => [...(canTakeFocus(other) ? [other] : []), ...focusableElements(other)]);
      if (found) return found;
    }
    return null;
  }
}

function findIn(elements: readonly Element[], list: (element: Element) => readonly Element[]): HTMLElement | null {
  for (const element of elements) {
    const found = list(element).filter((each) => canTakeFocus(each) && !each.matches(TEXT_FIELDS) && !takesAway(each));
    // Where another view has come, one goes on with the step that it is about.
    const next = found.find((each) => each.matches(".kit-button--primary")) ?? found[0];
    if (next) return next as HTMLElement;
  }
  return null;
}

function takesAway({ ariaLabel, textContent, classList }: Element): boolean {
  return classList.contains("kit-button--danger") || TAKES_AWAY.test((ariaLabel ?? textContent).trim());
}

/** Controls that look alike do alike. */
function kindOf({ localName, classList }: Element): string {
  return classList[0] ? `${localName}.${CSS.escape(classList[0])}` : localName;
}

/** What has an id is the same whatever it says by now, such as a switch that turned from "Turn on" to "Turn off". */
function identityOf(element: HTMLElement): string {
  const { id, dataset, textContent } = element;
  const given = id || element.getAttribute(IDENTITY_ATTRIBUTE);
  return given || JSON.stringify([element.getAttribute("aria-label"), { ...dataset }, textContent.slice(0, 80)]);
}

/** Remembers what has the focus now; the answer gives it back, or to what stands there by then. */
export function rememberFocus(): () => void {
  const before = document.activeElement;
  const place = before instanceof HTMLElement && before !== document.body ? new FocusPlace(before) : null;
  return () => {
    place?.findNearest()?.focus({ preventScroll: true });
    if (before?.matches(":disabled")) returnOnceEnabled(before as HTMLElement);
  };
}

/** Many a button is disabled until what was begun in its dialog is done. */
function returnOnceEnabled(button: HTMLElement): void {
  const { activeElement: meanwhile } = document;
  const observer = new MutationObserver(() => {
    const isWanted = document.activeElement === meanwhile;
    if (isWanted && button.matches(":disabled")) return;
    observer.disconnect();
    if (isWanted) button.focus({ preventScroll: true });
  });
  observer.observe(button, { attributeFilter: ["disabled"] });
}

/**
 * Remembers which button or switch has the focus, before what it stands in is drawn anew. The answer goes on at the new one at
 * once, so that no key falls between the two.
 */
export function rememberButton(): () => void {
  const before = document.activeElement;
  const place = before instanceof HTMLElement && before.matches(BUTTON) ? new FocusPlace(before) : null;
  return () => {
    if (document.activeElement === document.body) place?.findSame()?.focus({ preventScroll: true });
  };
}

/** What lies under a dialog has to wait for its end. */
function isCovered(target: Element | null | undefined): boolean {
  return hasOpenKeyLayer() && !target?.closest('[role="dialog"], [role="menu"]');
}

/** How long a page has to draw anew what had the focus, or to say itself where the keys go on. */
const PATIENCE_MS = [0, 30, 60, 120];

/**
 * Watches the window: whoever deletes a row, or closes what the focus was in, goes on beside it or where they came
 * from, and not at the top of the window. `enterPage` is called when neither is left.
 */
export function keepFocusInPlace(enterPage: () => void): () => void {
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  let cameFrom: FocusPlace | null = null;
  let isPressing = false;
  /** In the middle of a word. On a button, the next blank would press it. */
  let isTyping = false;
  let timer: ReturnType<typeof setTimeout> | undefined;

  const goOn = (place: FocusPlace, attempt: number) => {
    if (document.activeElement && document.activeElement !== document.body) return;
    const isLast = attempt === PATIENCE_MS.length;
    if (isLast && isTyping) return;
    const target = isLast ? (place.findNearest() ?? cameFrom?.findNearest()) : place.findSame();
    if (target && !isCovered(target)) target.focus({ preventScroll: true });
    else if (!isLast) timer = setTimeout(() => goOn(place, attempt + 1), PATIENCE_MS[attempt]);
    else if (!isCovered(target)) enterPage();
  };
  document.addEventListener(
    "pointerdown",
    ({ target }) => {
      // The second press of two often finds its button disabled, which is no place to leave for.
      isPressing = !(target instanceof Element && target.closest(":disabled"));
      isTyping = false;
      setTimeout(() => {
        isPressing = false;
      });
    },
    options,
  );
  // A tap ends before any timer. What follows from it is no press beside everything.
  document.addEventListener(
    "mouseup",
    () => {
      isPressing = false;
    },
    options,
  );
  document.addEventListener(
    "keydown",
    ({ key, target }) => {
      const isText = target instanceof Element && target.closest(TEXT_FIELDS) !== null;
      isTyping = isText ? key.length === 1 : isTyping && target === document.body;
    },
    options,
  );
  document.addEventListener(
    "focusin",
    ({ target, relatedTarget }) => {
      if (!(target instanceof Element && relatedTarget instanceof HTMLElement)) return;
      if (target.closest(REGIONS) !== relatedTarget.closest(REGIONS)) cameFrom = new FocusPlace(relatedTarget);
    },
    options,
  );
  document.addEventListener(
    "focusout",
    ({ target, relatedTarget }) => {
      clearTimeout(timer);
      // A press beside everything, and a text that is done, are left on purpose.
      if (relatedTarget || isPressing || !(target instanceof HTMLElement)) return;
      const place = new FocusPlace(target);
      // One that is drawn anew at once is there before the next key.
      if (target.matches(BUTTON)) {
        queueMicrotask(() => {
          if (target.isConnected || document.activeElement !== document.body) return;
          const same = place.findSame();
          if (same && !isCovered(same)) same.focus({ preventScroll: true });
        });
      }
      timer = setTimeout(() => {
        if (!target.matches(TEXT_FIELDS) || !canTakeFocus(target)) goOn(place, 0);
      });
    },
    options,
  );
  return () => {
    clearTimeout(timer);
    listening.abort();
  };
}
