import { dayNumberOf } from "../../../shared/day-keys";
import { recordFrom } from "../../note/properties/plain-data";
import { CREATABLE_NOTE_TYPES } from "../../note/types/builtins";
import { collectDependencyKeys, isRelativeDateSensitive, isWeekStartSensitive } from "./dependencies";
import { collectHintDimensions, collectImpliedPredicates, folderOf, type HintDimension } from "./implications";
import { getCompiledSearchPredicatePlan, hasQueryError } from "./parse";
import type { ParsedSearchQuery, QueryDiagnostic, SearchQueryNode, SearchSort } from "./query";

/** Where the types are known that notes can be created as, besides the built-in ones. The first one given decides. */
export interface CreatableTypeOptions {
  readonly isCreatableNoteType?: (type: string) => unknown;
  readonly isCreatableType?: (type: string) => unknown;
  readonly registry?: { isCreatable?(type: string): boolean };
  readonly creatableTypes?: readonly string[];
  readonly definitions?: object;
  readonly noteTypes?: object;
  readonly noteTypeSnapshot?: { readonly definitions?: object };
  readonly snapshot?: { readonly definitions?: object };
}

export interface QueryAnalysisOptions extends CreatableTypeOptions {
  /** The key of a property as it is defined, for one as written in a query. */
  readonly canonicalizeCustomField?: (key: string) => string;
  /** Whether a property holds dates. A query finds those by words such as "thisweek", which are none themselves. */
  readonly isDateField?: (key: string) => boolean;
}

/** What a note needs so that a query finds it, as far as the query says so exactly. */
export interface CreationDefaults {
  readonly values: Readonly<Record<string, string | readonly string[]>>;
  /** The type to create the note as, or null. */
  readonly noteType: string | null;
  /** The type that the query asks for, or null. */
  readonly queryType: string | null;
  /** Absent unless the query names one folder. */
  readonly subdir?: string;
  readonly predicates: ReadonlyMap<string, ReadonlySet<string>>;
}

/** Each list is there only when the query confines its matches to it. */
export type SubscriptionHints = { readonly [Dimension in HintDimension]?: readonly string[] };

/** What decides whether a change can change the results. */
export interface QueryRerunAnalysis {
  readonly dependencyKeys: ReadonlySet<string>;
  readonly bodySensitive: boolean;
  readonly bodyTextSensitive: boolean;
  readonly contextLinkSensitive: boolean;
  readonly relativeDateSensitive: boolean;
  readonly weekStartSensitive: boolean;
}

export interface QueryAnalysis extends QueryRerunAnalysis {
  readonly expression: SearchQueryNode | null;
  readonly sort: SearchSort | null;
  readonly diagnostics: readonly QueryDiagnostic[];
  readonly valid: boolean;
  readonly titleSensitive: boolean;
  readonly subscriptionHints: SubscriptionHints;
  readonly impliedExactPredicates: CreationDefaults["predicates"];
  readonly creationDefaults: CreationDefaults;
}

/** What a query's results depend on, and what a new note needs to be among them. */
export function analyzeSearchQuery(parsed: ParsedSearchQuery, options: QueryAnalysisOptions = {}): QueryAnalysis {
  const expression = parsed.expression ?? parsed.ast ?? null;
  const plan = getCompiledSearchPredicatePlan(parsed);
  const { keys, ...sensitivities } = collectDependencyKeys(expression, plan);
  const creationDefaults = queryCreationDefaults(expression, options);
  return {
    expression,
    sort: parsed.sort ?? null,
    diagnostics: parsed.diagnostics ?? [],
    valid: !hasQueryError(parsed),
    dependencyKeys: keys,
    ...sensitivities,
    relativeDateSensitive: isRelativeDateSensitive(expression, plan),
    weekStartSensitive: isWeekStartSensitive(expression),
    subscriptionHints: subscriptionHints(expression),
    impliedExactPredicates: creationDefaults.predicates,
    creationDefaults,
  };
}

function subscriptionHints(root: SearchQueryNode | null): SubscriptionHints {
  return Object.fromEntries([...collectHintDimensions(root)].map(([dimension, values]) => [dimension, [...values]]));
}

export function queryCreationDefaults(
  root: SearchQueryNode | null | undefined,
  options: QueryAnalysisOptions = {},
): CreationDefaults {
  const predicates = collectImpliedPredicates(root).fields;
  const values: [string, string | readonly string[]][] = [];
  const only = (field: string) => {
    const implied = predicates.get(field);
    return implied?.size === 1 ? [...implied][0] : undefined;
  };

  const type = only("type");
  const isCreatable = type !== undefined && isCreatableQueryType(type.toLowerCase(), options);
  const noteType = isCreatable ? type.toLowerCase() : null;
  if (type !== undefined && !isCreatable) values.push(["type", type]);
  const tags = predicates.get("tag");
  if (tags) values.push(["tags", [...tags]]);
  for (const field of ["status", "priority", "due", "date"]) {
    const value = only(field);
    // "today" would be wrong tomorrow.
    const isDate = field === "due" || field === "date";
    if (value !== undefined && (!isDate || dayNumberOf(value) !== null)) values.push([field, value]);
  }
  for (const field of predicates.keys()) {
    const value = field.startsWith("custom:") ? only(field) : undefined;
    if (value === undefined) continue;
    const written = field.slice("custom:".length);
    const key = options.canonicalizeCustomField?.(written) ?? written;
    if (!options.isDateField?.(key) || dayNumberOf(value) !== null) values.push([key, value]);
  }
  const path = only("path");
  return {
    values: recordFrom(values),
    noteType,
    queryType: noteType ?? type ?? null,
    ...(path !== undefined && { subdir: folderOf(path) }),
    predicates,
  };
}

/** Whether a note can be created as this type, which is given in lower case. */
export function isCreatableQueryType(type: string, options: CreatableTypeOptions = {}): boolean {
  if (CREATABLE_NOTE_TYPES.includes(type)) return true;
  const decide = options.isCreatableNoteType ?? options.isCreatableType;
  if (decide) return decide(type) === true;
  if (options.registry?.isCreatable?.(type) === true || options.creatableTypes?.includes(type)) return true;
  const { definitions, noteTypes, noteTypeSnapshot, snapshot } = options;
  const known = definitions ?? noteTypes ?? noteTypeSnapshot?.definitions ?? snapshot?.definitions;
  return known !== undefined && Object.hasOwn(known, type);
}
