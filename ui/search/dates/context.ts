import { Slot } from "../../../shared/slot";
import type { SearchDateContext } from "../../records/search/date-groups";

export type WeekStart = SearchDateContext["weekStart"];

/** Where the first day of the week is set. */
export interface WeekStartSource {
  getWeekStart(): WeekStart;
  /** The answer removes the listener. */
  onWeekStartChange(listener: () => void): () => void;
}

const source = new Slot<WeekStartSource>();
const listeners = new Set<() => void>();

/** Makes the settings decide where weeks begin. The answer takes them back. */
export function installWeekStartSource(installed: WeekStartSource): () => void {
  const remove = source.put(installed);
  const stop = installed.onWeekStartChange(() => {
    if (source.current === installed) for (const listener of [...listeners]) listener();
  });
  return () => {
    stop();
    remove();
  };
}

/** Calls the listener whenever weeks begin on another day. The answer removes it. */
export function subscribeSearchWeekStart(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/** The clock of a search that starts now. */
export function getSearchDateContext(): SearchDateContext {
  return normalizeSearchDateContext();
}

const complete = new WeakSet<object>();

/** Fills what a context lacks with the present moment, the person's week and the device's time zone. */
export function normalizeSearchDateContext(
  input?: { readonly now?: unknown; readonly weekStart?: unknown; readonly timeZone?: unknown } | null,
): SearchDateContext {
  // Every row of a search asks with the same context.
  if (input && complete.has(input)) return input as SearchDateContext;
  const context: SearchDateContext = Object.freeze({
    now: momentOr(input?.now),
    weekStart: (input?.weekStart ?? source.current?.getWeekStart()) === "monday" ? "monday" : "sunday",
    timeZone: acceptedTimeZone(input?.timeZone) ?? acceptedTimeZone(deviceTimeZone()) ?? "UTC",
  });
  complete.add(context);
  return context;
}

function momentOr(now: unknown): Date {
  if (now instanceof Date || typeof now === "number" || (typeof now === "string" && now !== "")) {
    const date = new Date(now);
    if (!Number.isNaN(date.getTime())) return date;
  }
  return new Date();
}

const timeZones = new Map<string, boolean>();

function acceptedTimeZone(name: unknown): string | null {
  if (typeof name !== "string" || name === "") return null;
  let accepted = timeZones.get(name);
  if (accepted === undefined) {
    try {
      new Intl.DateTimeFormat("en", { timeZone: name });
      accepted = true;
    } catch {
      accepted = false;
    }
    timeZones.set(name, accepted);
  }
  return accepted ? name : null;
}

/** Asking the platform takes a millisecond, and every search does it. People travel more slowly. */
const DEVICE_ZONE_LASTS_MS = 10_000;
let deviceZone = { name: "", until: 0 };

function deviceTimeZone(): string {
  const now = performance.now();
  if (now >= deviceZone.until) {
    deviceZone = { name: new Intl.DateTimeFormat().resolvedOptions().timeZone, until: now + DEVICE_ZONE_LASTS_MS };
  }
  return deviceZone.name;
}
