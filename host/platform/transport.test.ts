/*
 * Runs a page transport against a host connection over a real WebSocket on the loopback address,
 * both in one process. One server, registry and connection serve the tests, while `beforeEach`
 * gives each test a new page transport. Calls to "test:none", which nobody answers, serve as a
 * barrier: once such a call has failed, the host has dealt with what the page sent before it. The
 * last two tests leave the socket out and use the functions of the wire directly.
 */
import { once } from "node:events";
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import { WebSocket, WebSocketServer } from "ws";
import type { BridgeTransport } from "../../shared/bridge/transport";
import { nextTurn } from "../../shared/fs/next-turn";
import { ChannelRegistry, PageConnection } from "./channels";
import { createPageTransport } from "./page-transport";
import type { HostPort } from "./ports";
import { createDecoder, joinList } from "./wire";

const registry = new ChannelRegistry();
const store = { leave: vi.fn(() => "/left"), clear: vi.fn() };
const connection = new PageConnection(1, registry, store);
/**
 * Port 0 lets the system choose a free port, which `beforeEach` reads back from the server's
 * address.
 */
const server = new WebSocketServer({ port: 0, host: "127.0.0.1" });
let page: BridgeTransport;

beforeAll(async () => {
  vi.stubGlobal("WebSocket", WebSocket);
  server.on("connection", (socket) => connection.attach(socket));
  // The address is null until the server listens. Once it does, the event has passed, and waiting
  // for it would never end.
  if (!server.address()) await once(server, "listening");
});

beforeEach(async () => {
  const { port } = server.address() as { port: number };
  page = createPageTransport(`ws://127.0.0.1:${port}`, "linux");
  // The call is bound to fail, and its end shows that the socket is open and attached, so a test
  // may push from the host at once.
  await page.invoke("test:none").catch(() => {});
});

afterAll(() => {
  vi.unstubAllGlobals();
  // `ws` leaves open clients alone when its server closes, so they are ended by hand.
  for (const client of server.clients) client.terminate();
  server.close();
});

