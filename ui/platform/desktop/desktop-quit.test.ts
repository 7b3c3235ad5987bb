import { expect, it } from "vitest";
import { prepareDesktopQuit, type QuitParticipants } from "./desktop-quit";

function participants(failing?: string) {
  const done: string[] = [];
  const step = (name: string) => async () => {
    done.push(name);
    if (name === failing) throw new Error(name);
  };
  const all: QuitParticipants = {
    pauseNoteSessionInput: () => ({ flush: step("flush notes"), resume: step("resume notes") }),
    sync: {
      suspendForAppBackground: step("suspend sync"),
      resumeFromAppBackground: step("resume sync"),
      flushLiveDocs: step("flush live notes"),
      stop: step("stop sync"),
    },
    dataLayer: { shutdown: step("close data"), resumeFromAppBackground: step("resume data") },
  };
  return { all, done };
}

it("stores everything in order, and needs neither sync nor a vault for that", async () => {
  const { all, done } = participants();
  await prepareDesktopQuit(async () => all);
  expect(done).toEqual(["suspend sync", "flush notes", "flush live notes", "close data", "stop sync"]);
  done.length = 0;
  await prepareDesktopQuit(async () => ({ ...all, sync: null, dataLayer: null }));
  expect(done).toEqual(["flush notes"]);
});

it("goes on as before when something can't be stored", async () => {
  const { all, done } = participants("close data");
  await expect(prepareDesktopQuit(async () => all)).rejects.toThrow("close data");
  expect(done.slice(-4)).toEqual(["close data", "resume notes", "resume data", "resume sync"]);
});
