// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { startDateOf, toCalendarItemRow } from "../../calendar/views/calendar-rows";
import { toInputDate } from "../../editor/properties/date-times";
import type { PropertyDefinitions } from "../../note/properties/definition";
import { PropertyDefinitionStore } from "../../note/properties/definition-store";
import { type ReadReference, titleOfMissing, writtenReferences } from "../../note/properties/references";
import { installPropertyServices } from "../../note/properties/services";
import { dueParts } from "../../records/routines/task-occurrence-plan";
import { taskState } from "../../records/routines/task-state";
import { DEFAULT_CONFIG, type SearchViewDefinition } from "../../records/search/search-config";
import { normalizeSearchDateContext } from "../../search/dates/context";
import { applyFilters } from "../../search/filters/apply";
import { groupRows } from "../../search/filters/groups";
import { compareValues } from "../../search/formulas/values";
import type { ViewRow } from "../contract/columns";
import { mergeFieldSets } from "../new-rows/defaults";
import { withSavedColumn } from "../related/save-column";
import { durationText, formatRepeatColumn } from "./builtin-columns";
import { renderContent } from "./cell-content";
import { groupKeyCandidates, sortKeyCandidates } from "./choices";
import { createColumnPart } from "./column-part";
import { derivedDependenciesOf, footerTotalsOf, formatFooterValue, presentView, totalOf } from "./presentation";
import { resolveSearchColumn } from "./resolve-column";
import { shownDate } from "./value-text";
import { cellSignature } from "./values";
import { visiblePropsForSearchView } from "./visible-props";

/**
 * Rate, Town and Delivered have no definition here, so tests can use them as properties nobody
 * defined. Twice reads Total, which reads Price and Rate, so there is also a formula built on a
 * formula.
 */
const DEFS: PropertyDefinitions = {
  Client: { type: "reference" },
  Price: { type: "number", decimals: 1 },
  Paid: { type: "checkbox" },
  Mood: { type: "list", options: [{ value: "good", icon: "emoji:☀" }] },
  City: { type: "lookup", path: ["Client", "Town"] },
  Orders: { type: "rollup", via: { property: "Client" }, calc: "sum", field: "Price" },
  Total: { type: "calculated", expression: "prop('Price') * prop('Rate')" },
  Twice: { type: "calculated", expression: "prop('Total') * prop('Price')" },
};

/**
 * Does nothing until beforeEach replaces it, so afterEach has something to call even when the
 * setup fails.
 */
let uninstall = () => {};
beforeEach(async () => {
  const store = new PropertyDefinitionStore({
    getPropertyDefs: async () => DEFS,
    changePropertyDefs: async () => ({}),
    registerPropertyDefs: async () => [],
  });
  // Has to finish before the services are installed and a test resolves a column, or DEFS would
  // not be there yet.
  await store.loadDefs();
  // Only "ann" leads to a note. Any other reference gets a null key and the title of a missing
  // one, which lets a test see both cases without a vault.
  const readReference: ReadReference = (value) =>
    writtenReferences(value).map((written) =>
      written === "ann"
        ? { written, key: written, title: "Ann" }
        : { written, key: null, title: titleOfMissing(written) },
    );
  uninstall = installPropertyServices({ store, currentTheme: () => "light", readReference });
});
afterEach(() => uninstall());

/**
 * Passes no definitions, so these come from the services installed in beforeEach.
 */
const resolve = (key: string, derivedColumns?: object) =>
  resolveSearchColumn(key, { derivedColumns: derivedColumns as never });
/**
 * A task with nothing filled in. Tests that need another type, or fields the type doesn't list,
 * pass them in, which is why the result is cast.
 */
const row = (fields: object) =>
  ({ id: "r", title: "R", type: "task", tags: [], custom: {}, start: "", end: "", ...fields }) as unknown as ViewRow;
/**
 * Starts from the first default view but without its sort rules, so that only the rules a test
 * passes reach the search.
 */
