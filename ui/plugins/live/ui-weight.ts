import type { LiveUiFormField, LiveUiKind, LiveUiNode, LiveUiNodeOf, LiveUiVectorItem } from "./ui-records";

/**
 * How much a window draws at once without standing still. A simple shape, such as a line of a drawing, weighs 1, and
 * everything else as many of them as take as long.
 */
export const MAX_LIVE_UI_WEIGHT = 4_000;

const ROW = 5;
const FIELD = 15;
const POINT = 2;
/** Parts of the application have elements of their own. */
const SEARCH = 400;
const MARKDOWN = 20;
const CHARACTERS = 16;
const MARKDOWN_CHARACTERS = 8;
/** The application draws a longer text in parts. */
const MARKDOWN_AT_ONCE = 20_000;
const PIXELS = 500;

const sum = <T>(items: readonly T[], weigh: (item: T) => number) => items.reduce((all, item) => all + weigh(item), 0);
const weighText = (...texts: readonly (string | undefined)[]) => sum(texts, (text) => (text?.length ?? 0) / CHARACTERS);

const KINDS: { readonly [Kind in LiveUiKind]: (node: LiveUiNodeOf<Kind>) => number } = {
  stack: () => 0,
  heading: ({ text }) => weighText(text),
  text: ({ text }) => weighText(text),
  markdown: ({ markdown }) => MARKDOWN + Math.min(markdown.length, MARKDOWN_AT_ONCE) / MARKDOWN_CHARACTERS,
  "property-table": ({ rows }) => sum(rows, ({ label, value }) => ROW + weighText(label, value)),
  search: () => SEARCH,
  button: ({ label }) => weighText(label),
  form: ({ fields }) => sum(fields, weighField),
  chart: ({ series }) => sum(series, ({ points }) => POINT * points.length),
  svg: ({ items }) => sum(items, weighItem),
  canvas: ({ items, width, height }) => (width * height) / PIXELS + sum(items, weighItem),
};

/** Without its children. */
export function weighLiveUiNode(node: LiveUiNode): number {
  return 1 + (KINDS[node.type] as (node: LiveUiNode) => number)(node);
}

function weighField(field: LiveUiFormField): number {
  const options = field.type === "select" ? sum(field.options, ({ label }) => 1 + weighText(label)) : 0;
  const value = typeof field.value === "string" ? field.value : "";
  return FIELD + weighText(field.label, value) + options;
}

function weighItem(item: LiveUiVectorItem): number {
  if (item.type === "polyline") return 1 + item.points.length;
  return item.type === "text" ? ROW + weighText(item.text) : 1;
}
