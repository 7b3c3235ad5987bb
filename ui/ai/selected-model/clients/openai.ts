/*
 * Speaks to OpenAI over two endpoints: streamed chat completions for ordinary requests, and the
 * Responses API, read as a whole, for web research. Each has its own converter for the
 * conversation, and both start from partsOf, which sorts a message's blocks by kind. The raw
 * output of a Responses answer is kept in providerMetadata and handed back by
 * toOpenAiResponsesInput, while toOpenAiChatMessages works from the blocks alone. Calls from
 * either endpoint end in toolCallsToBlocks, which parses their arguments.
 */
import { isPlainObject } from "../../../../shared/json/values";
import type {
  AssistantMessage,
  ChatMessage,
  ImageBlock,
  ToolDefinition,
  ToolResultBlock,
  ToolUseBlock,
} from "../../../records/ai/chat";
import { blocksText, contentBlocks } from "../messages";
import { citationLink, insertCitations } from "./citations";
import { cutMark, readEvents } from "./events";
import { type ClientRequest, postJson, readWholeAnswer } from "./http";
import { type ToolCall, textOrJson, toolCallsToBlocks } from "./tool-calls";

const PROVIDER = "openai";
const CHAT_ENDPOINT = "https://api.openai.com/v1/chat/completions";
const RESPONSES_ENDPOINT = "https://api.openai.com/v1/responses";

/**
 * The key is also passed by itself, so that postJson can replace it wherever an error message
 * repeats it.
 */
function post({ apiKey, signal }: ClientRequest, url: string, body: object): Promise<Response> {
  const headers = { authorization: `Bearer ${apiKey}` };
  return postJson({ provider: PROVIDER, url, headers, body, apiKey: apiKey ?? "", signal });
}

export async function sendOpenAi(request: ClientRequest): Promise<AssistantMessage> {
  if (request.webResearch?.enabled) return sendOpenAiResponses(request);
  const { model, system, messages, tools = [], onDelta, signal } = request;
  const response = await post(request, CHAT_ENDPOINT, {
    model,
    stream: true,
    messages: [...(system ? [{ role: "system", content: system }] : []), ...toOpenAiChatMessages(messages)],
    ...(tools.length > 0 && {
      tools: tools.map((tool) => ({ type: "function", function: functionOf(tool) })),
      tool_choice: "auto",
    }),
  });
  let text = "";
  // Calls by the index that the stream gives them. Their fragments may alternate, so the index is
  // what ties a fragment to its call.
  const calls = new Map<number, { id: string; name: string; arguments: string }>();
  let reason: unknown;
  await readEvents(response, { provider: PROVIDER, signal }, ({ choices }) => {
    const [choice] = Array.isArray(choices) ? choices : [];
    const delta: unknown = choice?.delta;
    // Taken before the delta is checked, and kept when later events carry no reason.
    reason = choice?.finish_reason ?? reason;
    if (!isPlainObject(delta)) return;
    const { content, tool_calls: fragments } = delta;
    if (typeof content === "string" && content !== "") {
      text += content;
      onDelta?.(content);
    }
    if (!Array.isArray(fragments)) return;
    for (const { index = 0, id, function: called } of fragments.filter(isPlainObject) as ToolCallFragment[]) {
      // The entry is stored first and then changed in place. An id or name replaces the earlier
      // one, whereas arguments are appended: '{"x":' followed by "1}" gives '{"x":1}', which is
      // parsed after the stream has ended.
      const call = calls.get(index) ?? { id: "", name: "", arguments: "" };
      calls.set(index, call);
      if (id) call.id = id;
      if (called?.name) call.name = called.name;
      call.arguments += called?.arguments ?? "";
    }
  });
  // A Map keeps the order of insertion, so calls that arrived as index 2 and then 0 have to be
  // sorted.
  const inOrder = [...calls].sort(([a], [b]) => a - b).map(([, call]) => call);
  // Counts places after sorting, not stream indices: a call with index 2 that stands second
  // becomes oai_1. Results need some id to refer to.
  const named = inOrder.map((call, index) => ({ ...call, id: call.id || `oai_${index}` }));
  return { role: "assistant", content: toolCallsToBlocks(text, named), ...cutMark(reason) };
}

