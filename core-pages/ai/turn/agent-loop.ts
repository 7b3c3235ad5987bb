import { messageOf } from "../../../shared/error-message";
import { AiActionRecord, createActionId } from "../../../ui/ai/assistant/action-record";
import type {
  AssistantTool,
  AssistantToolContext,
  ToolCallEvent,
  ToolPreparation,
} from "../../../ui/ai/assistant/contracts";
import { joinToolAnswer } from "../../../ui/ai/assistant/withhold-notes";
import { blocksText } from "../../../ui/ai/selected-model";
import type {
  ChatMessage,
  EngineStatus,
  SendModelRequest,
  ToolResultBlock,
  ToolUseBlock,
  WebResearchOptions,
} from "../../../ui/records/ai/chat";

/** Stops a model that goes round in circles. */
const MAX_REQUESTS = 40;

export const DECLINED = "The user declined this. Nothing was changed.";
/** A model that isn't told why writes the same long text again, and pays for each try. */
const BROKEN_INPUT =
  "The input was no valid JSON, so nothing was done. If it was long, it was cut off at the most that you can write at " +
  "once: then don't repeat it, but change only parts of the text, or tell the user that it is too long.";
const INTERRUPTED = "Interrupted. Look whether this was done before you do it again.";
const STOPPED = "Stopped by the user before it ran. Nothing was changed.";

export interface AgentLoopRequest {
  readonly provider: string;
  readonly model: string;
  readonly apiKey: string | null;
  readonly system: string;
  /** Ends with the user's new message. */
  readonly messages: readonly ChatMessage[];
  readonly tools: readonly AssistantTool[];
  readonly webResearch: WebResearchOptions;
  readonly toolContext: AssistantToolContext;
  readonly signal: AbortSignal;
  readonly send: SendModelRequest;
  onDelta(text: string): void;
  onStatus(status: EngineStatus): void;
  onToolEvent(event: ToolCallEvent): void;
  /** A message of the model is complete. */
  onAssistantMessage(): void;
  /**
   * Gets the conversation whenever it can be gone on with, so that nothing is lost if the turn ends early. `isPartial`:
   * it ends with an answer that broke off.
   */
  onHistory?(history: readonly ChatMessage[], isPartial: boolean): void;
}

/** The model wanted to go on for longer than one turn may take. */
export class TurnLimitError extends Error {
  override readonly name = "TurnLimitError";

  constructor() {
    super(`Stopped after ${MAX_REQUESTS} steps. Ask to go on if there is more to do.`);
  }
}

/** The provider ended the answer before the model was done. What was said is in the conversation. */
export class CutAnswerError extends Error {
  override readonly name = "CutAnswerError";

  constructor() {
    super("The answer was cut off here. Ask the model to go on.");
  }
}

/** The model ended its turn without a word. */
export class EmptyAnswerError extends Error {
  override readonly name = "EmptyAnswerError";

  constructor() {
    super("The model gave no answer.");
  }
}

/**
 * Lets a model answer, with as many calls of tools as it wants in between, and gives the conversation with all of that.
 * Fails with what the provider's client fails with, or with an abort error.
 */
export async function runAgentLoop(request: AgentLoopRequest): Promise<readonly ChatMessage[]> {
  const { signal, tools, send, toolContext } = request;
  const action = new AiActionRecord(createActionId());
  const context: AssistantToolContext = {
    ...toolContext,
    actionId: action.actionId,
    actionTracker: action,
    signal,
  };
  let history = request.messages;
  for (let requests = 0; requests < MAX_REQUESTS; requests += 1) {
    signal.throwIfAborted();
    const answer = await ask(request, history, send);
    const calls = answer.content.filter((block): block is ToolUseBlock => block.type === "tool_use");
    if (calls.length === 0 && blocksText(answer.content).trim() === "") throw new EmptyAnswerError();
    history = [...history, answer];
    request.onAssistantMessage();
    if (calls.length === 0) {
      request.onHistory?.(history, false);
      if (answer.isCut) throw new CutAnswerError();
      return history;
    }
    const results: ToolResultBlock[] = [];
    for (const [index, call] of calls.entries()) {
      // The window may close now. Whoever goes on later must not do again what has been done.
      const open = calls.slice(index).map((each) => resultOf(each, INTERRUPTED));
      request.onHistory?.([...history, { role: "user", content: [...results, ...open] }], false);
      results.push(await runToolCall(call, tools, context, request.onToolEvent));
    }
    // Each call has its result, also after a stop: providers refuse a conversation in which one is missing.
    history = [...history, { role: "user", content: results }];
    request.onHistory?.(history, false);
  }
  throw new TurnLimitError();
}

