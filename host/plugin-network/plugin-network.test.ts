/*
 * Sends requests through the plug-in transport to a local TLS server and checks what arrives, what
 * comes back and which reason a refusal carries. `startTransport` joins a new transport to such a
 * server, and its `send` changes single fields of one valid request. Cases that need only a lookup
 * without end, or only the validation, do without a server. The last test goes through the
 * channels instead, as the interface does.
 */
import { createServer, type RequestListener } from "node:http";
import { type AddressInfo, connect } from "node:net";
import { deflateRawSync, deflateSync, gzipSync } from "node:zlib";
import { describe, expect, it, onTestFinished } from "vitest";
import { PLUGIN_NETWORK_IPC } from "../../shared/bridge/channels";
import { ChannelRegistry } from "../platform/channels";
import type { ChannelEvent } from "../platform/ports";
import { registerPluginNetworkIpc } from "./plugin-network-ipc";
import { PluginNetworkTransport } from "./plugin-network-transport";
import { startTestServer } from "./test-server";
import { validatePluginNetworkTransportRequest } from "./transport-request";

const MEBIBYTE = 2 ** 20;
/**
 * Valid as it stands, so a refusal comes from the change a test makes. Its 60,000 ms are the
 * longest time accepted: 60,001 is refused below.
 */
const request = {
  ...{ requestId: "a-1", url: "https://api.example.com/a%20b?c=d", method: "GET" },
  ...{ headers: { Accept: "text/plain" }, body: null, timeoutMs: 60_000 },
};

/**
 * `addresses` are what the lookup of the name yields. `dialled` lists the addresses the transport
 * tried, while `port` is where the server really listens on this machine.
 */
async function startTransport(answer: RequestListener, addresses?: readonly string[]) {
  const { ports, dialled, port } = await startTestServer(answer, addresses);
  const transport = new PluginNetworkTransport(ports);
  const send = (change: object = {}) => transport.request({ ...request, ...change });
  return { transport, dialled, send, ports, port };
}

const textOf = (chunks: readonly Uint8Array[]) => Buffer.concat(chunks).toString();

describe("a request", () => {
  it("goes to the named host as it is, and comes back with the proof", async () => {
    const heard: unknown[] = [];
    const { send, dialled } = await startTransport((incoming, outgoing) => {
      const { method, url, headers } = incoming;
      incoming.setEncoding("utf8").on("data", (body) => heard.push(body));
      incoming.on("end", () => {
        heard.push(method, url, headers);
        // A redirect comes back as an answer like any other, and its cookie is dropped on the way.
        outgoing.writeHead(302, { Location: "/next", "Set-Cookie": "a=1", ETag: "7" }).end("moved");
      });
    });
    const headers = { Authorization: "Bearer key" };
    const url = "https://api.example.com:8443/a%20b?c=d";
    const answer = await send({ url, method: "POST", headers, body: new TextEncoder().encode("hello") });
    expect(dialled).toEqual(["93.184.0.1:8443"]);
    // The comparison is exact, so a header that Node or the transport added beyond these would
    // fail it.
    expect(heard).toEqual([
      ...["hello", "POST", "/a%20b?c=d"],
      {
        ...{ authorization: "Bearer key", host: "api.example.com:8443", "content-length": "5" },
        ...{ "accept-encoding": "identity", connection: "close" },
      },
    ]);
    expect(answer).toMatchObject({
      ...{ status: 302, headers: { location: "/next", etag: "7" }, transferBytes: 5, limitsEnforced: true },
      security: {
        ...{ resolvedAddresses: ["93.184.0.1"], connectedAddress: "93.184.0.1" },
        ...{ tlsHostname: "api.example.com", tlsValidated: true },
      },
    });
    expect([textOf(answer.bodyChunks), "set-cookie" in answer.headers]).toEqual(["moved", false]);
    // The server's handler answers as before, but for HEAD no body crosses and none is counted.
    expect(await send({ method: "HEAD" })).toMatchObject({ status: 302, bodyChunks: [], transferBytes: 0 });
  });

  it("takes the way of the system's proxy, which needn't let anybody look up a name", async () => {
    const { ports, port: target } = await startTransport((_request, answer) => answer.end("there"));
    const asked: unknown[] = [];
    // A small proxy that joins each client to the test server, whatever name it was asked for. It
    // notes the name and the credentials.
    const proxy = createServer().on("connect", ({ url, headers }, client) => {
      asked.push(url, headers["proxy-authorization"]);
      const server = connect(target, "127.0.0.1", () => {
        client.write("HTTP/1.1 200 Connection established\r\n\r\n");
        client.pipe(server).pipe(client);
      });
    });
    await new Promise<void>((resolve) => proxy.listen(0, "127.0.0.1", resolve));
    // Registered with the test, so the proxy closes even when an expectation fails.
    onTestFinished(() => void proxy.close());
    const { port } = proxy.address() as AddressInfo;
    const way = { host: "127.0.0.1", port, credentials: "me:sesame" };
    const { trustedCa } = ports;
    const transport = new PluginNetworkTransport({
      trustedCa,
      resolveHost: async () => [{ address: "1.1.1.1", family: 4, proxy: way }],
    });
    const { bodyChunks, security } = await transport.request(request);
    expect([textOf(bodyChunks), security.viaProxy, security.tlsValidated]).toEqual(["there", true, true]);
    expect(asked).toEqual(["api.example.com:443", `Basic ${btoa("me:sesame")}`]);
    // Nobody but the host itself can answer for it.
    const other = { ...request, url: "https://b.test/" };
    await expect(transport.request(other)).rejects.toMatchObject({ reason: "native-tls-unverified" });
  });

  // The last column counts the addresses dialled. One inner address condemns the whole lookup
  // before anything is dialled (0). A wrong certificate or peer ends the attempt although another
  // address is left (1). Only an address that can't be reached leads on to the next (2).
  it.each([
    ["one inner address among public ones", ["93.184.0.1", "10.0.0.1"], {}, "native-resolution-denied", 0],
    ["no address", [], {}, "native-resolution-failed", 0],
    [
      "a certificate of another host",
      ["93.184.0.1", "93.184.0.2"],
      { url: "https://b.test/" },
      "native-tls-unverified",
      1,
    ],
    ["another peer than the one that was dialled", ["8.8.8.8", "93.184.0.1"], {}, "native-peer-mismatch", 1],
    ["nobody at any address", ["93.184.1.0", "93.184.2.0"], {}, "native-connect-failed", 2],
  ])("refuses %s", async (_, addresses, change, reason, connections) => {
    const { send, dialled } = await startTransport((_request, answer) => answer.end(), addresses);
    await expect(send(change)).rejects.toMatchObject({ code: "transport-unavailable", reason });
    expect(dialled).toHaveLength(connections);
  });

  it("tries the next address when one can't be reached", async () => {
    const { send, dialled } = await startTransport(
      (_request, answer) => answer.end("ok"),
      ["93.184.1.0", "93.184.0.1"],
    );
    const { bodyChunks, security } = await send();
    expect([textOf(bodyChunks), security.connectedAddress, dialled.length]).toEqual(["ok", "93.184.0.1", 2]);
  });

  it("trusts nobody whom the system doesn't", async () => {
    const { ports } = await startTransport((_request, answer) => answer.end());
    // Without `trustedCa` only the system's own authorities count, and they don't know the issuer
    // of the test certificate.
    const { trustedCa: _, ...usual } = ports;
    const sending = new PluginNetworkTransport(usual).request(request);
    await expect(sending).rejects.toMatchObject({ reason: "native-tls-unverified" });
  });
});

