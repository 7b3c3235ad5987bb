/*
 * Turns the codes and outcomes of an import into the words a person reads. Two tables give short
 * labels for previews and results, and the describe functions choose whole sentences for an ended
 * import, an outdated preview, a row that does nothing and a single operation. They keep no state
 * and depend only on their arguments and the constant tables. Codes they don't know get a general
 * sentence or a dash.
 */
import { isErrorNamed } from "../../../shared/fs/errors";
import type { ImportApplyOperationOutcome, ImportApplyOperationStatusV1 } from "../../../ui/import/apply/contracts";
import type { ImportPreviewClassification, ImportPreviewDiagnostic } from "../../../ui/import/preview/contracts";
import type { ImportIdentity, ImportMapping } from "../../../ui/import/routines/routine";
import { codeOf } from "../../../ui/import/tables/source-problem";
import { PRIVATE_VALUES_CODE } from "../../../ui/vault/data-layer/operations/imports";

/**
 * The Record type asks for a label for each classification, so a new one added to the union fails
 * the type check until it is named here.
 */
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

/**
 * As above, the type check demands a label for each outcome. Outcomes that need more words get
 * them from describeOperationStatus.
 */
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
  // The tests below look for words inside the code, and the first that fits wins, so their order
  // is part of the result.
  const code = codeOf(error);
  // Cancelling comes first, whether it arrives as an AbortError or as a code, so that it isn't
  // reported as a fault of the file or the routine.
  if (isErrorNamed(error, "AbortError") || code === "cancelled") {
    return "The import was cancelled. No further changes will be submitted.";
  }
  // This has to stay above the header test: a code that held both “sheet” and “header” gets the
  // text about the sheet.
  if (/sheet|workbook|xlsx/.test(code)) {
    return "The sheet can't be read. Look at the sheet and the row of the headings in the routine.";
  }
  // A code that held both “csv” and “header” ends here, with the more exact text, before the
  // general one about the source.
  if (code.includes("header")) return "The configured header row does not contain the columns this routine needs.";
  if (/source|file|archive|csv/.test(code)) {
    return "The selected source could not be read safely. Check its type and size, then try again.";
  }
  if (/query|scope/.test(code)) {
    return "The saved note scope is no longer valid. Edit the routine before creating a fresh preview.";
  }
  if (code.includes("routine")) {
    return "The routine changed or is no longer available. Return to the list and reopen it.";
  }
  return "The preview could not be completed safely. No note changes were made.";
}

/** Why a preview can't be applied any more. */
export function describePreflightFailure(code: string): string {
  switch (code) {
    case "routine-not-found":
    case "routine-changed":
      return "The routine changed after this preview. Create a fresh preview before applying any changes.";
    case "source-changed":
      return "The file changed after this preview. Create a fresh preview before applying any changes.";
    case "scope-changed":
      return "The notes in reach changed after this preview. Create a fresh preview before applying any changes.";
    // An unlisted code is shown as it is, so the person can at least pass it on.
    default:
      return `This preview no longer holds (${code}). Create a fresh preview.`;
  }
}

/**
 * Looked up by a mapping's conversion and also by the identity's type, so it must cover the names
 * used by both. That is why “text” and “string” stand side by side.
 */
const CONVERSIONS = { text: "text", string: "text", number: "a number", boolean: "yes or no", date: "a date" };

/**
 * Looked up by a mapping's conversion alone. The hint for text also serves when no mapping is
 * found.
 */
const CONVERSION_HINTS = {
  number: "Numbers are written like 1234.56, and an empty cell has no dash.",
  boolean: "Use true, false, yes, no, y, or n.",
  date: "Use YYYY-MM-DD or an ISO timestamp.",
  text: "The table has an error there in place of a value, or a formula without a saved result.",
};

