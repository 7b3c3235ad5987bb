/*
 * Checks that a server line reports each drop, even one before any frame arrived, and that the
 * catch-up count ends at zero.
 */
import { expect, it, vi } from "vitest";
import type { VaultServerFrame } from "../../../shared/account/vault-frames";
import { CatchUpCount } from "./batch";
import { type LineState, ServerLine, type ServerLineOptions } from "./server-line";

it("ends with each line what was asked over it, also if the server had said nothing yet", async () => {
  vi.useFakeTimers();
  const ends: ((reason: string) => void)[] = [];
  let hear = (_: Uint8Array) => {};
  // Each connection adds its own close handler to `ends`, so `ends[0]` ends the first line and
  // `ends[1]` the one after reconnecting.
  const network = {
    connect: async () => ({
      send: async () => {},
      close: async () => {},
      onMessage(handler: typeof hear) {
        hear = handler;
      },
      onClose: (handler: (reason: string) => void) => void ends.push(handler),
    }),
  };
  const states: string[] = [];
  const line = new ServerLine({
    network,
    serverUrl: "https://sync.example.org",
    session: { requireValidSession: async () => "token" },
    client: {},
    refusals: {},
    isFrame: () => true,
    buildSubscribe: async () => [],
    onFrame: () => {},
    onState: ({ kind }: LineState) => states.push(kind),
    now: Date.now,
  } as unknown as ServerLineOptions<unknown>);
  // Lets the pending promises of connecting finish, so that the handlers are registered before
  // they are used.
  await vi.advanceTimersByTimeAsync(0);
  hear(new TextEncoder().encode('{"type":"file-head"}'));
  ends[0]!("server_stopping");
  // The fake clock has to pass the wait before reconnecting, or `ends[1]` wouldn't exist yet.
  await vi.advanceTimersByTimeAsync(5000);
  ends[1]!("server_stopping");
  // No frame came over the second line, so it never counted as open, yet its end is told as a
  // second "offline".
  expect(states).toEqual(["open", "offline", "offline"]);
  line.close();
  vi.useRealTimers();
});

it("counts nothing that the server keeps back once it has sent all", () => {
  const count = new CatchUpCount();
  const heard = (frame: object) => {
    count.hear(frame as VaultServerFrame);
    return count.remaining;
  };
  // Two of three changes have come, which leaves 1. The closing frame then brings 0, although the
  // third never came.
  expect(heard({ type: "file-sync-catch-up", revisions: [{}, {}], totalChanges: 3 })).toBe(1);
  expect(heard({ type: "file-sync-ok", changes: [] })).toBe(0);
});
