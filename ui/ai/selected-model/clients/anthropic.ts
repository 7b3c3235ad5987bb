/*
 * Talks to Anthropic's Messages API and turns its answers into the app's own assistant messages.
 * Ordinary requests are streamed: blocks are opened, filled and closed event by event, and text is
 * passed on as it arrives. Requests with web research are read whole, so that source links can be
 * put into the text before anybody hears it. Both ways share one function for posting and one
 * conversion of the conversation, which sends the provider's own record of an earlier answer back
 * in place of a rebuilt one.
 */
import { isPlainObject } from "../../../../shared/json/values";
import type {
  AssistantMessage,
  ChatMessage,
  ContentBlock,
  TextBlock,
  ToolDefinition,
  ToolUseBlock,
} from "../../../records/ai/chat";
import { contentBlocks } from "../messages";
import { citationLink, insertCitations } from "./citations";
import { cutMark, readEvents } from "./events";
import { type ClientRequest, postJson, readWholeAnswer } from "./http";
import { textOrJson, toolInput } from "./tool-calls";

const PROVIDER = "anthropic";
const ENDPOINT = "https://api.anthropic.com/v1/messages";
const API_VERSION = "2023-06-01";
/**
 * Sent with each request, as the API demands a limit. An answer that reaches it stops with
 * "max_tokens", which cutMark turns into isCut.
 */
const MAX_TOKENS = 16_384;
/**
 * Runs on the provider's side, at most five searches in a request. The caller's own tools are
 * listed beside it.
 */
const WEB_SEARCH = {
  type: "web_search_20250305",
  name: "web_search",
  max_uses: 5,
  allowed_callers: ["direct"],
};

export function sendAnthropic(request: ClientRequest): Promise<AssistantMessage> {
  return request.webResearch?.enabled ? sendAnthropicWebResearch(request) : streamAnthropicMessages(request);
}

/**
 * The additions are spread last and replace members of the same name. The `tools` that web
 * research adds therefore have to contain the caller's tools too.
 */
function post(request: ClientRequest, additions: object): Promise<Response> {
  const { apiKey, model, system, messages, tools = [], signal } = request;
  return postJson({
    provider: PROVIDER,
    url: ENDPOINT,
    headers: {
      "x-api-key": apiKey ?? "",
      "anthropic-version": API_VERSION,
      "anthropic-dangerous-direct-browser-access": "true",
    },
    body: {
      model,
      max_tokens: MAX_TOKENS,
      ...(system && { system }),
      messages: toAnthropicMessages(messages),
      ...(tools.length > 0 && { tools: toAnthropicTools(tools) }),
      ...additions,
    },
    apiKey: apiKey ?? "",
    signal,
  });
}

function toAnthropicTools(tools: readonly ToolDefinition[]): readonly object[] {
  // Copies just these three members, so whatever else a definition carries doesn't reach the API.
  return tools.map(({ name, description, input_schema }) => ({ name, description, input_schema }));
}

/**
 * A block still being received. Tool input is gathered as raw JSON text, because a single fragment
 * of it can't be parsed.
 */
type OpenBlock =
  { readonly type: "text"; text: string } | { readonly type: "tool_use"; id: string; name: string; json: string };

async function streamAnthropicMessages(request: ClientRequest): Promise<AssistantMessage> {
  const { onDelta, signal } = request;
  const response = await post(request, { stream: true });
  // Deltas name their block only by index, so open blocks are kept under it until they stop.
  const open = new Map<unknown, OpenBlock>();
  const content: (TextBlock | ToolUseBlock)[] = [];
  // Tool input is converted only here, once its fragments are joined: {"query": and "x"} make
  // sense only together.
  const finish = (block: OpenBlock) => {
    if (block.type === "text") content.push(block);
    else content.push({ type: "tool_use", id: block.id, name: block.name, input: toolInput(block.json) });
  };
  let reason: unknown;
  await readEvents(response, { provider: PROVIDER, signal }, (event) => {
    const { type, index, delta } = event;
    // The stop reason comes in an event about the whole message, apart from the blocks.
    if (type === "message_delta" && isPlainObject(delta)) reason = delta["stop_reason"];
    // Undefined for blocks that openBlock turned down, so their deltas and stops are passed over
    // below.
    const block = open.get(index);
    if (type === "content_block_start") {
      const started = openBlock(event["content_block"]);
      if (started) open.set(index, started);
    } else if (type === "content_block_delta" && block) {
      const text = addDelta(block, delta);
      if (text) onDelta?.(text);
    } else if (type === "content_block_stop" && block) {
      open.delete(index);
      finish(block);
    }
  });
  // A stream may end without closing its blocks. What they hold is kept, in the order in which
  // they were opened.
  for (const block of open.values()) finish(block);
  return { role: "assistant", content, ...cutMark(reason) };
}

