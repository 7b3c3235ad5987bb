/*
 * Takes one import through the steps source, planning, preview, applying and results, and holds
 * the state that a view draws from. `plan()` reads the table, has it planned and stores the
 * preview with all its operations selected. `confirmSelection()` then freezes that selection, and
 * `apply()` hands the ids to the data layer and merges the statuses that come back. A confirmation
 * has to come before `apply()`, because `retryableIds` offers only confirmed operations. One abort
 * controller at a time belongs to the work in hand, and `begin()` replaces it whenever a new step
 * of work starts. After a change of state the `changed` callback asks the view to draw.
 */
import {
  IMPORT_OUTCOMES,
  type ImportApplyOperationOutcome,
  type ImportApplyOperationStatusV1,
  type ImportApplyRunCountsV1,
  type ImportApplyRunDetailV1,
  isSuccess,
} from "../../../ui/import/apply/contracts";
import { cancelledOperation } from "../../../ui/import/apply/results";
import type { ImportPreviewV1 } from "../../../ui/import/preview/contracts";
import type { ImportRoutine, ImportSource } from "../../../ui/import/routines/routine";
import { usableColumns } from "../../../ui/import/tables/columns";
import { type ReadProgress, readFileWithinLimit } from "../../../ui/import/tables/read-file";
import { IMPORT_SOURCE_BYTE_LIMITS, sourceFingerprint } from "../../../ui/import/tables/read-source";
import { type ReadTable, readTable } from "../../../ui/import/tables/read-table";
import { codeOf, describeSourceProblem } from "../../../ui/import/tables/source-problem";
import { describeThousands } from "../../../ui/import/tables/thousands";
import { expectedColumns, planRoutine } from "../../../ui/import-jobs/plans/plan-routine";
import { readVaultSource } from "../../../ui/import-jobs/plans/read-vault-source";
import type { VaultDataLayer } from "../../../ui/vault/data-layer/vault-data-layer";
import { applyHeaderMatches, type HeaderMatch, matchExpectedHeaders } from "./header-matches";
import { describeImportFailure, describePreflightFailure } from "./texts";

/**
 * Both amounts can be missing: labels such as "Matching notes" and "Revalidating preview" come
 * without them.
 */
export interface RunProgress {
  readonly label: string;
  readonly loaded?: number;
  readonly total?: number;
}

/**
 * Work is running in "planning" and "applying". A plan that fails falls back to "source", while an
 * apply that fails still goes on to "results".
 */
type Step = "source" | "planning" | "preview" | "applying" | "results";

/** One run of a routine: from its table to a preview, and from what is consented to of that to the notes. */
export class ImportRun {
  step: Step = "source";
  /** Of a routine whose file is chosen for each run. */
  file: File | null = null;
  /**
   * Filled as soon as the table is read, before any matching, so the headings are still at hand
   * when planning fails over a missing one.
   */
  fileHeaders: readonly string[] = [];
  /** The names of the worksheets of a workbook. */
  sheets: readonly string[] = [];
  /** What somebody should know of the table's numbers before they are written. */
  cautions: readonly string[] = [];
  /**
   * Null until a plan has failed over a heading or somebody has matched columns. Later plans apply
   * it again, until another file is chosen.
   */
  matches: readonly HeaderMatch[] | null = null;
  isMatching = false;
  preview: ImportPreviewV1 | null = null;
  /**
   * Each plan puts a new set here, so read it from the run every time instead of keeping a
   * reference.
   */
  selection = new Set<string>();
  /** By operation, what the last try has come to. */
  readonly statuses = new Map<string, ImportApplyOperationStatusV1>();
  /**
   * May add up to more than `statuses` holds, since a result can count operations without listing
   * them.
   */
  counts: ImportApplyRunCountsV1 | null = null;
  omittedStatuses = 0;
  /** Why the preview may not be applied any more. */
  invalidation = "";
  error = "";
  progress: RunProgress | null = null;
  /**
   * A copy of the selection at the time of consent. Retries are limited to it, whatever is ticked
   * afterwards.
   */
  private confirmed: ReadonlySet<string> = new Set();
  /**
   * Made anew by each plan, so the first try and all retries of one preview go out under the same
   * id.
   */
  private runId = "";
  /**
   * Its signal also serves as an identity: work whose signal is no longer this one has been
   * superseded.
   */
  private work = new AbortController();
  private isDestroyed = false;

