/*
 * Checks the parts of a study session that need no page: the queue, the counting, the wording of
 * intervals, the saving and the moments of a video. The queue is random, so its rules are checked
 * over many runs, and the saver's waiting is run through with fake timers.
 */
import { expect, it, vi } from "vitest";
import { durationText } from "./decks";
import { ReviewSaver } from "./review-saver";
import { buildStudyQueue } from "./study-queue";
import { StudySession } from "./study-session";
import { videoMomentOf } from "./video-moment";

const cards = Array.from({ length: 5 }, (_, index) => ({ id: `c${index}` }));

it("asks both sides of every card, never one twice in a row", () => {
  for (let run = 0; run < 200; run++) {
    const queue = buildStudyQueue(cards, "both");
    // Five cards with two sides each make ten different questions, so none is missing and none
    // comes twice.
    expect(new Set(queue.map(({ id, questionSide }) => id + questionSide)).size).toBe(10);
    expect(new Set(queue.slice(0, 5).map(({ questionSide }) => questionSide)).size).toBe(1);
    // The first pass ends at index 4 and the second begins at 5, the one place where a card could
    // follow itself.
    expect(queue[4]!.id).not.toBe(queue[5]!.id);
  }
});

it("saves the worse of two sides, once both are answered", () => {
  const session = new StudySession(buildStudyQueue([{ id: "a" }], "both"), "both");
  expect(session.rate(1)).toBeNull();
  expect(session).toMatchObject({ oneSideDone: 1, notChecked: 0, completed: 0 });
  // The 1 from the first side was kept, and the lower of 1 and 4 is saved.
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

it("writes an answer that a full disk refused once the disk takes it, and tells of it once", async () => {
  vi.useFakeTimers();
  vi.stubGlobal("document", new EventTarget());
  vi.stubGlobal("window", new EventTarget());
  const full = new Error("The disk is full.");
  // Refuses the first answer and its first retry, then takes whatever comes.
  const write = vi.fn().mockRejectedValueOnce(full).mockRejectedValueOnce(full).mockResolvedValue("written");
  const told: boolean[] = [];
  const saver = new ReviewSaver(write, (failed) => told.push(failed));
  const onSaved = vi.fn();
  await saver.save({ noteId: "card", rating: 3, time: 0, onSaved });
  expect(saver.problem).toBe("1 review could not be saved: The disk is full.");
  await vi.runAllTimersAsync();
  // Three attempts, three calls: the first failure is told, the second has the same message and
  // stays quiet, and the third is the success.
  expect([onSaved.mock.calls.length, saver.problem, told]).toEqual([1, null, [true, false, false]]);
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

it.each([
  ["Talk#^b1|1:15 And so it began…", 75],
  ["Talk#^b1|1:02:05", 3725],
  ["Talk#^b1|At 1:15 it began", null],
  ["1:15", null],
])("plays the video of a source at the moment that it names: %s", (link, seconds) => {
  expect(videoMomentOf(link)).toBe(seconds);
});
