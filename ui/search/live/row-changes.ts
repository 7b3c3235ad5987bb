import { lowerCaseName } from "../../note/properties/plain-data";
import { readReference } from "../../note/properties/services";
import { withoutHash } from "../../note/text/inline-tags";
import { noteTitleKey } from "../../note/title-key";
import { PLANNING_KEYS, type PlanningKey } from "../../note/types/builtins";
import { changedAt } from "../../vault/index/changed-at";
import type { VaultChange } from "../../vault/index/changes";
import type { NoteMeta } from "../../vault/index/records";
import { buildResultRow } from "../engine/rows";
import type { QueryRerunAnalysis, SubscriptionHints } from "../language/analyze";
import type { SearchResultRow } from "../result";

/** What a change of a note means for rows that are shown. */
export interface RowChangeDecision {
  /** Run the query again, drop the row, bring the row up to date where it stands, or nothing. */
  readonly type: "run" | "delete" | "patch" | "ignore";
}

/** What the lookups and rollups among the shown columns hang on. */
export interface DerivedDependencies {
  /** Notes whose values are shown in others' rows. */
  readonly dependencyIds: ReadonlySet<string>;
  /** The first reference of each lookup. */
  readonly hopKeys: ReadonlySet<string>;
  /** All properties along the way, and those that rollups gather. */
  readonly pathKeys: ReadonlySet<string>;
  /** The references that rollups follow backwards. */
  readonly rollupProperties: ReadonlySet<string>;
  /** What rollups read of the notes they gather, and ask of them. */
  readonly gatheredKeys?: ReadonlySet<string>;
  /** Rows are sorted or filtered by such a column. */
  readonly orderSensitive: boolean;
  /** Notes whose titles others' rows show. */
  readonly titleIds?: ReadonlySet<string>;
}

type RowIndex = ReadonlyMap<string, unknown>;

export interface RowChangeInputs {
  readonly originToken?: string | undefined;
  /** Changes that mean nothing at all for the rows. */
  readonly isSelfOrigin?: ((change: VaultChange) => boolean) | undefined;
  readonly hints?: SubscriptionHints | null;
  readonly rerunAnalysis?: QueryRerunAnalysis | null;
  readonly rowIndex: RowIndex;
  readonly watchedProps?: ReadonlySet<string> | null;
  readonly patchAllDisplayed?: boolean;
  readonly derived?: DerivedDependencies | null;
  readonly contextNoteId?: string | null;
  /** The rows are only some of those that match. */
  readonly isPage?: boolean;
  /** What the rows are filtered, sorted, grouped and counted by, as `arrangementKeys` gives it. */
  readonly arrangedBy?: ReadonlySet<string> | null | undefined;
  /** The titles of other notes decide which rows there are, or in which order. */
  readonly readsTitles?: boolean;
}

const RUN: RowChangeDecision = Object.freeze({ type: "run" });
const DELETE: RowChangeDecision = Object.freeze({ type: "delete" });
const PATCH: RowChangeDecision = Object.freeze({ type: "patch" });
const IGNORE: RowChangeDecision = Object.freeze({ type: "ignore" });

export function classifyRowChange(
  change: Partial<VaultChange> | null | undefined,
  inputs: RowChangeInputs,
): RowChangeDecision {
  if (!change?.kind || isOwn(change, inputs)) return IGNORE;
  const decision = classifyForeignChange(change, inputs);
  // Its owner's row has the value already, or a newer one. What else hangs on it, nobody has worked out yet.
  const isOwners = change.origin !== undefined && change.origin === inputs.originToken;
  return isOwners && decision === PATCH ? IGNORE : decision;
}

function classifyForeignChange(change: Partial<VaultChange>, inputs: RowChangeInputs): RowChangeDecision {
  const { rowIndex, derived, rerunAnalysis: analysis, watchedProps } = inputs;
  if (touchesTitle(change) && (inputs.readsTitles || derived?.titleIds?.has(change.id ?? ""))) return RUN;
  const derivedDecision = derived ? classifyDerivedChange(change, derived, rowIndex) : null;
  if (derivedDecision) return derivedDecision;

  const { changedKeys = [], bodyChangedKeys, bodyChanged = false } = change;
  const isDependency = (key: string) => isNamedIn(analysis?.dependencyKeys, key);
  const touchesBodyKey = bodyChangedKeys?.some(isDependency) ?? false;
  const isDisplayed = change.id !== undefined && rowIndex.has(change.id);
  if (change.kind === "created") {
    return touchesBodyKey || matchesSubscriptionHints(change.meta, inputs.hints) ? RUN : IGNORE;
  }
  if (change.kind === "deleted") {
    if (isDisplayed) return DELETE;
    // One of another page: the rows after it move up.
    return inputs.isPage && matchesSubscriptionHints(change.meta, inputs.hints) ? RUN : IGNORE;
  }
  if (change.kind !== "updated") return IGNORE;
  if (changedKeys.some(isDependency) || touchesBodyKey) return RUN;
  if (bodyChanged && analysis) {
    if (analysis.bodyTextSensitive || (analysis.bodySensitive && !bodyChangedKeys)) return RUN;
    if (analysis.contextLinkSensitive && inputs.contextNoteId && inputs.contextNoteId === change.id) return RUN;
  }
  if (inputs.arrangedBy && touchesArrangement(change, inputs.arrangedBy)) {
    // Also of a note that isn't among the rows: it may stand on another page, or pass the filters now.
    if (isDisplayed || matchesSubscriptionHints(change.meta, inputs.hints)) return RUN;
  }
  if (!isDisplayed) return IGNORE;
  if (inputs.patchAllDisplayed && changedKeys.length > 0) return PATCH;
  if (!watchedProps) return IGNORE;
  if (bodyChanged && (watchedProps.has("firstBodyImage") || watchedProps.has("previewText"))) return PATCH;
  return changedKeys.some((key) => isNamedIn(watchedProps, key)) ? PATCH : IGNORE;
}

