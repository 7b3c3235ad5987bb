import type { NoteFrontmatter } from "../../note/text/records";
import {
  calendarProjectionFromFrontmatter,
  calendarUserFrontmatter,
  computeCalendarProjectionHash,
} from "./event-frontmatter";
import { checkCalendarManagedBody } from "./event-note";
import { MANAGED_BODY_PLACEHOLDER, splitManagedCalendarBody, withoutManagedBlock } from "./managed-body";

// What becomes of the note of an event that is gone.

/** Whether a person has put anything into the note. A block that somebody changed or damaged counts as theirs. */
export function holdsOwnWords(frontmatter: NoteFrontmatter, body: string): boolean {
  if (!isAsCalendarWrote(frontmatter, body)) return true;
  if (withoutManagedBlock(body).trim() !== "") return true;
  return Object.values(calendarUserFrontmatter(frontmatter)).some(
    (value) => value !== null && value !== undefined && value !== "" && !(Array.isArray(value) && value.length === 0),
  );
}

/**
 * What the note says once the event is cancelled, as of a place in the feed: by it, devices tell which of them knows
 * more. Null when it says so, or isn't whole.
 */
export function cancelledCalendarNote(
  frontmatter: NoteFrontmatter,
  body: string,
  feedVersion: number,
): { readonly fields: NoteFrontmatter; readonly body: string } | null {
  const projection = calendarProjectionFromFrontmatter(frontmatter);
  const parts = splitManagedCalendarBody(body);
  if (!projection || !parts || projection.calendarStatus === "cancelled") return null;
  const status = {
    calendarStatus: "cancelled",
    ...("calendarFeedVersion" in projection && {
      calendarFeedVersion: Math.max(projection.calendarFeedVersion, feedVersion),
    }),
  } as const;
  const managedBody = parts.managedBody.replace(/\nStatus: \w+(?=\n)/, "\nStatus: cancelled");
  // Signed with them, lines that somebody wrote into the block would pass for the calendar's, and go with its next word.
  const signed = isAsCalendarWrote(frontmatter, body) ? managedBody : "";
  const calendarProjectionHash = computeCalendarProjectionHash({ ...projection, ...status }, signed);
  return {
    fields: { ...status, calendarProjectionHash },
    body: parts.bodyTemplate.replace(MANAGED_BODY_PLACEHOLDER, () => managedBody),
  };
}

function isAsCalendarWrote(frontmatter: NoteFrontmatter, body: string): boolean {
  return checkCalendarManagedBody(frontmatter, body.replaceAll("\r\n", "\n")) === true;
}
