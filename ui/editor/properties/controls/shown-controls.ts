/*
 * Builds the controls for values that are shown rather than typed: computed results, summaries
 * that open a dialog, and read-only values. Each factory appends its element to the container it
 * is given and returns functions that update, focus and remove it. The repeat and habit schedule
 * controls share one button, and differ in its classes, the function that words the value and the
 * callback that opens the dialog.
 */
import { messageOf } from "../../../../shared/error-message";
import { buildElement } from "../../../kit/build-element";
import { fieldKindOf } from "../../../note/properties/field-kinds";
import { habitScheduleSummary } from "../../../records/routines/habit-schedule-text";
import type { PropertyDialogRequest } from "../contracts";
import { formatPropertyDisplayValue } from "../field-values";
import { createPropertyField } from "../property-field";
import { summarizeRepeatRule } from "../repeat-rule";
import { type ControlRequest, type CreateControl, type PropertyControl, textOf } from "./control";

/** What a formula gives. The field holds the result, so the value handed in says nothing. */
export const createCalculatedControl: CreateControl = ({ container, field, options }) => {
  const display = buildElement("span", { class: "prop-calculated-display" });
  container.append(display);
  const show = () => {
    // Read anew on every update, but from the field object captured at creation, so a recalculated
    // result appears only if it is set on that same object.
    const result = field.calculatedResult;
    // Only an explicit false counts as an error. With no result yet the span is blank, without the
    // error class.
    const isError = result?.ok === false;
    display.textContent = result?.display ?? "";
    display.classList.toggle("prop-calculated-display--error", isError);
    // The empty string clears the tooltip of an earlier error once the result is fine again.
    display.title = (isError && result.error) || "";
  };
  show();
  return { update: show, focus: () => options.onFocusPanelRow?.(), destroy: () => display.remove() };
};

export const createRepeatControl: CreateControl = (request) =>
  createDialogControl(request, "prop-repeat-btn", summarizeRepeatRule, request.options.onEditRepeat);

export const createHabitScheduleControl: CreateControl = (request) =>
  createDialogControl(
    request,
    "prop-repeat-btn prop-habit-schedule-btn",
    habitScheduleSummary,
    request.options.onEditHabitSchedule,
  );

/** A button that tells a value and lets the page's own dialog change it. The page writes what is chosen there. */
function createDialogControl(
  { container, field, options, name, value: initial }: ControlRequest,
  className: string,
  summarize: (value: unknown) => string,
  edit: ((request: PropertyDialogRequest) => unknown) | undefined,
): PropertyControl {
  // What the next dialog starts from. Both outside updates and dialog answers reach it through
  // show.
  let value = initial;
  const button = buildElement("button", { type: "button", class: className, onClick: () => void open() });
  container.append(button);
  show(value);

  function show(next: unknown): void {
    // Null and undefined become "", so the test for the empty class needs one comparison and the
    // dialog gets "" as well.
    value = next ?? "";
    button.textContent = summarize(value);
    button.setAttribute("aria-label", `${name}: ${button.textContent}`);
    button.classList.toggle("prop-repeat-btn--empty", value === "");
  }

  async function open(): Promise<void> {
    // The disabled state doubles as the lock: it is set before the wait, so a second click can't
    // open another dialog.
    if (!edit || button.disabled) return;
    button.disabled = true;
    try {
      const { sourceNoteId = "", anchor = button } = options;
      const answer = await edit({ key: field.key, value, sourceNoteId, anchor });
      // Undefined means that nothing was chosen and the button stays as it is. Null is an answer,
      // and shows as empty.
      if (answer !== undefined) show(answer);
      options.onError?.(null);
    } catch (error) {
      options.onError?.(new Error(messageOf(error)));
    } finally {
      button.disabled = false;
      // Disabling the button can drop focus to the body. It is taken back only from there, so
      // focus that went elsewhere meanwhile stays, and a button removed during the wait is left
      // alone.
      if (document.activeElement === document.body && button.isConnected) button.focus();
    }
  }

  return { update: show, focus: () => button.focus(), destroy: () => button.remove() };
}

/** A value that nobody edits here. Text keeps its links. */
export const createReadOnlyControl: CreateControl = ({ container, field, value, options, name }) => {
  const { host } = options;
  // Without a host no text field can be made, so text then falls through to the plain span below.
  if (host && fieldKindOf(field).isText) {
    const textField = createPropertyField({
      host,
      value,
      singleLine: true,
      readOnly: true,
      ariaLabel: name,
      sourceNoteId: options.sourceNoteId,
      onHoverWikilink: options.onHoverWikilink,
      onCommit: () => {},
    });
    container.append(textField.el);
    return {
      update: (next) => textField.setValue(next),
      focus: () => textField.el.focus(),
      destroy: () => textField.destroy(),
    };
  }
  const display = buildElement("span", { class: "prop-readonly-value" });
  container.append(display);
  const show = (next: unknown) => {
    display.textContent = textOf(formatPropertyDisplayValue(field, next));
  };
  show(value);
  return { update: show, focus: () => options.onFocusPanelRow?.(), destroy: () => display.remove() };
};
