/*
 * Draws the page for a single import run and turns clicks into calls on `ImportRun`. The run
 * reports each change of state through a callback to `draw()`, which picks the screen for the
 * current step: source, busy, preview or results. From the preview, `confirm()` asks for consent
 * and passes the confirmed ids to `apply()`, whose outcome goes to `onApplied`. Filter and page
 * number live here, while the selection lives in the run. Changes to the stored routines make the
 * run check its preview again.
 */
import { countOf } from "../../../shared/count-of";
import { type ImportApplyOperationOutcome, isSuccess } from "../../../ui/import/apply/contracts";
import { IMPORT_CLASSIFICATIONS, type ImportPreviewClassification } from "../../../ui/import/preview/contracts";
import { importCreateNoteId } from "../../../ui/import/preview/ids";
import type { ImportRoutine } from "../../../ui/import/routines/routine";
import { buildElement } from "../../../ui/kit/build-element";
import { createButton } from "../../../ui/kit/controls";
import { showConfirmDialog } from "../../../ui/kit/dialogs";
import type { PageContext } from "../../../ui/records/workspace/page-context";
import type { VaultDataLayer } from "../../../ui/vault/data-layer/vault-data-layer";
import { redraw } from "../redraw";
import { BusyScreen } from "./busy-screen";
import { describeReaders } from "./describe-readers";
import { ImportRun } from "./import-run";
import { createInvalidation, createRunError } from "./notices";
import { createRowTable, type ShownRow } from "./row-table";
import { createSourceScreen } from "./source-screen";
import {
  CLASSIFICATION_LABELS,
  describeImportDiagnostic,
  describeImportFailure,
  describeOperationStatus,
  OUTCOME_LABELS,
} from "./texts";

const SHOWN_DIAGNOSTICS = 25;
/**
 * Upper limit for one click on "Open affected notes", as each note may get a tab of its own.
 */
const OPENED_NOTES = 10;
/**
 * An entry here is what makes a step a busy one: `createScreen()` shows the busy screen for it.
 * The other steps look up undefined, which the type does not tell.
 */
const BUSY: Readonly<Record<string, readonly [heading: string, note: string]>> = {
  planning: ["Creating preview", "No note writes can happen during preview."],
  applying: ["Applying changes", "Completed changes are preserved if another row fails or cancellation arrives."],
};
/**
 * Keyed by the steps of the run, so a new step without a text does not compile.
 */
const STEPS: Readonly<Record<ImportRun["step"], string>> = {
  source: "Choose the exact source for a write-free preview.",
  planning: "Reading and planning without changing notes.",
  preview: "Choose what is to be changed.",
  applying: "Only what you chose is written.",
  results: "What became of each row.",
};

export interface RunWorkspaceOptions {
  readonly data: VaultDataLayer;
  readonly routine: ImportRoutine;
  readonly ctx: PageContext;
  leave(): void;
  /** Some notes have been changed, or were to be. */
  onApplied(status: "applied" | "partial" | "cancelled" | "failed"): void;
}

/** One import from its file to its results. Nothing changes before the person has seen what will. */
export class ImportRunWorkspace {
  private readonly run: ImportRun;
  private filter = "all";
  private page = 0;
  private isConfirming = false;
  /**
   * Starts as a text that is no step, so the first draw counts as a new step.
   */
  private drawnStep = "";
  /**
   * One element for the whole life of the page. `showSelection()` refills it in place while the
   * table beside it stays.
   */
  private readonly selectionBar = buildElement("div", { class: "import-bar" });
  /** Stands there while the run works. */
  private busy: BusyScreen | null = null;
  private readonly stopListening: () => void;

