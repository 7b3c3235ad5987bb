// @vitest-environment happy-dom
import { afterEach, expect, it, vi } from "vitest";
import { deriveTaskBadge } from "../../shell/navigation-drawer/navigation-status";
import { buildReminderNotificationPlan, createReminderPlanSender } from "./notification-plan";
import { createReminderTray, type ReminderTrayOptions } from "./reminder-tray";
import { postponeTime, reminderDetailText, resolvePostponePreset, splitReminders, type TaskRow } from "./reminders";

/**
 * Wednesday 4 March 2026 at noon, local time: months count from 0.
 */
const now = new Date(2026, 2, 4, 12).getTime();
const task = (id: string, remindAt: string, more: Partial<TaskRow> = {}): TaskRow => {
  return { id, title: `Task ${id}`, custom: { remindAt }, ...more } as TaskRow;
};
afterEach(() => document.body.replaceChildren());

// At noon a reminder with just today's date is already due, and it follows yesterday's because the
// oldest comes first. The finished task and the text that is no time appear in neither list.
it("splits the reminders of open tasks by their time", () => {
  const rows = [
    task("day", "2026-03-04"),
    task("later", "2026-03-04T13:00"),
    task("earlier", "2026-03-03T08:00"),
    task("done", "2026-03-03", { status: "done" } as Partial<TaskRow>),
    task("odd", "soon"),
  ];
  const { due, upcoming, nextAt } = splitReminders(rows, now);
  expect(due.map(({ row }) => row.id)).toEqual(["earlier", "day"]);
  expect(upcoming.map(({ row }) => row.id)).toEqual(["later"]);
  expect(nextAt).toBe(new Date(2026, 2, 4, 13).getTime());
  // At 20:00 the evening at 18:00 has passed, so both the time and the label move to the next day.
  const night = new Date(2026, 2, 4, 20).getTime();
  expect(postponeTime("evening", night)).toBe(new Date(2026, 2, 5, 18).getTime());
  expect(resolvePostponePreset("evening", night).action).toBe("Tomorrow evening");
});

it("tells the time of the place where one is by now", () => {
  const home = process.env["TZ"];
  // 20:00 UTC is 5:00 on the next day in Tokyo, nine hours ahead, and noon of the same day in Los
  // Angeles, eight hours behind. The "now" two days later makes the text include the day.
  const at = Date.UTC(2026, 2, 4, 20);
  const told = ["Asia/Tokyo", "America/Los_Angeles"].map((zone) => {
    process.env["TZ"] = zone;
    return reminderDetailText(task("a", ""), at, at + 172_800_000);
  });
  // Assigning undefined would store the text "undefined", so a variable that wasn't set is
  // deleted.
  if (home === undefined) delete process.env["TZ"];
  else process.env["TZ"] = home;
  expect(told).toEqual([expect.stringMatching(/^Thu 5 Mar, 0?5:00/), expect.stringMatching(/^Wed 4 Mar, 12:00/)]);
});

it("tells the system nothing of private tasks, and each plan once", async () => {
  const reminders = splitReminders([task("open", "2026-03-05"), task("secret", "2026-03-05")], now);
  const plan = buildReminderNotificationPlan(reminders, { isPublic: (id) => id === "open" });
  expect(plan.upcoming.map(({ title }) => title)).toEqual(["Task open", "Task reminder"]);
  expect(JSON.stringify(plan.upcoming[1])).not.toContain("Task secret");
  const sync = vi.fn(async () => {});
  const sender = createReminderPlanSender({ sync }, { onError: () => {} });
  sender.update(plan);
  await vi.waitFor(() => expect(sync).toHaveBeenCalledOnce());
  // Gives the sender a turn to note the plan as delivered. The update that follows is then
  // dropped.
  await Promise.resolve();
  sender.update(plan);
  sync.mockRejectedValueOnce(new Error("gone"));
  sender.update({ due: [], upcoming: [] });
  // Lets the rejection arrive first. The same empty plan then goes out again, which makes three
  // calls: the plan, the failed one and its repetition.
  await new Promise((resolve) => setTimeout(resolve));
  sender.update({ due: [], upcoming: [] });
  await vi.waitFor(() => expect(sync).toHaveBeenCalledTimes(3));
});

const openTray = (row: TaskRow, ports: Partial<ReminderTrayOptions>) =>
  createReminderTray({
    openNote: () => {},
    // Calls the listener at once, so the card is there as soon as the tray has been created.
    subscribeTasks: (listener) => {
      listener([row]);
      return () => {};
    },
    writeRemindAt: async () => {},
    completeTask: async () => {},
    readDefaultPostpone: () => "1h",
    showToast: () => {},
    notifier: null,
    isPublic: () => true,
    now: () => now,
    ...ports,
  });

it("keeps the reminder of a task that can't be completed", async () => {
  const written: string[] = [];
  const showToast = vi.fn();
  openTray(task("a", "2026-03-03T08:00"), {
    writeRemindAt: async (_, value) => void written.push(value),
    completeTask: () => Promise.reject(new Error("The disk is full.")),
    showToast,
  });
  const done = [...document.querySelectorAll("button")].find(({ textContent }) => textContent === "Done");
  done?.click();
  // Pressed while the first completion is still running, when the task is busy and its buttons are
  // disabled.
  done?.click();
  await vi.waitFor(() => expect(showToast).toHaveBeenCalledWith({ message: "The disk is full." }));
  // The failed completion comes before the write, so not even an empty value may have been stored.
  expect(written).toEqual([]);
  expect(document.querySelector(".reminder-card")?.textContent).toContain("Task a");
});

it("reminds soon after the machine has slept, also in a window that kept the focus", () => {
  // Needed before the tray is made, which sets its timer while being created.
  vi.useFakeTimers();
  let time = now;
  openTray(task("a", "2026-03-05T08:00"), { now: () => time });
  // The clock jumps past 8:00 while the timers stand still, as in sleep. A timer for the full 20
  // hours wouldn't fire in the minute that follows, but the capped one does.
  time = new Date(2026, 2, 5, 9).getTime();
  vi.advanceTimersByTime(60_000);
  vi.useRealTimers();
  expect(document.querySelector(".reminder-card")?.textContent).toContain("Task a");
});

it.each([
  [["2026-03-04", "2026-03-04T10:00", "2026-03-01"], { count: 3, tone: "attention", label: "2 due today, 1 overdue" }],
  [["2026-03-04", "2026-03-05"], { count: 1, tone: "neutral", label: "1 due today" }],
  [["2026-03-05", ""], null],
])("counts the tasks of the day: %s", (days, badge) => {
  // Tasks due today and overdue ones add up in the count, and an overdue one changes the tone.
  // Tomorrow's tasks and empty dates don't count, and with nothing to count there is no badge.
  expect(
    deriveTaskBadge(
      days.map((due) => ({ due })),
      new Date(2026, 2, 4, 12).getTime(),
    ),
  ).toEqual(badge);
});
