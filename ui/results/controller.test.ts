// @vitest-environment happy-dom
import { beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { unsavedProperties } from "../editor/pane/unsaved-properties";
import { PropertyDefinitionStore } from "../note/properties/definition-store";
import { installPropertyServices } from "../note/properties/services";
import { tellOfDoneOccurrence } from "../note-actions/done-occurrences";
import type { SearchResult } from "../search/result";
import type { TypeChangeResult } from "../vault/data-layer/operations/audit";
import { noteText, openTestVault } from "../vault/data-layer/test-vault";
import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";
import { applyBulkPropertyUpdate } from "./bulk/property-update";
import { runBulkTypeChange } from "./bulk/set-type";
import { ALL_ROWS_KEY, BULK_WRITE_LIMIT } from "./constants";
import type { ViewRow } from "./contract/columns";
import type { SearchViewOptions } from "./contract/options";
import type { ViewRowSource, ViewSessionOptions } from "./contract/session";
import { SearchViewController } from "./controller";
import { commitRowDrop } from "./selection/row-drops";

/**
 * `mount` reads this variable when it is called, so a test that needs its own files must assign
 * `vault` before it mounts. Otherwise the view would write to the empty vault opened here, while
 * the test looks at another.
 */
let vault: VaultDataLayer;
beforeEach(async () => {
  vault = (await openTestVault({})).data;
});

/**
 * Both ends of a drop in a table without groups. A drop from PLACE to PLACE is thus a pure
 * reorder, and its result is found in `manualOrder` under ALL_ROWS_KEY.
 */
const PLACE = { groupBy: "", groupKey: ALL_ROWS_KEY };
/**
 * Fills just the members that these tests touch, hence the cast. The path is derived from the id,
 * so a row stands for a vault file only where that file is named `<id>.md`.
 */
const row = (id: string, status: string) =>
  ({ id, title: id, type: "task", status, tags: [], custom: {}, path: `${id}.md` }) as unknown as ViewRow;

/**
 * Mounts a view whose rows come from the test instead of a search, while its writes still go to
 * the real `vault`. Pass `all` to make `rows` look like one page out of a longer result.
 */
function mount(
  definition: object,
  rows: readonly ViewRow[],
  options: SearchViewOptions = {},
  all = rows,
): SearchViewController {
  // Compares the arrays themselves and not their contents: without a fourth argument `all` is
  // `rows`, and the result is unpaged. With `all.slice(2, 4)` and five rows it says two rows per
  // page, two pages and a total of five.
  const pagination = all === rows ? null : { pageIndex: 0, pageSize: rows.length, pageCount: 2 };
  // Rows are delivered synchronously by `start`, so a test can read them as soon as `mount`
  // returns. `refresh` and `updateQuery` do nothing: a later change in `view.rows` must come from
  // the view's own patches or from the test, never from a new search.
  const rowSource = ({ onRows }: ViewSessionOptions): ViewRowSource => ({
    start: () => onRows(rows, { rows, total: all.length, pagination } as SearchResult<ViewRow>),
    loadAll: async () => {
      // Hands over the full rows before it answers, and without `pagination`, so the view already
      // holds all pages when whoever awaited the load goes on.
      onRows(all, { rows: all, total: all.length } as SearchResult<ViewRow>);
      return all;
    },
    stop() {},
    refresh() {},
    updateQuery() {},
  });
  // The definition is spread last, so a test may replace the id and the name as well.
  const config = { views: [{ id: "v", name: "Tasks", ...definition }] };
  // `rowSource` comes after the options and can't be replaced by them; `dataAdapter` comes before
  // and can.
  const view = new SearchViewController(document.createElement("div"), config, null, null, {
    dataAdapter: vault,
    ...options,
    rowSource,
  });
  view.start();
  return view;
}

it.each([
  ["table", ["plan"]],
  ["list", ["plan", "trip"]],
  ["calendar", ["plan", "trip", "hidden"]],
])("shows in a %s what its groups can bring back", (type, shown) => {
  // The group "done" is collapsed and "cancelled" is hidden. The table leaves out the rows of
  // both, the list leaves out just the hidden group's, and the calendar leaves out neither, which
  // gives one, two and three rows.
  const group = { key: "status", collapsed: ["done"] };
  const rows = [row("plan", "todo"), row("trip", "done"), row("hidden", "cancelled")];
  const view = mount({ type, group, options: { hiddenGroups: { status: ["cancelled"] } } }, rows);
  expect(view.displayedRows().map(({ id }) => id)).toEqual(shown);
  view.destroy();
});

it("says what to do first where a press would change nothing", () => {
  // With this option the view starts out locked. The same `sort` call runs twice with nothing but
  // `setEditing(true)` in between, so the lock alone accounts for the first call changing nothing.
  const view = mount({ type: "table" }, [], { configurationEditToggle: true });
  const sort = () => view.editActiveView((active) => ({ ...active, sort: [{ key: "title", dir: "asc" }] }));
  sort();
  expect(view.active.sort).toEqual([]);
  expect(view.container.textContent).toContain("Choose “Edit layout” first");
  view.setEditing(true);
  sort();
  expect(view.active.sort).toHaveLength(1);
  view.destroy();
});

it("keeps what was filled in for a new note until it can be made", async () => {
  const { data, paths } = await openTestVault({});
  vault = data;
  const view = mount({ type: "list" }, [], { allowCreate: true });
  // `vi.waitFor` tries again as long as its callback throws. A missing element must therefore
  // throw; returning null would end the wait at once.
  const find = <Found extends HTMLElement>(selector: string) =>
    vi.waitFor(() => {
      const found = document.querySelector<Found>(selector);
      if (!found) throw new Error(`There is no ${selector}.`);
      return found;
    });
  view.openNewRow();
  const title = await find<HTMLInputElement>('[role="dialog"] input[type="text"]');
  title.value = "Plan";
  // Only the first call fails; the next one reaches the real `create`. As the title isn't typed
  // again, "Plan.md" can appear only if the action in the toast still has what was filled in.
  vi.spyOn(data, "create").mockRejectedValueOnce(new Error("The disk is full."));
  (await find('[data-testid="quick-note-confirm"]')).click();
  const again = await find(".quimbel-toast-action");
  expect(again.closest(".quimbel-toast")?.textContent).toContain("Create failed: The disk is full.");
  again.click();
  await vi.waitFor(async () => expect((await paths()).join()).toContain("Plan.md"));
  view.destroy();
});

/**
 * A view of 210 notes, all selected and about to become tasks. `onCommit` runs before each of them changes, and may
 * answer in its place.
 */
async function becomingTasks(onCommit: (view: SearchViewController, id: string) => unknown) {
  // The number must stay above 200: the test that cancels expects 200 notes to be changed and 10
  // to be left over.
  const ids = Array.from({ length: 210 }, (_, index) => `n${index}`);
  const files = ids.map((id) => [`${id}.md`, `---\nid: ${id}\ntitle: ${id}\n---\n`]);
  const { data } = await openTestVault(Object.fromEntries(files));
  vault = data;
  const dialogs = { chooseNoteType: async () => "task", decideTypeChange: async () => "keep" as const };
  const rows = ids.map((id) => ({ ...row(id, ""), type: "note" }));
  const view = mount({ type: "list" }, rows, { dialogs });
  view.parts.selection?.setSelection(ids);
  // Taken before the spy replaces it. Looked up later, it would be the mock itself, which would
  // then call itself without end.
  const commit = data.commitNoteTypeChange;
  vi.spyOn(data, "commitNoteTypeChange").mockImplementation(async (...given) => {
    // The write waits for `onCommit`, so a test can destroy the view or press a button at exactly
    // this point. An answer other than undefined is passed on as the outcome and the note stays
    // unwritten; undefined lets the real change go ahead.
    const answer = (await onCommit(view, given[0])) as TypeChangeResult | undefined;
    return answer ?? commit(...given);
  });
  // `others` lists the ids of the files that aren't tasks yet. It asks the vault and not the view,
  // so it also works after the view is destroyed.
  return { view, others: () => data.listFiles().flatMap(({ id, type }) => (type === "task" ? [] : id)) };
}

it("gives all selected notes their new type, and says so, although the view is left meanwhile", async () => {
  // Runs before each commit, so `destroy` is called again and again on the same view and has to
  // put up with that. The message is then looked for in the document, since the view can't show it
  // any more.
  const { view, others } = await becomingTasks((left) => left.destroy());
  await runBulkTypeChange(view);
  expect(others()).toEqual([]);
  expect(document.querySelector(".quimbel-toast:last-child")?.textContent).toContain("Changed 210 files to Task");
});

it("gives a note its new type, too, that others kept from changing for long", async () => {
  // Counts down for "n7" alone, because `&&` skips the decrement for other ids. Its first four
  // attempts see 4, 3, 2 and 1 and are refused; the fifth sees 0 and goes through. The bulk change
  // must therefore try at least five times before it gives up on a note.
  let refusals = 4;
  const { view, others } = await becomingTasks((_, id) => {
    const isRefused = id === "n7" && refusals-- > 0;
    return isRefused ? { status: "conflict", reason: "definition-revision" } : undefined;
  });
  await runBulkTypeChange(view);
  expect(others()).toEqual([]);
  expect(view.container.textContent).toContain("Changed 210 files to Task");
  view.destroy();
});

it("gives no more notes their new type once that is cancelled, and keeps those selected", async () => {
  // Throws while there is no Cancel button, so that `vi.waitFor` keeps looking until the progress
  // message has one.
  const cancel = () => {
    const button = [...document.querySelectorAll("button")].find(({ textContent }) => textContent === "Cancel");
    if (!button) throw new Error("It can't be cancelled yet.");
    button.click();
  };
  let cancelled: Promise<void> | undefined;
  // `??=` makes all commits wait for one and the same press, so Cancel comes before the first note
  // is written. Even so 200 notes get their type: what is already under way is finished, and the
  // cancel spares the 10 after it.
  const { view, others } = await becomingTasks(() => (cancelled ??= vi.waitFor(cancel)));
  await runBulkTypeChange(view);
  expect(others()).toHaveLength(10);
  // Those left over stay selected, so the same action can be started again for just them. Both
  // sides are sorted because the order of the selection doesn't matter here.
  expect([...view.parts.selection!.selectedIds].sort()).toEqual(others().sort());
  expect(view.container.textContent).toContain("Changed 200 of 210 files to Task, then stopped");
  view.destroy();
});

it.each([
  ["before a row", "d", "c", "abdce"],
  ["behind the last row", "c", null, "abdce"],
])("keeps the other pages in place when a row is put %s of its own", async (_, id, before, order) => {
  const all = [..."abcde"].map((each) => row(each, ""));
  // The page shows "c" and "d"; "a" and "b" come before it and "e" after it. Putting "d" before
  // "c" gives a b d c e. Putting "c" behind the last row, with `before` null, means behind "d",
  // the last on this page, and not behind "e", so the order is the same.
  const view = mount({ type: "table" }, all.slice(2, 4), {}, all);
  await commitRowDrop(view, { ids: [id], from: PLACE, to: PLACE, before });
  expect(view.displayedRows().map((each) => each.id)).toEqual([...order]);
  view.destroy();
});

it.each([
  ["another view has come to the front", (view: SearchViewController) => view.switchActiveView("other"), [..."abcde"]],
  ["there is still one page", () => {}, [..."cd"]],
])("leaves all orders as they are if %s once the rows are loaded", async (_, interfere, loaded) => {
  const all = [..."abcde"].map((each) => row(each, ""));
  const view = mount({ type: "table" }, all.slice(2, 4), {}, all);
  // The second view is a copy of the first, so an order that is stored in the wrong one of them
  // would show up in the final check.
  view.applyConfigPatch({ views: [view.active, { ...view.active, id: "other" }] });
  // Bound before the spy is set, so that the mock can still reach the real method.
  const load = view.loadAllRows.bind(view);
  vi.spyOn(view, "loadAllRows").mockImplementation(() => {
    // Interferes after the drop has asked for the rows and before it gets them. The drop has to
    // check again after that wait: in one case another view is active by then, in the other the
    // answer still holds just "c" and "d", from which no order of all five can be made.
    interfere(view);
    return loaded.length > 2 ? load() : Promise.resolve(view.rows);
  });
  await commitRowDrop(view, { ids: ["d"], from: PLACE, to: PLACE, before: "c" });
  expect(view.config.views.map(({ manualOrder }) => manualOrder ?? {})).toEqual([{}, {}]);
  expect(view.container.textContent).toContain("Could not reorder");
  view.destroy();
});

it("has the rows of all pages although notes change, and none of a view that was left", async () => {
  const files = Object.fromEntries([..."abcdefghijkl"].map((id) => [`${id}.md`, noteText(id, id)]));
  const { data } = await openTestVault(files);
  vault = data;
  // An observer that never reports anything as in view, so nothing is loaded or drawn because of
  // scrolling. It is taken away again at the end of the test.
  vi.stubGlobal(
    "IntersectionObserver",
    class {
      observe() {}
      disconnect() {}
    },
  );
  // Twelve notes at ten per page: the view starts with 10 rows, and loading all must give 12.
  const table = { name: "Notes", type: "table", pagination: { mode: "custom", pageSize: 10 } };
  const filter = [{ property: "title", operator: "contains", value: "b" }];
  const config = {
    query: "type:note",
    views: [
      { id: "all", ...table },
      { id: "one", ...table, filter },
    ],
  };
  const view = new SearchViewController(document.createElement("div"), config, null, null, { dataAdapter: vault });
  view.start();
  await vi.waitFor(() => expect(view.rows).toHaveLength(10));
  // A single reading that can't match the next, as if notes had changed while the pages were being
  // fetched. `loadAllRows` has to cope with it and still give all 12 rows.
  vi.spyOn(data, "getSourceGeneration").mockReturnValueOnce(-1);
  expect(await view.loadAllRows()).toHaveLength(12);
  await vi.waitFor(() => expect(view.rows).toHaveLength(10));
  view.parts.selection!.toggle("a");
  // The spy calls through. It is there to get hold of the promise that the button starts, which
  // the test awaits further down.
  const load = vi.spyOn(view, "loadAllRows");
  [...view.container.querySelectorAll("button")].find(({ textContent }) => textContent === "Select all 12")!.click();
  // Switches while the 12 rows are still being fetched. When they arrive they belong to a view
  // that was left: they must neither replace the one row whose title contains "b" nor end up
  // selected.
  view.switchActiveView("one");
  await load.mock.results[0]!.value;
  await vi.waitFor(() => expect(view.rows.map(({ id }) => id)).toEqual(["b"]));
  expect([...view.parts.selection!.selectedIds]).toEqual([]);
  view.destroy();
  vi.unstubAllGlobals();
});

it("goes on with all selected files once a change has given them their ids, also those of other pages", async () => {
  const names = Array.from({ length: 12 }, (_, index) => String.fromCharCode(97 + index));
  // The files hold nothing but a letter, with no header and no id. The first write gives them ids,
  // so the ids that the selection was made with stop being the right ones.
  const { data } = await openTestVault(Object.fromEntries(names.map((name) => [`${name}.md`, name])));
  vault = data;
  const pagination = { mode: "custom", pageSize: 10 };
  const config = { query: "type:note", views: [{ id: "all", name: "Notes", type: "table", pagination }] };
  const view = new SearchViewController(document.createElement("div"), config, null, null, { dataAdapter: vault });
  view.start();
  await vi.waitFor(() => expect(view.rows).toHaveLength(10));
  const { selection } = view.parts;
  selection!.setSelection((await view.loadAllRows()).map(({ id }) => id));
  // Goes back to one page of 10 rows, while the selection still spans 12. `rowOf` must find the
  // other two as well, or `selected()` would drop them and the bulk edit would miss them.
  view.refresh();
  await vi.waitFor(() => expect(view.rows).toHaveLength(10));
  const selected = () => [...selection!.selectedIds].flatMap((id) => view.rowOf(id) ?? []);
  expect(selected()).toHaveLength(12);
  // The first round brings the new ids, the second shows that the selection has followed them:
  // with stale ids fewer than 12 rows would be found for "Bo".
  for (const Author of ["Ada", "Bo"]) {
    expect(await applyBulkPropertyUpdate(view, selected(), { Author })).toEqual({ updated: 12, failed: 0 });
    const authors = () => data.listFiles().filter(({ custom }) => custom?.["Author"] === Author);
    expect(authors()).toHaveLength(12);
    await vi.waitFor(() =>
      expect(
        selected()
          .map(({ id }) => id)
          .sort(),
      ).toEqual(
        authors()
          .map(({ id }) => id)
          .sort(),
      ),
    );
  }
  view.destroy();
});

it("says and finds the next morning what is due then", async () => {
  const task = (id: string, due: string) => noteText(id, id, "", `type: task\ndue: ${due}\n`);
  const { data } = await openTestVault({ "a.md": task("a", "2026-12-31"), "b.md": task("b", "2027-01-01") });
  vault = data;
  vi.stubGlobal(
    "IntersectionObserver",
    class {
      observe() {}
      disconnect() {}
    },
  );
  // Months count from 0, so this is five minutes before midnight on 31 December 2026. Three
  // minutes later it is still the same day; four more make it about 00:02 on 1 January.
  // `vi.waitFor` moves the fake clock on a little too, which the margins allow for.
  vi.useFakeTimers({ now: new Date(2026, 11, 31, 23, 55) });
  const columns = [{ key: "title" }, { key: "due" }];
  const filter = [{ property: "due", operator: "is", value: "today" }];
  const open = (view: object) => {
    const config = { query: "type:task", views: [{ id: "v", name: "Tasks", type: "table", columns, ...view }] };
    const opened = new SearchViewController(document.createElement("div"), config, null, null, { dataAdapter: vault });
    opened.start();
    return opened;
  };
  // `all` shows how the dates are worded, `due` what the filter "today" finds. At midnight "b"
  // goes from tomorrow to today and "a" from today to yesterday, so the one must be reworded and
  // the other searched again.
  const [all, due] = [open({}), open({ filter })];
  const ids = (view: SearchViewController) => view.rows.map(({ id }) => id);
  await vi.waitFor(() => expect([ids(all), ids(due)]).toEqual([["a", "b"], ["a"]]));
  expect(all.container.textContent).toContain("Tomorrow");
  // Kept to compare the element itself: the same `thead` three minutes later means that the table
  // wasn't redrawn without need.
  const head = due.container.querySelector("thead");
  await vi.advanceTimersByTimeAsync(3 * 60_000);
  // Whoever works in it keeps their place.
  expect(due.container.querySelector("thead")).toBe(head);
  await vi.advanceTimersByTimeAsync(4 * 60_000);
  await vi.waitFor(() => expect(ids(due)).toEqual(["b"]));
  expect(all.container.textContent).toContain("Yesterday");
  expect(all.container.textContent).not.toContain("Tomorrow");
  // The views go before the real clock comes back, so a timer that they clear is still known to
  // the clock that set it.
  for (const view of [all, due]) view.destroy();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

it.each([
  ["table", (view: SearchViewController) => commitRowDrop(view, { ids: ["e"], from: PLACE, to: PLACE, before: "a" })],
  ["list", (view: SearchViewController) => view.parts.selection!.setManualOrder(ALL_ROWS_KEY, ["e", "a", "c"])],
])("makes no order of the rows that a search within the results leaves in sight in a %s", async (type, move) => {
  const view = mount(
    { type },
    [..."ace"].map((each) => row(each, "")),
  );
  // The row source ignores queries, so all three rows stay in place. The refusal thus rests on
  // there being a quick search, and not on rows that are missing.
  view.quickSearch = "x";
  await move(view);
  expect(view.active.manualOrder ?? {}).toEqual({});
  expect(view.container.textContent).toContain("clear the search within the results first");
  view.quickSearch = "";
  await move(view);
  expect(view.active.manualOrder).toEqual({ [ALL_ROWS_KEY]: ["e", "a", "c"] });
  view.destroy();
});

it.each([
  ["Genre", "Jazz, Soul", ["Jazz", "Soul"]],
  ["Year", "1999", 1999],
])("gives a note what those of its new group hold: the %s “%s”", async (key, group, value) => {
  const { data } = await openTestVault({
    "a.md": noteText("a", "a", "", "Genre: [Jazz, Soul]\nYear: 1999\n"),
    "b.md": noteText("b", "b"),
  });
  vault = data;
  const rows = ["a", "b"].map((id) => ({ ...row(id, ""), custom: data.getFile(id)?.custom ?? {} }));
  const view = mount({ type: "table", group: { key: `custom:${key}` } }, rows);
  // The group is named by its text, yet the note must get what the group's other note holds:
  // "Jazz, Soul" becomes a list of two values and "1999" a number. As "b" had neither property,
  // exact equality also shows that nothing else was written.
  await view.parts.selection!.moveRowsToGroup(["b"], `custom:${key}`, group);
  expect(data.getFile("b")?.custom).toEqual({ [key]: value });
  view.destroy();
});

/** A table of "a" by Ann and Bo, and "c" by Cid, in the groups of their authors. */
async function mountAuthors() {
  const { data } = await openTestVault({
    "a.md": noteText("a", "a", "", "Authors: [Ann, Bo]\n"),
    "c.md": noteText("c", "c", "", "Authors: [Cid]\n"),
  });
  vault = data;
  const store = new PropertyDefinitionStore({
    getPropertyDefs: async () => ({ Authors: { type: "list" } }),
    changePropertyDefs: async () => ({}),
    registerPropertyDefs: async () => [],
  });
  await store.loadDefs();
  // Installing changes state that all tests share, so its undo is registered at once and runs even
  // if the test fails. Such hooks run last in, first out: the view registered below is destroyed
  // while the services are still there.
  onTestFinished(installPropertyServices({ store, currentTheme: () => "light" }));
  const rows = ["a", "c"].map((id) => ({ ...row(id, ""), custom: data.getFile(id)?.custom ?? {} }));
  const sort = [{ key: "title", dir: "asc" }];
  const view = mount({ type: "table", group: { key: "custom:Authors" }, sort }, rows);
  onTestFinished(() => view.destroy());
  return { view, authors: () => data.getFile("a")?.custom?.["Authors"] };
}

it("puts one value in the place of another where a note has several", async () => {
  const { view, authors } = await mountAuthors();
  // The last argument names the group that the note is taken from. With it "Bo" gives way to "Cid"
  // and "Ann" stays where she was in the list.
  await view.parts.selection!.moveRowsToGroup(["a"], "custom:Authors", "Cid", "Bo");
  expect(authors()).toEqual(["Ann", "Cid"]);
});

/**
 * Drags with real pointer events. A note with several authors has a row in each of their groups,
 * so the handle is made for the row element inside `from`; that element is what tells the groups
 * apart.
 */
async function dragRow(view: SearchViewController, id: string, from: string, to: string) {
  document.body.append(view.container);
  const rowIn = (group: string) =>
    vi.waitUntil(() => view.root.querySelector<HTMLElement>(`[data-group-key="${group}"] .quimbel-search-data-row`));
  const handle = view.parts.selection!.createRowDragHandle(await rowIn(from), view.rowOf(id)!);
  const target = await rowIn(to);
  document.body.append(handle);
  // The test page has no layout, so no row could be found by coordinates. The answer is fixed to
  // the row in the target group, whatever point is asked for.
  document.elementFromPoint = () => target;
  for (const [type, clientY] of [
    ["pointerdown", 0],
    ["pointermove", 50],
    ["pointerup", 50],
  ] as const) {
    handle.dispatchEvent(new PointerEvent(type, { bubbles: true, pointerId: 1, clientY }));
  }
}

it("takes a note out of the group that it is dragged from, and not of the first that lists it", async () => {
  const { view, authors } = await mountAuthors();
  // "a" stands under Ann first and under Bo second. Taking out the first author instead would
  // leave Cid and Bo.
  await dragRow(view, "a", "Bo", "Cid");
  await vi.waitFor(() => expect(authors()).toEqual(["Ann", "Cid"]));
});

it("takes back what a drag did to several notes, also where one stood in several groups", async () => {
  const { view, authors } = await mountAuthors();
  // Dragging "a" moves the whole selection, hence "2 files". "c" already belongs to Cid, and the
  // Undo must still give "a" both of its authors back in their order.
  view.parts.selection!.setSelection(["a", "c"]);
  await dragRow(view, "a", "Bo", "Cid");
  // Takes the last action in the document, because toasts of earlier steps may still be there.
  const undo = () => [...document.querySelectorAll<HTMLElement>(".quimbel-toast-action")].at(-1);
  await vi.waitFor(() => expect(undo()?.closest(".quimbel-toast")?.textContent).toContain("on 2 files"));
  undo()!.click();
  await vi.waitFor(() => expect(authors()).toEqual(["Ann", "Bo"]));
});

it("selects from one row to the next where both stand together, and not from another group that lists them", () => {
  const tagged = (id: string, ...tags: string[]) => ({ ...row(id, ""), tags });
  const rows = [tagged("a", "x", "y"), tagged("b", "x"), tagged("c", "x"), tagged("d", "y")];
  const view = mount({ type: "table", group: { key: "tags" } }, rows);
  // Group "x" holds a, b and c; group "y" holds a and d. The two keys meet only in "y", where they
  // are neighbours, so "b" and "c" stay out. A range over the plain order of rows would have taken
  // all four.
  view.parts.selection!.extendWithKeys("a", "d");
  expect([...view.parts.selection!.selectedIds]).toEqual(["a", "d"]);
  view.destroy();
});

it("takes a single card back to the column that it was dragged from", async () => {
  const { data } = await openTestVault({ "a.md": noteText("a", "Plan", "", "type: task\nstatus: todo\n") });
  vault = data;
  const view = mount({ type: "board", group: { key: "status" } }, [row("a", "todo")]);
  await view.parts.selection!.moveRowsToGroup(["a"], "status", "in-progress", "todo");
  expect(data.getFile("a")?.status).toBe("in-progress");
  [...document.querySelectorAll<HTMLElement>(".quimbel-toast-action")].at(-1)!.click();
  // The file and the row are checked together. The row source brings no news, so the row can get
  // its old status only from the view's own patch.
  await vi.waitFor(() => expect([data.getFile("a")?.status, view.rowOf("a")?.status]).toEqual(["todo", "todo"]));
  view.destroy();
});

it("draws a table once for all notes that one drag puts into another group, and takes them back together", async () => {
  const ids = Array.from({ length: 12 }, (_, index) => `n${index}`);
  const statusOf = (index: number) => (index % 2 === 0 ? "todo" : "in-progress");
  const files = ids.map((id, index) => [`${id}.md`, noteText(id, id, "", `type: task\nstatus: ${statusOf(index)}\n`)]);
  const { data } = await openTestVault(Object.fromEntries(files));
  vault = data;
  const rows = ids.map((id, index) => row(id, statusOf(index)));
  const view = mount({ type: "table", group: { key: "status" } }, rows);
  const groupOf = (groupKey: string) => ({ groupBy: "status", groupKey });
  const statuses = () => ids.map((id) => data.getFile(id)?.status);
  const before = statuses();
  // Set after mounting, so the first drawing doesn't count. Fewer than 12 calls means that the
  // view isn't drawn once per note.
  const render = vi.spyOn(view, "render");
  await commitRowDrop(view, { ids, from: groupOf("todo"), to: groupOf("cancelled"), before: null });
  expect(new Set(statuses())).toEqual(new Set(["cancelled"]));
  expect(render.mock.calls.length).toBeLessThan(ids.length);
  [...document.querySelectorAll<HTMLElement>(".quimbel-toast-action")].at(-1)!.click();
  await vi.waitFor(() => expect(statuses()).toEqual(before));
  view.destroy();
});

it.each([
  ["has it by then", () => unsavedProperties.flush(), "Home"],
  ["still waits for it", () => {}, undefined],
])("takes a bulk edit back also where one note could not be written at first, and %s", async (_, wait, late) => {
  const { data, fs } = await openTestVault({ "a.md": noteText("a", "a"), "b.md": noteText("b", "b") });
  vault = data;
  const view = mount({ type: "table" }, [row("a", ""), row("b", "")]);
  // Makes each file operation on "b.md" fail, so one note is updated and one is not. It is lifted
  // again before `wait`, so that a later attempt can succeed.
  fs.beforeStep = ({ path }) => {
    if (path.includes("b.md")) throw new Error("No access");
  };
  const values = () => ["a", "b"].map((id) => data.getFile(id)?.custom?.["Area"]);
  expect(await applyBulkPropertyUpdate(view, view.rows, { "custom:Area": "Home" })).toEqual({ updated: 1, failed: 1 });
  fs.beforeStep = null;
  await wait();
  expect(values()).toEqual(["Home", late]);
  [...document.querySelectorAll<HTMLElement>(".quimbel-toast-action")].at(-1)!.click();
  await vi.waitFor(() => expect(values()).toEqual([undefined, undefined]));
  // Undo must also drop the value that still waits to be written to "b". If it were kept, this
  // flush would bring "Home" back after the Undo.
  await unsavedProperties.flush();
  expect(values()).toEqual([undefined, undefined]);
  view.destroy();
});

it("leaves the notes that a cancelled bulk edit didn't come to as they are, and selected", async () => {
  const ids = Array.from({ length: BULK_WRITE_LIMIT + 2 }, (_, index) => `n${index}`);
  const { data } = await openTestVault(Object.fromEntries(ids.map((id) => [`${id}.md`, noteText(id, id)])));
  vault = data;
  const rows = ids.map((id) => row(id, ""));
  const view = mount({ type: "table" }, rows);
  // The last argument is asked whether to go on and says no from the start. BULK_WRITE_LIMIT notes
  // are written all the same, and the two beyond them are left.
  await applyBulkPropertyUpdate(view, view.rows, { "custom:Area": "Home" }, new Set(), () => false);
  const left = ids.filter((id) => data.getFile(id)?.custom?.["Area"] === undefined);
  expect(left).toHaveLength(2);
  expect([...view.parts.selection!.selectedIds].sort()).toEqual(left);
  expect(document.body.textContent).toContain(`Updated ${BULK_WRITE_LIMIT} of ${ids.length} files, then stopped.`);
  view.destroy();
});

it("takes a bulk edit back, but no value that somebody has changed since", async () => {
  const header = "tags: a, b\nplaces: [Rome]\ncount: 1\ndone: false\n";
  const { data } = await openTestVault({
    "a.md": noteText("a", "a", "", header),
    "b.md": noteText("b", "b", "", header),
  });
  vault = data;
  const rows = ["a", "b"].map((id) => ({ ...row(id, ""), tags: ["a", "b"] }) as unknown as ViewRow);
  const view = mount({ type: "table" }, rows);
  const changes = {
    tags: ["new"],
    "custom:places": "Oslo",
    "custom:count": "2",
    "custom:done": "yes",
    "custom:area": "x",
  };
  // The set names the keys whose values are added instead of put in place of the old ones: the
  // tags become a, b and new, while `places` loses Rome. The texts "2" and "yes" are stored as the
  // number 2 and as true.
  await applyBulkPropertyUpdate(view, view.rows, changes, new Set(["tags"]));
  const values = async (id: string) => (await data.get(id))!.frontmatter;
  expect(await values("b")).toMatchObject({
    tags: ["a", "b", "new"],
    places: ["Oslo"],
    count: 2,
    done: true,
    area: "x",
  });
  // Somebody edits "b" before the Undo. Lists are taken back value by value: "new" goes and "c"
  // stays, Oslo turns into Rome again and Bonn stays. Single values stay if they differ from what
  // the bulk edit wrote, so `count` remains 3 and `area` remains "y", while the untouched `done`
  // returns to false.
  await data.update("b", { tags: ["a", "b", "new", "c"], places: ["Oslo", "Bonn"], count: 3, area: "y" });
  [...document.querySelectorAll<HTMLElement>(".quimbel-toast-action")].at(-1)!.click();
  // This message comes at the end of the Undo. The checks after it read each file once and don't
  // retry, so they need this wait.
  await vi.waitFor(() =>
    expect(document.body.textContent).toContain("What was changed again meanwhile stays as it is."),
  );
  const before = { tags: ["a", "b"], places: ["Rome"], count: 1, done: false };
  expect(await values("a")).toMatchObject(before);
  expect(await values("a")).not.toHaveProperty("area");
  expect(await values("b")).toMatchObject({
    ...before,
    tags: ["a", "b", "c"],
    places: ["Rome", "Bonn"],
    count: 3,
    area: "y",
  });
  view.destroy();
});

it("shows no date any more once a bulk edit that gave it was taken back", async () => {
  const { data } = await openTestVault({ "a.md": noteText("a", "a", "", "type: task\n") });
  vault = data;
  const view = mount({ type: "table" }, [{ ...row("a", ""), due: "" }]);
  await applyBulkPropertyUpdate(view, view.rows, { due: "2026-06-01" });
  expect(view.rowOf("a")?.due).toBe("2026-06-01");
  [...document.querySelectorAll<HTMLElement>(".quimbel-toast-action")].at(-1)!.click();
  await vi.waitFor(() => expect(data.getFile("a")?.due).toBeUndefined());
  // The file has no due date any more, while the row goes back to the empty text that it was
  // mounted with.
  await vi.waitFor(() => expect(view.rowOf("a")?.due).toBe(""));
  view.destroy();
});

it("reopens repeating tasks with the same Undo as all else that a bulk edit did", async () => {
  const repeat = JSON.stringify({ enabled: true, frequency: "daily", start: "2026-05-01", end: { type: "never" } });
  const task = (id: string, header = "") =>
    noteText(id, id, "", `type: task\nstatus: todo\ndue: 2026-05-01\n${header}`);
  const ids = ["tea", "milk", "tax"];
  const files = { "tea.md": task("tea", `repeat: ${repeat}\n`), "milk.md": task("milk", `repeat: ${repeat}\n`) };
  // The hook that tells of done occurrences is connected here, so a repeating task could bring a
  // toast of its own. The check for `others` below makes sure that there is a single Undo for
  // everything.
  const { data } = await openTestVault(
    { ...files, "tax.md": task("tax") },
    { onTaskOccurrenceDone: tellOfDoneOccurrence },
  );
  vault = data;
  const tasks = () => ids.map((id) => `${data.getFile(id)?.status} ${data.getFile(id)?.due}`);
  // The status is given alone, before the date and after it, since the result must not depend on
  // the order of the keys. Each round ends with all tasks open and due on 2026-05-01 again, which
  // is where the next one starts.
  for (const changes of [
    { status: "done" },
    { status: "done", due: "2026-06-01" },
    { due: "2026-06-01", status: "done" },
  ]) {
    // Clears toasts of the round before, so that the Undo found below belongs to this one.
    document.body.replaceChildren();
    const view = mount(
      { type: "table" },
      ids.map((id) => row(id, "todo")),
    );
    await applyBulkPropertyUpdate(view, view.rows, changes);
    expect(data.getFile("tax")?.status).toBe("done");
    expect(data.getFile("tea")?.due).not.toBe("2026-05-01");
    const [undo, ...others] = document.querySelectorAll<HTMLElement>(".quimbel-toast-action");
    expect(others).toEqual([]);
    expect(document.body.textContent).toContain("on 3 files. 2 repeating tasks are done for this time.");
    undo!.click();
    await vi.waitFor(() => expect(tasks()).toEqual(ids.map(() => "todo 2026-05-01")));
    view.destroy();
  }
});

it("says why not all rows could be selected", async () => {
  const view = mount({ type: "table" }, [row("a", "")]);
  vi.spyOn(view, "loadAllRows").mockRejectedValue(new Error("The notes keep changing."));
  [...view.container.querySelectorAll("button")].find(({ textContent }) => textContent === "Select all 1")!.click();
  await vi.waitFor(() =>
    expect(view.container.textContent).toContain("Could not select all: The notes keep changing."),
  );
  view.destroy();
});

it("leaves each note its time when many get another day", async () => {
  const { data } = await openTestVault({
    "a.md": noteText("a", "a", "", "type: task\ndue: 2026-05-01T09:00\n"),
    "b.md": noteText("b", "b", "", "type: task\ndue: 2026-05-02\n"),
  });
  vault = data;
  const due = () => ["a", "b"].map((id) => data.getFile(id)?.due);
  const view = mount(
    { type: "table" },
    ["a", "b"].map((id, at) => ({ ...row(id, ""), due: due()[at]! })),
  );
  // Only the day is replaced: "a" keeps its 09:00, and "b", which had no time, doesn't get one.
  await applyBulkPropertyUpdate(view, view.rows, { due: "2026-06-01" });
  expect(due()).toEqual(["2026-06-01T09:00", "2026-06-01"]);
  view.destroy();
});

it("lets the series of an imported event be ignored from a calendar of results", async () => {
  const event = (id: string, custom: object) =>
    ({ ...row(id, ""), type: "event", start: new Date().toISOString(), custom }) as ViewRow;
  const onIgnoreEvent = vi.fn();
  // Both events start now, so both fall into the shown period. Exactly one actions button is
  // expected, and it must belong to "standup", the one marked as managed by a calendar.
  const rows = [event("standup", { calendarManaged: true }), event("own", {})];
  const view = mount({ type: "calendar" }, rows, { onIgnoreEvent });
  document.body.append(view.container);
  const more = await vi.waitFor(() => {
    const buttons = view.container.querySelectorAll<HTMLElement>('[aria-label="More event actions"]');
    expect(buttons).toHaveLength(1);
    return buttons[0]!;
  });
  more.click();
  const entries = [...document.querySelectorAll<HTMLElement>('[role="menuitem"]')];
  entries.find(({ textContent }) => textContent === "Ignore recurring series")?.click();
  expect(onIgnoreEvent).toHaveBeenCalledWith(expect.objectContaining({ noteId: "standup" }));
  view.destroy();
});

it("tells how many of the results a calendar can't show", async () => {
  // The Swedish format is year-month-day in local time. `toISOString` would give the day in UTC,
  // which near midnight can be another one than the calendar shows as today.
  const due = new Date().toLocaleDateString("sv");
  const view = mount({ type: "calendar" }, [{ ...row("plan", "todo"), due }, row("trip", "todo")]);
  const count = () => view.root.querySelector(".quimbel-search-count")?.textContent;
  await vi.waitFor(() => expect(count()).toBe("2 results, 1 without a date"));
  // Rows are put in place directly and followed by `updateRows`, as for a change without a new
  // search. The count must be right at once, so there is no wait after it.
  view.rows = [
    { ...row("plan", "todo"), due },
    { ...row("trip", "todo"), due },
  ];
  view.updateRows();
  expect(count()).toBe("2 results");
  view.destroy();
});

it("keeps the list of a day open while its notes change elsewhere", async () => {
  const due = new Date().toLocaleDateString("sv");
  const view = mount({ type: "calendar", options: { calendar: { mode: "week" } } }, [{ ...row("plan", "todo"), due }]);
  const day = await vi.waitUntil(() => view.root.querySelector<HTMLElement>(`[data-focus-key="day:${due}"]`));
  day.click();
  // Looks for the popover anew on each call and throughout the document. It gives undefined once
  // the popover is gone, which is how the last check sees that it closed with the view.
  const list = () => document.querySelector(".calendar-search-day-popover")?.textContent;
  expect(list()).toContain("plan");
  // The same note under another title. The open list has to take this over in place; if it closed
  // or kept its old text, "trip" wouldn't be found.
  view.rows = [{ ...row("plan", "todo"), due, title: "trip" }];
  view.updateRows();
  expect(list()).toContain("trip");
  view.destroy();
  expect(list()).toBeUndefined();
});
