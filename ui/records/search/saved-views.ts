import { normalizeVaultPath } from "../../../shared/fs/paths";
import { canonicalJson } from "../../../shared/json/canonical-json";
import { contentRevision } from "../../../shared/json/digest";
import { asPlainObject, cloneJson, compareText, isPlainObject, type PlainObject } from "../../../shared/json/values";
import { compareNames } from "../../../shared/name-order";
import { deepFreeze } from "../../note/properties/plain-data";
import { writeBlockAnchor } from "../editor/block-anchors";
import { NOTE_BLOCKS_VERSION, SEARCH_BLOCK } from "../editor/constants";
import {
  MAX_COLLECTION_ID_LENGTH,
  MAX_SAVED_VIEW_CONFIG_BYTES,
  MAX_SAVED_VIEW_ID_LENGTH,
  MAX_SAVED_VIEW_NAME_LENGTH,
  MAX_SAVED_VIEWS,
  SAVED_VIEWS_MARKER_KEY,
} from "./constants";
import { mergeSearchConfig, normalizeSearchConfig, type SearchConfig, withForeignFilters } from "./search-config";

/** Where the navigation drawer files a view. The notes it finds stay where they are. */
export type SavedViewParent =
  /** The empty path is the root of the vault. */
  { readonly kind: "folder"; readonly path: string } | { readonly kind: "collection"; readonly id: string };

/** A Saved View as its document holds it. */
export interface StoredSavedView {
  readonly kind: "saved-view";
  readonly version: 1;
  readonly id: string;
  readonly name: string;
  readonly parent: SavedViewParent;
  readonly config: SearchConfig;
  /** The view of the configuration that it opens with. */
  readonly defaultPresentationId: string;
  readonly created: string;
  readonly updated: string;
}

export interface SavedViewRecord extends StoredSavedView {
  /** Every write names the revision it was based on. */
  readonly revision: string;
}

export type SavedViewErrorCode =
  "saved-view-invalid" | "saved-view-limit" | "saved-view-not-found" | "saved-view-stale";

export class SavedViewError extends Error {
  override readonly name = "SavedViewError";
  constructor(
    readonly code: SavedViewErrorCode,
    message: string,
    /** The record as it now stands, for a write that came too late. */
    readonly current?: SavedViewRecord,
  ) {
    super(message);
  }
}

export interface SavedViewDiagnostic {
  readonly key: string;
  readonly code: "record-limit-exceeded" | "key-id-mismatch" | "invalid-record";
  readonly message: string;
}

export function normalizeSavedViewParent(value: unknown): SavedViewParent | null {
  if (!isPlainObject(value)) return null;
  if (value["kind"] === "folder" && typeof value["path"] === "string") {
    const path = folderPathOf(value["path"]);
    return path === null ? null : { kind: "folder", path };
  }
  if (value["kind"] === "collection" && typeof value["id"] === "string") {
    const id = value["id"].trim();
    return id && id.length <= MAX_COLLECTION_ID_LENGTH ? { kind: "collection", id } : null;
  }
  return null;
}

/** A record of the document, or null when anything about it is wrong. */
export function parseSavedViewRecord(key: string, value: unknown): SavedViewRecord | null {
  if (!isPlainObject(value) || value["kind"] !== "saved-view" || value["version"] !== 1) return null;
  const { id, name, created, updated, defaultPresentationId } = value;
  const parent = normalizeSavedViewParent(value["parent"]);
  if (!isSavedViewId(id) || id !== key || !isName(name) || !parent) return null;
  if (!isTimestamp(created) || !isTimestamp(updated) || typeof defaultPresentationId !== "string") return null;
  try {
    const stored = canonicalJson(value["config"]);
    if (new TextEncoder().encode(stored).length > MAX_SAVED_VIEW_CONFIG_BYTES) return null;
    const config = normalizeSearchConfig(value["config"]);
    if (!hasView(config, defaultPresentationId)) return null;
    return deepFreeze({
      kind: "saved-view",
      version: 1,
      id,
      name: name.trim(),
      parent,
      config,
      defaultPresentationId,
      created,
      updated,
      // Of the record as stored, so that a record repaired on reading still matches its file.
      revision: contentRevision(canonicalJson(value)),
    });
  } catch {
    return null; // a value that no JSON document holds
  }
}

/** The valid records of a document by name, with a diagnostic for each thing that was skipped. */
export function parseSavedViewDocument(document: unknown): {
  readonly views: readonly SavedViewRecord[];
  readonly diagnostics: readonly SavedViewDiagnostic[];
} {
  const entries = Object.entries(asPlainObject(document)).filter(([key]) => key !== SAVED_VIEWS_MARKER_KEY);
  const views: SavedViewRecord[] = [];
  const diagnostics: SavedViewDiagnostic[] = [];
  if (entries.length > MAX_SAVED_VIEWS) {
    diagnostics.push({
      key: SAVED_VIEWS_MARKER_KEY,
      code: "record-limit-exceeded",
      message: `Saved View document exceeds the ${MAX_SAVED_VIEWS}-record limit.`,
    });
  }
  for (const [key, value] of entries.slice(0, MAX_SAVED_VIEWS)) {
    const view = parseSavedViewRecord(key, value);
    if (view) {
      views.push(view);
      continue;
    }
    const { id } = asPlainObject(value);
    diagnostics.push({
      key,
      code: typeof id === "string" && id !== key ? "key-id-mismatch" : "invalid-record",
      message: `Saved View record “${key}” is malformed and was skipped.`,
    });
  }
  views.sort((a, b) => compareNames(a.name, b.name) || compareText(a.id, b.id));
  return { views, diagnostics };
}

