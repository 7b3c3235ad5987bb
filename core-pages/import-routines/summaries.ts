import type { ImportRoutine, ImportSource } from "../../ui/import/routines/routine";

/** Where a routine's tables come from, in one line. */
export function sourceSummary(source: ImportSource): string {
  const kind = source.kind === "csv" ? "CSV" : "Excel";
  const file = source.filePerRun ? "chosen for every import" : source.assetPath;
  return source.kind === "xlsx" ? `${kind}, ${file}, sheet “${source.sheet}”` : `${kind}, ${file}`;
}

/** The notes that it may change. */
export function scopeSummary({ query: { query }, provenance }: Pick<ImportRoutine, "query" | "provenance">): string {
  if (!provenance) return query === "type:note" ? "Entire vault" : query;
  return provenance.sourceKind === "manual" && !provenance.label.startsWith("Folder: ") ? query : provenance.label;
}
