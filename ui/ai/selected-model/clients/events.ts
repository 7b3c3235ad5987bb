import { isPlainObject } from "../../../../shared/json/values";
import { type AiErrorKind, AiProviderError, kindOfStatus } from "../ai-provider-error";
import { networkFailure } from "./http";

/** The data of each server-sent event in the body of an answer. An event that the body ends inside doesn't count. */
export async function* readSseData(response: Pick<Response, "body">): AsyncGenerator<string, void, undefined> {
  const reader = response.body?.getReader();
  if (!reader) return;
  const decoder = new TextDecoder();
  let rest = "";
  try {
    for (;;) {
      const { done, value } = await reader.read();
      if (done) return;
      let text = rest + decoder.decode(value, { stream: true });
      // A line break may be cut in two, and half of one isn't one yet.
      const cut = text.endsWith("\r");
      if (cut) text = text.slice(0, -1);
      if (text.includes("\r")) text = text.replace(/\r\n?/g, "\n");
      let start = 0;
      for (let end = text.indexOf("\n\n"); end >= 0; end = text.indexOf("\n\n", start)) {
        const data = eventData(text.slice(start, end));
        start = end + 2;
        if (data !== null && data !== "[DONE]") yield data;
      }
      rest = text.slice(start) + (cut ? "\r" : "");
    }
  } finally {
    // Whoever stops listening ends the connection.
    reader.cancel().catch(() => {});
  }
}

function eventData(event: string): string | null {
  // Nearly every event is a single line of data.
  if (event.startsWith("data:") && !event.includes("\n")) return event.slice(5).trim();
  const lines = event.split("\n").filter((line) => line.startsWith("data:"));
  return lines.length === 0 ? null : lines.map((line) => line.slice(5).trim()).join("\n");
}

type EventObject = Readonly<Record<string, unknown>>;

/** Gives each event of a streamed answer to `onEvent`. An event that tells of an error ends it with that. */
export async function readEvents(
  response: Response,
  { provider, signal }: { readonly provider: string; readonly signal: AbortSignal | undefined },
  onEvent: (event: EventObject) => void,
): Promise<void> {
  const payloads = readSseData(response);
  try {
    for (;;) {
      const next = await payloads.next().catch((error: unknown) => {
        throw networkFailure(error, provider, signal);
      });
      // What had already arrived when the request was cancelled is of no use to anybody.
      signal?.throwIfAborted();
      if (next.done) return;
      const event = parseEvent(next.value);
      if (!event) continue;
      if (event["error"] || event["type"] === "error") throw streamFailure(event["error"], provider, response.status);
      onEvent(event);
    }
  } finally {
    void payloads.return();
  }
}

/** Why an answer ends that is whole, in the words of all providers. */
const WHOLE = /^(?:end_turn|stop|stop_sequence|tool_use|tool_calls|function_call)$/i;

/** Marks an answer that the provider ended for any other reason: it grew too long, or a filter stopped it. */
export function cutMark(reason: unknown): { readonly isCut?: true } {
  return typeof reason === "string" && !WHOLE.test(reason) ? { isCut: true } : {};
}

function parseEvent(payload: string): EventObject | null {
  try {
    const event: unknown = JSON.parse(payload);
    return isPlainObject(event) ? event : null;
  } catch {
    return null;
  }
}

function streamFailure(error: unknown, provider: string, status: number): AiProviderError {
  const { message, type, code } = isPlainObject(error) ? error : { message: error, type: null, code: null };
  const said = typeof message === "string" && message !== "" ? message : "unknown error";
  return new AiProviderError(`Stream error: ${said}`, { provider, status, kind: kindOfStreamError(type, code) });
}

function kindOfStreamError(type: unknown, code: unknown): AiErrorKind {
  if (type === "overloaded_error") return "unavailable";
  if (type === "rate_limit_error" || code === "rate_limit_exceeded") return "rate-limit";
  return typeof code === "number" ? kindOfStatus(code) : "provider";
}