describe("an answer", () => {
  // The name of the encoding counts without regard to case, and "x-gzip" means the same as "gzip".
  it.each([
    ["gzip", gzipSync("hello")],
    [" X-GZIP ", gzipSync("hello")],
    ["deflate", deflateSync("hello")],
    ["identity", Buffer.from("hello")],
  ])("is decoded from %s", async (encoding, body) => {
    const { send } = await startTransport((_request, answer) =>
      answer.writeHead(200, { "Content-Encoding": encoding }).end(body),
    );
    const { bodyChunks, transferBytes } = await send();
    // `transferBytes` counts what crossed the network, not the five bytes of the decoded text.
    expect([textOf(bodyChunks), transferBytes]).toEqual(["hello", body.length]);
  });

  // Too much both as sent and as decoded. Compressed it shrinks to a small fraction, so the last
  // row passes the limit on transfer and fails only while it unfolds.
  const zeros = Buffer.alloc(11 * MEBIBYTE);
  // In HTTP "deflate" stands for data in a zlib wrapper, which `deflateRawSync` leaves out.
  it.each([
    ["two encodings", { "Content-Encoding": "gzip, br" }, gzipSync("a"), "invalid-response-encoding"],
    ["a bare deflate", { "Content-Encoding": "deflate" }, deflateRawSync("hello"), "invalid-response-encoding"],
    ["a declared length beyond the limit", { "Content-Length": `${zeros.length}` }, Buffer.from("a"), "transfer-limit"],
    ["more bytes than the limit", {}, zeros, "transfer-limit"],
    ["little that unfolds to too much", { "Content-Encoding": "gzip" }, gzipSync(zeros), "decoded-response-limit"],
  ])("with %s is refused", async (_, headers, body, reason) => {
    const { send } = await startTransport((_request, answer) => {
      answer.writeHead(200, headers);
      answer.write(body);
      // The answer that declares its length stays open after a single byte, so the refusal has to
      // come from the header alone.
      if (!("Content-Length" in headers)) answer.end();
    });
    await expect(send()).rejects.toMatchObject({ reason });
  });

  it("that comes in many pieces is handed on in few", async () => {
    const { send } = await startTransport(async (_request, answer) => {
      for (let piece = 0; piece < 1_100; piece++) {
        // Waiting for each write and then for a turn of the event loop keeps the pieces from being
        // sent as one. The 1,100 pieces must come out as 1,024 chunks or fewer with no byte lost.
        await new Promise<void>((resolve) => answer.write("a", () => resolve()));
        await new Promise((resolve) => setImmediate(resolve));
      }
      answer.end();
    });
    const { bodyChunks } = await send();
    expect([textOf(bodyChunks).length, bodyChunks.length <= 1_024]).toEqual([1_100, true]);
  });
});