/**
 * Everything is optional because a later fragment may carry nothing but more arguments. The cast
 * to this type checks no field.
 */
interface ToolCallFragment {
  readonly index?: number;
  readonly id?: string;
  readonly function?: { readonly name?: string; readonly arguments?: string };
}

function functionOf({ name, description, input_schema }: ToolDefinition) {
  return { name, description, parameters: input_schema };
}

async function sendOpenAiResponses(request: ClientRequest): Promise<AssistantMessage> {
  const { model, system, messages, tools = [], webResearch, onDelta, signal } = request;
  const response = await post(request, RESPONSES_ENDPOINT, {
    model,
    ...(system && { instructions: system }),
    input: toOpenAiResponsesInput(messages),
    // Without "strict", a schema that isn't written for it is taken as it is.
    tools: [{ type: "web_search" }, ...tools.map((tool) => ({ type: "function", ...functionOf(tool), strict: false }))],
    store: false,
    // What isn't stored there can only be handed back by its content.
    include: ["reasoning.encrypted_content"],
  });
  const body = await readWholeAnswer(response, { provider: PROVIDER, maker: "OpenAI", signal });
  const output = Array.isArray(body["output"]) ? body["output"] : [];
  const collected = collectResponsesOutput(output, webResearch?.citationMode === "inline");
  // The summary text is a fallback for when the output items yielded none, and it gets no links.
  const text = collected.text || (typeof body["output_text"] === "string" ? body["output_text"] : "");
  if (text !== "") onDelta?.(text);
  // The whole output is kept, items of reasoning included, because nothing is stored at the
  // provider and the next request has to bring it along.
  return {
    role: "assistant",
    content: toolCallsToBlocks(text, collected.calls),
    providerMetadata: { openai: { output } },
    ...(body["status"] === "incomplete" && cutMark("incomplete")),
  };
}

function collectResponsesOutput(output: readonly unknown[], cited: boolean) {
  let text = "";
  const calls: ToolCall[] = [];
  for (const item of output) {
    if (!isPlainObject(item)) continue;
    const { type, content, name, call_id, id } = item;
    if (type === "message" && Array.isArray(content)) {
      for (const part of content) {
        if (part?.type !== "output_text" || typeof part.text !== "string") continue;
        // Places count from the start of their own part, so links go in before the parts are
        // joined. Their numbers therefore begin at 1 again in each part.
        text += cited ? insertUrlCitations(part.text, part.annotations) : part.text;
      }
    } else if (type === "function_call" && typeof name === "string") {
      const given = item["arguments"];
      // The call_id comes first because a function_call_output refers to its call by that; the
      // item's id is the substitute.
      calls.push({ id: String(call_id ?? id), name, arguments: typeof given === "string" ? given : "" });
    }
  }
  return { text, calls };
}

/** The places of these citations count whole characters, of which some take two units of a text. */
export function insertUrlCitations(text: string, annotations: unknown): string {
  if (!Array.isArray(annotations)) return text;
  // Filtering comes before numbering, so annotations of other types leave no gaps among the
  // labels.
  const sources = annotations.filter(
    ({ type, url }) => type === "url_citation" && typeof url === "string" && url !== "",
  );
  // Spreading splits by whole characters, where indexing would count units. In "🌱 ab cd", place 4
  // follows "ab", and the characters before it take 5 units. A place out of range becomes -1,
  // which stands for no place at all.
  const characters = [...text];
  const unitsBefore = (at: unknown) =>
    Number.isInteger(at) && (at as number) >= 0 && (at as number) <= characters.length
      ? characters.slice(0, at as number).join("").length
      : -1;
  return insertCitations(
    text,
    sources.map(({ url, end_index }, index) => ({ at: unitsBefore(end_index), link: citationLink(index + 1, url) })),
  );
}

