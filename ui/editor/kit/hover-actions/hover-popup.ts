import "./hover-popup.css";

export interface HoverPopupOptions {
  readonly element: HTMLElement;
  /** The thing below the pointer that the popup belongs to, or null. */
  readonly findTarget: (node: Element) => HTMLElement | null;
  readonly onShow: (target: HTMLElement) => void;
  /** While this is true, the popup stays whatever the pointer does. */
  readonly isInUse: () => boolean;
}

export interface HoverPopup {
  readonly current: HTMLElement | null;
  hide(): void;
  scheduleHide(): void;
  destroy(): void;
}

/** Long enough for the pointer to cross the gap between a thing and its popup. */
const HIDE_DELAY_MS = 160;

/** Shows a small popup above whatever the pointer is on, as long as it is there or on the popup. */
export function installHoverPopup(root: HTMLElement, options: HoverPopupOptions): HoverPopup {
  const { element, findTarget } = options;
  const listeners = new AbortController();
  const { signal } = listeners;
  let current: HTMLElement | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;
  element.classList.add("editor-hover-popup");

  function show(target: HTMLElement): void {
    clearTimeout(timer);
    if (target === current || options.isInUse()) return;
    current = target;
    options.onShow(target);
    const { left, width, top } = target.getBoundingClientRect();
    element.style.left = `${Math.round(left + width / 2)}px`;
    element.style.top = `${Math.round(top)}px`;
    if (!element.isConnected) document.body.append(element);
    element.dataset.open = "true";
  }

  function hide(): void {
    if (options.isInUse()) return;
    clearTimeout(timer);
    current = null;
    delete element.dataset.open;
  }

  function scheduleHide(): void {
    clearTimeout(timer);
    if (current && !options.isInUse()) timer = setTimeout(hide, HIDE_DELAY_MS);
  }

  const targetOf = (event: Event) => (event.target instanceof Element ? findTarget(event.target) : null);
  root.addEventListener(
    "pointerover",
    (event) => {
      // Whoever selects text, or has a menu over it, wants no other popup there.
      const isBusy = event.buttons !== 0 || document.querySelector(".cm-selection-menu:not([hidden])") !== null;
      const target = isBusy ? null : targetOf(event);
      if (target) show(target);
    },
    { signal },
  );
  root.addEventListener(
    "pointerout",
    (event) => {
      const next = event.relatedTarget as Node | null;
      if (targetOf(event) && !current?.contains(next) && !element.contains(next)) scheduleHide();
    },
    { signal },
  );
  // The menu that a press opens would stand below the popup.
  root.addEventListener("contextmenu", hide, { signal, capture: true });
  element.addEventListener("pointerenter", () => clearTimeout(timer), { signal });
  element.addEventListener("pointerleave", scheduleHide, { signal });
  // The text moves away below the popup.
  document.addEventListener("scroll", () => current && hide(), { signal, capture: true, passive: true });

  return {
    get current() {
      return current;
    },
    hide,
    scheduleHide,
    destroy() {
      listeners.abort();
      clearTimeout(timer);
      current = null;
      element.remove();
    },
  };
}
