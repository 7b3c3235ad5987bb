/*
 * Drives the transport through connecting, dropping, silence and suspension with no socket and no
 * real clock. `open` builds it around fake lines and signals and records what it reports. A test
 * then ends a line, answers a ping or flips a signal, and moves the fake clock to the moment at
 * which something should happen. Expected times rest on the default constants wherever a test
 * passes no option of its own. The last tests check how a server's address becomes that of its
 * socket.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { ConnectivitySignal } from "./signals";
import type { SocketConnection } from "./socket-connector";
import { createSyncTransport, type TransportOptions, toSyncSocketUrl } from "./sync-transport";

// Vitest runs the returned function as cleanup after the test. The transport's default clock and
// timers are looked up at call time, so they follow the fake ones.
beforeEach(() => {
  vi.useFakeTimers();
  return () => vi.useRealTimers();
});

/**
 * Keeps the handlers that the transport registers, so that a test can play the server: `receive`
 * delivers bytes, `end` breaks the line, `answer` is a pong.
 */
class Line implements SocketConnection {
  readonly sent: unknown[] = [];
  isClosed = false;
  end = (_reason: string) => {};
  answer = () => {};
  pings = 0;
  receive = (_bytes: Uint8Array) => {};

  async send(bytes: Uint8Array) {
    // Notes just the frame's type, which is enough to compare order.
    this.sent.push(JSON.parse(new TextDecoder().decode(bytes)).type);
  }
  async close() {
    this.isClosed = true;
  }
  onMessage(handler: (bytes: Uint8Array) => void) {
    this.receive = handler;
  }
  onClose(handler: (reason: string) => void) {
    this.end = handler;
  }
  ping() {
    this.pings += 1;
  }
  onPong(handler: () => void) {
    this.answer = handler;
  }
}

class Signal implements ConnectivitySignal {
  private readonly listeners = new Set<(value: boolean) => void>();
  constructor(private value = true) {}
  current = () => this.value;
  subscribe(listener: (value: boolean) => void) {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }
  set(value: boolean) {
    this.value = value;
    for (const listener of this.listeners) listener(value);
  }
}

let transport: ReturnType<typeof createSyncTransport> | null = null;
afterEach(() => transport?.close());

async function open(options: Partial<TransportOptions> = {}) {
  const lines: Line[] = [];
  const states: string[] = [];
  const messages: unknown[] = [];
  const network = new Signal();
  const visibility = new Signal();
  transport = createSyncTransport({
    connector: {
      async connect() {
        lines.push(new Line());
        return lines.at(-1)!;
      },
    },
    serverUrl: "https://sync.example.org",
    buildSubscribe: async () => ({ type: "ping" }),
    onStateChange: (state) => states.push(state),
    onMessage: (message) => void messages.push(message),
    onError: () => {},
    network,
    visibility,
    ...options,
  });
  // Moving by 0 ms lets the queued microtask connect and the first message leave, so the line is
  // normally open when `open` returns.
  await vi.advanceTimersByTimeAsync(0);
  return { transport, lines, states, messages, network, visibility };
}

const heads = { type: "file-heads-get", vaultId: "v", paths: ["a"] };

it("says first who it is, keeps what is sent without a line, and delivers it in its order", async () => {
  const { transport, lines, states, messages } = await open({ maxQueueSize: 2 });
  // "connecting" is missing from the states because the transport starts in it and reports changes
  // alone.
  expect([states, lines[0]!.sent]).toEqual([["open"], ["ping"]]);
  lines[0]!.receive(new TextEncoder().encode('{"type":"pong"}'));
  lines[0]!.receive(new TextEncoder().encode('{"type":"file-head"}'));
  expect(messages).toEqual([{ type: "file-head" }]);

  lines[0]!.end("server_stopping");
  expect(transport.state).toBe("reconnecting");
  const lineage = { type: "file-revision-lineage-get", vaultId: "v", requestId: "r", path: "a", headRevId: "h" };
  // The queue holds two, so the third message pushes this ping out. The "ping" that the second
  // line shows below comes from `buildSubscribe`.
  await transport.send({ type: "ping" });
  await transport.send(heads);
  await transport.send({ ...lineage, stopAtRevId: null });
  // Encoding fails before anything is queued, so the refused message pushes no other one out.
  await expect(transport.send({ ...heads, paths: [] })).rejects.toMatchObject({ code: "field-too-large" });
  await vi.advanceTimersByTimeAsync(1000);
  expect(lines[1]!.sent).toEqual(["ping", "file-heads-get", "file-revision-lineage-get"]);
});

