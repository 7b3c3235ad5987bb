import { buildElement } from "../../kit/build-element";

/** Of an event that an outside calendar keeps up to date: another title would be lost with its next change. */
export const TITLE_OF_CALENDAR = "This title comes from the calendar, and changes there.";

export interface TitleInputPorts {
  /** The title as the note has it. */
  readonly getTitle: () => string;
  readonly isReadOnly: () => boolean;
  /** The title is the date of a journal entry. */
  readonly isDate: () => boolean;
  /** The title is that of an event of another calendar, which writes it anew with its next change. */
  readonly isCalendars: () => boolean;
  readonly onCommit: (title: string) => void;
  /** Enter was pressed: the text follows. */
  readonly onEnter: () => void;
  readonly onEscape: () => void;
}

const DIRTY = "inline-filename-header-input--dirty";
const FIXED = "inline-filename-header-input--readonly";

/** The note's title, large above its text. It takes as many lines as it needs. */
export function createTitleInput(ports: TitleInputPorts) {
  const input = buildElement("textarea", {
    class: "inline-filename-header-input",
    rows: 1,
    dir: "auto",
    spellcheck: "true",
    autocomplete: "off",
    onInput: () => {
      // A title is one line, also when several are pasted.
      if (/[\r\n]/.test(input.value)) input.value = input.value.replace(/[\r\n]+/g, " ");
      input.classList.add(DIRTY);
    },
    onBlur: commit,
    onKeydown: (event: KeyboardEvent) => {
      if (event.isComposing) return;
      if (event.key === "Enter") {
        event.preventDefault();
        commit();
        ports.onEnter();
      } else if (event.key === "Escape") {
        event.preventDefault();
        refresh({ force: true });
        ports.onEscape();
      }
    },
  });
  refresh({ force: true });

  /** What is being typed stays, unless forced. */
  function refresh({ force = false } = {}): void {
    const isFixed = ports.isDate();
    const isCalendars = ports.isCalendars();
    input.readOnly = isFixed || isCalendars || ports.isReadOnly();
    if (isCalendars) input.dataset.tooltip = TITLE_OF_CALENDAR;
    else delete input.dataset.tooltip;
    input.classList.toggle(FIXED, isFixed);
    input.placeholder = isFixed ? "" : "Untitled";
    input.setAttribute("aria-label", isFixed ? "Journal file header date" : "Filename header");
    if (!force && !isFixed && input.classList.contains(DIRTY)) return;
    input.classList.remove(DIRTY);
    if (input.value !== ports.getTitle()) input.value = ports.getTitle();
  }

  function commit(): void {
    const wasTyped = input.classList.contains(DIRTY);
    const title = input.value.trim();
    const isRefused =
      ports.isReadOnly() || ports.isDate() || ports.isCalendars() || title === "" || title === ports.getTitle();
    if (isRefused) {
      refresh({ force: true });
      return;
    }
    input.classList.remove(DIRTY);
    if (wasTyped) ports.onCommit(title);
  }

  /** Goes on with a title that the note doesn't have. */
  function edit(title: string): void {
    input.value = title;
    input.classList.add(DIRTY);
    input.focus();
  }

  return { element: input, refresh, commit, edit };
}
