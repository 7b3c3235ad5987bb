// @vitest-environment happy-dom
import { expect, it, onTestFinished, vi } from "vitest";
import type { PageTransport } from "./page-transport";
import { installWindowBehaviour } from "./page-window";
import { PLATFORM_CHANNELS } from "./platform-channels";

it("tells that another program has the focus, also when a frame of the page had it before", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const hasFocus = vi.spyOn(document, "hasFocus").mockReturnValue(true);
  const send = vi.fn();
  installWindowBehaviour({ send, hears: () => false, platform: "linux" } as unknown as PageTransport, () => false);
  window.dispatchEvent(new Event("focus"));
  // The focus event has already reported true, so the blur, with `hasFocus` still true, sends
  // nothing new and starts the check that repeats each second.
  window.dispatchEvent(new Event("blur"));
  expect(send).toHaveBeenLastCalledWith(PLATFORM_CHANNELS.windowChanged, true);
  hasFocus.mockReturnValue(false);
  // One tick of that check finds the focus gone and reports it without any further event.
  vi.advanceTimersByTime(1000);
  expect(send).toHaveBeenLastCalledWith(PLATFORM_CHANNELS.windowChanged, false);
});
