/*
 * Tests the page's bridge against a fake transport instead of a running host. openPage collects
 * the exposed objects and gives back mocks whose recorded calls show what would have crossed to
 * the host, while push plays the host and calls the listeners that the bridge has registered. Each
 * test opens a page of its own, so recorded calls count from zero.
 */
import { expect, it, vi } from "vitest";
import type { GenerateEvent } from "../shared/ai/local/ports";
import * as tables from "../shared/bridge/channels";
import type { LocalLlmBridge } from "../shared/bridge/local-llm";
import type { QuimbelNative } from "../shared/bridge/objects";
import type { BridgeTransport } from "../shared/bridge/transport";
import { RelayedPort } from "./platform/relayed-port";
import { exposeBridge } from "./window-bridge";

/** A page with its bridge, and the host's end of the wire. */
function openPage({ hasLocalModels = true } = {}) {
  const listeners = new Map<string, Set<(...args: unknown[]) => void>>();
  const transport = {
    platform: "linux",
    invoke: vi.fn(async (_channel: string, ..._args: unknown[]) => "reply"),
    send: vi.fn(),
    on: vi.fn((channel: string, listener: (...args: unknown[]) => void) => {
      const set = listeners.get(channel) ?? new Set();
      listeners.set(channel, set.add(listener));
      return () => set.delete(listener);
    }),
    openPort: vi.fn(
      (_channel: string, _message: unknown) =>
        new RelayedPort(
          () => {},
          1,
          () => {},
        ),
    ),
  };
  const exposed = new Map<string, unknown>();
  exposeBridge(transport as BridgeTransport, (name, value) => exposed.set(name, value), { hasLocalModels });
  return {
    transport,
    exposed,
    native: exposed.get("quimbelNative") as QuimbelNative,
    llm: exposed.get("quimbelLocalLlm") as LocalLlmBridge,
    // Resolves when the channel's listeners have finished, so the answers of asynchronous ones can
    // be checked right after the await.
    push: (channel: string, ...args: unknown[]) =>
      Promise.all([...(listeners.get(channel) ?? [])].map((listener) => listener(...args))),
  };
}

it("reaches every channel of the host, each by one member", () => {
  const { transport, exposed } = openPage();
  const callAll = (value: unknown): void => {
    expect(Object.isFrozen(value)).toBe(true);
    for (const member of Object.values(value as object)) {
      if (typeof member === "function") member("a", "b", "c", "d");
      else callAll(member);
    }
  };
  // copyRecentPath looks up writeText before it awaits the path, so the stub can go as soon as the
  // calls are made.
  vi.stubGlobal("navigator", { clipboard: { writeText: async () => {} } });
  for (const value of exposed.values()) callAll(value);
  vi.unstubAllGlobals();

  const used = [transport.invoke, transport.on, transport.openPort].flatMap((way) => way.mock.calls.map((c) => c[0]));
  // A table is one channel name or an object of them. The sorted lists keep their duplicates, so a
  // channel that two members use fails the test just like one that none uses.
  const named = Object.values(tables).flatMap((table) => (typeof table === "string" ? [table] : Object.values(table)));
  // The answer to "prepare to quit" goes out when the host asks.
  expect([...used, tables.UPDATE_IPC.preparedToQuit].sort()).toEqual([...named].sort());
});

it("offers on-device models only where the host has them", () => {
  expect([...openPage({ hasLocalModels: false }).exposed.keys()]).toEqual(["quimbelNative"]);
});

it("writes exactly the bytes of a view, and never turns something else into bytes", () => {
  const { native, transport } = openPage();
  const buffer = Uint8Array.from([1, 2, 3, 4, 5]);
  native.vault.write("v", "a.md", buffer.subarray(1, 3));
  buffer.fill(9);
  const sent = transport.invoke.mock.calls[0]?.[3] as Uint8Array;
  // The view covers the bytes 2 and 3. The sent buffer must be 2 long, not 5, and keep them
  // although the source has since been filled with 9.
  expect([sent.buffer.byteLength, ...sent]).toEqual([2, 2, 3]);

  native.vault.writeNew("v", "a.md", "text" as never);
  expect(transport.invoke.mock.calls[1]?.[3]).toBe("text");
});

it.each([
  ["copied", undefined, 5_000_000],
  ["handed over", { handOver: true }, 0],
])("a large file that is %s is out of its writer's reach while it is sent", (_, options, left) => {
  const { native, transport } = openPage();
  const bytes = new Uint8Array(5_000_000).fill(1);
  native.vault.write("v", "a.bin", bytes, options);
  // A handed-over array has length 0 by now, and this write past its end does nothing. A copied
  // one does change, but what was sent keeps its 1.
  bytes[4_999_999] = 9;
  const [, , , sent] = transport.invoke.mock.calls[0]!;
  expect([(sent as Uint8Array)[4_999_999], bytes.length]).toEqual([1, left]);
});

it("answers the host's question before quitting with no more than a yes or no", async () => {
  const { native, transport, push } = openPage();
  const stop = native.updates.onPrepareToQuit(async () => {});
  await push(tables.UPDATE_IPC.prepareToQuit, 7);
  // If the first listener stayed, it would answer question 8 too, with a yes.
  stop();
  native.updates.onPrepareToQuit(() => Promise.reject(new Error("/home/ann/secret.md")));
  // Only 8 gets an answer: 1.5 and "9" are no safe integers.
  for (const id of [8, 1.5, "9"]) await push(tables.UPDATE_IPC.prepareToQuit, id);

  expect(transport.send.mock.calls).toEqual([
    [tables.UPDATE_IPC.preparedToQuit, 7, { ok: true }],
    [tables.UPDATE_IPC.preparedToQuit, 8, { ok: false }],
  ]);
});

it.each<[string, unknown[], string[]]>([
  ["ends with the engine's last word", [{ type: "delta" }, { type: "done" }, { type: "delta" }], ["delta", "done"]],
  ["ends with an error when the engine dies", [{ type: "delta" }], ["delta", "error engine-crashed"]],
])("a generation %s", (_, sent, heard) => {
  const { llm, transport } = openPage();
  const events: string[] = [];
  const handle = llm.generate({ requestId: "r" } as never, (event: GenerateEvent) => {
    events.push(event.type === "error" ? `${event.type} ${event.code}` : event.type);
  });
  const port = transport.openPort.mock.results[0]?.value as RelayedPort;
  for (const event of sent) port.receive(event);
  // After "done" the close goes unheard, like the late delta. In the second case no last event has
  // come, so the close itself becomes the error.
  port.closed();
  handle.cancel();
  expect(events).toEqual(heard);
});
