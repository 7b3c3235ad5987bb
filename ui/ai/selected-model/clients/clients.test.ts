import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import { inPieces, type Step } from "../../../../dev/ai-provider/replies";
import { type StandIn, startStandIn } from "../../../../dev/ai-provider/server";
import { setStandIn } from "../../../platform/outside";
import type { ChatMessage, ModelRequest } from "../../../records/ai/chat";
import { sendModelRequest } from "../send-model-request";

let web: StandIn;
beforeAll(async () => {
  web = await startStandIn();
  setStandIn(web.origin);
});
afterAll(async () => {
  setStandIn(null);
  await web.close();
});

const MAKERS = [
  ["anthropic", "claude-sonnet-4-5"],
  ["openai", "gpt-5.1"],
  ["gemini", "gemini-3-pro-preview"],
] as const;
const KEY = "secret-key-1";
const TOOL = { name: "search", description: "Finds notes", input_schema: { type: "object", properties: {} } };
const QUESTION: ChatMessage = { role: "user", content: "What is in my garden?" };

describe.each(MAKERS)("%s", (provider, model) => {
  let request: ModelRequest;
  // One array for all tests of a provider, emptied before each, so the count of pieces starts at
  // zero.
  const heard: string[] = [];
  beforeEach(() => {
    heard.length = 0;
    const onDelta = (text: string) => heard.push(text);
    request = { provider, model, apiKey: KEY, system: "Be kind.", messages: [QUESTION], onDelta };
  });
  // Scripts the same reply for whatever is asked, until a test sets another.
  const answer = (...steps: Step[]) => {
    web.answer = () => ({ steps });
  };

  it("streams text as it comes, and says the whole answer at the end", async () => {
    // Letters such as "ł" and the emoji take several bytes in UTF-8, so faulty decoding would show
    // in the comparison.
    const text = "Wrócił z ogrodu 🌱 with roses.";
    answer(...inPieces(text));
    expect(await sendModelRequest(request)).toEqual({ role: "assistant", content: [{ type: "text", text }] });
    // A client that held the text back and gave it in one piece would pass the comparison below
    // but not this.
    expect(heard.length).toBeGreaterThan(3);
    expect(heard.join("")).toBe(text);
  });

  it("calls tools, and hears what they answered", async () => {
    const asked: unknown[] = [];
    web.answer = (question) => {
      asked.push(question);
      // The first question carries no tool result, so the server asks for the tool. The second
      // carries one, which the server repeats as its text.
      const found = question.toolResults.join();
      return { steps: found ? [{ text: found }] : [{ text: "Look:" }, { tool: "search", input: { query: 'a "b"' } }] };
    };
    const first = await sendModelRequest({ ...request, tools: [TOOL] });
    // The call comes second, after the text block "Look:".
    const call = first.content[1]!;
    expect(first.content).toMatchObject([
      { type: "text", text: "Look:" },
      { type: "tool_use", name: "search", input: { query: 'a "b"' } },
    ]);
    // The result must name the id of the call it answers. Its content is a list, which is why
    // '["Roses"]' is expected below.
    const result = { type: "tool_result", tool_use_id: "id" in call ? call.id : "", content: ["Roses"] } as const;
    const messages: ChatMessage[] = [QUESTION, first, { role: "user", content: [result] }];
    const second = await sendModelRequest({ ...request, messages, tools: [TOOL] });
    expect(second.content).toEqual([{ type: "text", text: '["Roses"]' }]);
    expect(asked).toMatchObject([
      { maker: provider, model, system: "Be kind.", text: "What is in my garden?", tools: ["search"] },
      { toolResults: ['["Roses"]'] },
    ]);
  });

  // These errors arrive inside a stream that has already begun, so their kind comes from the event
  // and not from a refused request.
  it.each([
    ["overloaded", "unavailable"],
    ["rate-limit", "rate-limit"],
  ] as const)("fails when the answer breaks off: %s", async (error, kind) => {
    answer({ text: "So far" }, { error, message: "Come back later" });
    await expect(sendModelRequest(request)).rejects.toMatchObject({
      name: "AiProviderError",
      message: "Stream error: Come back later",
      kind,
      provider,
    });
    // Text that came before the failure has been passed on and isn't taken back.
    expect(heard).toEqual(["So far"]);
  });

  // One status for each branch: 400 matches no special case and stays "provider", while 529 counts
  // as "unavailable" because it is at least 500.
  it.each([
    [400, "provider"],
    [401, "auth"],
    [429, "rate-limit"],
    [529, "unavailable"],
  ])("tells of a refusal with %i, and never of the key", async (status, kind) => {
    // The server repeats the key in its message on purpose; the expected message has "…" in its
    // place.
    web.answer = () => ({ refuse: { status, message: `Not with ${KEY}` } });
    await expect(sendModelRequest(request)).rejects.toMatchObject({
      message: `API error ${status}: Not with …`,
      kind,
      status,
    });
  });

  it("stops at once, also while nothing comes", async () => {
    answer({ text: "One" }, { stall: true });
    const stop = new AbortController();
    const reply = sendModelRequest({ ...request, signal: stop.signal });
    // Waits for the first piece, so that the abort meets a client that is waiting for more and not
    // one still connecting.
    await vi.waitFor(() => expect(heard).toEqual(["One"]));
    stop.abort();
    await expect(reply).rejects.toMatchObject({ name: "AbortError" });
    await vi.waitFor(() => expect(web.open).toBe(0));
  });

  it("hears nothing more of an answer that it stops itself", async () => {
    answer(...inPieces("A long answer that comes in one go"));
    const stop = new AbortController();
    const onDelta = (text: string) => {
      heard.push(text);
      // Aborts from within the callback, while further text may already have arrived. The signal
      // is checked before each event is handed on, so the count stays at one.
      stop.abort();
    };
    await expect(sendModelRequest({ ...request, onDelta, signal: stop.signal })).rejects.toThrow();
    expect(heard).toHaveLength(1);
  });

  it("searches the web, links its sources, and hands its own record back", async () => {
    const text = "Śnieg fell.";
    answer({ text }, { tool: "search", input: {} });
    const webResearch = { enabled: true, citationMode: "inline" };
    const message = await sendModelRequest({ ...request, tools: [TOOL], webResearch });
    // The only source is numbered 1, and its link stands right after the text.
    const linked = `${text}[1](https://example.com/source)`;
    expect(message.content).toMatchObject([
      { type: "text", text: linked },
      { type: "tool_use", name: "search", input: {} },
    ]);
    // With web research the text is heard once, whole and already linked.
    expect(heard).toEqual([linked]);

    answer({ text: "Yes." });
    await sendModelRequest({ ...request, messages: [QUESTION, message, QUESTION], webResearch });
    // The metadata has one entry, under the provider's name, so its value can be taken without
    // knowing that name.
    const [record] = Object.values(message.providerMetadata ?? {}) as { content?: unknown; output?: unknown[] }[];
    const sent = JSON.parse(web.requests.at(-1)?.body ?? "");
    // Brings the three records into one form, a list of conversation entries: `output` is such a
    // list already, Gemini's content is a single entry, and Anthropic's content still needs its
    // role.
    const kept = record?.output ?? [provider === "gemini" ? record?.content : { role: "assistant", ...record }];
    // The conversation is called messages, input or contents, depending on the provider. The
    // record must be in it unchanged, among the other entries.
    expect(sent.messages ?? sent.input ?? sent.contents).toEqual(expect.arrayContaining(kept));
  });

  it("says when nobody can be reached", async () => {
    setStandIn("http://127.0.0.1:1");
    try {
      await expect(sendModelRequest(request)).rejects.toMatchObject({
        message: expect.stringMatching(/^Network error: /),
        kind: "network",
      });
    } finally {
      // Restored even if the expectation fails, because the tests of the next provider use the
      // same redirection and beforeAll doesn't run again.
      setStandIn(web.origin);
    }
  });
});
