import { isInFolder } from "../../../shared/fs/paths";
import { asPlainObject, isPlainObject, jsonEqual, type PlainObject } from "../../../shared/json/values";
import { withoutHash } from "../../note/text/inline-tags";
import { AGGREGATE_WIDGET_NODE, SEARCH_WIDGET_NODE } from "../canvas/constants";
import { AGGREGATE_BLOCK, AGGREGATE_WIDGET, REGION_BLOCK, SEARCH_BLOCK } from "../editor/constants";

// Searches name folders, tags, options, properties and notes. When those get other names, what is stored of a search follows.

export interface NewName {
  readonly from: string;
  readonly to: string;
}

/** What got other names in one step: two options may have swapped theirs. */
export type NewNames =
  /** The innermost folder comes first. Mentions are tags with their "@". */
  | { readonly of: "folder" | "tag" | "property"; readonly names: readonly NewName[] }
  /** By the ids of their notes. */
  | { readonly of: "template"; readonly names: readonly NewName[] }
  | { readonly of: "option"; readonly property: string; readonly names: readonly NewName[] }
  | {
      readonly of: "note";
      /** Its key. */
      readonly note: string;
      readonly names: readonly NewName[];
      /**
       * Whether the whole old title, asked for in titles (null) or in the values of a property, meant the note, and would no
       * longer find it. As a part, it finds longer titles, too.
       */
      readonly isMeantIn: (property: string | null, as: "part" | "whole") => boolean;
    };

/** How a search names things, which only those know who run it. */
export interface SearchNames {
  /** The query with the new names, and all else as it is written. */
  renameInQuery(query: string, names: NewNames): string;
  /** Whether a column of this key shows something else than the property of that name. */
  isBuiltinColumn(key: string): boolean;
}

/** The new name of what is written so. Undefined where it has none. */
export function newNameOf(names: readonly NewName[], written: string): string | undefined {
  return names.find(({ from }) => composed(from) === composed(written))?.to;
}

/** Searches take letters as equal however a computer has put them together. */
const composed = (text: string) => text.normalize("NFC");

/** The new path of a folder, or of one in it. Undefined where it stays. */
export function newFolderOf(names: readonly NewName[], path: string): string | undefined {
  const written = composed(path);
  const move = names.find(({ from }) => isInFolder(written, composed(from)));
  return move && move.to + written.slice(composed(move.from).length);
}

/** The same names the other way round, as an undo gives them back. */
function reversed(given: NewNames): NewNames {
  const names = given.names.map(({ from, to }) => ({ from: to, to: from }));
  return given.of === "note" ? { ...given, names, isMeantIn: () => true } : { ...given, names };
}

/** What had a new name before anything else got it. It keeps that when the others get their old one back. */
export interface NamedBefore {
  /** Finds it by the names that it has, and could lose. */
  has(names: NewNames, item: unknown): boolean;
  add(names: NewNames, item: unknown): void;
}

/** Gives stored searches new names. Each answer is what was given where nothing in it has one. */
export class SearchRenamer {
  constructor(
    private readonly names: NewNames,
    private readonly language: SearchNames,
    private readonly namedBefore?: NamedBefore,
  ) {}

  query<T>(query: T): T | string {
    if (typeof query !== "string") return query;
    return this.unlessBefore(query, ({ names, language }) => language.renameInQuery(query, names));
  }

  private unlessBefore<T>(item: T, rename: (renamer: SearchRenamer) => T): T {
    const { names, language, namedBefore } = this;
    if (namedBefore) {
      if (namedBefore.has(names, item)) return item;
      const back = reversed(names);
      if (!jsonEqual(rename(new SearchRenamer(back, language)), item)) namedBefore.add(back, item);
    }
    return rename(this);
  }

  /** The configuration of a search view, of a Saved View or of the Tasks page. */
  config(config: PlainObject): PlainObject {
    const next = {
      ...this.criteria(config),
      ...("views" in config && { views: inAll(config["views"], (view) => this.view(view)) }),
      ...("filterPresets" in config && {
        filterPresets: inAll(config["filterPresets"], (preset) => this.criteria(preset)),
      }),
      ...("newRowSubdir" in config && { newRowSubdir: this.folder(config["newRowSubdir"]) }),
      ...("defaultTemplate" in config && { defaultTemplate: this.template(config["defaultTemplate"]) }),
    };
    return jsonEqual(next, config) ? config : next;
  }

  /** The configuration of a total. */
  aggregate(config: PlainObject): PlainObject {
    const metrics = inAll(config["metrics"], (metric) => {
      const { source } = metric;
      if (!isPlainObject(source) || source["kind"] !== "property") return metric;
      return { ...metric, source: { ...source, key: this.key(source["key"]) } };
    });
    const next = {
      ...config,
      ...("query" in config && { query: this.query(config["query"]) }),
      ...("metrics" in config && { metrics }),
    };
    return jsonEqual(next, config) ? config : next;
  }

