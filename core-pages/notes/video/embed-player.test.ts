// @vitest-environment happy-dom
// @vitest-environment-options { "settings": { "disableIframePageLoading": true, "handleDisabledFileLoadingAsSuccess": true } }
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { createVideoEmbedPlayer } from "./embed-player";

beforeEach(() => {
  // The player waits 8000 ms for an answer, and faked timers let runAllTimers pass that wait at
  // once.
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
  document.body.replaceChildren();
});

it("hears its own frame alone, and tries the next address when a player says nothing", () => {
  const el = document.createElement("div");
  document.body.append(el);
  const player = createVideoEmbedPlayer({ el, videoId: "abcdef", start: 90 });
  const frame = () => el.querySelector("iframe")!;
  // The default source is read at each call, so after a change of address it is the new frame's
  // window.
  const say = (data: unknown, source: unknown = frame().contentWindow) =>
    window.dispatchEvent(new MessageEvent("message", { data, source: source as Window }));
  const times: number[] = [];
  const ready = vi.fn();
  player.onTime((time) => times.push(time));
  player.onReady(ready);

  const first = frame().src;
  expect(first).toMatch(/\/embed\/abcdef\?enablejsapi=1&origin=[^&]*&start=90$/);
  frame().dispatchEvent(new Event("load"));
  // onReady alone does not stop the wait that the load began, so running the timers still leads to
  // the second address.
  say({ event: "onReady" });
  vi.runAllTimers();
  expect(new URL(frame().src).origin).not.toBe(new URL(first).origin);

  frame().dispatchEvent(new Event("load"));
  say("no json");
  // This comes from the page's own window, so its 1 must be missing from times.
  say({ event: "infoDelivery", info: { currentTime: 1 } }, window);
  say(JSON.stringify({ event: "infoDelivery", info: { currentTime: 2, playerState: 1 } }));
  expect(times).toEqual([2]);
  expect(player.getCurrentTime()).toBe(2);
  // Both onReady and infoDelivery report readiness, one at each address, yet the listener hears it
  // once.
  expect(ready).toHaveBeenCalledOnce();
  player.destroy();
  expect(el.childElementCount).toBe(0);
});
