// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { DateInput } from "../editor/properties/controls/date-input";
import { showMonth } from "./editor-services";

it("shows one month beside a date, and none over the system's own where there are only fingers", async () => {
  const field = new DateInput({ value: "2027-03-06" });
  document.body.append(field.element);
  field.element.focus();
  const byPress = { byKeyboard: false };
  // Every media query now matches, which makes the window pass for a touch platform until the mock
  // is restored.
  const matchMedia = vi.spyOn(window, "matchMedia").mockReturnValue({ matches: true } as MediaQueryList);
  await showMonth(field, byPress);
  expect(document.querySelector(".kit-popover")).toBeNull();
  const system = document.querySelector<HTMLInputElement>('input[type="date"]')!;
  expect(system.value).toBe("2027-03-06");
  // Setting a value from a script fires no event, so the change is sent by hand.
  system.value = "2027-04-07";
  system.dispatchEvent(new Event("change"));
  expect(field.value).toBe("2027-04-07");

  matchMedia.mockRestore();
  // Both calls start before either has loaded the month, and still one popover may stand at the
  // end.
  await Promise.all([showMonth(field, byPress), showMonth(field, byPress)]);
  expect(document.querySelectorAll(".kit-popover")).toHaveLength(1);
});