  /** An import routine finds its notes by a query, and makes new ones in a folder. */
  routine(routine: PlainObject): PlainObject {
    const [scope, create] = [asPlainObject(routine["query"]), asPlainObject(routine["create"])];
    const next = {
      ...routine,
      ...("query" in scope && { query: { ...scope, query: this.query(scope["query"]) } }),
      ...("folder" in create && {
        create: { ...create, folder: this.folder(create["folder"]), templateId: this.template(create["templateId"]) },
      }),
    };
    return jsonEqual(next, routine) ? routine : next;
  }

  /** The definition of a property, whose values may be chosen from what a search finds. */
  definition(definition: PlainObject): PlainObject {
    const { query, filter } = definition;
    const next = {
      ...definition,
      ...(typeof query === "string" && { query: this.query(query) }),
      ...(typeof filter === "string" && { filter: this.query(filter) }),
    };
    return jsonEqual(next, definition) ? definition : next;
  }

  private template(id: unknown): unknown {
    const { names } = this;
    return names.of === "template" && typeof id === "string" ? (newNameOf(names.names, id) ?? id) : id;
  }

  private folder(path: unknown): unknown {
    const { names } = this;
    return names.of === "folder" && typeof path === "string" ? (newFolderOf(names.names, path) ?? path) : path;
  }

  /** What a note's blocks file holds. */
  blocks(document: PlainObject): PlainObject {
    const blocks = Object.entries(asPlainObject(document["blocks"])).map(([id, block]) => [id, this.block(block)]);
    const next = { ...document, blocks: Object.fromEntries(blocks) };
    return jsonEqual(next, document) ? document : next;
  }

  canvas(document: PlainObject): PlainObject {
    const nodes = inAll(document["nodes"], (node) =>
      node["type"] === SEARCH_WIDGET_NODE || node["type"] === AGGREGATE_WIDGET_NODE ? this.widget(node) : node,
    );
    const next = { ...document, nodes };
    return jsonEqual(next, document) ? document : next;
  }

  private block(block: unknown): unknown {
    const { type, props } = asPlainObject(block);
    if (!isPlainObject(block) || !isPlainObject(props)) return block;
    if (type === SEARCH_BLOCK) return { ...block, props: this.config(props) };
    if (type === AGGREGATE_BLOCK) return { ...block, props: this.aggregate(props) };
    if (type !== REGION_BLOCK) return block;
    const slots = inAll(props["slots"], (slot) =>
      isPlainObject(slot["widget"]) ? { ...slot, widget: this.widget(slot["widget"]) } : slot,
    );
    return { ...block, props: { ...props, slots } };
  }

  /** A card of a canvas, or what a slot of a region shows. */
  private widget(widget: PlainObject): PlainObject {
    const { type, props } = widget;
    if (!isPlainObject(props)) return widget;
    const { search, aggregate } = props;
    // Early totals stand there without a member of their own.
    if (type === AGGREGATE_WIDGET && aggregate === undefined) return { ...widget, props: this.aggregate(props) };
    const next = {
      ...props,
      ...(isPlainObject(search) && { search: this.config(search) }),
      ...(isPlainObject(aggregate) && { aggregate: this.aggregate(aggregate) }),
    };
    return { ...widget, props: next };
  }

  private view(view: PlainObject): PlainObject {
    const { names } = this;
    const criteria = view["criteria"];
    const next = {
      ...view,
      ...("filterQuery" in view && { filterQuery: this.query(view["filterQuery"]) }),
      ...("filter" in view && { filter: this.rules(view["filter"]) }),
      ...(isPlainObject(criteria) && { criteria: this.criteria(criteria) }),
    };
    const grouped = this.groups(next);
    return names.of === "property" ? this.fields(grouped) : grouped;
  }

  /** A query with the comparisons beside it. */
  private criteria(criteria: PlainObject): PlainObject {
    const { query, filters } = criteria;
    return {
      ...criteria,
      ...("query" in criteria && { query: this.query(query) }),
      ...("filters" in criteria && { filters: this.rules(filters) }),
    };
  }

  private rules(rules: unknown): unknown {
    return inAll(rules, (rule) => this.unlessBefore(rule, (renamer) => renamer.rule(rule)));
  }

  private rule(rule: PlainObject): PlainObject {
    const { names } = this;
    const { property, operator, value } = rule;
    if (names.of === "property") return { ...rule, property: this.key(property) };
    if (names.of !== "note") {
      return typeof property === "string" && "value" in rule ? { ...rule, value: this.value(property, value) } : rule;
    }
    const isPart = operator === "contains" || operator === "does not contain";
    if (!isPart || typeof property !== "string" || typeof value !== "string") return rule;
    const { from, to } = names.names.find((name) => isSameText(name.from, value)) ?? {};
    const held = property === "title" ? null : property.replace(/^custom:/, "");
    return from !== undefined && names.isMeantIn(held, "part") ? { ...rule, value: to } : rule;
  }

