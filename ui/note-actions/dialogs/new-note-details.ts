/*
 * Supplies the parts of the new-note dialog that belong to tasks, habits and drawings. The caller
 * places the sections, calls showFor when the type changes, and asks reportValidity and read for
 * the type that is chosen. Rows stay in place once built, so what was entered for a task is still
 * there after a look at another type. Each set of rows keeps its state in closures and gives it
 * out through read as a partial result.
 */
import { DateInput } from "../../editor/properties/controls/date-input";
import { showRecurrenceDialog } from "../../editor/properties/repeat-dialog";
import { summarizeRepeatRule } from "../../editor/properties/repeat-rule";
import { buildElement } from "../../kit/build-element";
import { createButton } from "../../kit/controls";
import { BUILTIN_PROPERTY_FIELDS, DEFAULT_PRIORITY } from "../../note/types/builtins";
import { isDateKey } from "../../records/routines/date-keys";
import { habitScheduleSummary } from "../../records/routines/habit-schedule-text";
import { habitTargetToFields } from "../../records/routines/habit-target";
import { defaultHabitSchedule } from "../../records/routines/new-habit";
import type { TaskRepeatRule } from "../../records/routines/types";
import type { HabitPlan, QuickNoteOptions, QuickNoteResult } from "./new-note-request";
import { createRow, createSection } from "./new-note-rows";

/** What a type asks for beside its properties. */
export interface TypeDetails {
  readonly elements: readonly HTMLElement[];
  showFor(type: string): void;
  /** False when something is only half filled in, which is told where it stands. */
  reportValidity(type: string): boolean;
  /**
   * Gives the answers of this type alone. What was entered for another type stays behind, and a
   * type without rows gives an empty object.
   */
  read(type: string): Partial<QuickNoteResult>;
}

interface DetailPorts {
  readonly focusTitle: () => void;
  readonly hasTitle: () => boolean;
  readonly suggestTitle: (title: string) => void;
  readonly editHabitSchedule: QuickNoteOptions["editHabitSchedule"];
  /** What the note gets from the list in which it is made: the day of a calendar, the priority of a group. */
  readonly given: Readonly<Record<string, unknown>>;
}

/** The rows for tasks, habits and drawings. Each is built when its type is first chosen: most notes need none. */
export function createTypeDetails(ports: DetailPorts): TypeDetails {
  let task: ReturnType<typeof createTaskRows> | undefined;
  let habit: ReturnType<typeof createHabitRow> | undefined;
  let drawing: ReturnType<typeof createDrawingRow> | undefined;
  // The empty sections exist from the start so that elements can be placed once; rows are appended
  // to them later.
  const sections = {
    task: createSection("Task details", []).element,
    habit: createSection("Habit details", []).element,
    drawing: createSection("Import", []).element,
  };
  return {
    elements: Object.values(sections),
    showFor(type) {
      for (const [own, section] of Object.entries(sections)) section.hidden = type !== own;
      if (type === "task" && !task) {
        task = createTaskRows(ports);
        sections.task.append(...task.rows);
      } else if (type === "habit" && !habit) {
        habit = createHabitRow(ports);
        sections.habit.append(habit.row);
      } else if (type === "habit") habit?.reset();
      else if (type === "drawing" && !drawing) {
        drawing = createDrawingRow(ports);
        sections.drawing.append(...drawing.rows);
      }
    },
    // Only a task can be half filled in, through its day. Rows that were never built count as
    // valid.
    reportValidity: (type) => type !== "task" || !task || task.due.reportValidity(),
    read(type) {
      const shown = type === "task" ? task : type === "habit" ? habit : type === "drawing" ? drawing : undefined;
      return shown?.read() ?? {};
    },
  };
}

