// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it } from "vitest";
import { openTestVault } from "../../vault/data-layer/test-vault";
import { installActiveDataLayer } from "../../vault/data-layer/workspace-scope";
import type { SearchResult } from "../result";
import type { ViewRow } from "./contract/columns";
import type { SearchViewOptions } from "./contract/options";
import type { ViewRowSource, ViewSessionOptions } from "./contract/session";
import { SearchViewController } from "./controller";

// Each test gets an empty vault of its own. The data layer is installed for the whole module
// scope, so it is taken out again after each test.
beforeEach(async () => installActiveDataLayer((await openTestVault({})).data));
afterEach(() => installActiveDataLayer(null));

const row = (id: string, status: string) =>
  ({ id, title: id, type: "task", status, tags: [], custom: {}, path: `${id}.md` }) as unknown as ViewRow;

/**
 * Mounts a controller on rows given by hand. The row source delivers them synchronously in
 * `start`, so a test can look at the view right after this returns.
 */
function mount(definition: object, rows: readonly ViewRow[], options: SearchViewOptions = {}): SearchViewController {
  const rowSource = ({ onRows }: ViewSessionOptions): ViewRowSource => ({
    start: () => onRows(rows, { rows, total: rows.length } as SearchResult<ViewRow>),
    stop() {},
    refresh() {},
    updateQuery() {},
    refreshDateSensitivity() {},
  });
  const config = { views: [{ id: "v", name: "Tasks", ...definition }] };
  // `rowSource` is spread last, so it wins over one in `options`.
  const view = new SearchViewController(document.createElement("div"), config, null, null, { ...options, rowSource });
  view.start();
  return view;
}

// One row is in an open group, one in a collapsed group and one in a hidden group. The table
// leaves out the last two, the list keeps the collapsed row, and the calendar keeps all three.
it.each([
  ["table", ["plan"]],
  ["list", ["plan", "trip"]],
  ["calendar", ["plan", "trip", "hidden"]],
])("shows in a %s what its groups can bring back", (type, shown) => {
  const group = { key: "status", collapsed: ["done"] };
  const rows = [row("plan", "todo"), row("trip", "done"), row("hidden", "cancelled")];
  const view = mount({ type, group, options: { hiddenGroups: { status: ["cancelled"] } } }, rows);
  expect(view.displayedRows().map(({ id }) => id)).toEqual(shown);
  view.destroy();
});

it("says what to do first where a press would change nothing", () => {
  const view = mount({ type: "table" }, [], { configurationEditToggle: true });
  const sort = () => view.editActiveView((active) => ({ ...active, sort: [{ key: "title", dir: "asc" }] }));
  // The same edit is tried twice. Before editing is switched on it must leave the sort empty and
  // show the hint; afterwards it must go through.
  sort();
  expect(view.active.sort).toEqual([]);
  expect(view.container.textContent).toContain("Choose “Edit layout” first");
  view.setEditing(true);
  sort();
  expect(view.active.sort).toHaveLength(1);
  view.destroy();
});
