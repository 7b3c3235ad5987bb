import { isContractVersion, recordOf } from "../../../shared/calendar/checks";
import { type CalendarEventRecord, isCalendarEventRecord } from "../../../shared/calendar/feed-records";
import type { NoteFrontmatter } from "../../note/text/records";
import {
  buildCalendarFrontmatter,
  type CalendarFrontmatter,
  calendarProjectionFromFrontmatter,
  computeCalendarProjectionHash,
  isManagedCalendarNote,
  serializeCalendarFrontmatter,
} from "./event-frontmatter";
import { buildManagedCalendarBody, placeManagedCalendarBody, splitManagedCalendarBody } from "./managed-body";

/** Where the notes of imported events live. */
export const calendarEventFolder = "events";

export interface CalendarProjectionInput {
  readonly version: 1;
  readonly record: CalendarEventRecord;
  /** The body of the event's note when there is one already. */
  readonly existingBody?: string;
}

/** An event as its note shows it. */
export interface CalendarEventProjection {
  readonly version: 1;
  readonly noteId: string;
  readonly path: string;
  readonly eventKey: string;
  readonly frontmatter: CalendarFrontmatter;
  readonly managedBody: string;
  readonly body: string;
  /** The whole text of a new note. */
  readonly markdown: string;
  readonly projectionHash: string;
}

const isProjectionInput = recordOf<CalendarProjectionInput>(
  {
    version: isContractVersion,
    record: isCalendarEventRecord,
    existingBody: (value) => value === undefined || typeof value === "string",
  },
  { optional: ["existingBody"] },
);

export function projectCalendarEventNote(input: CalendarProjectionInput): CalendarEventProjection {
  if (!isProjectionInput(input)) throw new TypeError("Calendar projection input is not a normalized v1 record.");
  const { record, existingBody = "" } = input;
  const managedBody = buildManagedCalendarBody(record);
  const properties = buildCalendarFrontmatter(record);
  const projectionHash = computeCalendarProjectionHash(properties, managedBody);
  const frontmatter = { ...properties, calendarProjectionHash: projectionHash };
  const body = placeManagedCalendarBody(existingBody, managedBody);
  return {
    version: 1,
    noteId: frontmatter.id,
    path: `${calendarEventFolder}/${frontmatter.id}.md`,
    eventKey: record.eventKey,
    frontmatter,
    managedBody,
    body,
    markdown: `---\n${serializeCalendarFrontmatter(frontmatter)}\n---\n${body}`,
    projectionHash,
  };
}

/**
 * Whether nobody touched what the provider says in a note. Undefined for notes that the calendar service doesn't
 * manage; without the body nobody can tell, and the answer is no.
 */
export function checkCalendarManagedBody(frontmatter: NoteFrontmatter, body?: string): boolean | undefined {
  if (!isManagedCalendarNote(frontmatter)) return undefined;
  const managedBody = body === undefined ? undefined : splitManagedCalendarBody(body)?.managedBody;
  const projection = managedBody === undefined ? null : calendarProjectionFromFrontmatter(frontmatter);
  return (
    projection !== null && computeCalendarProjectionHash(projection, managedBody!) === projection.calendarProjectionHash
  );
}
