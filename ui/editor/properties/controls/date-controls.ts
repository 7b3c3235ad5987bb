import { datedValue } from "../../../../shared/day-keys";
import { buildElement } from "../../../kit/build-element";
import { whenDayChanges } from "../../../kit/day-change";
import { getSettings } from "../../../vault/settings/settings";
import { editorServices } from "../../kit/services";
import {
  formatDateTime,
  isHalfTyped,
  toInputDate,
  toInputDateTime,
  toStoredDateTime,
  toStoredDay,
} from "../date-times";
import { formatFieldDate } from "../field-values";
import { type ControlRequest, type CreateControl, type PropertyControl, textOf } from "./control";

/** The plain date input of the system. */
export const createDateControl: CreateControl = (request) => {
  const { container, field, onChange, name } = request;
  let { value } = request;
  const input = buildElement("input", {
    type: "date",
    class: "prop-date-input",
    placeholder: field.placeholder,
    "aria-label": name,
  });
  container.append(input);
  input.value = toInputDate(value);
  const typing = commitWhenDone(input, request, (text) => {
    value = toStoredDay(text, value);
    onChange(value === "" ? undefined : value);
  });
  return {
    update(next) {
      value = next;
      typing.show(toInputDate(next));
    },
    commit: typing.commit,
    focus: () => input.focus(),
    destroy: () => leave(typing.commit, input),
  };
};

/** A date in words. Under the keyboard it turns into the date input. */
export const createFormattedDateControl: CreateControl = (request) => {
  const { field, onChange } = request;
  return createWordedDate(request, {
    type: "date",
    className: "prop-formatted-date",
    emptyText: "No date",
    toInput: toInputDate,
    describe: (value) => formatFieldDate(field, value),
    take(text, before) {
      const stored = toStoredDay(text, before);
      onChange(stored === "" ? undefined : stored);
      return stored;
    },
  });
};

export const createDateTimeControl: CreateControl = (request) =>
  createWordedDate(request, {
    type: "datetime-local",
    className: "prop-formatted-date prop-datetime",
    emptyText: "Not set",
    toInput: (value) => toInputDateTime(datedValue(request.field.key, value)),
    describe: (value) => formatDateTime(datedValue(request.field.key, value), getSettings().general),
    take(text, before) {
      const stored = toStoredDateTime(text, before);
      request.onChange(stored === "" ? undefined : stored);
      return stored;
    },
  });

interface WordedDate {
  readonly type: "date" | "datetime-local";
  readonly className: string;
  readonly emptyText: string;
  readonly toInput: (value: unknown) => string;
  readonly describe: (value: unknown) => string;
  /** Hands over the input's text. The answer is the value as it is stored. */
  readonly take: (text: string, before: unknown) => string;
}

function createWordedDate(request: ControlRequest, kind: WordedDate): PropertyControl {
  const { container, name } = request;
  let value = request.value;
  const display = buildElement("span", { class: "prop-date-display", "aria-hidden": "true" });
  const input = buildElement("input", { type: kind.type, class: "prop-date-hidden", "aria-label": name });
  const box = buildElement(
    "div",
    {
      class: kind.className,
      onMousedown: (event: Event) => {
        // Unseen under the words lie the date's parts. The first one is meant, not the year that happens to be there.
        if (document.activeElement !== input) event.preventDefault();
      },
      onClick: () => {
        input.focus();
        void editorServices().showMonth?.(input, () => commit());
      },
    },
    display,
    input,
  );
  container.append(box);
  const typing = commitWhenDone(input, request, (text) => show(kind.take(text, value)));
  show(value);
  const stopFollowing = whenDayChanges(tell);

  function show(next: unknown): void {
    value = next;
    typing.show(kind.toInput(next));
    tell();
  }

  /** What is due "Tomorrow" is due today the next morning. */
  function tell(): void {
    const text = textOf(value) === "" ? "" : kind.describe(value);
    display.textContent = text || kind.emptyText;
    box.classList.toggle("prop-date-empty", text === "");
  }

  const { commit } = typing;
  return {
    update: show,
    commit,
    focus: () => input.focus(),
    destroy() {
      stopFollowing();
      leave(commit, box);
    },
  };
}

/**
 * A date that is typed changes with every digit: the year 2026 begins as the year 2. So what is typed counts when the
 * field is left or on Enter, and what is picked counts at once.
 */
function commitWhenDone(
  input: HTMLInputElement,
  { options }: Pick<ControlRequest, "options">,
  take: (text: string) => void,
): { readonly commit: () => void; readonly show: (text: string) => void } {
  let isTyping = false;
  let pending = false;
  /** What Escape goes back to. */
  let before = input.value;
  const commit = () => {
    isTyping = false;
    if (!pending) return;
    pending = false;
    if (isHalfTyped(input, before)) {
      input.value = before;
      return;
    }
    before = input.value;
    take(input.value);
  };
  input.addEventListener("pointerdown", () => {
    isTyping = false;
  });
  input.addEventListener("change", () => {
    pending = true;
    if (!isTyping) commit();
  });
  input.addEventListener("blur", commit);
  input.addEventListener("keydown", (event) => {
    isTyping = true;
    if (event.key === "Enter") {
      event.preventDefault();
      // It stays to be finished.
      if (!input.reportValidity()) return;
      commit();
      options.onCommit?.();
    } else if (event.key === "Escape" && pending) {
      event.preventDefault();
      event.stopPropagation();
      pending = false;
      input.value = before;
      options.onCancel?.();
    }
  });
  return {
    commit,
    show(text) {
      before = text;
      // A change from elsewhere leaves a date alone that is being typed.
      if (!pending) input.value = text;
    },
  };
}

/** A date that was typed just before is kept. */
function leave(commit: () => void, element: HTMLElement): void {
  commit();
  element.remove();
}
