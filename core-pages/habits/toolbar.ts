/*
 * Builds the controls above the habits, passes what is done with them to the ports, and shows the
 * state that comes back through update. Filtering, sorting and selecting happen behind the ports.
 * Kept here are only whether the filter controls are open and which group options were last drawn.
 * The search box and the three filter selects hold their own values: update reads the filter for
 * the tabs and the narrowed mark, but doesn't write it back to them.
 */
import { buildElement, uniqueElementId } from "../../ui/kit/build-element";
import { createButton, createIconButton, createSelect } from "../../ui/kit/controls";
import type { DateKey } from "../../ui/records/routines/date-keys";
import { longDate } from "./day-cells";
import type { HabitField, HabitFilter } from "./habit-list";

export interface ToolbarPorts {
  /**
   * Gets only the part that changed, such as { tab } or { query }, so the receiver has to merge it
   * into the rest.
   */
  setFilter(change: Partial<HabitFilter>): void;
  setGroup(key: string): void;
  /**
   * The anchor is the sort button, for a popover to open beside.
   */
  sort(anchor: HTMLElement): void;
  /** Null for whoever may only read. */
  readonly addHabit: (() => void) | null;
  addProperty(): void;
  toggleSelecting(): void;
  toggleAll(): void;
}

export interface ToolbarState {
  readonly today: DateKey;
  readonly goals: { readonly completed: number; readonly total: number };
  readonly filter: HabitFilter;
  readonly groupOptions: readonly HabitField[];
  readonly group: string;
  /**
   * How many levels are in force. Zero means the manual order.
   */
  readonly sortLevels: number;
  readonly isSelecting: boolean;
  /** There are habits in view, and none is being written. */
  readonly canEdit: boolean;
  readonly hasHabits: boolean;
  readonly areAllExpanded: boolean;
}

type Choices = readonly (readonly [string, string])[];

/**
 * Each pair is the value given to setFilter and the label shown for it. In all three lists "all"
 * stands for no narrowing, and update compares with that very word.
 */
const CADENCES: Choices = [
  ["all", "Any schedule"],
  ["daily", "Daily"],
  ["weekdays", "Weekdays"],
  ["interval", "Every few days"],
  ["timesPerWeek", "Times per week"],
  ["monthDays", "Monthly"],
  ["unscheduled", "Unscheduled"],
];
const STATES: Choices = [
  ["all", "Any state"],
  ["due", "Due"],
  ["completed", "Done today"],
  ["partial", "Partly done"],
  ["skipped", "Skipped"],
  ["missed", "Missed lately"],
  ["unknown", "Unknown"],
];
const PAUSED: Choices = [
  ["all", "Paused too"],
  ["hide", "Hide paused"],
  ["only", "Only paused"],
];

/** What stands above the habits: the day, its goals, and what is shown of them. It is built once. */
export class HabitsToolbar {
  readonly element: HTMLElement;
  private readonly date = buildElement("p", { class: "habits-date" });
  /**
   * As an image it is read out as one thing, by the label that update sets, and not as its
   * separate texts.
   */
  private readonly goals = buildElement("div", { class: "habits-goals", role: "img" });
  private readonly tabs: readonly HTMLButtonElement[];
  private readonly group: HTMLSelectElement;
  private readonly sort: HTMLButtonElement;
  private readonly addProperty: HTMLButtonElement;
  private readonly selecting: HTMLButtonElement;
  private readonly all: HTMLButtonElement;
  private readonly controls: HTMLElement;
  private readonly arranging: HTMLButtonElement;
  private isArranging = false;
  /**
   * The group options last drawn, as JSON, by which update tells whether they have changed.
   */
  private groupSignature = "";

