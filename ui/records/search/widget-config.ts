import { cloneJson } from "../../../shared/json/values";
import { DEFAULT_SEARCH_QUERY } from "./constants";
import { DEFAULT_CONFIG, type SearchConfig } from "./search-config";

/** The configuration of a new live search in a note or on a canvas. */
export function createSearchWidgetConfig(query: string = DEFAULT_SEARCH_QUERY): SearchConfig {
  return { ...cloneJson(DEFAULT_CONFIG), id: freshSearchViewId(), query };
}

/** Each copy of a search keeps its own view state, so each needs its own id. */
export function freshSearchViewId(): string {
  return `search-view-${crypto.randomUUID()}`;
}
