import { expect, it } from "vitest";
import { durationText } from "./decks";
import { buildStudyQueue } from "./study-queue";
import { StudySession } from "./study-session";

const cards = Array.from({ length: 5 }, (_, index) => ({ id: `c${index}` }));

it("asks both sides of every card, never one twice in a row", () => {
  for (let run = 0; run < 200; run++) {
    const queue = buildStudyQueue(cards, "both");
    expect(new Set(queue.map(({ id, questionSide }) => id + questionSide)).size).toBe(10);
    expect(new Set(queue.slice(0, 5).map(({ questionSide }) => questionSide)).size).toBe(1);
    expect(queue[4]!.id).not.toBe(queue[5]!.id);
  }
});

it("saves the worse of two sides, once both are answered", () => {
  const session = new StudySession(buildStudyQueue([{ id: "a" }], "both"), "both");
  expect(session.rate(1)).toBeNull();
  expect(session).toMatchObject({ oneSideDone: 1, notChecked: 0, completed: 0 });
  expect(session.rate(4)).toBe(1);
  session.countSaved(1);
  expect(session).toMatchObject({ answered: 2, completed: 1, again: 1, reviewed: 1, oneSideDone: 0, entry: null });
});

it.each([
  [59_000, "1 minute", "1m"],
  [3 * 3_600_000, "3 hours", "3h"],
  [8 * 86_400_000, "8 days", "8d"],
  [70 * 86_400_000, "2 months", "2 mths"],
])("says %i milliseconds in one number", (time, long, narrow) => {
  expect([durationText(time), durationText(time, "narrow")]).toEqual([long, narrow]);
});