  /**
   * The ports are looked up at each click, except addHabit: it is read once here, and null leaves
   * out the New button for as long as this toolbar lives.
   */
  constructor(ports: ToolbarPorts) {
    this.tabs = (["active", "archived"] as const).map((tab) =>
      buildElement("button", {
        type: "button",
        role: "tab",
        text: tab === "active" ? "Active" : "Archived",
        value: tab,
        onClick: () => ports.setFilter({ tab }),
      }),
    );
    // Starts without choices, which come with the first update.
    this.group = createSelect({ label: "Group habits by", choices: [], onChoose: (key) => ports.setGroup(key) });
    this.sort = createButton({
      label: "Sort",
      icon: "sort",
      // The button can name itself here because the handler runs only on a click, after the field
      // is set.
      onClick: () => ports.sort(this.sort),
      attributes: { "aria-haspopup": "dialog" },
    });
    this.addProperty = createIconButton({ label: "Add property", icon: "tag", onClick: () => ports.addProperty() });
    this.selecting = createIconButton({
      label: "Select habits",
      icon: "tasks",
      pressed: false,
      onClick: () => ports.toggleSelecting(),
    });
    this.all = createIconButton({ label: "Expand all", icon: "chevron-down", onClick: () => ports.toggleAll() });
    const search = buildElement("input", {
      type: "search",
      class: "kit-input habits-search",
      placeholder: "Search habits",
      "aria-label": "Search habits",
      onInput: () => ports.setFilter({ query: search.value }),
    });
    this.controls = buildElement(
      "div",
      { class: "habits-controls", id: uniqueElementId("habits-controls") },
      search,
      createSelect({
        label: "Filter by cadence",
        choices: CADENCES,
        onChoose: (cadence) => ports.setFilter({ cadence }),
      }),
      createSelect({
        label: "Filter by due or completion status",
        choices: STATES,
        onChoose: (status) => ports.setFilter({ status }),
      }),
      createSelect({
        label: "Filter paused habits",
        choices: PAUSED,
        onChoose: (paused) => ports.setFilter({ paused }),
      }),
      buildElement("label", { class: "habits-group" }, buildElement("span", { text: "Group by" }), this.group),
      this.sort,
    );
    this.arranging = createIconButton({
      label: "Search, filter and sort",
      icon: "filter",
      onClick: () => this.arrange(!this.isArranging),
      attributes: { "aria-controls": this.controls.id },
    });
    // Brings the panel and its button into the closed state together. Both must exist by now.
    this.arrange(false);
    this.element = buildElement(
      "div",
      { class: "habits-top" },
      buildElement(
        "header",
        { class: "kit-page-header" },
        buildElement("div", { class: "kit-page-title" }, buildElement("h1", { text: "Habits" }), this.date),
        this.goals,
        buildElement(
          "div",
          { class: "habits-actions" },
          buildElement(
            "div",
            { class: "kit-segmented", role: "tablist", "aria-label": "Habit archive filter" },
            this.tabs,
          ),
          buildElement("div", { class: "kit-toolbar" }, this.arranging, this.addProperty, this.selecting, this.all),
          ports.addHabit && createButton({ label: "New", icon: "add", onClick: ports.addHabit }),
        ),
      ),
      this.controls,
    );
  }

  /**
   * Takes the whole state and overwrites what was shown, so a second call with the same state
   * changes nothing to the eye.
   */
  update(state: ToolbarState): void {
    const { completed, total } = state.goals;
    this.date.textContent = longDate(state.today);
    const progress = buildElement("div", { class: "kit-progress" });
    // The share done, from 0 to 1: 3 of 4 gives 0.75. Without goals it is 0, as 0 / 0 would give
    // NaN.
    progress.style.setProperty("--progress", String(total > 0 ? completed / total : 0));
    this.goals.replaceChildren(
      buildElement("strong", { text: `${completed}/${total}` }),
      buildElement("span", { text: "Goals" }),
      progress,
    );
    this.goals.setAttribute("aria-label", `${completed} of ${total} current habit goals complete`);
    // Of 5 goals, 0 done is "none", 2 is "partial" and 5 is "complete". The check on total keeps 0
    // of 0 from counting as complete.
    this.goals.dataset["state"] = total > 0 && completed >= total ? "complete" : completed > 0 ? "partial" : "none";
    this.goals.hidden = total === 0;
    for (const tab of this.tabs) {
      tab.setAttribute("aria-selected", String(tab.value === state.filter.tab));
    }
    this.arranging.hidden = !state.hasHabits;
    // The tab is left out of this, and a query of nothing but spaces doesn't count as narrowing.
    // One select on anything but "all" is enough.
    const { query, cadence, status, paused } = state.filter;
    // Closed, it still tells that not all habits are there.
    const isNarrowed = query.trim() !== "" || [cadence, status, paused].some((choice) => choice !== "all");
    this.arranging.classList.toggle("habits-narrowed", isNarrowed);
    // Covers keys, labels and their order, so a renamed field redraws the options too, while an
    // unchanged list leaves the select's options in place.
    const signature = JSON.stringify(state.groupOptions);
    if (signature !== this.groupSignature) {
      this.groupSignature = signature;
      this.group.replaceChildren(
        ...state.groupOptions.map(({ key, label }) => buildElement("option", { value: key, text: label })),
      );
    }
    // Has to follow the options, since a select can only take a value that one of them has.
    this.group.value = state.group;
    const sorted = state.sortLevels > 0 ? `Sort (${state.sortLevels})` : "Sort: Manual order";
    // Only the text of the first span changes, which leaves the rest of the button alone. The
    // button must contain a span, or this throws.
    this.sort.querySelector("span")!.textContent = sorted;
    this.sort.setAttribute("aria-label", "Configure habit sorting");
    // Without habits to edit, or while one is being written, these three can't be clicked.
    this.addProperty.disabled = !state.canEdit;
    this.selecting.disabled = !state.canEdit;
    this.all.disabled = !state.canEdit;
    this.selecting.setAttribute("aria-pressed", String(state.isSelecting));
    name(this.selecting, state.isSelecting ? "Cancel selection" : "Select habits");
    name(this.all, state.areAllExpanded ? "Collapse all" : "Expand all");
    this.all.classList.toggle("habits-collapse", state.areAllExpanded);
  }

  /** Most people have a handful of habits, which they see without all that. */
  private arrange(isArranging: boolean): void {
    // The flag, the panel and aria-expanded change only here, so that they can't drift apart.
    this.isArranging = isArranging;
    this.controls.hidden = !isArranging;
    this.arranging.setAttribute("aria-expanded", String(isArranging));
  }
}

/**
 * Gives the spoken name and the tooltip the same words when a button's meaning changes with the
 * state.
 */
function name(button: HTMLElement, label: string): void {
  button.setAttribute("aria-label", label);
  button.dataset["tooltip"] = label;
}
