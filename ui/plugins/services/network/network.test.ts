/*
 * Runs approvals, controller, request rules and both transports against a scripted server,
 * settings held in memory and a clock moved by hand. openNetwork builds a fresh set for a test,
 * approves the given connections and hands back send, which completes a partial request to a plain
 * GET and sends it from the usual session. The scripted transport notes each request in asked, so
 * a test can tell a refusal before sending from one after it. Sessions with another id, digest,
 * runtime or permission list show which approvals and limits they share. The rules, the native
 * sender and the browser transport are also called directly.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type { DesktopNetworkRequest } from "../../../platform/desktop/plugin-network-transport";
import { MemoryStateStore } from "../../../platform/test-state-store";
import type { PluginNetworkRequestDto } from "../../../records/plugin-api/method-values";
import type { JsonValue } from "../../../records/plugin-api/shapes";
import { PLATFORM_TIMERS } from "../../host/timers";
import { type NetworkApprovalReason, PluginNetworkApprovalController } from "./approvals";
import { createBrowserPluginNetworkTransport } from "./browser-transport";
import { createNativeSender } from "./native-transport";
import { type NetworkSession, PluginNetworkController } from "./network-controller";
import { validatePluginNetworkRequest } from "./request-rules";
import type { TransportResponse } from "./transport";

// The clock must be faked before openNetwork runs, because that is when it takes Date.now for the
// controller. Deadlines and the limit per minute then move only when a test advances the time.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

type Answer = Partial<Omit<TransportResponse, "body">> & { readonly body?: string | Uint8Array };
type Server = (request: DesktopNetworkRequest) => Answer | Promise<Answer>;

const get: PluginNetworkRequestDto = { connection: "api", path: "/", method: "GET", responseType: "text" };
/**
 * Never settles, so a request stays open until its deadline, its signal, a revoked approval or the
 * controller's disposal ends it.
 */
const never = () => new Promise<never>(() => undefined);
const redirectTo = (location: string): Answer => ({ status: 302, headers: { Location: location } });

async function openNetwork(serve: Server, { approve = ["api"] } = {}) {
  const store = new MemoryStateStore();
  const approvals = new PluginNetworkApprovalController(store);
  const events: [string, NetworkApprovalReason][] = [];
  approvals.subscribe(({ connectionId, reason }) => events.push([connectionId, reason]));
  const asked: DesktopNetworkRequest[] = [];
  const discard = vi.fn();
  const controller = new PluginNetworkController({
    ...{ approvals, timers: PLATFORM_TIMERS, now: Date.now },
    chooseTransport: () => async (request) => {
      // Noted before the server is asked, so a request that never gets an answer still counts as
      // sent.
      asked.push(request);
      const { status = 200, headers = {}, body = "" } = await serve(request);
      // The body goes over as a single chunk of bytes. All answers share one discard, so its call
      // count covers the whole test.
      return { status, headers, body: [typeof body === "string" ? new TextEncoder().encode(body) : body], discard };
    },
  });
  const values = new Map<string, JsonValue>([
    ["server", "https://own.example.com/page"],
    ["user", "ada"],
  ]);
  const listeners = new Set<(keys: readonly string[]) => void>();
  const secret = new TextEncoder().encode("key");
  // All sessions made here share the settings, the secret and the vault identity, so they differ
  // only in what change replaces in the plug-in.
  const session = (change: Partial<NetworkSession["plugin"]> = {}): NetworkSession => ({
    plugin: {
      ...{ id: "hello", runtime: "native", digest: "sha256:1", permissions: ["network.request", "secrets.use"] },
      ...change,
    },
    manifest: {
      network: [
        { id: "api", origin: "https://api.example.com" },
        { id: "own", originSetting: "server", requireHttps: true },
      ],
    },
    vaultIdentity: "vault",
    settings: {
      get: async (key) => values.get(key) ?? null,
      set: async (key, value) => {
        // The value is stored before the listeners are told, so one that reads the setting at once
        // finds the new value.
        values.set(key, value);
        for (const listener of listeners) listener([key]);
      },
      delete: async () => undefined,
      subscribe: (listener) => {
        listeners.add(listener);
        return { dispose: () => void listeners.delete(listener) };
      },
    },
    // Any key but token gives null without calling work, which is how the case of an unset secret
    // comes about.
    withSecret: async (key, work) => (key === "token" ? work(secret) : null),
  });
  const usual = session();
  const approveAll = async () => {
    // approve takes the review that prepare has just returned, so the two go in pairs, one
    // connection after the other.
    for (const id of approve) await approvals.approve(usual, id, await approvals.prepare(usual, id));
    // The subscription above has recorded these approvals too. Without clearing them, each test
    // would find events in the list that it didn't cause.
    events.length = 0;
  };
  await approveAll();
  const send = (change: Partial<PluginNetworkRequestDto> = {}, from = usual) =>
    controller.request(from, { ...get, ...change });
  return { store, approvals, events, asked, discard, controller, session, usual, send, secret };
}