describe("a call", () => {
  // Some rows aim at branches of the encoder. An answer of 2,500 items crosses as a list of three
  // parts (1,000, 1,000 and 500), whereas 1,500 items with bytes among them go as a plain reply
  // with the bytes lifted out. With nothing but empty arrays no byte is missing, yet the decoder
  // still waits for a binary frame before it delivers.
  it.each([
    ["plain values", [1, "ü", null, [true], { deep: { er: 1.5 } }]],
    ["no arguments", []],
    ["undefined arguments keep their place", ["a", undefined, "b", undefined]],
    ["one byte array", [new Uint8Array([1, 2, 255])]],
    ["byte arrays anywhere", [{ files: [{ name: "a", bytes: new Uint8Array([1]) }, { bytes: new Uint8Array(3) }] }, 7]],
    ["an empty byte array", [{ bytes: new Uint8Array(0) }, new Uint8Array([9])]],
    ["nothing but empty byte arrays", [new Uint8Array(0), new Uint8Array(0)]],
    ["a long list", Array.from({ length: 2_500 }, (_, at) => ({ path: `ü${at}.md`, kind: null }))],
    ["a long list with bytes", [...Array(1_500).keys(), { bytes: new Uint8Array([7]) }]],
  ])("carries %s there and back", async (_, args) => {
    // The registry outlives a row, so the handler of the row before has to go first.
    registry.removeHandler("test:echo");
    const heard = vi.fn((_event, ...given) => given);
    registry.handle("test:echo", heard);
    // The copy shows afterwards that sending put no `null` in place of the caller's own byte
    // arrays.
    const before = structuredClone(args);
    const answer = await page.invoke("test:echo", ...args);
    expect(heard.mock.lastCall?.slice(1).map(plain)).toEqual(args);
    // A list inside a value follows JSON; only arguments keep their holes.
    expect((answer as unknown[]).map(plain)).toEqual(args.map((value) => value ?? null));
    expect(args).toEqual(before);
  });

  it("sends exactly the viewed part of a larger buffer, and gives each array a buffer of its own", async () => {
    // One array under two keys is lifted twice: two lengths of 2 share 4 bytes, which the decoder
    // slices apart.
    registry.handle("test:slice", (_event, bytes) => ({ a: bytes, b: bytes }));
    const view = new Uint8Array([0, 1, 2, 3, 4]).subarray(1, 3);
    const { a, b } = (await page.invoke("test:slice", view)) as Record<string, Uint8Array>;
    expect([a, b].map(plain)).toEqual([new Uint8Array([1, 2]), new Uint8Array([1, 2])]);
    expect(a?.buffer).not.toBe(b?.buffer);
  });

  it("carries a large file in parts, whole and before the call that follows it", async () => {
    // The pattern repeats every 251 bytes, which shares no factor with a power of two, so parts of
    // such a size can't be swapped unnoticed.
    const large = Uint8Array.from({ length: 3_000_001 }, (_, at) => at % 251);
    const heard: unknown[][] = [];
    registry.handle("test:large", (_event, ...given) => void heard.push(given));
    // Every part takes its time.
    let now = 0;
    const clock = vi.spyOn(performance, "now").mockImplementation(() => (now += 20));
    // Both calls start in the same turn. The small one would be heard first if it could slip in
    // between the parts of the large one.
    await Promise.all([page.invoke("test:large", large, new Uint8Array([1])), page.invoke("test:large", "later")]);
    clock.mockRestore();
    const [[first, second], later] = heard as [Uint8Array[], unknown];
    // `Buffer.compare` gives 0 for equal bytes, which spares `toEqual` a walk over three million
    // items.
    expect([Buffer.compare(first!, large), plain(second), later]).toEqual([0, new Uint8Array([1]), ["later"]]);
  });

  it("fails with the host's message, and names a channel that nobody answers", async () => {
    registry.handle("test:fail", () => {
      throw new TypeError("Not like this.");
    });
    await expect(page.invoke("test:fail")).rejects.toThrow("Not like this.");
    await expect(page.invoke("test:nobody")).rejects.toThrow("test:nobody");
  });

  it("fails when the connection ends before the answer", async () => {
    registry.handle("test:never", () => new Promise(() => {}));
    const call = page.invoke("test:never");
    // Makes sure that the host has the call before the connection is cut.
    await page.invoke("test:none").catch(() => {});
    for (const client of server.clients) client.terminate();
    await expect(call).rejects.toThrow("lost");
    // "test:echo" still has its handler from the rows above, so only the lost connection can make
    // this fail.
    await expect(page.invoke("test:echo")).rejects.toThrow("lost");
  });
});

it("pushes to those who listen, and knows whether anybody does", async () => {
  const heard = vi.fn();
  const off = page.on("test:push", heard);
  // The same function counts once for each `on`, so a single push is heard twice.
  const offSame = page.on("test:push", heard);
  await page.invoke("test:none").catch(() => {});
  expect(connection.hears("test:push")).toBe(true);
  connection.send("test:push", 1, new Uint8Array([5]));
  await vi.waitFor(() => expect(heard).toHaveBeenCalledTimes(2));
  expect(heard.mock.lastCall?.map(plain)).toEqual([1, new Uint8Array([5])]);
  off();
  // Calling the first `off` again must not take away the second subscription, which `hears`
  // confirms below.
  off();
  await page.invoke("test:none").catch(() => {});
  expect(connection.hears("test:push")).toBe(true);
  offSame();
  await page.invoke("test:none").catch(() => {});
  expect(connection.hears("test:push")).toBe(false);
});

