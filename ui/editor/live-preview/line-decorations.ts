import { type Extension, RangeSet } from "@codemirror/state";
import type { DecorationSet } from "@codemirror/view";
import { CALENDAR_MANAGED_END_MARKER, CALENDAR_MANAGED_START_MARKER } from "../../../shared/calendar/constants";
import { isRule } from "../../note/text/line-start";
import { isDecorationRefresh } from "../kit/block-widgets";
import { caretPosition } from "../kit/caret";
import { drawLines } from "../kit/drawn-lines";
import { calendarBlockOf } from "../kit/structure/calendar-block";
import { getStructureIndex } from "../kit/structure/structure-index";
import { type TextInView, visibleLines } from "../kit/visible-lines";
import { buildCalloutDecorations } from "./callouts";
import { buildCodeBlockDecorations } from "./code-blocks";
import { DecorationList, hiddenText, lineClass } from "./decoration-list";
import { EVENT_TIME_LABEL, eventTimeDecoration } from "./event-times";
import { buildHeadingLineDecorations } from "./heading-lines";
import { buildListDecorations } from "./list-lines";
import { changesPreview } from "./preview-changes";

/** Draws the lines that divide a text. */
function buildRuleDecorations(view: TextInView): DecorationSet {
  const list = new DecorationList();
  const { fenced } = getStructureIndex(view.state);
  const caret = caretPosition(view.state);
  for (const line of visibleLines(view)) {
    if (fenced[line.number - 1] || !isRule(line.text)) continue;
    if (caret >= line.from && caret <= line.to) continue;
    list.add(line.from, line.from, lineClass("cm-rule-line"));
    list.add(line.from, line.to, hiddenText);
  }
  return list.finish();
}

/** A set would read all of a line, however long, to look it up. */
const CALENDAR_MARKERS: readonly string[] = [CALENDAR_MANAGED_START_MARKER, CALENDAR_MANAGED_END_MARKER];

/** Leaves the lines empty between which a calendar writes about an event, and shows its time as people read it. */
function buildCalendarMarkerDecorations(view: TextInView): DecorationSet {
  const list = new DecorationList();
  const { doc } = view.state;
  const caret = caretPosition(view.state);
  const block = calendarBlockOf(view.state);
  for (const { number, from, to, text } of visibleLines(view)) {
    // Nobody can write in the calendar's own lines, and they stay as they read where the caret is.
    const isCalendars = block !== null && from >= block.from && to <= block.to;
    if (!isCalendars && caret >= from && caret <= to) continue;
    if (CALENDAR_MARKERS.includes(text)) list.add(from, to, hiddenText);
    if (!text.startsWith(EVENT_TIME_LABEL) || number === 1 || number === doc.lines) continue;
    if (doc.line(number - 1).text !== CALENDAR_MANAGED_START_MARKER) continue;
    const time = eventTimeDecoration(text, doc.line(number + 1).text);
    if (time) list.add(from + EVENT_TIME_LABEL.length, to, time);
  }
  return list.finish();
}

const builders = [
  buildHeadingLineDecorations,
  buildCalloutDecorations,
  buildListDecorations,
  buildCodeBlockDecorations,
  buildRuleDecorations,
  buildCalendarMarkerDecorations,
];

/** Draws the lines in view as headings, quotes, callouts, tasks, items, code and rules. */
export const lineDecorations: Extension = drawLines(
  (text) => RangeSet.join(builders.map((build) => build(text))) as DecorationSet,
  // A box may stand for a task that is done elsewhere.
  (update) => changesPreview(update) || update.transactions.some(isDecorationRefresh),
);
