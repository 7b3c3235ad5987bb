import { canTakeFocus, claimFocus } from "../../kit/focus";
import { hasOpenKeyLayer } from "../../kit/key-layers";
import type { ElementMark, PagePlace } from "../../records/workspace/page-place";

/** Follows where somebody is in a pane, whatever page it shows. */
export class PlaceFollower {
  private focused: HTMLElement | null = null;
  private scrolled = new Set<HTMLElement>();

  constructor(private readonly container: HTMLElement) {
    container.addEventListener("focusin", ({ target }) => {
      this.focused = target as HTMLElement;
    });
    container.addEventListener(
      "scroll",
      ({ target }) => {
        if (!this.scrolled.has(target as HTMLElement)) this.forgetRemoved();
        this.scrolled.add(target as HTMLElement);
      },
      { capture: true, passive: true },
    );
  }

  take(): PagePlace {
    this.forgetRemoved();
    const { container, focused, scrolled } = this;
    // A text has a caret, which the page itself knows.
    const isControl = focused && focused !== container && container.contains(focused) && !focused.isContentEditable;
    const scrolls = [...scrolled]
      .filter(({ scrollTop, scrollLeft }) => scrollTop > 0 || scrollLeft > 0)
      .map((element) => ({
        mark: markOf(element, container, false),
        top: element.scrollTop,
        left: element.scrollLeft,
      }));
    return { focus: isControl ? markOf(focused, container, true) : null, scrolls };
  }

  private forgetRemoved(): void {
    this.scrolled = new Set([...this.scrolled].filter((element) => this.container.contains(element)));
  }
}

/** How long a page may take until it has drawn again what somebody was at. */
const ATTEMPTS_MS = [0, 50, 100, 200, 400, 800, 1600];

/**
 * Brings somebody back to where they were in a page, as soon as that is drawn. Whoever presses a key or scrolls
 * meanwhile has gone on, and stays where they are.
 */
export function returnToPlace(container: HTMLElement, place: PagePlace, movesFocus: boolean): void {
  const listening = new AbortController();
  const { signal } = listening;
  let focus = movesFocus ? place.focus : null;
  const focusBack = () => {
    const control = focus && find(container, focus);
    const isFree = document.activeElement === document.body || container.contains(document.activeElement);
    if (!control || !canTakeFocus(control) || !isFree || hasOpenKeyLayer()) return;
    focus = null;
    // The page may still wait for its rows to give one of them the focus.
    claimFocus();
    control.focus({ preventScroll: place.scrolls.length > 0 });
  };
  const goOn = (attempt: number) => {
    if (signal.aborted || !container.isConnected) return listening.abort();
    const scrolls = place.scrolls.filter(({ mark, top, left }) => !scrollBack(find(container, mark), top, left));
    focusBack();
    if ((scrolls.length === 0 && !focus) || attempt >= ATTEMPTS_MS.length) listening.abort();
    else setTimeout(() => goOn(attempt + 1), ATTEMPTS_MS[attempt]);
  };
  // The key that leads back is still being pressed.
  setTimeout(() => {
    for (const type of ["keydown", "pointerdown", "wheel"]) {
      document.addEventListener(type, () => listening.abort(), { capture: true, passive: true, signal });
    }
    // Once the control is seen it's too late: a screen reader goes on from there without a key.
    const drawn = new MutationObserver(focusBack);
    drawn.observe(container, { childList: true, subtree: true });
    signal.addEventListener("abort", () => drawn.disconnect());
    goOn(0);
  });
}

/** False while there is too little to scroll. */
function scrollBack(element: HTMLElement | null, top: number, left: number): boolean {
  if (!element) return false;
  element.scrollTo({ top, left, behavior: "instant" });
  return Math.abs(element.scrollTop - top) <= 1 && Math.abs(element.scrollLeft - left) <= 1;
}

function markOf(element: HTMLElement, root: HTMLElement, byWords: boolean): ElementMark {
  const { localName, classList } = element;
  const kind = element === root ? "" : classList[0] ? `${localName}.${CSS.escape(classList[0])}` : localName;
  const words = byWords ? wordsOf(element) : null;
  return { kind, words, index: sameAs(root, kind, words).indexOf(element) };
}

function find(root: HTMLElement, { kind, words, index }: ElementMark): HTMLElement | null {
  return kind === "" ? root : (sameAs(root, kind, words)[index] ?? null);
}

function sameAs(root: HTMLElement, kind: string, words: string | null): HTMLElement[] {
  if (kind === "") return [root];
  const all = [...root.querySelectorAll<HTMLElement>(kind)];
  return words === null ? all : all.filter((element) => wordsOf(element) === words);
}

function wordsOf(element: HTMLElement): string {
  const { dataset, textContent } = element;
  return JSON.stringify([element.getAttribute("aria-label"), { ...dataset }, textContent.slice(0, 80)]);
}
