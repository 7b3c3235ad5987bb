import type { SearchViewDefinition } from "../records/search/search-config";

/** The view with one of its options set. */
export function withOption(definition: SearchViewDefinition, name: string, value: unknown): SearchViewDefinition {
  return { ...definition, options: { ...definition.options, [name]: value } };
}

/** The view without one of its options; itself when it has none of that name. */
export function withoutOption(definition: SearchViewDefinition, name: string): SearchViewDefinition {
  if (!definition.options || !Object.hasOwn(definition.options, name)) return definition;
  const { [name]: _, ...options } = definition.options;
  return { ...definition, options };
}
