/*
 * Builds the AI settings into the given panel and returns them to the caller.
 */
import { createAiSettings } from "../../ui/ai/settings/ai-settings";
import type { SettingsTabContent } from "./tab";

export const aiTab: SettingsTabContent = {
  isEager: true,
  mount(panel) {
    const settings = createAiSettings();
    panel.append(settings.element);
    return settings;
  },
};
