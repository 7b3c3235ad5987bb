import { autocompleteMatchScore, rankBy, searchTerms, sumScores } from "./autocomplete-utils";
import { buildElement } from "./build-element";
import { makeRoomInDialog } from "./dialog-room";
import { focusableElements } from "./focus";
import "./typeahead.css";

const RESULT_LIMIT = 12;
/** What an entry is searched by. A match in an earlier field beats any match in a later one. */
const FIELDS = ["label", "keywords", "desc", "path"] as const;
const FIELD_WEIGHT = 100_000;
const FLASH_CLASS = "typeahead-spotlight";
const FLASH_MS = 2000;

export interface TypeaheadEntryFields {
  readonly label: string;
  readonly desc?: string;
  readonly keywords?: string;
  /** Where the entry belongs, outermost first. */
  readonly path?: readonly string[];
  /** Copied to the row, for its style. */
  readonly kind?: string;
}

export type TypeaheadEntry<T extends TypeaheadEntryFields = TypeaheadEntryFields> = T & {
  readonly desc: string;
  readonly keywords: string;
  readonly path: readonly string[];
  /** The texts that are searched, in lower case. */
  readonly _fields: Readonly<Record<(typeof FIELDS)[number], string>>;
};

/** Any value as text on one line, without space around it. */
export function collapseWhitespace(value: unknown): string {
  return String(value ?? "")
    .replace(/\s+/g, " ")
    .trim();
}

/** Prepares an entry for the search; fields of the caller's own come along. */
export function makeTypeaheadEntry<T extends TypeaheadEntryFields>(fields: T): TypeaheadEntry<T> {
  const label = collapseWhitespace(fields.label);
  const desc = collapseWhitespace(fields.desc);
  const keywords = collapseWhitespace(fields.keywords);
  const path = fields.path ?? [];
  const searched = { label, keywords, desc, path: path.join(" ") };
  const _fields = Object.fromEntries(FIELDS.map((field) => [field, searched[field].toLowerCase()]));
  return { ...fields, label, desc, keywords, path, _fields: _fields as TypeaheadEntry["_fields"] };
}

export interface TypeaheadOptions<E extends TypeaheadEntry> {
  readonly input: HTMLInputElement;
  /** Receives the list, and counts as inside for taps elsewhere. */
  readonly container: HTMLElement;
  readonly getEntries: () => readonly E[];
  readonly onSelect: (entry: E, how: { readonly viaKeyboard: boolean }) => void;
  readonly listLabel?: string;
  readonly emptyText?: string;
}

/** Hangs a list of matching entries on a text input, worked by arrows, Enter and Escape or by the pointer. */
export function createTypeahead<E extends TypeaheadEntry>(options: TypeaheadOptions<E>) {
  const { input, container, listLabel = "Matching results", emptyText = "No matches" } = options;
  const list = buildElement("div", {
    id: input.id ? `${input.id}-results` : "typeahead-results",
    class: "kit-dropdown typeahead-results",
    role: "listbox",
    // A list that scrolls would be a tab stop of its own, and close as the focus comes to it.
    tabindex: "-1",
    "aria-label": listLabel,
    hidden: true,
    // The focus stays in the input, or the click would find the list already closed.
    onMousedown: (event) => event.preventDefault(),
  });
  container.append(list);
  const attributes = { role: "combobox", "aria-autocomplete": "list", "aria-expanded": "false", autocomplete: "off" };
  for (const [name, value] of Object.entries(attributes)) input.setAttribute(name, value);
  input.setAttribute("aria-controls", list.id);

  let results: readonly E[] = [];
  let rows: readonly HTMLElement[] = [];
  let active = -1;
  const listeners = new AbortController();
  const { signal } = listeners;
  input.addEventListener("input", update, { signal });
  input.addEventListener("focus", () => input.value.trim() && update(), { signal });
  input.addEventListener("blur", close, { signal });
  input.addEventListener("keydown", handleKey, { signal });
  document.addEventListener("pointerdown", tapElsewhere, { capture: true, signal });

  function update(): void {
    const terms = searchTerms(input.value);
    if (terms.length === 0) {
      close();
      return;
    }
    results = rankBy(options.getEntries(), RESULT_LIMIT, (entry) => sumScores(terms, (term) => scoreOf(term, entry)));
    rows = results.map((entry, index) => buildRow(entry, index, terms));
    list.replaceChildren(
      ...(rows.length ? rows : [buildElement("div", { class: "typeahead-empty", text: emptyText })]),
    );
    list.hidden = false;
    input.setAttribute("aria-expanded", "true");
    makeRoomInDialog(container, list);
    activate(rows.length ? 0 : -1);
  }

  function buildRow(entry: E, index: number, terms: readonly string[]): HTMLElement {
    const label = buildElement("span", { class: "typeahead-result-label" }, highlightTerms(entry.label, terms));
    return buildElement(
      "div",
      {
        id: `${list.id}-option-${index}`,
        class: "typeahead-result",
        role: "option",
        "aria-selected": "false",
        "data-kind": entry.kind,
        onMousemove: () => activate(index),
        onClick: () => choose(index, false),
      },
      label,
      entry.path.length > 0 && buildElement("span", { class: "typeahead-result-path", text: entry.path.join(" › ") }),
    );
  }

  function activate(index: number): void {
    if (index === active && rows[index]?.getAttribute("aria-selected") === "true") return;
    active = index;
    rows.forEach((row, at) => {
      row.classList.toggle("typeahead-result--active", at === index);
      row.setAttribute("aria-selected", String(at === index));
    });
    const row = rows[index];
    if (row) input.setAttribute("aria-activedescendant", row.id);
    else input.removeAttribute("aria-activedescendant");
    row?.scrollIntoView({ block: "nearest" });
  }

  function choose(index: number, viaKeyboard: boolean): void {
    const entry = results[index];
    if (!entry) return;
    input.value = "";
    close();
    if (!viaKeyboard) input.blur();
    options.onSelect(entry, { viaKeyboard });
  }

  function close(): void {
    list.hidden = true;
    input.setAttribute("aria-expanded", "false");
    input.removeAttribute("aria-activedescendant");
    results = [];
    rows = [];
    active = -1;
  }

  function handleKey(event: KeyboardEvent): void {
    if (event.isComposing) return;
    if (list.hidden) {
      if (event.key !== "Escape" || !input.value) return;
      input.value = "";
    } else if (event.key === "Escape") close();
    else if (event.key === "Enter") choose(active, true);
    else if (event.key === "ArrowDown" && rows.length) activate((active + 1) % rows.length);
    else if (event.key === "ArrowUp" && rows.length) activate((active - 1 + rows.length) % rows.length);
    else return;
    event.preventDefault();
  }

  /** A tap beside an input leaves its focus where it is, and the list would stay open. */
  function tapElsewhere(event: PointerEvent): void {
    const outside = event.pointerType !== "mouse" && !container.contains(event.target as Node);
    if (outside && document.activeElement === input) input.blur();
  }

  function destroy(): void {
    close();
    listeners.abort();
    list.remove();
  }

  return { update, close, destroy };
}