function createTaskRows({ focusTitle, given }: DetailPorts) {
  const { options = [], optionLabels = {} } = BUILTIN_PROPERTY_FIELDS["priority"]!;
  const priority = buildElement(
    "select",
    { class: "kit-input", "aria-label": "Priority" },
    options
      .filter((value) => value !== "")
      .map((value) => buildElement("option", { value, text: optionLabels[value] ?? value })),
  );
  // A priority that isn't among the options falls back to the default. Setting the value by script
  // fires no change event, so isChosen stays false and read leaves this priority out.
  priority.value = options.includes(String(given["priority"])) ? String(given["priority"]) : DEFAULT_PRIORITY;
  // What nobody touched is left to the template.
  let isChosen = false;
  priority.addEventListener("change", () => {
    isChosen = true;
  });
  // A given day counts only as a valid date key; anything else starts the field empty.
  const givenDay = typeof given["due"] === "string" && isDateKey(given["due"]) ? given["due"] : "";
  const due = new DateInput({ value: givenDay, attributes: { "aria-label": "Due" } });
  let rule: TaskRepeatRule | null = null;
  const repeat = createButton({
    label: summarizeRepeatRule(null),
    attributes: { "aria-haspopup": "dialog" },
    onClick: async () => {
      const answer = await showRecurrenceDialog({ repeat: rule, due: due.value, history: [] });
      // Undefined leaves rule and day as they were, whereas null is an answer and takes the
      // repetition away.
      if (answer !== undefined) {
        // Without a day, the task would come up on none until it is done for the first time.
        if (answer && (due.value === "" || due.value === rule?.start)) due.value = answer.start;
        // Must follow the comparison above, which needs the former rule. If the day still equals
        // the old start, it moves along with the new one; a day that was set by hand to something
        // else stays.
        rule = answer;
        repeat.textContent = summarizeRepeatRule(rule);
      }
      focusTitle();
    },
  });
  return {
    due,
    rows: [createRow("Priority", priority), createRow("Due", due.element), createRow("Repeat", repeat)],
    // With a given day that was cleared, due is an empty string and still part of the result. With
    // no day given and none entered, the key is missing.
    read: (): Partial<QuickNoteResult> => ({
      ...(isChosen && { priority: priority.value }),
      // An empty one says that the day was taken away.
      ...((due.value || givenDay) && { due: due.value }),
      ...(rule !== null && { repeat: rule }),
    }),
  };
}

/**
 * Holds one plan, which starts as the default and is replaced as a whole by the answer of the
 * schedule editor. Without such an editor the button is hidden and the default stands.
 */
function createHabitRow({ focusTitle, editHabitSchedule }: DetailPorts) {
  let plan = everyDay();
  let isChosen = false;
  const summary = buildElement("span", { class: "quick-note-summary" });
  const change = createButton({
    label: "Change…",
    small: true,
    attributes: { "aria-haspopup": "dialog" },
    onClick: async () => {
      const request = { ...plan, title: "New habit schedule", saveLabel: "Apply" };
      const chosen = await editHabitSchedule?.(request);
      // A dismissed dialog gives nothing, so the plan and isChosen stay as they are.
      if (chosen) {
        plan = chosen;
        isChosen = true;
        show();
      }
      focusTitle();
    },
  });
  change.hidden = !editHabitSchedule;
  const show = () => {
    summary.textContent = habitScheduleSummary(plan.schedule);
  };
  show();
  return {
    row: createRow("Schedule", buildElement("div", { class: "quick-note-schedule" }, summary, change)),
    // Runs when the habit type is shown again after its row was built. It renews the default plan,
    // but must not overwrite one that somebody chose.
    reset() {
      if (isChosen) return;
      plan = everyDay();
      show();
    },
    // Unlike the priority of a task, the schedule is returned even when nobody touched it.
    read: (): Partial<QuickNoteResult> => ({
      status: "active",
      habitSchedule: plan.schedule,
      ...habitTargetToFields(plan.target),
    }),
  };
}

const everyDay = (): HabitPlan => ({
  schedule: defaultHabitSchedule(),
  target: { mode: "doneOnly", quantity: null, unit: "" },
});

function createDrawingRow({ hasTitle, suggestTitle }: DetailPorts) {
  let scene: unknown;
  // The file chosen last. Reading takes time, so each read compares itself with this before it
  // changes anything, and a slow first file can't replace the second.
  let newest: File | null = null;
  const problem = buildElement("p", { class: "quick-note-problem", role: "alert", hidden: true });
  const input = buildElement("input", {
    type: "file",
    class: "kit-input quick-note-file",
    accept: ".excalidraw,.json,application/json",
    "aria-label": "Drawing file",
    onChange: async () => {
      const file = input.files?.[0] ?? null;
      newest = file;
      // Dropped before the new file is read, so a failed or cancelled choice leaves no scene of
      // the former file behind.
      scene = undefined;
      problem.hidden = true;
      if (!file) return;
      try {
        const read: unknown = JSON.parse(await file.text());
        if (newest !== file) return;
        // Valid JSON such as 5 or null is no drawing either; throwing leads it to the same message
        // as text that can't be parsed.
        if (typeof read !== "object" || read === null) throw new TypeError("A drawing is a record.");
        scene = read;
        // A title that was already typed is kept. Otherwise "plan.excalidraw" suggests "plan".
        if (!hasTitle()) suggestTitle(file.name.replace(/\.excalidraw$/i, ""));
      } catch {
        // The failure of an older file must not clear the input or show a problem for the newer
        // one.
        if (newest !== file) return;
        // With the input emptied, choosing the same file again after mending it counts as a change
        // and is read anew.
        input.value = "";
        problem.textContent = `“${file.name}” is no drawing that can be read.`;
        problem.hidden = false;
      }
    },
  });
  return {
    rows: [createRow("Drawing file", input), problem],
    read: (): Partial<QuickNoteResult> => (scene === undefined ? {} : { scene }),
  };
}
