/*
 * Takes in each HTTP request and chooses who answers it: blob transfers, pages, the return from a
 * provider's sign-in, the calendar stream, or a call from the table. The routes are tried in
 * order, and what fits none is looked up as a call. Refusals are thrown as CallError from wherever
 * they arise, and they all end in one place, which turns them into a JSON answer. Blobs are
 * reached by a grant in the address instead of a bearer token, and that grant is checked again
 * when it is used.
 */
import type { IncomingMessage, ServerResponse } from "node:http";
import { pipeline } from "node:stream/promises";
import { ACCOUNT_CALLS } from "../../shared/account/calls";
import { ACCOUNT_LIMITS } from "../../shared/account/limits";
import type { BlobGrant } from "../blobs/blob-grants";
import { CallError } from "../call-error";
import { isFullError } from "../records/database";
import type { ServerCore } from "../server-core";
import { providerOf } from "./calendar-calls";
import { streamCalendarFeed } from "./calendar-stream";
import type { CallRequest } from "./call-request";
import { createCallHandlers, findCall } from "./calls";
import { CONFIRMED_PAGE, confirmPage, DISOWNED_PAGE, HOME_PAGE, LINK_OVER_PAGE, RESET_PAGE } from "./pages";
import { targetOf } from "./request-target";
import { sendSignInPage } from "./sign-in-page";

/** How long a client may take to send the few bytes of a call. */
const BODY_MS = 30_000;

export interface HttpOptions {
  readonly core: ServerCore;
  /** What may stand before every path. */
  readonly basePath: string;
  /** Where a request comes from, for counting tries. */
  callerAddress(request: IncomingMessage): string;
  /** Told of what must not happen. */
  onError(error: unknown): void;
}