  constructor(
    private readonly container: HTMLElement,
    private readonly options: RunWorkspaceOptions,
  ) {
    const { data, routine } = options;
    // The callback may run at any time from here on, and `draw()` reads `this.run`, so nothing may
    // draw before this assignment.
    this.run = new ImportRun(routine, data, () => this.draw());
    // Hears of changes to any routine. `revalidate()` itself sorts out whether there is a preview
    // and whether its routine is concerned.
    this.stopListening = data.onImportRoutinesChange(() => void this.run.revalidate());
    this.draw();
  }

  destroy(): void {
    // Listening ends before the run is destroyed and the container emptied, so no change of a
    // routine sets off a check for a page that is gone.
    this.stopListening();
    this.run.destroy();
    this.container.replaceChildren();
  }

  private draw(): void {
    const { run, options } = this;
    const isNewStep = this.drawnStep !== run.step;
    // Progress arrives often. While the same busy step lasts, only the standing screen is updated,
    // and its cancel button is not replaced under somebody's pointer or focus.
    if (!isNewStep && this.busy) {
      this.busy.show(run.progress);
      return;
    }
    this.drawnStep = run.step;
    // Previews filter by classification and results by outcome, so a filter carried over could
    // match nothing in the next step.
    if (isNewStep) {
      this.filter = "all";
      this.page = 0;
    }
    redraw(
      this.container,
      buildElement(
        "header",
        { class: "kit-page-header" },
        buildElement("h1", { class: "kit-page-title", text: options.routine.name }),
        createButton({ label: "Back to routines", icon: "arrow-left", onClick: () => options.leave() }),
        buildElement("p", { class: "import-intro", text: STEPS[run.step] }),
      ),
      this.createScreen(),
    );
    // Whoever has gone elsewhere meanwhile stays there.
    const isFree = document.activeElement === document.body;
    // The body is the active element when nothing has the focus. On the source step the focus is
    // then set at each draw, on the others only when the step is new.
    if (isFree && (isNewStep || run.step === "source")) this.focus(".import-heading, .import-main");
  }

  private createScreen(): HTMLElement {
    const { run } = this;
    const busy = BUSY[run.step];
    // Set to null for steps that do not work in the background; otherwise `draw()` would take its
    // short way and leave the old screen standing.
    this.busy = busy ? new BusyScreen(...busy, () => run.cancel()) : null;
    if (this.busy) return this.busy.element;
    if (run.step === "source") return createSourceScreen(run);
    return run.step === "preview" ? this.createPreview() : this.createResults();
  }

  private focus(selector: string): void {
    this.container.querySelector<HTMLElement>(selector)?.focus();
  }

