/*
 * Translates between one common form of question and reply and the JSON of three model APIs. Each
 * maker reads a request body into the common form and puts the same list of steps into its own
 * words, as a stream, as a whole answer or as a refusal. The streams draw their steps from one
 * shared generator, which also makes the pauses, so order and timing are alike for all three. An
 * error step ends a stream, and what follows it is not sent.
 */
import { setTimeout as pause } from "node:timers/promises";
import type { AskedModel, Reply, Step } from "./replies";

/** Says each maker's words: how a question reads, and how an answer, a refusal and a broken answer look. */
export interface Maker {
  /**
   * The path counts as well: one maker chooses between two request formats by it, and another
   * finds the model's name there.
   */
  read(path: string, body: Json): AskedModel;
  /** The events of a streamed answer. */
  stream(reply: Reply): AsyncIterable<object | "stall">;
  /**
   * The question comes along because one maker adds a search and citations only if web search was
   * among the tools asked for.
   */
  whole(reply: Reply, asked: AskedModel): object;
  /**
   * Only the Gemini form repeats the status in its body; the others leave it out.
   */
  refusal(message: string, status: number): object;
}

// biome-ignore lint/suspicious/noExplicitAny: what comes in has the form of a maker's own documentation.
type Json = any;

const SOURCE = { url: "https://example.com/source", title: "A source" };

export const anthropic: Maker = {
  read: (_path, { model, system = "", messages, tools = [] }) => {
    const last = messages.at(-1)?.content ?? "";
    // Content may be a plain string or a list of blocks. A string becomes one text block, so the
    // filters below work for both.
    const blocks: Json[] = typeof last === "string" ? [{ type: "text", text: last }] : last;
    return {
      maker: "anthropic",
      model,
      system,
      text: textOf(blocks.filter(({ type }) => type === "text")),
      toolResults: blocks.filter(({ type }) => type === "tool_result").map(({ content }) => asText(content)),
      tools: tools.map(({ name }: Json) => name),
      webResearch: tools.some(({ type }: Json) => type?.startsWith("web_search")),
    };
  },
  async *stream(reply) {
    yield { type: "message_start", message: { role: "assistant", content: [] } };
    // Numbers the content blocks; from -1, the first block gets 0. For the steps text, text, tool,
    // both texts go into block 0, and the tool call opens block 1.
    let index = -1;
    let open: "text" | null = null;
    const close = () => ({ type: "content_block_stop", index });
    for await (const step of paced(reply)) {
      if ("text" in step) {
        // Opens a block only for the first of several texts in a row; the next ones add to it.
        if (!open) yield { type: "content_block_start", index: ++index, content_block: { type: "text", text: "" } };
        open = "text";
        yield { type: "content_block_delta", index, delta: { type: "text_delta", text: step.text } };
        continue;
      }
      // Any step other than text ends the open text block first, a stall or an error too, so no
      // two blocks are ever open at once.
      if (open) yield close();
      open = null;
      if ("tool" in step) {
        // Raises the index before the events below use it, so that start, pieces and stop carry
        // the same number.
        const block = { type: "tool_use", id: `toolu_${++index}`, name: step.tool, input: {} };
        yield { type: "content_block_start", index, content_block: block };
        // The input arrives as two pieces of JSON, neither of which parses alone. A reader has to
        // join them before parsing.
        for (const piece of halves(JSON.stringify(step.input))) {
          yield { type: "content_block_delta", index, delta: { type: "input_json_delta", partial_json: piece } };
        }
        yield close();
      } else if ("error" in step) {
        const type = { overloaded: "overloaded_error", "rate-limit": "rate_limit_error", other: "api_error" }[
          step.error
        ];
        yield { type: "error", error: { type, message: step.message } };
        // Leaves out the message_delta and message_stop that end a good answer.
        return;
      } else yield "stall";
    }
    if (open) yield close();
    yield { type: "message_delta", delta: { stop_reason: "end_turn" } };
    yield { type: "message_stop" };
  },
  whole: (reply, { webResearch }) => {
    const text = fullText(reply);
    // Citations hang on the text block, so an answer without text has none, even with web search.
    const citations = [{ type: "web_search_result_location", ...SOURCE, cited_text: "so it is written" }];
    return {
      role: "assistant",
      content: [
        ...(webResearch ? [{ type: "server_tool_use", id: "srv_1", name: "web_search", input: { query: "it" } }] : []),
        ...(text ? [{ type: "text", text, ...(webResearch && { citations }) }] : []),
        ...toolSteps(reply).map(({ tool, input }, i) => ({ type: "tool_use", id: `toolu_${i}`, name: tool, input })),
      ],
    };
  },
  refusal: (message) => ({ type: "error", error: { type: "invalid_request_error", message } }),
};