const dataUrl = ({ source }: ImageBlock) => `data:${source.media_type};base64,${source.data}`;

/**
 * The order between blocks of different kinds is lost here. The blocks are returned as well, so
 * that a caller can tell a message with no blocks from one with an empty text.
 */
function partsOf(message: ChatMessage) {
  const blocks = contentBlocks(message);
  return {
    blocks,
    text: blocksText(blocks),
    images: blocks.filter((block): block is ImageBlock => block.type === "image"),
    calls: blocks.filter((block): block is ToolUseBlock => block.type === "tool_use"),
    results: blocks.filter((block): block is ToolResultBlock => block.type === "tool_result"),
  };
}

/**
 * One message may become several, since each tool result is a message of its own here.
 */
export function toOpenAiChatMessages(messages: readonly ChatMessage[]): readonly object[] {
  return messages.flatMap((message): readonly object[] => {
    const { text, images, calls, results } = partsOf(message);
    if (message.role === "assistant") {
      // The arguments travel as a JSON string, not as an object; a missing input becomes "{}".
      const toolCalls = calls.map(({ id, name, input }) => ({
        id,
        type: "function",
        function: { name, arguments: JSON.stringify(input ?? {}) },
      }));
      // An empty text turns into null, so a turn that consists of calls alone has no content
      // beside them.
      return [{ role: "assistant", content: text || null, ...(calls.length > 0 && { tool_calls: toolCalls }) }];
    }
    if (message.role !== "user") return [{ role: message.role, content: text }];
    const answers = results.map(({ tool_use_id, content }) => ({
      role: "tool",
      tool_call_id: tool_use_id,
      content: textOrJson(content),
    }));
    if (images.length > 0) {
      const shown = images.map((image) => ({ type: "image_url", image_url: { url: dataUrl(image) } }));
      return [{ role: "user", content: [...(text ? [{ type: "text", text }] : []), ...shown] }, ...answers];
    }
    // A message that merely carries results adds no empty user turn. One with neither text nor
    // results still yields an empty turn and doesn't disappear.
    const asksNothing = text === "" && answers.length > 0;
    return [...(asksNothing ? [] : [{ role: "user", content: text }]), ...answers];
  });
}

export function toOpenAiResponsesInput(messages: readonly ChatMessage[]): readonly unknown[] {
  return messages.flatMap((message): readonly unknown[] => {
    const { blocks, text, images, calls, results } = partsOf(message);
    const { role } = message;
    if (role === "assistant") {
      const kept = message.providerMetadata?.openai?.output;
      // The kept items stand in for the whole message. Adding the blocks as well would repeat its
      // text and calls.
      if (Array.isArray(kept)) return kept;
      const called = calls.map(({ id, name, input }) => ({
        type: "function_call",
        call_id: id,
        name,
        arguments: JSON.stringify(input ?? {}),
      }));
      // Calls are items beside the message, not inside it, so an empty text next to a call is left
      // out: the turn becomes a single function_call. A message without any blocks still gives an
      // empty one.
      return [...(text !== "" || blocks.length === 0 ? [{ role, content: text }] : []), ...called];
    }
    if (role !== "user") return [{ role, content: text }];
    const answers = results.map(({ tool_use_id, content }) => ({
      type: "function_call_output",
      call_id: tool_use_id,
      output: textOrJson(content),
    }));
    if (images.length > 0) {
      const shown = images.map((image) => ({ type: "input_image", image_url: dataUrl(image) }));
      return [{ role, content: [...(text ? [{ type: "input_text", text }] : []), ...shown] }, ...answers];
    }
    // The test here is for blocks, not for answers as in the chat format, so a user message whose
    // sole block is an empty text yields no item.
    return [...(text !== "" || blocks.length === 0 ? [{ role, content: text }] : []), ...answers];
  });
}