  private createPreview(): HTMLElement {
    const { run } = this;
    // Present by now, as `plan()` stores the preview before it moves on to this step.
    const preview = run.preview!;
    const { source, rows, mappings, identity, diagnostics, diagnosticCount, omittedRows, counts } = preview;
    const operations = new Map(preview.operations.map((operation) => [operation.operationId, operation]));
    // Holds one diagnostic for each row. If a row has several, the last one supplies its
    // explanation, while the list further down goes through them all.
    const byRow = new Map(diagnostics.map((diagnostic) => [diagnostic.rowId, diagnostic]));
    const shown = rows.map(
      (row): ShownRow => ({
        key: row.classification,
        row,
        operation: operations.get(row.operationId ?? "") ?? null,
        status: null,
        explanation: describeImportDiagnostic(row.diagnosticCode, byRow.get(row.rowId), mappings, identity),
      }),
    );
    // The numbers come from the counts of the preview, not from the listed rows, so they also
    // cover rows that were too many to be listed.
    const filters = (Object.keys(CLASSIFICATION_LABELS) as ImportPreviewClassification[]).map(
      (key) => [key, CLASSIFICATION_LABELS[key], counts.classifications[IMPORT_CLASSIFICATIONS[key]]] as const,
    );
    const sheet = source.sheet === null ? "" : ` · sheet “${source.sheet}”`;
    // Fills the bar before it is placed at the end of the section, so button and number fit the
    // current selection.
    this.showSelection();
    return buildElement("section", { class: "import-review" }, [
      createInvalidation(run, "Preview invalidated"),
      buildElement("h2", { class: "import-heading", tabindex: "-1", text: "Preview changes" }),
      buildElement("p", {
        class: "kit-field-hint",
        text: `${source.label}${sheet} · headings in row ${source.headerRow} · ${countOf(counts.sourceRecords, "row")}`,
      }),
      this.createNames("Columns", run.fileHeaders),
      this.createNames("Sheets", run.sheets),
      run.cautions.map((text) => buildElement("p", { class: "kit-notice kit-notice--warning", text })),
      createRunError(run),
      this.createFilters(filters, counts.sourceRecords),
      this.createTable("Rows of the preview", shown, true),
      omittedRows > 0
        ? buildElement("p", {
            class: "kit-field-hint",
            text: `${countOf(omittedRows, "more row is", "more rows are")} counted, but too many to be listed.`,
          })
        : null,
      diagnosticCount > diagnostics.length
        ? buildElement("p", {
            class: "kit-field-hint",
            text: `${diagnosticCount - diagnostics.length} more are counted, but too many to be listed.`,
          })
        : null,
      diagnostics.length > 0
        ? buildElement(
            "details",
            { class: "import-changes import-diagnostics", open: true },
            buildElement("summary", { text: `Left alone (${diagnosticCount.toLocaleString("en-US")})` }),
            buildElement(
              "ul",
              null,
              diagnostics.slice(0, SHOWN_DIAGNOSTICS).map((diagnostic) =>
                buildElement("li", {
                  text: `Row ${diagnostic.sourceRow}: ${describeImportDiagnostic(diagnostic.code, diagnostic, mappings, identity)}`,
                }),
              ),
            ),
          )
        : null,
      this.selectionBar,
    ]);
  }

  private createNames(label: string, names: readonly string[]): HTMLElement | null {
    if (names.length === 0) return null;
    return buildElement("p", { class: "kit-field-hint", text: `${label}: ${names.join(", ")}` });
  }

  /** Without drawing the rows anew, among which somebody is choosing. */
  private showSelection(): void {
    // Called at each draw of the preview and after each tick. The apply button is disabled under
    // the same conditions that make `confirm()` return at once.
    const { run } = this;
    const selected = run.selection.size;
    this.selectionBar.replaceChildren(
      buildElement("span", { role: "status", text: `${countOf(selected, "change")} selected` }),
      buildElement("span", { class: "import-gap" }),
      createButton({ label: "Create fresh preview", onClick: () => void run.plan() }),
      createButton({
        label: applyText(selected),
        disabled: selected === 0 || run.invalidation !== "",
        onClick: () => void this.confirm(),
        attributes: { class: "kit-button kit-button--primary import-apply" },
      }),
    );
  }