/** Thinking and what the provider's own tools do are not part of the answer. */
function openBlock(block: unknown): OpenBlock | null {
  if (!isPlainObject(block)) return null;
  if (block["type"] === "text") return { type: "text", text: "" };
  if (block["type"] !== "tool_use") return null;
  return { type: "tool_use", id: String(block["id"]), name: String(block["name"]), json: "" };
}

/** Gives the new text of the answer, if that is what came. */
function addDelta(block: OpenBlock, delta: unknown): string {
  if (!isPlainObject(delta)) return "";
  const { type, text, partial_json: json } = delta;
  // Delta and block must be of the same kind; a mismatch changes nothing and gives no text.
  if (type === "text_delta" && typeof text === "string" && block.type === "text") {
    block.text += text;
    return text;
  }
  // Tool input is gathered silently: the empty result keeps it away from onDelta.
  if (type === "input_json_delta" && typeof json === "string" && block.type === "tool_use") block.json += json;
  return "";
}

async function sendAnthropicWebResearch(request: ClientRequest): Promise<AssistantMessage> {
  const { tools = [], signal, webResearch, onDelta } = request;
  const response = await post(request, { tools: [WEB_SEARCH, ...toAnthropicTools(tools)] });
  const body = await readWholeAnswer(response, { provider: PROVIDER, maker: "Anthropic", signal });
  const content = Array.isArray(body["content"]) ? body["content"] : [];
  const { text, calls } = collectAnthropicContent(content, webResearch?.citationMode === "inline");
  // The listener gets the whole text in one call, links included, so it equals the text block
  // returned below.
  if (text !== "") onDelta?.(text);
  // An answer that grew too long ends within its last call, whose input is a part that looks like a whole.
  if (body["stop_reason"] === "max_tokens" && content.at(-1)?.type === "tool_use") {
    // The last call keeps its id and name; only its input is replaced, so that a partial one isn't
    // run as if it were complete.
    calls.push({ ...calls.pop()!, input: { __raw: "" } });
  }
  // The untouched blocks, searches and their results among them, go into the metadata.
  // toAnthropicMessages needs them to hand the answer back as it was.
  return {
    role: "assistant",
    content: [...(text === "" ? [] : [{ type: "text", text } as const]), ...calls],
    providerMetadata: { anthropic: { content } },
    ...cutMark(body["stop_reason"]),
  };
}

/**
 * Joins all text blocks into one string and gathers the calls apart, so text comes before calls in
 * the message whatever their order was. Other blocks are left out.
 */
function collectAnthropicContent(content: readonly unknown[], cited: boolean) {
  let text = "";
  const calls: ToolUseBlock[] = [];
  for (const block of content) {
    if (!isPlainObject(block)) continue;
    const { type, id, name, input } = block;
    if (type === "text") {
      const said = typeof block["text"] === "string" ? block["text"] : "";
      text += cited ? insertAnthropicCitations(said, block["citations"]) : said;
    } else if (type === "tool_use" && typeof name === "string") {
      calls.push({ type, id: String(id), name, input: isPlainObject(input) ? input : {} });
    }
  }
  return { text, calls };
}

/** Citations belong to their whole block, so they stand at its end unless one says where. */
export function insertAnthropicCitations(text: string, citations: unknown): string {
  if (text === "" || !Array.isArray(citations)) return text;
  // Sources without a URL are dropped before numbering, so the numbers have no gaps. One source
  // without end_index on "Śnieg fell." is placed at 11, the length of the text, and its link [1]
  // follows the full stop.
  const sources = citations.filter((citation) => typeof citation?.url === "string" && citation.url !== "");
  return insertCitations(
    text,
    sources.map(({ url, end_index: at = text.length }, index) => ({ at, link: citationLink(index + 1, url) })),
  );
}

/** The conversation in the form of the API, which takes no empty texts and no members that it doesn't know. */
export function toAnthropicMessages(messages: readonly ChatMessage[]): readonly object[] {
  // A message left without content is dropped altogether instead of being sent empty.
  return messages.flatMap((message) => {
    const kept = message.role === "assistant" ? message.providerMetadata?.anthropic?.content : undefined;
    const content = kept ?? contentBlocks(message).flatMap(toAnthropicBlock);
    return content.length === 0 ? [] : [{ role: message.role, content }];
  });
}

function toAnthropicBlock(block: ContentBlock): readonly object[] {
  switch (block.type) {
    case "text":
      return block.text.trim() === "" ? [] : [{ type: "text", text: block.text }];
    case "image":
      return [{ type: "image", source: block.source }];
    case "tool_use":
      return [{ type: "tool_use", id: block.id, name: block.name, input: block.input }];
    case "tool_result": {
      const { type, tool_use_id, content, is_error } = block;
      // An answer that isn't text is sent as JSON: the list ["Roses"] goes out as the string
      // '["Roses"]'. The error mark is present only when set.
      return [{ type, tool_use_id, content: textOrJson(content), ...(is_error && { is_error }) }];
    }
  }
}
