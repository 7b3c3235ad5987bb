/*
 * Runs the three checks of live plug-ins (source, styles and views) over tables of small examples.
 * A row holds a name, an input and the expected outcome, where null means accepted in the first
 * two tables. The builders further down make views big enough to reach the drawing limits.
 */
import { expect, it } from "vitest";
import { checkLivePluginSource } from "./source-check";
import { checkLiveCss } from "./style-check";
import { checkLiveUiView } from "./ui-check";
import type { LiveUiNode } from "./ui-records";

/**
 * Turns a throw into its message and a pass into null, so that one table can hold both outcomes.
 */
const refused = (source: string) => {
  try {
    checkLivePluginSource(source);
    return null;
  } catch (error) {
    return (error as Error).message;
  }
};

it.each([
  ["a function", "export default function activate() {}", null],
  ["an object", "export default { activate(api) { return api; } };", null],
  ["an arrow in parentheses", "export default (async () => {});", null],
  ["a class with a constructor", "class A { constructor() {} }\nexport default () => new A();", null],
  ["no export", "const a = 1;", "exactly one default export"],
  ["a named one beside it", "export const a = 1; export default () => {};", "Named exports"],
  ["a class", "export default class {}", "activation function or object"],
  ["an import", 'import a from "a"; export default a;', "cannot import modules"],
  ["a call of import", 'export default () => import("a");', "cannot import modules"],
  ["its address", "export default () => import.meta;", "module loader metadata"],
  ["await at the top", "await 1; export default () => {};", "Top-level await"],
  ["no code", "export default (", "invalid or unsupported syntax"],
  ["eval as a member", "export default (x) => x.eval;", "cannot use eval."],
  ["a new WeakRef", "export default (x) => new WeakRef(x);", "cannot construct WeakRef."],
  ["a door to Function", 'export default (x) => x["constructor"];', "prototype constructors"],
  ["a changed owner", 'export default (x) => Object["defineProperty"](x);', "prototype ownership"],
])("reads the code of a live plug-in: %s", (_, source, message) => {
  // The tables name a part of the message, so its other words may change without breaking a row.
  if (message === null) expect(refused(source)).toBeNull();
  else expect(refused(source)).toContain(message);
});

/**
 * The id in this selector has to be the `pluginId` given to `checkLiveCss` below. With another id,
 * the rows that should pass would no longer speak of the plug-in's own root.
 */
const ROOT = '[data-quimbel-live-root="shelf"]';

// In the hidden request the doubled backslash puts `u\72l(x)` into the CSS. There `\72` is an
// escaped "r", so a browser would read `url(x)`; the row expects the escape itself to be refused.
it.each([
  ["nothing", "", null],
  ["a node", `${ROOT} .quimbel-live-ui-heading:hover { color: var(--color-accent); gap: 1px }`, null],
  ["narrow views", `@media (max-width: 600px) { ${ROOT} table td { padding: 0 } }`, null],
  ["the application", ".kit-button { color: red }", "css.selector-scope"],
  ["beside the root", `${ROOT} + div { color: red }`, "css.selector-unsupported"],
  ["beside the root that is pressed", `${ROOT}:not(a)[role="x y"] ~ div { color: red }`, "css.selector-unsupported"],
  ["around it", `${ROOT}:has(a), ${ROOT} .sidebar { color: red }`, "css.selector-unsupported"],
  ["everything", `${ROOT} * { color: red }`, "css.selector-unsupported"],
  ["what covers others", `${ROOT} { position: fixed }`, "css.property-unsupported"],
  ["a request", `${ROOT} { background: url(https://example.org) }`, "css.resource-unsupported"],
  ["a hidden request", `${ROOT} { background: u\\72l(x) }`, "css.escape-unsupported"],
  ["an import", '@import "a.css";', "css.at-rule-unsupported"],
  ["an unknown token", `${ROOT} { color: var(--secret) }`, "css.token-unsupported"],
  ["half a rule", `${ROOT} {`, "css.syntax"],
])("keeps its styles to its own views: %s", (_, css, code) => {
  const result = checkLiveCss(css, { pluginId: "shelf" });
  // Only the first issue is compared, so a row depends on the order in which `checkLiveCss` finds
  // things.
  expect(result.ok ? null : result.issues[0]!.code).toBe(code);
});

/**
 * Builds items with the ids n0, n1 and so on, up to one less than the count. The cast lets a row
 * hold nodes that are written as plain objects.
 */
const many = (count: number, build: (id: string) => object) =>
  Array.from({ length: count }, (_, index) => build(`n${index}`) as LiveUiNode);
/**
 * One table has 500 rows. A view with one of them is accepted below, while two bring it to 1000
 * rows and are refused.
 */
const table = (id: string) => ({
  ...{ id, type: "property-table" },
  rows: many(500, (row) => ({ id: row, label: "Pears", value: "Ripe" })),
});
const chart = { id: "c", type: "chart", chart: "line", label: "Weight" } as const;
const points = Array.from({ length: 365 }, (_, x) => ({ x, y: 1 }));
/**
 * One canvas covers 4096 × 4096 = 16,777,216 points, so the two in the refused row come to
 * 33,554,432 although neither holds an item.
 */
const canvas = (id: string) => ({ id, type: "canvas", label: "Map", width: 4096, height: 4096, items: [] });
const search = (id: string) => ({ id, type: "search", query: "type:task" });

// The 999 texts and the stack around them make exactly 1000 nodes, which still pass. The refused
// rows have far fewer top-level nodes, so the limit can't be a plain count of those.
it.each([
  ["a thousand lines", many(999, (id) => ({ id, type: "text", text: "A line as people write it." })), true],
  ["a long table and a chart", [table("t"), { ...chart, series: [{ tone: "info", points }] }], true],
  ["more rows than a window lays out at once", many(2, table), false],
  ["drawings that would take all memory", many(2, canvas), false],
  ["a search for each note", many(50, search), false],
])("draws only what leaves the window free: %s", (_, children, isDrawn) => {
  // The check is wrapped in a function because `expect` has to make the call itself to catch what
  // it throws.
  const check = () => checkLiveUiView({ version: 1, root: { id: "all", type: "stack", children } });
  if (isDrawn) expect(check).not.toThrow();
  else expect(check).toThrow("too large to be drawn at once");
});