describe("a request under way", () => {
  it("ends when it is cancelled or late, and holds its id alone until then", async () => {
    // Each call of `arrival` puts its own `resolve` here. Until then the server's handler calls a
    // function that does nothing.
    let arrived = () => {};
    const arrival = () => new Promise<void>((resolve) => (arrived = resolve));
    const { transport, send } = await startTransport((_request, answer) => {
      // The answer begins but never ends, so a request stays under way until something stops it.
      answer.writeHead(200).write("first");
      arrived();
    });
    const first = arrival();
    // The error becomes the value of the promise, so the rejection is handled although it is
    // looked at only later.
    const slow = send().catch((error: unknown) => error);
    await first;
    // The refused duplicate must leave the entry of the first request alone, or the `cancel` below
    // would no longer find it.
    await expect(send()).rejects.toMatchObject({ code: "invalid-input", reason: "duplicate-request-id" });
    transport.cancel("unknown");
    transport.cancel("a-1");
    expect(await slow).toMatchObject({ code: "cancelled", reason: "cancelled" });
    // Uses the same ID again, which is free now that the first request has settled.
    await expect(send({ timeoutMs: 1_000 })).rejects.toMatchObject({ code: "timeout", reason: "deadline" });
  });

  it("ends even while its host is being looked up", async () => {
    // This lookup never settles, so the abort has to end the wait by itself.
    const transport = new PluginNetworkTransport({ resolveHost: () => new Promise(() => {}) });
    const sending = transport.request(request);
    // `request` enters its ID before it first waits, so it can be cancelled in the same turn.
    transport.cancelAll();
    await expect(sending).rejects.toMatchObject({ code: "cancelled" });
  });
});

it.each([
  ["invalid-request", { more: 1 }],
  ["invalid-request-id", { requestId: "a b" }],
  ["invalid-url", { url: "https://api.example.com/#a" }],
  ["invalid-url", { url: "http://api.example.com/" }],
  ["invalid-url", { url: "https://me@api.example.com/" }],
  ["invalid-url", { url: `https://api.example.com/${"a".repeat(8_170)}` }],
  ["ip-literal-denied", { url: "https://127.1/" }],
  ["ip-literal-denied", { url: "https://[::1]/" }],
  ["invalid-method", { method: "CONNECT" }],
  ["request-header-limit", { headers: Object.fromEntries(Array.from({ length: 33 }, (_, at) => [`x-${at}`, ""])) }],
  ["request-header-limit", { headers: { a: "x".repeat(16_384) } }],
  ["invalid-header-name", { headers: { "X-A": "1", "x-a": "2" } }],
  ["forbidden-header", { headers: { "Proxy-Authorization": "a" } }],
  ["forbidden-header", { headers: { HOST: "a" } }],
  ["invalid-header-value", { headers: { accept: "a\r\nb: c" } }],
  ["invalid-body", { body: new Uint8Array() }],
  ["request-body-limit", { method: "PUT", body: new Uint8Array(10 * MEBIBYTE + 1) }],
  ["invalid-timeout", { timeoutMs: 60_001 }],
])("refuses a request as %s", (reason, change) => {
  const validate = () => validatePluginNetworkTransportRequest({ ...request, ...change });
  expect(validate).toThrow(expect.objectContaining({ reason }));
});

it("answers the window's own page alone, and tells of a failure its code and reason", async () => {
  const channels = new ChannelRegistry();
  // Compared by identity: another empty object counts as a different sender.
  const trusted = {} as ChannelEvent;
  const transport = new PluginNetworkTransport({ resolveHost: () => new Promise(() => {}) });
  const ipc = registerPluginNetworkIpc({ channels, transport, isTrustedSender: (event) => event === trusted });
  const call = (channel: keyof typeof PLUGIN_NETWORK_IPC, args: readonly unknown[], event = trusted) =>
    channels.call(event, PLUGIN_NETWORK_IPC[channel], args);
  await expect(call("request", [request], {} as ChannelEvent)).rejects.toThrow("Untrusted plugin network request.");
  await expect(call("request", [])).rejects.toThrow("Unexpected plugin network arguments.");
  await expect(call("cancel", ["a b"])).rejects.toThrow("Invalid plugin network request ID.");
  const slow = call("request", [request]);
  // The request is under way by now, so disposing cancels it. Its caller gets a reply rather than
  // a rejection, while the next call finds no handler.
  ipc.dispose();
  expect(await slow).toEqual({ ok: false, error: { code: "cancelled", reason: "cancelled" } });
  await expect(call("request", [request])).rejects.toThrow("Nothing answers");
});