/** A link may lead to a new note. */
function touchesTitle({ kind, changedKeys = [] }: Partial<VaultChange>): boolean {
  return kind !== "updated" || changedKeys.includes("title");
}

function touchesArrangement({ changedKeys = [] }: Partial<VaultChange>, arrangedBy: ReadonlySet<string>): boolean {
  // Every change of a note is dated, and not every writer says so.
  return arrangedBy.has("updated") || changedKeys.some((key) => isNamedIn(arrangedBy, key));
}

function isOwn(change: Partial<VaultChange>, { isSelfOrigin }: RowChangeInputs): boolean {
  try {
    return isSelfOrigin?.(change as VaultChange) === true;
  } catch {
    return false;
  }
}

const lowerCaseNames = new WeakMap<ReadonlySet<string>, ReadonlySet<string>>();

/** Whether a property is among some names, in whichever letter case and form it stands in its note. */
function isNamedIn(keys: ReadonlySet<string> | undefined, key: string): boolean {
  if (!keys) return false;
  const known = lowerCaseNames.get(keys) ?? new Set([...keys].map(lowerCaseName));
  lowerCaseNames.set(keys, known);
  return known.has(lowerCaseName(key));
}

/** Whether a change reaches the rows through their lookups and rollups. Null leaves the answer to the query. */
export function classifyDerivedChange(
  change: Partial<VaultChange>,
  { dependencyIds, hopKeys, pathKeys, rollupProperties, gatheredKeys, orderSensitive }: DerivedDependencies,
  rowIndex: RowIndex,
): RowChangeDecision | null {
  const { id, changedKeys = [], relationChanges = [] } = change;
  if (id !== undefined && dependencyIds.has(id)) return RUN;
  if (id !== undefined && rowIndex.has(id) && changedKeys.some((key) => hopKeys.has(key))) return RUN;
  if (orderSensitive && changedKeys.some((key) => pathKeys.has(key))) return RUN;
  const isShown = (target: unknown) =>
    readReference(target, id).some(({ key, written }) => rowIndex.has(key ?? written));
  const reachesRow = relationChanges.some(
    ({ property, oldTarget, newTarget }) =>
      rollupProperties.has(property) && (isShown(oldTarget) || isShown(newTarget)),
  );
  if (reachesRow) return RUN;
  // A note that wasn't counted so far may be now.
  const isGathered = gatheredKeys && changedKeys.some((key) => gatheredKeys.has(key));
  const targetOf = (property: string) => change.meta?.custom?.[property];
  return isGathered && [...rollupProperties].some((property) => isShown(targetOf(property))) ? RUN : null;
}

/** Whether a new note could be among the results. */
export function matchesSubscriptionHints(
  meta: Pick<NoteMeta, "type" | "tags" | "subdir"> | null | undefined,
  hints: SubscriptionHints | null | undefined,
): boolean {
  if (!meta || !hints) return true;
  const { types, tags, paths } = hints;
  if (types && !types.includes(meta.type)) return false;
  if (tags) {
    const own = new Set((meta.tags ?? []).map((tag) => noteTitleKey(withoutHash(tag))));
    if (!tags.some((tag) => own.has(noteTitleKey(tag)))) return false;
  }
  const subdir = meta.subdir ?? "";
  return !paths || paths.some((path) => subdir === path || subdir.startsWith(`${path}/`));
}

type Mutable<T> = { -readonly [Key in keyof T]: T[Key] };

/** Takes the changed values of a note over into its row. */
export function patchRowFromMeta(
  row: SearchResultRow | null | undefined,
  meta: NoteMeta | null | undefined,
  changedKeys: readonly string[],
): void {
  if (!row || !meta) return;
  const target = row as Mutable<SearchResultRow> & Record<string, unknown>;
  for (const key of changedKeys) {
    // What stands among the properties may be called like a field of the row, as "filename", or be its own type.
    if ([row.custom, meta.custom].some((custom) => custom && Object.hasOwn(custom, key))) {
      target.custom = customWith(row, meta, key);
    }
    if (key === "tags") target.tags = meta.tags ?? [];
    else if (key === "title" || key === "type") target[key] = meta[key] ?? row[key];
    else if (key === "subdir" || key === "created") target[key] = meta[key] ?? "";
    else if (key === "updated") target.updated = changedAt(meta);
    else if (Object.hasOwn(meta, key) && key !== "custom") target[key] = meta[key as keyof NoteMeta];
    // What was taken out of a note isn't in its record any more. Its row has what one without it has.
    else if (isPlanningKey(key)) Object.assign(target, { [key]: buildResultRow(meta)[key] });
  }
}

/** A map of its own: the one that a row came with belongs to the index. */
function customWith({ custom }: SearchResultRow, meta: NoteMeta, key: string): SearchResultRow["custom"] {
  return { ...custom, [key]: Object.hasOwn(meta.custom ?? {}, key) ? meta.custom?.[key] : undefined };
}

function isPlanningKey(key: string): key is PlanningKey {
  return (PLANNING_KEYS as readonly string[]).includes(key);
}
