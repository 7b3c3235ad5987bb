/*
 * Shows either the list of routines or one view in its place, the designer or a run, all within
 * one element. Work begins when a vault opens: an unfinished routine is taken up first, then the
 * page's parameters decide. Each change of screen goes through `leaveView`, which raises the
 * generation and ends the list's subscriptions, so that answers to earlier questions are dropped.
 * Navigation and the designer's ways out first ask the present view through `leaveFor`.
 */
import { failureMessage, messageOf } from "../../shared/error-message";
import { exportTextFile } from "../../ui/import/file-export";
import type { ImportRoutine } from "../../ui/import/routines/routine";
import { buildElement } from "../../ui/kit/build-element";
import { createEmptyState } from "../../ui/kit/controls";
import { showConfirmDialog, showPromptDialog } from "../../ui/kit/dialogs";
import { showToast } from "../../ui/kit/toast";
import type { PageParams } from "../../ui/records/workspace/layout";
import type { PageContext } from "../../ui/records/workspace/page-context";
import { openImportJobs } from "../../ui/shell/import-jobs";
import { offerVault } from "../../ui/shell/vault-page";
import { whenVaultOpens } from "../../ui/shell/workspace-vault";
import type { VaultDataLayer } from "../../ui/vault/data-layer/vault-data-layer";
import { RoutineDesigner } from "./designer/designer";
import { readUnfinishedRoutine, type UnfinishedRoutine } from "./designer/unfinished";
import { normalizeSearchViewSeed, type SearchViewSeed } from "./draft/suggestions";
import { LastRuns } from "./last-runs";
import { fileNameOfRoutine } from "./routine-file-name";
import { createRoutineList } from "./routine-list";
import { ImportRunWorkspace } from "./run/run-workspace";

/** The list of routines, and in its place the one that is made, changed or run. */
export class RoutinesPage {
  private readonly element = buildElement("div", { class: "kit-page import-page" });
  private readonly lastRuns = new LastRuns(localStorage);
  private readonly stopWaiting: () => void;
  private data: VaultDataLayer | null = null;
  /** What stands in place of the list. */
  private view: { destroy(): void; mayLeave?(): Promise<boolean> } | null = null;
  private isDestroyed = false;
  /** Ends what follows the list. */
  private listEnd = new AbortController();
  /** Counts what was asked for, so that a late answer draws nothing over it. */
  private generation = 0;

  constructor(
    container: HTMLElement,
    private readonly ctx: PageContext,
  ) {
    container.replaceChildren(buildElement("div", { class: "import-scroll" }, this.element));
    offerVault(this.element, "Import routines");
    // Kept until a vault is there, and emptied after the first use, so that another opening
    // doesn't follow the same request again.
    let params: PageParams = ctx.initialParams ?? {};
    this.stopWaiting = whenVaultOpens((data) => {
      this.data = data;
      const unfinished = data.workspacePolicy.kind === "personal" ? readUnfinishedRoutine() : null;
      // This has to come before `navigate`: with a view in place, empty parameters leave it
      // standing, and a request for another routine has to ask it first.
      if (unfinished) this.design(unfinished.routine, [], null, unfinished);
      this.navigate(params);
      params = {};
      return data.onImportRoutinesChange(() => {
        // While a view stands in place of the list, a stored change draws nothing. Otherwise
        // saving in the designer would throw the designer away.
        if (!this.view) void this.showList();
      });
    });
  }

  /** Opens a routine, or a new one for what a search shows. */
  navigate(params: PageParams): void {
    const seed = normalizeSearchViewSeed(params["searchViewSeed"]);
    // One header may come as a bare text and several as a list; `flat` makes both a list. “Date”
    // becomes [“Date”], and [“Date”, 3] loses the number.
    const headers = [params["sourceHeaders"] ?? params["headers"]]
      .flat()
      .filter((header) => typeof header === "string");
    const routineId = params["routineId"];
    // What a search shows goes before a routine id. Without either, the list is drawn only if no
    // view is open.
    if (seed || headers.length > 0) void this.leaveFor(() => this.design(null, headers, seed));
    else if (typeof routineId === "string") void this.leaveFor(() => void this.editById(routineId));
    else if (!this.view) void this.showList();
  }

  focus(): void {
    this.element.querySelector<HTMLElement>("button, input")?.focus();
  }

  destroy(): void {
    // Set before the rest, so that whatever still waits for an answer finds the page over and
    // draws nothing.
    this.isDestroyed = true;
    this.stopWaiting();
    this.leaveView();
  }

  private async leaveFor(open: () => void): Promise<void> {
    const { view } = this;
    // A view without `mayLeave`, or no view at all, gives `undefined` and counts as free to go;
    // only a plain `false` holds it. The answer may take a while, so the view must still be the
    // one that was asked: else `open` would replace something newer.
    if ((await view?.mayLeave?.()) !== false && this.view === view && !this.isDestroyed) open();
  }

