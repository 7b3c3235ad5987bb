/*
 * Wraps the control of one property in an element that stays the same while the control inside may
 * be swapped. Values come in through update and leave through onChange with the field's key;
 * problems pass through onError, which marks the element and keeps the unread words if the note is
 * known. Whether a value may be edited is decided anew on each update, and a change of that answer
 * rebuilds the control. The closures share the current control, the mistake and the kept words,
 * and destroy ends them all.
 */
import { buildElement } from "../../kit/build-element";
import { fieldKindOf } from "../../note/properties/field-kinds";
import type { PropertyFieldType } from "../../note/properties/field-spec";
import { isNested } from "../../note/properties/value-text";
import { forgetWords, HalfTyped, leftWords } from "../../note-session/half-typed";
import type { CreatePropertyControlAdapter, PropertyControlOptions } from "./contracts";
import { createCheckboxControl, createListSelectControl, createSelectControl } from "./controls/choice-controls";
import type { CreateControl, PropertyControl } from "./controls/control";
import { createDateControl, createDateTimeControl } from "./controls/date-controls";
import { createListControl } from "./controls/list-control";
import { createNumberControl } from "./controls/number-control";
import { createImageControl, createReferenceControl } from "./controls/reference-controls";
import {
  createCalculatedControl,
  createHabitScheduleControl,
  createReadOnlyControl,
  createRepeatControl,
} from "./controls/shown-controls";
import { createTagsControl, createTextControl } from "./controls/text-controls";
import { noteFocus } from "./focused-control";
import { tellUnsaved, unreadPlace } from "./unread-value";
import "./controls.css";

/**
 * The Record type makes a field type without an entry a compile error. A type that only turns up
 * at run time falls back to the text control in createControl.
 */
const CONTROLS: Readonly<Record<PropertyFieldType, CreateControl>> = {
  text: createTextControl,
  wikitext: createTextControl,
  select: createSelectControl,
  "list-select": createListSelectControl,
  date: createDateControl,
  "formatted-date": createDateControl,
  datetime: createDateTimeControl,
  number: createNumberControl,
  tags: createTagsControl,
  checkbox: createCheckboxControl,
  list: createListControl,
  reference: createReferenceControl,
  image: createImageControl,
  calculated: createCalculatedControl,
  repeat: createRepeatControl,
  "habit-schedule": createHabitScheduleControl,
  icon: createReadOnlyControl,
};

/** Leads to a value that can't be read, and without which all others would be taken. False where there is none. */
export function focusMistake(controls: ParentNode): boolean {
  // setError marks the wrapper as well, so the selector asks for an input, which can take the
  // focus.
  const field = controls.querySelector<HTMLElement>('input[aria-invalid="true"]');
  field?.focus();
  return field !== null;
}

const FOCUSABLE = "input, select, textarea, button, [tabindex]";
/**
 * Counted across all adapters, so that each aria-errormessage points to its own element.
 */
let lastErrorNumber = 0;

