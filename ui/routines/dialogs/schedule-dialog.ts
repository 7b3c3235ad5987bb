/*
 * Builds a modal for a habit's schedule, target and status, and resolves with all three together,
 * or with null when cancelled. The given schedule fills the controls, and showFields reveals those
 * that belong to the chosen kind and status. On submit, readSchedule gathers a plain record from
 * the controls, normalizeHabitSchedule judges it, and errors are matched back to fields by name.
 * The result then goes to the caller's save, and the promise resolves once the shell has closed.
 * shownLifecycle is shared with the code that edits habits, so both agree on the status the dialog
 * opened with.
 */
import { DateInput } from "../../editor/properties/controls/date-input";
import { buildElement } from "../../kit/build-element";
import { createButton, createSelect } from "../../kit/controls";
import { createModalShell } from "../../kit/modal-shell";
import { createNumberInput, numberIn } from "../../kit/number-input";
import { MAX_HABIT_INTERVAL_DAYS } from "../../records/routines/constants";
import { type DateKey, WEEKDAY_TOKENS } from "../../records/routines/date-keys";
import { normalizeHabitSchedule, parseHabitSchedule } from "../../records/routines/habit-schedule";
import { WEEKDAY_LABELS } from "../../records/routines/habit-schedule-text";
import { habitTargetFromFields, normalizeHabitTarget } from "../../records/routines/habit-target";
import { defaultHabitSchedule } from "../../records/routines/new-habit";
import type { HabitLifecycle, HabitSchedule, HabitScheduleKind, HabitTarget } from "../../records/routines/types";
import type { NoteMeta } from "../../vault/index/records";
import { habitLegacyScheduleNotice } from "../habits/labels";
import { createDialogField, createInput, tellErrors } from "./dialog-field";
import { createTargetFields } from "./target-fields";
import "./habit-dialogs.css";

export interface HabitScheduleDialogOptions {
  /** The habit's record; without one the dialog is for a habit that comes to be. */
  readonly habit?: Partial<NoteMeta>;
  /**
   * Parsed before use. What cannot be parsed gives way to a default schedule made from the habit's
   * due date and time zone.
   */
  readonly schedule?: unknown;
  readonly target?: unknown;
  readonly title: string;
  /** True unless given. */
  readonly allowArchive?: boolean;
  readonly saveText?: string;
  /** Writes the answer. The dialog closes after that, and keeps everything when it fails. */
  readonly save?: (result: HabitScheduleDialogResult) => Promise<unknown>;
}

export interface HabitScheduleDialogResult {
  readonly schedule: HabitSchedule;
  readonly target: HabitTarget;
  /**
   * The date repeats the one in the schedule. It is null for a paused habit only if it already
   * rested without an end.
   */
  readonly lifecycle: { readonly status: HabitLifecycle; readonly pausedUntil: DateKey | null };
  /** The person agreed that a rule from before schedules goes. */
  readonly replaceLegacy: boolean;
}

/**
 * The first of each pair decides which fields are shown and which record readSchedule builds.
 */
const KINDS: readonly (readonly [HabitScheduleKind, string])[] = [
  ["daily", "Every day"],
  ["weekdays", "On days of the week"],
  ["interval", "Every few days"],
  ["timesPerWeek", "Some times a week"],
  ["monthDays", "On days of the month"],
];

