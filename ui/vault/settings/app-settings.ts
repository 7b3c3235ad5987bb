import type { ArrowStyle } from "../../records/canvas/types";
import type { MealPlanningSettings } from "../../records/meals/planning-settings";

/** Everything a person can set. Each device has one such object; readers get it as it is and never change it. */
export interface AppSettings {
  readonly history: HistorySettings;
  readonly general: GeneralSettings;
  readonly wikilinks: WikilinkSettings;
  readonly externalLinks: ExternalLinkSettings;
  readonly templates: TemplateSettings;
  readonly mealPlanning: MealPlanningSettings;
  readonly style: StyleSettings;
}

/** The sections that follow the vault from device to device. */
export const GENERAL_SECTIONS = ["general", "wikilinks", "externalLinks", "templates", "mealPlanning"] as const;
export type GeneralSections = Pick<AppSettings, (typeof GENERAL_SECTIONS)[number]>;

export interface HistorySettings {
  readonly retentionDays: number;
}

export interface GeneralSettings {
  readonly showFilenameHeader: boolean;
  readonly taskDateFormat: string;
  readonly taskDateCustomFormat: string;
  readonly dateFormat: string;
  readonly dateCustomFormat: string;
  readonly weekStart: "sunday" | "monday";
  readonly reminderPostpone: string;
  readonly journalFileHeaderDateFormat: string;
  readonly journalFileHeaderDateCustomFormat: string;
  readonly inboxFolder: string;
  /** The path of arrows that are drawn from now on. */
  readonly canvasArrowPathStyle: ArrowStyle["pathStyle"];
  readonly searchTablePageSize: number;
  /** How many completions of a repeating task are kept. */
  readonly recurringTaskHistoryLimit: number;
  readonly translateEnabled: boolean;
  /** A language tag, or "" for none. */
  readonly translateSourceLanguage: string;
  readonly translationService: string;
  readonly azureTranslatorRegion: string;
  readonly aiProvider: string;
  readonly aiModel: string;
  /** The person has chosen that model. The default may give way to one that can answer. */
  readonly aiModelChosen: boolean;
  readonly aiDefaultMode: AiDefaultMode | "";
  readonly flashcardFolder: string;
}

export type AiDefaultMode = "vault" | "web-only";

export interface WikilinkSettings {
  readonly autoUpdate: boolean;
  readonly preserveLinkIntent: boolean;
  readonly normalizeBlockIds: boolean;
}

/** Lower-case names of address schemes. One that is in neither list is asked about. */
export interface ExternalLinkSettings {
  readonly allowedProtocols: readonly string[];
  readonly blockedProtocols: readonly string[];
}

/** Ids of template notes. */
export interface TemplateSettings {
  readonly todayJournalFooter: string | null;
  readonly quickCapture: string | null;
}

/** Every value is text, and "" leaves the theme's own. */
export interface StyleSettings extends Readonly<Record<StyleKey, string>> {
  readonly dark: ColorSettings;
  readonly light: ColorSettings;
}

export type ColorSettings = Readonly<Record<ColorKey, string>>;

type Heading = `h${1 | 2 | 3 | 4 | 5 | 6}`;

export type ColorKey =
  | "colorBg"
  | "colorSurface"
  | "colorSurface2"
  | "colorAccent"
  | "colorText"
  | "colorTextMuted"
  | "colorBorder"
  | `${Heading}Color`
  | "filenameHeaderColor";

export type StyleKey =
  | "fontFamily"
  | "fontSize"
  | "lineHeight"
  | "readableLineWidth"
  | "canvasMinimumFilenameScale"
  | "canvasMinimumBlockTextScale"
  | "canvasFrameTitleSize"
  | "bannerHeight"
  | "bannerFullWidth"
  | "codeFontFamily"
  | "borderRadius"
  | `${Heading}${"Size" | "Weight" | "FontFamily" | "PaddingTop" | "PaddingBottom"}`
  | `filenameHeader${"Size" | "Weight" | "PaddingTop" | "PaddingBottom"}`;

/** Some members of an object, and of the objects in it. */
export type Patch<T> = T extends readonly unknown[]
  ? T
  : T extends object
    ? { readonly [Key in keyof T]?: Patch<T[Key]> }
    : T;
