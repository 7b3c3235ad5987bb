/*
 * Builds a modal for one day's check-in and resolves with the chosen result, or with null when
 * cancelled. The opening values come from the occurrence, or from the target where there is none,
 * and the nested functions share them through closures. Save and Enter both go through submit,
 * which reads and checks the fields, asks for consent if the day changed, and passes the result to
 * finish. Clear goes to finish directly. The promise resolves with a result only after the shell
 * has closed on a successful save.
 */
import { messageOf } from "../../../shared/error-message";
import { jsonEqual } from "../../../shared/json/values";
import { DateInput } from "../../editor/properties/controls/date-input";
import { buildElement } from "../../kit/build-element";
import { createButton } from "../../kit/controls";
import { createModalShell } from "../../kit/modal-shell";
import { createNumberInput, numberIn } from "../../kit/number-input";
import { keepDialogField } from "../../note-session/half-typed-field";
import { MAX_HABIT_NOTE_LENGTH } from "../../records/routines/constants";
import { type DateKey, validDateKey } from "../../records/routines/date-keys";
import { habitTargetFromFields, readHabitAmount } from "../../records/routines/habit-target";
import { habitTimeZone, habitToday } from "../../records/routines/habit-today";
import type { HabitOccurrence, HabitTarget } from "../../records/routines/types";
import type { NoteMeta } from "../../vault/index/records";
import { habitTargetLabel } from "../habits/labels";
import { createDialogField } from "./dialog-field";
import { createTargetFields } from "./target-fields";
import "./habit-dialogs.css";

export interface HabitCompletionDialogOptions {
  readonly habit: NoteMeta;
  /** Today unless given. */
  readonly date?: DateKey;
  /**
   * The check-in that exists already. Its own date outranks the option above as the previous date,
   * and without it there is no Clear button.
   */
  readonly occurrence?: HabitOccurrence | null;
  readonly target?: HabitTarget;
  readonly title: string;
  /** Asked before a check-in is moved to another day. Without consent the dialog stays open. */
  readonly mayMoveTo?: (date: DateKey) => Promise<boolean>;
  /** Writes the answer. The dialog closes after that, and keeps everything when it fails. */
  readonly save: (result: HabitCompletionDialogResult) => Promise<unknown>;
}

/**
 * For "clear" both dates are the day the check-in stood on, whatever the date field says by then.
 */
export type HabitCompletionDialogResult =
  | { readonly action: "clear"; readonly date: DateKey; readonly previousDate: DateKey }
  | {
      readonly action: "set";
      readonly date: DateKey;
      /** Another day when the check-in was moved. */
      readonly previousDate: DateKey;
      readonly status: "completed" | "skipped";
      /**
       * Left out for a skipped day and for a target that is only done or not done.
       */
      readonly value?: number;
      readonly note: string;
      /**
       * Null when the day follows the habit's usual target.
       */
      readonly targetOverride: HabitTarget | null;
    };