export interface SavedViewInput {
  readonly name: string;
  readonly parent: unknown;
  readonly config: unknown;
  /** The configuration's active view when absent. */
  readonly defaultPresentationId?: string;
}

/** The stored form of a new Saved View. Its name is checked when the record is read back. */
export function createSavedViewRecord(id: string, input: SavedViewInput, timestamp: string): StoredSavedView {
  if (!isSavedViewId(id)) throw new SavedViewError("saved-view-invalid", "Saved View ID is invalid.");
  const config = normalizeSearchConfig(input.config);
  const defaultPresentationId = input.defaultPresentationId ?? config.activeView;
  const parent = normalizeSavedViewParent(input.parent);
  if (!parent || !isTimestamp(timestamp) || !hasView(config, defaultPresentationId)) {
    throw new SavedViewError("saved-view-invalid", "Saved View configuration, parent, or timestamp is invalid.");
  }
  return {
    kind: "saved-view",
    version: 1,
    id,
    name: normalizeName(input.name),
    parent,
    config: withForeignFilters(config, input.config),
    defaultPresentationId,
    created: timestamp,
    updated: timestamp,
  };
}

/** The stored form of a Saved View after a change. What the patch doesn't name stays as a later version wrote it. */
export function updateSavedViewRecord(
  record: StoredSavedView,
  patch: Partial<SavedViewInput>,
  timestamp: string,
): StoredSavedView {
  const { revision: _, ...stored } = record as SavedViewRecord;
  const parent = patch.parent === undefined ? stored.parent : normalizeSavedViewParent(patch.parent);
  if (!parent) throw new SavedViewError("saved-view-invalid", "Saved View parent is invalid.");
  const isNewConfig = patch.config !== undefined;
  const config = mergeSearchConfig(stored.config, asPlainObject(patch.config));
  const wanted = patch.defaultPresentationId;
  if (wanted !== undefined && !hasView(config, wanted)) {
    throw new SavedViewError("saved-view-invalid", "Default presentation does not exist.");
  }
  const kept = hasView(config, stored.defaultPresentationId) ? stored.defaultPresentationId : config.activeView;
  return {
    ...stored,
    name: patch.name === undefined ? stored.name : normalizeName(patch.name),
    parent,
    config: isNewConfig ? withForeignFilters(config, stored.config) : stored.config,
    defaultPresentationId: wanted ?? kept,
    updated: timestamp,
  };
}

/** Files the views of a renamed folder, and of the folders in it, under its new path. Says whether any has changed. */
export function rewriteSavedViewFolderParents(
  document: PlainObject,
  oldPath: string,
  newPath: string,
  timestamp: string,
): boolean {
  const from = folderPathOf(oldPath);
  const to = folderPathOf(newPath);
  // The root has no name to change.
  if (!from || to === null) return false;
  let hasChanged = false;
  for (const [key, value] of Object.entries(document)) {
    if (key === SAVED_VIEWS_MARKER_KEY || !isPlainObject(value)) continue;
    const parent = normalizeSavedViewParent(value["parent"]);
    if (parent?.kind !== "folder" || (parent.path !== from && !parent.path.startsWith(`${from}/`))) continue;
    const path = normalizeVaultPath(`${to}${parent.path.slice(from.length)}`);
    document[key] = { ...value, parent: { kind: "folder", path }, updated: timestamp };
    hasChanged = true;
  }
  return hasChanged;
}

/** A search as a note holds it: the fenced block for its text, and the entry of its blocks file. */
export function createSearchWidgetBlock(config: unknown, activeView: string) {
  const id = `search-${crypto.randomUUID()}`;
  const props = withForeignFilters(
    normalizeSearchConfig({ ...asPlainObject(cloneJson(config)), activeView }),
    cloneJson(config),
  );
  return {
    markdown: writeBlockAnchor("quimbel-search", id),
    blocks: { version: NOTE_BLOCKS_VERSION, blocks: { [id]: { id, type: SEARCH_BLOCK, props } } },
  } as const;
}

/** A folder path in its stored form, or null for one that can hold no view. */
function folderPathOf(value: string): string | null {
  const path = normalizeVaultPath(value).replace(/\/$/, "");
  if (path.includes("\\") || path.split("/").some((segment) => segment === "." || segment === "..")) return null;
  // The application's own folder. Some file systems make no difference between letter cases.
  return /^\.quimbel(?:\/|$)/i.test(path) ? null : path;
}

function isSavedViewId(value: unknown): value is string {
  return typeof value === "string" && value.length <= MAX_SAVED_VIEW_ID_LENGTH && /^[a-z0-9][a-z0-9_-]*$/i.test(value);
}

function isName(value: unknown): value is string {
  const name = typeof value === "string" ? value.trim() : "";
  return name !== "" && name.length <= MAX_SAVED_VIEW_NAME_LENGTH;
}

function normalizeName(name: unknown): string {
  return typeof name === "string" ? name.trim().slice(0, MAX_SAVED_VIEW_NAME_LENGTH).trim() : "";
}

function isTimestamp(value: unknown): value is string {
  return typeof value === "string" && /^\d{4}-\d{2}-\d{2}T/.test(value) && !Number.isNaN(Date.parse(value));
}

function hasView(config: SearchConfig, id: string): boolean {
  return config.views.some((view) => view.id === id);
}
