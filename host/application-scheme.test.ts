/*
 * Drives the handler that `registerAppProtocol` gives to the scheme, with real files in temporary
 * folders and no browser. The cases cover which file or error an address leads to, how the start
 * page is put together, and how the content policy grows with the configured servers. The last
 * table checks `readAccountServer`, which supplies one of those servers.
 */
import { createHash } from "node:crypto";
import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { afterAll, beforeAll, expect, it, onTestFinished, vi } from "vitest";
import { readAccountServer } from "./account-server";
import { type ReachableServers, registerAppProtocol } from "./application-scheme";
import type { SchemeHandler } from "./platform/ports";

let folder: string;
let handler: SchemeHandler;

beforeAll(async () => {
  folder = await mkdtemp(path.join(os.tmpdir(), "quimbel-scheme-"));
  await mkdir(path.join(folder, "app/assets"), { recursive: true });
  await writeFile(path.join(folder, "app/index.html"), "start page");
  await writeFile(path.join(folder, "app/assets/a b.js"), "script");
  // Lies beside `app`, the folder that is served, so an answer with this text would have left the
  // bundle.
  await writeFile(path.join(folder, "secret"), "secret");
  registerAppProtocol({ handle: (given) => (handler = given) }, path.join(folder, "app"), null);
});
afterAll(() => rm(folder, { recursive: true }));

// A path without a file, or one that names a folder, gets the start page. A path that can't be
// decoded or leads out gets 400: `assets/%2e%2e/%2E%2E%2Fsecret` decodes to `assets/../../secret`,
// which is `../secret` seen from the bundle.
it.each([
  ["GET", "app://quimbel/", 200, "start page"],
  ["GET", "app://quimbel/assets/a%20b.js?v=1", 200, "script"],
  ["HEAD", "app://quimbel/assets/a%20b.js", 200, ""],
  ["GET", "app://quimbel/notes/of/mine", 200, "start page"],
  ["GET", "app://quimbel/assets", 200, "start page"],
  ["POST", "app://quimbel/", 405, "Method not allowed"],
  ["GET", "app://quimbel/../secret", 400, "Invalid application path"],
  ["GET", "app://quimbel/assets/%2e%2e/%2E%2E%2Fsecret", 400, "Invalid application path"],
  ["GET", "app://quimbel/%", 400, "Invalid application path"],
  ["GET", "app://quimbel/a%00b", 400, "Invalid application path"],
  ["GET", "app://elsewhere/index.html", 400, "Invalid application path"],
])("answers %s %s with %i", async (method, url, status, body) => {
  const response = await handler({ method, url });
  expect([response.status, await response.text()]).toEqual([status, body]);
});

it("describes a file in the same way for HEAD as for GET, and lets no page run foreign scripts", async () => {
  const [get, head] = await Promise.all(
    ["GET", "HEAD"].map((method) => handler({ method, url: "app://quimbel/assets/a%20b.js" })),
  );
  // `Content-Length` is among them: HEAD reads the file too and leaves out only the body.
  expect([...head!.headers]).toEqual([...get!.headers]);
  expect(get!.headers.get("Content-Type")).toBe("text/javascript; charset=utf-8");
  const policy = (await handler({ method: "GET", url: "app://quimbel/" })).headers.get("Content-Security-Policy");
  // The `;` right after the last source matters: this page has no script of its own, so no digest
  // may be added.
  expect(policy).toMatch(/script-src 'self' 'wasm-unsafe-eval';/);
});

