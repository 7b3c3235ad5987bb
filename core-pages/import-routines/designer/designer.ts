/*
 * Runs the page on which a routine is edited: it holds the current step, draws it and saves the
 * result. The step builders write into a shared DesignerState, which calls back for a redraw, and
 * each drawing rebuilds header, tabs, panel and footer from that state. Focus therefore has to be
 * set again after a drawing. A separate record of the unfinished draft follows the edits and is
 * dropped after a save or a confirmed departure. Whoever owns a designer must call destroy, after
 * which late results no longer draw.
 */
import { clamp } from "../../../shared/clamp";
import { messageOf } from "../../../shared/error-message";
import type { ImportRoutine } from "../../../ui/import/routines/routine";
import { buildElement } from "../../../ui/kit/build-element";
import { createButton } from "../../../ui/kit/controls";
import { showConfirmDialog } from "../../../ui/kit/dialogs";
import { focusableElements } from "../../../ui/kit/focus";
import { scrollerOf } from "../../../ui/kit/scroller";
import { showToast } from "../../../ui/kit/toast";
import { HalfTyped } from "../../../ui/note-session/half-typed";
import type { VaultDataLayer } from "../../../ui/vault/data-layer/vault-data-layer";
import { routineToDraft } from "../draft/draft";
import type { SearchViewSeed } from "../draft/suggestions";
import { redraw } from "../redraw";
import { createCreationStep } from "./creation-step";
import { createMappingStep } from "./mapping-step";
import { createNotesStep } from "./notes-step";
import { loadReferenceData } from "./reference-data";
import { createReviewStep } from "./review-step";
import { saveRoutine } from "./save-routine";
import { createSourceStep } from "./source-step";
import { DesignerState } from "./state";
import { UNFINISHED_PLACE, type UnfinishedRoutine } from "./unfinished";

/**
 * Steps are numbered from 1 in this order. The numbers are also used directly: 3 shows the save
 * problem, 5 is opened to compare a draft, and saveRoutine answers with one. Moving an entry means
 * changing those places too.
 */
const STEPS = [
  ["Source", createSourceStep],
  ["Notes", createNotesStep],
  ["Properties", createMappingStep],
  ["New notes", createCreationStep],
  ["Review", createReviewStep],
] as const;

export interface DesignerOptions {
  readonly data: VaultDataLayer;
  /** Null for a new one. */
  readonly routine: ImportRoutine | null;
  readonly headers: readonly string[];
  readonly seed: SearchViewSeed | null;
  /** What somebody goes on with. */
  readonly unfinished?: UnfinishedRoutine | null;
  /**
   * The back button calls this directly, without going through mayLeave.
   */
  leave(): void;
  /** Goes on to the first import. */
  run(routine: ImportRoutine): void;
}

/** Where a routine is made or changed, in five steps. */
export class RoutineDesigner {
  private readonly state: DesignerState;
  /**
   * Counts from 1 and must stay within the steps, since createPanel looks up its entry without a
   * check.
   */
  private step = 1;
  private isSaving = false;
  /** The end of the last save. */
  private saved: Promise<void> = Promise.resolve();
  private isDestroyed = false;
  /** There is something that a save has yet to keep. */
  private isEdited = false;
  /** Nobody loses it by looking at a note. */
  private readonly half = new HalfTyped(UNFINISHED_PLACE, () => JSON.stringify(this.unfinished()));
  private readonly listening = new AbortController();
  /**
   * Does nothing until a toast has been shown, so it can be called at any time.
   */
  private dismissToast = () => {};
  /** A newer version than the one that is being changed. Undefined as long as nobody has met one. */
  private current: ImportRoutine | null | undefined;

  constructor(
    private readonly container: HTMLElement,
    private readonly options: DesignerOptions,
  ) {
    const { data, routine, headers, seed, unfinished } = options;
    const edited = () => {
      this.isEdited = true;
      this.half.typed();
    };
    // The listeners sit on the container, which outlives each drawing, so events that bubble up
    // from newly built fields are still heard. The signal removes them in destroy.
    for (const type of ["input", "change"]) container.addEventListener(type, edited, { signal: this.listening.signal });
    // draw reads this.state, which is set only when this constructor call has returned, so
    // DesignerState must not call back while it is being built.
    this.state = new DesignerState(data, routine, headers, seed, () => this.draw());
    // The kept draft and step go in before the first drawing, so that already shows them.
    if (unfinished) this.goOn(unfinished);
    this.draw();
    container.querySelector<HTMLElement>('[data-field="name"]')?.focus();
    // The page is usable before the reference data is there and is drawn again when it arrives. If
    // loading fails, the designer stays open without that data.
    loadReferenceData(data).then(
      (references) => {
        // The designer may have been closed while the data was loading.
        if (this.isDestroyed) return;
        this.state.takeReferences(references);
        this.draw();
      },
      (error) => showToast({ message: messageOf(error) }),
    );
  }

