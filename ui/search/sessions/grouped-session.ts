/*
 * Runs a search, sorts its rows into groups, and serves each group in pages. `computeGroups`
 * builds the groups and a parallel map from group key to row ids; `BoardSession` keeps both and
 * cuts pages from the ids when `loadGroup` is called. Rows are built for the whole result while
 * grouping, but only the ids are kept, so each page builds its rows again. Cursors, generations
 * and refreshing come from `SearchSessionCore`, which this class extends through `adopt` and two
 * smaller overrides.
 */
import { derivedValues, fillDerivedValues, loadRelations } from "../engine/derived";
import { buildPageRows } from "../engine/pages";
import type { PreparedSearch } from "../engine/prepare";
import { buildAllRows } from "../engine/rows";
import type { GroupOptions } from "../filters/groups";
import type { RowDerivedAccess } from "../filters/rows";
import type { ParsedSearchQuery } from "../language/query";
import { prepareDerivedAccess } from "../matching/derived-columns";
import { collectTotalsSpecs, computeSearchTotals } from "../matching/totals";
import type { FieldSource } from "../relations/note-fields";
import type { SearchResultRow, SearchTotal } from "../result";
import { SearchSessionError } from "./errors";
import { BOARD_MAX_GROUPS, SESSION_MAX_MATCHES } from "./limits";
import { openingScope, SearchSessionCore, type SessionOptions } from "./session-core";

export interface GroupedSessionOptions extends SessionOptions {
  /** The field key that splits the rows. */
  readonly groupBy: string;
  /** How groups by date are cut: "relative", "week", "month" or "year". */
  readonly dateBuckets?: NonNullable<GroupOptions["dateBuckets"]>;
}

/**
 * One group without its rows. `key` is what `loadGroup` takes, `label` is the text to show, and
 * `total` counts all rows of the group, not those of a page.
 */
export interface SessionGroup {
  readonly key: string;
  readonly label: string;
  readonly total: number;
  readonly totals?: Readonly<Record<string, SearchTotal>>;
}

export interface SessionGroupPage {
  readonly groupKey: string;
  readonly groupLabel: string;
  readonly results: readonly SearchResultRow[];
  /** Rows of this group. */
  readonly total: number;
  /**
   * Null after the last page, and also when a refresh finished while this page was being built.
   */
  readonly cursor: string | null;
  readonly parsed: ParsedSearchQuery;
  /**
   * The generation that the page was cut from, which can be older than the session's own.
   */
  readonly generation: number;
}

export interface GroupedSearchSession {
  readonly groups: readonly SessionGroup[];
  readonly generation: number;
  /** Without a cursor, the first page. */
  loadGroup(groupKey: string, cursor?: string | null, signal?: AbortSignal): Promise<SessionGroupPage>;
  setVisible(visible: boolean): void;
  refresh(): Promise<readonly SessionGroup[]>;
  onChange(listener: (groups: readonly SessionGroup[]) => void): () => void;
  destroy(): void;
}

/** Runs a query once and splits the whole result into groups that are read page by page. */
export async function createGroupedSearchSession(
  query: string,
  options: GroupedSessionOptions,
): Promise<GroupedSearchSession> {
  const session = new BoardSession(query, options);
  await session.open();
  // The getters read the session each time, so they show the groups of the latest refresh. A
  // copied value would stay at the first result.
  return Object.freeze({
    get groups() {
      return session.groups;
    },
    get generation() {
      return session.generation;
    },
    loadGroup: (key: string, cursor?: string | null, signal?: AbortSignal) => session.loadGroup(key, cursor, signal),
    setVisible: (visible: boolean) => session.setVisible(visible),
    refresh: () => session.refresh(),
    onChange: (listener: (groups: readonly SessionGroup[]) => void) => session.onChange(listener),
    destroy: () => session.destroy(),
  });
}

const TEXTS = {
  destroyed: "The grouped session has been destroyed.",
  replaced: "The grouped session was replaced.",
  cursor: "The Board cursor is invalid, expired, or stale.",
};
const GROUPABLE: ReadonlySet<string> = new Set(["status", "priority", "due", "tags", "start", "end"]);
const ALL_ROWS = "__all__";
const NO_VALUE = "No value";

class BoardSession extends SearchSessionCore<readonly SessionGroup[]> {
  groups: readonly SessionGroup[] = [];
  /**
   * Has the same keys as `groups` and must be replaced together with it, since `loadGroup` needs
   * an entry in both.
   */
  private idsByGroup: ReadonlyMap<string, readonly string[]> = new Map();

  constructor(
    query: string,
    private readonly own: GroupedSessionOptions,
  ) {
    // The two grouping options are taken out of what the core receives; `own` keeps them for
    // `computeGroups`.
    const { groupBy: _, dateBuckets: __, ...options } = own;
    super(query, options, openingScope(options), TEXTS, true);
  }

