/*
 * Tests fetching against a made-up web, in which a table gives the addresses of each host and
 * another the answer of each URL. A log of requests shows not only what came back but who was
 * contacted, which matters most where the right number is none. Two tests use the real request
 * function against local servers instead, to see where it connects and what it sends first. The
 * rest feed addresses and page bytes straight to the functions that judge them.
 */
import { createServer as createProxy } from "node:http";
import { createServer, type Socket } from "node:net";
import { describe, expect, it, vi } from "vitest";
import { isBlockedNetworkAddress } from "./blocked-address";
import { type FetchOptions, NativeFetch } from "./native-fetch";
import { defaultRequest, type PinnedRequestOptions, type PinnedResponse } from "./pinned-request";
import { decodeHtml } from "./response";

const PAGE: FetchOptions = { accept: "text/html", maxBytes: 1000, timeoutMs: 60_000 };

interface Answer {
  readonly status?: number;
  readonly headers?: Record<string, string>;
  readonly body?: string;
}

/** A web of named hosts with their addresses, and what each URL answers. */
function createWeb(hosts: Record<string, string[]>, answers: Record<string, Answer> = {}) {
  // One entry for each request, address first, so a test can tell which address was used and not
  // only which URL.
  const asked: string[] = [];
  const discard = vi.fn();
  const request = async (url: URL, { address }: PinnedRequestOptions): Promise<PinnedResponse> => {
    asked.push(`${address.address} ${url.href}`);
    const answer = answers[url.href];
    // A URL without an answer fails as a connection would, which makes the fetch go on to the
    // host's next address.
    if (!answer) throw new Error("connection refused");
    const { status = 200, headers = { "content-type": "text/html; charset=utf-8" }, body = "" } = answer;
    return { statusCode: status, headers, body: streamOf(body), discard };
  };
  const resolveHost = async (name: string) => {
    const addresses = hosts[name];
    if (!addresses) throw new Error("ENOTFOUND");
    return addresses.map((address) => ({ address, family: address.includes(":") ? (6 as const) : (4 as const) }));
  };
  return { fetch: new NativeFetch({ request, resolveHost }), asked, discard };
}

/**
 * Gives one letter at a time, so a limit on length has to be kept across pieces: eleven letters
 * pass ten only with the last one.
 */
async function* streamOf(text: string) {
  for (const letter of text) yield letter;
}

describe("addresses that are never connected to", () => {
  it.each([
    ["5.6.7.8", false],
    ["10.1.2.3", true],
    ["192.31.196.1", false],
    ["240.0.0.1", true],
    ["2a00:1::1", false],
    ["::1", true],
    ["fe80::1%eth0", true],
    ["::ffff:5.6.7.8", true],
    ["64:ff9b::5.6.7.8", false],
    ["64:ff9b::127.0.0.1", true],
    ["64:ff9b:1:7f00:0:100::", true],
    ["2002:506:708::1", false],
    ["2002:c0a8:1::1", true],
    ["2001:0:506:708::1", true],
    ["::127.0.0.1", true],
    ["fec0::1", true],
    ["localhost", true],
  ])("%s: %s", (address, blocked) => {
    expect(isBlockedNetworkAddress(address)).toBe(blocked);
  });
});