describe("a request", () => {
  it("goes to the approved origin with its secret, and comes back filtered", async () => {
    // X-Internal must not reach the plug-in, and the names that do come back in lower case, ETag
    // as etag.
    const headers = { ETag: "7", "X-Internal": "1", "content-type": "application/json" };
    const { send, asked } = await openNetwork(() => ({ status: 404, headers, body: '{"a":[1]}' }));
    const answer = await send({
      ...{ method: "POST", path: "/a b/%C3%A9", query: { q: ["1", "2"], "a&b": "c=d" }, responseType: "json" },
      ...{ headers: { accept: "*/*" }, body: { hello: "you" }, credential: { type: "bearer", secret: "token" } },
    });
    // A 404 is an answer like any other and not a rejection, and the JSON text arrives parsed.
    expect(answer).toEqual({
      status: 404,
      headers: { etag: "7", "content-type": "application/json" },
      body: { a: [1] },
    });
    // The space turns into %20, while the escape %C3%A9 stays as it is and isn't encoded twice.
    // The list for q becomes two parameters in their order, and the & and = inside a name or value
    // are escaped so that they don't split it.
    expect(asked).toMatchObject([
      {
        url: "https://api.example.com/a%20b/%C3%A9?q=1&q=2&a%26b=c%3Dd",
        headers: { Accept: "*/*", "Content-Type": "application/json", Authorization: "Bearer key" },
        body: new TextEncoder().encode('{"hello":"you"}'),
      },
    ]);
    // The user name is read from the setting user, which holds ada, and Basic joins it to the
    // secret with a colon before base64. The header credential below is sent under its canonical
    // spelling, X-API-Key.
    await send({ credential: { type: "basic", usernameSetting: "user", secret: "token" } });
    await send({ credential: { type: "header", name: "x-api-key", secret: "token" } });
    expect(asked.slice(1).map((each) => each.headers)).toEqual([
      { Authorization: "Basic YWRhOmtleQ==" },
      { "X-API-Key": "key" },
    ]);
  });

  // Only api is approved by default. So own is declared but not approved, while other doesn't
  // appear in the manifest at all.
  it.each([
    ["a connection that nobody approved", { connection: "own" }, "origin-approval-required"],
    ["one that isn't declared", { connection: "other" }, "connection-undeclared"],
    ["a secret that isn't set", { credential: { type: "bearer", secret: "none" } }, "credential-unavailable"],
    [
      "a user's name that isn't set",
      { credential: { type: "basic", usernameSetting: "none", secret: "token" } },
      "invalid-username-setting",
    ],
  ] as [string, Partial<PluginNetworkRequestDto>, string][])("is refused for %s", async (_, change, reason) => {
    const { send, asked } = await openNetwork(() => ({}));
    await expect(send(change)).rejects.toMatchObject({ reason });
    // An empty list shows that the refusal came before the transport was used, not after an
    // answer.
    expect(asked).toEqual([]);
  });

  // The limit is 10 × 1,048,576 = 10,485,760 bytes, and the first two cases exceed it by one, in
  // the body and in the declared length. The byte 0xff never occurs in UTF-8. JSON.parse reads
  // 1e999 as Infinity without complaint, so that case needs a check of its own after parsing.
  it.each([
    ["more than 10 MiB", "", new Uint8Array(10_485_761), "bytes", "decoded-response-limit"],
    ["a declared length beyond that", "10485761", "", "bytes", "transfer-limit"],
    ["what is no text", "", Uint8Array.of(0xff), "text", "invalid-response-encoding"],
    ["what is no JSON", "", "{", "json", "invalid-json-response"],
    ["too deep a JSON", "", `${"[".repeat(66)}${"]".repeat(66)}`, "json", "invalid-json-response"],
    ["a number that is none", "", "1e999", "json", "invalid-json-response"],
  ] as const)("refuses %s", async (_, length, body, responseType, reason) => {
    const { send } = await openNetwork(() => ({ headers: { "content-length": length }, body }));
    await expect(send({ responseType })).rejects.toMatchObject({ reason });
  });

  it("ends as soon as its approval goes, its time is over or its caller gives up", async () => {
    const { send, usual, approvals, controller } = await openNetwork(never);
    // The rejection is turned into text at once, so none of them goes unhandled while the clock is
    // being advanced.
    const codeOf = (sending: Promise<unknown>) => sending.catch(({ code, reason }) => `${code} ${reason}`);
    const caller = new AbortController();
    // Three requests run side by side and differ in what ends them: a deadline of one second, the
    // caller's signal, and the revocation further down.
    const ends = [codeOf(send({ timeoutMs: 1_000 })), codeOf(send({ signal: caller.signal })), codeOf(send())];
    // One second ends only the first request. The second waits for the abort, and the third, with
    // the default timeout, for the revocation.
    await vi.advanceTimersByTimeAsync(1_000);
    caller.abort();
    expect(await Promise.all(ends.slice(0, 2))).toEqual(["timeout deadline", "cancelled cancelled"]);
    await approvals.revoke(usual, "api");
    expect(await ends[2]).toBe("cancelled origin-approval-revoked");
    // The revocation holds until a new approval, so without this one the last request would be
    // refused instead of being cancelled by dispose.
    await approvals.approve(usual, "api", await approvals.prepare(usual, "api"));
    const last = codeOf(send());
    // Advancing by zero lets the pending promises run, so the request is under way when the
    // controller is disposed.
    await vi.advanceTimersByTimeAsync(0);
    controller.dispose();
    expect(await last).toBe("cancelled cancelled");
  });
});

