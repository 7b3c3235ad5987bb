import type { PluginCandidate } from "../contracts/inventory";

export type StatusTone = "on" | "off" | "attention" | "error" | "muted";

/** How a plug-in is doing, in words for the person, and what can be done about it in the list. */
export interface PluginStatusView {
  readonly tone: StatusTone;
  readonly label: string;
  /** Whether the switch is on; without it there is none. */
  readonly toggle?: { readonly on: boolean };
  /** Says in place of the switch what is to do. */
  readonly badge?: string;
}

export function packageStatusView(candidate: PluginCandidate): PluginStatusView {
  const { status, enabled, id, failedAt } = candidate;
  if (status === "failed") {
    return { tone: "error", label: failedAt === "work" ? "Stopped by an error" : "Couldn’t start", badge: "Fix" };
  }
  if (status === "approval-required") {
    const label = wantsMore(candidate) ? "Wants new access" : "Needs your OK to run";
    return { tone: "attention", label, badge: "Review" };
  }
  if (status === "invalid") return { tone: "error", label: "Package is damaged or incomplete" };
  if (status === "incompatible") return { tone: "error", label: "Can’t run in this version of Quimbel" };
  if (enabled) return { tone: "on", label: "On", toggle: { on: true } };
  if (id !== undefined) return { tone: "off", label: "Off", toggle: { on: false } };
  return { tone: "muted", label: "Unavailable" };
}

/** The same of a live plug-in where none of them may run. */
export const OFF_HERE: PluginStatusView = { tone: "off", label: "Off on this device", toggle: { on: false } };

/** The same of a plug-in that people turned off on all of their devices. */
export const OFF_EVERYWHERE: PluginStatusView = { tone: "off", label: "Off on all devices", toggle: { on: false } };

/** Whether an update of a live plug-in asks for what the version that runs may not do. */
function wantsMore({ runtime, permissions = [], activeSnapshot }: PluginCandidate): boolean {
  if (runtime !== "live-sandboxed" || !activeSnapshot) return false;
  return permissions.some((wanted) => !activeSnapshot.permissions.includes(wanted));
}

/** Of a live plug-in that two devices changed. It runs on as it is here. */
export const CHOICE_STATUS: PluginStatusView = {
  tone: "attention",
  label: "Two versions, choose one",
  badge: "Choose",
};
