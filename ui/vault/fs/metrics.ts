import { messageOf } from "../../../shared/error-message";
import { canonicalJson } from "../../../shared/json/canonical-json";

export interface Counter {
  inc(amount?: number): void;
  get(): number;
}

export interface Gauge {
  set(value: number): void;
  get(): number;
}

export interface MetricsRegistry {
  counter(name: string): Counter;
  gauge(name: string): Gauge;
  /** Every value, in the order in which their handles were first asked for. */
  all(): Record<string, number>;
  /** Forgets every value. Handles go on working from 0. */
  reset(): void;
}

export type MetricLabels = Readonly<Record<string, string>>;

/** The same name with other labels is another metric. */
export interface LabelledMetricsRegistry extends MetricsRegistry {
  counter(name: string, labels?: MetricLabels): Counter;
  gauge(name: string, labels?: MetricLabels): Gauge;
}

export function createLabelledMetricsRegistry(): LabelledMetricsRegistry {
  const values = new Map<string, number>();
  const open = (name: string, labels?: MetricLabels) => {
    const key = labels && Object.keys(labels).length > 0 ? name + canonicalJson(labels) : name;
    if (!values.has(key)) values.set(key, 0);
    return key;
  };
  return {
    counter(name, labels) {
      const key = open(name, labels);
      return {
        inc: (amount = 1) => void values.set(key, (values.get(key) ?? 0) + amount),
        get: () => values.get(key) ?? 0,
      };
    },
    gauge(name, labels) {
      const key = open(name, labels);
      return { set: (value) => void values.set(key, value), get: () => values.get(key) ?? 0 };
    },
    all: () => Object.fromEntries(values),
    reset: () => values.clear(),
  };
}

/** What the interface counts: names start with `fs.`, `state.`, `data.` or `sync.`. Nothing of it is sent anywhere. */
export const metrics: LabelledMetricsRegistry = createLabelledMetricsRegistry();

export type IoErrorClass = "permission" | "rate_limited" | "io" | "unknown";

/** Why a file operation failed, as the `reason` of a failure counter. */
export function classifyIoError(error: unknown): IoErrorClass {
  const text = messageOf(error).toLowerCase();
  if (/eacces|eperm|permission/.test(text)) return "permission";
  if (text.includes("rate") && text.includes("limit")) return "rate_limited";
  if (/eio|enospc|ebusy|enoent|disk/.test(text)) return "io";
  return "unknown";
}
