import { asPlainObject, isPlainObject, readNumber } from "../../../shared/json/values";
import { showNumber } from "../../note/properties/number-text";
import { hexColorOr } from "../item-card/colors";

// An aggregate card: a query, the numbers computed over the notes it finds, and how the card looks.

/** The query of a widget that stores none. */
export const DEFAULT_WIDGET_QUERY = "type:note";

export const AGGREGATE_FUNCTIONS = ["count", "sum", "avg", "min", "max"] as const;
export type AggregateFunction = (typeof AGGREGATE_FUNCTIONS)[number];

export type AggregateSource = { readonly kind: "count" } | { readonly kind: "property"; readonly key: string };

export interface AggregateMetric {
  readonly id: string;
  readonly source: AggregateSource;
  readonly label: string;
  readonly fn: AggregateFunction;
  /** Fraction digits shown, 0 to 6. */
  readonly decimals: number;
}

/** Where a metric's label stands, with the value opposite. */
const OPPOSITE = { above: "below", below: "above", left: "right", right: "left" } as const;
export type AggregateLabelPosition = keyof typeof OPPOSITE;

export interface AggregateLayout {
  readonly labelPosition: AggregateLabelPosition;
  readonly valuePosition: AggregateLabelPosition;
  readonly metricFlow: "vertical" | "horizontal";
  readonly wrap: boolean;
  readonly gap: number;
  readonly padding: number;
  /** Pixels; null fits the content. */
  readonly width: number | null;
  readonly height: number | null;
  readonly minWidth: number | null;
  readonly maxWidth: number | null;
  readonly minHeight: number | null;
  readonly maxHeight: number | null;
}

export interface AggregateStyle {
  readonly backgroundColor: string;
  readonly backgroundEffect: "solid" | "fade-top" | "fade-bottom" | "fade-both";
  readonly border: boolean;
  readonly borderColor: string;
  readonly borderWidth: number;
  readonly radius: number;
  readonly shadow: "none" | "soft" | "medium";
}

export interface AggregateTextStyle {
  /** Empty for the theme's own. */
  readonly fontFamily: string;
  readonly fontSize: number;
  readonly fontWeight: number;
  readonly color: string;
}

export interface AggregateWidgetConfig {
  readonly id: string;
  readonly query: string;
  /** Never empty. */
  readonly metrics: readonly AggregateMetric[];
  readonly layout: AggregateLayout;
  readonly style: AggregateStyle;
  readonly labelStyle: AggregateTextStyle;
  readonly valueStyle: AggregateTextStyle;
}

export const DEFAULT_AGGREGATE_METRIC: AggregateMetric = {
  id: "count",
  source: { kind: "count" },
  label: "Count",
  fn: "count",
  decimals: 0,
};

export const DEFAULT_AGGREGATE_STYLE: AggregateStyle = {
  backgroundColor: "#ffffff",
  backgroundEffect: "solid",
  border: false,
  borderColor: "#d0d5dd",
  borderWidth: 1,
  radius: 12,
  shadow: "soft",
};

export const DEFAULT_AGGREGATE_LABEL_STYLE: AggregateTextStyle = {
  fontFamily: "",
  fontSize: 13,
  fontWeight: 500,
  color: "#667085",
};
export const DEFAULT_AGGREGATE_VALUE_STYLE: AggregateTextStyle = {
  fontFamily: "",
  fontSize: 32,
  fontWeight: 700,
  color: "#111827",
};

/** What a metric shows when its function found nothing to work on. */
const EMPTY_DISPLAY = "–";

const FONT_WEIGHTS = [400, 500, 600, 700, 800] as const;

/** The configuration that a stored value means. What it lacks or misstates gets its default. */
export function normalizeAggregateWidget(value: unknown): AggregateWidgetConfig {
  const config = asPlainObject(value);
  const metrics = Array.isArray(config["metrics"])
    ? config["metrics"].map(normalizeAggregateMetric).filter((metric) => metric !== null)
    : [];
  return {
    // A fixed text: a random one would make the same file read differently each time.
    id: textOr(config["id"], "aggregate"),
    query: textOr(config["query"], DEFAULT_WIDGET_QUERY),
    metrics: metrics.length > 0 ? metrics : [DEFAULT_AGGREGATE_METRIC],
    layout: normalizeAggregateLayout(config["layout"]),
    style: normalizeAggregateStyle(config["style"]),
    labelStyle: normalizeAggregateTextStyle(config["labelStyle"], DEFAULT_AGGREGATE_LABEL_STYLE),
    valueStyle: normalizeAggregateTextStyle(config["valueStyle"], DEFAULT_AGGREGATE_VALUE_STYLE),
  };
}