  /** A value, or several, that a view asks for under a field, or has made groups of. */
  private value(field: string, value: unknown): unknown {
    const { names } = this;
    if (Array.isArray(value)) return value.map((one) => this.value(field, one));
    // An option is a text. Where other programs wrote it, the same may be a number.
    const text = typeof value === "string" || typeof value === "number" ? String(value) : null;
    if (text === null) return value;
    if (names.of === "tag" && field === "tags") {
      const tag = newNameOf(names.names, withoutHash(text));
      return tag === undefined ? value : text.startsWith("#") ? `#${tag}` : tag;
    }
    if (field === "folder") return this.folder(value);
    const isOption = names.of === "option" && field.replace(/^custom:/, "") === names.property;
    return isOption ? (newNameOf(names.names, text) ?? value) : value;
  }

  /** What a view keeps of its groups: which are folded or hidden, and the order that somebody gave their rows. */
  private groups(view: PlainObject): PlainObject {
    const { group, manualOrder, options } = view;
    const { key, collapsed } = asPlainObject(group);
    const hidden = asPlainObject(options)["hiddenGroups"];
    const orders = Object.entries(asPlainObject(manualOrder)).map(([place, ids]) => {
      const [, field, value] = /^(?!derived:)((?:custom:)?[^:]*):(.*)$/s.exec(place) ?? [];
      return [field === undefined ? place : `${this.key(field)}:${this.value(field, value)}`, ids];
    });
    const hiddenGroups = Object.entries(asPlainObject(hidden)).map(([field, values]) => [
      this.key(field),
      this.value(field, values),
    ]);
    return {
      ...view,
      ...(typeof key === "string" && {
        group: {
          ...asPlainObject(group),
          key: this.key(key),
          ...(collapsed !== undefined && { collapsed: this.value(key, collapsed) }),
        },
      }),
      ...(isPlainObject(manualOrder) && { manualOrder: Object.fromEntries(orders) }),
      ...(isPlainObject(hidden) && {
        options: { ...asPlainObject(options), hiddenGroups: Object.fromEntries(hiddenGroups) },
      }),
    };
  }

  /** The fields that a view shows, sorts by and reads. */
  private fields(view: PlainObject): PlainObject {
    const { columns, sort, options, derivedColumns } = view;
    const withKey = (entry: PlainObject) => ({ ...entry, key: this.key(entry["key"]) });
    const relations = Object.entries(asPlainObject(derivedColumns)).map(([id, spec]) => [id, this.relation(spec)]);
    return {
      ...view,
      ...("columns" in view && { columns: inAll(columns, withKey) }),
      ...("sort" in view && { sort: inAll(sort, withKey) }),
      ...(isPlainObject(derivedColumns) && { derivedColumns: Object.fromEntries(relations) }),
      ...(isPlainObject(options) && { options: this.fieldsIn(options, OPTIONS_WITH_FIELDS) }),
    };
  }

  private fieldsIn(options: PlainObject, places: FieldPlaces): PlainObject {
    const next = Object.entries(options).map(([name, value]) => {
      const inside = Object.hasOwn(places, name) ? places[name] : undefined;
      if (inside === undefined) return [name, value];
      if (inside !== true) return [name, isPlainObject(value) ? this.fieldsIn(value, inside) : value];
      return [name, Array.isArray(value) ? value.map((key) => this.key(key)) : this.key(value)];
    });
    return Object.fromEntries(next);
  }

  /** A lookup or rollup that only this view has. */
  private relation(spec: unknown): unknown {
    if (!isPlainObject(spec)) return spec;
    const { path, via, field, filter } = spec;
    return {
      ...spec,
      ...(Array.isArray(path) && { path: path.map((key) => this.key(key)) }),
      ...(isPlainObject(via) && { via: { ...via, property: this.key(via["property"]) } }),
      ...(typeof field === "string" && { field: this.key(field) }),
      ...(isPlainObject(field) && { field: { ...field, key: this.key(field["key"]) } }),
      ...(typeof filter === "string" && { filter: this.query(filter) }),
    };
  }

  /** The key of a field. With "custom:" before it, it is a property in any case. */
  private key(key: unknown): unknown {
    const { names, language } = this;
    if (names.of !== "property" || typeof key !== "string") return key;
    const name = key.replace(/^custom:/, "");
    const next = name === key && language.isBuiltinColumn(key) ? undefined : newNameOf(names.names, name);
    return next === undefined ? key : key.slice(0, -name.length) + next;
  }
}

interface FieldPlaces {
  readonly [option: string]: true | FieldPlaces;
}

/** The options of a view that name fields. */
const OPTIONS_WITH_FIELDS: FieldPlaces = {
  groupBy: true,
  colorBy: true,
  sizeBy: true,
  cardProperties: true,
  expandedCardProperties: true,
  cardImage: { key: true },
  calendar: { startField: true, endField: true, allDayField: true, titleField: true, descriptionFields: true },
};

/** As filters compare texts. */
const isSameText = (a: string, b: string) => composed(a).trim().toLowerCase() === composed(b).trim().toLowerCase();

function inAll(list: unknown, change: (item: PlainObject) => PlainObject): unknown {
  return Array.isArray(list) ? list.map((item) => (isPlainObject(item) ? change(item) : item)) : list;
}