const view = (changes: object): SearchViewDefinition => ({ ...DEFAULT_CONFIG.views[0]!, sort: [], ...changes });

it("gives new notes what their query and group ask for as notes hold it, and nothing that is worked out", () => {
  const asked = { Price: "5", Paid: "true", tags: ["a"], Total: "12", City: "Rome" };
  const group = { "custom:Delivered": "2026-05-06", "derived:x": "3", "custom:Orders": "1", tags: ["b"] };
  // "5" and "true" become a number and a boolean because Price and Paid are defined so. Delivered
  // stays a text, tags of both sources are joined, and Total, City, Orders and the derived key are
  // left out because no note stores them.
  const given = { Price: 5, Paid: true, Delivered: "2026-05-06", tags: ["a", "b"] };
  expect(mergeFieldSets(asked, group)).toEqual(given);
});

it("sorts and groups by what notes hold, defined or not", () => {
  // The switched-on repeat object and the id are in the header too, but neither may be offered as
  // a choice.
  const rows = [row({ custom: { rating: 4, author: "Ann", repeat: { enabled: true }, id: "r" } })];
  const offered = [sortKeyCandidates(view({}), rows, resolve), groupKeyCandidates(view({}), rows, resolve)];
  for (const choices of offered) {
    const labels = choices.filter(({ key }) => key?.startsWith("custom:")).map(({ label }) => label);
    // The order ignores case, as "author" comes before "Rating".
    expect(labels).toEqual(["author", "Rating"]);
  }
  const films = [row({ type: "film", custom: { duration: 101 } })];
  expect(groupKeyCandidates(view({}), films, resolve)).toContainEqual({ key: "custom:duration", label: "duration" });
});

// Covers one way of reading after another: a found and a missing reference, a mixed list, a
// formula (2 × 3 = 6), a modification time of -1 that shows nothing, and lookups that are ready or
// unreadable. The two events differ only in calendarManaged, which makes the end exclusive, so 8
// May shows as 7 May.
it.each([
  ["custom:Client", { custom: { Client: "ann" } }, "Ann"],
  ["Client", { custom: { Client: "gone" } }, "Missing file"],
  ["Client", { custom: { Client: ["ann", "[[People/Bo|Bo]]"] } }, "Ann, Bo"],
  ["Paid", { custom: { Paid: "true" } }, "☑"],
  ["Total", { custom: { Price: 2, Rate: 3 } }, "6"],
  ["Undefined", { custom: { Undefined: ["a", 2] } }, "a, 2"],
  ["fileModified", { fileModified: -1 }, ""],
  ["end", { type: "event", start: "2026-05-06", end: "2026-05-08", custom: { calendarManaged: true } }, "7 May 2026"],
  ["end", { type: "event", start: "2026-05-06", end: "2026-05-08" }, "8 May 2026"],
  ["City", { derived: { "named:City": { status: "ok", display: "Bern", value: "Bern", ids: [] } } }, "Bern"],
  ["City", { derived: { "named:City": { status: "unreadable", display: "", value: null, ids: [] } } }, "Not shared"],
  ["derived:gone", {}, ""],
])("shows %s of %j as %j", (key, fields, text) => {
  expect(resolve(key).get(row(fields))).toBe(text);
});

it.each([
  ["flashcard", "Review state"],
  ["note", "state"],
])("calls a column as the notes of its rows do: %s", (type, label) => {
  // The first row has no "state", so the label must come from the second, the first that holds the
  // property.
  const rows = [row({ custom: {} }), row({ type, custom: { state: "new" } })];
  // Resolving a column reads only the derived columns and the rows of a view, so this much of one
  // is enough.
  expect(createColumnPart({ active: {}, rows } as never).resolve("custom:state").label).toBe(label);
});

it("shows the icon of a choice in a cell", () => {
  const cell = document.createElement("td");
  renderContent(cell, row({ custom: { Mood: "good" } }), resolve("Mood"), { data: {} as never, drawTasks: () => {} });
  // Trimmed because a space is put after each choice to part it from the next.
  expect(cell.textContent?.trim()).toBe("☀good");
});

