/*
 * Runs one named language task on the selected model and returns the raw answer together with its
 * parsed value. A request must pass a row of checks before anything is sent: known task, no
 * private text, a selected model, on-device if demanded, not cancelled, short enough. The task's
 * definition supplies the prompt, limits, output constraint and parser, while the ports let a
 * caller replace the sender and the key lookup. Progress and text pieces reach the caller while
 * the answer is still coming; the parser runs once, on the whole text.
 */
import { hasOwn } from "../../../shared/json/values";
import type { SendModelRequest } from "../../records/ai/chat";
import type { ReadApiKey } from "../../records/ai/providers";
import { readApiKey as readStoredKey } from "../selected-model/keys/api-keys";
import { blocksText } from "../selected-model/messages";
import {
  CONVERSATION_OVERHEAD,
  DEFAULT_CONTEXT_TOKENS,
  estimateTokens,
  MESSAGE_OVERHEAD,
  outputReserve,
} from "../selected-model/on-device/context-fit";
import { onDeviceState } from "../selected-model/on-device/state";
import { getAiModel, getAiProvider } from "../selected-model/provider-registry";
import { sendModelRequest } from "../selected-model/send-model-request";
import { TASKS, type TaskInput, type TaskName, type TaskValues } from "./tasks";

export interface TaskRequest<Name extends TaskName> {
  readonly task: Name;
  readonly input: TaskInput;
  readonly selection: { readonly provider: string; readonly model: string; readonly apiKey?: string | null };
  /** The text must not leave the device. */
  readonly localOnly?: boolean;
  readonly signal?: AbortSignal | undefined;
  /**
   * Gets the raw pieces of the answer, which for these tasks are fragments of JSON, not text ready
   * to show.
   */
  readonly onDelta?: (text: string) => void;
  readonly onProgress?: (progress: { readonly phase: "queued" | "loading" | "generating" }) => void;
}

export interface TaskPorts {
  readonly send?: SendModelRequest;
  readonly readApiKey?: ReadApiKey;
}

/**
 * `text` is the answer as the model wrote it, and `value` is what the task's parser made of it.
 */
export interface TaskResult<Name extends TaskName> {
  readonly text: string;
  readonly value: TaskValues[Name];
}

export type RunModelTask = <Name extends TaskName>(
  request: TaskRequest<Name>,
  ports?: TaskPorts,
) => Promise<TaskResult<Name>>;

export class ModelTaskError extends Error {
  override readonly name = "ModelTaskError";

  constructor(
    readonly code: "unknown" | "private" | "missing" | "local-only" | "too-long",
    message: string,
    /** How many tokens the text may take, when it takes too many. */
    readonly budget?: number,
  ) {
    super(message);
  }
}

/** Puts a short question about language to a model and reads its answer. Nothing of a private note is ever sent. */
export const runModelTask: RunModelTask = async (request, ports = {}) => {
  const { task: name, input, selection, localOnly = false, signal, onDelta, onProgress } = request;
  // Only own keys of TASKS count, so an inherited name such as "toString" is refused as well.
  if (!hasOwn(TASKS, name)) throw new ModelTaskError("unknown", `Unknown task: ${name}`);
  const task = TASKS[name];
  if (input.private) throw new ModelTaskError("private", "Texts of private notes are not given to a model.");
  const { provider: providerId, model } = selection;
  if (!providerId || !model) throw new ModelTaskError("missing", "No model is selected for this task.");
  const provider = getAiProvider(providerId);
  // An unregistered provider yields undefined here and counts as not local, so a local-only
  // request to it is refused.
  if (localOnly && !provider?.isLocal) {
    const message = "This request must stay on the device, and the selected model is not on-device.";
    throw new ModelTaskError("local-only", message);
  }
  signal?.throwIfAborted();

  const prompt = task.buildPrompt(input);
  // The on-device budget depends on the model's context size; elsewhere the task's own limit
  // holds.
  const budget = provider?.isLocal ? onDeviceBudget(model, task) : task.maxInputTokens;
  if (estimateTokens(task.system) + estimateTokens(prompt) > budget) {
    throw new ModelTaskError("too-long", "This text is too long for the model. Select a shorter passage.", budget);
  }
  const { send = sendModelRequest, readApiKey = readStoredKey } = ports;
  let isAnswering = false;
  // A key given with the selection wins. Without one, an on-device provider gets null and the key
  // store isn't asked.
  const message = await send({
    provider: providerId,
    model,
    apiKey: selection.apiKey ?? (provider?.isLocal ? null : readApiKey(providerId)),
    system: task.system,
    messages: [{ role: "user", content: prompt }],
    ...(getAiModel(providerId, model)?.supportsConstrainedOutput && { constraint: task.constraint }),
    maxOutputTokens: task.maxOutputTokens,
    onStatus: ({ type }) => onProgress?.({ phase: type }),
    onDelta(text) {
      // The flag is set after this test, so "generating" is reported once, ahead of the first
      // piece.
      if (!isAnswering) onProgress?.({ phase: "generating" });
      isAnswering = true;
      onDelta?.(text);
    },
    ...(signal && { signal }),
  });
  const text = blocksText(message.content);
  return { text, value: task.parse(text, input) };
};

/** What the on-device client would leave for a prompt of one system text and one message. */
function onDeviceBudget(model: string, task: { maxInputTokens: number; maxOutputTokens: number }): number {
  const entry = onDeviceState().models.find(({ id }) => id === model);
  const context = entry?.contextTokens || DEFAULT_CONTEXT_TOKENS;
  // Short tasks needn't hold back the full output reserve: no more is kept free than the task may
  // write.
  const reserve = Math.min(outputReserve(context), task.maxOutputTokens);
  const room = context - reserve - CONVERSATION_OVERHEAD - 2 * MESSAGE_OVERHEAD;
  // A room of 1500 under a task limit of 2000 gives 1500. A context too small for its overheads
  // makes the room negative, which becomes 0, so the length check refuses the prompt.
  return Math.max(0, Math.min(task.maxInputTokens, room));
}
