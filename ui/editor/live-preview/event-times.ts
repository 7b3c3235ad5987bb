import { Decoration, WidgetType } from "@codemirror/view";
import { dayKeyOf, dayNumberOf } from "../../../shared/day-keys";
import { buildElement } from "../../shell/kit/build-element";
import { getSettings } from "../../vault/settings/settings";
import { formatDateTime, toInputDateTime } from "../properties/date-times";

const LABEL = "Time: ";
const TIME = /^Time: (\d{4}-\d\d-\d\d(?:T[\d:.]+Z)?) — (\d{4}-\d\d-\d\d(?:T[\d:.]+Z)?)(?: \((.+)\))?$/;

/** When an event is, on the clock of this device, from the line in which a calendar writes it; null for any other line. */
export function readableEventTime(line: string): string | null {
  const [, start = "", end = "", remark = ""] = TIME.exec(line) ?? [];
  const show = (time: string) => formatDateTime(time, getSettings().general);
  if (remark.startsWith("all-day")) {
    const next = dayNumberOf(end);
    if (next === null) return null;
    const lastDay = start === end ? end : dayKeyOf(next - 1);
    return start === lastDay ? `${show(start)}, all day` : `${show(start)} — ${show(lastDay)}, all day`;
  }
  const [from, to] = [toInputDateTime(start), toInputDateTime(end)];
  if (!start.includes("T") || from === "" || to === "") return null;
  if (start === end) return show(start);
  const isSameDay = from.slice(0, 10) === to.slice(0, 10);
  return `${show(start)} — ${isSameDay ? to.slice(11) : show(end)}`;
}

/** What the time of an event looks like in its line, from `offset` on; null for any other line. */
export function eventTimeDecoration(line: string): { readonly offset: number; readonly decoration: Decoration } | null {
  const text = readableEventTime(line);
  if (text === null) return null;
  return { offset: LABEL.length, decoration: Decoration.replace({ widget: new EventTimeWidget(text) }) };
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