/** The configuration of a new aggregate card. */
export function createAggregateWidgetConfig(query: string = DEFAULT_WIDGET_QUERY): AggregateWidgetConfig {
  return normalizeAggregateWidget({ id: `aggregate-${crypto.randomUUID()}`, query });
}

/** The configuration of a duplicated card: the same in all but its identity. */
export function copyAggregateWidgetConfig(config: unknown): AggregateWidgetConfig {
  return { ...normalizeAggregateWidget(config), id: `aggregate-${crypto.randomUUID()}` };
}

export function normalizeAggregateMetric(value: unknown): AggregateMetric | null {
  if (!isPlainObject(value)) return null;
  const source = parseAggregateSource(value["source"]) ?? parseAggregateSource(value["property"]);
  if (!source) return null;
  return {
    id: textOr(value["id"], DEFAULT_AGGREGATE_METRIC.id),
    source,
    label: textOr(value["label"], DEFAULT_AGGREGATE_METRIC.label),
    fn: source.kind === "count" ? "count" : oneOf(AGGREGATE_FUNCTIONS, value["fn"], "sum"),
    decimals: Math.trunc(numberWithin(value["decimals"], 0, 6, DEFAULT_AGGREGATE_METRIC.decimals)),
  };
}

/** What a metric counts or reads. Early files name it by a text alone. */
export function parseAggregateSource(value: unknown): AggregateSource | null {
  if (typeof value === "string") {
    const key = value.trim();
    if (!key) return null;
    return key === "Count" || key === "__count" ? { kind: "count" } : { kind: "property", key };
  }
  if (!isPlainObject(value)) return null;
  if (value["kind"] === "count") return { kind: "count" };
  const key = value["kind"] === "property" ? textOr(value["key"], "") : "";
  return key ? { kind: "property", key } : null;
}

export function normalizeAggregateLayout(value: unknown): AggregateLayout {
  const layout = asPlainObject(value);
  const labelPosition = positionOf(layout["labelPosition"]) ?? OPPOSITE[positionOf(layout["valuePosition"]) ?? "below"];
  return {
    labelPosition,
    valuePosition: OPPOSITE[labelPosition],
    metricFlow: oneOf(["vertical", "horizontal"], layout["metricFlow"], "vertical"),
    wrap: layout["wrap"] !== false,
    gap: numberWithin(layout["gap"], 0, 48, 12),
    padding: numberWithin(layout["padding"], 0, 64, 16),
    width: numberWithin(layout["width"], 80, 2000, null),
    height: numberWithin(layout["height"], 40, 2000, null),
    minWidth: numberWithin(layout["minWidth"], 0, 2000, null),
    maxWidth: numberWithin(layout["maxWidth"], 0, 4000, null),
    minHeight: numberWithin(layout["minHeight"], 0, 2000, null),
    maxHeight: numberWithin(layout["maxHeight"], 0, 4000, null),
  };
}

export function normalizeAggregateStyle(value: unknown): AggregateStyle {
  const style = asPlainObject(value);
  const fallback = DEFAULT_AGGREGATE_STYLE;
  return {
    backgroundColor: hexColorOr(style["backgroundColor"], fallback.backgroundColor),
    backgroundEffect: oneOf(
      ["solid", "fade-top", "fade-bottom", "fade-both"],
      style["backgroundEffect"],
      fallback.backgroundEffect,
    ),
    border: style["border"] === true,
    borderColor: hexColorOr(style["borderColor"], fallback.borderColor),
    borderWidth: numberWithin(style["borderWidth"], 0, 8, fallback.borderWidth),
    radius: numberWithin(style["radius"], 0, 32, fallback.radius),
    shadow: oneOf(["none", "soft", "medium"], style["shadow"], fallback.shadow),
  };
}

export function normalizeAggregateTextStyle(value: unknown, fallback: AggregateTextStyle): AggregateTextStyle {
  const style = asPlainObject(value);
  return {
    fontFamily: textOr(style["fontFamily"], fallback.fontFamily),
    fontSize: numberWithin(style["fontSize"], 8, 72, fallback.fontSize),
    fontWeight: oneOf(FONT_WEIGHTS, readNumber(style["fontWeight"]), fallback.fontWeight),
    color: hexColorOr(style["color"], fallback.color),
  };
}