describe("fetching from the web", () => {
  it("follows redirects and tells where the answer came from", async () => {
    // The first redirect is relative and stays on its host, the second leads to another one. The
    // log must show the new host's own address for the last request.
    const { fetch, asked } = createWeb(
      { "a.test": ["5.6.7.8"], "b.test": ["5.6.7.9"] },
      {
        "https://a.test/start": { status: 302, headers: { location: "/next" } },
        "https://a.test/next": { status: 308, headers: { location: "https://b.test/" } },
        "https://b.test/": { body: "Soup" },
      },
    );
    const { bytes, ...result } = await fetch.fetchBytes("https://a.test/start", PAGE);
    expect([new TextDecoder().decode(bytes), result]).toEqual([
      "Soup",
      { contentType: "text/html", finalUrl: "https://b.test/" },
    ]);
    expect(asked).toEqual(["5.6.7.8 https://a.test/start", "5.6.7.8 https://a.test/next", "5.6.7.9 https://b.test/"]);
  });

  // One inner address spoils the whole host, even after a public one. In 64:ff9b::a00:1 the last
  // two groups, 0a00 and 0001, stand for 10.0.0.1.
  it.each([
    ["a name that leads into the own network", ["10.0.0.5"]],
    ["one that leads there among others", ["5.6.7.8", "127.0.0.1"]],
    ["an inner address in IPv6", ["64:ff9b::a00:1"]],
  ])("contacts nobody for %s", async (_, addresses) => {
    const { fetch, asked } = createWeb({ "inner.test": addresses });
    await expect(fetch.fetchBytes("https://inner.test/", PAGE)).rejects.toThrow("not on the public internet");
    expect(asked).toEqual([]);
  });

  it.each([
    ["a host of the own network", "https://inner.test/", "not on the public internet"],
    ["an unencrypted address", "http://a.test/next", "HTTPS URLs only"],
    ["itself, again and again", "/", "redirects too often"],
  ])("isn't led to %s", async (_, location, failure) => {
    const { fetch, asked } = createWeb(
      { "a.test": ["5.6.7.8"], "inner.test": ["127.0.0.1"] },
      { "https://a.test/": { status: 301, headers: { location } } },
    );
    await expect(fetch.fetchBytes("https://a.test/", PAGE)).rejects.toThrow(failure);
    // The target is refused before a connection is made, so the log holds only the host that sent
    // the redirect.
    expect(asked.every((request) => request === "5.6.7.8 https://a.test/")).toBe(true);
    // Five redirects are followed, which makes six requests with the first; the sixth answer ends
    // the fetch.
    expect(asked.length).toBeLessThanOrEqual(6);
  });

  it("goes to the next address when one doesn't answer", async () => {
    // Fails by address, which `createWeb` can't do, as its answers depend on the URL alone.
    const request = vi.fn(async (_url: URL, { address }: PinnedRequestOptions): Promise<PinnedResponse> => {
      if (address.family === 6) throw new Error("no route");
      return {
        statusCode: 200,
        headers: { "content-type": "text/html" },
        body: streamOf("there"),
        discard: () => {},
      };
    });
    const resolveHost = async () => [
      { address: "2a00::1", family: 6 as const },
      { address: "5.6.7.8", family: 4 as const },
    ];
    const { bytes } = await new NativeFetch({ request, resolveHost }).fetchBytes("https://a.test/", PAGE);
    expect(new TextDecoder().decode(bytes)).toBe("there");
  });

  it.each<[string, Answer, string]>([
    ["a refusal", { status: 404 }, "HTTP 404"],
    ["another kind of thing", { headers: { "content-type": "image/svg+xml" } }, "image/svg+xml"],
    [
      "a body that says it is too long",
      { headers: { "content-type": "text/html", "content-length": "11" } },
      "10-byte",
    ],
    ["a body that is too long", { body: "01234567890" }, "10-byte limit"],
  ])("takes no %s, and ends the connection", async (_, answer, failure) => {
    const { fetch, discard } = createWeb({ "a.test": ["5.6.7.8"] }, { "https://a.test/": answer });
    // The limit of ten is for the last two cases: one announces eleven bytes in its header with an
    // empty body, the other sends eleven without announcing them.
    await expect(fetch.fetchBytes("https://a.test/", { ...PAGE, maxBytes: 10 })).rejects.toThrow(failure);
    expect(discard).toHaveBeenCalled();
  });

  it("takes a body of exactly the greatest length", async () => {
    const { fetch } = createWeb({ "a.test": ["5.6.7.8"] }, { "https://a.test/": { body: "0123456789" } });
    const { bytes } = await fetch.fetchBytes("https://a.test/", { ...PAGE, maxBytes: 10 });
    expect(bytes).toHaveLength(10);
  });

  it("gives up when time is up, whatever it waits for", async () => {
    // The lookup never settles and is given no signal, so only the deadline can end this fetch.
    const forever = new NativeFetch({ resolveHost: () => new Promise(() => {}) });
    await expect(forever.fetchBytes("https://a.test/", { ...PAGE, timeoutMs: 1 })).rejects.toThrow("too long");
  });

  it("refuses bad requests before it looks anything up", async () => {
    // With no hosts, a lookup would fail with "could not be found", which neither expectation
    // below accepts. That shows the checks come first.
    const { fetch } = createWeb({});
    for (const url of ["http://a.test/", "https://me@a.test/", "a.test"]) {
      await expect(fetch.fetchBytes(url, PAGE)).rejects.toThrow("Native fetch");
    }
    await expect(fetch.fetchBytes("https://a.test/", { ...PAGE, accept: [] })).rejects.toThrow(TypeError);
  });
});