describe("a redirect", () => {
  it("is followed five times within the origin, with the secret placed anew", async () => {
    // left is compared before it is lowered: the first answer sees 5 and leads to /4, the fifth
    // sees 1 and leads to /0, and the sixth request gets the end.
    let left = 5;
    const { send, asked, discard } = await openNetwork(() => (left-- > 0 ? redirectTo(`/${left}#x`) : { body: "end" }));
    expect(await send({ credential: { type: "bearer", secret: "token" } })).toMatchObject({ body: "end" });
    expect(asked.map(({ url }) => new URL(url).pathname)).toEqual(["/", "/4", "/3", "/2", "/1", "/0"]);
    // The last request still carries the secret, and discard has run once for each of the five
    // redirect answers but not for the final one, whose body is read.
    expect([asked.at(-1)?.headers, discard.mock.calls.length]).toEqual([{ Authorization: "Bearer key" }, 5]);
    // Six redirects in a row are one more than the limit, so the chain is refused before it
    // reaches the end.
    left = 6;
    await expect(send()).rejects.toMatchObject({ reason: "redirect-limit" });
  });

  it.each([
    ["https://api.example.com:8443/", "GET", "cross-origin-redirect"],
    ["http://api.example.com/", "GET", "cross-origin-redirect"],
    ["//evil.example.com/", "GET", "cross-origin-redirect"],
    ["https://me@api.example.com/a", "GET", "cross-origin-redirect"],
    ["/", "GET", "redirect-loop"],
    ["https://", "GET", "invalid-redirect"],
    ["/a", "POST", "redirect-method-denied"],
  ] as const)("to %s after %s is refused", async (location, method, reason) => {
    const { send, asked } = await openNetwork(() => redirectTo(location));
    await expect(send({ method })).rejects.toMatchObject({ reason });
    // One request means that the first address was asked and the target of the redirect was not.
    expect(asked).toHaveLength(1);
  });
});

