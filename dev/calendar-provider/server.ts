import { createServer, type IncomingMessage } from "node:http";
import type { AddressInfo } from "node:net";
import type { CalendarProvider } from "../../shared/calendar/constants";
import { StandInCalendar } from "./calendars";
import { ChangeLog } from "./change-log";
import { answerGoogle } from "./google";
import { answerMicrosoft } from "./microsoft";
import { type StandInAnswer, StandInSignIn } from "./sign-in";

/** What one provider has, for a script to change. */
export class StandInProvider {
  readonly calendars: StandInCalendar[] = [];
  readonly log = new ChangeLog();
  readonly signIn: StandInSignIn;
  /**
   * Takes effect with the next request, so a script can lower it at any time to make readers
   * follow links to further pages.
   */
  pageSize = 250;
  /** Answers in the provider's place, where it gives something. */
  misbehave: (path: string, query: URLSearchParams) => StandInAnswer | null = () => null;
  /** The requests for calendars that it answered. */
  readonly requests: string[] = [];

  constructor(name: string) {
    this.signIn = new StandInSignIn(name);
  }

  /**
   * The name falls back to the id. Ids have to differ within a provider: nothing compares them
   * here, and answerMicrosoft finds the first calendar that has the id.
   */
  addCalendar(id: string, { name = id, color = "#4285f4", zone = "Europe/Berlin" } = {}): StandInCalendar {
    const calendar = new StandInCalendar(id, name, color, zone);
    this.calendars.push(calendar);
    return calendar;
  }
}

export interface CalendarStandIn extends Readonly<Record<CalendarProvider, StandInProvider>> {
  /** For the setting QUIMBEL_STAND_IN. */
  readonly origin: string;
  close(): Promise<void>;
}

type Answer = (request: {
  readonly path: string;
  readonly query: URLSearchParams;
  readonly body: string;
  readonly authorization: string;
}) => StandInAnswer;

/** A local server that stands in for both providers of calendars. What lies at `https://host/path` is at `/host/path`. */
export async function startCalendarStandIn(port = 0): Promise<CalendarStandIn> {
  const providers = {
    google: new StandInProvider("A provider of calendars"),
    microsoft: new StandInProvider("Another provider of calendars"),
  };
  // Known only once the server listens, since port 0 lets the system choose one. The handlers read
  // this variable when a request comes in, not when they are made, and so see the value set below.
  let origin = "";
  // A request without a valid access token gets 401 and is not recorded. One that misbehave
  // answers is recorded, because the push comes first.
  const api = (provider: StandInProvider, base: string, answer: typeof answerGoogle): Answer => {
    return ({ path, query, authorization }) => {
      if (!provider.signIn.isSignedIn(authorization)) return { status: 401, body: { error: { code: 401 } } };
      provider.requests.push(`${path}?${query}`);
      const odd = provider.misbehave(path, query);
      const { calendars, log, pageSize } = provider;
      return odd ?? answer(path, query, { calendars, log, pageSize, address: `${origin}/${base}` });
    };
  };
  const signIn =
    (provider: StandInProvider): Answer =>
    ({ query }) =>
      provider.signIn.page(query);
  const tokens =
    (provider: StandInProvider): Answer =>
    ({ body }) =>
      provider.signIn.tokens(new URLSearchParams(body));
  // The first matching prefix wins; none of these begins with another, so their order is free. The
  // APIs get their prefix a second time to build links that lead back to this server.
  const places: readonly (readonly [string, Answer])[] = [
    ["accounts.google.com/o/oauth2/v2/auth", signIn(providers.google)],
    ["oauth2.googleapis.com/token", tokens(providers.google)],
    ["www.googleapis.com/calendar/v3", api(providers.google, "www.googleapis.com/calendar/v3", answerGoogle)],
    ["login.microsoftonline.com/common/oauth2/v2.0/authorize", signIn(providers.microsoft)],
    ["login.microsoftonline.com/common/oauth2/v2.0/token", tokens(providers.microsoft)],
    ["graph.microsoft.com/v1.0", api(providers.microsoft, "graph.microsoft.com/v1.0", answerMicrosoft)],
  ];

  const server = createServer(async (request, response) => {
    const url = new URL(request.url ?? "/", "http://stand-in");
    const body = await readText(request);
    // For `/graph.microsoft.com/v1.0/me/calendars` the place is `graph.microsoft.com/v1.0`, and
    // cutting off its length plus one for the leading slash leaves `/me/calendars`.
    const [place, answer] = places.find(([start]) => url.pathname.startsWith(`/${start}`)) ?? [];
    // Without a match, answer is undefined and the optional call skips its arguments as well, so
    // the undefined place is never read and the 404 applies.
    const {
      status,
      body: said,
      headers,
    } = answer?.({
      path: url.pathname.slice(place!.length + 1),
      query: url.searchParams,
      body,
      authorization: request.headers.authorization ?? "",
    }) ?? { status: 404, body: "Nothing here stands in for this." };
    const isPage = typeof said === "string";
    response.writeHead(status, {
      "Content-Type": isPage ? "text/html; charset=utf-8" : "application/json",
      ...headers,
    });
    response.end(isPage ? said : JSON.stringify(said));
  });
  await new Promise<void>((resolve, reject) => {
    // A port that is taken shows up as an error event; without this the promise would never
    // settle.
    server.once("error", reject);
    server.listen(port, "127.0.0.1", resolve);
  });
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return {
    ...providers,
    origin,
    close: () =>
      new Promise((resolve) => {
        server.close(() => resolve());
        // The callback of close waits until connections have ended, so one that a reader keeps
        // open would hold it up.
        server.closeAllConnections();
      }),
  };
}

async function readText(request: IncomingMessage): Promise<string> {
  // Decoding happens once, after joining, because a character of several bytes may be split
  // between two parts.
  const parts: Buffer[] = [];
  for await (const part of request as AsyncIterable<Buffer>) parts.push(part);
  return Buffer.concat(parts).toString("utf8");
}
