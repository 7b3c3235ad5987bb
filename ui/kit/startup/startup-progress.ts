import { createStartupTracker, type StartupSnapshot, type StartupTracker } from "./startup-tracker";

export { STARTUP_STAGE_LABELS } from "./startup-tracker";

/** The tracker of this window's start, which everything that takes part in it reports to. */
export const startupProgress: StartupTracker = createStartupTracker();

/** How this window's start stands, or how it went. */
export function getStartupSnapshot(): StartupSnapshot {
  return startupProgress.snapshot();
}
