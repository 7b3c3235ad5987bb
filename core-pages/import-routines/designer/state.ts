import { isErrorNamed } from "../../../shared/fs/errors";
import type { ImportRoutine } from "../../../ui/import/routines/routine";
import { findIdentityColumn } from "../../../ui/import/tables/columns";
import { describeSourceProblem } from "../../../ui/import/tables/source-problem";
import type { VaultDataLayer } from "../../../ui/vault/data-layer/vault-data-layer";
import {
  createRoutineDraft,
  type DraftErrorKey,
  type DraftErrors,
  isSameName,
  type RetentionChange,
  type RoutineDraft,
  routineToDraft,
} from "../draft/draft";
import { describeSampleError, inspectImportSample, type SampleInspection } from "../draft/inspect-sample";
import {
  fillSeededMappings,
  identityTypeFor,
  type OfferedProperty,
  type SearchViewSeed,
  seedMappings,
  suggestMappings,
} from "../draft/suggestions";
import type { ReferenceData } from "./reference-data";

interface SampleState {
  file: File | null;
  inspection: SampleInspection | null;
  isBusy: boolean;
  error: string;
  /** Hears how much of the file has been read, between 0 and 1. */
  onProgress: (fraction: number) => void;
}

/** A routine in the making, with all that is known about it. `draw` shows what has changed. */
export class DesignerState {
  draft: RoutineDraft;
  errors: DraftErrors = {};
  references: ReferenceData | null = null;
  readonly sample: SampleState = { file: null, inspection: null, isBusy: false, error: "", onProgress() {} };
  /** Whether somebody has said how rows find their notes. Until then each sample proposes its own column. */
  hasChosenIdentity: boolean;
  /** Histories that an earlier save could not shorten. */
  pendingCompactions: readonly RetentionChange[] = [];
  private inspecting: AbortController | null = null;
  private readonly drawn: (() => void)[] = [];

  constructor(
    readonly data: VaultDataLayer,
    /** The routine as it is stored; null for a new one. */
    public routine: ImportRoutine | null,
    headers: readonly string[],
    private seed: SearchViewSeed | null,
    readonly draw: () => void,
  ) {
    this.hasChosenIdentity = routine !== null;
    this.draft = routine ? routineToDraft(routine, headers) : createRoutineDraft(headers);
  }

  get offered(): readonly OfferedProperty[] {
    return this.references?.offered ?? [];
  }

  takeReferences(references: ReferenceData): void {
    this.references = references;
    const { draft, seed } = this;
    if (seed && !this.routine) {
      const { query, provenance, titleVisible } = seed;
      draft.scope = { ...draft.scope, kind: "search", query, provenance };
      draft.mappings = [...seedMappings(seed, this.offered)];
      if (titleVisible) draft.titleSeedPending = true;
      this.seed = null;
    }
    this.matchColumns();
  }

  setError(key: DraftErrorKey, message: string): void {
    this.errors = { ...this.errors, [key]: message };
  }

  /** What was missing is being filled in. */
  clearError(...keys: readonly DraftErrorKey[]): void {
    this.errors = Object.fromEntries(
      Object.entries(this.errors).filter(([key]) => !keys.includes(key as DraftErrorKey)),
    );
  }

  /**
   * Reads a file as an example of those to come. A later one takes the place of one that is still being read.
   * `detects` finds out how it is to be read.
   */
  async inspect(file: File | null, detects: boolean): Promise<void> {
    this.inspecting?.abort();
    const own = new AbortController();
    const { sample, draft } = this;
    this.inspecting = own;
    Object.assign(sample, { file, isBusy: true, error: "" });
    this.draw();
    const isCurrent = () => this.inspecting === own && !own.signal.aborted;
    try {
      const inspection = await inspectImportSample(
        file,
        { ...draft.source },
        {
          detects,
          signal: own.signal,
          onProgress: ({ loaded, total }) => {
            if (isCurrent() && total > 0) sample.onProgress(loaded / total);
          },
        },
      );
      if (!isCurrent()) return;
      sample.inspection = inspection;
      Object.assign(draft.source, inspection.detected, inspection.sheet && { sheet: inspection.sheet });
      this.applyHeaders(inspection.headers, inspection);
    } catch (error) {
      if (!isCurrent() || isErrorNamed(error, "AbortError")) return;
      sample.inspection = null;
      sample.error = [describeSampleError(error), describeSourceProblem(error)].join(" ").trim();
    } finally {
      if (isCurrent()) {
        this.inspecting = null;
        sample.isBusy = false;
        this.draw();
      }
    }
  }

