/*
 * Checks over real loopback connections whom the page server answers and whom it refuses. One
 * server, started before the first test and closed after the last, serves them all, and its
 * handler echoes method and address, so the body of a page's answer shows just what reached the
 * handler. Requests go out without the cookie unless a test adds it, since `ask` sets nothing but
 * the right host name.
 */
import { once } from "node:events";
import { request } from "node:http";
import { connect } from "node:net";
import { afterAll, beforeAll, describe, expect, it, vi } from "vitest";
import { ENTRY_PATH, type PageServer, startPageServer } from "./page-server";

let server: PageServer;
let cookie: string;

beforeAll(async () => {
  server = await startPageServer();
  server.setHandler(async ({ method, url }) => new Response(`${method} ${url}`));
  cookie = `${server.cookie.name}=${server.cookie.value}`;
});
afterAll(() => server.close());

interface Asked {
  readonly path?: string;
  readonly method?: string;
  readonly headers?: Record<string, string>;
}

/** Asks as another program on the machine would, with a connection of its own. */
function ask({ path = "/", method = "GET", headers = {} }: Asked): Promise<{ status: number; body: string }> {
  return new Promise((resolve, reject) => {
    const asked = request(
      {
        agent: false,
        host: "127.0.0.1",
        port: server.port,
        path,
        method,
        headers: { Host: "quimbel.localhost", ...headers },
      },
      (response) => {
        let body = "";
        response.setEncoding("utf8").on("data", (text: string) => {
          body += text;
        });
        response.on("end", () => resolve({ status: response.statusCode ?? 0, body }));
      },
    );
    // A granted upgrade comes as this event and not as a response; a refused one takes the
    // ordinary path above with its 403.
    asked.on("upgrade", (_response, socket) => {
      socket.destroy();
      resolve({ status: 101, body: "" });
    });
    asked.on("error", reject).end();
  });
}

describe("the server of the application's pages", () => {
  it("answers the window, and hands over the address as it was sent", async () => {
    // Parsed as a URL, this path would shrink to `/b?c`; the echo shows it whole.
    const answer = await ask({ path: "/a/../%2e%2e/b?c", headers: { Cookie: `x=1; ${cookie}` } });
    expect(answer).toEqual({ status: 200, body: "GET app://quimbel/a/../%2e%2e/b?c" });
  });

  // Each row holds a function because the table is built before `beforeAll` has set the server and
  // cookie. The wrong cookie has 43 characters, as many as 32 bytes give in base64url, so it
  // passes the length check and is refused by the comparison itself.
  it.each<[string, () => Asked]>([
    ["without a cookie", () => ({})],
    ["with a wrong cookie", () => ({ headers: { Cookie: `${server.cookie.name}=${"A".repeat(43)}` } })],
    ["under another host name", () => ({ headers: { Cookie: cookie, Host: "evil.example" } })],
    ["under the port's own address", () => ({ headers: { Cookie: cookie, Host: `127.0.0.1:${server.port}` } })],
    ["for a file beside the entry", () => ({ path: "/index.html?start" })],
    ["posting to the entry", () => ({ path: ENTRY_PATH, method: "POST" })],
  ])("refuses a request %s", async (_, asked) => {
    expect(await ask(asked())).toEqual({ status: 403, body: "" });
  });

  it("opens the bridge's socket only to the script in the window's own page", async () => {
    const headers = {
      Connection: "Upgrade",
      Upgrade: "websocket",
      "Sec-WebSocket-Version": "13",
      "Sec-WebSocket-Key": "AAAAAAAAAAAAAAAAAAAAAA==",
      Origin: "http://quimbel.localhost",
      Cookie: cookie,
    };
    // What remains is `/bridge?` with the ticket. Each refused request below spoils one thing
    // only: the ticket, the cookie or the origin.
    const path = server.bridgeAddress.replace("ws://quimbel.localhost", "");
    expect((await ask({ path, headers })).status).toBe(101);
    expect((await ask({ path: "/bridge", headers })).status).toBe(403);
    expect((await ask({ path, headers: { ...headers, Cookie: "" } })).status).toBe(403);
    expect((await ask({ path, headers: { ...headers, Origin: "null" } })).status).toBe(403);
    expect((await ask({ path, headers: { ...headers, Origin: "https://evil.example" } })).status).toBe(403);
  });

  it("bears callers who break off a request for the socket", async () => {
    const raised = vi.fn();
    process.on("uncaughtException", raised);
    for (let caller = 0; caller < 20; caller++) {
      const socket = connect(server.port, "127.0.0.1");
      await once(socket, "connect");
      socket.write(
        "GET /bridge HTTP/1.1\r\nHost: quimbel.localhost\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n",
      );
      // A turn of the event loop lets the request go out before the reset. The server runs in this
      // same process, so an unhandled socket error there would reach `raised`.
      await new Promise(setImmediate);
      socket.resetAndDestroy();
    }
    expect((await ask({})).status).toBe(403);
    process.off("uncaughtException", raised);
    expect(raised).not.toHaveBeenCalled();
  });

  it("gives left bytes once", async () => {
    const path = server.bytes.leave([Buffer.from("ab"), Buffer.from("c")]);
    // Refused before the bytes are looked up, so they are still there for the next request, which
    // takes them away.
    expect((await ask({ path })).status).toBe(403);
    expect(await ask({ path, headers: { Cookie: cookie } })).toEqual({ status: 200, body: "abc" });
    expect((await ask({ path, headers: { Cookie: cookie } })).status).toBe(404);
  });

  it("lets nobody use up its connections", async () => {
    const held = Array.from({ length: 200 }, () => connect(server.port, "127.0.0.1").on("error", () => {}));
    await Promise.all(held.map((socket) => once(socket, "connect")));
    expect((await ask({ headers: { Cookie: cookie } })).status).toBe(200);
    const oldest = held[0]!;
    const answered = vi.fn();
    oldest.on("data", answered);
    oldest.write("GET / HTTP/1.1\r\nHost: quimbel.localhost\r\nConnection: close\r\n\r\n");
    // The close may already have happened, and waiting for it then would never end.
    if (!oldest.closed) await once(oldest, "close");
    expect(answered).not.toHaveBeenCalled();
    for (const socket of held) socket.destroy();
  });
});
