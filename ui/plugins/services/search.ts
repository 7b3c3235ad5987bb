/*
 * Answers the searches of plug-ins, either one page at a time or as a store that follows the
 * vault. Both ways go through `findPage`, which runs the application's search in the scoped vault,
 * drops what the plug-in may not see and leaves cursors to `readPage`. For the live case the
 * application's own result store is given that function as its source, along with vault changes in
 * which hidden notes count as deleted. Rows travel with an inner id until `toPageDto` strips it
 * and freezes the page for the plug-in.
 */
import { nextTurn } from "../../../shared/fs/next-turn";
import { PLUGIN_LIMITS } from "../../records/plugin-api/limits";
import type { PluginSearchStore } from "../../records/plugin-api/method-types";
import type { PluginSearchObservation, PluginSearchPageDto } from "../../records/plugin-api/method-values";
import type { JsonValue } from "../../records/plugin-api/shapes";
import { isErrorCode } from "../../records/plugin-api/text-rules";
import type { SearchDateContext } from "../../records/search/date-groups";
import { getSearchDateContext, subscribeSearchWeekStart } from "../../search/dates/context";
import { searchVault } from "../../search/engine/search-vault";
import type { QueryDiagnostic } from "../../search/language/query";
import { createQueryResultStore } from "../../search/live/result-store";
import type { SearchFailure, SearchResult, SearchResultRow } from "../../search/result";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { isByPlugin } from "../../vault/index/changed-by";
import type { VaultChange } from "../../vault/index/changes";
import { collectNotePropertyValues } from "../../vault/index/property-rules";
import type { NoteMeta } from "../../vault/index/records";
import { pluginError } from "./errors";
import { oncePerChange } from "./note-changes";
import { notePropertiesDto } from "./note-records";
import { PageRows, pageSize, readPage } from "./pages";
import type { PluginService, ServiceContext } from "./service-context";

type RowDto = PluginSearchPageDto["rows"][number];
type Diagnostic = PluginSearchPageDto["diagnostics"][number];

/** A result with the key by which the vault's changes name it. */
interface FoundRow {
  /**
   * Needed beside the row, because bare files and assets show plug-ins an id of null.
   */
  readonly id: string;
  readonly row: RowDto;
}
/**
 * The diagnostics are still those of the engine here; `toPageDto` limits their number and checks
 * their fields.
 */
type FoundPage = Pick<SearchResult<FoundRow>, "rows" | "total" | "cursor" | "dateContext"> & {
  readonly diagnostics: readonly QueryDiagnostic[];
};

interface FindRequest extends Pick<PluginSearchObservation, "includeBare" | "includeAssets" | "signal"> {
  readonly limit?: number;
  readonly cursor?: string | null;
  /** The clock for relative dates. Further pages keep that of the first one. */
  readonly dateContext?: SearchDateContext;
}

const MAX_QUERY_CHARACTERS = 8_192;
const MAX_DIAGNOSTICS = 32;
const UNANSWERED = "Search query could not be evaluated.";

/** The vault's search without private and locked notes. */
export const searchService: PluginService = (context) => ({
  "search.query": async (query, options) => toPageDto(await findPage(context, query, options)),
  "search.observe": (request) => observeSearch(context, request),
});

async function findPage(context: ServiceContext, query: string, request: FindRequest = {}): Promise<FoundPage> {
  const { limit, cursor, includeBare = true, includeAssets = true, signal } = request;
  const size = pageSize(limit, PLUGIN_LIMITS.searchPageDefaultItems, PLUGIN_LIMITS.searchPageMaxItems);
  if (query.length > MAX_QUERY_CHARACTERS) throw pluginError("invalid-input", "The search query is too long.");
  // A cursor is good only for the same values. The size goes in after its default is applied, so
  // leaving out the limit and giving the default one are the same request.
  const parameters = [query, size, includeBare, includeAssets];
  // Used when there is no cursor. Later pages get the offset and the clock that the page before
  // them returned as `next`.
  const first = { offset: 0, dateContext: request.dateContext ?? getSearchDateContext() };
  return readPage(context, { operation: "search.query", parameters, cursor, first }, ({ offset, dateContext }) =>
    context.vault.run(async (data) => {
      // A plug-in on trial gets no assets that belong to private notes. The setting acts inside
      // the search, so `total` leaves them out too.
      const { results, total, parsed, error } = await searchVault(query, {
        ...{ limit: size, offset, dateContext, includeBare, includeAssets },
        ...{ matchLines: false, includePrivateAssets: !context.activation.isTrial },
        ...(signal && { signal }),
      });
      // The signal may have fired while the search ran. Throwing here keeps a page that nobody
      // awaits from leaving a cursor behind.
      if (signal?.aborted) throw pluginError("cancelled", "The plugin search was cancelled.");
      const found = new PageRows<FoundRow>(size);
      // Counts the results dealt with, not the rows given. A hidden result yields no row but is
      // passed over all the same, while a row that no longer fits ends the page uncounted, so that
      // the next page begins with it. With three results of which the second is hidden, there are
      // two rows and `next` is 3; if the third doesn't fit, it is 2.
      let next = offset;
      for (const result of results) {
        const row = toSearchRowDto(data, result);
        if (row && !found.add({ id: result.id, row })) break;
        next += 1;
      }
      const diagnostics = error?.diagnostics ?? parsed?.diagnostics ?? [];
      const page = {
        ...{ rows: found.items, total, dateContext },
        diagnostics: diagnostics.length === 0 && error ? [diagnosticOf(error)] : diagnostics,
      };
      // Another page needs both progress and something left. With a total of 4 and pages of 3, the
      // first ends at 3 and gets a `next`, the second ends at 4 and gets null. Without the first
      // condition, a page that took in nothing would point to itself for ever.
      return { page, next: next > offset && next < total ? { offset: next, dateContext } : null };
    }),
  );
}

