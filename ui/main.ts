import { keepFirstKeys, leaveFirstKeys } from "./kit/startup/first-keys";
import { getStartupSnapshot, startupProgress } from "./kit/startup/startup-progress";
import { StartupProgressView } from "./kit/startup/startup-progress-view";
import { applyTheme, readStoredTheme } from "./kit/theme-presets";

declare global {
  /** For support: how this window's start went. */
  var __quimbelStartupDiagnostics: typeof getStartupSnapshot;
}

applyTheme(readStoredTheme());
keepFirstKeys();
globalThis.__quimbelStartupDiagnostics = getStartupSnapshot;
StartupProgressView(startupProgress, document);

// Not awaited at the top: that would hold back the page's load event.
void openShell();
// The browser loads its rules for sorting names with the first collator. Now it has nothing else to do.
setTimeout(() => new Intl.Collator());
// Likewise its time zones, which would otherwise add 20 ms to the first search.
requestIdleCallback(() => new Intl.DateTimeFormat());

async function openShell(): Promise<void> {
  try {
    const { shellReady } = await import("./window");
    await shellReady;
    startupProgress.finish();
  } catch (error) {
    console.error("[shell] start-up failed", error);
    startupProgress.finish(true, error);
  } finally {
    leaveFirstKeys();
  }
}
