import { buildElement } from "./build-element";

const SHOW_AFTER_MS = 450;
const GAP = 6;
const MARGIN = 8;

/**
 * Shows the name of everything that carries `data-tooltip`, and its `data-tooltip-keys` beside it: after a
 * moment under the pointer, at once with the keyboard's focus. One tooltip serves the whole document; the
 * answer ends that.
 */
export function installTooltips(): () => void {
  const listeners = new AbortController();
  const { signal } = listeners;
  let owner: HTMLElement | null = null;
  let tooltip: HTMLElement | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;
  // What it tells may change under the pointer, such as how far sync has come.
  const changes = new MutationObserver(() => owner && show(owner));

  function hide(): void {
    clearTimeout(timer);
    changes.disconnect();
    tooltip?.remove();
    tooltip = null;
    owner = null;
  }

  function aim(target: EventTarget | null, delay: number): void {
    const next = target instanceof Element ? target.closest<HTMLElement>("[data-tooltip]") : null;
    if (next === owner) return;
    hide();
    owner = next;
    if (next) timer = setTimeout(() => show(next), delay);
  }

  function show(element: HTMLElement): void {
    tooltip?.remove();
    tooltip = null;
    if (!element.isConnected || element.getAttribute("aria-expanded") === "true") return;
    const { tooltip: text, tooltipKeys: keys } = element.dataset;
    if (!text) return;
    tooltip = buildElement("div", { class: "kit-tooltip", role: "tooltip" }, [
      buildElement("span", { text }),
      keys && buildElement("span", { class: "kit-tooltip-shortcut", text: keys }),
    ]);
    document.body.append(tooltip);
    place(tooltip, element.getBoundingClientRect());
    changes.observe(element, { attributeFilter: ["data-tooltip", "data-tooltip-keys"] });
  }

  document.addEventListener("pointerover", (event) => aim(event.target, SHOW_AFTER_MS), { signal });
  document.addEventListener(
    "focusin",
    ({ target }) => {
      if (target instanceof Element && target.matches(":focus-visible")) aim(target, 0);
    },
    { signal },
  );
  for (const type of ["pointerdown", "keydown", "focusout", "scroll", "blur"]) {
    window.addEventListener(type, hide, { capture: true, passive: true, signal });
  }
  return () => {
    hide();
    listeners.abort();
  };
}

/** Under the element, above it when there is no room, and always inside the window. */
function place(tooltip: HTMLElement, from: DOMRect): void {
  const { width, height } = tooltip.getBoundingClientRect();
  const fitsBelow = from.bottom + GAP + height <= window.innerHeight - MARGIN;
  const left = from.left + (from.width - width) / 2;
  tooltip.style.top = `${Math.round(fitsBelow ? from.bottom + GAP : from.top - GAP - height)}px`;
  tooltip.style.left = `${Math.round(Math.max(MARGIN, Math.min(left, window.innerWidth - MARGIN - width)))}px`;
}
