import { isErrorNamed } from "../../../shared/fs/errors";
import type { ImportApplyOperationOutcome, ImportApplyOperationStatusV1 } from "../../../ui/import/apply/contracts";
import type { ImportPreviewClassification, ImportPreviewDiagnostic } from "../../../ui/import/preview/contracts";
import type { ImportIdentity, ImportMapping } from "../../../ui/import/routines/routine";
import { codeOf } from "../../../ui/import/tables/source-problem";

export const CLASSIFICATION_LABELS: Readonly<Record<ImportPreviewClassification, string>> = {
  create: "New",
  update: "Changed",
  unchanged: "Unchanged",
  "conversion-error": "Can't be read",
  "blank-error": "Blank",
  "source-duplicate": "Twice in the file",
  "note-duplicate": "Several notes",
  "out-of-scope-match": "Not in reach",
  "protected-mapping": "Protected",
  "audit-capacity-failure": "History full",
  diagnostic: "Left alone",
};

export const OUTCOME_LABELS: Readonly<Record<ImportApplyOperationOutcome, string>> = {
  created: "Created",
  updated: "Updated",
  unchanged: "Had it already",
  stale: "Changed meanwhile",
  missing: "Note is gone",
  "identity-conflict": "Other note exists",
  denied: "Not allowed",
  "audit-capacity": "History full",
  failed: "Failed",
  cancelled: "Cancelled",
};

/** Why there is no preview, or why an import ended. */
export function describeImportFailure(error: unknown): string {
  const code = codeOf(error);
  if (isErrorNamed(error, "AbortError") || code === "cancelled") {
    return "The import was stopped. Nothing more is changed.";
  }
  if (/sheet|workbook|xlsx/.test(code)) {
    return "The sheet can't be read. Look at the sheet and the row of the headings in the routine.";
  }
  if (code.includes("header")) return "The row of the headings lacks columns that this routine needs.";
  if (/source|file|archive|csv/.test(code)) {
    return "The file can't be read.";
  }
  if (/query|scope/.test(code)) {
    return "The routine no longer says clearly which notes it may change. Edit it.";
  }
  if (code.includes("routine")) {
    return "The routine was changed or deleted. Open it again from the list.";
  }
  return "That didn't work. No note was changed.";
}

/** Why a preview can't be applied any more. */
export function describePreflightFailure(code: string): string {
  switch (code) {
    case "routine-not-found":
    case "routine-changed":
      return "The routine was changed since. Look again before you change notes.";
    case "source-changed":
      return "The file was changed since. Look again before you change notes.";
    case "scope-changed":
      return "Other notes are in reach by now. Look again before you change notes.";
    default:
      return `This preview no longer holds (${code}). Look again.`;
  }
}

const CONVERSIONS = { text: "text", string: "text", number: "a number", boolean: "yes or no", date: "a date" };

const CONVERSION_HINTS = {
  number: "Numbers are written like 1234.56, and an empty cell has no dash.",
  boolean: "Write true, false, yes or no.",
  date: "Dates are written like 2025-12-31.",
  text: "The table has an error there in place of a value, or a formula without a saved result.",
};

/** Why a row of a preview does nothing. */
export function describeImportDiagnostic(
  code: string | null,
  diagnostic: Pick<ImportPreviewDiagnostic, "field" | "mappingId"> | undefined,
  mappings: readonly ImportMapping[],
  identity: ImportIdentity,
): string {
  const mapping = mappings.find(({ id }) => id === diagnostic?.mappingId);
  const field = diagnostic?.field ?? mapping?.sourceField ?? "";
  const place = field === "" ? "" : ` in ${field}${mapping ? ` → ${mapping.property}` : ""}`;
  const column = field || identity.sourceField;
  switch (code) {
    case null:
      return "—";
    case "invalid-conversion": {
      const kind = mapping ? ` as ${CONVERSIONS[mapping.conversion]}` : "";
      return `The value${place} can't be read${kind}. ${CONVERSION_HINTS[mapping?.conversion ?? "text"]}`;
    }
    case "invalid-blank-value":
      return `The cell${place} is empty, which this column doesn't allow. The routine can leave such properties as they are, or empty them.`;
    case "protected-mapping":
      return "No import can fill this property. Choose another one.";
    case "missing-identity":
      return `It has nothing in “${column}”, by which its note is found.`;
    case "invalid-identity":
      return `What stands in “${column}” can't be read as ${CONVERSIONS[identity.type]}.`;
    case "blank-record":
      return "The row is empty.";
    case "malformed-record":
      return "The row has more or fewer cells than there are headings.";
    case "duplicate-source-identity":
      return `Another row has the same value in “${column}”, so nobody can tell which one holds.`;
    case "create-disabled":
      return "There is no such note, and this routine makes no new ones.";
    case "protected-create-property":
      return "The new note would get a property that no import can fill.";
    case "invalid-create-destination":
      return "New notes can't go into the folder that the routine names.";
    case "invalid-create-title":
      return "The title of the new note would be empty or too long, or hold “/”, “\\” or a line break.";
    case "invalid-create-body":
      return "The text of the new note would be too long, or its template can't be filled.";
    default:
      return `${GENERAL[code] ?? "This row can't be imported."}${field && ` · ${field}`}`;
  }
}

const GENERAL: Readonly<Record<string, string>> = {
  "duplicate-note-match": "Several notes have this value. Nothing is changed until only one has it.",
  "out-of-scope-match": "Its note is none of those that this routine may change.",
  "audit-capacity-failure": "The property's history has no room for this change.",
};

/** What became of an operation, where its outcome alone doesn't say it. */
export function describeOperationStatus({
  outcome,
  code,
}: Pick<ImportApplyOperationStatusV1, "outcome" | "code">): string {
  switch (outcome) {
    case "stale":
      return "The note was changed since you looked. Look again to see how.";
    case "missing":
      return "The note was deleted after the preview.";
    case "identity-conflict":
      if (code === "locked-note") return "This note is locked. Remove its lock if the import is to change it.";
      if (code === "closed-note") {
        return "A locked note may be this very one. Open any of your locked notes with the password, then try again.";
      }
      return code === "created-note-diverged"
        ? "The note was made by an earlier try, and has changed since."
        : "Another note has this value by now.";
    case "denied":
      return "This note can't be changed here.";
    case "audit-capacity":
      return "The property's history has no room for this change.";
    case "failed":
      return "The note could not be written. Try again.";
    case "cancelled":
      return "The import ended before this change.";
    default:
      return "—";
  }
}