  constructor(
    readonly routine: ImportRoutine,
    private readonly data: VaultDataLayer,
    private readonly changed: () => void,
  ) {}

  /**
   * The matches belong to the headings of the file before, so they go together with it.
   */
  chooseFile(file: File): void {
    this.file = file;
    this.error = "";
    this.fileHeaders = [];
    this.matches = null;
    this.isMatching = false;
    this.changed();
  }

  matchColumns(matches: readonly HeaderMatch[]): void {
    this.matches = matches;
    this.changed();
  }

  async plan(): Promise<void> {
    // `begin()` aborts whatever is running, so a new preview has to be refused while notes are
    // being written.
    if (this.step === "applying" || this.isDestroyed) return;
    const { routine } = this;
    if (routine.source.filePerRun && !this.file) {
      const kind = routine.source.kind === "xlsx" ? "a .xlsx workbook" : "a CSV file";
      this.error = `Choose ${kind} first.`;
      return this.changed();
    }
    const signal = this.begin("planning");
    // Everything that belonged to the last preview goes before the first draw, so that its
    // results, consent and invalidation cannot be taken for those of the new one. The column
    // matches stay, because this plan may have been started in order to use them.
    this.preview = null;
    this.statuses.clear();
    this.counts = null;
    this.omittedStatuses = 0;
    this.selection = new Set();
    this.confirmed = new Set();
    this.invalidation = "";
    this.isMatching = false;
    this.runId = `run-${crypto.randomUUID()}`;
    this.changed();
    try {
      const preview = await this.planNotes(signal);
      // Planning may still resolve after its signal was aborted. Throwing here keeps a superseded
      // plan from overwriting the state of its successor.
      signal.throwIfAborted();
      if (this.isDestroyed) return;
      this.preview = preview;
      // Everything starts out selected, and people take away what they do not want.
      this.selection = new Set(preview.operations.map(({ operationId }) => operationId));
      this.step = "preview";
    } catch (error) {
      // A newer `begin()` has replaced the controller, so this late failure is no longer of
      // interest. After `cancel()` the signal is still the current one, and the run goes back to
      // the source step with a message.
      if (this.isDestroyed || this.work.signal !== signal) return;
      this.step = "source";
      this.error = describeFailure(error);
      // Matching can only be offered once headings were read. A failure before that leaves
      // `fileHeaders` empty or as it was.
      if (codeOf(error).startsWith("missing-header") && this.fileHeaders.length > 0) this.offerMatching();
    }
    this.progress = null;
    this.changed();
  }

  /**
   * `planRoutine` calls back for the table. That callback also fills in the sheets, headings and
   * cautions, so these are known even when the planning after it fails.
   */
  private planNotes(signal: AbortSignal): Promise<ImportPreviewV1> {
    const readSource = async (source: ImportSource) => {
      const { table, fingerprint, sheets } = await this.read(source, signal);
      this.sheets = sheets.map(({ name }) => name);
      // Taken from the table as it was read, before matches are applied, so people see the
      // headings of their own file.
      this.fileHeaders = usableColumns(table);
      this.tell({ label: "Matching notes" });
      const matched = applyHeaderMatches(table, this.matches);
      // Looks at the matched table, because `sourceField` is the name the routine expects. A
      // mapping without number conversion, or without a caution, adds nothing to the list.
      this.cautions = this.routine.mappings.flatMap(({ conversion, sourceField }) => {
        const caution = conversion === "number" ? describeThousands(matched, sourceField) : null;
        return caution === null ? [] : [`${sourceField}: ${caution}`];
      });
      return { table: matched, fingerprint, label: this.sourceLabel };
    };
    return planRoutine(this.data, this.routine, readSource, signal);
  }

  private offerMatching(): void {
    const { fileHeaders, matches } = this;
    const matched = matches?.flatMap(({ actual }) => actual || []);
    // Matches are kept only if the columns they use are, in the same order, exactly the headings
    // of the file. Otherwise a new proposal is made: matches on Name and Mail do not outlive a
    // file with Name and Phone.
    if (!matched || matched.join("\n") !== fileHeaders.join("\n")) {
      this.matches = matchExpectedHeaders(expectedColumns(this.routine), fileHeaders);
    }
    this.isMatching = true;
  }