export const openai: Maker = {
  read: (path, body) => (path.endsWith("/responses") ? readResponses(body) : readChat(body)),
  async *stream(reply) {
    // Wraps each piece in the one choice that a chat stream carries here.
    const delta = (value: object) => ({ choices: [{ index: 0, delta: value }] });
    // Counts the tool calls only. Text has no number in this format.
    let index = 0;
    for await (const step of paced(reply)) {
      if ("text" in step) yield delta({ content: step.text });
      else if ("tool" in step) {
        const [first, second] = halves(JSON.stringify(step.input));
        const named = { name: step.tool, arguments: first };
        yield delta({ tool_calls: [{ index, id: `call_${index}`, type: "function", function: named }] });
        // Only the first piece has the id and the name. This one belongs to it by the index alone,
        // which therefore rises only afterwards.
        yield delta({ tool_calls: [{ index, function: { arguments: second } }] });
        index++;
      } else if ("error" in step) {
        const type = { overloaded: "overloaded_error", "rate-limit": "rate_limit_error", other: "server_error" }[
          step.error
        ];
        yield { error: { type, message: step.message } };
        return;
      } else yield "stall";
    }
  },
  whole: (reply) => {
    const text = fullText(reply);
    // The citation spans the whole text, counted in string length.
    const annotations = [{ type: "url_citation", ...SOURCE, start_index: 0, end_index: text.length }];
    return {
      output: [
        { type: "web_search_call", id: "ws_1", status: "completed" },
        ...(text
          ? [{ type: "message", role: "assistant", content: [{ type: "output_text", text, annotations }] }]
          : []),
        ...toolSteps(reply).map(({ tool, input }, i) => ({
          type: "function_call",
          call_id: `call_${i}`,
          name: tool,
          arguments: JSON.stringify(input),
        })),
      ],
    };
  },
  refusal: (message) => ({ error: { type: "invalid_request_error", message } }),
};

/**
 * Reads the chat format, where the system prompt is a message among the others and each tool
 * result is a message of its own.
 */
function readChat({ model, messages, tools = [] }: Json): AskedModel {
  const system = messages.find(({ role }: Json) => role === "system")?.content ?? "";
  const results: string[] = [];
  // Walks back from the end and stops at the first message that isn't a tool result, so results of
  // earlier rounds stay out. After user, assistant, tool A, tool B it gives A and B, in that order
  // thanks to unshift. The copy keeps reverse from turning the request's own list round.
  for (const { role, content } of [...messages].reverse()) {
    if (role !== "tool") break;
    results.unshift(content);
  }
  // Right after tool results there is no new text from the user, and this stays empty.
  const last = messages.at(-1)?.role === "user" ? messages.at(-1).content : "";
  return {
    maker: "openai",
    model,
    system,
    text: typeof last === "string" ? last : textOf(last),
    toolResults: results,
    tools: tools.map((tool: Json) => tool.function.name),
    webResearch: false,
  };
}

/**
 * Here the last input item decides: a user message gives the text, a function_call_output gives
 * the tool result, and the other field stays empty. Only tools of type "function" are listed by
 * name.
 */
function readResponses({ model, instructions = "", input, tools = [] }: Json): AskedModel {
  const last = input.at(-1);
  return {
    maker: "openai",
    model,
    system: instructions,
    text: last?.role === "user" ? (typeof last.content === "string" ? last.content : textOf(last.content)) : "",
    toolResults: last?.type === "function_call_output" ? [last.output] : [],
    tools: tools.filter(({ type }: Json) => type === "function").map(({ name }: Json) => name),
    webResearch: true,
  };
}

