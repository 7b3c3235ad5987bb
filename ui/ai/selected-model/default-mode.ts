import type { AiDefaultMode } from "../../vault/settings/app-settings";
import { getSettings, updateSettings } from "../../vault/settings/settings";

// These held the mode before it became a setting, and the last state of the switch.
const DEFAULT_MODE_KEY = "quimbel-ai-default-mode";
const WEB_ONLY_KEY = "quimbel-ai-web-only";

function isMode(value: unknown): value is AiDefaultMode {
  return value === "vault" || value === "web-only";
}

/** Whether the assistant begins with the vault, or answers from the web alone. */
export function getAiDefaultMode(): AiDefaultMode {
  const { aiDefaultMode } = getSettings().general;
  if (isMode(aiDefaultMode)) return aiDefaultMode;
  try {
    const kept = localStorage.getItem(DEFAULT_MODE_KEY);
    if (isMode(kept)) return kept;
    return localStorage.getItem(WEB_ONLY_KEY) === "true" ? "web-only" : "vault";
  } catch {
    return "vault";
  }
}

/** False for anything but a mode. */
export function setAiDefaultMode(mode: unknown): boolean {
  if (!isMode(mode)) return false;
  updateSettings({ general: { aiDefaultMode: mode } });
  return true;
}

export function rememberAiWebOnly(webOnly: boolean): void {
  try {
    localStorage.setItem(WEB_ONLY_KEY, String(webOnly));
  } catch {
    // The next start begins with the vault.
  }
}
