/*
 * Checks a task's state at a fixed instant in a fixed zone.
 */
import { expect, it } from "vitest";
import { taskState } from "./task-state";

/**
 * In Berlin it is already 01:00 on 7 May, so a task due on 6 May is late.
 */
const context = { now: new Date("2026-05-06T23:00:00Z"), timeZone: "Europe/Berlin" };

it.each([
  [{ due: "2026-05-06" }, "late"],
  [{ status: "todo", due: "2026-05-07T09:00" }, "due"],
  [{ due: "2026-05-06T22:30:00Z" }, "due"],
  [{ due: "2026-05-08" }, "open"],
  [{ status: "in-progress", due: "" }, "open"],
  [{ due: "soon" }, "open"],
  [{ status: "Done", due: "2026-05-01" }, "closed"],
  [{ status: "cancelled", due: "2026-05-01" }, "closed"],
])("knows whether %o is open, and late", (task, state) => {
  expect(taskState(task, context)).toBe(state);
});
