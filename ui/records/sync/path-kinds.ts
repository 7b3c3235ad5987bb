import { isHiddenVaultPath, isInFolder, isMarkdownPath } from "../../../shared/fs/paths";
import { isCrSwapFile, isTempFile } from "../../../shared/fs/temp-names";
import { LINK_BINDINGS_PATH, TAG_REGISTRY_PATH, VAULT_CONFIG_FOLDER } from "../../note/registry-files";
import { PROPERTY_AUDIT_FOLDER } from "../audit/limits";
import { COMPANION_ENDINGS } from "../files/companions";
import { PLUGIN_FOLDER } from "../plugin-api/constants";
import { TASK_OCCURRENCES_PATH } from "../routines/constants";

/** How two versions of a file are brought together. */
export type SyncedFileKind =
  | "favourites"
  | "tasks-view"
  | "task-occurrences"
  | "canvas"
  | "ink"
  | "conflict-report"
  | "note"
  | "drawing"
  | "link-bindings"
  | "property-audit"
  /** The application's own JSON: it may be laid out anew. */
  | "json"
  /** JSON of a person or another program: it keeps its layout. */
  | "text"
  | "opaque";

/** Beside a file whose versions could not be merged. */
export const CONFLICT_REPORT_SUFFIX = ".sync-conflict.md";

/** The first that fits decides. */
const KINDS: readonly (readonly [SyncedFileKind, (path: string, lower: string) => boolean])[] = [
  ["favourites", (path) => path === `${VAULT_CONFIG_FOLDER}/favourites.json`],
  ["tasks-view", (path) => path === `${VAULT_CONFIG_FOLDER}/tasks-view.json`],
  ["task-occurrences", (path) => path === TASK_OCCURRENCES_PATH],
  // A plug-in was approved as it is: no merge may make another one of it.
  ["opaque", (path) => isInFolder(path, PLUGIN_FOLDER)],
  ["property-audit", (path) => isInFolder(path, PROPERTY_AUDIT_FOLDER)],
  ["link-bindings", (path, lower) => path === LINK_BINDINGS_PATH || lower.endsWith(COMPANION_ENDINGS.links)],
  ["json", (path, lower) => isInFolder(path, VAULT_CONFIG_FOLDER) && lower.endsWith(".json")],
  ["canvas", (_, lower) => lower.endsWith(COMPANION_ENDINGS.canvas)],
  ["ink", (_, lower) => lower.endsWith(COMPANION_ENDINGS.ink)],
  ["drawing", (_, lower) => lower.endsWith(COMPANION_ENDINGS.drawing)],
  ["json", (_, lower) => lower.endsWith(COMPANION_ENDINGS.blocks) || lower.endsWith(COMPANION_ENDINGS.outline)],
  ["conflict-report", (_, lower) => lower.endsWith(CONFLICT_REPORT_SUFFIX)],
  ["note", isMarkdownPath],
  ["text", (_, lower) => TEXT_ENDING.test(lower)],
];

/** Files that people write by lines. A line of a table may hold what belongs together: words are not mixed there. */
const TEXT_ENDING =
  /\.(?:txt|text|log|json|jsonc|jsonl|ya?ml|toml|ini|conf|cfg|csv|tsv|tex|bib|org|rst|adoc|html?|xml|css|scss|js|mjs|ts|jsx|tsx|py|rb|go|rs|c|h|cpp|hpp|cs|java|kt|swift|sh|sql|r|lua|ics|vcf|srt|vtt)$/;

export function syncedFileKind(path: string): SyncedFileKind {
  const lower = path.toLowerCase();
  return KINDS.find(([, fits]) => fits(path, lower))?.[0] ?? "opaque";
}

/** Whether a file has words that two versions of it can share, and may be moved elsewhere. */
export function isMovableText(path: string): boolean {
  return !path.startsWith(`${VAULT_CONFIG_FOLDER}/`) && !["opaque", "conflict-report"].includes(syncedFileKind(path));
}

/** A registry whose entries have colours, which older versions of the application drop as they write it. */
export function hasColourKeys(path: string): boolean {
  return path === TAG_REGISTRY_PATH;
}

/** What belongs to this device, or to this copy of the vault, in its own folder. */
const LOCAL_NAMES = new Set([
  "index.json",
  "state",
  "versions",
  "trash",
  "view-state",
  "sync-binding.json",
  "shared-workspace.json",
]);

/**
 * Whether a file goes to the person's other devices: whatever the vault shows, the files beside notes, and the vault's
 * own settings. A vault's ".quimbelignore" leaves out more.
 */
export function isSynced(path: string): boolean {
  if (path === "" || isTempFile(path) || isCrSwapFile(path)) return false;
  const [top, ...inside] = path.split("/");
  if (top !== VAULT_CONFIG_FOLDER) return !isHiddenVaultPath(path);
  // Storages that fold letter case would open the device's own file under any of these spellings.
  return inside.length > 0 && !LOCAL_NAMES.has(foldCase(inside[0]!));
}

/** The one spelling of all that some storage takes for the same name. */
export function foldCase(name: string): string {
  return name.normalize("NFC").toUpperCase().toLowerCase().normalize("NFC");
}

/** Whether a storage that folds letter case can't have both paths: the names of one file or folder, spelled in two ways. */
export function areAlike(path: string, other: string): boolean {
  const [names, others] = [path.split("/"), other.split("/")];
  const differing = names.findIndex((name, index) => name !== others[index]);
  return (
    differing >= 0 && others[differing] !== undefined && foldCase(names[differing]!) === foldCase(others[differing])
  );
}
