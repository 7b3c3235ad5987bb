/*
 * Builds the controls for a day and for a day with a time. Both come from `createDatedControl` and
 * differ only in their `DatedKind`, which turns a stored value into the input's form, into words,
 * and back. `DateInput` handles the typing and reports a date that counts through `onTake`. The
 * closure keeps the stored value, which the input's callbacks read again each time.
 */
import { datedValue } from "../../../../shared/day-keys";
import { whenDayChanges } from "../../../kit/day-change";
import { getSettings } from "../../../vault/settings/settings";
import { formatDateTime, toInputDate, toInputDateTime, toStoredDateTime, toStoredDay } from "../date-times";
import { formatFieldDate } from "../field-values";
import { type ControlRequest, type CreateControl, type PropertyControl, textOf } from "./control";
import { DateInput } from "./date-input";

/** A day. */
export const createDateControl: CreateControl = (request) =>
  createDatedControl(request, {
    hasTime: false,
    emptyText: "No date",
    toInput: toInputDate,
    describe: (value) => formatFieldDate(request.field, value),
    toStored: toStoredDay,
  });

export const createDateTimeControl: CreateControl = (request) =>
  createDatedControl(request, {
    hasTime: true,
    emptyText: "Not set",
    toInput: (value) => toInputDateTime(datedValue(request.field.key, value)),
    describe: (value) => formatDateTime(datedValue(request.field.key, value), getSettings().general),
    toStored: toStoredDateTime,
  });

interface DatedKind {
  readonly hasTime: boolean;
  readonly emptyText: string;
  /** A stored value as the input takes it. */
  readonly toInput: (value: unknown) => string;
  readonly describe: (value: unknown) => string;
  readonly toStored: (date: string, before: unknown) => string;
}

function createDatedControl(request: ControlRequest, kind: DatedKind): PropertyControl {
  const { container, field, name, options, onChange } = request;
  // Has to stand before the input is built: the constructor of `DateInput` already draws and may
  // call `describe`, which reads it.
  let { value } = request;
  const input = new DateInput({
    value: kind.toInput(value),
    hasTime: kind.hasTime,
    format: field,
    // An empty description leaves the field empty, so that the placeholder shows.
    describe: () => (textOf(value) === "" ? "" : kind.describe(value)),
    onTake(date) {
      // Words are no date, and clearing them is a change.
      if (date === kind.toInput(value) && (date !== "" || textOf(value) === "")) return;
      // The former value goes along into the conversion. The result is kept before `onChange`
      // runs, since `describe` and the next comparison read it.
      value = kind.toStored(date, value);
      onChange(value === "" ? undefined : value);
    },
    onProblem: (problem) => options.onError?.(problem === null ? null : new Error(problem)),
    attributes: { class: "prop-date-input", "aria-label": name, placeholder: field.placeholder || kind.emptyText },
  });
  const { element } = input;
  container.append(element);
  element.addEventListener("keydown", (event) => {
    if (event.isComposing) return;
    if (event.key === "Enter") {
      event.preventDefault();
      // `finish` gives false for a text that can't be read; then nothing is committed and the text
      // stays.
      if (input.finish()) options.onCommit?.();
    } else if (event.key === "Escape" && input.isChanged) {
      event.preventDefault();
      // An Escape that takes back typed text ends here. With nothing typed it goes on to the
      // elements around the field.
      event.stopPropagation();
      input.revert();
      options.onCancel?.();
    }
  });
  // What is due "Tomorrow" is due today the next morning.
  const stopFollowing = whenDayChanges(() => input.draw());
  return {
    update(next) {
      // Comes before `follow`, which may draw at once and would otherwise describe the old value.
      value = next;
      input.follow(kind.toInput(next));
    },
    commit: () => input.take(),
    focus: () => element.focus(),
    destroy() {
      stopFollowing();
      // A date that was typed just before is kept.
      input.take();
      element.remove();
    },
  };
}
