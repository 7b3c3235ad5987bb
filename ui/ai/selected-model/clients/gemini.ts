/*
 * Sends conversations to Gemini, either streamed or, for web research, as one whole answer, and
 * turns what comes back into an assistant message. Both ways share the building of the request.
 * The parts that Gemini sent can be kept in providerMetadata, and toGeminiContents then returns
 * those on the next turn in place of the message's own blocks. Calls without an id get one with
 * the function's name inside, which is read out again when the result of the call is sent.
 */
import { isPlainObject } from "../../../../shared/json/values";
import type { AssistantMessage, ChatMessage, ContentBlock, ToolDefinition } from "../../../records/ai/chat";
import { contentBlocks } from "../messages";
import { type Citation, citationLink, insertCitations } from "./citations";
import { cutMark, readEvents } from "./events";
import { toGeminiSchema } from "./gemini-schema";
import { type ClientRequest, postJson, readWholeAnswer } from "./http";
import { textOrJson } from "./tool-calls";

const PROVIDER = "gemini";
const MODELS_ENDPOINT = "https://generativelanguage.googleapis.com/v1beta/models";

export function sendGemini(request: ClientRequest): Promise<AssistantMessage> {
  return request.webResearch?.enabled ? sendGeminiWebResearch(request) : streamGeminiContent(request);
}

/**
 * The model's name is encoded so that a slash in it can't alter the path. The key is passed on
 * twice: in the header, and by itself so that postJson can blot it out of an error message.
 */
function post(request: ClientRequest, method: string, additions: object): Promise<Response> {
  const { apiKey, model, system, messages, signal } = request;
  return postJson({
    provider: PROVIDER,
    url: `${MODELS_ENDPOINT}/${encodeURIComponent(model)}:${method}`,
    headers: { "x-goog-api-key": apiKey ?? "" },
    body: {
      contents: toGeminiContents(messages),
      ...(system && { systemInstruction: { parts: [{ text: system }] } }),
      ...additions,
    },
    apiKey: apiKey ?? "",
    signal,
  });
}

/**
 * All functions go into a single entry. Without tools the list is empty, and the streaming caller
 * then leaves the field out.
 */
function toGeminiTools(tools: readonly ToolDefinition[]): readonly object[] {
  if (tools.length === 0) return [];
  const functionDeclarations = tools.map(({ name, description, input_schema }) => {
    const parameters = toGeminiSchema(input_schema);
    // An object without properties is refused; a function without parameters is not.
    const isEmpty = Object.keys(parameters["properties"] ?? {}).length === 0;
    return { name, description, ...(!isEmpty && { parameters }) };
  });
  return [{ functionDeclarations }];
}

interface FunctionCall {
  readonly name: string;
  readonly args: Readonly<Record<string, unknown>>;
  readonly id?: string;
}

/**
 * Unlike FunctionCall, its fields can be written to, because text is appended to the last part
 * while an answer streams in.
 */
interface RawPart {
  text?: string;
  functionCall?: FunctionCall;
  thoughtSignature?: unknown;
}

async function streamGeminiContent(request: ClientRequest): Promise<AssistantMessage> {
  const { tools = [], onDelta, signal } = request;
  const declared = toGeminiTools(tools);
  const response = await post(request, "streamGenerateContent?alt=sse", declared.length > 0 ? { tools: declared } : {});
  let text = "";
  let role = "model";
  const calls: FunctionCall[] = [];
  const parts: RawPart[] = [];
  let reason: unknown;
  await readEvents(response, { provider: PROVIDER, signal }, ({ candidates }) => {
    const [candidate] = Array.isArray(candidates) ? candidates : [];
    const content: unknown = candidate?.content;
    // Read before the check of the content, since a closing event may bring a reason and no
    // content. A later event without a reason keeps the earlier one.
    reason = candidate?.finishReason ?? reason;
    if (!isPlainObject(content)) return;
    if (typeof content["role"] === "string" && content["role"] !== "") role = content["role"];
    for (const part of Array.isArray(content["parts"]) ? content["parts"].filter(isPlainObject) : []) {
      const { text: said, thoughtSignature } = part;
      const signature = thoughtSignature === undefined ? {} : { thoughtSignature };
      const call = readCall(part["functionCall"]);
      if (typeof said === "string" && said !== "") {
        text += said;
        onDelta?.(said);
        const last = parts.at(-1);
        // Text is joined to the last part when that is text too and neither is signed: "a" and "b"
        // become "ab", but a signed "c" gets its own part. Merging it would attach the signature
        // to text that it didn't come with.
        if (last?.text !== undefined && !last.thoughtSignature && !thoughtSignature) last.text += said;
        else parts.push({ text: said, ...signature });
      } else if (call) {
        calls.push(call);
        parts.push({ functionCall: call, ...signature });
      }
    }
  });
  // The blocks put all the text before the calls, even where they alternated in the stream; the
  // kept parts preserve the order in which they came.
  return {
    role: "assistant",
    content: geminiBlocks(text, calls),
    // The signatures of its calls are what the model recognises its own thinking by.
    ...(calls.length > 0 && { providerMetadata: { gemini: { content: { role, parts } } } }),
    ...cutMark(reason),
  };
}

