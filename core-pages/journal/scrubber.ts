import { buildElement } from "../../ui/kit/build-element";
import { dayLabel } from "./days";
import { layoutScrubberMarks } from "./scrubber-marks";

export interface JournalScrubberOptions {
  readonly entries: readonly { readonly date: string }[];
  readonly onRevealDate: (key: string) => void;
  readonly onWheel: (delta: number) => void;
}

export interface JournalScrubber {
  readonly element: HTMLElement;
  setEntries(entries: readonly { readonly date: string }[]): void;
  /** The day that the feed shows. */
  setCurrentDate(key: string | null): void;
  destroy(): void;
}

const DRAG_DELAY_MS = 80;
const KEY_DELAY_MS = 150;
const PAGE_DAYS = 30;
/** Farther from the track a drag moves more slowly, for a single day among thousands. */
const SLOW_DISTANCE = 160;

/** The whole journal as a narrow track beside the feed, newest day first. */
export function createJournalScrubber(options: JournalScrubberOptions): JournalScrubber {
  let dates: readonly string[] = [];
  let current = 0;
  let scrubbed: number | null = null;
  let lastY: number | null = null;
  let position = 0;
  let revealing: ReturnType<typeof setTimeout> | undefined;
  const listening = new AbortController();
  const { signal } = listening;

  const marks = buildElement("div", { class: "journal-scrubber-marks", "aria-hidden": "true" });
  const thumb = buildElement("div", { class: "journal-scrubber-thumb", "aria-hidden": "true" });
  const hint = buildElement("div", { class: "journal-scrubber-hint", "aria-hidden": "true" });
  const track = buildElement("div", { class: "journal-scrubber-track" }, marks, thumb, hint);
  const element = buildElement(
    "div",
    {
      class: "journal-scrubber",
      role: "slider",
      tabindex: "0",
      "aria-label": "Journal timeline",
      "aria-orientation": "vertical",
      "aria-valuemin": "0",
    },
    track,
  );

  const clamp = (index: number) => Math.max(0, Math.min(index, dates.length - 1));
  const topOf = (index: number) => (dates.length < 2 ? 0 : (index / (dates.length - 1)) * 100);
  const indexAt = (y: number) => {
    const { top, height } = track.getBoundingClientRect();
    return clamp(Math.round(((y - top) / Math.max(height, 1)) * (dates.length - 1)));
  };

  function drawMarks(): void {
    marks.replaceChildren(
      ...layoutScrubberMarks(dates, track.clientHeight).map(({ kind, top, text }) =>
        buildElement("span", {
          class: `journal-scrubber-mark journal-scrubber-mark--${kind}`,
          text,
          style: `top: ${top}px`,
        }),
      ),
    );
  }

  function show(): void {
    const shown = clamp(scrubbed ?? current);
    const key = dates[shown];
    thumb.style.top = `${topOf(shown)}%`;
    element.hidden = dates.length < 2;
    element.setAttribute("aria-valuemax", String(Math.max(0, dates.length - 1)));
    element.setAttribute("aria-valuenow", String(shown));
    element.setAttribute("aria-valuetext", key ? dayLabel(key) : "");
    if (scrubbed !== null) showHint(shown);
    else if (!element.classList.contains("is-hovering")) hint.textContent = "";
  }

  function showHint(index: number): void {
    const key = dates[index];
    hint.textContent = key ? dayLabel(key) : "";
    hint.style.top = `${topOf(index)}%`;
  }

  function reveal(index: number): void {
    clearTimeout(revealing);
    const key = dates[clamp(index)];
    if (key) options.onRevealDate(key);
  }

  function scrubTo(index: number, delay: number): void {
    scrubbed = clamp(index);
    show();
    clearTimeout(revealing);
    revealing = setTimeout(() => reveal(scrubbed ?? current), delay);
  }

  function leave(): void {
    scrubbed = null;
    lastY = null;
    element.classList.remove("is-dragging", "is-active");
    show();
  }

  track.addEventListener(
    "pointerdown",
    (event) => {
      if (event.button > 0 || dates.length < 2) return;
      event.preventDefault();
      element.focus({ preventScroll: true });
      element.classList.add("is-dragging", "is-active");
      track.setPointerCapture(event.pointerId);
      lastY = event.clientY;
      position = indexAt(event.clientY);
      scrubTo(position, 0);
    },
    { signal },
  );
  track.addEventListener(
    "pointermove",
    (event) => {
      if (lastY === null) {
        element.classList.add("is-hovering");
        showHint(indexAt(event.clientY));
        return;
      }
      const { left, height } = track.getBoundingClientRect();
      const factor = Math.max(0.1, 1 - Math.max(0, left - event.clientX) / SLOW_DISTANCE);
      position += ((event.clientY - lastY) * (dates.length - 1) * factor) / Math.max(height, 1);
      position = Math.max(0, Math.min(position, dates.length - 1));
      lastY = event.clientY;
      scrubTo(Math.round(position), DRAG_DELAY_MS);
    },
    { signal },
  );
  const endDrag = () => {
    if (lastY === null) return;
    const target = scrubbed;
    if (target !== null) {
      reveal(target);
      current = target;
    }
    leave();
  };
  track.addEventListener("pointerup", endDrag, { signal });
  track.addEventListener("pointercancel", leave, { signal });
  track.addEventListener(
    "pointerleave",
    () => {
      element.classList.remove("is-hovering");
      show();
    },
    { signal },
  );
  track.addEventListener(
    "wheel",
    (event) => {
      event.preventDefault();
      options.onWheel(event.deltaY);
    },
    { signal, passive: false },
  );
  element.addEventListener("blur", () => lastY === null && leave(), { signal });
  element.addEventListener(
    "keydown",
    (event) => {
      const at = scrubbed ?? current;
      const steps: Readonly<Record<string, number>> = {
        ArrowUp: at - 1,
        ArrowLeft: at - 1,
        ArrowDown: at + 1,
        ArrowRight: at + 1,
        PageUp: at - PAGE_DAYS,
        PageDown: at + PAGE_DAYS,
        Home: 0,
        End: dates.length - 1,
      };
      const target = steps[event.key];
      if (target !== undefined) scrubTo(target, KEY_DELAY_MS);
      else if (event.key === "Enter" || event.key === " ") reveal(at);
      else if (event.key === "Escape" && scrubbed !== null) {
        clearTimeout(revealing);
        leave();
      } else return;
      event.preventDefault();
      event.stopPropagation();
    },
    { signal },
  );
  const resized = new ResizeObserver(drawMarks);
  resized.observe(track);

  const setEntries = (entries: readonly { readonly date: string }[]) => {
    const key = dates[current];
    dates = [...new Set(entries.map(({ date }) => date))].sort().reverse();
    current = clamp(key ? Math.max(0, dates.indexOf(key)) : 0);
    drawMarks();
    show();
  };
  setEntries(options.entries);
  return {
    element,
    setEntries,
    setCurrentDate(key) {
      const index = key === null ? -1 : dates.indexOf(key);
      if (index < 0 || index === current) return;
      current = index;
      show();
    },
    destroy() {
      clearTimeout(revealing);
      resized.disconnect();
      listening.abort();
      element.remove();
    },
  };
}
