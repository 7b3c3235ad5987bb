import { jsonEqual } from "../../../shared/json/values";
import { joinLists } from "../../../ui/note/properties/join-lists";
import { BUILTIN_TYPE_DECLARATIONS, isBuiltinNoteType } from "../../../ui/note/types/builtins";
import { pickHeaderOptions } from "../../../ui/note/types/header-options";
import type {
  BuiltinTypeOverride,
  BuiltinTypeOverrides,
  HeaderOptions,
  NoteTypeDefinition,
  TypePropertyEntry,
} from "../../../ui/note/types/note-type";
import { foldText } from "../../../ui/search/fold-text";

/** A type while somebody edits it. Nothing of it is stored before it is saved. */
export interface NoteTypeDraft {
  /** "" for a type that isn't there yet. */
  readonly name: string;
  readonly slugDraft: string;
  readonly label: string;
  /** "" for the usual one, as with the colour. */
  readonly icon: string;
  readonly color: string;
  readonly parent: string;
  readonly properties: readonly TypePropertyEntry[];
  readonly folderMode: "inherit" | "builtin" | "general" | "choose" | "fixed";
  readonly folderValue: string;
  readonly templateMode: "inherit" | "none" | "choose";
  readonly templateValue: string;
  readonly propertiesMode: "default" | "open" | "closed";
  /** Of a built-in type: they always belong to it. */
  readonly fixedProperties: readonly string[];
  readonly builtin: boolean;
}

/** The name that a type called so gets by itself: "Café & bar" becomes "cafe-bar". Empty when no letter of it can stand there. */
export function typeNameOf(label: string): string {
  return foldText(label)
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^[^a-z]+|-$/g, "");
}

export function makeNoteTypeDraft(
  name: string,
  definition: NoteTypeDefinition | null,
  builtin: boolean,
  overrides: BuiltinTypeOverrides,
): NoteTypeDraft {
  const declaration = builtin ? BUILTIN_TYPE_DECLARATIONS[name] : undefined;
  const override = builtin && Object.hasOwn(overrides, name) ? overrides[name] : undefined;
  const stored: Partial<NoteTypeDefinition> = (builtin ? override : definition) ?? {};
  const usualFolder = !builtin ? "inherit" : declaration?.overridesFolder ? "builtin" : "fixed";
  const { folder, template, propertiesOpen } = stored;
  return {
    name,
    slugDraft: "",
    label: declaration?.label ?? stored.label ?? "",
    icon: stored.icon ?? "",
    color: stored.color ?? "",
    parent: stored.extends ?? "note",
    properties: [...(stored.properties ?? [])],
    // Cleared and absent are two things: the general folder, and that of the parent.
    folderMode: usualFolder === "fixed" || folder === undefined ? usualFolder : folder === null ? "general" : "choose",
    folderValue: folder ?? "",
    templateMode: template === undefined ? "inherit" : template === null ? "none" : "choose",
    templateValue: template ?? "",
    propertiesMode: propertiesOpen === undefined ? "default" : propertiesOpen ? "open" : "closed",
    fixedProperties: declaration?.materialisable ?? [],
    builtin,
  };
}

/** What was changed of a draft since `before`, in the type as others have left it meanwhile. */
export function rebaseDraft(draft: NoteTypeDraft, before: NoteTypeDraft, now: NoteTypeDraft): NoteTypeDraft {
  const changesOf = (...names: (keyof NoteTypeDraft)[]) =>
    names.some((name) => !jsonEqual(draft[name], before[name])) ? names.map((name) => [name, draft[name]]) : [];
  const changes = Object.fromEntries([
    ...(["label", "icon", "color", "parent", "propertiesMode"] as const).flatMap((name) => changesOf(name)),
    ...changesOf("folderMode", "folderValue"),
    ...changesOf("templateMode", "templateValue"),
  ]) as Partial<NoteTypeDraft>;
  if (jsonEqual(draft.properties, before.properties)) return { ...now, ...changes };
  const lists = [now, before, draft].map(({ properties }) => new Map(properties.map((entry) => [entry.key, entry])));
  const [theirs, old, own] = lists as [(typeof lists)[0], (typeof lists)[0], (typeof lists)[0]];
  const properties = joinLists([...theirs.keys()], [...old.keys()], [...own.keys()]).map((key) => {
    const entry = own.get(key);
    return (jsonEqual(entry, old.get(key)) ? theirs.get(key) : entry)!;
  });
  return { ...now, ...changes, properties };
}

