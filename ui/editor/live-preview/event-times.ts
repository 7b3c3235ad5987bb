import { Decoration, WidgetType } from "@codemirror/view";
import { datedValue, dayKeyOf, dayNumberOf, wallTimeInZone } from "../../../shared/day-keys";
import { buildElement } from "../../kit/build-element";
import { isValidTimeZone } from "../../records/routines/time-zones";
import { getSettings } from "../../vault/settings/settings";
import { formatDateTime, toInputDateTime } from "../properties/date-times";

export const EVENT_TIME_LABEL = "Time: ";
const ZONE_LABEL = "Timezone: ";
const TIME = /^Time: (\d{4}-\d\d-\d\d(?:T[\d:.]+Z)?) — (\d{4}-\d\d-\d\d(?:T[\d:.]+Z)?)(?: \((.+)\))?$/;

/**
 * When an event is, from the line in which a calendar writes it; null for any other line. The clock is that of the time
 * zone that the line below names, or else of this device.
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
  const zone = zoneLine.startsWith(ZONE_LABEL) ? zoneLine.slice(ZONE_LABEL.length) : "";
  const [from, to] = [clockTimeOf(start, zone), clockTimeOf(end, zone)];
  if (!start.includes("T") || from === "" || to === "") return null;
  if (start === end) return show(from);
  const isSameDay = from.slice(0, 10) === to.slice(0, 10);
  return `${show(from)} — ${isSameDay ? to.slice(11) : show(to)}`;
}

function clockTimeOf(instant: string, zone: string): string {
  const here = toInputDateTime(datedValue("start", instant));
  if (here === "" || !isValidTimeZone(zone)) return here;
  return new Date(wallTimeInZone(Date.parse(instant), zone)).toISOString().slice(0, 16);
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