/** Edits when a habit is due, what it has to reach and whether it rests. Null when cancelled. */
export function showHabitScheduleDialog(
  options: HabitScheduleDialogOptions,
): Promise<HabitScheduleDialogResult | null> {
  const { habit = {}, allowArchive = true, saveText = "Save" } = options;
  const before =
    parseHabitSchedule(options.schedule) ?? defaultHabitSchedule({ date: habit.due, timezone: habit.habitTimezone });
  const target = normalizeHabitTarget(options.target).target ?? habitTargetFromFields(habit);
  return new Promise((resolve) => {
    const shell = createModalShell({ testIdPrefix: "habit-schedule", onCancel: () => resolve(null) });
    shell.card.classList.add("auth-modal-card--growing", "habit-dialog");
    shell.titleEl.textContent = options.title;

    const kind = createSelect({ choices: KINDS, value: before.kind });
    // One date field serves every kind, though an interval keeps its first day under another name.
    // readSchedule makes the same distinction on the way out.
    const start = new DateInput({
      value: before.kind === "interval" ? before.anchorDate : before.start,
    });
    // Each control below takes its value from the old schedule if the kind matches, and otherwise
    // a usable starting value, so that switching the kind does not begin with empty fields.
    const weekdays = createChoices(
      WEEKDAY_TOKENS.map((token) => [token, WEEKDAY_LABELS[token]]),
      before.kind === "weekdays" ? before.weekdays : WEEKDAY_TOKENS.slice(0, 5),
    );
    const everyDays = createNumberInput(
      { value: before.kind === "interval" ? before.everyDays : 2, min: 1, max: MAX_HABIT_INTERVAL_DAYS, step: 1 },
      { class: "kit-input" },
    );
    const count = createNumberInput(
      { value: before.kind === "timesPerWeek" ? before.count : 3, min: 1, max: 7, step: 1 },
      { class: "kit-input" },
    );
    const weekStart = createSelect({
      choices: WEEKDAY_TOKENS.map((token) => [token, WEEKDAY_LABELS[token]]),
      value: before.kind === "timesPerWeek" ? before.weekStart : "MO",
    });
    // The day comes from the start date: "2024-03-05" gives "05", then 5, then "5", which matches
    // a button's value. An empty date gives 0 and so falls back to "1".
    const monthDays = createChoices(
      Array.from({ length: 31 }, (_, index) => [String(index + 1), String(index + 1)]),
      before.kind === "monthDays" ? before.monthDays.map(String) : [String(Number(start.value.slice(8)) || 1)],
    );
    const timezone = createInput("text", before.timezone, { spellcheck: "false" });
    // Kept as the opening state, because readPause has to know later whether the habit was resting
    // already.
    const lifecycle = shownLifecycle(habit, before, allowArchive);
    const status = createSelect({
      choices: [
        ["active", "Active"],
        ["paused", "Paused"],
        ...(allowArchive ? [["archived", "Archived"] as const] : []),
      ],
      value: lifecycle,
    });
    const pausedUntil = new DateInput({ value: before.pausedUntil ?? "" });
    const targetFields = createTargetFields(target, "Choose a valid target mode.", "Fix the target fields.");

    // These keys are also used by showFields, which looks fields up by name.
    const fields = {
      start: createDialogField("Start date", start.element),
      weekdays: createDialogField("Weekdays", weekdays.element),
      everyDays: createDialogField("Every how many days", everyDays),
      count: createDialogField("Times per week", count),
      weekStart: createDialogField("Week starts on", weekStart),
      monthDays: createDialogField(
        "Days of the month",
        monthDays.element,
        "A shorter month passes over its missing days.",
      ),
      timezone: createDialogField("Time zone", timezone, "Its calendar tells when a day of this habit begins."),
      pausedUntil: createDialogField("Pause until", pausedUntil.element, "That day is still part of the pause."),
    };
    // An empty text means there is no old rule to replace. Otherwise the box below has to be
    // ticked before saving is possible.
    const notice = habitLegacyScheduleNotice(habit);
    const replace = buildElement("input", { type: "checkbox", onChange: showFields });
    const message = buildElement("p", { class: "quimbel-dialog-status", role: "status" });
    const save = createButton({ label: saveText, kind: "primary", onClick: submit });
    const row = (...elements: HTMLElement[]) => buildElement("div", { class: "habit-dialog-row" }, elements);

    shell.body.append(
      ...(notice === ""
        ? []
        : [
            buildElement(
              "div",
              { class: "kit-notice kit-notice--warning habit-dialog-legacy" },
              buildElement("p", { text: notice }),
              buildElement(
                "label",
                { class: "kit-check" },
                replace,
                buildElement("span", { text: "Replace it with the schedule below" }),
              ),
            ),
          ]),
      row(createDialogField("Schedule", kind).element, fields.start.element),
      fields.weekdays.element,
      fields.everyDays.element,
      row(fields.count.element, fields.weekStart.element),
      fields.monthDays.element,
      targetFields.element,
      row(createDialogField("Status", status).element, fields.pausedUntil.element),
      fields.timezone.element,
      message,
    );
    shell.footer.append(createButton({ label: "Cancel", onClick: () => shell.cancel() }), save);
    shell.card.addEventListener("keydown", (event) => {
      const isField = event.target instanceof HTMLInputElement && event.target.type !== "checkbox";
      if (event.key !== "Enter" || event.isComposing || !isField) return;
      // Or the key would press the button that the focus goes back to, which opens this dialog again.
      event.preventDefault();
      // The key does not pass through the button, so its disabled state has to be checked here.
      if (!save.disabled) submit();
    });
    for (const select of [kind, status]) select.addEventListener("change", showFields);
    showFields();
    kind.focus();

    // Fields are hidden, not reset, so what was typed for one kind is still there when the person
    // switches back. The start date and the time zone belong to every kind and stay visible.
    function showFields(): void {
      const shown: Partial<Record<keyof typeof fields, boolean>> = {
        weekdays: kind.value === "weekdays",
        everyDays: kind.value === "interval",
        count: kind.value === "timesPerWeek",
        weekStart: kind.value === "timesPerWeek",
        monthDays: kind.value === "monthDays",
        pausedUntil: status.value === "paused",
      };
      for (const [name, isShown] of Object.entries(shown)) {
        fields[name as keyof typeof fields].element.hidden = !isShown;
      }
      // Both fields of this row go together, so the row is hidden as well. It exists only after
      // the body has been filled, which is why the first call comes after that.
      fields.count.element.parentElement!.hidden = kind.value !== "timesPerWeek";
      save.disabled = notice !== "" && !replace.checked;
    }

    /** A new pause needs an end, so an empty text stays one and is refused. A habit that rests without one may go on. */
    function readPause(): string | null {
      const restsAlready = lifecycle === "paused" && before.pausedUntil === null;
      // For a habit that is active or archived the result is null, even if the hidden field still
      // holds a date. A paused habit that had an end gives an empty text once the date is removed,
      // and that is not taken as a pause without end.
      return status.value !== "paused" || (restsAlready && pausedUntil.value === "") ? null : pausedUntil.value;
    }

    function readSchedule(): Readonly<Record<string, unknown>> {
      // No control edits these two, so they are carried over from the old schedule; otherwise
      // saving would drop them.
      const { pausedFrom, earlierPauses } = before;
      const head = {
        version: 1,
        kind: kind.value,
        timezone: timezone.value.trim(),
        pausedUntil: readPause(),
        pausedFrom,
        earlierPauses,
      };
      // Only the chosen kind's own values are added, so leftovers in hidden fields never reach the
      // schedule. Every 3 days from 2024-03-01 becomes an anchorDate of that day and everyDays of
      // 3.
      switch (kind.value as HabitScheduleKind) {
        case "daily":
          return { ...head, start: start.value };
        case "weekdays":
          return { ...head, start: start.value, weekdays: weekdays.read() };
        case "interval":
          return { ...head, anchorDate: start.value, everyDays: numberIn(everyDays) };
        case "timesPerWeek":
          return { ...head, start: start.value, count: numberIn(count), weekStart: weekStart.value };
        case "monthDays":
          return { ...head, start: start.value, monthDays: monthDays.read() };
      }
    }

    function submit(): void {
      // Messages from an earlier try are cleared first, so a corrected field does not keep its
      // error.
      for (const field of Object.values(fields)) field.tell("");
      targetFields.clearErrors();
      message.textContent = "";
      if (notice !== "" && !replace.checked) {
        message.textContent = "Confirm replacement before saving a new habit schedule.";
        replace.focus();
        return;
      }
      const { schedule, errors } = normalizeHabitSchedule(readSchedule());
      if (!schedule) {
        // Names are searched for in the error texts with case respected, so "start" does not match
        // "weekStart". The date field is listed under both names it can have. The order matters,
        // as the first match gets the focus.
        const isTold = tellErrors(errors, [
          ["start", fields.start, "Enter a valid date."],
          ["anchorDate", fields.start, "Enter a valid date."],
          ["weekdays", fields.weekdays, "Choose at least one weekday."],
          ["everyDays", fields.everyDays, `Enter a whole number from 1 to ${MAX_HABIT_INTERVAL_DAYS}.`],
          ["count", fields.count, "Enter a whole number from 1 to 7."],
          ["weekStart", fields.weekStart, "Choose a valid week start."],
          ["monthDays", fields.monthDays, "Choose at least one valid month day."],
          ["pausedUntil", fields.pausedUntil, "Enter a valid pause date."],
          ["timezone", fields.timezone, "Enter a time zone such as Europe/Berlin."],
        ]);
        // Errors that name none of the listed fields would otherwise go unseen.
        if (!isTold) message.textContent = "Fix the schedule fields.";
        return;
      }
      const read = targetFields.read();
      if (!read.target) {
        message.textContent = read.problem;
        return;
      }
      // Built from the normalized schedule, not from the controls, so the pause date is the same
      // in both places.
      const result = {
        schedule,
        target: read.target,
        lifecycle: { status: status.value as HabitLifecycle, pausedUntil: schedule.pausedUntil },
        replaceLegacy: notice !== "" && replace.checked,
      };
      // Without a save function the shell is given undefined, as there is nothing to write before
      // closing.
      const isSaved = shell.closeAfter(options.save && (() => options.save!(result)));
      // When the shell does not close, nothing is resolved and the dialog waits for another try or
      // a cancel.
      void isSaved.then((isClosed) => isClosed && resolve(result));
    }
  });
}

