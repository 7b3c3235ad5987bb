/*
 * Drives openRevision with an engine whose openMeta always rejects, and counts the timers set
 * before it gives up.
 */
import { expect, it } from "vitest";
import { Downloads } from "./downloads";
import type { WaitingRevision } from "./incoming-queue";
import type { EngineInternals } from "./internals";
import { openRevision } from "./open-revision";
import { Resting } from "./resting";

it("names a change whose content can't be fetched, also when it is asked for again", async () => {
  // From 50 on, incoming.has turns false, so a missing limit fails the test instead of looping
  // forever.
  let waits = 0;
  const engine = {
    resting: new Resting(Date.now, () => {}),
    downloads: new Downloads(),
    ignoreRules: new Set(),
    vault: { fs: {} },
    incoming: { has: () => waits < 50 },
    remote: { refusalOf: () => null, openMeta: () => Promise.reject(new Error("500")) },
    options: { onError() {} },
    setTimer(work: () => void) {
      waits += 1;
      work();
    },
  } as unknown as EngineInternals;
  // The eighth failure ends it without a timer, hence 7. Resting still counts revision 1, so the
  // second item gives up at once.
  for (const most of [7, 7]) {
    const item = { received: { path: "a.png", revId: "1" }, opened: null } as WaitingRevision;
    await openRevision(engine, item);
    expect([item.opened, waits]).toEqual([{ kind: "unreachable" }, most]);
  }
});