function scoreOf(term: string, entry: TypeaheadEntry): number {
  const place = FIELDS.findIndex((field) => entry._fields[field].includes(term));
  return place < 0 ? -1 : place * FIELD_WEIGHT + autocompleteMatchScore(term, entry._fields[FIELDS[place]!]);
}

/** The label with every occurrence of a term marked; where two overlap, the first one counts. */
export function highlightTerms(label: string, terms: readonly string[]): (string | HTMLElement)[] {
  const lower = label.toLowerCase();
  // Some letters change their length in lower case; then the places found there don't fit the label.
  if (lower.length !== label.length) return [label];
  const ranges = terms.flatMap((term) => occurrences(lower, term)).sort((a, b) => a.from - b.from);
  const parts: (string | HTMLElement)[] = [];
  let drawn = 0;
  for (const { from, to } of ranges) {
    if (from < drawn) continue;
    if (from > drawn) parts.push(label.slice(drawn, from));
    parts.push(buildElement("mark", { class: "typeahead-match", text: label.slice(from, to) }));
    drawn = to;
  }
  if (drawn < label.length) parts.push(label.slice(drawn));
  return parts;
}

function occurrences(text: string, term: string): { from: number; to: number }[] {
  const found: { from: number; to: number }[] = [];
  for (let from = text.indexOf(term); from >= 0; from = text.indexOf(term, from + term.length)) {
    found.push({ from, to: from + term.length });
  }
  return found;
}

/** Brings an element into view and lets it flash, so that the eye finds it. */
export function flashScrollTarget(
  element: HTMLElement,
  { focusControl = false, block = "center" }: { focusControl?: boolean; block?: ScrollLogicalPosition } = {},
): void {
  const calm = matchMedia("(prefers-reduced-motion: reduce)").matches;
  element.scrollIntoView({ block, behavior: calm ? "auto" : "smooth" });
  element.classList.remove(FLASH_CLASS);
  void element.offsetWidth; // a layout between the two starts the animation afresh
  element.classList.add(FLASH_CLASS);

  const stop = () => {
    clearTimeout(timer);
    element.removeEventListener("animationend", ended);
    element.classList.remove(FLASH_CLASS);
  };
  const ended = (event: Event) => {
    if (event.target === element) stop();
  };
  const timer = setTimeout(stop, FLASH_MS);
  element.addEventListener("animationend", ended);
  const isControl = (found: HTMLElement) => !found.matches("a:not([tabindex])");
  if (focusControl) focusableElements(element).find(isControl)?.focus({ preventScroll: true });
}