/** Answers calls, transfers of blobs, and people who open a link. */
export function createRequestListener({ core, basePath, callerAddress, onError }: HttpOptions) {
  const handlers = createCallHandlers(core);

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { path, query } = targetOf(request, basePath);
    const method = request.method ?? "GET";
    // Who calls shows it by a token, never by a cookie: any page may ask.
    response.setHeader("Access-Control-Allow-Origin", "*");
    response.setHeader("Access-Control-Expose-Headers", "Retry-After");
    // Browsers send this preflight without the token, so it is answered before anything asks who
    // calls. The headers set above go out with it.
    if (method === "OPTIONS") return allow(response);
    const grant = /^\/blobs\/([\w-]+)$/.exec(path)?.[1];
    if (grant !== undefined && method === "PUT") return takeBlob(core, grant, request, response);
    if (grant !== undefined && method === "GET") return giveBlob(core, grant, response);
    if (method === "GET" && path === "/") return sendPage(response, HOME_PAGE);
    if (method === "GET" && path === "/reset") return sendPage(response, RESET_PAGE);
    if (method === "GET" && path === "/verify") return askWhoMadeIt(query.get("token") ?? "", response);
    if (method === "POST" && path === "/verify") return confirm(request, response);
    // A browser comes back from the provider by a plain GET that carries no bearer token, so this
    // route stands before caller is defined and doesn't use it.
    const [, provider] = /^\/calendar\/providers\/(\w+)\/oauth\/callback$/.exec(path) ?? [];
    if (provider !== undefined && method === "GET") {
      return sendSignInPage(response, await core.calendars.signIn.finish(providerOf(provider), query));
    }
    // Runs only when a handler asks. A missing or differently shaped header is passed to authorise
    // as an empty token, and calls such as login never get that far.
    const caller = () => core.accounts.authorise(/^Bearer (.+)$/i.exec(request.headers.authorization ?? "")?.[1] ?? "");
    const [, vaultId] = /^\/calendar\/vaults\/([\w-]+)\/feed\/stream$/.exec(path) ?? [];
    // caller() is evaluated before the stream writes its headers, so a refusal can still go out as
    // an ordinary JSON error.
    if (vaultId !== undefined && method === "GET") return streamCalendarFeed(core, caller(), vaultId, response);
    const found = findCall(method, path);
    if (!found) throw new CallError("not_found", "There is nothing at this address.");
    const { body: check } = ACCOUNT_CALLS[found.name];
    // A call without a check gets null, and its body isn't read. Broken JSON becomes undefined,
    // which the check on the next line has to refuse.
    const body = check ? readJson(await readBody(request)) : null;
    if (check && !check(body)) throw new CallError("bad_request", "The server doesn't understand this call.");
    // The table of handlers has one for exactly this call's ids and body.
    const handle = handlers[found.name] as (request: CallRequest<never>) => unknown;
    // Handlers may return a value or a promise; awaiting covers both, and what they throw lands in
    // fail.
    const result = await handle({
      ids: found.ids,
      query,
      body,
      from: callerAddress(request),
      caller,
    } as CallRequest<never>);
    if (result === undefined) response.writeHead(204).end();
    else sendJson(response, 200, result);
  }

  // Opening the link only looks the account up and changes nothing; the decision takes the form's
  // POST.
  function askWhoMadeIt(token: string, response: ServerResponse): void {
    const account = core.accounts.awaitingConfirmation(token);
    if (account) sendPage(response, confirmPage(token, account));
    else sendPage(response, LINK_OVER_PAGE, 404);
  }

  // Without a clear "yes" or "no", or with a token that awaits nothing any more, no decision is
  // made. The question is then shown again if the token still holds, otherwise the page about the
  // old link.
  async function confirm(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const answer = new URLSearchParams(await readBody(request));
    const [token, made] = [answer.get("token") ?? "", answer.get("made")];
    if ((made !== "yes" && made !== "no") || !core.accounts.awaitingConfirmation(token)) {
      return askWhoMadeIt(token, response);
    }
    if (made === "yes") core.accounts.verifyEmail(token);
    else core.accounts.disownEmail(token);
    sendPage(response, made === "yes" ? CONFIRMED_PAGE : DISOWNED_PAGE);
  }

  // The last stop for everything that answer throws. Only unexpected errors are passed to onError;
  // refusals such as "not_found" are just sent to the client.
  function fail(error: unknown, request: IncomingMessage, response: ServerResponse): void {
    const failure = toCallError(error);
    // Whoever hangs up in the middle causes nothing that must not happen. A request that the server itself stopped
    // reading has no socket any more.
    const { socket } = request as { readonly socket: IncomingMessage["socket"] | null };
    if (failure.code === "server_error" && !socket?.destroyed) onError(error);
    // Once the headers are out, the status can't be changed. Cutting the connection shows the
    // client that a download is incomplete, where a normal end would not.
    if (response.headersSent) {
      response.destroy();
      return;
    }
    // What the client still sends isn't waited for.
    if (!request.complete) response.setHeader("Connection", "close");
    // The header counts whole seconds. Rounding up keeps clients from coming back too early: 1500
    // ms becomes 2.
    if (failure.retryAfterMs !== undefined) {
      response.setHeader("Retry-After", Math.ceil(failure.retryAfterMs / 1000));
    }
    sendJson(response, failure.status, { code: failure.code, message: failure.message });
  }

  return (request: IncomingMessage, response: ServerResponse): void => {
    answer(request, response).catch((error: unknown) => fail(error, request, response));
  };
}

/**
 * The client sees a general message for unknown errors; their details go to onError alone.
 */
function toCallError(error: unknown): CallError {
  if (error instanceof CallError) return error;
  if (isFullError(error)) return new CallError("storage_full", "There is no room left on the server.");
  return new CallError("server_error", "Something went wrong on the server.");
}

function allow(response: ServerResponse): void {
  response.writeHead(204, {
    "Access-Control-Allow-Methods": "GET, POST, PUT, PATCH, DELETE",
    "Access-Control-Allow-Headers": "Authorization, Content-Type, Accept, Cache-Control",
    "Access-Control-Allow-Private-Network": "true",
    "Access-Control-Max-Age": "86400",
  });
  response.end();
}

/**
 * A grant can outlive the session it was made in, so finding it isn't enough: its caller must
 * still be signed in and, for a shared space, still belong to it. Each failure gives the same
 * answer, which doesn't tell which condition failed.
 */