  async loadGroup(groupKey: string, cursor?: string | null, signal?: AbortSignal): Promise<SessionGroupPage> {
    const prepared = this.result();
    const ids = this.idsByGroup.get(groupKey);
    const group = this.groups.find(({ key }) => key === groupKey);
    // Comes before the cursor is taken, so a key that no longer exists doesn't use one up.
    if (!ids || !group) throw new SearchSessionError("cursor-invalid", "The Board group is unavailable.");
    const offset = cursor ? this.takeCursor(cursor, groupKey) : 0;
    signal?.throwIfAborted();
    // Kept from before the wait. A refresh can replace the groups while the rows are built, and
    // the page must then carry the generation its ids came from.
    const { generation } = this;
    const results = await buildPageRows(prepared, ids.slice(offset, offset + this.pageSize));
    signal?.throwIfAborted();
    this.result();
    const { total, label } = group;
    // A page that a refresh overtook has no next one.
    const next = generation === this.generation ? this.issueCursor(offset + results.length, total, groupKey) : null;
    return { groupKey, groupLabel: label, results, total, cursor: next, parsed: prepared.parsed, generation };
  }

  protected override async adopt(prepared: PreparedSearch): Promise<() => readonly SessionGroup[]> {
    // All slow work happens here, on local values. The returned function sets both fields without
    // waiting in between, so no reader meets new groups with old ids, and an error leaves the old
    // ones in place.
    const { groups, idsByGroup } = await computeGroups(prepared, this.own);
    return () => {
      this.groups = groups;
      this.idsByGroup = idsByGroup;
      return groups;
    };
  }

  protected override arrangement() {
    return { groupBy: this.own.groupBy };
  }

  protected override countGroupIds(): number {
    // An id that stands in two groups counts twice: lists of 3 and 2 ids give 5.
    return [...this.idsByGroup.values()].reduce((count, ids) => count + ids.length, 0);
  }
}

async function computeGroups(
  { state, sortedIds, derived, generation }: PreparedSearch,
  options: GroupedSessionOptions,
) {
  const groups: SessionGroup[] = [];
  const idsByGroup = new Map<string, readonly string[]>();
  // Without a state there is nothing to group, and the grouping key is not checked either.
  if (!state) return { groups, idsByGroup };
  const { groupBy, dateBuckets } = options;
  // Accepts the listed fields and any key that starts with "custom:" or "derived:". For example,
  // "custom:Author" passes and "title" throws.
  if (!GROUPABLE.has(groupBy) && !/^(?:custom|derived):/.test(groupBy)) {
    throw new SearchSessionError("unsupported-grouping", "This Board grouping is not globally pageable.");
  }
  // Groups and their totals cover the whole result, so every row is needed and not just a page.
  const rows = await buildAllRows(sortedIds, state.universe.recordsById);
  const sources = rows as readonly FieldSource[];
  const { groupRows } = await import("../filters/search-filters");
  const needsRelations = options.totals || derived || groupBy.startsWith("derived:");
  const relations = needsRelations ? await loadRelations() : null;
  const totalSpecs = options.totals && relations ? collectTotalsSpecs(options.totals, relations) : null;
  // The grouping key and the totals share one list of rules, so that the values both need are
  // filled in together.
  const rules = [{ property: groupBy }, ...(totalSpecs?.values() ?? [])];
  let access: RowDerivedAccess | null = null;
  if (relations) {
    const use = { owner: state.data, generation, store: derivedValues };
    // Must finish before `groupRows`, which runs without waiting. The fill and the access get the
    // same rules and the same `use`, so they speak of the same store and generation.
    await fillDerivedValues(sources, derived, rules, use);
    access = prepareDerivedAccess(sources, derived, relations, rules, use);
  }
  const grouped = groupRows(rows, groupBy, state.match.dateContext, {
    ...(dateBuckets && { dateBuckets }),
    derived: access,
  });
  // Checked before any totals are computed. Exactly the maximum is still allowed.
  if (grouped.length > BOARD_MAX_GROUPS) {
    throw new SearchSessionError("group-limit-exceeded", `Board sessions support at most ${BOARD_MAX_GROUPS} groups.`);
  }
  let memberships = 0;
  for (const group of grouped) {
    // Adds up places in groups, not different rows. Two groups of 60,000 make 120,000 and exceed
    // the limit of 100,000, even if many rows stand in both.
    memberships += group.rows.length;
    if (memberships > SESSION_MAX_MATCHES) {
      const message = `Grouped sessions support at most ${SESSION_MAX_MATCHES} memberships.`;
      throw new SearchSessionError("result-limit-exceeded", message);
    }
    // A group without a key gets a fixed one, because the map and `loadGroup` need a string.
    const key = group.key ?? ALL_ROWS;
    idsByGroup.set(
      key,
      group.rows.map(({ id }) => id),
    );
    const totals =
      totalSpecs && relations
        ? await computeSearchTotals(group.rows as readonly FieldSource[], totalSpecs, relations, access as never)
        : null;
    // `totals` is left out, not set to null, when none were asked for.
    groups.push({ key, label: group.label || NO_VALUE, total: group.rows.length, ...(totals && { totals }) });
  }
  return { groups, idsByGroup };
}
