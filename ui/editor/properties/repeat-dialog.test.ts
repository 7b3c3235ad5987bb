// @vitest-environment happy-dom
import { expect, it } from "vitest";
import { showRecurrenceDialog } from "./repeat-dialog";

// Saving with no last day must leave the dialog open, which the second pass checks before it
// enters a valid day.
it("asks for the last day of a series, which would otherwise end with its first one", async () => {
  const repeat = { enabled: true, frequency: "daily", start: "2027-06-01", end: { type: "date", date: "2027-06-30" } };
  const answer = showRecurrenceDialog({ repeat });
  const save = [...document.querySelectorAll("button")].find(({ textContent }) => textContent === "Save");
  // The start date comes first in document order, so the second combobox holds the last day.
  const [, lastDay] = document.querySelectorAll<HTMLInputElement>('input[role="combobox"]');
  for (const day of ["", "2027-07-31"]) {
    expect(document.querySelector('[role="dialog"]')).not.toBeNull();
    lastDay!.value = day;
    save?.click();
  }
  expect(await answer).toMatchObject({ end: { type: "date", date: "2027-07-31" } });
});