function findGrant(core: ServerCore, name: string, kind: BlobGrant["kind"]): BlobGrant {
  const grant = core.grants.find(name, kind);
  if (grant && core.accounts.isSignedIn(grant.caller) && isStillIn(core, grant)) return grant;
  throw new CallError("not_found", "This address is no longer good.");
}

/** Whoever was removed from a share gets nothing of it by an address from before. */
function isStillIn({ shares }: ServerCore, { caller, shareSpaceId }: BlobGrant): boolean {
  return shareSpaceId === undefined || shares.find(caller.userId, shareSpaceId) !== null;
}

/**
 * The bytes are written first and recorded second, so a failed or wrong upload leaves no record of
 * a blob that isn't there. For the same reason, the 204 waits for both.
 */
async function takeBlob(core: ServerCore, name: string, request: IncomingMessage, response: ServerResponse) {
  const { stream, hash, size } = findGrant(core, name, "upload");
  const written = await core.blobs.write(stream, hash, size, whileThereIsRoom(core, stream, request));
  if (written === "wrong") throw new CallError("bad_request", "These aren't the promised bytes.");
  core.streams.transaction(() => core.streams.addBlob(stream, hash, size, core.world.now()));
  response.writeHead(204).end();
}

/** Others may be sending as much at the same time. The last of the disk is for what people write. */
async function* whileThereIsRoom({ roomFor }: ServerCore, stream: number, source: AsyncIterable<Uint8Array>) {
  for await (const part of source) {
    // Asked anew before each part is passed on, because the room may shrink during the transfer.
    // The throw surfaces in the loop of blobs.write that reads from here, which must let it
    // through.
    if (roomFor(stream, 0, "blobs") !== "enough") {
      throw new CallError("storage_full", "There is no room left on the server.");
    }
    yield part;
  }
}

async function giveBlob(core: ServerCore, name: string, response: ServerResponse): Promise<void> {
  const { stream, hash } = findGrant(core, name, "download");
  const blob = await core.blobs.read(stream, hash);
  // Checked before writeHead, while a 404 can still be sent.
  if (!blob) throw new CallError("not_found", "The server has lost this content.");
  response.writeHead(200, { "Content-Type": "application/octet-stream", "Content-Length": blob.size });
  // Waits until everything is sent, and rejects if either side breaks off, so that fail gets to
  // see it.
  await pipeline(blob.bytes, response);
}

/**
 * Reads the whole body into memory, so size and time are both bounded. When time is up, destroying
 * the request makes the loop throw, and the finally clears the timer on every way out.
 */
async function readBody(request: IncomingMessage): Promise<string> {
  const parts: Buffer[] = [];
  let length = 0;
  const late = setTimeout(() => request.destroy(), BODY_MS);
  try {
    for await (const part of request as AsyncIterable<Buffer>) {
      // Counts bytes, not characters, and refuses before the part that goes over the limit is
      // kept.
      length += part.length;
      if (length > ACCOUNT_LIMITS.maxCallBytes) throw new CallError("bad_request", "This call is too long.");
      parts.push(part);
    }
  } finally {
    clearTimeout(late);
  }
  // Joined before decoding, since a character of several bytes may be split between two parts.
  return Buffer.concat(parts).toString("utf8");
}

/**
 * JSON.parse never returns undefined, so this marks broken text apart from a valid "null".
 */
function readJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

function sendJson(response: ServerResponse, status: number, value: unknown): void {
  response.writeHead(status, { "Content-Type": "application/json", "Cache-Control": "no-store" });
  response.end(JSON.stringify(value));
}

/**
 * The policy forbids scripts and outside content, yet lets through what the pages need: their
 * inline style and the form that posts back to this server. Without a referrer, the token in the
 * address of "/verify" isn't passed on to other sites.
 */
function sendPage(response: ServerResponse, html: string, status = 200): void {
  response.writeHead(status, {
    "Content-Type": "text/html; charset=utf-8",
    "Content-Security-Policy":
      "default-src 'none'; style-src 'unsafe-inline'; form-action 'self'; frame-ancestors 'none'",
    "Referrer-Policy": "no-referrer",
    "Cache-Control": "no-store",
  });
  response.end(html);
}
