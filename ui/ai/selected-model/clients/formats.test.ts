/*
 * Exercises the provider clients from both ends: what they make of an answer, streamed or whole,
 * and what they make of a conversation that is to be sent. Tests that send something swap the
 * global fetch for one that returns a prepared body, so nothing leaves the process, and they must
 * put it back before the next test runs. The remaining tests hand literal values to the converters
 * and compare complete results, so a field that is added or dropped shows up as a failure.
 */
import { describe, expect, it, vi } from "vitest";
import type { ChatMessage } from "../../../records/ai/chat";
import { insertAnthropicCitations, sendAnthropic, toAnthropicMessages } from "./anthropic";
import { readSseData } from "./events";
import { insertGroundingCitations, sendGemini, toGeminiContents } from "./gemini";
import { toGeminiSchema } from "./gemini-schema";
import { insertUrlCitations, sendOpenAi, toOpenAiChatMessages, toOpenAiResponsesInput } from "./openai";
import { toolCallsToBlocks } from "./tool-calls";

/**
 * Every argument becomes a chunk of its own, so a test decides where the reader meets a cut.
 * Strings are encoded here, while bytes pass through as they are, which is what lets a test split
 * a character. The status is the default 200, so the clients take it for a successful answer.
 */
function bodyOf(...chunks: (string | Uint8Array)[]): Response {
  const bytes = chunks.map((chunk) => (typeof chunk === "string" ? new TextEncoder().encode(chunk) : chunk));
  return new Response(
    new ReadableStream({
      start(controller) {
        for (const chunk of bytes) controller.enqueue(chunk);
        controller.close();
      },
    }),
  );
}

/** What a client makes of a stream of these events. */
async function receive(client: typeof sendOpenAi, events: readonly object[]) {
  // The blank line after each event is what completes it for the reader; an event without one
  // would be dropped at the end of the stream.
  const stream = events.map((event) => `data: ${JSON.stringify(event)}\n\n`).join("");
  // The stub ignores its arguments, so these tests say nothing about the request that was sent.
  vi.stubGlobal("fetch", async () => bodyOf(stream));
  try {
    // Without webResearch in the request, the OpenAI and Gemini clients take their streaming path,
    // which is the one that can read these events.
    return await client({ model: "m", apiKey: "k", messages: [] });
  } finally {
    // Runs even when the client throws; otherwise the stub would answer for the tests that follow.
    vi.unstubAllGlobals();
  }
}

describe("server-sent events", () => {
  // "data: " takes six bytes and the euro sign three, so a cut after byte 7 leaves one byte of the
  // sign in the first chunk and two in the second.
  const euro = new TextEncoder().encode("data: €\n\n");
  // The columns are a name, the chunks and the payloads expected from them. In the row with the
  // cut line end, the \r that ends one chunk and the \n that begins the next are a single line
  // end. Counted as two, they would make an empty line and split "a\nb" into two events. The row
  // with [DONE] expects reading to go on after that word.
  it.each<[string, (string | Uint8Array)[], string[]]>([
    ["lines of one event", ["event: x\ndata: a\ndata:b \n: comment\n\n"], ["a\nb"]],
    ["line ends of all kinds", ["data: a\r\n\r\ndata: b\r\rdata: c\n\n"], ["a", "b", "c"]],
    ["a line end cut in two", ["data: a\r", "\ndata: b\r\n\r", "\n"], ["a\nb"]],
    ["a character cut in two", [euro.slice(0, 7), euro.slice(7)], ["€"]],
    ["the word that ends nothing", ["data: [DONE]\n\ndata: a\n\n"], ["a"]],
    ["an event cut short", ["data: a\n\ndata: b\n"], ["a"]],
    ["an event without data", ["event: ping\n\n"], []],
  ])("reads %s", async (_, chunks, payloads) => {
    const read: string[] = [];
    for await (const payload of readSseData(bodyOf(...chunks))) read.push(payload);
    expect(read).toEqual(payloads);
  });
});

