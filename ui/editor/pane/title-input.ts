import { buildElement } from "../../kit/build-element";
import { HalfTyped, titlePlace } from "../../note-session/half-typed";
import { createDiscardButton } from "../../note-session/half-typed-field";

/** Of an event that an outside calendar keeps up to date: another title would be lost with its next change. */
export const TITLE_OF_CALENDAR = "This title comes from the calendar, and changes there.";

export interface TitleInputPorts {
  readonly noteId: string;
  /** The title as the note has it. */
  readonly getTitle: () => string;
  readonly isReadOnly: () => boolean;
  /** The title is the date of a journal entry. */
  readonly isDate: () => boolean;
  /** The title is that of an event of another calendar, which writes it anew with its next change. */
  readonly isCalendars: () => boolean;
  /** Resolves to whether the note has the title. */
  readonly onCommit: (title: string) => Promise<boolean>;
  /** Enter was pressed: the text follows. */
  readonly onEnter: () => void;
  readonly onEscape: () => void;
}

const DIRTY = "inline-filename-header-input--dirty";
const FIXED = "inline-filename-header-input--readonly";

/** The note's title, large above its text. It takes as many lines as it needs. */
export function createTitleInput(ports: TitleInputPorts) {
  /** Drops a title that an earlier window was left with, as long as nobody has gone on with it. */
  let discard: HTMLButtonElement | null = null;
  let hasLooked = false;
  let writing: Promise<unknown> = Promise.resolve();
  const input = buildElement("textarea", {
    class: "inline-filename-header-input",
    "data-names-file": "",
    rows: 1,
    dir: "auto",
    spellcheck: "true",
    autocomplete: "off",
    onInput: () => {
      // A title is one line, also when several are pasted.
      if (/[\r\n]/.test(input.value)) input.value = input.value.replace(/[\r\n]+/g, " ");
      input.classList.add(DIRTY);
      half.typed();
    },
    onFocus: goOn,
    onBlur: commit,
    onKeydown: (event: KeyboardEvent) => {
      if (event.isComposing) return;
      if (event.key === "Enter") {
        event.preventDefault();
        commit();
        ports.onEnter();
      } else if (event.key === "Escape") {
        event.preventDefault();
        drop();
        ports.onEscape();
      }
    },
  });
  const half = new HalfTyped(titlePlace(ports.noteId), () => input.value);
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
    if (discard && input.readOnly) {
      goOn();
      hasLooked = false;
    }
    if ((!force || discard) && !isFixed && input.classList.contains(DIRTY)) return;
    input.classList.remove(DIRTY);
    if (input.value !== ports.getTitle()) input.value = ports.getTitle();
    if (!input.readOnly && !hasLooked && input.parentElement) bringBack();
  }

  /** Whoever was typing a title as the window ended finds it here, and the note has its own until they go on. */
  function bringBack(): void {
    hasLooked = true;
    const left = half.takeLeft();
    const isWritten = left?.trim() === ports.getTitle();
    if (isWritten) half.forget();
    if (left === null || isWritten) return;
    input.value = left;
    input.classList.add(DIRTY);
    discard = createDiscardButton(`Back to “${ports.getTitle()}”`, drop);
    input.after(discard);
  }

  function goOn(): void {
    discard?.remove();
    discard = null;
  }

  function drop(): void {
    goOn();
    half.forget();
    refresh({ force: true });
  }

  function commit(): void {
    // Nobody has touched what was brought back. A title that the note didn't take is kept, though its own stands here again.
    if (discard || !input.classList.contains(DIRTY)) return;
    const title = input.value.trim();
    const isRefused =
      ports.isReadOnly() || ports.isDate() || ports.isCalendars() || title === "" || title === ports.getTitle();
    if (isRefused) {
      drop();
      return;
    }
    input.classList.remove(DIRTY);
    half.keep();
    const typed = input.value;
    writing = ports.onCommit(title).then((isWritten) => isWritten && half.forget(typed));
  }

  function dispose(): void {
    // Until the note has it, nobody else takes it for one that was left.
    void writing.finally(() => half.dispose());
  }

  /** Goes on with a title that the note doesn't have. */
  function edit(title: string): void {
    input.value = title;
    input.classList.add(DIRTY);
    half.typed();
    input.focus();
  }

  return { element: input, refresh, commit, edit, dispose };
}
