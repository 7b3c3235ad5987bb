/*
 * Turns the search presentations that plug-ins registered into layouts for search views. `refresh`
 * reads the registry and publishes one entry per record. The layout of an entry mounts the
 * presentation in a container of its own and passes it snapshots of the view, at first through the
 * controller and then with each `update`. These snapshots hold copies of the rows, without notes
 * that plug-ins may not read.
 */
import { cloneJson } from "../../../shared/json/values";
import { buildElement } from "../../kit/build-element";
import type { SearchPresentationRow, SearchPresentationSnapshot } from "../../records/plugin-api/native-api";
import type { SearchViewDefinition } from "../../records/search/search-config";
import type { ViewRow } from "../../results/contract/columns";
import type { LayoutEntry, ResultLayout } from "../../results/contract/layouts";
import type { SearchView } from "../../results/contract/view";
import { setPluginLayouts } from "../../results/layouts";
import type { ReportPluginError } from "../contracts/errors";
import type { ContributionLookup, SearchPresentationRecord } from "../contracts/registry";
import { PLUGIN_ROOT_ATTRIBUTE } from "./plugin-styles";
import { mountSearchPresentation, type PresentationMount } from "./presentation-mount";
import { type PresentationOptionsSchema, resolvePresentationOptions } from "./presentation-options";

/** Offers the presentations of plug-ins among the layouts of search views. */
export class PluginSearchLayouts {
  private entries = new Map<SearchPresentationRecord, LayoutEntry>();

  constructor(
    private readonly registry: Pick<ContributionLookup, "list">,
    private readonly reportError: ReportPluginError,
  ) {}

  /** Call it when plug-ins came, went or changed. */
  refresh(): void {
    const records = this.registry.list("searchPresentations");
    // Skips the call when there was nothing before and is nothing now. When the last record goes,
    // the old entries are still there, so the empty list is published.
    if (records.length === 0 && this.entries.size === 0) return;
    // A record that stays keeps its entry, and with it the layout that knows its mounted
    // presentations. A new record object gets a new entry.
    this.entries = new Map(records.map((record) => [record, this.entries.get(record) ?? this.entryOf(record)]));
    setPluginLayouts([...this.entries.values()]);
  }

  private entryOf(record: SearchPresentationRecord): LayoutEntry {
    const layout = presentationLayout(record, (error) =>
      this.reportError(error, { pluginId: record.pluginId, phase: "search-presentation" }),
    );
    return { type: record.globalId, title: record.title, context: "table", load: async () => layout };
  }
}

function presentationLayout(
  record: SearchPresentationRecord,
  reportError: (error: unknown) => void,
): ResultLayout<SearchView> {
  // Finds the mount for `update` by the element it was rendered into. Being weak, the map doesn't
  // keep discarded elements alive.
  const mounts = new WeakMap<Element, PresentationMount>();
  return {
    render(results, _rows, _definition, view) {
      const container = buildElement("div", { [PLUGIN_ROOT_ATTRIBUTE]: record.pluginId });
      results.append(container);
      const mount = mountSearchPresentation({
        container,
        create: (...values) => record.create(...values),
        controller: Object.freeze({
          // A getter, so each read shows the view as it is at that moment.
          get snapshot() {
            return presentationSnapshot(view);
          },
          async loadMore() {
            // Loads all remaining rows, not just one more page.
            await view.loadAllRows();
            return presentationSnapshot(view);
          },
          retry: () => view.refresh(),
        }),
        retry: () => view.render(),
        reportError,
      });
      mounts.set(results, mount);
      return { dispose: () => mount.destroy() };
    },
    update(results, _rows, _definition, view) {
      const mount = mounts.get(results);
      mount?.update(presentationSnapshot(view));
      // False tells the caller that nothing is mounted in this element, so there was nothing to
      // update.
      return mount !== undefined;
    },
    // Options of the earlier layout are dropped and replaced by the declared defaults: a schema
    // with a `size` default of 3 gives `{ size: 3 }`.
    adopt: (definition: SearchViewDefinition) => ({
      ...definition,
      options: resolvePresentationOptions(record.options as unknown as PresentationOptionsSchema, {}),
    }),
  };
}

function presentationSnapshot(view: SearchView): SearchPresentationSnapshot {
  const { active, data, options, result, parts } = view;
  // Notes that plug-ins can't see aren't found for them either.
  const isSeen = (row: ViewRow) => row._asset === true || data.readablePluginNoteMeta(row.id) !== null;
  const visible = view.rows.filter(isSeen);
  // Rows are copied so that a plug-in can't change those of the view, and keyed by id so that the
  // groups can reuse the same copies.
  const copies = new Map(
    visible.map((row) => {
      const copy = options.presentationRowSnapshot ? options.presentationRowSnapshot(row) : cloneJson(row);
      return [row.id, copy as SearchPresentationRow];
    }),
  );
  // A row that was filtered out above has no copy and drops out of its group too.
  const copiesOf = (rows: readonly ViewRow[]) =>
    rows.map(({ id }) => copies.get(id)).filter((row) => row !== undefined);
  const rows = [...copies.values()];
  // Takes hidden rows off the total, as far as they are loaded. With a total of 50, 20 loaded and
  // 3 of them hidden, this is 47; the 17 visible rows then mean that there is a next page.
  const queryTotal = (result?.total ?? 0) - (view.rows.length - rows.length);
  const selected = parts.selection?.selectedIds ?? new Set();
  return Object.freeze<SearchPresentationSnapshot>({
    presentationId: active.type,
    viewId: active.id,
    options: cloneJson(active.options ?? {}) as SearchPresentationSnapshot["options"],
    rows,
    groups: view.groups().map((group) => ({
      key: group.key,
      label: group.label || group.key,
      rows: copiesOf(group.rows),
    })),
    loaded: rows.length,
    total: rows.length,
    queryTotal,
    hasNextPage: rows.length < queryTotal,
    selection: [...copies.keys()].filter((id) => selected.has(id)),
  });
}
