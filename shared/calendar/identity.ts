import { sha1 } from "@noble/hashes/legacy.js";
import { bytesToHex, hexToBytes, utf8ToBytes } from "@noble/hashes/utils.js";
import {
  CALENDAR_CONTRACT_VERSION,
  CALENDAR_EVENT_NOTE_NAMESPACE,
  CALENDAR_MAX_ID_CHARS,
  CALENDAR_PROVIDERS,
  type CalendarProvider,
} from "./constants";
import { hasAtMostChars } from "./text";

/** What names one imported event, or one occurrence of a series. */
export interface CalendarIdentity {
  readonly provider: CalendarProvider;
  readonly calendarId: string;
  readonly providerEventId: string;
  /** Null for an event that is no occurrence of a series. */
  readonly recurrenceId: string | null;
}

const KEY_PREFIX = `quimbel-calendar-event:v${CALENDAR_CONTRACT_VERSION}:`;

/** The one form of an id under which events are compared. Throws for what can't be an id. */
export function canonicalCalendarIdentityComponent(value: unknown, optional = false): string {
  if (optional && (value === undefined || value === null || value === "")) return "";
  if (typeof value !== "string") throw new TypeError("Calendar event identity components must be strings.");
  const text = value.normalize("NFC");
  if (text === "" || text.trim() !== text || !hasAtMostChars(text, CALENDAR_MAX_ID_CHARS)) {
    throw new TypeError("Calendar event identity component is empty, oversized, or not canonical.");
  }
  if (/[\u0000-\u001f\u007f-\u009f]/.test(text)) {
    throw new TypeError("Calendar event identity component contains control characters.");
  }
  return text;
}

/** The identity as one text, the same on every device. */
export function buildCalendarEventKey(identity: CalendarIdentity): string {
  if (!isCalendarProvider(identity.provider)) throw new TypeError("Calendar provider is not known.");
  const components = [
    identity.provider,
    canonicalCalendarIdentityComponent(identity.calendarId),
    canonicalCalendarIdentityComponent(identity.providerEventId),
    canonicalCalendarIdentityComponent(identity.recurrenceId, true),
  ];
  return KEY_PREFIX + JSON.stringify(components);
}

/** The identity that a key spells; null for every text that isn't exactly how the key is written. */
export function parseCalendarEventKey(value: unknown): CalendarIdentity | null {
  if (typeof value !== "string" || !value.startsWith(KEY_PREFIX)) return null;
  try {
    const components: unknown = JSON.parse(value.slice(KEY_PREFIX.length));
    if (!Array.isArray(components) || components.length !== 4) return null;
    const [provider, calendarId, providerEventId, recurrenceId] = components;
    const identity: CalendarIdentity = {
      provider,
      calendarId,
      providerEventId,
      recurrenceId: recurrenceId === "" ? null : recurrenceId,
    };
    return buildCalendarEventKey(identity) === value ? identity : null;
  } catch {
    return null;
  }
}

export function isCalendarEventKey(value: unknown): value is string {
  return parseCalendarEventKey(value) !== null;
}

export function isCalendarProvider(value: unknown): value is CalendarProvider {
  return CALENDAR_PROVIDERS.some((provider) => provider === value);
}

/** The id of the event's note: a UUID of version 5 whose name is the event key. */
export function calendarEventNoteId(identity: CalendarIdentity): string {
  const hash = sha1.create();
  hash.update(hexToBytes(CALENDAR_EVENT_NOTE_NAMESPACE.replaceAll("-", "")));
  hash.update(utf8ToBytes(buildCalendarEventKey(identity)));
  const bytes = hash.digest().slice(0, 16);
  bytes[6] = (bytes[6]! & 0x0f) | 0x50;
  bytes[8] = (bytes[8]! & 0x3f) | 0x80;
  return bytesToHex(bytes).replace(/^(.{8})(.{4})(.{4})(.{4})/, "$1-$2-$3-$4-");
}
