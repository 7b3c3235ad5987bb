import { isPlainObject, jsonEqual, type PlainObject } from "../../../shared/json/values";

/** A folder in a query, behind a phrase or a word that must not be taken for one. */
const FOLDER = /"(?:[^"\\]|\\.)*"|(?<![^\s(])(-?path:\^?)(?:"((?:[^"\\]|\\.)*)"|([^\s"()]+))|[^\s"()]+/gi;

/** A query that asks for a folder under its new path, also within it. All else stays as it is written. */
export function withMovedFolder(query: string, from: string, to: string): string {
  if (!/path:/i.test(query)) return query;
  return query.replace(FOLDER, (written: string, key?: string, quoted?: string, word?: string) => {
    const path = word ?? quoted?.replace(/\\(.)/g, "$1");
    if (path === undefined || (path !== from && !path.startsWith(`${from}/`))) return written;
    const moved = to + path.slice(from.length);
    const isWord = word !== undefined && /^[^\s"()\\~^$]+$/.test(moved);
    return `${key}${isWord ? moved : `"${moved.replace(/["\\]/g, "\\$&")}"`}`;
  });
}

/** The stored configuration of a search whose queries and place for new notes follow a folder. Itself where none does. */
export function configWithMovedFolder(config: PlainObject, from: string, to: string): PlainObject {
  const moved = (text: unknown) => (typeof text === "string" ? withMovedFolder(text, from, to) : text);
  const inAll = (list: unknown, member: string) =>
    Array.isArray(list)
      ? list.map((item) => (isPlainObject(item) && member in item ? { ...item, [member]: moved(item[member]) } : item))
      : list;
  const { query, views, filterPresets, newRowSubdir: folder } = config;
  const isInside = typeof folder === "string" && (folder === from || folder.startsWith(`${from}/`));
  const next = {
    ...config,
    ...("query" in config && { query: moved(query) }),
    ...("views" in config && { views: inAll(views, "filterQuery") }),
    ...("filterPresets" in config && { filterPresets: inAll(filterPresets, "query") }),
    ...(isInside && { newRowSubdir: to + folder.slice(from.length) }),
  };
  return jsonEqual(next, config) ? config : next;
}
