import { createHash } from "node:crypto";
import type { CalendarEventRecord } from "../../shared/calendar/feed-records";
import { isCalendarEventRecord } from "../../shared/calendar/feed-records";
import { buildCalendarEventKey } from "../../shared/calendar/identity";
import type { StoredEvent } from "../records/calendar-event-records";

/** What a provider says of an event. */
export type EventContent = Omit<
  CalendarEventRecord,
  "version" | "feedVersion" | "eventKey" | "firstSeenAt" | "changedAt"
>;

/** An event with the name that the provider has for this very occurrence. */
export interface SeenEvent {
  readonly providerRef: string;
  readonly content: EventContent;
}

/** Clients keep no longer key, nor one as the place to go on from. */
const MAX_KEY_LENGTH = 4096;

/** The key of an event that clients can take; null for any other. */
export function keyOfContent(content: EventContent): string | null {
  try {
    const eventKey = buildCalendarEventKey(content);
    const at = new Date(0).toISOString();
    const record = { version: 1, feedVersion: 1, eventKey, firstSeenAt: at, changedAt: at, ...content };
    return eventKey.length <= MAX_KEY_LENGTH && isCalendarEventRecord(record) ? eventKey : null;
  } catch {
    return null;
  }
}

/** Equal for events that look the same. When the provider last touched them doesn't matter. */
export function hashOfContent(content: EventContent): Buffer {
  const { providerUpdatedAt, ...shown } = content;
  return createHash("sha256").update(JSON.stringify(shown)).digest();
}

/** From when to when an event lasts. Days without hours count as those of UTC. */
export function timesOfContent({ start, end }: EventContent): { readonly startsAt: number; readonly endsAt: number } {
  const startsAt = Date.parse(start);
  return { startsAt, endsAt: end === null ? startsAt : Date.parse(end) };
}

export function toRecord(event: StoredEvent, feedVersion = event.feedVersion): CalendarEventRecord {
  const { eventKey, firstSeenAt, changedAt, content } = event;
  return {
    version: 1,
    feedVersion,
    eventKey,
    ...(JSON.parse(content!) as EventContent),
    firstSeenAt: new Date(firstSeenAt).toISOString(),
    changedAt: new Date(Math.max(changedAt, firstSeenAt)).toISOString(),
  };
}