/**
 * Has no positions, which the cast conceals from the type checker; `toDiagnosticDto` turns the
 * missing ones into null.
 */
function diagnosticOf({ code, message = UNANSWERED }: SearchFailure): QueryDiagnostic {
  return { code, message, severity: "error" } as QueryDiagnostic;
}

/** Null for a note that has been hidden since it was found. */
function toSearchRowDto(data: VaultDataLayer, result: SearchResultRow): RowDto | null {
  if (result._asset) {
    const { title, path } = result;
    return { kind: "asset", id: null, title, path, properties: valuesOf(result), propertiesRevision: null };
  }
  // Asks the index as it is now instead of trusting the result, and takes the row's values from
  // there too.
  const meta = data.readablePluginNoteMeta(result.id);
  return meta && noteRow(meta, result._bare === true);
}

/**
 * Serves both new results and rows patched after a change, so that the two have the same form.
 */
function noteRow(meta: NoteMeta, isBare: boolean): RowDto {
  const { id, title, path, values: properties, propertiesRevision } = notePropertiesDto(meta);
  return isBare
    ? { kind: "bare-file", id: null, title, path, properties, propertiesRevision: null }
    : { kind: "note", id, title, path, properties, propertiesRevision };
}

/**
 * An asset has no note record. The cast passes off these four fields as one, so that assets get
 * their values by the same rules as notes.
 */
function valuesOf({ title, type, subdir, filename }: SearchResultRow): Readonly<Record<string, JsonValue>> {
  const values = collectNotePropertyValues({ title, type, subdir, filename } as NoteMeta);
  return Object.fromEntries(values) as Readonly<Record<string, JsonValue>>;
}

function toPageDto({ rows, total, cursor, diagnostics, dateContext }: FoundPage): PluginSearchPageDto {
  const { now, weekStart, timeZone } = dateContext ?? getSearchDateContext();
  return Object.freeze<PluginSearchPageDto>({
    rows: Object.freeze(rows.map(({ row }) => row)),
    ...{ total, cursor },
    diagnostics: Object.freeze(diagnostics.slice(0, MAX_DIAGNOSTICS).map(toDiagnosticDto)),
    dateContext: Object.freeze({ now: now.toISOString(), weekStart, timeZone }),
  });
}

/**
 * Takes nothing on trust from the engine's diagnostics: an unfit code becomes "invalid-query", an
 * empty message the general one, and any severity but "warning" an error. A position of 0 stays 0,
 * while -1, NaN or a missing one becomes null.
 */
function toDiagnosticDto({ code, message, severity, start, end }: Partial<QueryDiagnostic>): Diagnostic {
  const positionOr = (at: number | undefined) => (Number.isSafeInteger(at) && at! >= 0 ? at! : null);
  return Object.freeze<Diagnostic>({
    code: isErrorCode(code) ? code : "invalid-query",
    message: (message || UNANSWERED).slice(0, PLUGIN_LIMITS.boundedErrorMessageCharacters),
    severity: severity === "warning" ? "warning" : "error",
    ...{ start: positionOr(start), end: positionOr(end) },
  });
}

