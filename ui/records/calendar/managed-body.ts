import {
  CALENDAR_ATTENDEE_RESPONSES,
  CALENDAR_DEFAULT_USER_BODY,
  CALENDAR_MANAGED_END_MARKER,
  CALENDAR_MANAGED_START_MARKER,
} from "../../../shared/calendar/constants";
import { type CalendarEventRecord, isCalendarEventRecord } from "../../../shared/calendar/feed-records";
import { markdownLink } from "../../../shared/links/markdown-link";
import { attendeeLine } from "./event-frontmatter";

// The block at the top of an event note, in which the provider's facts can be read.

const NONE = "None";

export function buildManagedCalendarBody(record: CalendarEventRecord): string {
  if (!isCalendarEventRecord(record)) throw new TypeError("Managed calendar body requires a normalized v1 record.");
  const attendees = record.attendees.map((attendee) => `- ${escapeCalendarText(attendeeLine(attendee))}`);
  return [
    CALENDAR_MANAGED_START_MARKER,
    `Time: ${timeText(record)}`,
    `Timezone: ${shown(record.timezone)}`,
    `Location: ${shown(record.location)}`,
    `Calendar: ${shown(record.calendarLabel)}`,
    `Status: ${record.status}`,
    "",
    "Description:",
    shown(record.description),
    "",
    "Attendees:",
    ...(attendees.length > 0 ? attendees : [NONE]),
    "",
    `Provider event: ${link("Open provider event", record.providerEventUrl)}`,
    `Meeting: ${link("Join meeting", record.meetingJoinUrl)}`,
    CALENDAR_MANAGED_END_MARKER,
  ].join("\n");
}

function timeText({ start, end, allDay }: CalendarEventRecord): string {
  const isPoint = end === null;
  const remark = allDay ? ` (all-day; end exclusive${isPoint ? "; point" : ""})` : isPoint ? " (point)" : "";
  return `${start} — ${end ?? start}${remark}`;
}

function shown(text: string | null): string {
  return text ? escapeCalendarText(text) : NONE;
}

function link(label: string, url: string | null): string {
  return url === null ? NONE : markdownLink(label, url);
}

const LABEL = "(?:Time|Timezone|Location|Calendar|Status|Description|Attendees|Provider event|Meeting)";

/**
 * What Markdown and our own notes would take for more than text, and no more, because people see the backslashes
 * while they write. Of pairs such as "==" the second sign, because highlights are found by two side by side.
 */
const SPECIAL = new RegExp(
  [
    // Addresses stay as they are, so that they can be followed.
    "(?<url>https?:\\/\\/[^\\s<>[\\]`*|$\\\\]+)",
    "\\\\(?=[!-/:-@[-`{-~\\s]|$)",
    "`",
    "<(?=[A-Za-z/!?])",
    // Links and the boxes of tasks.
    "\\[(?=\\[|.\\])|(?<=\\[)\\[|(?<=\\])\\(",
    "(?<==)=|(?<=~)~|(?<=%)%|\\$(?=[^$\\n]*\\$)",
    // Emphasis. Lines of nothing but such signs may stay lines.
    "\\*(?=\\*{0,2}[^\\s*])|(?<![\\p{L}\\p{N}])_(?=_{0,2}[^\\s_])",
    "&(?=#?\\w+;)",
    // Headings, tags and names of blocks. "#5" is a number.
    "^#(?=#*(?:\\s|$))|(?<![^\\s(,;:])#(?!\\d+(?:[^\\p{L}\\p{N}]|$))(?=[\\p{L}\\p{N}\\p{Extended_Pictographic}_/-])",
    "(?<!\\S)\\^(?=\\S)",
    "^>|^[-|:=](?=[-|: \\t]*$)",
    `(?<=^${LABEL}):`,
  ].join("|"),
  "gmu",
);