  /** Remembers what the person is being asked about. */
  confirmSelection(): readonly string[] {
    this.confirmed = new Set(this.selection);
    return [...this.confirmed];
  }

  /** Gives how the run has ended; null when nothing was begun. */
  async apply(operationIds: readonly string[]): Promise<ImportApplyRunDetailV1["status"] | null> {
    const { preview, data } = this;
    // Null tells the caller that there is nothing to report. An invalidated preview stays blocked
    // until `plan()` clears the reason.
    if (this.isDestroyed || !preview || this.invalidation !== "") return null;
    let outcome: ImportApplyRunDetailV1["status"] | null = null;
    const signal = this.begin("applying");
    this.tell({ label: "Revalidating preview" });
    try {
      const { detail, preflightFailure } = await data.applyImportPreview(
        {
          preview,
          acceptedPreviewId: preview.token.id,
          runId: this.runId,
          operationIds,
          execution: { mode: "manual", confirmed: true },
          signal,
        },
        {
          source: {
            // Reads the bytes once more and takes their fingerprint as they are now, so a source
            // edited since the preview gives a different one. The other details are carried over
            // from the preview.
            readCurrentSource: async (source) => ({
              ...preview.source,
              fingerprint: await sourceFingerprint(await this.readBytes(source, signal)),
            }),
          },
          onProgress: (loaded, total) => this.tell({ label: "Applying changes", loaded, total }),
        },
      );
      // Set before the check below, so the caller learns how the writing ended even if the view
      // was closed meanwhile.
      outcome = detail?.status ?? null;
      if (this.isDestroyed) return outcome;
      // Without a detail no operation has a result to merge. The reason becomes the invalidation,
      // which blocks further tries with this preview.
      if (detail) this.merge(detail, preview, new Set(operationIds));
      else this.invalidation = describePreflightFailure(preflightFailure ?? "");
    } catch (error) {
      if (this.isDestroyed) return "failed";
      outcome = "failed";
      this.error = describeFailure(error);
    }
    this.progress = null;
    // Reached after success, a failed preflight and an error alike. Counts and statuses of an
    // earlier try stay as they are if this one brought no detail.
    this.step = "results";
    this.changed();
    return outcome;
  }

  /** What can be tried again of what was confirmed. */
  get retryableIds(): readonly string[] {
    if (this.invalidation !== "") return [];
    return [...this.statuses.values()]
      .filter(
        ({ operationId, outcome, retryable }) => retryable && !isSuccess(outcome) && this.confirmed.has(operationId),
      )
      .map(({ operationId }) => operationId);
  }

  /** A later try only moves its operations from one count to another. */
  private merge(detail: ImportApplyRunDetailV1, { operations }: ImportPreviewV1, asked: ReadonlySet<string>): void {
    const { counts, statuses, omittedStatuses } = detail;
    // The first try takes the counts as they come. A later one starts from the earlier counts and
    // only moves: with 3 updated and 2 failed, a retry that mends one gives 4 updated and 1
    // failed, still 5 in all.
    const merged: Record<string, number> = { ...(this.counts ?? counts) };
    const count = (outcome: ImportApplyOperationOutcome, by: 1 | -1) => {
      const name = IMPORT_OUTCOMES[outcome];
      merged[name] = Math.max(0, (merged[name] ?? 0) + by);
    };
    for (const status of statuses) {
      const before = this.statuses.get(status.operationId);
      if (this.counts && before && before.outcome !== status.outcome) {
        count(before.outcome, -1);
        count(status.outcome, 1);
      }
      this.statuses.set(status.operationId, status);
    }
    // What a run that was cut short never came to waits like all else that was called off.
    const untried = operations.filter(({ operationId }) => asked.has(operationId) && !this.statuses.has(operationId));
    // If some statuses were left out of the list, a missing one does not prove that its operation
    // was never tried, so none is made up.
    if (omittedStatuses === 0 && untried.length > 0) {
      // A surplus of counts over listed statuses is taken for the end of the run itself. Say 5
      // were asked for and 3 updated, with counts of 3 updated and 1 cancelled: 4 is more than 3,
      // so that 1 is taken off, and the 2 untried are added as cancelled. The total is 5 again.
      const counted = Object.values(IMPORT_OUTCOMES).reduce((sum, name) => sum + counts[name], 0);
      const isEndCounted = !this.counts && counted > statuses.length;
      if (isEndCounted && (detail.status === "cancelled" || detail.status === "failed")) count(detail.status, -1);
      for (const operation of untried) {
        this.statuses.set(operation.operationId, cancelledOperation(operation));
        count("cancelled", 1);
      }
    }
    this.counts = merged as ImportApplyRunCountsV1;
    // The larger number, not the sum: a retry that lists everything does not make the earlier gaps
    // known.
    this.omittedStatuses = Math.max(this.omittedStatuses, omittedStatuses);
  }