function observeSearch(context: ServiceContext, request: PluginSearchObservation): PluginSearchStore {
  const { query, pageSize: limit, visible = true, signal, includeBare = true, includeAssets = true } = request;
  const { vault, cursors, activation } = context;
  const ownerKey = activation.scope.scopeId;
  const size = pageSize(limit, PLUGIN_LIMITS.searchPageDefaultItems, PLUGIN_LIMITS.searchPageMaxItems);
  // A signal that has already fired sends no further event, so the listener added below would
  // never destroy the store.
  if (signal?.aborted) throw pluginError("cancelled", "The reactive search view was already disposed.");
  const store = createQueryResultStore<FoundRow>({
    ...{ query, pageSize: size, includeBare, includeAssets, visible },
    queryPage: (text, page) => findPage(context, text, page),
    subscribe(handler) {
      // Ending the subscription stops new events, but one may already be waiting for its turn. The
      // flag keeps that one from reaching a handler that is done.
      let isOver = false;
      const stop = vault.listen((data) =>
        data.onVaultChange((event) => {
          // Worked out at once, while the index is as the event describes it, and not after the
          // wait below.
          const changes = withoutHidden(data, event);
          // The vault may still be writing. Code of plug-ins hears of it later.
          void nextTurn().then(() => isOver || handler({ ...event, changes }));
        }),
      );
      return () => {
        isOver = true;
        stop();
      };
    },
    getDateContext: getSearchDateContext,
    subscribeWeekStart: subscribeSearchWeekStart,
    normalizeResult: (found) => (found ?? {}) as Partial<SearchResult<FoundRow>>,
    patchRow: ({ id, row }, meta) => (meta ? { id, row: noteRow(meta, row.kind === "bare-file") } : undefined),
    // The plug-in knows what it changed of a note's properties.
    isSelfOrigin: ({ kind, bodyChanged, changedKeys = [], origin }) =>
      kind === "updated" && !bodyChanged && changedKeys.length > 0 && isByPlugin(origin, activation.plugin.id),
    releaseCursor: (cursor) => cursors.delete(cursor, { ownerKey }),
    // Takes the listener off a signal that may outlive the store and would otherwise keep hold of
    // it. `store` is read only when this runs, after it has been assigned.
    onDestroy: () => signal?.removeEventListener("abort", store.destroy),
  });
  signal?.addEventListener("abort", store.destroy, { once: true });
  return withPages(store);
}

/** What was hidden has gone, for a plug-in. */
const withoutHidden = oncePerChange((data, { changes }) =>
  changes.flatMap((change): readonly VaultChange[] => {
    // If "b" becomes private, its update arrives as a deletion and the row goes. A note hidden
    // from its creation on is left out altogether, since a deletion would tell of something that
    // the plug-in never saw.
    if (change.kind === "deleted" || data.readablePluginNoteMeta(change.id)) return [change];
    return change.kind === "created" ? [] : [{ ...change, kind: "deleted" }];
  }),
);

/** The store as plug-ins know it, with pages in the place of the application's own results. */
function withPages(store: ReturnType<typeof createQueryResultStore<FoundRow>>): PluginSearchStore {
  // One result gives one page, so whoever reads `snapshot` twice gets the same object and can
  // compare by identity. The weak keys let a page go together with its result.
  const pages = new WeakMap<object, PluginSearchPageDto>();
  const pageOf = (result: SearchResult<FoundRow>): PluginSearchPageDto => {
    const { error, diagnostics } = result;
    // The store can hold a failure without diagnostics of its own; a plug-in must still be told
    // that something went wrong.
    const told = diagnostics.length === 0 && error ? [diagnosticOf(error)] : diagnostics;
    const page = pages.get(result) ?? toPageDto({ ...result, diagnostics: told });
    pages.set(result, page);
    return page;
  };
  const subscriptions = new Map<(page: PluginSearchPageDto) => void, { dispose(): void }>();
  return Object.freeze<PluginSearchStore>({
    // A getter, so that the frozen object still shows the store's present state and not that of
    // its creation.
    get snapshot() {
      return pageOf(store.snapshot);
    },
    get diagnostics() {
      return pageOf(store.snapshot).diagnostics;
    },
    get hasNextPage() {
      return store.hasNextPage;
    },
    subscribe(listener) {
      // Subscribing the same listener again replaces its earlier subscription; otherwise it would
      // be called twice for each result, and `unsubscribe` could end only the later one.
      subscriptions.get(listener)?.dispose();
      const subscription = store.subscribe((result) => listener(pageOf(result)));
      subscriptions.set(listener, subscription);
      return subscription;
    },
    unsubscribe(listener) {
      // A listener that was never subscribed is passed over without an error.
      subscriptions.get(listener)?.dispose();
      subscriptions.delete(listener);
    },
    setVisible: (isVisible) => store.setVisible(isVisible),
    // Gives the caller what `pageOf` makes of the result, so a page that listeners were also given
    // is the same object.
    nextPage: async () => pageOf(await store.nextPage()),
    loadMore: async () => pageOf(await store.loadMore()),
    retry: () => store.retry(),
    destroy: () => store.destroy(),
  });
}
