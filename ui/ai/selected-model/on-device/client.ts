/*
 * Answers a chat request with a model that runs on this device. The request is checked against
 * what such a model can take, its messages become plain text turns, the oldest of these give way
 * until the rest fits the context, and the engine then generates while its deltas go on to the
 * caller. Engine and model list are read from the shared state at the start of a request. An error
 * event of the engine becomes an AiProviderError, except for a cancellation, which rejects as an
 * abort.
 */
import type {
  GenerateEvent,
  GenerationHandle,
  LocalLlmErrorCode,
  LocalLlmPort,
} from "../../../../shared/ai/local/ports";
import type { AssistantMessage } from "../../../records/ai/chat";
import { LOCAL_PROVIDER_ID } from "../../../records/ai/providers";
import { type AiErrorKind, AiProviderError } from "../ai-provider-error";
import type { ClientRequest } from "../clients/http";
import { hasImageBlocks } from "../messages";
import { refreshModelSelection } from "../selection-changes";
import {
  ConversationFitError,
  DEFAULT_CONTEXT_TOKENS,
  estimateTokens,
  fitConversationToContext,
  outputReserve,
} from "./context-fit";
import { onDevicePreferences } from "./preferences";
import { onDeviceState } from "./state";
import { toOnDeviceTurns } from "./turns";

const SENTENCES: Readonly<Record<LocalLlmErrorCode, string>> = {
  "not-installed": "The on-device model is not installed.",
  "insufficient-memory": "There is not enough free memory for the on-device model. Close other programs and try again.",
  "load-failed": "The on-device model could not be loaded.",
  "unsupported-model": "This on-device model can't be used here.",
  "context-too-long": "This is too long for the on-device model.",
  timeout: "The on-device model took too long to answer.",
  cancelled: "The on-device model was stopped.",
  "engine-crashed": "The on-device model stopped unexpectedly. Try again.",
  "model-removed": "This on-device model is no longer installed. Choose another model.",
  "output-truncated": "The answer of the on-device model was cut off.",
  "queue-full": "The on-device model is busy. Try again in a moment.",
};

/** What may well work a little later. */
const PASSING: ReadonlySet<LocalLlmErrorCode> = new Set([
  "insufficient-memory",
  "timeout",
  "engine-crashed",
  "queue-full",
]);

/**
 * The code decides the kind: "queue-full" is in PASSING and gives "unavailable", "load-failed" is
 * not and gives "provider". A message of the caller's own replaces the sentence but leaves code
 * and kind as they are.
 */
function engineError(code: LocalLlmErrorCode, message = SENTENCES[code]): AiProviderError {
  const kind: AiErrorKind = PASSING.has(code) ? "unavailable" : "provider";
  return new AiProviderError(message, { provider: LOCAL_PROVIDER_ID, code, kind });
}

function refusal(message: string): AiProviderError {
  return new AiProviderError(message, { provider: LOCAL_PROVIDER_ID, kind: "capability" });
}