/** Text that shows in a note as it is, whatever it holds. */
export function escapeCalendarText(text: string): string {
  if (text === NONE) return `${reference("N")}one`;
  return (
    text
      .toWellFormed()
      .replace(SPECIAL, (found, ...rest) => {
        const { url } = rest.at(-1) as { url?: string };
        return url === undefined ? `\\${found}` : url.replace(/&(?=#\d+;)/g, "\\&");
      })
      // Indented lines would be code. Space at the ends would get lost.
      .replace(/^ (?= {3})/gm, reference)
      .replace(/^\s|\s$/g, reference)
  );
}

function reference(character: string): string {
  return `&#${character.codePointAt(0)};`;
}

export function unescapeCalendarText(text: string): string {
  return text.replace(/\\([!-/:-@[-`{-~])|&#(\d+);/g, (_, character?: string, code?: string) =>
    character === undefined ? String.fromCodePoint(Number(code)) : character,
  );
}

/** The body with the new block in place of the old one. All else in it stays. */
export function placeManagedCalendarBody(existingBody: string, managedBody: string): string {
  if (typeof existingBody !== "string" || typeof managedBody !== "string") {
    throw new TypeError("Managed calendar body merge requires strings.");
  }
  const start = existingBody.indexOf(CALENDAR_MANAGED_START_MARKER);
  const endMarker = existingBody.indexOf(CALENDAR_MANAGED_END_MARKER);
  const end = endMarker + CALENDAR_MANAGED_END_MARKER.length;
  const isWhole = start >= 0 && endMarker > start;
  const isSingle =
    existingBody.lastIndexOf(CALENDAR_MANAGED_START_MARKER) === start &&
    existingBody.lastIndexOf(CALENDAR_MANAGED_END_MARKER) === endMarker;
  if (isWhole && (isSingle || (start === 0 && isManagedCalendarBodyShape(existingBody.slice(0, end))))) {
    return existingBody.slice(0, start) + managedBody + existingBody.slice(end);
  }
  return `${managedBody}\n\n${withoutRemains(existingBody, managedBody) || CALENDAR_DEFAULT_USER_BODY}`;
}

/** An earlier body of an event's note with what its calendar says in the present one. */
export function withManagedBlockOf(earlier: string, present: string): string {
  const block = splitManagedCalendarBody(present)?.managedBody;
  return block === undefined ? earlier : placeManagedCalendarBody(earlier, block);
}

/** What a person has written in an event's note. */
export function withoutManagedBlock(body: string): string {
  const own = splitManagedCalendarBody(body)?.bodyTemplate.replace(MANAGED_BODY_PLACEHOLDER, "").trimStart() ?? body;
  return own.trim() === CALENDAR_DEFAULT_USER_BODY.trim() ? "" : own;
}

/** What the calendar itself says in a block, whatever the event was like before. */
const OWN_LINE = new RegExp(`^(?:${LABEL}:|- .*\\((?:${CALENDAR_ATTENDEE_RESPONSES.join("|")})\\b.*\\)$|${NONE}$)`);

/**
 * The body with its block as the calendar writes it, and below that what others wrote into it, such as a program that
 * takes the block for any other text: it goes with the next word from the calendar.
 */
export function withTypedLinesBelow(body: string, managedBody: string): string {
  const parts = splitManagedCalendarBody(body);
  if (!parts) return body;
  const written = new Set(managedBody.split(/\r?\n/));
  const typed = parts.managedBody
    .split(/\r?\n/)
    .map((line) => (written.has(line) ? "" : OWN_LINE.test(line) ? addedTo(line, written) : line))
    .filter((line) => line.trim() !== "");
  const block = typed.length === 0 ? managedBody : `${managedBody}\n\n${typed.join("\n")}`;
  return parts.bodyTemplate.replace(MANAGED_BODY_PLACEHOLDER, () => block);
}

/** What somebody has written behind one of the calendar's own lines. */
function addedTo(line: string, written: ReadonlySet<string>): string {
  const own = [...written]
    .filter((start) => start !== "" && line.startsWith(start))
    .sort((a, b) => b.length - a.length)[0];
  if (own === undefined) return "";
  const added = line.slice(own.length);
  // "Room 55" is another room than "Room 5".
  return own.endsWith(":") || !/^[\p{L}\p{N}]/u.test(added) ? added.trim() : "";
}

/** The body without what is left of a block that has lost one of its marks: no word that the new one lacks goes. */
function withoutRemains(body: string, managedBody: string): string {
  const lines = body.split("\n");
  const start = lines.indexOf(CALENDAR_MANAGED_START_MARKER);
  const end = lines.indexOf(CALENDAR_MANAGED_END_MARKER);
  if (start < 0 === end < 0) return body;
  const isRepeated = new Set(managedBody.split("\n"));
  let [from, to] = start < 0 ? [end, end + 1] : [start, start + 1];
  if (start < 0) while (from > 0 && isRepeated.has(lines[from - 1]!)) from -= 1;
  else while (to < lines.length && isRepeated.has(lines[to]!)) to += 1;
  const rest = [...lines.slice(0, from), ...lines.slice(to)].join("\n");
  return from === 0 ? rest.replace(/^\n+/, "") : rest;
}

const SHAPE = [
  "\nTimezone: ",
  "\nLocation: ",
  "\nCalendar: ",
  "\nStatus: ",
  "\n\nDescription:\n",
  "\n\nAttendees:\n",
  "\n\nProvider event: ",
  "\nMeeting: ",
];

export function isManagedCalendarBodyShape(text: string): boolean {
  return (
    text.startsWith(`${CALENDAR_MANAGED_START_MARKER}\nTime: `) &&
    SHAPE.every((part) => text.includes(part)) &&
    text.endsWith(CALENDAR_MANAGED_END_MARKER)
  );
}

/** The event's description, which stands nowhere but in the block. */
export function extractManagedCalendarDescription(body: string): string {
  if (typeof body !== "string") return "";
  const start = body.indexOf(CALENDAR_MANAGED_START_MARKER);
  const end = start < 0 ? -1 : body.indexOf(CALENDAR_MANAGED_END_MARKER, start);
  if (end < 0) return "";
  const label = "\nDescription:\n";
  const from = body.indexOf(label, start);
  const to = body.lastIndexOf("\n\nAttendees:\n", end);
  if (from < 0 || to < from) return "";
  const text = body.slice(from + label.length, to).trim();
  return text === NONE ? "" : unescapeCalendarText(text);
}

/** Stands for the block while the rest of a body is merged. No editor lets anybody type it. */
export const MANAGED_BODY_PLACEHOLDER = "\u0000quimbel-calendar-managed\u0000";

export interface SplitCalendarBody {
  readonly managedBody: string;
  /** The body with the placeholder where the block stood. */
  readonly bodyTemplate: string;
}

/** Null unless the body has exactly one block. */
export function splitManagedCalendarBody(body: string): SplitCalendarBody | null {
  const start = body.indexOf(CALENDAR_MANAGED_START_MARKER);
  const inner = start + CALENDAR_MANAGED_START_MARKER.length;
  const endMarker = start < 0 ? -1 : body.indexOf(CALENDAR_MANAGED_END_MARKER, inner);
  if (endMarker < 0 || body.includes(MANAGED_BODY_PLACEHOLDER)) return null;
  const end = endMarker + CALENDAR_MANAGED_END_MARKER.length;
  if (body.includes(CALENDAR_MANAGED_START_MARKER, inner) || body.includes(CALENDAR_MANAGED_END_MARKER, end)) {
    return null;
  }
  return {
    managedBody: body.slice(start, end),
    bodyTemplate: body.slice(0, start) + MANAGED_BODY_PLACEHOLDER + body.slice(end),
  };
}
