/*
 * Draws the header, a notice about unusable routines and one card for each routine. Nothing here
 * changes a routine itself: buttons and menu entries call back into the options, and the page that
 * drew the list does the work. What a card shows is fixed when it is built, but for the automation
 * label and the last run, which follow the jobs until the signal aborts.
 */
import { countOf } from "../../shared/count-of";
import type { ImportRoutine } from "../../ui/import/routines/routine";
import type { ImportRoutineDiagnostic } from "../../ui/import/routines/routine-document";
import type { ImportRoutineJobsController } from "../../ui/import-jobs/jobs-controller";
import { buildElement } from "../../ui/kit/build-element";
import { createButton, createEmptyState, createIconButton } from "../../ui/kit/controls";
import { openMenu } from "../../ui/kit/menu";
import { automationLabel, createAutomationControls } from "./automation";
import type { LastRuns } from "./last-runs";
import { scopeSummary, sourceSummary } from "./summaries";

export interface RoutineListOptions {
  readonly routines: readonly ImportRoutine[];
  /** What is stored among them and can't be used. */
  readonly problems: readonly ImportRoutineDiagnostic[];
  readonly lastRuns: LastRuns;
  readonly jobs: ImportRoutineJobsController;
  /** Ends what follows the routines' own runs. */
  readonly signal: AbortSignal;
  create(): void;
  importJson(): void;
  run(routine: ImportRoutine): void;
  edit(routine: ImportRoutine): void;
  duplicate(routine: ImportRoutine): void;
  exportJson(routine: ImportRoutine): void;
  remove(routine: ImportRoutine): void;
}

/** All routines of the vault. */
export function createRoutineList(options: RoutineListOptions): readonly HTMLElement[] {
  // Gives the parts in the order in which they stand on the page; the caller puts them into its
  // container.
  const { routines, problems } = options;
  const header = buildElement(
    "header",
    { class: "kit-page-header" },
    buildElement("h1", { class: "kit-page-title", text: "Import routines" }),
    createButton({ label: "Import…", onClick: () => options.importJson() }),
    createButton({ label: "New routine", icon: "add", kind: "primary", onClick: () => options.create() }),
    buildElement("p", {
      class: "import-intro",
      text: "Reusable, preview-first CSV and Excel configurations for your personal vault.",
    }),
  );
  // Unusable routines don't count here: a vault that has nothing else shows the empty state
  // together with the notice.
  const list =
    routines.length > 0
      ? buildElement(
          "ul",
          { class: "import-cards", "aria-label": "Import routines" },
          routines.map((routine) => createCard(routine, options)),
        )
      : createEmptyState({
          icon: "import-routines",
          title: "No import routines yet",
          text: "Make one for a table that comes again and again, such as a bank statement.",
        });
  if (problems.length === 0) return [header, list];
  // The keys are listed because there is no card for these routines, and so nothing else on the
  // page that tells which ones are meant.
  const text = `${countOf(problems.length, "routine")} of this vault can't be used here: ${problems.map(({ key }) => key).join(", ")}. A newer version of Quimbel may have made it.`;
  return [header, buildElement("p", { class: "kit-notice kit-notice--warning", text }), list];
}

function createCard(routine: ImportRoutine, options: RoutineListOptions): HTMLElement {
  const { name, id } = routine;
  const { jobs, signal } = options;
  const label = buildElement("span", { class: "kit-chip" });
  const lastRun = buildElement("span");
  // Writes into two elements that stay the same, so a change in the jobs never rebuilds the card,
  // and an open menu or the focus on a button is left alone. It needs no status: before there is
  // one, the run by hand is described alone.
  const show = () => {
    const status = jobs.status(id);
    label.textContent = automationLabel(routine, status);
    lastRun.textContent = options.lastRuns.describe(id, status?.lastRun);
  };
  show();
  // The subscription starts now, and what `subscribe` returns becomes the listener that ends it.
  // An aborted signal sends no further event, so the list must be built with one that is still
  // open; otherwise the card would be followed for good.
  signal.addEventListener("abort", jobs.subscribe(show));
  // The first two facts are plain texts, the third is the element that `show` goes on filling.
  const facts = [
    ["Source", sourceSummary(routine.source)],
    ["Notes in reach", scopeSummary(routine)],
    ["Last run", lastRun],
  ] as const;
  // The button is the anchor of its own menu. It can name itself in `onClick` because that runs on
  // a click, long after the constant has its value.
  const more = createIconButton({
    label: `More for ${name}`,
    icon: "more",
    onClick: () =>
      openMenu({
        anchor: more,
        label: `More for ${name}`,
        entries: [
          { label: "Duplicate", icon: "copy", onSelect: () => options.duplicate(routine) },
          { label: "Export", icon: "download", onSelect: () => options.exportJson(routine) },
          "separator",
          { label: "Delete", icon: "delete", danger: true, onSelect: () => options.remove(routine) },
        ],
      }),
  });
  return buildElement(
    "li",
    { class: "kit-card import-card" },
    buildElement("h2", { class: "import-card-title", text: name }),
    label,
    buildElement(
      "dl",
      { class: "import-facts" },
      facts.map(([term, fact]) => [buildElement("dt", { text: term }), buildElement("dd", null, fact)]),
    ),
    routine.automation.autoApply ? createAutomationControls(routine, jobs, signal) : null,
    buildElement(
      "div",
      { class: "import-card-actions" },
      createButton({
        label: "Run",
        icon: "play",
        // The callbacks get the routine as it was when the list was drawn. A card therefore
        // depends on the list being drawn anew after a change, or it would run and edit the former
        // state.
        onClick: () => options.run(routine),
        attributes: { "aria-label": `Run ${name}` },
      }),
      createButton({
        label: "Edit",
        onClick: () => options.edit(routine),
        attributes: { "aria-label": `Edit ${name}` },
      }),
      more,
    ),
  );
}
