/** A table as imports take it, wherever it comes from. The first row holds the headers. */
export interface NormalizedTable {
  readonly version: 1;
  readonly headers: readonly string[];
  readonly rows: readonly (readonly string[])[];
  readonly source: { readonly kind: "csv" | "xlsx"; readonly sheet: string | null };
}

export const normalizeHeaders = (row: readonly string[]): readonly string[] =>
  Object.freeze(row.map((header) => header.normalize("NFC").trim()));
