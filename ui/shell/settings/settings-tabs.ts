import type { PageId } from "../../records/workspace/core-pages";
/** A tab of the settings, as far as it must be known before the page is loaded. */
export interface SettingsTabEntry {
  readonly id: string;
  readonly label: string;
  readonly group: string;
  /** Words by which people look for what it holds. */
  readonly keywords: string;
  /** Left out of builds that lack this page, whose settings these are. */
  readonly needsPage?: PageId;
}

/** All tabs in their order. What fills one stands under its id in `core-pages/settings/tabs.ts`. */
export const SETTINGS_TABS = [
  {
    id: "general",
    label: "General",
    group: "Application",
    keywords:
      "folder inbox date week links templates history versions locked password reminders trusted protocol import export preferences options",
  },
  {
    id: "appearance",
    label: "Appearance",
    group: "Application",
    keywords: "theme dark light night day colours font size headings line width banner sidebar icons look style",
  },
  {
    id: "keyboard",
    label: "Keyboard",
    group: "Application",
    keywords: "shortcuts hotkeys keys bindings",
  },
  {
    id: "ai",
    label: "AI",
    group: "Application",
    keywords: "api key model assistant explain translation deepl azure anthropic openai gemini language",
  },
  {
    id: "types",
    label: "Types",
    group: "This vault",
    keywords: "note types kinds templates folder icon default properties create book person",
  },
  {
    id: "tags",
    label: "Tags",
    group: "This vault",
    keywords: "hashtag rename merge delete colour of tags mentions",
  },
  {
    id: "properties",
    label: "Properties",
    group: "This vault",
    keywords: "frontmatter fields metadata rename yaml definitions columns",
  },
  {
    id: "import-routines",
    label: "Import routines",
    group: "This vault",
    keywords: "csv excel xlsx spreadsheet table rows update notes from a file bank statement",
    needsPage: "import-routines",
  },
  {
    id: "plugins",
    label: "Plugins",
    group: "This vault",
    keywords: "extensions addons add-ons install trust community packages",
  },
  {
    id: "sync",
    label: "Sync",
    group: "This vault",
    keywords: "account sign in login register password server devices encryption passphrase pairing cloud backup",
  },
  {
    id: "calendar",
    label: "Calendar",
    group: "This vault",
    keywords: "connect events import google microsoft outlook appointments meetings ignored series",
    needsPage: "calendar",
  },
  {
    id: "sharing",
    label: "Sharing",
    group: "This vault",
    keywords:
      "shared folders share with friends family team people invite invitation members editors viewers security code",
  },
  {
    id: "meals",
    label: "Meals",
    group: "Features",
    keywords: "recipes shopping list units aisles staples slots cook",
    needsPage: "meals",
  },
] as const satisfies readonly SettingsTabEntry[];

export type SettingsTabId = (typeof SETTINGS_TABS)[number]["id"];

/** The tabs that a build with these pages has. */
export function availableSettingsTabs(pages: readonly { readonly id: string }[]): readonly SettingsTabEntry[] {
  const tabs: readonly SettingsTabEntry[] = SETTINGS_TABS;
  return tabs.filter(({ needsPage }) => !needsPage || pages.some(({ id }) => id === needsPage));
}
