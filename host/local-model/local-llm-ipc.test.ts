/*
 * Tests the channels between the window and the host, with a real ChannelRegistry and a host made
 * of mocks. They cover what the registration does itself: it checks the sender and the idle time,
 * reduces errors to short codes, and copes with being registered again before the old registration
 * is disposed of.
 */
import { expect, it, vi } from "vitest";
import { LOCAL_LLM_IPC } from "../../shared/bridge/channels";
import { ChannelRegistry } from "../platform/channels";
import type { ChannelEvent } from "../platform/ports";
import { RelayedPort } from "../platform/relayed-port";
import { registerLocalLlmIpc } from "./local-llm-ipc";

const event = { frame: { isTopLevel: true } } as ChannelEvent;

function setUp({ isTrusted = true } = {}) {
  const channels = new ChannelRegistry();
  const host = {
    getCapabilities: vi.fn(),
    generate: vi.fn(async () => {}),
    countTokens: vi.fn(),
    unload: vi.fn(async () => {}),
    setIdleUnloadMs: vi.fn(),
  };
  // Returned to the tests as well, so that one can register a second time on the same channels.
  const register = () => registerLocalLlmIpc({ channels, host, isTrustedSender: () => isTrusted });
  const heard: unknown[] = [];
  const port = new RelayedPort(
    (message) => heard.push("data" in message ? message.data : "closed"),
    1,
    () => {},
  );
  return { channels, host, register, port, heard, registration: register() };
}

// Valid are 0 and the range from 60,000 to 86,400,000 ms, which is one minute to 24 hours. A
// number written as a string is refused, not converted.
it.each([
  [0, true],
  [59_999, false],
  [60_000, true],
  [86_400_000, true],
  [86_400_001, false],
  [-1, false],
  [Number.NaN, false],
  ["60000", false],
])("keeps an unused model for %s ms: %s", async (ms, isValid) => {
  const { channels, host } = setUp();
  const call = channels.call(event, LOCAL_LLM_IPC.setIdleUnload, [ms]);
  if (isValid) await call;
  else await expect(call).rejects.toThrow(new TypeError("Invalid idle timeout."));
  // An invalid value must be stopped before the host sees it.
  expect(host.setIdleUnloadMs).toHaveBeenCalledTimes(isValid ? 1 : 0);
});

// A code passes only if it looks like one of the program's own. Capital letters, 41 characters or
// no code at all give "internal", and the error's own message, here a path, never gets through.
it.each([
  ["not-installed", "not-installed"],
  ["ENOENT", "internal"],
  ["a".repeat(41), "internal"],
  [undefined, "internal"],
])("tells of a failure no more than a code: %s", async (code, message) => {
  const { channels, host } = setUp();
  host.countTokens.mockRejectedValue(Object.assign(new Error("/home/ann/model"), { code }));
  await expect(channels.call(event, LOCAL_LLM_IPC.countTokens, ["m", []])).rejects.toThrow(new Error(message));
});

it("gives other pages nothing", async () => {
  const { channels, host, port, heard } = setUp({ isTrusted: false });
  channels.port(event, LOCAL_LLM_IPC.generate, {}, port);
  // The port is closed without an event, so an untrusted page doesn't even learn a reason.
  expect(heard).toEqual(["closed"]);
  await expect(channels.call(event, LOCAL_LLM_IPC.getCapabilities, [])).rejects.toThrow("Untrusted sender.");
  expect(host.generate).not.toHaveBeenCalled();
});

it("serves one window at a time", async () => {
  const { channels, host, register, registration, port, heard } = setUp();
  const second = register();
  // Disposing of the older registration late must not take away the handlers of the newer one,
  // which the following request still needs.
  registration.dispose();
  host.generate.mockRejectedValueOnce(new Error("unexpected"));
  channels.port(event, LOCAL_LLM_IPC.generate, {}, port);
  expect(host.generate).toHaveBeenCalledTimes(1);
  await vi.waitFor(() => {
    expect(heard).toEqual([{ type: "error", code: "engine-crashed", message: "The engine failed." }, "closed"]);
  });
  second.dispose();
  await expect(channels.call(event, LOCAL_LLM_IPC.unload, [])).rejects.toThrow("Nothing answers");
});