it("opens a port between page and host, until either closes it or the connection ends", async () => {
  const opened: { message: unknown; port: HostPort }[] = [];
  const stop = registry.onPort("test:port", (_event, message, port) => void opened.push({ message, port }));
  const pagePort = page.openPort("test:port", { ask: 1 });
  // Sent before the host has a listener. The port keeps the message and hands it over as soon as
  // `onMessage` is called.
  pagePort.postMessage("early");
  const [heardByHost, heardByPage, closed] = [vi.fn(), vi.fn(), vi.fn()];
  pagePort.onMessage((message) => heardByPage(plain(message)));
  pagePort.onClose(closed);
  await page.invoke("test:none").catch(() => {});
  const [first] = opened;
  expect(first?.message).toEqual({ ask: 1 });
  first?.port.onMessage(heardByHost);
  expect(heardByHost).toHaveBeenCalledWith("early");
  first?.port.postMessage({ bytes: new Uint8Array([3]) });
  // Closing right after posting must not overtake the message: the page has heard it by the time
  // it learns of the close.
  first?.port.close();
  await vi.waitFor(() => expect(closed).toHaveBeenCalledTimes(1));
  expect(heardByPage).toHaveBeenCalledWith({ bytes: new Uint8Array([3]) });

  const second = page.openPort("test:port", null);
  second.close();
  await page.invoke("test:none").catch(() => {});
  const closedOnHost = vi.fn();
  // This port was closed before the host began to listen for that, so the late listener is called
  // at once.
  opened[1]?.port.onClose(closedOnHost);
  expect(closedOnHost).toHaveBeenCalledTimes(1);
  stop();

  page.openPort("test:unwanted", null).onClose(closed);
  await vi.waitFor(() => expect(closed).toHaveBeenCalledTimes(2));

  // With somebody answering the channel again, the port can only close because the connection
  // ends.
  const lost = registry.onPort("test:port", () => {});
  page.openPort("test:port", null).onClose(closed);
  for (const client of server.clients) client.terminate();
  await vi.waitFor(() => expect(closed).toHaveBeenCalledTimes(3));
  // On a lost connection the port closes without any wait, hence the check right after it.
  page.openPort("test:port", null).onClose(closed);
  expect(closed).toHaveBeenCalledTimes(4);
  lost();
});

it("lets everybody else have a turn between the parts of a long list", async () => {
  let now = 0;
  const clock = vi.spyOn(performance, "now").mockImplementation(() => (now += 20));
  const ended: string[] = [];
  // The lengths cut the bytes into "[1,2]", "[3]" and "[4]". As the clock leaps 20 ms at each
  // reading, the list has reason to pause between them, and the turn ends first.
  const reading = joinList({ bytes: new TextEncoder().encode("[1,2][3][4]"), lengths: [5, 3, 3] });
  await Promise.all([reading.then(() => ended.push("list")), nextTurn().then(() => ended.push("turn"))]);
  clock.mockRestore();
  expect(await reading).toEqual([1, 2, 3, 4]);
  expect(ended).toEqual(["turn", "list"]);
});

it("puts bytes only where the message has a place for them", () => {
  const decoder = createDecoder(() => {});
  // `args` is the message's own, but `__proto__` isn't an own key of the array in it, so the path
  // breaks off at its second step. Followed to its end, it would reach `Object.prototype` and show
  // up on every plain object.
  decoder.text('{"m":{"kind":"message","channel":"x","args":[]},"b":[[["args","__proto__","__proto__","planted"],1]]}');
  expect(() => decoder.binary(new Uint8Array([1]))).toThrow("no place for its bytes");
  expect({}).not.toHaveProperty("planted");
});

/** Node's buffers are byte arrays of a class of their own, which comparisons would notice. */
function plain(value: unknown): unknown {
  // Has to come before the check for objects, which would turn bytes into an object with numbered
  // keys.
  if (value instanceof Uint8Array) return Uint8Array.from(value);
  if (Array.isArray(value)) return value.map(plain);
  if (typeof value !== "object" || value === null) return value;
  return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, plain(item)]));
}