async function sendGeminiWebResearch(request: ClientRequest): Promise<AssistantMessage> {
  const { tools = [], webResearch, onDelta, signal } = request;
  const response = await post(request, "generateContent", {
    tools: [...toGeminiTools(tools), { googleSearch: {} }],
    toolConfig: { includeServerSideToolInvocations: true },
  });
  const body = await readWholeAnswer(response, { provider: PROVIDER, maker: "Gemini", signal });
  const candidate: unknown = Array.isArray(body["candidates"]) ? body["candidates"][0] : undefined;
  // An answer without a candidate doesn't fail here: it ends as a message with no text and no
  // calls.
  const { content: given, groundingMetadata, finishReason } = isPlainObject(candidate) ? candidate : {};
  const content = isPlainObject(given) ? given : { role: "model", parts: [] };
  const { texts, calls } = collectGeminiParts(content["parts"]);
  const cited = webResearch?.citationMode === "inline";
  const text = cited ? insertGroundingCitations(texts, groundingMetadata) : texts.join("");
  // The text is reported once and in full, with its links already in it, as nothing was streamed
  // before.
  if (text !== "") onDelta?.(text);
  // The content is kept even when there are no calls, and as Gemini gave it, so the inserted links
  // don't go back to the model.
  return {
    role: "assistant",
    content: geminiBlocks(text, calls),
    providerMetadata: { gemini: { content, ...(groundingMetadata !== undefined && { groundingMetadata }) } },
    ...cutMark(finishReason),
  };
}

function collectGeminiParts(parts: unknown) {
  const list = Array.isArray(parts) ? parts : [];
  return {
    /** One for each part, as citations count from the beginning of theirs. */
    texts: list.map((part) => (typeof part?.text === "string" ? (part.text as string) : "")),
    calls: list.flatMap((part) => readCall(part?.functionCall) ?? []),
  };
}

/**
 * Null means that there is no usable call, and callers skip it. Args that are no object become an
 * empty one. An empty id is left out, so that geminiBlocks makes one up.
 */
function readCall(call: unknown): FunctionCall | null {
  if (!isPlainObject(call) || typeof call["name"] !== "string") return null;
  const { name, args, id } = call;
  return { name, args: isPlainObject(args) ? args : {}, ...(typeof id === "string" && id !== "" && { id }) };
}

/**
 * Made-up ids are random, so a second run over the same calls gives different ones. It must run
 * once per answer for results to find their calls.
 */
function geminiBlocks(text: string, calls: readonly FunctionCall[]): AssistantMessage["content"] {
  return [
    ...(text === "" ? [] : [{ type: "text", text } as const]),
    ...calls.map(
      ({ id, name, args }) => ({ type: "tool_use", id: id ?? syntheticId(name), name, input: args }) as const,
    ),
  ];
}

/**
 * Stands for a call that came without an id. The function's name is in it, and it is unique, since a conversation may
 * go on with a provider that needs that.
 */
const SYNTHETIC_ID = /^gemini-[0-9a-z]{8}-(.+)$/s;