/** Puts the control of a property into the page: the one that fits its type, with a place for what is wrong. */
export const createPropertyControlAdapter: CreatePropertyControlAdapter = (
  container,
  field,
  value,
  onChange,
  given,
) => {
  const isInline = given.renderer === "inline";
  const isReadOnly = Boolean(field.readOnly || given.readOnly);
  lastErrorNumber += 1;
  const error = buildElement("span", {
    id: `property-control-error-${lastErrorNumber}`,
    class: "property-control-error",
    role: "alert",
    hidden: true,
  });
  const el = buildElement("div", {
    class: isInline ? "property-control-adapter property-control-adapter--inline" : "property-control-adapter",
    // Inside a note it is no part of the text.
    contenteditable: "false",
    "aria-readonly": isReadOnly ? "true" : undefined,
  });
  container.append(el);
  let isDestroyed = false;

  /** What is wrong with a value that was typed. It stands in its field alone, and there again once the window has ended. */
  let mistake: Error | null = null;
  let held = value;
  const typedText = () => el.querySelector("input")?.value ?? "";
  let half: HalfTyped | null = null;
  const onError = (problem: Error | null) => {
    mistake = problem;
    setError(problem);
    if (!problem) {
      half?.forget();
      half?.dispose();
      half = null;
    } else if (given.sourceNoteId) {
      // The words are filed under the note, the key and the value held when the mistake began.
      // Further mistakes reuse the same object until a null problem forgets it.
      half ??= new HalfTyped(unreadPlace(given.sourceNoteId, field.key, held), typedText);
      half.typed();
      half.keep();
    }
  };
  const options: PropertyControlOptions = { ...given, onError };
  const { values, isComputed } = fieldKindOf(field);
  const isForRecords = values === null || isComputed === true;
  // A record inside a plain field is shown but not edited: a list of a person and "Bo" is fixed,
  // and ["Bo"] alone is editable again. Kinds without a value form, and computed ones, take
  // records as they are.
  const isOnlyShown = (shown: unknown) => isReadOnly || (isNested(shown) && !isForRecords);
  let isFixed = isOnlyShown(value);
  let control = createControl(value);
  // Looks the control up when called, so a commit after a swap reaches the new one.
  noteFocus(el, { commit: () => control.commit?.() });
  if (isInline && given.onNavigate) el.addEventListener("keydown", moveOn, true);
  bringBackMistake();

  function createControl(shown: unknown): PropertyControl {
    // A formula's result shows its own errors, whoever may edit the note.
    const create = isFixed && !isComputed ? createReadOnlyControl : (CONTROLS[field.type] ?? createTextControl);
    const created = create({
      container: el,
      field,
      value: shown,
      onChange: (next) => onChange?.(field.key, next),
      options,
      name: given.ariaLabel || field.label || field.key,
    });
    // Appending an element that is already there moves it, so the message stays behind whatever
    // the control has added.
    el.append(error);
    return created;
  }

  function bringBackMistake(): void {
    const input = el.querySelector("input");
    const isRead = values === "date" || values === "number";
    if (!input || !given.sourceNoteId || !isRead || isFixed) return;
    const place = unreadPlace(given.sourceNoteId, field.key, value);
    const left = leftWords(place);
    if (left === null) return;
    input.value = left;
    // As if somebody had typed it and gone on.
    for (const type of ["input", "blur"]) input.dispatchEvent(new Event(type));
    // The events run the control's own reading, which reports through onError before dispatchEvent
    // returns. No mistake by now means that the words could be read, so they needn't be kept.
    if (!mistake) forgetWords(place);
  }

  function moveOn(event: KeyboardEvent): void {
    // During composition Tab belongs to the input method. The listener captures, so it runs before
    // those of the elements inside.
    if (event.key !== "Tab" || event.isComposing || control.isComposing?.()) return;
    event.preventDefault();
    control.commit?.();
    given.onNavigate?.(event.shiftKey ? -1 : 1);
  }

  function setError(problem: Error | null): void {
    error.textContent = problem?.message ?? "";
    error.hidden = !problem;
    el.classList.toggle("property-control-adapter--error", problem !== null);
    for (const element of [el, ...el.querySelectorAll(FOCUSABLE)]) {
      if (problem) {
        element.setAttribute("aria-invalid", "true");
        element.setAttribute("aria-errormessage", error.id);
      } else {
        element.removeAttribute("aria-invalid");
        element.removeAttribute("aria-errormessage");
      }
    }
    given.onError?.(problem);
  }

  function update(next: unknown): void {
    if (isDestroyed) return;
    held = next;
    // The control is kept while the answer stays the same, and with it whatever is being typed.
    // Otherwise isFixed has to flip first, because createControl reads it.
    if (isOnlyShown(next) === isFixed) {
      control.update(next);
      return;
    }
    isFixed = !isFixed;
    control.destroy();
    control = createControl(next);
  }

  function destroy(): void {
    if (isDestroyed) return;
    isDestroyed = true;
    // Read before the control and its input go, as the message about the loss is built from it.
    const text = typedText();
    control.destroy();
    el.remove();
    // Disposed of but not forgotten: only a null problem forgets the words.
    half?.dispose();
    if (mistake && given.sourceNoteId) tellUnsaved(field, mistake.message, text);
  }

  return {
    el,
    update,
    setValue: update,
    commit: () => control.commit?.(),
    focus: () => control.focus(),
    ...(control.focusRange && { focusRange: control.focusRange }),
    setError,
    destroy,
    cleanup: destroy,
  };
};