// A note that is no task gets an empty text, while a task without a rule says "No repeat". The
// rule may be an object or its JSON text, and the row's own isRecurring and repeatFrequency count
// when the header holds no rule. Weekly on Monday to Friday has a name of its own.
it.each([
  [{ type: "note" }, ""],
  [{}, "No repeat"],
  [{ custom: { repeat: '{"enabled":false,"frequency":"daily"}' } }, "No repeat"],
  [
    { custom: { repeat: { enabled: true, frequency: "weekly", weekdays: ["MO", "TU", "WE", "TH", "FR"] } } },
    "Weekdays",
  ],
  [{ custom: { repeat: { enabled: true, frequency: "weekly", interval: 2 } } }, "Every 2 weeks"],
  [{ isRecurring: true, repeatFrequency: "monthly" }, "Monthly"],
])("words how %j repeats", (fields, text) => {
  expect(formatRepeatColumn(row(fields))).toBe(text);
});

// Whole days count both ends, so 6 to 7 May is two days, while clock times are subtracted: 10:00
// to 11:30 is 90 minutes. Without an end there is no length to tell.
it.each([
  ["2026-05-06T10:00", "2026-05-06T11:30", "1 h 30 min"],
  ["2026-05-06", "2026-05-07", "2 days"],
  ["2026-05-06T10:00", "", ""],
  // The last day of an imported event is the one before its end.
  ["2026-05-06", "2026-05-07", "1 day", { calendarManaged: true }],
])("tells how long an event from %s to %s takes", (start, end, text, custom: object = {}) => {
  expect(durationText(row({ type: "event", start, end, custom }))).toBe(text);
});

it.each([
  ["America/Los_Angeles", "6 May 2026"],
  ["Australia/Sydney", "7 May 2026"],
])("gives what happened at a moment its day in %s", (zone, day) => {
  // The zone has to be set before any date is read, since local days are worked out from it at
  // that moment.
  vi.stubEnv("TZ", zone);
  const time = "2026-05-07T02:00:00.000Z";
  // The same moment as ISO text, as milliseconds and inside a property without a definition. 02:00
  // UTC on 7 May is 19:00 on 6 May in Los Angeles and noon on 7 May in Sydney.
  const moment = row({
    created: time,
    updated: time,
    fileModified: Date.parse(time),
    custom: { remindAt: time },
    due: time,
  });
  const keys = ["created", "updated", "fileModified", "custom:remindAt", "due"];
  const shown = keys.map((key) => resolve(key).get(moment));
  // Put back before the assertion, so that a failure here doesn't leave its zone to the tests that
  // follow.
  vi.unstubAllEnvs();
  expect(shown).toEqual([day, day, day, day, day]);
});

// An instant belongs to the local day: 20:00 UTC on 7 May is 06:00 on 8 May in Sydney. Exactly
// midnight UTC in a due date stands for the day itself, so it stays 7 May in Los Angeles, where
// the instant would fall on 6 May. A time without a zone keeps its written day.
it.each([
  ["an instant", "America/Los_Angeles", "2026-05-07T02:00:00.000Z", "2026-05-06"],
  ["an instant", "Australia/Sydney", "2026-05-07T20:00:00+00:00", "2026-05-08"],
  ["a day as other programs write it", "America/Los_Angeles", "2026-05-07T00:00:00.000Z", "2026-05-07"],
  ["a time on the clock", "America/Los_Angeles", "2026-05-07T23:30", "2026-05-07"],
])("reads %s as one day everywhere in %s: %s", (_, timeZone, due, day) => {
  vi.stubEnv("TZ", timeZone);
  // Delivered holds the same text without a definition, so the filter must read the day alike in a
  // built-in field and in a free property.
  const task = row({ due, custom: { Delivered: due } });
  // Noon on the expected day, in the stubbed zone as the text names none. This makes the expected
  // group "Today" and the expected state "due".
  const context = normalizeSearchDateContext({ now: new Date(`${day}T12:00`), timeZone });
  const isFound = (property: string) =>
    applyFilters([task], [{ property, operator: "is", value: day }], context).length === 1;
  // Asks each reader of a due date separately and compares them as one object, so a reader that
  // disagrees shows up by its key.
  const read = {
    column: resolve("due").get(task) === shownDate(day),
    input: toInputDate(due),
    found: isFound("due") && isFound("custom:Delivered"),
    group: groupRows([task], "due", context).find(({ rows }) => rows.length > 0)?.key,
    state: taskState(task, context),
    formula: compareValues("==", due, day, true),
    calendar: startDateOf(toCalendarItemRow(task, { startField: "due", timeZone })!.interval, timeZone),
    repeat: dueParts(due).day,
  };
  vi.unstubAllEnvs();
  const asExpected = { column: true, input: day, found: true, group: "Today", state: "due", formula: true };
  expect(read).toEqual({ ...asExpected, calendar: day, repeat: day });
});

