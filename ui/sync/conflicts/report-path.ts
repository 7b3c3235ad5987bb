import { joinPath, MAX_COMPONENT_BYTES, splitPath, utf8Length } from "../../../shared/fs/paths";
import { sha256Hex } from "../../../shared/json/digest";
import type { ManifestStore } from "../../records/sync/manifest";
import { CONFLICT_REPORT_SUFFIX } from "../../records/sync/path-kinds";
import { fileAbove } from "../safety/manifest-store";

/**
 * Where the report about a file's conflicts lies: beside it. A report is its own. If a file has the place of its folder by
 * now, it lies beside that.
 */
export function conflictReportPath(manifest: Pick<ManifestStore, "at">, path: string): string {
  const above = fileAbove(manifest, path);
  if (above !== null)
    return conflictReportPath(manifest, `${above} ${path.slice(above.length + 1).replaceAll("/", " ")}`);
  if (path.toLowerCase().endsWith(CONFLICT_REPORT_SUFFIX)) return path;
  const { subdir, filename } = splitPath(path);
  const stem = shortened(filename.replace(/\.(?:md|markdown)$/i, ""));
  return joinPath(subdir, stem + CONFLICT_REPORT_SUFFIX);
}

const ROOM = MAX_COMPONENT_BYTES - CONFLICT_REPORT_SUFFIX.length;
const MARK_LENGTH = 8;

/** What is left of a long name may be that of another file as well, so that it gets a mark. */
function shortened(stem: string): string {
  if (utf8Length(stem) <= ROOM) return stem;
  const signs = [...stem];
  while (utf8Length(signs.join("")) > ROOM - MARK_LENGTH - 1) signs.pop();
  return `${signs.join("")}~${sha256Hex(stem).slice(0, MARK_LENGTH)}`;
}