// A name under .invalid leads nowhere, so bytes can arrive at this server only if the given
// address was used. The server speaks no TLS and needs none: the client's first message already
// holds the host name in readable form.
it("connects to the address that was checked, whatever the name leads to", async () => {
  const hello = new Promise<string>((resolve) => {
    const server = createServer((socket: Socket) => {
      socket.once("data", (data) => {
        // Latin-1 turns each byte into one character, so the name can be searched for within
        // binary data.
        resolve(data.toString("latin1"));
        socket.destroy();
        server.close();
      });
    });
    server.listen(0, "127.0.0.1", () => {
      const { port } = server.address() as { port: number };
      const address = { address: "127.0.0.1", family: 4 as const };
      // Fails in any case, since the server hangs up after the first bytes. Only what it received
      // counts.
      defaultRequest(new URL(`https://nowhere.invalid:${port}/`), { address, accept: "*/*" }).catch(() => {});
    });
  });
  // The name goes along, for the certificate that has to be its own.
  expect(await hello).toContain("nowhere.invalid");
});

it("speaks with a host behind a proxy through that alone, and encrypted", async () => {
  const hello = new Promise<string>((resolve) => {
    // Node raises "connect" for a CONNECT request. Once that is answered with 200, the next bytes
    // are what the client sends through the tunnel.
    const server = createProxy().on("connect", (_, client) => {
      client.write("HTTP/1.1 200 OK\r\n\r\n");
      client.once("data", (data) => {
        resolve(data.toString("latin1"));
        client.destroy();
        server.close();
      });
    });
    server.listen(0, "127.0.0.1", () => {
      const { port } = server.address() as { port: number };
      const proxy = { host: "127.0.0.1", port, credentials: null };
      const address = { address: "127.0.0.1", family: 4 as const, proxy };
      // If the request fails before anything came through, the test ends with "nothing" instead of
      // waiting. A failure after the first bytes changes nothing, as the promise is settled by
      // then.
      defaultRequest(new URL("https://nowhere.invalid/"), { address, accept: "*/*" }).catch(() => resolve("nothing"));
    });
  });
  expect(await hello).toContain("nowhere.invalid");
});

describe("the text of a page", () => {
  it.each([
    ["its own encoding", '<meta charset="windows-1252">caf\xe9', "café"],
    ["an older way to name it", "<meta http-equiv=x content='text/html; charset=iso-8859-2'>\xb1", "ą"],
    ["UTF-8 for an unknown one", '<meta charset="klingon">caf\xc3\xa9', "café"],
  ])("is read in %s", (_, page, end) => {
    // Writing the page as Latin-1 keeps its bytes as given: E9 is "é" in windows-1252, B1 is "ą"
    // in ISO 8859-2, and C3 A9 is "é" in UTF-8. Only the end is compared because the tag stays in
    // the text.
    expect(decodeHtml(Buffer.from(page, "latin1")).endsWith(end)).toBe(true);
  });
});
