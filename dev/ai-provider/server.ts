import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { setTimeout as pause } from "node:timers/promises";
import { anthropic, gemini, type Maker, openai } from "./makers";
import { type AnswerModel, answerForDemo } from "./replies";
import { answerAzure, answerDeepL, type Translate, translateForDemo } from "./translators";

export interface StandInOptions {
  /** Any free one unless given. */
  readonly port?: number;
  readonly answer?: AnswerModel;
  readonly translate?: Translate;
  /** Pages, pictures and whatever else lies on the web, by address. */
  readonly pages?: Readonly<Record<string, StandInPage>>;
}

export interface StandInPage {
  readonly type: string;
  readonly body: string | Uint8Array;
  /** Sends the body as slowly as a large file would take. */
  readonly bytesPerSecond?: number;
}

export interface SeenRequest {
  readonly method: string;
  /** The address on the web that was meant. */
  readonly url: string;
  readonly headers: IncomingMessage["headers"];
  readonly body: string;
}

/** A local server that stands in for the web: for the makers of models, for translators, and for single pages. */
export interface StandIn {
  /** For the setting QUIMBEL_STAND_IN. */
  readonly origin: string;
  /**
   * The very array the server appends to, so it keeps growing while the server runs.
   */
  readonly requests: SeenRequest[];
  /** Decides from now on what models answer. */
  answer: AnswerModel;
  /** How many answers are still being sent. */
  readonly open: number;
  close(): Promise<void>;
}

/**
 * One piece every 20 ms: at 1,000 bytes per second a piece has 20 bytes.
 */
const STEPS_PER_SECOND = 50;

const MAKERS: Readonly<Record<string, Maker>> = {
  "api.anthropic.com": anthropic,
  "api.openai.com": openai,
  "generativelanguage.googleapis.com": gemini,
};

export async function startStandIn(options: StandInOptions = {}): Promise<StandIn> {
  const { translate = translateForDemo, pages = {} } = options;
  const requests: SeenRequest[] = [];
  const running = new Set<ServerResponse>();
  let answer = options.answer ?? answerForDemo;

  const server = createServer(async (request, response) => {
    // "/api.openai.com/v1/models?x=1" gives the host "api.openai.com" and the path
    // "/v1/models?x=1"; the query stays in the path.
    const [, host = "", path = "/"] = /^\/([^/]+)(.*)$/s.exec(request.url ?? "") ?? [];
    const fromHost = host.endsWith("deepl.com");
    // DeepL answers no page of a browser; everybody else here does.
    if (!fromHost) {
      response.setHeader("Access-Control-Allow-Origin", "*");
      response.setHeader("Access-Control-Allow-Headers", request.headers["access-control-request-headers"] ?? "*");
      response.setHeader("Access-Control-Allow-Private-Network", "true");
    }
    // Preflights end here, before recording, so `requests` holds none of them.
    if (request.method === "OPTIONS") return void response.writeHead(fromHost ? 405 : 204).end();

    const url = `https://${host}${path}`;
    const body = await readText(request);
    requests.push({ method: request.method ?? "GET", url, headers: request.headers, body });
    running.add(response);
    // "close" comes after a finished answer as well as after a dropped connection, so `open` falls
    // in both cases.
    response.on("close", () => running.delete(response));

    const maker = MAKERS[host];
    if (maker) return answerAsMaker(maker, path, body, response, (asked) => answer(asked));
    // Node gives header names in lower case, so they must be asked for that way. A missing header
    // becomes "", which the translators take as no key.
    const key = (name: string) => String(request.headers[name] ?? "");
    if (fromHost) {
      const reply = answerDeepL(path, key("x-deepl-auth-key"), body, translate);
      return sendJson(response, reply.status, reply.body);
    }
    if (host === "api.cognitive.microsofttranslator.com") {
      const reply = answerAzure(path, key("ocp-apim-subscription-key"), body, translate);
      return sendJson(response, reply.status, reply.body);
    }
    const page = pages[url];
    if (page) await sendPage(page, request.headers.range, response);
    else response.writeHead(404, { "Content-Type": "text/plain" }).end("Nothing here stands in for this.");
  });

  // Resolves once the port is bound; a port already in use rejects instead. Port 0 lets the system
  // choose a free one, which `origin` then reports.
  await new Promise<void>((resolve, reject) => {
    server.once("error", reject);
    server.listen(options.port ?? 0, "127.0.0.1", resolve);
  });
  return {
    origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    requests,
    get answer() {
      return answer;
    },
    // Replaces the variable that the request handler reads, so the next question gets the new
    // function while replies already under way carry on unchanged.
    set answer(next) {
      answer = next;
    },
    get open() {
      return running.size;
    },
    close: () =>
      new Promise((resolve) => {
        server.close(() => resolve());
        // `server.close` calls back only when the connections have ended, and a stalled answer
        // never ends by itself, so they are cut here.
        server.closeAllConnections();
      }),
  };
}

