/*
 * Lets a person edit a task's repeat rule in a modal dialog and hands the outcome back through a
 * promise. The stored value becomes a plain form object, controls are built from it, and saving
 * reads them back into such an object, from which the new rule is made. While the dialog is open,
 * the controls hold the edits; a change only shows or hides rows, so hidden controls keep their
 * values. Saving checks the dates first, then the finished rule, and closes only when both pass.
 */
import { buildElement, uniqueElementId } from "../../kit/build-element";
import { createButton, createSelect } from "../../kit/controls";
import { openModalFrame } from "../../kit/modal-shell";
import { createNumberInput, numberIn } from "../../kit/number-input";
import { localDateKey } from "../../records/routines/completion-inputs";
import { WEEKDAY_TOKENS } from "../../records/routines/date-keys";
import { WEEKDAY_LABELS } from "../../records/routines/habit-schedule-text";
import { validateTaskRepeatRule } from "../../records/routines/task-repeat";
import type { TaskRepeatRule } from "../../records/routines/types";
import { getSettings } from "../../vault/settings/settings";
import { DateInput } from "./controls/date-input";
import { formatDateTime } from "./date-times";
import {
  FREQUENCIES,
  frequencyOf,
  MAX_END_COUNT,
  MAX_INTERVAL,
  monthlyModeOf,
  ORDINAL_LABELS,
  parseRepeatRuleValue,
  type RepeatPreset,
  type RepeatRuleForm,
  repeatFormFromRule,
  repeatRuleFromForm,
  wholeNumber,
} from "./repeat-rule";
import "./repeat-dialog.css";

/** One occurrence that was done. */
export interface RepeatCompletion {
  /**
   * Listed as it stands, while completedAt is formatted with the person's settings.
   */
  readonly due: string;
  readonly completedAt: string;
}

export interface RecurrenceDialogOptions {
  /**
   * The stored value in whatever shape it has; one that can't be read as an enabled rule opens the
   * form on "Does not repeat".
   */
  readonly repeat: unknown;
  readonly due?: unknown;
  /** The newest first. */
  readonly history?: readonly RepeatCompletion[];
}

/**
 * The order of the keys is the order of the menu, and the Record type demands a label for each
 * preset.
 */
const PRESET_LABELS: Readonly<Record<RepeatPreset, string>> = {
  none: "Does not repeat",
  daily: "Every day",
  weekdays: "Every weekday (Monday to Friday)",
  weekly: "Every week",
  "monthly-day": "Every month on a day",
  "monthly-ordinal": "Every month on a weekday",
  yearly: "Every year",
  custom: "Custom",
};
const FREQUENCY_LABELS = { daily: "Days", weekly: "Weeks", monthly: "Months", yearly: "Years" } as const;
/**
 * Limits the list only; the total in the text above it still counts them all.
 */
const SHOWN_COMPLETIONS = 10;

/** Edits how a task repeats. Undefined when the person changed their mind, null for a task that doesn't repeat. */
export function showRecurrenceDialog(options: RecurrenceDialogOptions): Promise<TaskRepeatRule | null | undefined> {
  const { repeat, due, history = [] } = options;
  // Taken once, so that opening and saving fall back on the same day even if midnight passes in
  // between.
  const today = localDateKey(Date.now());
  const initial = repeatFormFromRule(repeat, due, today);
  return new Promise((resolve) => {
    const frame = openModalFrame(
      {
        testIdPrefix: "recurrence",
        dismissOnPress: false,
        // Cancelling gives undefined, since null already means that the task should not repeat.
        onCancel: () => resolve(undefined),
        onKey(event) {
          const target = event.target as Element;
          // Enter saves from the fields, but a focused button keeps its own Enter: on Cancel it
          // must cancel, not save.
          if (event.key !== "Enter" || target.closest("textarea, button")) return false;
          event.preventDefault();
          event.stopPropagation();
          // The function is hoisted, but it uses form and problem, which are set further down.
          // That works because keys arrive only after this setup has run.
          save();
          return true;
        },
      },
      () => {},
    );
    const form = createForm(initial);
    const problem = buildElement("p", { class: "recurrence-problem", role: "alert", hidden: true });
    frame.card.classList.add("auth-modal-card--growing");
    frame.titleEl.textContent = "Repeat";
    frame.body.append(form.element, problem, createHistory(history, repeat));
    frame.footer.append(
      createButton({ label: "Cancel", onClick: () => frame.cancel() }),
      createButton({ label: "Save", kind: "primary", onClick: save }),
    );
    form.focus();

    function save(): void {
      // A date that fails its check stops the save here, before the fallbacks of
      // repeatRuleFromForm could replace it with another day.
      if (!form.reportDates()) return;
      // The old value goes along because the form holds no progress: count and completedUntil are
      // taken from it.
      const rule = repeatRuleFromForm(form.read(), repeat, today);
      // Date keys run from year to day with fixed widths, so comparing texts compares days:
      // "2027-05-31" sorts before "2027-06-01".
      const isEndTooEarly = rule?.end.type === "date" && rule.end.date < rule.start;
      // A null rule skips validation, as there is nothing to follow. The validator alone decides;
      // isEndTooEarly merely picks the wording.
      if (rule && !validateTaskRepeatRule(rule).ok) {
        problem.textContent = isEndTooEarly ? "The last day lies before the start." : "This rule can't be followed.";
        problem.hidden = false;
        return;
      }
      // A promise keeps the first result it gets, so closing must not run onCancel, or undefined
      // would win over the rule.
      frame.close();
      resolve(rule);
    }
  });
}