describe("streams", () => {
  it("passes on no part of an input for the whole", async () => {
    const call = (title: string) => ({ type: "tool_use", id: title, name: "create_note", input: { title } });
    // The token limit can have struck only the call being written last, so "Whole" must keep its
    // input while "Cut" must not pass for complete.
    const answer = { stop_reason: "max_tokens", content: [call("Whole"), call("Cut")] };
    // The body is one plain JSON object and no event stream, as the request below turns web
    // research on.
    vi.stubGlobal("fetch", async () => bodyOf(JSON.stringify(answer)));
    const request = { model: "m", apiKey: "k", messages: [], webResearch: { enabled: true } };
    const { content } = await sendAnthropic(request).finally(() => vi.unstubAllGlobals());
    expect(content).toMatchObject([{ input: { title: "Whole" } }, { id: "Cut", input: { __raw: "" } }]);
  });

  it("finishes what Anthropic left open, and skips what it only thought", async () => {
    // Block 0 is of type thinking, so its delta is skipped although it calls itself text. Block 1
    // never gets a stop event, and block 2 runs its full course.
    const { content } = await receive(sendAnthropic, [
      { type: "content_block_start", index: 0, content_block: { type: "thinking" } },
      { type: "content_block_delta", index: 0, delta: { type: "text_delta", text: "hidden" } },
      { type: "content_block_start", index: 1, content_block: { type: "tool_use", id: "t1", name: "find" } },
      { type: "content_block_delta", index: 1, delta: { type: "input_json_delta", partial_json: '{"a' } },
      { type: "content_block_start", index: 2, content_block: { type: "text", text: "" } },
      { type: "content_block_delta", index: 2, delta: { type: "text_delta", text: "Hi" } },
      { type: "content_block_stop", index: 2 },
    ]);
    // Text comes first although its block had the higher index. The open call isn't lost: its
    // fragment can't be parsed, so it is kept unparsed under __raw.
    expect(content).toEqual([
      { type: "text", text: "Hi" },
      { type: "tool_use", id: "t1", name: "find", input: { __raw: '{"a' } },
    ]);
  });

  // Each row gives a client, a builder for its closing event, the reason that means a whole answer
  // and the one that means a cut.
  it.each<[string, typeof sendOpenAi, (reason: string) => object, string, string]>([
    [
      "Anthropic",
      sendAnthropic,
      (stop_reason) => ({ type: "message_delta", delta: { stop_reason } }),
      "end_turn",
      "max_tokens",
    ],
    ["OpenAI", sendOpenAi, (finish_reason) => ({ choices: [{ delta: {}, finish_reason }] }), "stop", "length"],
    ["Gemini", sendGemini, (finishReason) => ({ candidates: [{ finishReason }] }), "STOP", "MAX_TOKENS"],
  ])("tells an answer that %s cut off from a whole one", async (_, client, end, whole, cut) => {
    // The empty event afterwards checks that a reason, once given, outlasts later events that have
    // none.
    expect(await receive(client, [end(whole), {}])).not.toHaveProperty("isCut");
    expect(await receive(client, [end(cut), {}])).toHaveProperty("isCut", true);
  });

  it("puts OpenAI's fragments of tool calls together", async () => {
    const calls = (...tool_calls: object[]) => ({ choices: [{ delta: { tool_calls } }] });
    // Index 2 arrives first, and the fragment without an index counts as index 0. The id "a" gives
    // way to the later "b", while the name "early" stays as no later fragment brings another. The
    // arguments are appended: '{"x":' and "1}" make {"x":1}.
    const { content } = await receive(sendOpenAi, [
      calls({ index: 2, function: { name: "late", arguments: "" } }, { id: "a", function: { name: "early" } }),
      calls({ index: 0, id: "b", function: { arguments: '{"x":' } }),
      calls({ index: 0, function: { arguments: "1}" } }),
    ]);
    // Calls stand in the order of their index, not of their arrival. The made-up id counts places
    // in that order, so the call with index 2 becomes oai_1.
    expect(content).toEqual([
      { type: "tool_use", id: "b", name: "early", input: { x: 1 } },
      { type: "tool_use", id: "oai_1", name: "late", input: {} },
    ]);
  });

  it("keeps the parts of Gemini's turn as they were signed", async () => {
    const part = (value: object) => ({ candidates: [{ content: { parts: [value] } }] });
    const call = { functionCall: { name: "find" }, thoughtSignature: "s2" };
    const answer = await receive(sendGemini, [
      part({ text: "a" }),
      part({ text: "b" }),
      part({ text: "c", thoughtSignature: "s1" }),
      part(call),
    ]);
    // The unsigned "a" and "b" are joined, but "c" stays apart since its signature belongs to that
    // part alone. The call gains empty args.
    const parts = [
      { text: "ab" },
      { text: "c", thoughtSignature: "s1" },
      { functionCall: { name: "find", args: {} }, thoughtSignature: "s2" },
    ];
    expect(answer.providerMetadata?.gemini?.content).toEqual({ role: "model", parts });
    expect(toGeminiContents([answer])).toEqual([{ role: "model", parts }]);

    // The first block is the text "abc", so the call is the second. It came without an id and was
    // given one that contains "find".
    const { id } = answer.content[1] as { id: string };
    const result = { type: "tool_result", tool_use_id: id, content: "x", is_error: true } as const;
    // The result carries no name, so "find" can only come from the id. The made-up id itself must
    // not appear in what is sent.
    expect(toGeminiContents([{ role: "user", content: [result] }])).toEqual([
      { role: "user", parts: [{ functionResponse: { name: "find", response: { error: "x" } } }] },
    ]);
  });
});