it("sends the start page with all that its first frame needs, and lets that one script run", async () => {
  const bundle = await mkdtemp(path.join(os.tmpdir(), "quimbel-scheme-"));
  // Registered at once, so the folder also goes when an expectation below fails.
  onTestFinished(() => rm(bundle, { recursive: true }));
  await mkdir(path.join(bundle, "assets"));
  const page =
    '<html lang="en"><script src="/boot.js"></script><script type="module" src="/main.js"></script>' +
    '<link rel="stylesheet" crossorigin href="/assets/a.css"><link rel="stylesheet" crossorigin href="/assets/b.css">';
  await writeFile(path.join(bundle, "index.html"), page);
  // `$&` means "the matched text" in a replacement string of `replace`. The page must carry it
  // unchanged.
  await writeFile(path.join(bundle, "boot.js"), "draw('$&')");
  await writeFile(path.join(bundle, "assets/a.css"), "a {}");
  await writeFile(path.join(bundle, "assets/b.css"), "b {}");
  const handle = vi.fn();
  // Answers `null` for the first load and an identity from the second on, so the page must ask at
  // each request.
  const vault = vi.fn().mockReturnValueOnce(null).mockReturnValue("desktop:1");
  const takeFirstWords = vi.fn(async (): Promise<string | null> => null);
  registerAppProtocol({ handle }, bundle, null, { vault, takeFirstWords });
  const load = (query = ""): Promise<Response> =>
    handle.mock.lastCall?.[0]({ method: "GET", url: `app://quimbel/${query}` });

  const response = await load();
  const whole = await response.text();
  expect(whole).toBe(
    `<html lang="en"><script>draw('$&')</script><script type="module" src="/main.js"></script>` +
      '<link rel="stylesheet" media="not all" crossorigin href="/assets/a.css"><style>a {}</style>' +
      '<link rel="stylesheet" media="not all" crossorigin href="/assets/b.css"><style>b {}</style>',
  );
  // A digest in the policy covers the exact text between the script tags. If the page held one
  // character more, the browser would refuse the script.
  const digest = createHash("sha256").update("draw('$&')").digest("base64");
  expect(response.headers.get("Content-Security-Policy")).toContain(
    `script-src 'self' 'wasm-unsafe-eval' 'sha256-${digest}';`,
  );
  // The vault may be another one at each load, and the words of a note are handed over once.
  takeFirstWords.mockResolvedValueOnce('["$&</script>"]');
  const words = '<script type="application/json" id="kept-words">["$&\\u003c/script>"]</script>';
  const next = whole.replace("<html", '<html data-vault="desktop:1"');
  // The function keeps `replace` from expanding the `$&` in `words`. The words stand before the
  // first script, and the query doesn't stop the address from counting as a window's.
  expect(await (await load("?start")).text()).toBe(next.replace("<script", () => `${words}<script`));
  // The next load has the vault but no words, because they were taken.
  expect(await (await load()).text()).toBe(next);
  expect(response.headers.get("Cache-Control")).toBe("no-store");
});

it("lets the interface reach servers on this computer only when there are any", async () => {
  const policyOf = async (servers?: ReachableServers) => {
    const handle = vi.fn();
    registerAppProtocol({ handle }, path.join(folder, "app"), null, servers);
    const response: Response = await handle.mock.lastCall?.[0]({ method: "GET", url: "app://quimbel/" });
    return response.headers.get("Content-Security-Policy");
  };
  // `https:` doesn't contain `http:`, so this finds unencrypted sources only.
  expect(await policyOf()).not.toContain("http:");
  // `[^;]*` can't cross into the next rule, so the address must stand in `connect-src` itself.
  expect(await policyOf({ standIn: "http://127.0.0.1:4000" })).toMatch(/connect-src [^;]* http:\/\/127\.0\.0\.1:4000/);
  const withAccounts = await policyOf({ accountServer: "http://localhost:4700/quimbel" });
  // Only the origin is allowed, without the path `/quimbel`, and the same host again for web
  // sockets.
  expect(withAccounts).toMatch(/connect-src [^;]* http:\/\/localhost:4700 ws:\/\/localhost:4700;/);
  // Nothing follows `https:` here: the account server may be connected to, but not used as a
  // source of pictures.
  expect(withAccounts).toMatch(/img-src 'self' blob: data: https:;/);
  // An encrypted server adds nothing, as `https:` and `wss:` are already allowed.
  expect(await policyOf({ accountServer: "https://sync.example.org" })).toBe(await policyOf());
});

it("says when the interface is missing", async () => {
  const handle = vi.fn();
  // The folder doesn't exist, so there is no start page to fall back on either.
  registerAppProtocol({ handle }, path.join(folder, "nothing"), null);
  const response: Response = await handle.mock.lastCall?.[0]({ method: "GET", url: "app://quimbel/" });
  expect([response.status, await response.text()]).toEqual([404, "Application bundle not found"]);
});

// A slash at the end is dropped. Plain `http:` is taken for this computer's own address and
// refused for another host.
it.each([
  ["https://sync.example.org/", "https://sync.example.org"],
  ["http://127.0.0.1:4700", "http://127.0.0.1:4700"],
  ["http://sync.example.org", null],
  ["sync.example.org", null],
  ["", null],
])("takes %j as the account server's address: %s", (chosen, address) => {
  const complain = vi.spyOn(console, "error").mockImplementation(() => {});
  expect(readAccountServer({ QUIMBEL_ACCOUNT_SERVER: chosen })).toBe(address);
  // An empty setting counts as none and passes in silence. A refused address is reported once.
  expect(complain).toHaveBeenCalledTimes(chosen !== "" && address === null ? 1 : 0);
  complain.mockRestore();
});