it("leaves events that begin at midnight in UTC at their time", () => {
  vi.stubEnv("TZ", "America/Los_Angeles");
  // The counterpart to due dates: for an event, midnight UTC is a real time, here 17:00 on 6 May
  // in Los Angeles. The column, the length and the filter must all treat it so.
  const event = row({ type: "event", start: "2026-05-07T00:00:00.000Z", end: "2026-05-07T01:00:00.000Z" });
  const shown = [resolve("start").get(event), durationText(event)];
  const found = applyFilters([event], [{ property: "start", operator: "is", value: "2026-05-06" }]);
  vi.unstubAllEnvs();
  expect([...shown, found.length]).toEqual(["6 May 2026", "1 h", 1]);
});

it("gives the search what a view shows, sorts, filters and adds up, in the search's own words", () => {
  // Keys come with and without "custom:", and the title asks for a sum it can't have, so both the
  // translation and the leaving out are seen.
  const definition = view({
    columns: [
      { key: "City" },
      { key: "Orders", footer: "sum" },
      { key: "Price", footer: "avg" },
      { key: "title", footer: "sum" },
      { key: "Total", footer: "sum" },
    ],
    sort: [
      { key: "Client", dir: "asc" },
      { key: "City", dir: "desc" },
      { key: "Price", dir: "asc" },
    ],
    filter: [
      { property: "custom:City", operator: "is empty" },
      { property: "status", operator: "is", value: ["todo"] },
    ],
  });
  // Client is a reference and sorts by the title it leads to; City is a lookup and goes by its
  // named id; Price is stored and only gets its prefix.
  const { sorts, filters, derived } = presentView(definition);
  expect(sorts.map(({ property }) => property)).toEqual([
    "derived:title-of:Client",
    "derived:named:City",
    "custom:Price",
  ]);
  expect(filters.map(({ property }) => property)).toEqual(["derived:named:City", "status"]);
  // Orders is here because it is shown, although nothing sorts or filters by it. Total needs no
  // entry, as its formula gathers nothing from other notes.
  expect(Object.keys(derived).sort()).toEqual(["named:City", "named:Orders", "title-of:Client"]);
  // The title is missing because a built-in text column offers no sum. Results are keyed as the
  // view writes its columns, while the property is in the search's form.
  expect(footerTotalsOf(definition, (key) => resolve(key))).toEqual({
    Orders: { calc: "sum", property: "derived:named:Orders" },
    Price: { calc: "avg", property: "custom:Price" },
    Total: { calc: "sum", property: "custom:Total" },
  });
  const shown = [row({ derived: { "named:City": { status: "ok", ids: ["ann"] } } })];
  // "ann" comes from the ids of the row's lookup, Client from the property that Orders goes
  // through. The order is sensitive because City is both sorted and filtered by.
  expect(derivedDependenciesOf(definition, shown)).toMatchObject({
    dependencyIds: new Set(["ann"]),
    rollupProperties: new Set(["Client"]),
    orderSensitive: true,
  });
});

