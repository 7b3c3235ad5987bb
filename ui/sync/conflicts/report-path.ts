import { CONFLICT_REPORT_SUFFIX } from "../../records/sync/path-kinds";

/** Where the report about a file's conflicts lies: beside it. A report is its own. */
export function conflictReportPath(path: string): string {
  if (path.toLowerCase().endsWith(CONFLICT_REPORT_SUFFIX)) return path;
  return path.replace(/\.(?:md|markdown)$/i, "") + CONFLICT_REPORT_SUFFIX;
}