  /** With the sample in which they were found, if there is one. */
  applyHeaders(given: readonly string[], sample: SampleInspection | null = null): void {
    const { draft } = this;
    const headers = [...new Set(given.map((header) => header.trim()).filter((header) => header !== ""))];
    const before = draft.identity.sourceField;
    const isKept = headers.includes(before) && (this.hasChosenIdentity || !sample);
    const identifying = isKept ? before : ((sample && findIdentityColumn(sample.table)) ?? headers[0] ?? "");
    draft.headers = headers;
    draft.suggestedConversions = sample?.suggestedConversions ?? {};
    if (identifying !== before) {
      draft.identity.sourceField = identifying;
      if (!this.hasChosenIdentity) draft.identity.property = "";
      draft.mappings = draft.mappings.filter(({ sourceField }) => sourceField !== identifying);
      // The title was only made of that column because there had to be one.
      if (draft.create.titleTemplate === `{{${before}}}`) draft.create.titleTemplate = `{{${titleColumn(headers)}}}`;
    }
    draft.mappings = draft.mappings.flatMap((mapping) => {
      if (mapping.sourceField === "" || headers.includes(mapping.sourceField)) return [mapping];
      // A column that nobody has chosen leaves nothing behind.
      return mapping.confirmed ? [{ ...mapping, sourceField: "", confirmed: false }] : [];
    });
    this.matchColumns();
    if (!this.hasChosenIdentity) this.compareAsUsual();
    this.clearError("headers");
  }

  /** Every column has its line: whoever looks at them only has to choose. */
  matchColumns(): void {
    const { draft, offered } = this;
    fillSeededMappings(draft, offered);
    if (draft.identity.property === "") {
      draft.identity.property = this.usualProperty();
      if (draft.identity.property !== "") this.compareAsUsual();
    }
    const { headers, identity, mappings, suggestedConversions } = draft;
    const free = offered.filter(({ id }) => !isSameName(id, identity.property));
    draft.mappings = [
      ...mappings,
      ...suggestMappings(headers, identity.sourceField, free, mappings, suggestedConversions),
    ];
  }

  /** Compares rows and notes as their property and the column allow. */
  compareAsUsual(): void {
    const { identity } = this.draft;
    const property = this.offered.find(({ id }) => id === identity.property);
    const { inspection } = this.sample;
    identity.type = identityTypeFor(property?.type ?? "text", identity.sourceField, inspection?.table);
  }

  /** The property that is called like the column, if there is one. */
  private usualProperty(): string {
    const { sourceField } = this.draft.identity;
    if (isSameName(sourceField, "title")) return "title";
    const usual = this.offered.find(({ id, label }) => isSameName(id, sourceField) || isSameName(label, sourceField));
    return usual?.id ?? "";
  }

  /** For what a drawing has to let go of. */
  untilNextDraw(letGo: () => void): void {
    this.drawn.push(letGo);
  }

  forgetDrawing(): void {
    for (const letGo of this.drawn.splice(0)) letGo();
  }

  dispose(): void {
    this.inspecting?.abort();
    this.forgetDrawing();
  }
}

function titleColumn(headers: readonly string[]): string {
  return headers.find((header) => /^(?:title|name)$/i.test(header)) ?? headers[0] ?? "id";
}