it("goes on sorting, filtering and grouping by a column that has become a property", () => {
  const own = "derived:town";
  const definition = view({
    columns: [{ key: own, labelOverride: "Town" }],
    derivedColumns: { town: { kind: "lookup", path: ["Client", "Town"] } },
    sort: [{ key: own, dir: "asc" }],
    filter: [{ property: own, operator: "is not empty" }],
    group: { key: own, collapsed: [] },
  });
  // Saving gives the view's own column "town" the property name City. The rules that named the old
  // key must follow, or they would point at a column that is gone.
  const saved = withSavedColumn(definition, "town", "City");
  const { sorts, filters, groupBy } = presentView(saved);
  expect([sorts[0]?.property, filters[0]?.property, groupBy]).toEqual(Array(3).fill("derived:named:City"));
  // The label override goes as well, since the property's name now says the same or better than it
  // did.
  expect(saved.columns).toEqual([{ key: "City" }]);
});

it("adds up a group, and says when some values could not be counted", () => {
  const rows = [1, 2, "x"].map((Price) => row({ custom: { Price } }));
  const average = totalOf(rows, { calc: "avg", property: "custom:Price" });
  // 1 and 2 average to 1.5; "x" is no number and is skipped, which makes the total partial.
  expect(formatFooterValue(average, resolve("Price"))).toBe("1.5 (partial)");
  const products = [1, 2].map((Price) => row({ custom: { Price, Rate: 3 } }));
  // 1 × 3 + 2 × 3. The rows hold only Price and Rate, so each product is worked out while adding
  // up.
  expect(totalOf(products, { calc: "sum", property: "custom:Total" }).value, "of a formula").toBe(9);
  // No rows means no share to tell, which shows as a dash and not as 0%.
  expect(formatFooterValue(totalOf([], { calc: "percentChecked", property: "custom:Paid" }), resolve("Paid"))).toBe(
    "—",
  );
});

it("watches what its layout shows, and what that is worked out from", () => {
  const table = visiblePropsForSearchView(view({ columns: [{ key: "Twice" }, { key: "due", visible: false }] }));
  // Twice is followed down to the stored Price and Rate. Total, the formula between them, is not
  // in the set, and a hidden column adds nothing.
  expect(["Price", "Rate", "Total", "due"].map((key) => table.has(key))).toEqual([true, true, false, false]);
  const list = visiblePropsForSearchView(
    view({ type: "list", options: { listDensity: "compact" }, group: { key: "due" } }),
  );
  // The list is compact and grouped, and the grouping's key must be watched although no column
  // shows it.
  expect([...list].sort()).toEqual(["due", "status", "title", "type"]);
  const calendar = visiblePropsForSearchView(view({ type: "calendar" }));
  expect(["status", "priority", "due"].every((key) => calendar.has(key))).toBe(true);
  // Keys given as the third argument are watched by their bare name, together with what their
  // formulas read.
  const own = visiblePropsForSearchView(view({ type: "timeline" }), undefined, ["custom:Twice"]);
  expect([own.has("Twice"), own.has("Price")]).toEqual([true, true]);
});

it("draws a cell again exactly when it looks different", () => {
  const signature = (key: string, fields: object) => cellSignature(row(fields), resolve(key));
  expect(signature("tags", { tags: ["a", "b"] })).toBe(signature("tags", { tags: ["a", "b"] }));
  // Joining the tags with commas would make these two the same and leave an outdated cell
  // standing.
  expect(signature("tags", { tags: ["a,b"] })).not.toBe(signature("tags", { tags: ["a", "b"] }));
  // Only Rate differs, which is not the column's own property: the signature has to follow the
  // formula's result, 1 against 2.
  expect(signature("Total", { custom: { Price: 1, Rate: 1 } })).not.toBe(
    signature("Total", { custom: { Price: 1, Rate: 2 } }),
  );
});
