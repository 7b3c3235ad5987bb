import { jsonEqual } from "../../shared/json/values";
import { ownTypeProperties } from "../note/types/own-properties";
import { getNoteTypeRegistry } from "../note/types/shared-registry";
import { DEFAULT_CONFIG, type SearchColumn, type SearchConfig } from "../records/search/search-config";
import { queryCreationDefaults } from "./language/analyze";
import { parseSearchQuery } from "./language/parse";

/** The configuration with another query. Views whose columns nobody has arranged get those of the type that it finds. */
export function withSearchQuery(config: SearchConfig, query: string): SearchConfig {
  const before = usualColumns(config.query);
  const columns = usualColumns(query);
  const views = jsonEqual(before, columns)
    ? config.views
    : config.views.map((view) => (jsonEqual(view.columns, before) ? { ...view, columns } : view));
  return { ...config, query, views };
}

function usualColumns(query: string): SearchColumn[] {
  const [title, ...others] = DEFAULT_CONFIG.views[0]!.columns;
  const type = queryCreationDefaults(parseSearchQuery(query).expression).queryType;
  const own = type === null ? [] : ownTypeProperties(getNoteTypeRegistry().resolve(type.toLowerCase()));
  const shown = new Set([title, ...others].map((column) => column?.key));
  return [title!, ...own.filter((key) => !shown.has(key)).map((key) => ({ key, visible: true })), ...others];
}
