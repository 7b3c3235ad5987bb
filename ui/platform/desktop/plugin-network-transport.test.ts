/*
 * Puts a fake host behind the transport and checks both directions: what the host is asked, and
 * what becomes of its reply. Replies are built from one valid answer or one refusal, with single
 * fields replaced to make them unacceptable. The last test follows an abort signal through a
 * running request and into the next one.
 */
import { expect, it, vi } from "vitest";
import { createDesktopPluginNetworkTransport } from "./plugin-network-transport";

const response = (bodyChunks: unknown, more = {}) => ({
  ok: true,
  response: {
    status: 200,
    headers: { etag: "1" },
    bodyChunks,
    transferBytes: 3,
    limitsEnforced: true,
    security: {
      resolvedAddresses: ["93.184.0.1"],
      connectedAddress: "93.184.0.1",
      tlsHostname: "a.b",
      tlsValidated: true,
    },
    ...more,
  },
});
const refusal = (code: string, reason: string) => ({ ok: false, error: { code, reason } });
const request = { url: "https://a.b/", method: "GET", headers: { accept: "*/*" } };

function connect(reply: unknown) {
  // The cast lets replies through that the bridge's types would forbid, such as null.
  const bridge = { request: vi.fn(async (_: unknown) => reply as never), cancel: vi.fn(async () => {}) };
  return { bridge, transport: createDesktopPluginNetworkTransport(bridge) };
}

it("sends exactly what the host expects and gives its answer with the proofs", async () => {
  // 10 * 1,048,576 is 10,485,760 bytes, the largest body that passes. One byte more is refused in
  // the table below.
  const chunk = new Uint8Array(10 * 2 ** 20);
  const { bridge, transport } = connect(response([chunk]));
  const answer = await transport.request({ ...request, body: new Uint8Array([1]) });
  expect(bridge.request).toHaveBeenCalledWith({
    ...request,
    requestId: expect.stringMatching(/^plugin-network-1-[0-9a-f-]{36}$/),
    body: new Uint8Array([1]),
    timeoutMs: 60_000,
  });
  expect(answer).toMatchObject({ status: 200, security: { tlsHostname: "a.b", tlsValidated: true } });
  // The very same object comes back: pieces are handed on without being copied.
  expect(answer.body[0]).toBe(chunk);
  expect(answer.nativeLimits.transferBytes).toBe(10_485_760);
});

// Each row gives the reply, then the code and reason expected. "constructor" is a name that plain
// objects inherit, so it must not count as a known code. The 16,385 pieces are empty, so only
// their number can be the ground for refusing them.
it.each<[string, unknown, string, string]>([
  ["a time-out", refusal("timeout", "deadline"), "timeout", "deadline"],
  ["an unknown code", refusal("constructor", "x"), "transport-unavailable", "invalid-transport-response"],
  ["a reason that isn't plain", refusal("timeout", "Not plain"), "transport-unavailable", "invalid-transport-response"],
  ["nothing", null, "transport-unavailable", "invalid-transport-response"],
  ["a body of texts", response(["abc"]), "transport-unavailable", "invalid-transport-response"],
  [
    "too many pieces",
    response(Array(16_385).fill(new Uint8Array())),
    "transport-unavailable",
    "invalid-transport-response",
  ],
  ["no proof", response([], { security: null }), "transport-unavailable", "invalid-transport-response"],
  ["a long transfer", response([], { transferBytes: 10_485_761 }), "size-limit", "transfer-limit"],
  ["a long body", response([new Uint8Array(10_485_761)]), "size-limit", "decoded-response-limit"],
])("refuses %s", async (_, reply, code, reason) => {
  await expect(connect(reply).transport.request(request)).rejects.toMatchObject({ code, reason });
});

it("cancels on the host what the caller has given up", async () => {
  const { bridge, transport } = connect(null);
  const abort = new AbortController();
  // The abort comes while the host is working, and a valid answer still follows. That answer has
  // to be dropped.
  bridge.request.mockImplementation(async () => {
    abort.abort();
    return response([]) as never;
  });
  await expect(transport.request({ ...request, signal: abort.signal })).rejects.toMatchObject({ name: "AbortError" });
  expect(bridge.cancel).toHaveBeenCalledTimes(1);
  // The signal is aborted already, so the host isn't asked again and its count stays at one.
  await expect(transport.request({ ...request, signal: abort.signal })).rejects.toMatchObject({ name: "AbortError" });
  expect(bridge.request).toHaveBeenCalledTimes(1);
});