it("lets a plug-in have four requests at once and begin sixty in a minute, and others theirs", async () => {
  let serve: Server = never;
  // serve is looked up at each request, so assigning it later changes the answers of a network
  // that is already open.
  const { send, session, approvals } = await openNetwork((request) => serve(request));
  const other = session({ id: "other" });
  await approvals.approve(other, "api", await approvals.prepare(other, "api"));
  // These four stay open until their timeout. Their rejections are swallowed because only the
  // places they take up matter here.
  const four = Array.from({ length: 4 }, () => send({ timeoutMs: 1_000 }).catch(() => undefined));
  await expect(send()).rejects.toMatchObject({ code: "rate-limit", reason: "concurrency-limit" });
  await vi.advanceTimersByTimeAsync(1_000);
  await Promise.all(four);
  serve = () => ({ body: "ok" });
  // Four starts are already counted and the refused fifth request used none, so 56 more bring the
  // total to exactly sixty.
  for (let count = 4; count < 60; count++) await send();
  await expect(send()).rejects.toMatchObject({ reason: "start-rate-limit" });
  // The counts are kept per plug-in, so other can still send while hello has used up its minute.
  expect(await send({}, other)).toMatchObject({ body: "ok" });
  // The first four requests began at 0 s and the other 56 at 1 s. Now it is 60 s, the first four
  // are a full minute old, and a new request may begin.
  await vi.advanceTimersByTimeAsync(59_000);
  expect(await send()).toMatchObject({ body: "ok" });
});