describe("sources", () => {
  it("stand at the end of Anthropic's passages, in their order", () => {
    // The source with an empty address takes no number, so the third becomes [2]. Parentheses are
    // escaped because a bare one could end the Markdown link early.
    const sources = [{ url: "https://a.test" }, { url: "" }, { url: "https://b.test/(x)" }];
    expect(insertAnthropicCitations("So.", sources)).toBe("So.[1](https://a.test)[2](https://b.test/%28x%29)");
  });

  it("stand where OpenAI counts whole characters", () => {
    const cite = (end_index: number) => ({ type: "url_citation", url: "https://a.test", end_index });
    // The seedling is one character but two units, so the text has 7 characters and 8 units. Place
    // 4 is right after "ab", 7 is the end, and 99 lies outside and yields no link. Numbers follow
    // the list, not the places.
    const text = "🌱 ab cd";
    expect(insertUrlCitations(text, [cite(7), cite(4), cite(99)])).toBe(
      "🌱 ab[2](https://a.test) cd[1](https://a.test)",
    );
  });

  it("stand where Gemini counts bytes of one part", () => {
    const support = (partIndex: number, endIndex: number, ...groundingChunkIndices: number[]) => ({
      segment: { partIndex, endIndex },
      groundingChunkIndices,
    });
    const metadata = {
      groundingChunks: [{ web: { uri: "https://a.test" } }, { web: { uri: "https://b.test" } }],
      groundingSupports: [support(1, 8, 1), support(0, 4, 0, 1), support(0, 4, 0), support(1, 99, 0)],
    };
    const [a, b] = ["[1](https://a.test)", "[2](https://b.test)"];
    expect(insertGroundingCitations(["Ań ", "Śnieżyca."], metadata)).toBe(`Ań ${a}, ${b}${a}Śnieży${b}ca.`);
  });
});

describe("conversations", () => {
  const image = { type: "image", source: { type: "base64", media_type: "image/png", data: "AA" } } as const;
  // Holds the cases in which the formats differ: text beside an image, an empty text beside a
  // call, and a result whose content is a list and not a string.
  const conversation: ChatMessage[] = [
    { role: "user", content: [{ type: "text", text: "See" }, image] },
    {
      role: "assistant",
      content: [
        { type: "text", text: "" },
        { type: "tool_use", id: "1", name: "find", input: {} },
      ],
    },
    { role: "user", content: [{ type: "tool_result", tool_use_id: "1", content: ["a"], name: "find" }] },
  ];

  it("read as Anthropic wants them", () => {
    expect(toAnthropicMessages(conversation)).toEqual([
      { role: "user", content: [{ type: "text", text: "See" }, image] },
      { role: "assistant", content: [{ type: "tool_use", id: "1", name: "find", input: {} }] },
      { role: "user", content: [{ type: "tool_result", tool_use_id: "1", content: '["a"]' }] },
    ]);
  });

  it("read as both of OpenAI's ways want them", () => {
    const url = "data:image/png;base64,AA";
    const called = { name: "find", arguments: "{}" };
    expect(toOpenAiChatMessages(conversation)).toEqual([
      {
        role: "user",
        content: [
          { type: "text", text: "See" },
          { type: "image_url", image_url: { url } },
        ],
      },
      { role: "assistant", content: null, tool_calls: [{ id: "1", type: "function", function: called }] },
      { role: "tool", tool_call_id: "1", content: '["a"]' },
    ]);
    // The assistant's empty text leaves no item of its own here, whereas the chat format above
    // needs a message with null content to carry the call.
    expect(toOpenAiResponsesInput(conversation)).toEqual([
      {
        role: "user",
        content: [
          { type: "input_text", text: "See" },
          { type: "input_image", image_url: url },
        ],
      },
      { type: "function_call", call_id: "1", ...called },
      { type: "function_call_output", call_id: "1", output: '["a"]' },
    ]);
  });

  it("keep arguments that are no JSON object", () => {
    // "[1]" is valid JSON but no object, so it is kept as text and not passed on as input.
    const blocks = toolCallsToBlocks("", [{ id: "1", name: "find", arguments: "[1]" }]);
    expect(blocks).toEqual([{ type: "tool_use", id: "1", name: "find", input: { __raw: "[1]" } }]);
  });
});

// Each row holds a schema and what must remain of it. A const of 3 leaves just the type integer,
// "gone" is dropped from the required names because no property has it, and a list in place of a
// schema becomes an empty one.
it.each([
  [{ type: ["string", "null"], default: "x" }, { type: "string" }],
  [{ const: 3 }, { type: "integer" }],
  [{ enum: [true, false] }, { type: "boolean" }],
  [{ enum: ["a", "b"] }, { enum: ["a", "b"], type: "string" }],
  [
    { items: { type: "string" }, minItems: 1 },
    { type: "array", items: { type: "string" }, minItems: 1 },
  ],
  [{ anyOf: [{ type: "string" }, 3], $ref: "#" }, { anyOf: [{ type: "string" }] }],
  [
    { properties: { a: { type: "string" } }, required: ["a", "gone"], additionalProperties: false },
    { type: "object", properties: { a: { type: "string" } }, required: ["a"] },
  ],
  [[1], {}],
])("reduces the schema %j", (schema, reduced) => {
  expect(toGeminiSchema(schema)).toEqual(reduced);
});