  private goOn({ draft, hasChosenIdentity, step }: UnfinishedRoutine): void {
    Object.assign(this.state, { draft, hasChosenIdentity });
    // A kept number may lie outside the present steps: 9 becomes 5, and 0 becomes 1.
    this.step = clamp(step, 1, STEPS.length);
    // What was kept has never been saved, so leaving has to ask even if nothing more is typed.
    this.isEdited = true;
    this.half.takeLeft();
  }

  private unfinished(): UnfinishedRoutine {
    const { routine, draft, hasChosenIdentity } = this.state;
    // This is turned into JSON to be kept, so whatever is added here must survive that: a Map or a
    // function would be lost.
    return { routine, draft, hasChosenIdentity, step: this.step };
  }

  /** Asks first where something would be lost. */
  async mayLeave(): Promise<boolean> {
    // A save that is still running may settle the matter, so its end is awaited before the
    // question is decided.
    await this.saved;
    const mayLeave =
      !this.isEdited ||
      (await showConfirmDialog({
        heading: "Leave without saving?",
        message: "What you have set up here would be lost.",
        confirmText: "Leave",
        cancelText: "Keep editing",
        danger: true,
      }));
    // The kept copy is dropped only when leaving is agreed; with "Keep editing" it stays.
    if (mayLeave) this.half.forget();
    return mayLeave;
  }

  destroy(): void {
    // The flag is set first, because a save or a load that ends later checks it before touching
    // the page.
    this.isDestroyed = true;
    this.half.dispose();
    this.listening.abort();
    this.dismissToast();
    this.state.dispose();
    this.container.replaceChildren();
  }

  private draw(): void {
    if (this.isDestroyed) return;
    // Moving to another step fires no input event, so the new step number is passed on here. An
    // unedited designer leaves nothing behind.
    if (this.isEdited) this.half.typed();
    const { state, container, options } = this;
    state.forgetDrawing();
    redraw(
      container,
      buildElement(
        "header",
        { class: "kit-page-header" },
        buildElement("h1", { class: "kit-page-title", text: state.routine ? "Edit routine" : "New routine" }),
        createButton({ label: "Back to routines", icon: "arrow-left", onClick: () => options.leave() }),
        buildElement("p", {
          class: "import-intro",
          text: "Configure a reusable, preview-first import. Saving does not change notes.",
        }),
      ),
      ...(this.current === undefined
        ? [this.createTabs(), this.createPanel(), this.createFooter()]
        : [this.createNews()]),
    );
  }

  private createTabs(): HTMLElement {
    return buildElement(
      "div",
      {
        class: "import-steps",
        role: "tablist",
        "aria-label": "Routine designer steps",
        onKeydown: ({ key }) => {
          // Stepping past either end wraps around: left from step 1 gives 0 and so opens 5, right
          // from step 5 gives 6 and opens 1. Other keys give undefined and are left to the
          // browser.
          const next = { ArrowLeft: this.step - 1, ArrowRight: this.step + 1, Home: 1, End: STEPS.length }[key];
          if (next === undefined) return;
          this.open(next < 1 ? STEPS.length : next > STEPS.length ? 1 : next);
          // Opening a step has replaced the tabs, so the active one has to be looked up again
          // before it can take the focus.
          this.container.querySelector<HTMLElement>('[role="tab"][aria-selected="true"]')?.focus();
        },
      },
      STEPS.map(([name], index) => {
        // Only the active tab can be reached with the Tab key; the others have a tabindex of -1
        // and are reached with the arrow keys.
        const isActive = this.step === index + 1;
        return buildElement("button", {
          type: "button",
          class: "import-step-tab",
          role: "tab",
          id: `import-step-${index + 1}`,
          "aria-selected": String(isActive),
          "aria-controls": "import-step-panel",
          tabindex: isActive ? "0" : "-1",
          text: `${index + 1}. ${name}`,
          onClick: () => this.open(index + 1),
        });
      }),
    );
  }

  private createPanel(): HTMLElement {
    const [name, create] = STEPS[this.step - 1]!;
    // A message about saving is shown above the properties, the step to which such a problem
    // leads.
    const problem = this.step === 3 ? this.state.errors.save : "";
    return buildElement(
      "section",
      {
        class: "import-panel",
        id: "import-step-panel",
        role: "tabpanel",
        "aria-labelledby": `import-step-${this.step}`,
      },
      buildElement("h2", { class: "import-panel-title", text: name }),
      problem ? buildElement("p", { class: "kit-notice kit-notice--danger", role: "alert", text: problem }) : null,
      create(this.state),
    );
  }