/** What the dialog shows of whether a habit rests. */
export function shownLifecycle(
  { habitLifecycle, status }: Partial<NoteMeta>,
  schedule: HabitSchedule | null,
  allowArchive = true,
): HabitLifecycle {
  // The habit's own lifecycle outranks its general status, which counts only when the former is
  // missing.
  const lifecycle = habitLifecycle ?? status;
  if (lifecycle === "archived" && allowArchive) return "archived";
  // A pause date in the schedule is enough to show "paused", even if the record says "active". An
  // archived habit also ends up here when archiving is not offered, and shows as "active" if it
  // has no such date.
  return lifecycle === "paused" || (schedule?.pausedUntil ?? null) !== null ? "paused" : "active";
}

/** Small buttons of which any number can be on. */
function createChoices(choices: readonly (readonly [string, string])[], chosen: readonly string[]) {
  // The pressed attribute is the only place where a choice is kept: clicks flip it and read looks
  // at it. A chosen value that is not among the choices gets no button and is lost.
  const buttons = choices.map(([value, label]) =>
    buildElement("button", {
      type: "button",
      class: "habit-dialog-choice",
      value,
      text: label,
      "aria-pressed": String(chosen.includes(value)),
      onClick: ({ currentTarget }: MouseEvent) => {
        const button = currentTarget as HTMLElement;
        button.setAttribute("aria-pressed", String(button.getAttribute("aria-pressed") !== "true"));
      },
    }),
  );
  return {
    element: buildElement("div", { class: "habit-dialog-choices" }, buttons),
    // Gives the values in the order of the buttons, not of the clicks, and as texts: pressing 15
    // and then 1 reads as "1", "15".
    read: () => buttons.filter((button) => button.getAttribute("aria-pressed") === "true").map(({ value }) => value),
  };
}
