/*
 * Opens a long-lived request to the account server and turns its bytes into checked calendar
 * events of one vault. `openCalendarStream` makes the request and hands out an iterable; the bytes
 * then pass through `chunksOf`, are decoded and cut at blank lines in `readCalendarEvents`, and
 * each block is parsed and checked in `readBlock`. Leaving the iteration ends the request. A
 * caller who never iterates has to call `close` or abort the signal, since that cleanup runs only
 * within the iteration.
 */
import {
  CALENDAR_STREAM_CHECKS,
  CALENDAR_STREAM_PATH,
  type CalendarStreamEvent,
  type CalendarStreamEvents,
} from "../../../shared/account/calendar-calls";
import { accountPath } from "../../../shared/account/calls";
import { AccountError } from "./account-error";
import type { HttpRequester } from "./http-requester";

/** What came over a calendar's stream isn't what an account server sends. */
export class CalendarFeedError extends Error {
  override readonly name = "CalendarFeedError";

  constructor(
    readonly code: "calendar_stream_content_type" | "calendar_stream_frame_invalid" | "calendar_stream_event_invalid",
  ) {
    super("The account server speaks of calendars in a way that this version doesn’t understand.");
  }
}

/** Events as they come. It ends when the server, `close` or the caller's signal ends it. */
export interface CalendarFeedStream extends AsyncIterable<CalendarStreamEvent> {
  close(): void;
}

export interface CalendarStreamOptions {
  readonly token: string;
  readonly vaultId: string;
  readonly signal?: AbortSignal | undefined;
}

export async function openCalendarStream(
  http: Pick<HttpRequester, "requestStream">,
  { token, vaultId, signal }: CalendarStreamOptions,
): Promise<CalendarFeedStream> {
  const leaving = new AbortController();
  // The signal still holds for the body after the headers have come, so aborting it also breaks
  // off a read that is waiting.
  const ended = signal ? AbortSignal.any([signal, leaving.signal]) : leaving.signal;
  const response = await http.requestStream(accountPath(CALENDAR_STREAM_PATH, { vaultId }), { token, signal: ended });
  if (!/^text\/event-stream/i.test(response.headers.get("Content-Type") ?? "") || !response.body) {
    // Nobody will read this body, so the request is ended instead of being left open.
    leaving.abort();
    throw new CalendarFeedError("calendar_stream_content_type");
  }
  const { body } = response;
  async function* events(): AsyncGenerator<CalendarStreamEvent> {
    try {
      yield* readCalendarEvents(chunksOf(body), vaultId);
    } catch (error) {
      // An abort makes the waiting read fail. That end was asked for, so the caller's loop
      // finishes without an error. This has to come before the errors are sorted.
      if (ended.aborted) return;
      if (error instanceof CalendarFeedError) throw error;
      throw new AccountError("AccountTransportError", "unreachable", undefined, { cause: error });
    } finally {
      leaving.abort();
    }
  }
  return { [Symbol.asyncIterator]: events, close: () => leaving.abort() };
}

async function* chunksOf(body: ReadableStream<Uint8Array>): AsyncGenerator<Uint8Array> {
  const reader = body.getReader();
  try {
    for (let chunk = await reader.read(); !chunk.done; chunk = await reader.read()) yield chunk.value;
  } finally {
    reader.releaseLock();
  }
}

/** Far more than any event takes. */
const MAX_EVENT_LENGTH = 64 * 1024;
/**
 * Without the g flag each `exec` starts at the front. In "data: 1\n\ndata: 2" it matches at 7 with
 * a length of 2, which leaves "data: 2" for the next round.
 */
const BLANK_LINE = /\r?\n\r?\n|\r\r/;

/** Reads server-sent events and gives those of the vault. Anything else ends the reading with an error. */
export async function* readCalendarEvents(
  chunks: AsyncIterable<Uint8Array>,
  vaultId: string,
): AsyncGenerator<CalendarStreamEvent> {
  const decoder = new TextDecoder("utf-8", { fatal: true });
  let rest = "";
  for await (const chunk of chunks) {
    rest += decode(decoder, chunk);
    for (let end = BLANK_LINE.exec(rest); end; end = BLANK_LINE.exec(rest)) {
      const event = readBlock(rest.slice(0, end.index), vaultId);
      rest = rest.slice(end.index + end[0].length);
      if (event) yield event;
    }
    // What is left has no blank line yet, and the limit keeps a block without an end from growing
    // on. `readBlock` measures finished blocks itself, as one chunk may bring a long one whole.
    if (rest.length > MAX_EVENT_LENGTH) throw new CalendarFeedError("calendar_stream_frame_invalid");
  }
  // Without a chunk the decoder is flushed, which fails if the stream broke off within a
  // character.
  rest += decode(decoder);
  const isSaid = linesOf(rest).some((line) => line.trim() !== "" && !line.startsWith(":"));
  if (isSaid) throw new CalendarFeedError("calendar_stream_frame_invalid");
}

function decode(decoder: TextDecoder, chunk?: Uint8Array): string {
  try {
    return decoder.decode(chunk, { stream: chunk !== undefined });
  } catch {
    throw new CalendarFeedError("calendar_stream_frame_invalid");
  }
}

function linesOf(text: string): string[] {
  return text.split(/\r\n?|\n/);
}

function readBlock(block: string, vaultId: string): CalendarStreamEvent | null {
  if (block.length > MAX_EVENT_LENGTH) throw new CalendarFeedError("calendar_stream_frame_invalid");
  let name = "";
  const data: string[] = [];
  for (const line of linesOf(block)) {
    if (line.startsWith("event:")) name = line.slice("event:".length).trimStart();
    else if (line.startsWith("data:")) data.push(line.slice("data:".length).trimStart());
  }
  if (data.length === 0) return null;
  const event = parse(data.join("\n"));
  // A name such as "toString" would otherwise find a function that the table merely inherits.
  const check = Object.hasOwn(CALENDAR_STREAM_CHECKS, name)
    ? CALENDAR_STREAM_CHECKS[name as keyof CalendarStreamEvents]
    : null;
  if (check?.(event) && event.vaultId === vaultId) return event;
  throw new CalendarFeedError("calendar_stream_event_invalid");
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