/** What computing metrics takes of the search engine. */
export interface AggregatePorts<Row> {
  /** The value of a property in a result row. */
  readonly readValue: (row: Row, key: string) => unknown;
  /** The engine's own calculations, so that a card and a table footer never disagree. */
  readonly aggregateValues: (fn: AggregateFunction, values: readonly number[]) => { readonly value: unknown };
}

export interface AggregateMetricValue {
  readonly id: string;
  readonly label: string;
  /** null when the function had nothing to work on. */
  readonly value: number | null;
  readonly display: string;
  readonly empty: boolean;
  readonly metric: AggregateMetric;
}

/** The numbers of a card over the rows that its query found, in the order of its metrics. */
export function aggregateMetricValues<Row>(
  rows: readonly Row[],
  config: unknown,
  ports: AggregatePorts<Row>,
): AggregateMetricValue[] {
  return normalizeAggregateWidget(config).metrics.map((metric) => {
    const value = metricValue(Array.isArray(rows) ? rows : [], metric, ports);
    return {
      id: metric.id,
      label: metric.label,
      value,
      display: value === null ? EMPTY_DISPLAY : showNumber(value, metric.decimals),
      empty: value === null,
      metric,
    };
  });
}

function metricValue<Row>(rows: readonly Row[], metric: AggregateMetric, ports: AggregatePorts<Row>): number | null {
  const { source } = metric;
  if (source.kind === "count") return rows.length;
  const numbers: number[] = [];
  for (const row of rows) {
    const stored = ports.readValue(row, source.key);
    // An empty property is no zero.
    const isBlank = stored === null || stored === undefined || (typeof stored === "string" && !stored.trim());
    const number = isBlank || typeof stored === "boolean" ? Number.NaN : readNumber(stored);
    if (Number.isFinite(number)) numbers.push(number);
  }
  const { value } = ports.aggregateValues(metric.fn, numbers);
  return typeof value === "number" && Number.isFinite(value) ? value : null;
}

/** The properties whose changes call for a new run of the card's query. */
export function aggregateWatchedProperties(config: unknown): Set<string> {
  const keys = normalizeAggregateWidget(config).metrics.map(({ source }) =>
    source.kind === "property" ? source.key : "",
  );
  return new Set(keys.filter((key) => key !== ""));
}

/** What a card says in place of its numbers when the query is at fault. */
export interface AggregateDiagnostic {
  readonly severity: "error" | "warning";
  readonly message: string;
  /** Results with the same key need no new drawing. */
  readonly key: string;
}

/** The first error of a query's result, else its first warning, else null. */
export function aggregateDiagnostic(result: unknown): AggregateDiagnostic | null {
  const { error, diagnostics, parsed } = asPlainObject(result);
  const failure = asPlainObject(error);
  const found = [diagnostics, failure["diagnostics"], asPlainObject(parsed)["diagnostics"]]
    .flatMap((list) => (Array.isArray(list) ? list : []))
    .filter(isPlainObject);
  const worst = found.find((entry) => entry["severity"] === "error");
  if (worst || isPlainObject(error)) return diagnosticOf("error", worst?.["message"] ?? failure["message"]);
  const warning = found.find((entry) => entry["severity"] === "warning");
  return warning ? diagnosticOf("warning", warning["message"]) : null;
}

function diagnosticOf(severity: AggregateDiagnostic["severity"], message: unknown): AggregateDiagnostic {
  const text = typeof message === "string" ? message : "";
  return { severity, message: text, key: `${severity}:${text}` };
}

function positionOf(value: unknown): AggregateLabelPosition | undefined {
  return typeof value === "string" && Object.hasOwn(OPPOSITE, value) ? (value as AggregateLabelPosition) : undefined;
}

function textOr(value: unknown, fallback: string): string {
  return (typeof value === "string" && value.trim()) || fallback;
}

function oneOf<T, F>(allowed: readonly T[], value: unknown, fallback: F): T | F {
  return allowed.find((entry) => entry === value) ?? fallback;
}

/** A number brought within its bounds. An absent or blank value and one that is no number give the fallback. */
function numberWithin<F extends number | null>(value: unknown, low: number, high: number, fallback: F): number | F {
  const isNumber = typeof value === "number" || (typeof value === "string" && value.trim() !== "");
  const number = isNumber ? Number(value) : Number.NaN;
  return Number.isFinite(number) ? Math.min(high, Math.max(low, number)) : fallback;
}
