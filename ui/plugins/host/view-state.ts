import { checkJsonBounds, type JsonBoundsCode } from "../../../shared/json/bounds";
import { cloneJson } from "../../../shared/json/values";
import { PLUGIN_LIMITS } from "../../records/plugin-api/limits";
import type { JsonValue } from "../../records/plugin-api/shapes";
import { PluginHostError } from "../contracts/errors";

const { viewStateBytes, viewStateDepth, viewStatePublicationsPerSecond } = PLUGIN_LIMITS;

const MESSAGES: Readonly<Record<JsonBoundsCode, string>> = {
  "json.invalid": "Plugin view state must be a finite, acyclic JSON value.",
  "json.depth-limit": `Plugin view state exceeds the depth-${viewStateDepth} limit.`,
  "json.size-limit": `Plugin view state exceeds the ${viewStateBytes}-byte limit.`,
};

/** A copy of the state that a view wants to find again, when the workspace can keep it. */
export function checkPluginViewState(value: unknown): JsonValue {
  const result = checkJsonBounds(value, { maxBytes: viewStateBytes, maxDepth: viewStateDepth });
  if (result.ok) return cloneJson(value) as JsonValue;
  throw new PluginHostError(`plugin.view-state.${result.code.slice("json.".length)}`, MESSAGES[result.code]);
}

const WINDOW_MS = 1000;

/** Keeps one view from flooding the workspace with states. */
export class ViewStateRateLimiter {
  private readonly now: () => number;
  private readonly limit: number;
  private admitted: readonly number[] = [];

  constructor({ now = Date.now, limit = viewStatePublicationsPerSecond }: { now?: () => number; limit?: number } = {}) {
    this.now = now;
    this.limit = limit;
  }

  /** Counts one state, or throws. */
  admit(): void {
    const now = this.now();
    const recent = this.admitted.filter((time) => now - time < WINDOW_MS);
    if (recent.length >= this.limit) {
      const message = `Plugin view state is limited to ${this.limit} publications per second.`;
      throw new PluginHostError("plugin.view-state.rate-limit", message);
    }
    this.admitted = [...recent, now];
  }
}

/** A title stands in a tab: one short line. */
export function cleanTitle(title: unknown): string {
  return String(title)
    .replace(/[\p{C}\s]+/gu, " ")
    .trim()
    .slice(0, PLUGIN_LIMITS.viewTitleCharacters);
}
