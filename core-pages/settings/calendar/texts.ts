/*
 * Turns the states, failures and limits of calendar import into the words and small coloured
 * labels of its settings. Failures are looked up by their code first and fall back to their own
 * message, while health is read twice, once for the wording and once for the tone. The two
 * readings test in different orders, so a change to one does not carry over to the other. Apart
 * from building elements, the functions depend on their arguments and on constant tables, and keep
 * no state.
 */
import {
  CALENDAR_MAX_DAYS_AHEAD,
  CALENDAR_MAX_DAYS_BACK,
  CALENDAR_MAX_EVENT_RETENTION_DAYS,
  CALENDAR_MIN_DAYS_AHEAD,
  CALENDAR_MIN_DAYS_BACK,
  CALENDAR_MIN_EVENT_RETENTION_DAYS,
  type CalendarProvider,
} from "../../../shared/calendar/constants";
import type {
  CalendarHealth,
  CalendarProviderConnection,
  CalendarVaultHealth,
  CalendarVaultSettings,
} from "../../../shared/calendar/service-records";
import { messageOf } from "../../../shared/error-message";
import type { CalendarUnavailableReason } from "../../../ui/calendar/replica/contracts";
import { buildElement } from "../../../ui/kit/build-element";

export const PROVIDER_NAMES: Readonly<Record<CalendarProvider, string>> = { google: "Google", microsoft: "Microsoft" };

export const PREREQUISITES: Readonly<Record<CalendarUnavailableReason, string>> = {
  "signed-out": "Events of your other calendars come through your account. Sign in under Settings → Sync.",
  "local-only":
    "Events of your other calendars come through your account. Sync this vault under Settings → Sync first.",
  inactive: "Another window has this vault open, and brings the events in.",
  "shared-workspace": "Shared folders have no calendars of their own.",
  "workspace-unavailable": "Calendars can be set up as soon as this vault has synced.",
};

const PROVIDER_SILENT = "The provider doesn’t answer just now. Imported events stay as they are.";

/**
 * Keys are in lower case because codeOf lowers what it finds; a key with a capital would never
 * match. The provider's silence is listed with a hyphen and with an underscore, since both
 * spellings are looked up as they come.
 */
const FAILURES: Readonly<Record<string, string>> = {
  "calendar-scope-changed": "Another vault was opened meanwhile. Please try again.",
  "invalid-oauth-start": "The account server gave no page to sign in on. Please try again.",
  "malformed-completion": "The sign-in ended in an unexpected way. Please try again.",
  "oauth-denied": "The sign-in was cancelled, or access was refused.",
  "oauth-replaced": "The sign-in was stopped.",
  "oauth-timeout": "The sign-in took too long. Please try again.",
  "popup-blocked": "The sign-in window could not be opened.",
  "popup-closed": "The sign-in window was closed before it was finished.",
  "provider-unavailable": PROVIDER_SILENT,
  provider_unavailable: PROVIDER_SILENT,
  unreachable: "The account server can’t be reached just now. Imported events stay as they are.",
  "reauthorization-required": "The provider wants you to sign in again.",
};

/** Why something failed, in a sentence for the person. */
export function failureText(failure: unknown): string {
  const code = codeOf(failure);
  if (FAILURES[code]) return FAILURES[code];
  if (/reauthor|invalid[-_]grant/.test(code)) return FAILURES["reauthorization-required"]!;
  // Something thrown need not be an Error. A plain object may still have a message, and null or
  // undefined leads on to the general sentence.
  const message = failure instanceof Error ? messageOf(failure) : (failure as { message?: string } | null)?.message;
  return message || "That didn’t work. Please try again.";
}

/**
 * Accepts whatever was thrown. Null, undefined, and values whose code is missing or no string give
 * "", which has no entry among the failures.
 */
export function codeOf(failure: unknown): string {
  const { code } = (failure ?? {}) as { readonly code?: unknown };
  return typeof code === "string" ? code.toLowerCase() : "";
}

export type WindowField = "daysBack" | "daysAhead" | "retentionDays";