  private createResults(): HTMLElement {
    const { run } = this;
    // Without a preview the map is simply empty, and each status is then shown without its row and
    // operation.
    const operations = new Map(run.preview?.operations.map((operation) => [operation.operationId, operation]));
    const rows = new Map(run.preview?.rows.map((row) => [row.operationId, row]));
    const statuses = [...run.statuses.values()];
    const outcomes = Object.keys(OUTCOME_LABELS) as ImportApplyOperationOutcome[];
    const known = statuses.map((status): ShownRow => {
      const { operationId } = status;
      return {
        key: status.outcome,
        row: rows.get(operationId) ?? null,
        operation: operations.get(operationId) ?? null,
        status,
        explanation: describeOperationStatus(status),
      };
    });
    // What was only counted has a line all the same.
    const unlisted = outcomes.flatMap((outcome) => {
      // If 700 were updated and 500 of them are listed, 200 lines are added. They can all be the
      // same object, as nothing but the outcome is known of them. A negative difference adds none.
      const missing = run.countOf(outcome) - statuses.filter((status) => status.outcome === outcome).length;
      const line: ShownRow = {
        key: outcome,
        row: null,
        operation: null,
        status: null,
        explanation: describeOperationStatus({ outcome, code: null }),
      };
      return Array.from({ length: Math.max(0, missing) }, () => line);
    });
    const attention = outcomes.filter((outcome) => !isSuccess(outcome));
    // Added up from the counts rather than the listed statuses, so operations without a status of
    // their own are included.
    const needed = attention.reduce((sum, outcome) => sum + run.countOf(outcome), 0);
    const total = outcomes.reduce((sum, outcome) => sum + run.countOf(outcome), 0);
    const retryable = run.retryableIds;
    const opened = statuses.filter(({ outcome }) => isSuccess(outcome));
    // Parts with a count of zero are left out: 3 updated and 2 failed read "3 updated · 2 not
    // done".
    const summary = [
      [run.countOf("updated"), "updated"],
      [run.countOf("created"), "created"],
      [run.countOf("unchanged"), "had it already"],
      [needed, "not done"],
    ]
      .filter(([count]) => count !== 0)
      .map(([count, what]) => `${count!.toLocaleString()} ${what}`);
    return buildElement("section", { class: "import-review" }, [
      createInvalidation(run, "Fresh preview required"),
      buildElement("h2", { class: "import-heading", tabindex: "-1", text: "Import results" }),
      createRunError(run),
      ...(run.counts
        ? [
            buildElement("p", { class: "import-summary", role: "status", text: summary.join(" · ") }),
            this.createFilters(
              outcomes.map((key) => [key, OUTCOME_LABELS[key], run.countOf(key)] as const),
              total,
            ),
            this.createTable("Import operation results", [...known, ...unlisted], false),
          ]
        : []),
      run.omittedStatuses > 0
        ? buildElement("p", {
            class: "kit-field-hint",
            text: `${run.omittedStatuses} more are counted, but too many to be listed.`,
          })
        : null,
      buildElement("div", { class: "import-bar" }, [
        buildElement("span", { class: "import-gap" }),
        retryable.length > 0
          ? createButton({
              label: `Try ${countOf(retryable.length, "row")} again`,
              onClick: () => void this.apply(retryable),
            })
          : null,
        opened.length > 0
          ? createButton({ label: "Open affected notes", onClick: () => this.openAffectedNotes() })
          : null,
        createButton({
          label: "Create fresh preview",
          kind: run.invalidation === "" ? "secondary" : "primary",
          onClick: () => void run.plan(),
        }),
      ]),
    ]);
  }

  private createTable(caption: string, all: readonly ShownRow[], isChoice: boolean): HTMLElement {
    const { run, filter } = this;
    // The filter works on the whole list before it is cut into pages, so page numbers refer to the
    // filtered rows.
    const rows = filter === "all" ? all : all.filter(({ key }) => key === filter);
    return createRowTable({
      caption,
      rows,
      page: this.page,
      openPage: (page) => {
        this.page = page;
        this.draw();
      },
      openNote: (noteId) => this.openNote(noteId),
      ...(isChoice && {
        selection: {
          has: (id) => run.selection.has(id),
          // Changes the set of the run directly and then renews only the bar. A full draw is not
          // needed, since the table adjusts its own boxes.
          set: (ids, isChosen) => {
            for (const id of ids) {
              if (isChosen) run.selection.add(id);
              else run.selection.delete(id);
            }
            this.showSelection();
          },
        },
      }),
    });
  }