/** Edits the check-in of a day. Null when cancelled. */
export function showHabitCompletionDialog(
  options: HabitCompletionDialogOptions,
): Promise<HabitCompletionDialogResult | null> {
  const { habit, occurrence = null, target = habitTargetFromFields(habit) } = options;
  const today = habitToday(habitTimeZone(habit));
  // The field below opens on the given date even if the occurrence has another one. With an
  // occurrence on 2024-05-01 and a given date of 2024-05-03, saving untouched fields already
  // counts as a move.
  const previousDate = occurrence?.date ?? options.date ?? today;
  // A stored target equal to the usual one is no override, so the box starts unticked and saving
  // gives null for it.
  const override = occurrence?.target && !jsonEqual(occurrence.target, target) ? occurrence.target : null;
  return new Promise((resolve) => {
    const shell = createModalShell({ testIdPrefix: "habit-completion", onCancel: () => resolve(null) });
    shell.card.classList.add("auth-modal-card--growing", "habit-dialog");
    shell.titleEl.textContent = options.title;

    // True while the question about moving is open, so a second Enter or click on Save does
    // nothing.
    let isAsking = false;
    let status = occurrence?.status ?? "completed";
    const date = new DateInput({ value: options.date ?? previousDate });
    const states = (["completed", "skipped"] as const).map((state) =>
      buildElement("button", {
        type: "button",
        role: "radio",
        value: state,
        text: state === "completed" ? "Done" : "Skipped",
        onClick: () => {
          status = state;
          showFields();
        },
      }),
    );
    // Who did it after all did as much as was planned, as on a day without a check-in, and as who was done before those
    // had amounts.
    const isAmountKnown = occurrence?.value !== undefined || occurrence?.legacyVersion !== 1;
    // With a planned quantity of 20, a skipped day opens with 20 and a day completed with 5 opens
    // with 5. A completed day without a value opens with null, unless its legacy version is 1,
    // which gives the 20 again.
    const first =
      occurrence?.status === "completed" && isAmountKnown ? (occurrence.value ?? null) : (override ?? target).quantity;
    const value = createNumberInput({ value: first, min: 0 }, { class: "kit-input" });
    const note = buildElement("textarea", { class: "kit-input habit-dialog-note", rows: 1 });
    note.value = occurrence?.note ?? "";
    const hasOverride = buildElement("input", { type: "checkbox", onChange: showFields });
    hasOverride.checked = override !== null;
    // Starts from the usual target when there is no override, so ticking the box offers that one
    // to alter. A change in here can switch the amount field on or off, hence the callback.
    const overrideFields = createTargetFields(
      override ?? target,
      "Choose a valid mode.",
      "Fix the target override.",
      () => showFields(),
    );
    const fields = {
      date: createDialogField("Date", date.element),
      value: createDialogField("How much", value, `Target: ${habitTargetLabel(target)}`),
      note: createDialogField("Note", note),
    };
    const message = buildElement("p", { class: "quimbel-dialog-status", role: "status" });
    const save = createButton({ label: "Save", kind: "primary", onClick: () => void submit() });
    shell.body.append(
      buildElement(
        "div",
        { class: "habit-dialog-row habit-dialog-head" },
        buildElement("div", { class: "kit-segmented", role: "radiogroup", "aria-label": "Status" }, states),
        fields.date.element,
      ),
      fields.value.element,
      fields.note.element,
      buildElement(
        "label",
        { class: "kit-check" },
        hasOverride,
        buildElement("span", { text: "Another target on this day" }),
      ),
      overrideFields.element,
      message,
    );
    if (occurrence) {
      const clear = createButton({
        label: "Clear",
        kind: "quiet",
        // Skips read and the question about moving, so an invalid entry in the fields cannot hold
        // it up.
        onClick: () => void finish({ action: "clear", date: previousDate, previousDate }),
        attributes: { class: "kit-button kit-button--quiet habit-dialog-clear" },
      });
      shell.footer.append(clear);
    }
    shell.footer.append(createButton({ label: "Cancel", onClick: () => shell.cancel() }), save);
    keepDialogField(note, { at: `check-in/${previousDate}`, noteId: habit.id });
    shell.card.addEventListener("keydown", (event) => {
      // Enter in the note is left alone because a textarea is no input element, so it still starts
      // a new line. An Enter that belongs to an input method's composition is passed over too.
      const isField = event.target instanceof HTMLInputElement && event.target.type !== "checkbox";
      if (event.key !== "Enter" || event.isComposing || !isField) return;
      // Or the key would press the button that the focus goes back to, which opens this dialog again.
      event.preventDefault();
      void submit();
    });
    showFields();
    // What is typed at once is how much it was.
    if (needsValue()) value.select();
    else save.focus();

    function needsValue(): boolean {
      // A ticked override decides the mode in place of the usual target, so the amount can be
      // needed on this day only.
      const mode = hasOverride.checked ? overrideFields.mode : target.mode;
      return status === "completed" && mode !== "doneOnly";
    }

    function showFields(): void {
      for (const state of states) state.setAttribute("aria-checked", String(state.value === status));
      overrideFields.element.hidden = !hasOverride.checked;
      fields.value.element.hidden = !needsValue();
    }

    // Returns null so that read can show a problem and give up in one statement.
    function refuse(problem: string, field?: (typeof fields)[keyof typeof fields], control?: HTMLElement): null {
      message.textContent = problem;
      field?.tell(problem);
      control?.focus();
      return null;
    }

    async function submit(): Promise<void> {
      const result = isAsking ? null : read();
      // The question comes only after all fields have passed, and only for a changed day.
      if (!result || (result.date !== previousDate && !(await mayMoveTo(result.date)))) return;
      await finish(result);
    }

    async function finish(result: HabitCompletionDialogResult): Promise<void> {
      // After a failed save the promise stays pending, so the person can try again or cancel.
      if (await shell.closeAfter(() => options.save(result))) resolve(result);
    }

    async function mayMoveTo(day: DateKey): Promise<boolean> {
      isAsking = true;
      try {
        // Without a callback the move is allowed; only an answer of false stops it.
        return (await options.mayMoveTo?.(day)) ?? true;
      } catch (error) {
        // A question that fails counts as a no, and the reason appears at the date.
        refuse(messageOf(error), fields.date);
        return false;
      } finally {
        isAsking = false;
      }
    }

    function read(): HabitCompletionDialogResult | null {
      for (const field of Object.values(fields)) field.tell("");
      overrideFields.clearErrors();
      message.textContent = "";
      const day = validDateKey(date.value);
      if (!day) return refuse("Enter a valid date.", fields.date, date.element);
      // Date keys compare as text in calendar order. Today was worked out in the habit's time zone
      // when the dialog opened.
      if (day > today) return refuse("That day is still to come.", fields.date, date.element);
      const text = note.value.trim();
      if (text.length > MAX_HABIT_NOTE_LENGTH) {
        return refuse(`Keep notes to ${MAX_HABIT_NOTE_LENGTH} characters or fewer.`, fields.note, note);
      }
      const isAmount = needsValue();
      // A blank field means 0, while null marks an unreadable amount. That null is refused only if
      // an amount is needed, so a hidden field cannot block saving.
      const amount = value.value.trim() === "" ? 0 : readHabitAmount(numberIn(value));
      if (isAmount && amount === null) {
        return refuse("Enter a number of 0 or more, or leave it blank for 0.", fields.value, value);
      }
      const given = hasOverride.checked ? overrideFields.read() : { target: null, problem: "" };
      if (hasOverride.checked && !given.target) return refuse((given as { problem: string }).problem);
      // The amount keeps at most six decimals: 1.23456789 becomes 1234568 after scaling and
      // rounding, then 1.234568. It cannot be null here, since that was refused above.
      return {
        action: "set",
        date: day,
        previousDate,
        status,
        ...(isAmount && { value: Math.round(amount! * 1e6) / 1e6 }),
        note: text,
        targetOverride: given.target,
      };
    }
  });
}