export const gemini: Maker = {
  // The model is named in the path, between "models/" and the next colon, and may be escaped:
  // "models/some%2Fname:generate" gives "some/name". Parts without text count as empty, so text
  // and function results can share one message.
  read: (path, { systemInstruction, contents, tools = [] }) => {
    const parts: Json[] = contents.at(-1)?.parts ?? [];
    return {
      maker: "gemini",
      model: decodeURIComponent(/models\/([^:]+):/.exec(path)?.[1] ?? ""),
      system: textOf(systemInstruction?.parts ?? []),
      text: textOf(parts),
      toolResults: parts.flatMap(({ functionResponse }) =>
        functionResponse ? [asText(functionResponse.response.result ?? functionResponse.response.error)] : [],
      ),
      tools: tools.flatMap((tool: Json) => (tool.functionDeclarations ?? []).map(({ name }: Json) => name)),
      webResearch: tools.some((tool: Json) => tool.googleSearch),
    };
  },
  async *stream(reply) {
    const part = (value: object) => ({ candidates: [{ content: { role: "model", parts: [value] } }] });
    for await (const step of paced(reply)) {
      if ("text" in step) yield part({ text: step.text });
      else if ("tool" in step) {
        // The arguments go out whole and as an object, not as pieces of JSON text as with the
        // other two.
        yield part({ functionCall: { name: step.tool, args: step.input }, thoughtSignature: "signed" });
      } else if ("error" in step) {
        // This format tells an error twice, as a number and as a word, so both are chosen
        // together.
        const [code, status] = (
          {
            overloaded: [503, "UNAVAILABLE"],
            "rate-limit": [429, "RESOURCE_EXHAUSTED"],
            other: [500, "INTERNAL"],
          } as const
        )[step.error];
        yield { error: { code, status, message: step.message } };
        return;
      } else yield "stall";
    }
  },
  whole: (reply) => {
    const text = fullText(reply);
    // The end is counted in UTF-8 bytes, not in characters: for "é" it is 2, although the string's
    // length is 1.
    const segment = { endIndex: Buffer.byteLength(text), text };
    return {
      candidates: [
        {
          content: {
            role: "model",
            parts: [
              ...(text ? [{ text }] : []),
              ...toolSteps(reply).map(({ tool, input }) => ({ functionCall: { name: tool, args: input } })),
            ],
          },
          groundingMetadata: {
            groundingChunks: [{ web: { uri: SOURCE.url, title: SOURCE.title } }],
            groundingSupports: [{ segment, groundingChunkIndices: [0] }],
          },
        },
      ],
    };
  },
  refusal: (message, code) => ({ error: { code, message, status: "INVALID_ARGUMENT" } }),
};

/**
 * Pauses before each step, the first included: three steps at 100 ms take about 300 ms. As a
 * generator it goes on only when the reader asks for the next step.
 */
async function* paced({ steps = [], pauseMs = 0 }: Reply): AsyncIterable<Step> {
  for (const step of steps) {
    if (pauseMs > 0) await pause(pauseMs);
    yield step;
  }
}

/**
 * Joins the texts with nothing between them, "Hel" and "lo" to "Hello". Steps of other kinds add
 * nothing, so errors and stalls leave no trace in a whole answer.
 */
const fullText = ({ steps = [] }: Reply) => steps.map((step) => ("text" in step ? step.text : "")).join("");
const toolSteps = ({ steps = [] }: Reply) => steps.flatMap((step) => ("tool" in step ? [step] : []));
const textOf = (parts: readonly Json[]) => parts.map(({ text = "" }) => text).join("");
/**
 * A string is passed on as it is, since JSON.stringify would put quotes around it.
 */
const asText = (value: unknown) => (typeof value === "string" ? value : JSON.stringify(value));

/**
 * With an odd length the first half is the longer one: {"a":1} has 7 characters and becomes {"a"
 * and :1}. Joined again, the halves give the text unchanged.
 */
function halves(text: string): readonly [string, string] {
  const middle = Math.ceil(text.length / 2);
  return [text.slice(0, middle), text.slice(middle)];
}