  private async showList(): Promise<void> {
    // Goes before the generation is read below. The other way round, this call would hold an
    // outdated number and drop its own answer.
    this.leaveView();
    const { data, generation } = this;
    if (!data) return;
    // A vault of another kind gets an explanation, and its routines are not even asked for.
    if (data.workspacePolicy.kind !== "personal") {
      const text = "They belong to your own vault. Open it to use them.";
      this.element.replaceChildren(createEmptyState({ icon: "info", title: "No import routines here", text }));
      return;
    }
    try {
      // The three are awaited together, so a failure of one shows the error in place of the whole
      // list.
      const [routines, problems, jobs] = await Promise.all([
        data.listImportRoutines(),
        data.listImportRoutineProblems(),
        openImportJobs(),
      ]);
      // Somebody may have opened a routine in the meantime, or a newer call may be loading the
      // list.
      if (this.isOver(generation)) return;
      const list = createRoutineList({
        routines,
        problems,
        lastRuns: this.lastRuns,
        ...{ jobs, signal: this.listEnd.signal },
        create: () => this.design(null),
        importJson: () => void this.importJson(data),
        run: (routine) => this.run(data, routine),
        edit: (routine) => this.design(routine),
        duplicate: (routine) => void this.attempt(() => this.duplicate(data, routine), "Could not copy this routine."),
        exportJson: (routine) =>
          void this.attempt(async () => {
            const text = await data.exportImportRoutine(routine.id);
            const filename = fileNameOfRoutine(routine.name, ".json");
            await exportTextFile({ filename, text, mimeType: "application/json" });
          }, "Could not export this routine."),
        remove: (routine) => void this.remove(data, routine),
      });
      this.element.replaceChildren(...list);
    } catch (error) {
      // A late failure is dropped like a late answer, or it would wipe out the view that has
      // opened since.
      if (this.isOver(generation)) return;
      this.element.replaceChildren(
        createEmptyState({ icon: "error", title: "The import routines can't be read", text: messageOf(error) }),
      );
    }
  }

  private design(
    routine: ImportRoutine | null,
    headers: readonly string[] = [],
    seed: SearchViewSeed | null = null,
    unfinished: UnfinishedRoutine | null = null,
  ): void {
    const { data } = this;
    if (!data) return;
    // Also makes a list that is still loading outdated, so that it can't draw over the designer.
    this.leaveView();
    this.view = new RoutineDesigner(this.element, {
      data,
      routine,
      headers,
      seed,
      unfinished,
      // Leaving passes through `leaveFor`, so the designer is asked by `mayLeave` before the list
      // takes its place.
      leave: () => void this.leaveFor(() => void this.showList()),
      // The offer stays while somebody goes on changing the routine.
      run: (saved) => void this.leaveFor(() => this.run(data, saved)),
    });
  }

  private async editById(routineId: string): Promise<void> {
    // Noted, not raised: the present screen stays until the routine is there, and any change of
    // screen in between cancels the opening.
    const { generation } = this;
    // A read that fails is treated like a routine that is gone: a message, then the list.
    const routine = await this.data?.getImportRoutine(routineId).catch(() => null);
    if (this.isOver(generation)) return;
    if (routine) return this.design(routine);
    showToast({ message: "This import routine isn't there any more." });
    void this.showList();
  }

  private run(data: VaultDataLayer, routine: ImportRoutine): void {
    this.leaveView();
    this.view = new ImportRunWorkspace(this.element, {
      data,
      routine,
      ctx: this.ctx,
      // Goes back without a question, unlike the designer.
      leave: () => void this.showList(),
      // This is how a run by hand gets into the list's “Last run”: it is stored under the
      // routine's id, and the list reads it when it is drawn next.
      onApplied: (outcome) => this.lastRuns.record(routine.id, outcome),
    });
  }

  private async duplicate(data: VaultDataLayer, routine: ImportRoutine): Promise<void> {
    // Identity and revision belong to the original, so the copy is created from the remaining
    // fields only.
    const { id: _, version: _version, revision: _revision, ...input } = routine;
    // Each routine answers for the histories that it keeps.
    const mappings = input.mappings.map((mapping) => {
      const { audit } = mapping;
      // A mapping without an audit keeps it absent; the others get a new policy id each, so the
      // copy shares none with the original.
      return { ...mapping, audit: audit && { ...audit, policyId: `import-${crypto.randomUUID()}` } };
    });
    await data.createImportRoutine({ ...input, mappings, name: `${routine.name} (copy)` });
  }

  private async importJson(data: VaultDataLayer): Promise<void> {
    const text = await showPromptDialog({
      heading: "Import routine JSON",
      message: "Paste the text of a routine that was exported from Quimbel.",
      placeholder: "{ … }",
      confirmText: "Import routine",
      width: 620,
    });
    // `null` means that the dialog was called off. An empty text goes on to the import.
    if (text === null) return;
    await this.attempt(async () => {
      await data.importImportRoutine(text);
      showToast({ message: "Import routine added." });
    }, "The routine JSON is invalid.");
  }

  private async remove(data: VaultDataLayer, routine: ImportRoutine): Promise<void> {
    const isConfirmed = await showConfirmDialog({
      heading: "Delete import routine?",
      message: `“${routine.name}” will be removed. Existing notes are not changed.`,
      confirmText: "Delete routine",
      cancelText: "Cancel",
      danger: true,
    });
    if (!isConfirmed) return;
    // The revision is the one that the card was drawn with, not one read again after the question.
    await this.attempt(() => data.deleteImportRoutine(routine.id, routine.revision), "Could not delete this routine.");
  }

  /** The list follows what is stored by itself. */
  private async attempt(work: () => Promise<void>, otherwise: string): Promise<void> {
    // Failures end here as a message, so callers can start this with `void` and leave no rejected
    // promise behind.
    try {
      await work();
    } catch (error) {
      showToast({ message: failureMessage(otherwise, error) });
    }
  }

  private leaveView(): void {
    this.generation += 1;
    this.listEnd.abort();
    // An aborted controller can't be used again, so the next list gets a fresh one. Aborting first
    // ends the subscriptions of the cards that are about to go.
    this.listEnd = new AbortController();
    this.view?.destroy();
    this.view = null;
  }

  private isOver(generation: number): boolean {
    // A generation is only ever raised, so a number that was passed once never becomes valid
    // again.
    return this.isDestroyed || this.generation !== generation;
  }
}