  countOf(outcome: ImportApplyOperationOutcome): number {
    return this.counts?.[IMPORT_OUTCOMES[outcome]] ?? 0;
  }

  /** Looks whether the routine is still the one that the preview was made for. */
  async revalidate(): Promise<void> {
    const { preview } = this;
    if (!preview || this.isDestroyed || this.invalidation !== "") return;
    // A routine that is gone has no revision and so counts as changed. A lookup that fails also
    // invalidates, since the match can then not be shown.
    const invalidation = await this.data.getImportRoutine(this.routine.id).then(
      (routine) =>
        routine?.revision === preview.routine.revision
          ? ""
          : "The routine changed after this preview. Create a fresh preview before applying any changes.",
      () => "The routine can no longer be verified. Create a fresh preview before applying any changes.",
    );
    // The lookup takes time. A verdict on a preview that has been replaced meanwhile must not
    // strike the new one.
    if (invalidation === "" || this.preview !== preview || this.isDestroyed) return;
    this.invalidation = invalidation;
    this.changed();
  }

  /**
   * Only gives the signal. The step changes once the running plan or apply has settled.
   */
  cancel(): void {
    this.work.abort();
  }

  destroy(): void {
    // With the flag up, a plan or apply that ends later returns without drawing.
    this.isDestroyed = true;
    // What is being written goes on to the end of its batch. Nobody has asked for less.
    if (this.step !== "applying") this.work.abort();
  }

  /**
   * Aborts the old work before its controller is replaced, after which nothing could reach it. It
   * does not draw: the callers first finish their own changes and then do so.
   */
  private begin(step: Step): AbortSignal {
    this.work.abort();
    this.work = new AbortController();
    this.step = step;
    this.error = "";
    this.progress = null;
    return this.work.signal;
  }

  private tell(progress: RunProgress): void {
    this.progress = progress;
    this.changed();
  }

  get sourceLabel(): string {
    return this.file?.name ?? this.routine.source.assetPath ?? "";
  }

  private async read(source: ImportSource, signal: AbortSignal): Promise<ReadTable> {
    this.tell({ label: "Reading source" });
    const bytes = await this.readBytes(source, signal, ({ loaded, total }) =>
      this.tell({ label: "Reading source", loaded, total }),
    );
    return readTable({ bytes, fileName: this.sourceLabel, source, detects: false }, signal);
  }

  /**
   * Planning and the check before applying both read through here, so their fingerprints are taken
   * from the same kind of source. Progress is reported only for a chosen file.
   */
  private async readBytes(
    source: ImportSource,
    signal: AbortSignal,
    onProgress?: (progress: ReadProgress) => void,
  ): Promise<Uint8Array> {
    const maxBytes = IMPORT_SOURCE_BYTE_LIMITS[source.kind];
    const { assetPath } = source;
    if (source.filePerRun || assetPath === null) {
      return readFileWithinLimit(this.file, { maxBytes, signal, ...(onProgress && { onProgress }) });
    }
    return readVaultSource(this.data, source, signal);
  }
}

/**
 * Either text may be empty, and the trim then removes the space left over from joining.
 */
function describeFailure(error: unknown): string {
  return [describeImportFailure(error), describeSourceProblem(error)].join(" ").trim();
}
