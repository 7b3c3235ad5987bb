/** What exactly keeps a table from being imported, in a sentence; empty where the reader can't tell. */
export function describeSourceProblem(error: unknown): string {
  // Anything can be thrown, even null or undefined, so an empty object stands in for those two.
  // The fields stay unknown until they are checked or put into a sentence.
  const { record, column, cell, sheet, field } = (error ?? {}) as Readonly<Record<string, unknown>>;
  const code = codeOf(error);
  // Record 4 and column 2 give "row 4, column 2". Only the record is checked, so an error that has
  // a record must bring its column too.
  const place = typeof record === "number" ? `row ${record}, column ${column}` : "";
  switch (code) {
    case "source-missing":
      return "The file is gone, or was changed since it was chosen. Choose it again.";
    // These codes share a sentence because the same step, saving as UTF-8, is offered for each.
    case "malformed-bytes":
    case "encoding-mismatch":
    case "unsupported-encoding":
      return "The file isn't written in UTF-8. In your spreadsheet program, save it as “CSV UTF-8”.";
    case "unterminated-quote":
      return `A quotation mark is opened in ${place} and never closed.`;
    case "unexpected-quote":
    case "characters-after-quote":
      return `There is a stray quotation mark in ${place}.`;
    case "missing-header-row":
      return "That row is empty, or the file ends before it.";
    case "missing-header-column":
      return `There is no column “${field}”.`;
    case "duplicate-header":
      return `The column “${field}” is there twice.`;
    case "encrypted-package":
      return "The workbook has a password. Save a copy without one.";
    case "not-a-zip":
      return "The file isn't a .xlsx workbook. In your spreadsheet program, save it as one.";
    case "macro-workbook":
      return "The workbook holds macros. In your spreadsheet program, save it as .xlsx.";
    case "row-limit":
    case "record-limit":
      return "It has too many rows.";
    case "column-limit":
      return "It has too many columns.";
    case "field-size-limit":
      return `The text in ${place} is too long.`;
    case "preview-operation-limit":
      return "It would change too many notes at once. Divide the table into several.";
    default:
      // A code without a case above can still point to a cell: sheet "Data" and cell "B7" give
      // "The trouble is in Data, B7."
      return typeof cell === "string" ? `The trouble is in ${sheet ?? "the sheet"}, ${cell}.` : "";
  }
}

/**
 * Takes null and undefined, too. A code that isn't a text, such as a number, counts as none and
 * leads describeSourceProblem to its default.
 */
export function codeOf(error: unknown): string {
  const code = (error as { readonly code?: unknown } | null)?.code;
  return typeof code === "string" ? code : "";
}
