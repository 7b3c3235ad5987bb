import { isPlainObject, type PlainObject } from "../../../shared/json/values";
import { GENERAL_SECTIONS, type GeneralSections, type StyleSettings } from "./app-settings";
import { DEVICE_LOCAL_STYLE } from "./defaults";
import { normalizeGeneralSections, normalizeStyle } from "./normalize";

// The form in which settings lie in the vault: one flat object of dotted paths, so that changes of two devices to
// two settings merge line by line.

export type FlatSettings = Readonly<PlainObject>;

export function flattenGeneralForVault(settings: GeneralSections): FlatSettings {
  return Object.fromEntries(
    GENERAL_SECTIONS.flatMap((section) =>
      Object.entries(settings[section]).map(([key, value]) => [`${section}.${key}`, value] as const),
    ),
  );
}

/** What the object lacks gets its default. */
export function generalFromVaultFlat(flat: FlatSettings): GeneralSections {
  return normalizeGeneralSections(unflatten(flat));
}

/** Without what belongs to the device. */
export function flattenStyleForVault(style: StyleSettings): FlatSettings {
  return Object.fromEntries(
    Object.entries(style).flatMap(([key, value]) =>
      isPlainObject(value)
        ? Object.entries(value).map(([name, color]) => [`${key}.${name}`, color] as const)
        : DEVICE_LOCAL_STYLE.has(key)
          ? []
          : [[key, value] as const],
    ),
  );
}

export function styleFromVaultFlat(flat: FlatSettings): StyleSettings {
  return normalizeStyle(unflatten(flat));
}

function unflatten(flat: FlatSettings): PlainObject {
  const sections = new Map<string, [string, unknown][]>();
  const plain: [string, unknown][] = [];
  for (const [path, value] of Object.entries(flat)) {
    const dot = path.indexOf(".");
    if (dot < 0) {
      plain.push([path, value]);
      continue;
    }
    const members = sections.get(path.slice(0, dot)) ?? [];
    members.push([path.slice(dot + 1), value]);
    sections.set(path.slice(0, dot), members);
  }
  return Object.fromEntries([
    ...plain,
    ...[...sections].map(([section, members]) => [section, Object.fromEntries(members)] as const),
  ]);
}
