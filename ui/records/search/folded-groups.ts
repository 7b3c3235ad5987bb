import { isPlainObject } from "../../../shared/json/values";

/**
 * How searches were last looked at, without the groups of some properties that were folded away: those are kept by their
 * names, which are values of notes. The state itself when it has none.
 */
export function withoutFoldedGroups<State>(state: State, properties: ReadonlySet<string>): State {
  if (!isPlainObject(state)) return state;
  const isMeant = (groupBy: string) => properties.has(groupBy.replace(/^custom:/, ""));
  const entries = Object.entries(state).map(([key, value]) => {
    if (key !== "collapsedByGroup" || !isPlainObject(value)) return [key, withoutFoldedGroups(value, properties)];
    const others = Object.entries(value).filter(([groupBy]) => !isMeant(groupBy));
    return [key, others.length < Object.keys(value).length ? Object.fromEntries(others) : value];
  });
  return entries.some(([key, value]) => value !== state[key as string]) ? Object.fromEntries(entries) : state;
}