describe("an approval", () => {
  it("stands for exactly what was shown", async () => {
    const { approvals, usual, events, session } = await openNetwork(() => ({}), { approve: [] });
    const review = await approvals.prepare(usual, "own");
    expect(review).toMatchObject({ origin: "https://own.example.com", approved: false });
    // The address changes between the review and the approval, so what the user was shown no
    // longer matches what would be approved.
    await usual.settings.set("server", "https://new.example.com");
    const late = approvals.approve(usual, "own", review);
    await expect(late).rejects.toMatchObject({ code: "conflict", reason: "approval-review-stale" });
    await approvals.approve(usual, "own", await approvals.prepare(usual, "own"));
    expect(await approvals.prepare(usual, "own")).toMatchObject({ approved: true });
    // A native plug-in with another digest isn't covered. Preparing its review also removes the
    // stored approval, which is why the old digest isn't approved any more on the line after.
    const updated = session({ digest: "sha256:2" });
    expect(await approvals.prepare(updated, "own")).toMatchObject({ approved: false });
    expect(await approvals.prepare(usual, "own")).toMatchObject({ approved: false });
    // The refused approval leaves no event; only the successful one and the later removal are
    // reported.
    expect(events).toEqual([
      ["own", "approved"],
      ["own", "stale-approval-revoked"],
    ]);
  });

  it("of a live plug-in goes on with its next version, as long as that one asks for nothing new", async () => {
    const { approvals, session } = await openNetwork(() => ({}), { approve: [] });
    const live = (change: Partial<NetworkSession["plugin"]>) => session({ runtime: "live-sandboxed", ...change });
    // approveNamed covers api, whose origin the manifest names, but not own, whose origin comes
    // from a setting. Hence the pair of true and false below.
    await approvals.approveNamed(live({}));
    const isApproved = [{ approved: true }, { approved: false }];
    // The digest has changed here as well, but with the runtime live-sandboxed the approval
    // carries over, unlike that of the native plug-in above.
    expect(await approvals.inspectAll(live({ digest: "sha256:2" }))).toMatchObject(isApproved);
    // A single added permission ends it, even one like notes.read that has nothing to do with the
    // network.
    const more = live({ permissions: ["network.request", "secrets.use", "notes.read"] });
    expect(await approvals.inspectAll(more)).toMatchObject([{ approved: false }, { approved: false }]);
  });

  it("goes with the setting that holds its address, and requests to it as well", async () => {
    const { controller, approvals, usual, send, events } = await openNetwork(never, { approve: ["api", "own"] });
    // From here on the controller hears of changed settings. Only own takes its origin from one,
    // so api must keep its approval.
    const following = controller.followSettings(usual);
    const sending = send({ connection: "own" }).catch(({ reason }) => reason);
    // The request has to be under way before the setting changes, or it would be refused at the
    // start rather than ended midway.
    await vi.advanceTimersByTimeAsync(0);
    // own requires https, and this is plain http to a private address, so the connection is left
    // with no origin and not with a new one to approve.
    await usual.settings.set("server", "http://10.0.0.1");
    expect([await sending, events]).toEqual(["origin-approval-revoked", [["own", "origin-setting-changed"]]]);
    expect(await approvals.inspectAll(usual)).toMatchObject([
      { connectionId: "api", approved: true },
      { connectionId: "own", approved: false, origin: null, reason: "origin-setting-invalid" },
    ]);
    following.dispose();
  });

  it("goes with the permission", async () => {
    const { controller, store, session, events } = await openNetwork(() => ({}), { approve: ["api", "own"] });
    // The id and digest are those that were approved; only the permissions are gone.
    controller.followSettings(session({ permissions: [] }));
    // followSettings gives no promise to wait for, so advancing by zero lets its first check
    // finish.
    await vi.advanceTimersByTimeAsync(0);
    // One event for each connection and an empty store show that the approvals were deleted, not
    // merely passed over.
    expect([events.map(([, reason]) => reason), store.values.size]).toEqual([
      ["connection-declaration-changed", "connection-declaration-changed"],
      0,
    ]);
  });
});

/**
 * One character over 10 MiB. As plain text it is refused by its length alone, and inside an array
 * only once it has been written out as JSON.
 */
const longText = "x".repeat(10_485_761);
it.each([
  ["forbidden-header", { headers: { Cookie: "a" } }],
  ["forbidden-header", { headers: { Authorization: "a" } }],
  ["forbidden-header", { headers: { accept: "a", Accept: "b" } }],
  ["forbidden-header", { headers: { accept: "a\nb: c" } }],
  ["invalid-headers", { headers: { accept: "x".repeat(16_384) } }],
  ["method-body-incoherent", { body: "" }],
  ["request-body-limit", { method: "PUT", body: longText }],
  ["request-body-limit", { method: "PUT", body: [longText] }],
  ["invalid-body", { method: "PUT", body: "\ud800" }],
  ["invalid-path", { path: "//evil.example.com" }],
  ["invalid-path", { path: "/\t/evil.example.com" }],
  ["invalid-path", { path: "/a/%2e%2E/b" }],
  ["invalid-path", { path: "/a%2Fb" }],
  ["invalid-path", { path: "/a?b" }],
  ["invalid-path", { path: "/%" }],
  ["invalid-query", { query: { a: [] } }],
  ["invalid-query", { query: { a: Array(101).fill("") } }],
  ["unsafe-query", { query: { "": "a" } }],
  ["invalid-credential-reference", { credential: { type: "header", name: "Cookie", secret: "token" } }],
] as [string, Partial<PluginNetworkRequestDto>][])("refuses a request as %s, case %#", (reason, change) => {
  expect(() => validatePluginNetworkRequest({ ...get, ...change })).toThrow(expect.objectContaining({ reason }));
});