/**
 * Builds every control once from the initial form. The returned functions work on these same
 * controls, so read gives their state at the moment of the call.
 */
function createForm(initial: RepeatRuleForm) {
  const preset = createSelect({ choices: Object.entries(PRESET_LABELS), value: initial.preset });
  const start = new DateInput({ value: initial.start });
  const scheduleFrom = createSelect({
    choices: [
      ["due", "The due date"],
      ["completion", "The day it was done"],
    ],
    value: initial.scheduleFrom,
  });
  const customInterval = count(initial.customInterval, MAX_INTERVAL);
  const customFrequency = createSelect({
    choices: FREQUENCIES.map((frequency) => [frequency, FREQUENCY_LABELS[frequency]]),
    value: initial.customFrequency,
  });
  // Token, checkbox and label stay together, so read can turn the checked boxes back into tokens,
  // in the order of WEEKDAY_TOKENS.
  const weekdays = WEEKDAY_TOKENS.map((token) => {
    const box = buildElement("input", { type: "checkbox", value: token });
    box.checked = initial.weekdays.includes(token);
    return { token, box, chip: buildElement("label", { class: "recurrence-weekday" }, box, WEEKDAY_LABELS[token]) };
  });
  const monthlyMode = createSelect({
    choices: [
      ["monthDay", "A day of the month"],
      ["ordinal", "A weekday"],
    ],
    value: initial.monthlyMode,
  });
  const monthDay = count(initial.monthDay, 31);
  // Menu values are texts, so the last place travels as "-1" until asOrdinal makes a number of it
  // again.
  const ordinal = createSelect({
    choices: [...ORDINAL_LABELS].map(([place, label]) => [String(place), label]),
    value: String(initial.ordinal),
  });
  const ordinalWeekday = createSelect({ choices: Object.entries(WEEKDAY_LABELS), value: initial.ordinalWeekday });
  const endType = createSelect({
    choices: [
      ["never", "Never"],
      ["date", "On a day"],
      ["count", "After a number of times"],
    ],
    value: initial.endType,
  });
  // Required, so that an empty last day fails reportValidity. The start lacks this flag; without a
  // readable day it becomes today on saving.
  const endDate = new DateInput({ value: initial.endDate, isRequired: true });
  const endCount = count(initial.endCount, MAX_END_COUNT);

  // The names let arrange hide single rows, and the order here is the order on screen.
  const rows = {
    preset: row("How often", preset),
    interval: row("Every", customInterval),
    frequency: row("Unit", customFrequency),
    weekdays: groupRow(
      "On",
      weekdays.map(({ chip }) => chip),
    ),
    monthlyMode: row("On", monthlyMode),
    monthDay: row("Day", monthDay),
    ordinal: row("Which", ordinal),
    ordinalWeekday: row("Weekday", ordinalWeekday),
    start: row("Start", start.element),
    scheduleFrom: row("Count from", scheduleFrom),
    endType: row("Ends", endType),
    endDate: row("Last day", endDate.element),
    endCount: row("Times", endCount),
  };
  // Change events bubble up from the controls, so one handler on the container serves them all.
  const element = buildElement("div", { class: "recurrence-form", onChange: arrange }, Object.values(rows));
  // Opening fires no change event, so the first layout needs its own call.
  arrange();

  // Reads hidden controls too. A number field without a number gives "", which wholeNumber later
  // replaces with its default.
  function read(): RepeatRuleForm {
    return {
      preset: preset.value as RepeatPreset,
      start: start.value,
      scheduleFrom: scheduleFrom.value as RepeatRuleForm["scheduleFrom"],
      endType: endType.value as RepeatRuleForm["endType"],
      endDate: endDate.value,
      endCount: numberIn(endCount) ?? "",
      customFrequency: customFrequency.value,
      customInterval: numberIn(customInterval) ?? "",
      weekdays: weekdays.filter(({ box }) => box.checked).map(({ token }) => token),
      monthlyMode: monthlyMode.value as RepeatRuleForm["monthlyMode"],
      monthDay: numberIn(monthDay) ?? "",
      ordinal: ordinal.value,
      ordinalWeekday: ordinalWeekday.value,
    };
  }

  /** Shows what belongs to the chosen kind of rule. */
  function arrange(): void {
    const form = read();
    // Presets and custom rules both boil down to a frequency here, so most of the conditions below
    // needn't tell them apart.
    const frequency = frequencyOf(form);
    const isCustom = form.preset === "custom";
    const isMonthly = frequency === "monthly";
    const mode = monthlyModeOf(form);
    rows.interval.hidden = !isCustom;
    rows.frequency.hidden = !isCustom;
    // The Monday to Friday preset is weekly as well, but its days are fixed, so it offers no
    // checkboxes.
    rows.weekdays.hidden = frequency !== "weekly" || form.preset === "weekdays";
    // Both monthly presets already settle the mode; only a custom monthly rule has to ask for it.
    rows.monthlyMode.hidden = !isMonthly || !isCustom;
    rows.monthDay.hidden = !isMonthly || mode !== "monthDay";
    rows.ordinal.hidden = !isMonthly || mode !== "ordinal";
    // Place and weekday make sense only as a pair, such as "Last" with Friday.
    rows.ordinalWeekday.hidden = rows.ordinal.hidden;
    rows.endDate.hidden = form.endType !== "date";
    rows.endCount.hidden = form.endType !== "count";
  }

  /** A last day that nobody can read would be the first one, and the task never came back. */
  function reportDates(): boolean {
    // The last day counts only while its row is in use; otherwise a hidden, emptied field would
    // block saving for no visible reason.
    const dates = endType.value === "date" ? [start, endDate] : [start];
    // Without repetition no date matters. The check stops at the first date that fails, so only
    // that field reports a problem.
    return preset.value === "none" || dates.every((date) => date.reportValidity());
  }

  return { element, read, reportDates, focus: () => preset.focus() };
}