  private createFooter(): HTMLElement {
    const { step, isSaving } = this;
    const isLast = step === STEPS.length;
    return buildElement("footer", { class: "import-footer" }, [
      step > 1
        ? createButton({
            label: "Previous",
            onClick: () => this.enter(step - 1),
            attributes: { "data-field": "previous" },
          })
        : null,
      buildElement("span", { class: "import-gap" }),
      createButton({
        label: "Save routine",
        kind: isLast ? "primary" : "secondary",
        disabled: isSaving,
        onClick: () => {
          // The promise is stored in the same click that starts the save, so mayLeave can wait for
          // it from then on.
          if (!this.isSaving) this.saved = this.save();
        },
        attributes: { "data-field": "save-routine" },
      }),
      isLast
        ? null
        : createButton({
            label: "Next",
            kind: "primary",
            onClick: () => this.enter(step + 1),
            attributes: { "data-field": "next" },
          }),
    ]);
  }

  /** Somebody has changed the routine elsewhere while it was edited here. */
  private createNews(): HTMLElement {
    // Shown in place of tabs, panel and footer as long as current isn't undefined. Null means that
    // the routine no longer exists elsewhere, which leaves comparing as the only choice.
    const { state, current } = this;
    return buildElement("section", { class: "import-panel" }, [
      buildElement("h2", { class: "import-panel-title", text: "Routine changed" }),
      buildElement("p", { text: state.errors.stale }),
      buildElement("p", {
        class: "kit-field-hint",
        text: current
          ? `Current version: ${current.name} (${current.revision.slice(0, 15)}…)`
          : "The current version is no longer available.",
      }),
      buildElement("div", { class: "kit-toolbar" }, [
        current
          ? createButton({
              label: "Reload newer version",
              onClick: () => {
                state.routine = current;
                // The newer version replaces the draft and with it what was edited here, but the
                // table's columns are kept. They are matched only after the new draft is in place,
                // as the matching works on the state.
                state.draft = routineToDraft(current, state.draft.headers);
                state.errors = {};
                state.matchColumns();
                this.current = undefined;
                this.draw();
              },
            })
          : null,
        createButton({
          label: "Compare my draft",
          kind: "primary",
          onClick: () => {
            // The notice is closed but the draft stays untouched, and the review step shows it.
            // The state's routine isn't exchanged either.
            this.current = undefined;
            this.open(5);
          },
        }),
      ]),
    ]);
  }

  private open(step: number): void {
    // The offer to run a saved routine ends as soon as somebody goes on to a step.
    this.dismissToast();
    this.step = step;
    this.draw();
    scrollerOf(this.container)?.scrollTo({ top: 0 });
  }

  /** From the buttons below a step, whose next one begins above them. */
  private enter(step: number): void {
    // Opening comes first, since it replaces the panel in which the focus is to be placed.
    this.open(step);
    // The last one is only to be read, and saved.
    if (step === STEPS.length) this.focusSave();
    else focusableElements(this.container.querySelector("#import-step-panel")!)[0]?.focus({ preventScroll: true });
  }

  private async save(): Promise<void> {
    this.isSaving = true;
    // Draws the save button as disabled for as long as the save runs.
    this.draw();
    // The flag is cleared even if the save fails with an exception, and before the drawing below,
    // which would otherwise leave the button disabled.
    const outcome = await saveRoutine(this.state).finally(() => {
      this.isSaving = false;
    });
    // This stands before the check for a closed designer: a save that succeeds after the page is
    // gone must still drop the kept copy, or it would be offered again as unfinished.
    if (outcome.status === "saved") this.half.forget();
    if (this.isDestroyed) return;
    if (outcome.status === "saved") {
      this.isEdited = false;
      const { routine } = outcome;
      // A second save replaces the toast of the first, whose button would run the older version of
      // the routine.
      this.dismissToast();
      this.dismissToast = showToast({
        message: "Import routine saved.",
        action: { label: "Run it", onClick: () => this.options.run(routine) },
        // Nothing else here leads on.
        duration: 0,
      });
    }
    // From here on draw shows the notice about the newer version instead of the steps. The value
    // may be null, which still counts as an answer.
    if (outcome.status === "stale") this.current = outcome.current;
    if (outcome.status === "problem") this.step = outcome.step;
    this.draw();
    // The search runs on the new drawing, where the fields that were found wrong are marked. The
    // first of them takes the focus; with none, it returns to the save button, which the drawing
    // has replaced.
    const wrong = this.container.querySelector<HTMLElement>('[aria-invalid="true"]');
    if (wrong) wrong.focus();
    else this.focusSave();
  }

  private focusSave(): void {
    // The button is missing while the notice about a newer version is shown, and then the focus
    // isn't moved.
    this.container.querySelector<HTMLElement>('[data-field="save-routine"]')?.focus();
  }
}
