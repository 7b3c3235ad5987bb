import { asPlainObject, isPlainObject, type PlainObject } from "../../../shared/json/values";
import { type AppSettings, GENERAL_SECTIONS, type GeneralSections, type StyleSettings } from "./app-settings";
import { normalizeGeneralSections, normalizeStyle } from "./normalize";

// Settings in a file of their own, for another vault or another person.

export const STYLE_PROFILE_KIND = "quimbel-style-profile";
export const STYLE_PROFILE_VERSION = 1;
export const GENERAL_PROFILE_KIND = "quimbel-general-profile";
export const GENERAL_PROFILE_VERSION = 1;

export interface StyleProfile {
  readonly kind: typeof STYLE_PROFILE_KIND;
  readonly version: number;
  readonly style: StyleSettings;
}

export interface GeneralProfile {
  readonly kind: typeof GENERAL_PROFILE_KIND;
  readonly version: number;
  readonly settings: GeneralSections;
}

export function createStyleProfile({ style }: Pick<AppSettings, "style">): StyleProfile {
  return { kind: STYLE_PROFILE_KIND, version: STYLE_PROFILE_VERSION, style };
}

export function createGeneralProfile(settings: GeneralSections): GeneralProfile {
  const sections = Object.fromEntries(GENERAL_SECTIONS.map((name) => [name, settings[name]]));
  return {
    kind: GENERAL_PROFILE_KIND,
    version: GENERAL_PROFILE_VERSION,
    settings: sections as unknown as GeneralSections,
  };
}

/** Fails with a sentence for the person when the file is no style profile. */
export function styleFromProfile(profile: unknown): StyleSettings {
  return normalizeStyle(contentOf(profile, "style", STYLE_PROFILE_KIND, STYLE_PROFILE_VERSION, "style"));
}

/** Fails with a sentence for the person when the file is no general profile. */
export function generalFromProfile(profile: unknown): GeneralSections {
  return normalizeGeneralSections(
    contentOf(profile, "general", GENERAL_PROFILE_KIND, GENERAL_PROFILE_VERSION, "settings"),
  );
}

/** The sections as the profile has them, with what no longer belongs there. */
export function legacySectionsOfProfile(profile: unknown): Readonly<Record<"general" | "templates", unknown>> {
  const settings = asPlainObject(asPlainObject(profile)["settings"]);
  return { general: settings["general"], templates: settings["templates"] };
}

function contentOf(profile: unknown, label: string, kind: string, version: number, member: string): PlainObject {
  const name = `${label[0]!.toUpperCase()}${label.slice(1)}`;
  if (!isPlainObject(profile)) throw new Error(`${name} profile must be a JSON object.`);
  if (profile["kind"] !== kind) throw new Error(`Not a Quimbel ${label} profile.`);
  if (profile["version"] !== version) {
    throw new Error(`Unsupported ${label} profile version: ${String(profile["version"] ?? "unknown")}.`);
  }
  const content = profile[member];
  if (!isPlainObject(content)) throw new Error(`${name} profile is missing a ${member} object.`);
  return content;
}
