import { builtinPropertyCapabilities } from "../../note/properties/capabilities";
import { conditionalRulesOf, conditionalStyleFor, isEmptyValue } from "../../note/properties/conditional-formatting";
import type {
  BuiltinPropertyConfig,
  ColorPair,
  ConditionalStyle,
  PropertyDefinition,
  PropertyDefinitions,
  Theme,
} from "../../note/properties/definition";
import { propertyKindOf } from "../../note/properties/kinds";
import { hasColors } from "../../note/properties/list-option";
import { listOptionPresentation } from "../../note/properties/list-options";
import { BUILTIN_PROPERTY_FIELDS, isFreeName } from "../../note/types/builtins";
import { normalizeCardPropertyKeys } from "./item-card";

/** Marks the key of a custom property on a card, as in "custom:Author". */
export const CUSTOM_PROPERTY_PREFIX = "custom:";

/** What a card reads of a note. Built-in properties are members of the record itself. */
export interface CardNote {
  readonly type?: string;
  /** The keys of the note's header in their order. */
  readonly frontmatterKeys?: readonly string[];
  readonly customProperties?: Readonly<Record<string, unknown>>;
}

/** What a card reads of a note's index record while the note itself isn't loaded. */
export interface CardNoteMeta {
  readonly type?: string;
  readonly custom?: Readonly<Record<string, unknown>>;
}

export interface CardPropertyCandidate {
  readonly key: string;
  readonly label: string;
  readonly source: "builtin" | "custom";
}

/** The properties that a card of a note may show, in the order of the note's header. */
export function cardPropertyCandidates({
  note,
  definitions,
}: {
  readonly note: CardNote;
  readonly definitions: PropertyDefinitions;
}): CardPropertyCandidate[] {
  const candidates = new Map<string, CardPropertyCandidate>();
  for (const name of note.frontmatterKeys ?? []) {
    const builtin = ownMember(BUILTIN_PROPERTY_FIELDS, name);
    if (builtin && !isFreeName(name, note.type)) {
      // The card shows the title by itself.
      if (!builtin.hidden && name !== "title") {
        candidates.set(name, { key: name, label: builtin.label, source: "builtin" });
      }
      continue;
    }
    const definition = ownMember(definitions, name);
    if (!definition && ownMember(note.customProperties, name) === undefined) continue;
    const key = `${CUSTOM_PROPERTY_PREFIX}${name}`;
    candidates.set(key, { key, label: definition?.label || name, source: "custom" });
  }
  return [...candidates.values()];
}

/** The value that a card shows under a key: the note's own, else what the index knows. */
export function cardPropertyValue(
  note: CardNote | null | undefined,
  meta: CardNoteMeta | null | undefined,
  key: string,
): unknown {
  if (key === "icon") return note?.type ?? meta?.type ?? "note";
  const customName = customPropertyName(key);
  const name = customName ?? key;
  const custom = () => ownMember(note?.customProperties, name) ?? ownMember(meta?.custom, name);
  return customName !== null ? custom() : (ownMember(note, name) ?? ownMember(meta, name) ?? custom());
}

export interface CardPropertyRow {
  readonly key: string;
  readonly label: string;
  readonly value: unknown;
  readonly style?: ConditionalStyle;
  /** An icon reference. */
  readonly optionIcon?: string;
  readonly optionColors?: ColorPair;
}

export interface CardPropertyRowOptions {
  readonly cardProperties: unknown;
  readonly note: CardNote | null | undefined;
  readonly meta: CardNoteMeta | null | undefined;
  readonly definitions: PropertyDefinitions;
  /** The display settings that the vault gives a built-in property. */
  readonly builtinConfig: (key: string) => BuiltinPropertyConfig | null;
  readonly labelForKey?: (key: string, definitions: PropertyDefinitions) => string;
  readonly theme: Theme;
}

/** The rows of a card: its chosen properties, without those that have no value. */
export function cardPropertyRows(options: CardPropertyRowOptions): CardPropertyRow[] {
  const { definitions, labelForKey } = options;
  return normalizeCardPropertyKeys(options.cardProperties).flatMap((key) => {
    const value = cardPropertyValue(options.note, options.meta, key);
    if (isEmptyValue(value)) return [];
    const definition = definitionOf(key, options);
    const label = definition?.label || labelForKey?.(key, definitions) || customPropertyName(key) || key;
    return [{ key, label, value, ...lookOf(value, definition, options.theme) }];
  });
}

/** The definition by which a card shows a key; a built-in one as its conditions judge it. */
function definitionOf(key: string, options: CardPropertyRowOptions): PropertyDefinition | undefined {
  const customName = customPropertyName(key);
  if (customName !== null) return ownMember(options.definitions, customName);
  const field = ownMember(BUILTIN_PROPERTY_FIELDS, key);
  if (!field) return undefined;
  const { conditionalType } = builtinPropertyCapabilities(key);
  return { ...options.builtinConfig(key), label: field.label, type: conditionalType ?? "text" };
}

function lookOf(
  value: unknown,
  definition: PropertyDefinition | undefined,
  theme: Theme,
): Pick<CardPropertyRow, "style" | "optionIcon" | "optionColors"> {
  if (propertyKindOf(definition).hasOptions) {
    const option = listOptionPresentation(definition, value, theme);
    if (!option || (!option.icon && !hasColors(option.colors))) return {};
    return { ...(option.icon && { optionIcon: option.icon }), optionColors: option.colors, style: option.colors };
  }
  const style = conditionalStyleFor(value, definition, conditionalRulesOf(definition));
  return style ? { style } : {};
}

/** The property that a custom key names, or null for a built-in one. */
function customPropertyName(key: string): string | null {
  return key.startsWith(CUSTOM_PROPERTY_PREFIX) ? key.slice(CUSTOM_PROPERTY_PREFIX.length) : null;
}

/** People name their properties: "constructor" must not find what every object inherits. */
function ownMember<T>(record: Readonly<Record<string, T>> | null | undefined, name: string): T | undefined;
function ownMember(record: object | null | undefined, name: string): unknown;
function ownMember(record: object | null | undefined, name: string): unknown {
  return record && Object.hasOwn(record, name) ? (record as Record<string, unknown>)[name] : undefined;
}
