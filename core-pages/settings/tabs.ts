import type { SettingsTabId } from "../../ui/shell/settings/settings-tabs";
import { aiTab } from "./ai-tab";
import { appearanceTab } from "./appearance-tab";
import { calendarTab } from "./calendar/calendar-tab";
import { generalTab } from "./general-tab";
import { importRoutinesTab } from "./import-routines-tab";
import { keyboardTab } from "./keyboard-tab";
import { mealsTab } from "./meals-tab";
import { pluginsTab } from "./plugins-tab";
import { propertiesTab } from "./property-manager";
import { sharingTab } from "./sharing-tab";
import { syncTab } from "./sync-tab";
import type { SettingsTabContent } from "./tab";
import { tagsTab } from "./tag-manager";
import { typesTab } from "./types/type-manager";

/** What fills each tab. A subsystem brings its own as an entry that imports it when it is opened. */
export const TAB_CONTENTS: Readonly<Record<SettingsTabId, SettingsTabContent>> = {
  general: generalTab,
  appearance: appearanceTab,
  keyboard: keyboardTab,
  ai: aiTab,
  types: typesTab,
  tags: tagsTab,
  properties: propertiesTab,
  "import-routines": importRoutinesTab,
  sync: syncTab,
  sharing: sharingTab,
  calendar: calendarTab,
  plugins: pluginsTab,
  meals: mealsTab,
};