/** Asks a model that runs on this device. Of a conversation that is too long for it, the oldest turns stay away. */
export async function runOnDeviceModel(request: ClientRequest): Promise<AssistantMessage> {
  const { model, system, messages, tools = [], webResearch, signal } = request;
  signal?.throwIfAborted();
  const { engine, models } = onDeviceState();
  if (!engine) throw engineError("unsupported-model", "On-device models are not available on this device.");
  const entry = models.find(({ id }) => id === model);
  // The model can have gone since it was selected, so whoever holds the selection reads it again
  // before the error arrives.
  if (!entry) {
    refreshModelSelection();
    throw engineError("model-removed");
  }
  if (tools.length > 0) throw refusal("The on-device model cannot use tools.");
  if (webResearch?.enabled) throw refusal("The on-device model cannot search the web.");
  if (hasImageBlocks(messages)) throw refusal("The on-device model cannot read images.");

  const turns = toOnDeviceTurns(messages);
  // Messages without text yield no turn, so a blank newest message leaves an assistant turn at the
  // end, or nothing at all.
  if (turns.at(-1)?.role !== "user") {
    throw engineError("context-too-long", "There is no message to send to the on-device model.");
  }
  const contextTokens = entry.contextTokens || DEFAULT_CONTEXT_TOKENS;
  // One number serves twice: it is kept free when the turns are fitted and is then the engine's
  // output limit, so that the counted input and the answer share the context.
  const reserveTokens = reserveFor(contextTokens, request.maxOutputTokens);
  const fitted = await fitConversationToContext({
    system,
    turns,
    contextTokens,
    reserveTokens,
    // A failed count does not fail the request: the estimate steps in with a token for every three
    // bytes, so seven ASCII letters count as 3.
    countTokens: (texts) => engine.countTokens(model, texts).catch(() => texts.map(estimateTokens)),
  }).catch((error: unknown) => {
    throw error instanceof ConversationFitError ? engineError("context-too-long", error.message) : error;
  });
  // Counting is asynchronous, so a stop may have come meanwhile; this keeps the engine from
  // starting for it.
  signal?.throwIfAborted();
  const text = await generate(engine, request, {
    requestId: crypto.randomUUID(),
    modelId: model,
    priority: "interactive",
    ...(fitted.system !== "" && { system: fitted.system }),
    messages: fitted.turns,
    ...(request.constraint && { constraint: request.constraint }),
    maxOutputTokens: reserveTokens,
  });
  // Reached only after a finished answer, so a failed or cancelled run leaves the time of last use
  // alone.
  onDevicePreferences.recordUse(model);
  return { role: "assistant", content: [{ type: "text", text }] };
}

function reserveFor(contextTokens: number, wanted: number | undefined): number {
  const reserve = outputReserve(contextTokens);
  // With a context of 4096 the reserve is 1024: a wish for 300.7 gives 300, 5000 gives 1024, 0.5
  // is raised to 1, and zero, negative or NaN counts as no wish.
  const cap = wanted !== undefined && Number.isFinite(wanted) && wanted > 0 ? Math.floor(wanted) : reserve;
  return Math.min(reserve, Math.max(1, cap));
}

function generate(
  engine: LocalLlmPort,
  { onDelta, onStatus, signal }: ClientRequest,
  request: Parameters<LocalLlmPort["generate"]>[0],
): Promise<string> {
  return new Promise((resolve, reject) => {
    let answer = "";
    let settled = false;
    let handle: GenerationHandle | null = null;
    // Cancelling only asks the engine to stop. The promise still waits for a "done" or "error"
    // event.
    const cancel = () => handle?.cancel();
    const settle = (end: () => void) => {
      settled = true;
      signal?.removeEventListener("abort", cancel);
      end();
    };
    const hear = (event: GenerateEvent) => {
      if (settled) return;
      if (event.type === "delta") {
        answer += event.text;
        // What comes after a stop is of no use.
        if (!signal?.aborted) onDelta?.(event.text);
      } else if (event.type === "done") settle(() => resolve(answer));
      else if (event.type === "error") settle(() => reject(failureOf(event.code, signal)));
      else onStatus?.(event);
    };
    handle = engine.generate(request, hear);
    // The engine may report the end before `generate` returns. An abort listener added after that
    // would never be removed by `settle`.
    if (settled) return;
    // A signal that is already aborted fires no further event, so a listener would miss it.
    if (signal?.aborted) cancel();
    else signal?.addEventListener("abort", cancel, { once: true });
  });
}

function failureOf(code: LocalLlmErrorCode, signal: AbortSignal | undefined): unknown {
  // An engine can cancel without the user's signal; the reason is then undefined and an AbortError
  // takes its place.
  if (code === "cancelled") return signal?.reason ?? new DOMException(SENTENCES.cancelled, "AbortError");
  if (code === "model-removed" || code === "not-installed") refreshModelSelection();
  return engineError(code);
}