it("takes the content type of a body from the plug-in before its own", () => {
  // An object as body would get application/json. The plug-in's own header replaces that, and
  // since both are keyed by the same spelling, a single entry remains.
  const request = { ...get, method: "PUT", body: { a: 1 }, headers: { "content-type": "application/vnd.api+json" } };
  const { headers } = validatePluginNetworkRequest(request as PluginNetworkRequestDto);
  expect(headers).toEqual({ "Content-Type": "application/vnd.api+json" });
});

describe("the host", () => {
  // The connected address is the resolved IPv4 address written as an IPv6 one, and the two must
  // count as the same peer.
  const proof = { resolvedAddresses: ["93.184.0.1"], connectedAddress: "::ffff:93.184.0.1", tlsValidated: true };
  const security = { ...proof, tlsHostname: "api.example.com" };
  const limits = { requestBodyBytes: 10_485_760, transferBytes: 10_485_760, decodedResponseBytes: 10_485_760 };
  const capabilities = { publicAddressesOnly: true, tlsValidation: true, manualRedirects: true, cookieIsolation: true };

  // Each case changes at most one part of a valid proof, and null stands for an answer that is
  // accepted. One private address among the resolved ones is enough for a refusal, even though the
  // connection went to the public one. The last case reports 16 MiB where 10 MiB is expected.
  it.each([
    ["its proof", {}, {}, null],
    ["an inner address", { resolvedAddresses: ["93.184.0.1", "10.0.0.1"] }, {}, "native-resolution-denied"],
    ["another peer", { connectedAddress: "93.184.0.2" }, {}, "native-peer-mismatch"],
    ["another host's certificate", { tlsHostname: "example.com" }, {}, "native-tls-unverified"],
    ["limits of its own", {}, { transferBytes: 16_777_216 }, "native-stream-limits-unverified"],
  ])("answers with %s", async (_, change, limit, reason) => {
    const send = createNativeSender({
      ...{ kind: "native", capabilities },
      // The changes are spread last, so they replace the valid values above them.
      request: async () => ({
        ...{ status: 200, headers: {}, transferBytes: 0, body: [], transferBody: [] },
        ...{ security: { ...security, ...change }, nativeLimits: { ...limits, ...limit } as never },
      }),
    });
    const sending = send({ url: "https://api.example.com/", method: "GET", headers: {} });
    if (reason) await expect(sending).rejects.toMatchObject({ reason });
    else await expect(sending).resolves.toMatchObject({ status: 200 });
  });
});

it("asks from a browser only reviewed sites, and takes nothing whose size it can't tell", async () => {
  const origin = "https://api.example.com";
  // Without a list of allowed origins the transport throws as soon as it is asked for this origin,
  // before there is a request to send.
  expect(() => createBrowserPluginNetworkTransport()(origin)).toThrow("not available in the browser build");
  const cancel = vi.fn();
  // fetch hands over a body already unpacked, so with a Content-Encoding the number of bytes
  // transferred can't be counted.
  const answer = new Response(new ReadableStream({ cancel }), { headers: { "Content-Encoding": "gzip" } });
  const fetchFn = vi.fn(async () => answer);
  const send = createBrowserPluginNetworkTransport({ fetchFn, allowedOrigins: [origin] })(origin);
  const sending = send({ url: `${origin}/`, method: "GET", headers: {} });
  await expect(sending).rejects.toMatchObject({ reason: "browser-compressed-transfer-unobservable" });
  // Refusing the answer must also cancel its stream, or the download could go on unread.
  expect(cancel).toHaveBeenCalledTimes(1);
  // Cookies are left out, and the browser must not follow a redirect by itself, because that would
  // skip the checks on its target.
  expect(fetchFn).toHaveBeenCalledWith(
    `${origin}/`,
    expect.objectContaining({ credentials: "omit", redirect: "manual" }),
  );
});