/** What the registry file is to hold of a custom type. */
export function definitionFromDraft(draft: NoteTypeDraft): NoteTypeDefinition {
  return {
    label: draft.label.trim(),
    properties: draft.properties.map(copyEntry),
    ...(draft.parent !== "" && draft.parent !== "note" && { extends: draft.parent }),
    ...lookOf(draft),
    ...folderOf(draft),
    ...(draft.templateMode === "none" && { template: null }),
    ...(draft.templateMode === "choose" && { template: draft.templateValue }),
  };
}

/** What a vault changes about a built-in type; null when nothing. */
export function overrideFromDraft(draft: NoteTypeDraft): BuiltinTypeOverride | null {
  const usesTemplates = BUILTIN_TYPE_DECLARATIONS[draft.name]?.overridesTemplate;
  const override: BuiltinTypeOverride = {
    ...folderOf(draft),
    ...(usesTemplates && draft.templateMode === "none" && { template: null }),
    ...(usesTemplates && draft.templateMode === "choose" && { template: draft.templateValue || null }),
    ...lookOf(draft),
    ...(draft.properties.length > 0 && { properties: draft.properties.map(copyEntry) }),
  };
  return Object.keys(override).length > 0 ? override : null;
}

function lookOf({ icon, color, propertiesMode }: NoteTypeDraft) {
  return {
    ...(icon !== "" && { icon }),
    ...(color !== "" && { color }),
    ...(propertiesMode !== "default" && { propertiesOpen: propertiesMode === "open" }),
  };
}

function folderOf({ folderMode, folderValue }: NoteTypeDraft): { readonly folder?: string | null } {
  return folderMode === "general" ? { folder: null } : folderMode === "choose" ? { folder: folderValue } : {};
}

function copyEntry(entry: TypePropertyEntry): TypePropertyEntry {
  const { key, create } = entry;
  return { ...entry, key, ...(typeof create === "boolean" && { create }), ...pickHeaderOptions(entry) };
}

export type PropertyPatch = { readonly [K in keyof HeaderOptions | "create"]?: TypePropertyEntry[K] | undefined };

/**
 * Sets options of a property, and takes away those that are given as undefined. An entry of a property that the type
 * has anyway exists only for its options.
 */
export function patchDraftProperty(
  draft: NoteTypeDraft,
  key: string,
  patch: PropertyPatch,
  inheritedKeys: ReadonlySet<string>,
): NoteTypeDraft {
  const at = draft.properties.findIndex((entry) => entry.key === key);
  const merged = Object.entries({ ...(draft.properties[at] ?? { key }), ...patch });
  const entry = Object.fromEntries(merged.filter(([, value]) => value !== undefined)) as unknown as TypePropertyEntry;
  const isOnlyOptions = inheritedKeys.has(key) || draft.fixedProperties.includes(key);
  const isNeeded = !isOnlyOptions || Object.keys(entry).length > 1;
  const properties =
    at >= 0
      ? draft.properties.toSpliced(at, 1, ...(isNeeded ? [entry] : []))
      : isNeeded
        ? [...draft.properties, entry]
        : draft.properties;
  return { ...draft, properties };
}

/** Puts a property where another one stands: behind it when it comes from above, else before it. */
export function moveDraftProperty(draft: NoteTypeDraft, shown: readonly string[], key: string, target: string) {
  const to = shown.indexOf(target);
  if (key === target || to < 0 || !shown.includes(key)) return draft;
  const order = shown.filter((other) => other !== key).toSpliced(to, 0, key);
  const moved = order.flatMap((name) => draft.properties.filter((entry) => entry.key === name));
  const others = draft.properties.filter((entry) => !order.includes(entry.key));
  return { ...draft, properties: [...moved, ...others] };
}

/** Custom types that can't be the parent: they come from this one. */
export function isOwnDescendant(
  name: string,
  other: string,
  definitions: Readonly<Record<string, NoteTypeDefinition>>,
): boolean {
  const seen = new Set<string>();
  for (let type: string | undefined = other; type && type !== "note" && !seen.has(type); ) {
    if (type === name) return true;
    seen.add(type);
    type = isBuiltinNoteType(type) ? undefined : definitions[type]?.extends;
  }
  return false;
}