async function answerAsMaker(
  maker: Maker,
  path: string,
  text: string,
  response: ServerResponse,
  answer: AnswerModel,
): Promise<void> {
  const body = JSON.parse(text);
  const asked = maker.read(path, body);
  const reply = answer(asked);
  // A refusal goes out as plain JSON with its own status, even when a stream was asked for,
  // because no header has been sent yet.
  if (reply.refuse) {
    const { status, message } = reply.refuse;
    return sendJson(response, status, maker.refusal(message, status));
  }
  // Streaming is asked for either in the body or by `alt=sse` in the address.
  if (!body.stream && !path.includes("alt=sse")) return sendJson(response, 200, maker.whole(reply, asked));
  response.writeHead(200, { "Content-Type": "text/event-stream" });
  for await (const event of maker.stream(reply)) {
    // Returning without `end` keeps a stalled connection open, and counted in `open`, until the
    // client leaves or the server closes.
    if (event === "stall" || response.destroyed) return;
    response.write(`data: ${JSON.stringify(event)}\n\n`);
  }
  if (maker === openai) response.write("data: [DONE]\n\n");
  response.end();
}

/** Sends a page, or the rest of it to whoever has the beginning. */
async function sendPage(
  { type, body, bytesPerSecond }: StandInPage,
  range: string | undefined,
  response: ServerResponse,
): Promise<void> {
  const bytes = Buffer.from(body);
  // Only the open form counts: "bytes=400-" on 1,000 bytes sends 600 bytes with "bytes
  // 400-999/1000". Other forms give 0, and so the whole page with status 200.
  const start = Number(/^bytes=(\d+)-$/.exec(range ?? "")?.[1] ?? 0);
  const headers = { "Content-Type": type, "Content-Length": bytes.length - start };
  if (start > 0) {
    const part = `bytes ${start}-${bytes.length - 1}/${bytes.length}`;
    response.writeHead(206, { ...headers, "Content-Range": part });
  } else response.writeHead(200, headers);
  // Without a speed, one step covers the whole body, so it leaves in a single write.
  const step = bytesPerSecond ? Math.ceil(bytesPerSecond / STEPS_PER_SECOND) : bytes.length;
  for (let at = start; at < bytes.length && !response.destroyed; at += step) {
    response.write(bytes.subarray(at, at + step));
    if (bytesPerSecond) await pause(1000 / STEPS_PER_SECOND);
  }
  response.end();
}

function sendJson(response: ServerResponse, status: number, body: unknown): void {
  response.writeHead(status, { "Content-Type": "application/json" }).end(JSON.stringify(body));
}

async function readText(request: IncomingMessage): Promise<string> {
  const chunks: Buffer[] = [];
  for await (const chunk of request) chunks.push(chunk);
  // Joined before decoding, since a character of several bytes may be split between two chunks.
  return Buffer.concat(chunks).toString();
}
