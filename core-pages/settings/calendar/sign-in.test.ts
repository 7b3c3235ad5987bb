/*
 * Runs the real coordinator and the real popup adapter together against a faked window and a faked
 * manager, so what is checked is how the two behave as a pair. A test starts a sign-in, waits
 * until the popup has been opened, then lets something happen: a message, a closed window, a
 * passed deadline or a destroy. The faked manager keeps its connections in a variable that a test
 * can change, which decides what the coordinator reads afterwards. Time is faked too, so timeouts
 * pass without waiting.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { CalendarProviderConnection } from "../../../shared/calendar/service-records";
import { createCalendarOAuthCoordinator } from "./sign-in";
import { createCalendarOAuthPopupAdapter, resolveCalendarCompletionOrigin } from "./sign-in-popup";

const SERVER = "https://sync.example.org";
const connected: CalendarProviderConnection = {
  version: 1,
  provider: "google",
  state: "connected",
  connectedAt: null,
  lastSuccessAt: null,
  error: null,
};

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A window whose page opens popups. Each test says what comes of them. */
function setUp(timeoutMs = 1000) {
  const popup = { closed: false, close: vi.fn() };
  const host = Object.assign(new EventTarget(), { origin: "http://quimbel.localhost", open: vi.fn(() => popup) });
  // Shared by the manager and by connect(): the coordinator reads it before the sign-in and again
  // at the end, so a change in between looks like a change on the server.
  let connections: readonly CalendarProviderConnection[] = [];
  const start = async () => ({
    provider: "google" as const,
    authorizationUrl: "https://accounts.example.com/",
    expiresAt: "2100-01-01T00:00:00.000Z",
  });
  const coordinator = createCalendarOAuthCoordinator({
    manager: {
      getConnections: async () => connections,
      startConnect: vi.fn(start),
      startReauthorize: vi.fn(start),
      confirmConnect: async (_provider, proof) => {
        // Other proofs change nothing here, so a result with the connected provider shows that the
        // proof from the message reached the manager.
        if (proof === "mine") connections = [connected];
      },
    },
    adapter: createCalendarOAuthPopupAdapter(host as unknown as Window),
    expectedAccountServerOrigin: `${SERVER}/quimbel`,
    timeoutMs,
  });
  return {
    popup,
    host,
    coordinator,
    // The defaults describe a genuine message. A test overrides the origin or the source alone, to
    // show that one wrong part is enough for the message to be ignored.
    say: (data: unknown, origin = SERVER, source: unknown = popup) =>
      host.dispatchEvent(Object.assign(new Event("message"), { data, origin, source })),
    connect: () => {
      connections = [connected];
    },
  };
}

it("believes only the account server's page in the window that it opened", async () => {
  const { coordinator, say, host } = setUp();
  const result = coordinator.connect("google");
  await vi.waitFor(() => expect(host.open).toHaveBeenCalled());
  // Both forged messages report a failure. Had either been believed, the sign-in would have
  // rejected before the third message could make it a success.
  say({ provider: "google", status: "failure" }, "https://evil.example");
  say({ provider: "google", status: "failure" }, SERVER, {});
  say({ provider: "google", status: "success", proof: "mine" });
  expect(await result).toMatchObject({ completion: { status: "success" }, connections: [connected] });
});

type Setting = ReturnType<typeof setUp>;

it.each<readonly [string, (setting: Setting) => void]>([
  ["oauth-denied", ({ say }) => say({ provider: "google", status: "failure" })],
  ["malformed-completion", ({ say }) => say({ provider: "microsoft", status: "success" })],
  ["oauth-timeout", () => vi.advanceTimersByTime(1000)],
  ["oauth-replaced", ({ coordinator }) => coordinator.destroy()],
  [
    "popup-closed",
    ({ popup }) => {
      popup.closed = true;
      vi.advanceTimersByTime(250);
    },
  ],
])("fails with %s", async (code, happen) => {
  const setting = setUp();
  // Turning the rejection into a value at once keeps it from counting as unhandled while the test
  // is still waiting for the popup.
  const result = setting.coordinator.connect("google").catch((error) => error);
  await vi.waitFor(() => expect(setting.host.open).toHaveBeenCalled());
  happen(setting);
  expect(await result).toMatchObject({ name: "CalendarOAuthError", code });
  // However the sign-in ended, no timer may be left running behind it.
  expect(vi.getTimerCount()).toBe(0);
});

it("counts a window closed right after the provider agreed as a success", async () => {
  const { coordinator, popup, host, connect } = setUp();
  const result = coordinator.connect("google");
  await vi.waitFor(() => expect(host.open).toHaveBeenCalled());
  // The connection has to change before the closed window is noticed, because the coordinator asks
  // again as soon as the adapter rejects.
  connect();
  popup.closed = true;
  vi.advanceTimersByTime(250);
  expect((await result).completion.status).toBe("success");
});

it.each([
  ["http://quimbel.localhost", "http://quimbel.localhost"],
  ["app://quimbel/", "app://quimbel"],
  ["app://other", null],
  ["null", null],
])("tells sign-ins of %s to report to %s", (origin, target) => {
  expect(resolveCalendarCompletionOrigin(origin)).toBe(target);
});