/**
 * The bounds here belong to the input field; wholeNumber clamps the value again when the rule is
 * made.
 */
function count(value: number | string, max: number) {
  const field = createNumberInput({ min: 1, max }, { class: "kit-input" });
  field.value = String(value);
  return field;
}

/**
 * Gives the control a fresh id, replacing one it may have had, so that the label names it.
 */
function row(label: string, control: HTMLElement): HTMLElement {
  control.id = uniqueElementId("recurrence");
  return buildElement(
    "div",
    { class: "recurrence-row" },
    buildElement("label", { for: control.id, text: label }),
    control,
  );
}

/**
 * A label can name only one control, so the set of checkboxes becomes a group named by the text's
 * id.
 */
function groupRow(label: string, chips: readonly HTMLElement[]): HTMLElement {
  const id = uniqueElementId("recurrence");
  return buildElement(
    "div",
    { class: "recurrence-row", role: "group", "aria-labelledby": id },
    buildElement("span", { id, text: label }),
    buildElement("div", { class: "recurrence-weekdays" }, chips),
  );
}

function createHistory(history: readonly RepeatCompletion[], repeat: unknown): HTMLElement {
  const section = buildElement("section", { class: "recurrence-history" });
  section.append(buildElement("h3", { text: "Recent completions" }));
  // Relies on the newest entry coming first; the list below also keeps its first entries for that
  // reason.
  const latest = history[0];
  if (!latest) {
    section.append(buildElement("p", { text: "No completion history yet." }));
    return section;
  }
  const settings = getSettings().general;
  // The list may hold fewer entries than the rule has counted, so the larger number wins: 3
  // entries and a stored count of 7 show 7. Without a readable rule the stored count is 0.
  const count = Math.max(history.length, wholeNumber(parseRepeatRuleValue(repeat)?.["count"], 0, 0, 1_000_000));
  section.append(
    buildElement("p", {
      text: `Completed: ${count}. Last completed: ${formatDateTime(latest.completedAt, settings)}.`,
    }),
    buildElement(
      "ul",
      { class: "recurrence-completions", tabindex: "0", "aria-label": "Recent completions" },
      history
        .slice(0, SHOWN_COMPLETIONS)
        .map(({ due, completedAt }) =>
          buildElement("li", { text: `${due} -> ${formatDateTime(completedAt, settings)}` }),
        ),
    ),
  );
  return section;
}
