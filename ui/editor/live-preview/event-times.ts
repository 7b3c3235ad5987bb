import { Decoration, WidgetType } from "@codemirror/view";
import { datedValue, dayKeyOf, dayNumberOf, wallTimeInZone } from "../../../shared/day-keys";
import { buildElement } from "../../kit/build-element";
import { isValidTimeZone, placeOfTimeZone } from "../../records/routines/time-zones";
import { getSettings } from "../../vault/settings/settings";
import { formatDateTime, toInputDateTime } from "../properties/date-times";

export const EVENT_TIME_LABEL = "Time: ";
const ZONE_LABEL = "Timezone: ";
const TIME = /^Time: (\d{4}-\d\d-\d\d(?:T[\d:.]+Z)?) — (\d{4}-\d\d-\d\d(?:T[\d:.]+Z)?)(?: \((.+)\))?$/;

/**
 * When an event is, from the line in which a calendar writes it; null for any other line. The clock is that of this
 * device. What the clocks show in the time zone that the line below names is a remark, where it is something else.
 */
function readableEventTime(line: string, zoneLine: string): string | null {
  const [, start = "", end = "", remark = ""] = TIME.exec(line) ?? [];
  const show = (time: string) => formatDateTime(time, getSettings().general);
  if (remark.startsWith("all-day")) {
    const next = dayNumberOf(end);
    if (next === null) return null;
    const lastDay = start === end ? end : dayKeyOf(next - 1);
    return start === lastDay ? `${show(start)}, all day` : `${show(start)} — ${show(lastDay)}, all day`;
  }
  const [from, to] = [start, end].map((instant) => toInputDateTime(datedValue("start", instant))) as [string, string];
  if (!start.includes("T") || from === "" || to === "") return null;
  const showSpan = (first: string, last: string, day: string) => {
    const showOn = (time: string, known: string) => (time.slice(0, 10) === known ? time.slice(11) : show(time));
    return first === last ? showOn(first, day) : `${showOn(first, day)} — ${showOn(last, first.slice(0, 10))}`;
  };
  const here = showSpan(from, to, "");
  const zone = zoneLine.startsWith(ZONE_LABEL) ? zoneLine.slice(ZONE_LABEL.length) : "";
  if (!isValidTimeZone(zone)) return here;
  const clockThere = (instant: string) =>
    new Date(wallTimeInZone(Date.parse(instant), zone)).toISOString().slice(0, 16);
  const [fromThere, toThere] = [clockThere(start), clockThere(end)];
  if (fromThere === from && toThere === to) return here;
  return `${here} (${showSpan(fromThere, toThere, from.slice(0, 10))} in ${placeOfTimeZone(zone)})`;
}

/** Shows the time of an event in place of what stands behind its label; null for any other line. */
export function eventTimeDecoration(line: string, zoneLine: string): Decoration | null {
  const text = readableEventTime(line, zoneLine);
  return text === null ? null : Decoration.replace({ widget: new EventTimeWidget(text) });
}

class EventTimeWidget extends WidgetType {
  constructor(private readonly text: string) {
    super();
  }

  override eq(other: EventTimeWidget): boolean {
    return this.text === other.text;
  }

  override toDOM(): HTMLElement {
    return buildElement("span", { text: this.text });
  }

  override ignoreEvent(): boolean {
    return false;
  }
}