it("notices a dead line within 90 seconds, and gives a slow one more time afterwards", async () => {
  const { transport, lines } = await open();
  await vi.advanceTimersByTimeAsync(30_000);
  lines[0]!.answer();
  // The answer at 30 seconds sets the count back. At 89 seconds the line still stands, and at 90
  // it is given up.
  await vi.advanceTimersByTimeAsync(59_000);
  expect(transport.state).toBe("open");
  await vi.advanceTimersByTimeAsync(1000);
  expect([transport.state, lines[0]!.isClosed]).toEqual(["reconnecting", true]);
  // 1000 ms pass until the next line, which then stays open through 119 silent seconds and falls
  // at 120. That is double the 60 that the first one got after its answer.
  await vi.advanceTimersByTimeAsync(1000 + 119_000);
  expect([transport.state, lines.length]).toEqual(["open", 2]);
  await vi.advanceTimersByTimeAsync(1000);
  expect(transport.state).toBe("reconnecting");
});

it("waits ever longer for lines that drop at once, and starts anew after one that held", async () => {
  const { lines } = await open();
  const waits: number[] = [];
  // Waits double from 1000 to 2000 to 4000, even after 59 seconds on a line. Holding for 60 brings
  // the wait back to 1000, and the next quick drop takes 2000.
  for (const heldFor of [0, 0, 59_000, 60_000, 0]) {
    await vi.advanceTimersByTimeAsync(heldFor);
    lines.at(-1)!.answer();
    const count = lines.length;
    const dropped = Date.now();
    lines.at(-1)!.end("code 1006");
    while (lines.length === count) await vi.advanceTimersByTimeAsync(500);
    waits.push(Date.now() - dropped);
  }
  expect(waits).toEqual([1000, 2000, 4000, 1000, 2000]);
});

it("asks rarely while the system knows of no network or the window is hidden, and at once when that ends", async () => {
  const { lines } = await open({ network: new Signal(false), hiddenRetryMs: 5000 });
  expect([lines.length, transport!.state]).toEqual([0, "reconnecting"]);
  await vi.advanceTimersByTimeAsync(30_000);
  expect(lines.length).toBe(1);
  // `afterEach` closes just the transport made last, so this one has to be closed before `open`
  // replaces it.
  transport!.close();

  const second = await open({ hiddenRetryMs: 5000 });
  second.visibility.set(false);
  second.lines[0]!.end("gone");
  // The 5000 asked for hidden windows doesn't shorten the wait, since the longest reconnect delay
  // is greater and wins.
  await vi.advanceTimersByTimeAsync(29_000);
  expect(second.lines.length).toBe(1);
  second.visibility.set(true);
  await vi.advanceTimersByTimeAsync(0);
  expect(second.lines.length).toBe(2);
  second.network.set(false);
  second.lines[1]!.end("gone");
  await vi.advanceTimersByTimeAsync(5000);
  expect(second.lines.length).toBe(2);
  second.network.set(true);
  await vi.advanceTimersByTimeAsync(0);
  expect(second.lines.length).toBe(3);
});

it("ignores a line that comes after it was suspended", async () => {
  let arrive = (_line: Line) => {};
  // Leaves the connection pending until the test calls `arrive`. Each attempt puts its own
  // `resolve` there, so after `resume` the same name serves the new attempt.
  const { transport, states } = await open({
    connector: { connect: () => new Promise<Line>((resolve) => (arrive = resolve)) },
  });
  transport.suspend();
  const late = new Line();
  arrive(late);
  await vi.advanceTimersByTimeAsync(60_000);
  expect([late.isClosed, late.sent, states]).toEqual([true, [], ["reconnecting"]]);
  transport.resume();
  arrive(new Line());
  await vi.advanceTimersByTimeAsync(0);
  expect(transport.state).toBe("open");
});

// The second case keeps port and path and loses the slash at the end; the third doesn't get
// `/sync` twice.
it.each([
  ["https://example.org", "wss://example.org/sync"],
  ["http://127.0.0.1:4700/api/", "ws://127.0.0.1:4700/api/sync"],
  ["https://example.org/sync/", "wss://example.org/sync"],
])("finds the socket of %s", (address, socket) => {
  expect(toSyncSocketUrl(address)).toBe(socket);
});

it("refuses addresses that lead elsewhere", () => {
  expect(() => toSyncSocketUrl("ftp://example.org")).toThrow("Unsupported sync server URL scheme: ftp:");
});
