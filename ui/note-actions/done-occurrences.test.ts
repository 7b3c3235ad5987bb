// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { tellOfDoneOccurrence } from "./done-occurrences";

it("takes back by one press what one act did, and leaves the assistant's work to the assistant", async () => {
  vi.useFakeTimers();
  const undone: string[] = [];
  const done = (title: string, source = "manual") =>
    tellOfDoneOccurrence({
      title,
      source,
      nextDue: "2026-05-02",
      seriesEnded: false,
      undo: async () => void undone.push(title),
    });
  const toasts = () => [...document.querySelectorAll(".quimbel-toast:not(.quimbel-toast--leaving)")];
  done("Report", "ai-7");
  done("Water");
  vi.advanceTimersByTime(1000);
  done("Sweep");
  done("Dust");
  expect(toasts().map(({ textContent }) => textContent)).toEqual([
    expect.stringContaining("“Water” is done. It comes back on"),
    expect.stringContaining("2 repeating tasks are done"),
  ]);
  toasts()[1]!.querySelector<HTMLElement>(".quimbel-toast-action")!.click();
  await vi.advanceTimersByTimeAsync(0);
  expect(undone).toEqual(["Sweep", "Dust"]);
  vi.useRealTimers();
});
