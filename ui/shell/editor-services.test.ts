// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { showMonth } from "./editor-services";

it("shows one month beside a date, and none over the system's own where there are only fingers", async () => {
  const input = document.createElement("input");
  input.type = "date";
  const showPicker = vi.fn();
  input.showPicker = showPicker;
  document.body.append(input);
  input.focus();
  const matchMedia = vi.spyOn(window, "matchMedia").mockReturnValue({ matches: true } as MediaQueryList);
  await showMonth(input, () => {});
  expect([showPicker.mock.calls.length, document.querySelectorAll(".kit-popover").length]).toEqual([1, 0]);

  matchMedia.mockRestore();
  await Promise.all([showMonth(input, () => {}), showMonth(input, () => {})]);
  expect([showPicker.mock.calls.length, document.querySelectorAll(".kit-popover").length]).toEqual([1, 1]);
});
