import { hasOwn, isPlainObject, type PlainObject } from "../../../shared/json/values";
import { BUILT_IN_NOTE_TYPES } from "../../note/types/builtins";
import type {
  BuiltinTypeOverride,
  BuiltinTypeOverrides,
  NoteTypeFileSnapshot,
  NoteTypeSaveRequest,
} from "../../note/types/note-type";

// The folder and the template of each note type once were settings. They belong to the vault's types now, and
// what is still found among the settings is moved there.

/** Values by the name of a built-in type; "" for none. */
export type LegacyTypeSettings = Readonly<Record<string, unknown>>;

const LEGACY_MEMBERS: Readonly<Record<string, string>> = { general: "typeFolders", templates: "typeTemplates" };

export function extractLegacyTypeFolderSettings(general: unknown): LegacyTypeSettings {
  return legacyMember("general", general);
}

export function extractLegacyTypeTemplateSettings(templates: unknown): LegacyTypeSettings {
  return legacyMember("templates", templates);
}

export function legacyTypeFolderSettingsFromVaultFlat(flat: Readonly<PlainObject>): LegacyTypeSettings {
  return fromFlat("general", flat);
}

export function legacyTypeTemplateSettingsFromVaultFlat(flat: Readonly<PlainObject>): LegacyTypeSettings {
  return fromFlat("templates", flat);
}

/** The entries of a vault's flat settings that belong to note types now. */
export function legacyMembersOfVaultFlat(flat: Readonly<PlainObject>): Readonly<PlainObject> {
  const paths = Object.entries(LEGACY_MEMBERS).map(([section, name]) => `${section}.${name}`);
  const isLegacy = (key: string) => paths.some((path) => key === path || key.startsWith(`${path}.`));
  return Object.fromEntries(Object.entries(flat).filter(([key]) => isLegacy(key)));
}

/** The section without what belongs to note types now. */
export function withoutLegacyMembers<T>(sectionName: string, section: T): T {
  const name = LEGACY_MEMBERS[sectionName];
  if (!name || !isPlainObject(section)) return section;
  const entries = Object.entries(section);
  // A flat file of the vault has them one by one.
  const kept = entries.filter(([key]) => key !== name && !key.startsWith(`${name}.`));
  return kept.length === entries.length ? section : (Object.fromEntries(kept) as T);
}

function legacyMember(sectionName: string, section: unknown): LegacyTypeSettings {
  const member = isPlainObject(section) ? section[LEGACY_MEMBERS[sectionName]!] : null;
  return isPlainObject(member) ? member : {};
}

function fromFlat(sectionName: string, flat: Readonly<PlainObject>): LegacyTypeSettings {
  const path = `${sectionName}.${LEGACY_MEMBERS[sectionName]}`;
  const whole = flat[path];
  const single = Object.entries(flat)
    .filter(([key]) => key.startsWith(`${path}.`))
    .map(([key, value]) => [key.slice(path.length + 1), value] as const);
  return { ...(isPlainObject(whole) ? whole : {}), ...Object.fromEntries(single) };
}

/** What the old folder settings say about built-in types; what they leave as it is says nothing. */
export function folderOverridesFromLegacy(folders: LegacyTypeSettings): BuiltinTypeOverrides {
  return overridesFrom(folders, (value, builtInFolder) =>
    value === "" ? { folder: null } : value === builtInFolder ? null : { folder: value },
  );
}

export function templateOverridesFromLegacy(templates: LegacyTypeSettings): BuiltinTypeOverrides {
  return overridesFrom(templates, (value) => (value === "" ? null : { template: value }));
}

function overridesFrom(
  legacy: LegacyTypeSettings,
  read: (value: string, builtInFolder: string | null) => BuiltinTypeOverride | null,
): BuiltinTypeOverrides {
  const overrides: Record<string, BuiltinTypeOverride> = {};
  for (const { type, folder } of BUILT_IN_NOTE_TYPES) {
    const value = hasOwn(legacy, type) ? legacy[type] : undefined;
    const override = typeof value === "string" ? read(value, folder ?? null) : null;
    if (override) overrides[type] = override;
  }
  return overrides;
}

export interface NoteTypeDefsPort {
  getNoteTypeDefs?(): Promise<NoteTypeFileSnapshot>;
  putNoteTypeDefs?(request: NoteTypeSaveRequest): Promise<unknown>;
}

export type LegacyMigration =
  | { readonly status: "none" | "unavailable" }
  | { readonly status: "blocked" | "migrated"; readonly snapshot: NoteTypeFileSnapshot };

/** Moves the old settings to the vault's note types. A registry that can't be read is left as it is. */
export async function migrateLegacyTypeSettings(
  data: NoteTypeDefsPort,
  folders: LegacyTypeSettings = {},
  templates: LegacyTypeSettings = {},
): Promise<LegacyMigration> {
  const found = [folderOverridesFromLegacy(folders), templateOverridesFromLegacy(templates)];
  if (found.every((overrides) => Object.keys(overrides).length === 0)) return { status: "none" };
  if (!data.getNoteTypeDefs || !data.putNoteTypeDefs) return { status: "unavailable" };
  const snapshot = await data.getNoteTypeDefs();
  if (snapshot.state === "malformed" || snapshot.state === "unreadable") return { status: "blocked", snapshot };
  const builtinOverrides: Record<string, BuiltinTypeOverride> = { ...snapshot.builtinOverrides };
  for (const overrides of found) {
    for (const [type, override] of Object.entries(overrides)) {
      builtinOverrides[type] = { ...builtinOverrides[type], ...override };
    }
  }
  await data.putNoteTypeDefs({
    baseRevision: snapshot.sourceRevision ?? null,
    next: snapshot.definitions ?? {},
    builtinOverrides,
  });
  return { status: "migrated", snapshot };
}