  /**
   * A status with a count of zero gets no button, unless it is the one being filtered by; the
   * pressed button thus stays visible.
   */
  private createFilters(filters: readonly (readonly [key: string, label: string, count: number])[], total: number) {
    const button = (key: string, label: string, count: number) =>
      buildElement("button", {
        type: "button",
        "data-field": key,
        "aria-pressed": String(this.filter === key),
        text: `${label} ${count.toLocaleString("en-US")}`,
        onClick: () => {
          this.filter = key;
          // The new list may be shorter, and its reader should begin at the first page.
          this.page = 0;
          this.draw();
        },
      });
    return buildElement(
      "div",
      { class: "kit-segmented import-filters", role: "group", "aria-label": "Filter import rows by status" },
      button("all", "All", total),
      filters.filter(([key, , count]) => count > 0 || key === this.filter).map((filter) => button(...filter)),
    );
  }

  private async confirm(): Promise<void> {
    const { run } = this;
    if (this.isConfirming || run.invalidation !== "" || run.selection.size === 0) return;
    // Set before the first await, so a second click while the readers are looked up does not open
    // another dialog.
    this.isConfirming = true;
    // Taken from the preview, since the selection holds only ids and the dialog needs to know
    // which of them create notes. With 5 chosen and 2 of them new, it names 3 existing notes and 2
    // to be created.
    const chosen = run.preview!.operations.filter(({ operationId }) => run.selection.has(operationId));
    const created = chosen.filter(({ kind }) => kind === "create").length;
    const text = applyText(chosen.length);
    const updates = countOf(chosen.length - created, "existing note");
    const { data, routine } = this.options;
    const readers = await describeReaders(data, routine, chosen);
    const bodyNode = buildElement(
      "div",
      { class: "import-consent" },
      buildElement("p", { text: `${updates} will be updated and ${countOf(created, "note")} will be created.` }),
      readers.map((text) => buildElement("p", { text })),
      buildElement("p", {
        class: "kit-field-hint",
        text: "Just these changes are made. Notes that were changed since you looked are left alone.",
      }),
    );
    try {
      const isConfirmed = await showConfirmDialog({
        heading: `${text}?`,
        message: "Review the exact selection before changing notes.",
        bodyNode,
        confirmText: text,
        cancelText: "Keep reviewing",
        careful: true,
        width: 560,
      });
      // Lifted before applying starts, as the guard is meant for the dialog alone.
      this.isConfirming = false;
      // Consent is recorded only after a yes. After a no, the selection stays as it was and the
      // focus returns to the apply button.
      if (isConfirmed) await this.apply(run.confirmSelection());
      else this.focus(".import-apply");
    } catch (error) {
      this.isConfirming = false;
      run.error = describeImportFailure(error);
      this.draw();
    }
  }

  /**
   * The first try and the retries both pass through here, so each is reported. Null means that
   * nothing was begun or that the preflight stopped it, and then nobody is told.
   */
  private async apply(operationIds: readonly string[]): Promise<void> {
    const status = await this.run.apply(operationIds);
    if (status) this.options.onApplied(status);
  }

  private openAffectedNotes(): void {
    const operations = new Map(this.run.preview?.operations.map((operation) => [operation.operationId, operation]));
    // A set, so a note touched by several operations is opened once.
    const ids = new Set<string>();
    for (const { operationId, outcome } of this.run.statuses.values()) {
      const operation = operations.get(operationId);
      if (!operation || !isSuccess(outcome)) continue;
      // An update names its note. For a created one the id is worked out from the operation id,
      // just as in the table's links.
      ids.add(operation.kind === "update" ? operation.note.id : importCreateNoteId(operationId));
    }
    for (const noteId of [...ids].slice(0, OPENED_NOTES)) this.openNote(noteId);
  }

  /** Beside this page: a preview in whose place a note is shown would be gone. */
  private openNote(noteId: string): void {
    const { ctx } = this.options;
    // Where the context offers no tabs, the note takes the place of this page.
    if (ctx.openInNewTab) ctx.openInNewTab("notes", { noteId });
    else ctx.navigate("notes", { noteId });
  }
}

/**
 * Shared by the button, the heading of the dialog and its confirm button, so all three name the
 * change in the same words.
 */
const applyText = (count: number) => `Make ${countOf(count, "change")}`;