async function ask(request: AgentLoopRequest, history: readonly ChatMessage[], send: SendModelRequest) {
  const { provider, model, apiKey, system, tools, webResearch, signal, onStatus } = request;
  let said = "";
  try {
    return await send({
      provider,
      model,
      apiKey,
      system,
      messages: history,
      tools: tools.map(({ name, description, input_schema }) => ({ name, description, input_schema })),
      webResearch,
      signal,
      onStatus,
      onDelta(text) {
        said += text;
        request.onDelta(text);
      },
    });
  } catch (error) {
    if (said.trim() !== "") {
      const broken: ChatMessage = { role: "assistant", content: [{ type: "text", text: said }] };
      request.onHistory?.([...history, broken], true);
    }
    throw error;
  }
}

async function runToolCall(
  call: ToolUseBlock,
  tools: readonly AssistantTool[],
  context: AssistantToolContext,
  tell: (event: ToolCallEvent) => void,
): Promise<ToolResultBlock> {
  const { id, name, input } = call;
  const { signal, confirm } = context;
  const answer = (content: string, more?: Partial<ToolResultBlock>) => resultOf(call, content, more);
  const fail = (error: string) => {
    tell({ kind: "error", id, error });
    return answer(error);
  };
  const tool = tools.find((known) => known.name === name);
  tell({ kind: "start", id, name, input, isWrite: tool?.isWrite === true });
  if (signal?.aborted) return fail(STOPPED);
  if (!tool) return fail(`There is no tool "${name}".`);
  if (Object.hasOwn(input, "__raw")) return fail(BROKEN_INPUT);

  let preparation: ToolPreparation | undefined;
  try {
    if (tool.prepare) {
      tell({ kind: "validating", id });
      preparation = await tool.prepare(input, context);
    }
    if (tool.isWrite && confirm && !preparation?.skipConfirmation) {
      tell({ kind: "awaiting-confirm", id });
      const approved = await confirm({
        toolName: name,
        input,
        preview: preparation?.review,
        plan: preparation?.plan,
        ...(preparation?.noteId !== undefined && { noteId: preparation.noteId }),
        ...(preparation?.bringsPictures && { bringsPictures: true }),
        ...(preparation?.folders && { folders: preparation.folders }),
        ...(signal && { signal }),
      });
      if (!approved && !signal?.aborted) {
        preparation?.cancel?.();
        tell({ kind: "declined", id });
        return answer(DECLINED);
      }
    }
    if (signal?.aborted) {
      preparation?.cancel?.();
      return fail(STOPPED);
    }
    tell({ kind: "running", id });
    const progress = { ...context, onProgress: (text: string) => tell({ kind: "running", id, progress: text }) };
    const told = joinToolAnswer(await tool.execute(input, progress, preparation));
    // The model may know a note by the path that it had before it got an id. Nobody would find it by that after a move.
    const lastingId = (noteId: string) => context.data.getMetaById(noteId)?.id ?? noteId;
    const notes = told.notes.map((lines) => ({ ...lines, ids: lines.ids.map(lastingId) }));
    const result = told.content + (await keepRecord(tool, context));
    tell({ kind: "ok", id, result });
    return answer(result, { ...(tool.isWrite && { isWrite: true }), ...(notes.length > 0 && { notes }) });
  } catch (error) {
    preparation?.cancel?.();
    return fail(messageOf(error) + (await keepRecord(tool, context)));
  }
}

function resultOf(
  { id, name }: ToolUseBlock,
  content: string,
  more: Partial<ToolResultBlock> = { is_error: true },
): ToolResultBlock {
  return { type: "tool_result", tool_use_id: id, name, content, ...more };
}

/** After each write, not at the end of the turn: what a crash cuts short can be undone, too. Gives what to tell. */
async function keepRecord({ isWrite }: AssistantTool, { data, actionTracker }: AssistantToolContext): Promise<string> {
  if (!isWrite || !actionTracker?.hasWrites) return "";
  try {
    await data.saveAiAction(actionTracker.toJSON());
    return "";
  } catch (error) {
    return `\nThe action history could not be written, so this can only be undone in the notes' own History. ${messageOf(error)}`;
  }
}