/** Why a row of a preview does nothing. */
export function describeImportDiagnostic(
  code: string | null,
  diagnostic: Pick<ImportPreviewDiagnostic, "field" | "mappingId"> | undefined,
  mappings: readonly ImportMapping[],
  identity: ImportIdentity,
): string {
  // Without a diagnostic there is no id to look for, and the mapping stays undefined. The texts
  // below then leave out the property and the conversion.
  const mapping = mappings.find(({ id }) => id === diagnostic?.mappingId);
  // The field named by the diagnostic goes before the mapping's source field; if neither is known,
  // it is empty.
  const field = diagnostic?.field ?? mapping?.sourceField ?? "";
  // Field “Price” with a mapping to the property “cost” gives “ in Price → cost”, and without a
  // mapping “ in Price”. The leading space belongs to it, so the sentences can append it directly
  // and still read well when it is empty.
  const place = field === "" ? "" : ` in ${field}${mapping ? ` → ${mapping.property}` : ""}`;
  // An unknown field is an empty string and not null here, so this needs || where ?? would keep
  // the empty name.
  const column = field || identity.sourceField;
  switch (code) {
    case null:
      return "—";
    case "invalid-conversion": {
      const kind = mapping ? ` as ${CONVERSIONS[mapping.conversion]}` : "";
      // For “Price → cost” as a number this reads: “Invalid source row: Invalid conversion in
      // Price → cost as a number. Numbers are written like 1234.56, and an empty cell has no
      // dash.”
      return `Invalid source row: Invalid conversion${place}${kind}. ${CONVERSION_HINTS[mapping?.conversion ?? "text"]}`;
    }
    case "doubtful-number":
      // Where points part thousands, 1.234 may mean 1234, which is the factor of a thousand in
      // this text.
      return `Invalid source row: The number${place} can be a thousand times larger, since other values of this column part thousands with points. Write it without them.`;
    case "invalid-blank-value":
      return `Invalid source row: Blank value${place} cannot use the selected blank policy. Choose Ignore blank or Clear property.`;
    case "protected-mapping":
      return "Protected property mapping. Choose a writable target property.";
    case "missing-identity":
      return `Invalid source row: it has nothing in “${column}”, by which its note is found.`;
    case "invalid-identity":
      return `Invalid source row: what stands in “${column}” can't be read as ${CONVERSIONS[identity.type]}.`;
    case "blank-record":
      return "Invalid source row: all source cells are blank.";
    case "malformed-record":
      return "Invalid source row: the row has a different number of cells from the header.";
    case "duplicate-source-identity":
      return `Invalid source row: another row has the same value in “${column}”, so nobody can tell which one holds.`;
    case "create-disabled":
      return "Invalid source row: there is no such note, and this routine makes no new ones.";
    case "protected-create-property":
      return "Invalid source row: creating this note would write to a protected property.";
    case "invalid-create-destination":
      return "Invalid source row: the configured destination folder is not valid for a new note.";
    case "invalid-create-title":
      return "Invalid source row: the title of the new note would be empty or too long, or hold “/”, “\\” or a line break.";
    case "invalid-create-body":
      return "Invalid source row: the generated note body is too large or could not be rendered.";
    default:
      // The table is declared further down, which works because this runs only when called, after
      // the module has loaded. The field is appended after a dot if there is one; an empty field
      // adds nothing.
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
      return "The note was changed after this preview. A fresh preview shows how.";
    case "missing":
      return "The note was deleted after the preview.";
    case "identity-conflict":
      // One outcome has several causes, and the code tells them apart. Codes not named here end in
      // the text about another note.
      if (code === "locked-note") return "This note is locked. Remove its lock if the import is to change it.";
      if (code === "closed-note") {
        return "A locked note may be this very one. Open any of your locked notes with the password, then try again.";
      }
      return code === "created-note-diverged"
        ? "The note was made by an earlier try, and has changed since."
        : "Another note has this value by now.";
    case "denied":
      return code === PRIVATE_VALUES_CODE
        ? "The table is private, and others see this note."
        : "This note can't be changed here.";
    case "audit-capacity":
      return "The property's history has no room for this change.";
    case "failed":
      return "The note could not be written. Try again.";
    case "cancelled":
      return "The import ended before this change.";
    // Created, updated and unchanged arrive here, since their labels already say everything.
    default:
      return "—";
  }
}