function syntheticId(name: string): string {
  // Each byte yields exactly one character, as SYNTHETIC_ID expects eight: 75 % 36 is 3 and gives
  // "3", 46 % 36 is 10 and gives "a".
  const unique = Array.from(crypto.getRandomValues(new Uint8Array(8)), (byte) => (byte % 36).toString(36)).join("");
  return `gemini-${unique}-${name}`;
}

/** Links the sources after the passages that they support. The places count bytes within one part of the answer. */
export function insertGroundingCitations(texts: readonly string[], metadata: unknown): string {
  const text = texts.join("");
  const { groundingSupports: supports, groundingChunks: chunks } = isPlainObject(metadata) ? metadata : {};
  if (text === "" || !Array.isArray(supports) || !Array.isArray(chunks)) return text;
  const citations = supports.flatMap((support): readonly Citation[] => {
    // A support that names no part refers to the first one.
    const { endIndex, partIndex = 0 } = support?.segment ?? {};
    const part = texts[partIndex];
    const end = part === undefined ? null : unitsInBytes(part, endIndex);
    if (end === null) return [];
    const indices: readonly number[] = support.groundingChunkIndices ?? [];
    // Indices count from 0 and labels from 1. A chunk without an address is skipped, and its
    // number stays unused.
    const links = indices.flatMap((index) => {
      const uri = chunks[index]?.web?.uri;
      return typeof uri === "string" && uri !== "" ? [citationLink(index + 1, uri)] : [];
    });
    // Moves the place from its part to the joined text. With the parts "Ań " and "Śnieżyca.", byte
    // 8 of part 1 is 6 units into it, and the 3 units before it make 9.
    const at = texts.slice(0, partIndex).join("").length + end;
    return links.length === 0 ? [] : [{ at, link: links.join(", ") }];
  });
  return insertCitations(text, citations);
}

/** How many units of a text its first `length` bytes hold in UTF-8, or null when it has fewer. */
function unitsInBytes(text: string, length: unknown): number | null {
  if (!Number.isInteger(length) || (length as number) < 0) return null;
  // Decoding as a stream holds back an unfinished character where it would otherwise yield a
  // replacement character. Six bytes of "Śnieżyca." end inside "ż", so "Śnie" remains and the
  // result is 4.
  const bytes = new TextEncoder().encode(text);
  if ((length as number) > bytes.length) return null;
  // A place inside a character counts as the one before it.
  return new TextDecoder().decode(bytes.subarray(0, length as number), { stream: true }).length;
}

export function toGeminiContents(messages: readonly ChatMessage[]): readonly object[] {
  return messages.map((message) => {
    const kept = message.role === "assistant" ? message.providerMetadata?.gemini?.content : undefined;
    // Kept parts go back unchanged, signatures included; rebuilding them from the blocks would
    // lose those.
    if (Array.isArray(kept?.parts)) return { role: kept.role || "model", parts: kept.parts };
    // A message must not end up without parts, so one whose blocks yield nothing gets a single
    // empty text.
    const parts = contentBlocks(message).flatMap(toGeminiPart);
    return { role: message.role === "assistant" ? "model" : "user", parts: parts.length > 0 ? parts : [{ text: "" }] };
  });
}

function toGeminiPart(block: ContentBlock): readonly object[] {
  switch (block.type) {
    case "text":
      return block.text === "" ? [] : [{ text: block.text }];
    case "image":
      return [{ inlineData: { mimeType: block.source.media_type, data: block.source.data } }];
    case "tool_use":
      return [{ functionCall: { name: block.name, args: block.input ?? {} } }];
    case "tool_result": {
      const { tool_use_id: id, name, content, is_error } = block;
      // "gemini-0a1b2c3d-find" gives "find". The name on the block comes first, then this one,
      // then the id. A made-up id isn't sent, as Gemini never issued it.
      const called = SYNTHETIC_ID.exec(id ?? "")?.[1];
      return [
        {
          functionResponse: {
            name: name || called || id || "tool",
            response: { [is_error ? "error" : "result"]: textOrJson(content) },
            ...(id && !called && { id }),
          },
        },
      ];
    }
  }
}
