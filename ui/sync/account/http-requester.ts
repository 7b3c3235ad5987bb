import { messageOf } from "../../../shared/error-message";
import { AccountError, errorOfAnswer } from "./account-error";
import { boundedAnswer } from "./bounded-answer";
import { CALL_TIMEOUT_MS, MAX_CALL_ANSWER_BYTES } from "./constants";

export interface CallOptions {
  readonly body?: unknown;
  /** Of the session, where the call needs one. */
  readonly token?: string | undefined;
  readonly signal?: AbortSignal | undefined;
}

/**
 * Sends JSON to the account server, whose address is empty while none is set. Whatever fails is an `AccountError`, but
 * for what the caller called off.
 */
export class HttpRequester {
  readonly address: string;

  constructor(
    address: string,
    private readonly timeoutMs = CALL_TIMEOUT_MS,
  ) {
    this.address = address.replace(/\/+$/, "");
  }

  /** The parsed answer; undefined when it is empty. */
  async request(method: string, path: string, options: CallOptions = {}): Promise<unknown> {
    const late = AbortSignal.timeout(this.timeoutMs);
    const { response, text } = await this.send(method, path, options, late, async (response) => ({
      response,
      text: await boundedAnswer(response, MAX_CALL_ANSWER_BYTES).text(),
    }));
    if (!response.ok) throw errorOfAnswer(response.status, text, response.headers.get("Retry-After"));
    if (response.status === 204 || text === "") return undefined;
    try {
      return JSON.parse(text);
    } catch {
      throw new AccountError("AccountAnswerError", "invalid_answer", undefined, { status: response.status });
    }
  }

  /** An answer that goes on for as long as its reader listens. */
  async requestStream(path: string, { token, signal }: Pick<CallOptions, "token" | "signal">): Promise<Response> {
    const late = new AbortController();
    const timer = setTimeout(() => late.abort(), this.timeoutMs);
    const options = { token, signal, accept: "text/event-stream" };
    const { response, text } = await this.send("GET", path, options, late.signal, async (response) => {
      clearTimeout(timer);
      return { response, text: response.ok ? "" : await response.text() };
    }).finally(() => clearTimeout(timer));
    if (!response.ok) throw errorOfAnswer(response.status, text, response.headers.get("Retry-After"));
    return response;
  }

  private async send<Result>(
    method: string,
    path: string,
    { body, token, signal, accept }: CallOptions & { readonly accept?: string },
    late: AbortSignal,
    read: (response: Response) => Promise<Result>,
  ): Promise<Result> {
    if (this.address === "") throw new AccountError("AccountTransportError", "no_server");
    const answer = async () =>
      read(
        await fetch(this.address + path, {
          method,
          headers: {
            ...(accept !== undefined && { Accept: accept }),
            ...(body !== undefined && { "Content-Type": "application/json" }),
            ...(token !== undefined && { Authorization: `Bearer ${token}` }),
          },
          ...(body !== undefined && { body: JSON.stringify(body) }),
          signal: signal ? AbortSignal.any([signal, late]) : late,
          // A login must not be carried on to wherever an answer leads.
          redirect: "error",
          credentials: "omit",
          cache: "no-store",
        }),
      );
    return answer().catch((cause: unknown) => {
      signal?.throwIfAborted();
      throw new AccountError("AccountTransportError", late.aborted ? "timeout" : "unreachable", undefined, {
        cause: messageOf(cause),
      });
    });
  }
}
