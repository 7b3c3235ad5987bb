import { buildElement, type ElementChild } from "../../kit/build-element";
import type { CalendarDayRow } from "./day-rows";
import "./calendar-entries.css";

/** Colours come from outside: as properties they can't be more than colours. */
export function withEntryColor<E extends HTMLElement>(element: E, color: string | null | undefined): E {
  if (color) element.style.setProperty("--entry-color", color);
  return element;
}

const PRIORITY_COLORS: Readonly<Record<string, string>> = {
  critical: "var(--hue-red)",
  high: "var(--hue-orange)",
  medium: "var(--hue-yellow)",
  low: "var(--hue-blue)",
};

/** The colour of a task. */
export function colorOfPriority(priority: string): string {
  return PRIORITY_COLORS[priority] ?? "var(--color-text-muted)";
}

export interface EntryRowOptions {
  /** The classes of the entry's parts begin with this. */
  readonly name: string;
  /** "popover", "week" or "list": where it stands. */
  readonly layout: string;
  readonly label: string;
  /** Stands before the title. */
  readonly time?: string;
  /** Stand under it. */
  readonly meta: readonly string[];
  readonly focusKey: string;
  readonly actions?: ElementChild;
  onOpen(): void;
}

/** An entry in a list of a day. */
export function buildEntryRow(
  row: Pick<CalendarDayRow, "title" | "calendarColor" | "itemType">,
  options: EntryRowOptions,
) {
  const { name, layout, label, time, focusKey, actions, onOpen } = options;
  const meta = options.meta.filter(Boolean).join(" · ");
  const part = (suffix: string) => `calendar-entry-${suffix} ${name}-${suffix}`;
  const main = buildElement(
    "button",
    { type: "button", class: part("main"), "aria-label": label, "data-focus-key": focusKey, onClick: onOpen },
    time && buildElement("span", { class: part("time"), text: time }),
    buildElement("span", { class: part("dot"), "aria-hidden": "true" }),
    buildElement(
      "span",
      { class: part("summary") },
      buildElement("span", { class: part("title"), text: row.title }),
      meta !== "" && buildElement("span", { class: part("meta"), text: meta }),
    ),
  );
  const element = buildElement(
    "div",
    {
      class: `calendar-entry ${name} calendar-entry--${layout} ${name}--${layout}`,
      role: "listitem",
      "data-item-type": row.itemType,
    },
    main,
    actions && buildElement("div", { class: part("actions") }, actions),
  );
  return { element: withEntryColor(element, row.calendarColor), main };
}

/** An entry of one line, as a month and a bar over days have it. */
export function buildEntryLine(
  row: Pick<CalendarDayRow, "title" | "calendarColor" | "itemType">,
  options: {
    readonly class: string;
    readonly label: string;
    readonly focusKey: string;
    /** Stands before the title where there is room. */
    readonly time?: string | undefined;
    onOpen(): void;
  },
): HTMLButtonElement {
  const line = buildElement(
    "button",
    {
      type: "button",
      class: `calendar-entry-line ${options.class}`,
      "aria-label": options.label,
      "data-item-type": row.itemType,
      "data-focus-key": options.focusKey,
      onClick: options.onOpen,
    },
    buildElement("span", { class: "calendar-entry-dot", "aria-hidden": "true" }),
    buildElement("span", { class: "calendar-entry-title", text: row.title }),
    options.time && buildElement("span", { class: "calendar-entry-time", text: options.time }),
  );
  return withEntryColor(line, row.calendarColor);
}

/** The start of an entry, where it has a time of its own. */
export function startTimeOf({ timeLabel }: Pick<CalendarDayRow, "timeLabel">): string | undefined {
  return /^\d\d:\d\d/.exec(timeLabel)?.[0];
}

/** What has the focus, by its key; the answer gives the focus to what has the key by then. */
export function keepFocusByKey(element: HTMLElement): () => void {
  const key = (document.activeElement as HTMLElement | null)?.closest<HTMLElement>("[data-focus-key]");
  const wanted = key && element.contains(key) ? key.dataset["focusKey"] : undefined;
  return () => {
    if (wanted === undefined || (document.activeElement && document.activeElement !== document.body)) return;
    element.querySelector<HTMLElement>(`[data-focus-key="${CSS.escape(wanted)}"]`)?.focus({ preventScroll: true });
  };
}
