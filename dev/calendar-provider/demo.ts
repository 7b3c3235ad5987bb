/*
 * Puts sample events into one calendar of each provider and returns functions that change them
 * later. Nothing in those functions happens until the caller runs them, in the order given, since
 * later ones build on the visit that the first one adds. Each returns a sentence saying what it
 * did.
 */
import type { CalendarStandIn } from "./server";

/** The day so many days from today. */
function day(days: number): string {
  // The date is the one in UTC, which near midnight can differ from the local one.
  return new Date(Date.now() + days * 24 * 60 * 60_000).toISOString().slice(0, 10);
}

/** Fills both providers, and gives what happens there afterwards, step by step. */
export function prepareDemo({ google, microsoft }: CalendarStandIn): readonly (() => string)[] {
  const home = google.addCalendar("anna@example.org", { name: "Anna", color: "#33b679" });
  const team = microsoft.addCalendar("team", { name: "Work", color: "#8e24aa" });
  home.add({ title: "Dinner with Bo", start: `${day(1)}T19:00`, end: `${day(1)}T21:30`, location: "Lindenhof" });
  home.add({ title: "In the mountains", start: day(5), end: day(8) });
  // Starting six days ago and repeating every seven, it falls on days 1, 8 and 15 from today. The
  // later steps name days 8 and 15, so the start and the interval must keep matching them.
  const standUp = team.add({
    ...{ title: "Weekly planning", start: `${day(-6)}T09:00`, end: `${day(-6)}T09:45`, repeats: { everyDays: 7 } },
    description: "<p>Bring what is <b>open</b>.</p>",
    attendees: [{ name: "Carl", email: "carl@example.org", response: "accepted" }],
    meeting: "https://meet.example.com/planning",
  });
  // Shared by the steps: the first stores the id here, and `change` throws for an id that the
  // calendar does not have.
  let visit = "";
  return [
    () => {
      visit = home.add({ title: "Visit of Dora", start: `${day(2)}T15:00`, end: `${day(2)}T17:00` });
      return "Dora is going to visit.";
    },
    () => {
      home.change(visit, { title: "Visit of Dora and Emil", start: `${day(3)}T15:00`, end: `${day(3)}T17:00` });
      return "She comes a day later, and brings Emil.";
    },
    () => {
      team.changeOne(standUp, day(8), { start: `${day(8)}T11:00`, end: `${day(8)}T12:00` });
      return "One weekly planning is moved to eleven.";
    },
    () => {
      team.changeOne(standUp, day(15), null);
      home.remove(visit);
      return "One weekly planning is called off, and the visit, too.";
    },
  ];
}
