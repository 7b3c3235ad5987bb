// @vitest-environment happy-dom
import { expect, it, onTestFinished, vi } from "vitest";
import { bootstrapSandboxPlugin } from "./sandbox";

const context = { role: { kind: "view" }, initialState: null } as const;

it("tells the application of a page that can't begin", async () => {
  const { port1: port } = new MessageChannel();
  onTestFinished(() => port.close());
  const failed = vi.fn();
  const activate = () => Promise.reject(new Error("No element to draw in"));
  // No timers are faked here: the rejection itself has to call failed, and the error must still
  // reach the caller.
  const starting = bootstrapSandboxPlugin({ port, context, resources: {}, failed }, activate);
  await expect(starting).rejects.toThrow("No element to draw in");
  expect(failed).toHaveBeenCalledOnce();
});

// Text alone counts as something to see, and so does a canvas without any.
it.each([
  ["", 1],
  ["<p>Loading…</p>", 0],
  ["<canvas></canvas>", 0],
])("tells of a page that begins for ever only when nothing is to be seen: %s", (body, calls) => {
  // Faked before the page starts, since the watch sets its timer during the call.
  vi.useFakeTimers();
  const { port1: port } = new MessageChannel();
  onTestFinished(() => {
    port.close();
    vi.useRealTimers();
  });
  document.body.innerHTML = body;
  const failed = vi.fn();
  // The callback never settles, so awaiting this would hang the test.
  void bootstrapSandboxPlugin({ port, context, resources: {}, failed }, () => new Promise(() => undefined));
  vi.advanceTimersByTime(10_000);
  expect(failed).toHaveBeenCalledTimes(calls);
});
