/*
 * Runs prepareDesktopQuit against fake participants whose steps write their names into one shared
 * list, so that the order of a whole quit can be compared at once. The cases are a quit that
 * succeeds, one that breaks off and resumes what it had paused, and one that misses its deadline.
 */
import { expect, it, onTestFinished, vi } from "vitest";
import { prepareDesktopQuit, type QuitParticipants } from "./desktop-quit";

/**
 * `failing` names the step that throws. "not finished" matches no step and makes `isBusy` answer
 * true instead.
 */
function participants(failing?: string) {
  const done: string[] = [];
  const step = (name: string) => async () => {
    done.push(name);
    // The name is noted first, so a step that fails still shows in the list.
    if (name === failing) throw new Error(name);
  };
  const all: QuitParticipants = {
    pauseNoteSessionInput: () => ({ flush: step("flush notes"), resume: step("resume notes") }),
    isBusy: () => failing === "not finished",
    sync: {
      suspendForAppBackground: step("suspend sync"),
      resumeFromAppBackground: step("resume sync"),
      flushLiveDocs: step("flush live notes"),
      stop: step("stop sync"),
    },
    dataLayer: { suspendForAppBackground: step("suspend data"), resumeFromAppBackground: step("resume data") },
    prepareNextStart: step("prepare next start"),
  };
  return { all, done };
}

it("stores everything in order, and needs neither sync nor a vault for that", async () => {
  const { all, done } = participants();
  await prepareDesktopQuit(async () => all, Infinity);
  expect(done).toEqual([
    "suspend sync",
    "flush notes",
    "flush live notes",
    "suspend data",
    "stop sync",
    "prepare next start",
  ]);
  // Emptied in place, because the steps keep writing to this very array.
  done.length = 0;
  await prepareDesktopQuit(async () => ({ ...all, sync: null, dataLayer: null }), Infinity);
  expect(done).toEqual(["flush notes", "prepare next start"]);
});

it.each([
  ["something can't be stored", "suspend data"],
  ["something is written in an open dialog", "not finished"],
])("goes on as before when %s", async (_, failing) => {
  const { all, done } = participants(failing);
  await expect(prepareDesktopQuit(async () => all, Infinity)).rejects.toThrow(failing);
  expect(done.slice(-4)).toEqual(["suspend data", "resume notes", "resume data", "resume sync"]);
});

it("leaves the window to whoever stayed in it because that took too long", async () => {
  const { all, done } = participants();
  await expect(prepareDesktopQuit(async () => all, 0)).rejects.toThrow();
  // The deadline 0 has passed once loading ends, so input was never paused and nothing has to
  // resume.
  expect(done).toEqual([]);

  // Only the notes were slow.
  vi.useFakeTimers({ now: 0, toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  // At 0 the first check against deadline 1 passes. Flushing moves the clock to 2, so the second
  // check throws, after the data layer was suspended.
  const flush = async () => void vi.setSystemTime(2);
  const pauseNoteSessionInput = () => ({ ...all.pauseNoteSessionInput(), flush });
  await expect(prepareDesktopQuit(async () => ({ ...all, pauseNoteSessionInput }), 1)).rejects.toThrow();
  expect(done.slice(-4)).toEqual(["suspend data", "resume notes", "resume data", "resume sync"]);
});