/**
 * The order matters: windowProblem goes through it from the top and reports the first field that
 * fails.
 */
export const WINDOW_FIELDS: readonly {
  readonly key: WindowField;
  readonly name: string;
  readonly min: number;
  readonly max: number;
}[] = [
  { key: "daysBack", name: "Days back", min: CALENDAR_MIN_DAYS_BACK, max: CALENDAR_MAX_DAYS_BACK },
  { key: "daysAhead", name: "Days ahead", min: CALENDAR_MIN_DAYS_AHEAD, max: CALENDAR_MAX_DAYS_AHEAD },
  {
    key: "retentionDays",
    name: "Event retention",
    min: CALENDAR_MIN_EVENT_RETENTION_DAYS,
    max: CALENDAR_MAX_EVENT_RETENTION_DAYS,
  },
];

/** What is wrong with the days of the import; null when they can be used. */
export function windowProblem(
  settings: Pick<CalendarVaultSettings, WindowField>,
): { readonly key: WindowField; readonly sentence: string } | null {
  for (const { key, name, min, max } of WINDOW_FIELDS) {
    const days = settings[key];
    // A value that isn't set counts as fine. NaN and fractions such as 1.5 fail the integer test
    // before the limits are compared, and both limits are themselves allowed.
    if (days === undefined || (Number.isInteger(days) && days >= min && days <= max)) continue;
    return { key, sentence: `${name} must be a whole number from ${min} to ${max}.` };
  }
  return null;
}

export type Tone = "neutral" | "ok" | "warning";

export function pill(text: string, tone: Tone = "neutral"): HTMLElement {
  return buildElement("span", { class: `calendar-pill calendar-pill--${tone}`, text });
}

type Health = CalendarHealth | CalendarVaultHealth | undefined;

export function healthPill(health: Health): HTMLElement {
  return pill(healthLabel(health), healthTone(health));
}

/**
 * The first match wins, so the order ranks what matters most. A paused import says so whatever its
 * phase, and an error with a retry scheduled reads "Retry scheduled", not "Import needs
 * attention".
 */
function healthLabel(health: Health): string {
  if (!health) return "Health unavailable";
  const { state, phase } = health;
  if (state === "paused") return "Import paused";
  if (phase === "retry-wait") return "Retry scheduled";
  if (phase === "queued") return "Import queued";
  if (phase === "reconciling" || state === "syncing") return "Importing";
  if (state === "error") return "Import needs attention";
  return state === "healthy" ? "Import healthy" : "Waiting for import";
}

/**
 * Queued and reconciling stay neutral even if the state is still "error", because a new attempt is
 * on its way. An error in phase "retry-wait" gets no such grace and is a warning, although its
 * label speaks of the retry.
 */
function healthTone(health: Health): Tone {
  if (!health || health.phase === "queued" || health.phase === "reconciling") return "neutral";
  if (health.state === "healthy") return "ok";
  // The `in` test lets either type of health be passed, with or without this field.
  const isDegraded = "subscriptionState" in health && health.subscriptionState === "degraded";
  return health.state === "error" || isDegraded ? "warning" : "neutral";
}

/**
 * Waiting in the queue counts as importing here, though healthLabel words the two differently.
 */
export function isImporting({ state, phase }: CalendarHealth | CalendarVaultHealth): boolean {
  return state === "syncing" || phase === "queued" || phase === "reconciling";
}

/**
 * Typed by the connection's states, so a state added there won't compile until it has a text and a
 * tone here.
 */
const CONNECTION_STATES: Readonly<Record<CalendarProviderConnection["state"], readonly [string, Tone]>> = {
  "not-connected": ["Not connected", "neutral"],
  connected: ["Connected", "ok"],
  "reauthorization-required": ["Sign in again", "warning"],
  error: ["Needs attention", "warning"],
};

export function connectionPill(state: CalendarProviderConnection["state"]): HTMLElement {
  // The pair is spread into the text and the tone, so its order has to follow pill's parameters.
  return pill(...CONNECTION_STATES[state]);
}
