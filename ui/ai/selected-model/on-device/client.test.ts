/*
 * Checks the way of a request to a model on the device, from sendModelRequest to an engine that is
 * played here, and the helpers that shape its conversation and prompt. createEngine puts the
 * engine and one small model into the shared on-device state, where the client finds them, and
 * afterEach takes them out again. The engine replays its events as soon as it is asked, while
 * `send` delivers more of them later. The last three tests call the helpers directly and need no
 * engine.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type { GenerateEvent, GenerateRequest, LocalLlmPort } from "../../../../shared/ai/local/ports";
import type { ChatMessage, ModelRequest } from "../../../records/ai/chat";
import { onModelSelectionChange } from "../selection-changes";
import { sendModelRequest } from "../send-model-request";
import { fitConversationToContext } from "./context-fit";
import { buildNoteContextPrompt } from "./note-context-prompt";
import { setOnDeviceState } from "./state";
import { toOnDeviceTurns } from "./turns";

/**
 * The small context matters: as the engine counts one token for each letter, a text of 400 letters
 * fills it alone and leaves no room for an answer.
 */
const MODEL = {
  id: "tiny",
  label: "Tiny",
  supportsTools: false,
  supportsVision: false,
  supportsWebResearch: false,
  supportsWebResearchWithTools: false,
  supportsConstrainedOutput: true,
  sizeBytes: 1,
  verified: true,
  contextTokens: 400,
};

/** An engine that counts letters as tokens and answers with the given events. */
function createEngine(events: readonly GenerateEvent[]) {
  const asked: GenerateRequest[] = [];
  // Does nothing until generate is called, so an event sent too early is lost rather than failing.
  let hear: (event: GenerateEvent) => void = () => {};
  // Like an engine that confirms the stop: cancelling sends a "cancelled" error to whoever listens
  // at that moment.
  const cancel = vi.fn(() => hear({ type: "error", code: "cancelled", message: "" }));
  const engine = {
    getCapabilities: vi.fn(),
    unload: vi.fn(),
    countTokens: vi.fn(async (_model: string, texts: readonly string[]) => texts.map(({ length }) => length)),
    generate: (request: GenerateRequest, onEvent: (event: GenerateEvent) => void) => {
      asked.push(request);
      hear = onEvent;
      // The events arrive before the handle is returned, so the client has to cope with an answer
      // that is finished before it can be cancelled.
      for (const event of events) onEvent(event);
      return { cancel };
    },
  } satisfies LocalLlmPort;
  setOnDeviceState({ engine, models: [MODEL] });
  return { engine, asked, cancel, send: (event: GenerateEvent) => hear(event) };
}

beforeEach(() => {
  const stored = new Map<string, string>();
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
  });
});
// The state belongs to a module and outlives a test; without this the engine of one test would
// serve the next.
afterEach(() => setOnDeviceState({ engine: null, models: [] }));

const request: ModelRequest = { provider: "local", model: "tiny", messages: [{ role: "user", content: "Hi" }] };
const DONE: GenerateEvent = { type: "done", usage: { inputTokens: 1, outputTokens: 1 } };

describe("a model on the device", () => {
  it("answers in pieces, and says what it waits for", async () => {
    const { asked } = createEngine([
      { type: "queued", position: 1 },
      { type: "loading", progress: 0.5 },
      { type: "delta", text: "Hel" },
      { type: "delta", text: "lo" },
      DONE,
    ]);
    // Pieces and status events go into one list, so that their order among each other is checked
    // too. The closing "done" reaches neither listener.
    const heard: unknown[] = [];
    const onDelta = (text: string) => heard.push(text);
    const onStatus = ({ type }: GenerateEvent) => heard.push(type);
    expect(
      await sendModelRequest({ ...request, system: "Be kind.", maxOutputTokens: 20.7, onDelta, onStatus }),
    ).toEqual({ role: "assistant", content: [{ type: "text", text: "Hello" }] });
    expect(heard).toEqual(["queued", "loading", "Hel", "lo"]);
    // The limit of 20.7 tokens reaches the engine as the whole number 20.
    expect(asked[0]).toMatchObject({
      modelId: "tiny",
      system: "Be kind.",
      messages: [{ role: "user", content: "Hi" }],
      maxOutputTokens: 20,
    });
  });

  it("stops when it is told to", async () => {
    // With no events the answer stays open until the test sends something or stops it.
    const { send, cancel } = createEngine([]);
    const stop = new AbortController();
    const onDelta = vi.fn();
    const answer = sendModelRequest({ ...request, signal: stop.signal, onDelta });
    // The engine is asked only after some asynchronous steps, and what is sent before then is
    // lost. So the piece is sent again until it is heard, which shows that generation is running.
    await vi.waitFor(() => {
      send({ type: "delta", text: "a" });
      expect(onDelta).toHaveBeenCalled();
    });
    stop.abort();
    await expect(answer).rejects.toMatchObject({ name: "AbortError" });
    // A second abort must not cancel the engine again.
    stop.abort();
    expect(cancel).toHaveBeenCalledTimes(1);
  });

  // Each row changes one field of a request that would otherwise succeed. The engine is ready to
  // answer with DONE, so the refusal comes from the client. The two long texts are told apart: one
  // error blames the message, the other the note in the system prompt.
  it.each<[string, Partial<ModelRequest>, string]>([
    ["tools", { tools: [{ name: "a", description: "", input_schema: {} }] }, "The on-device model cannot use tools."],
    ["nothing to answer", { messages: [{ role: "assistant", content: "a" }] }, "There is no message to send"],
    ["a long message", { messages: [{ role: "user", content: "a".repeat(400) }] }, "This message is too long"],
    ["a long note", { system: "a".repeat(400) }, "The open note is too long"],
    ["a model that is gone", { model: "old" }, "no longer installed"],
  ])("refuses %s", async (_, differences, message) => {
    createEngine([DONE]);
    await expect(sendModelRequest({ ...request, ...differences })).rejects.toThrow(message);
  });

  it("says in its own words what the engine reports", async () => {
    const heard = vi.fn();
    const stop = onModelSelectionChange(heard);
    // The engine's own text "internal" must not reach the user; the code is kept and a sentence of
    // the client's takes the text's place. The removal also has to be announced to those who
    // listen for changes of the selection.
    createEngine([{ type: "error", code: "model-removed", message: "internal" }]);
    await expect(sendModelRequest(request)).rejects.toMatchObject({
      code: "model-removed",
      message: "This on-device model is no longer installed. Choose another model.",
    });
    expect(heard).toHaveBeenCalled();
    stop();
  });

  it("isn't there without an engine", async () => {
    // No engine is created here, so the request meets the null that afterEach has left.
    await expect(sendModelRequest(request)).rejects.toThrow("On-device models are not available on this device.");
  });
});

it("keeps the newest turns that fit, and begins with the user", async () => {
  const turn = (role: "user" | "assistant", length: number) => ({ role, content: "x".repeat(length) });
  // The room is 200 - 50 = 150. The turn of 500 can't fit, and the older one of 5 is not taken in
  // its place, since that would leave a gap. The assistant's 10 would fit but goes as well,
  // because the conversation has to begin with the user.
  const turns = [turn("user", 5), turn("user", 500), turn("assistant", 10), turn("user", 10)];
  const fitted = await fitConversationToContext({
    system: "",
    turns,
    contextTokens: 200,
    reserveTokens: 50,
    countTokens: async (texts) => texts.map(({ length }) => length),
  });
  // The total of 34 is more than the 10 letters of the one turn kept, so the count covers more
  // than the bare text.
  expect(fitted).toEqual({ system: "", turns: turns.slice(3), droppedTurns: 3, inputTokens: 16 + 18 });
});

it("reads a conversation as text alone", () => {
  const image = { type: "image", source: { type: "base64", media_type: "", data: "" } } as const;
  const messages: ChatMessage[] = [
    { role: "assistant", content: "Welcome" },
    { role: "user", content: [{ type: "text", text: "See" }, image] },
    { role: "assistant", content: [{ type: "tool_use", id: "1", name: "find", input: {} }] },
    { role: "user", content: [{ type: "tool_result", tool_use_id: "1", content: { a: 1 }, is_error: true }] },
  ];
  // The assistant's greeting is dropped, as a user turn must come first. The tool call has no text
  // and leaves no turn, so the two user messages around it meet and are joined by a blank line.
  expect(toOnDeviceTurns(messages)).toEqual([
    { role: "user", content: 'See\n[image omitted]\n\n[Earlier tool result (error): {"a":1}]' },
  ]);
});

it("is told of the open note, but never the text of a private one", () => {
  const items = [{ title: 'A "b"', type: "note", content: "Roses <3" }];
  // Quotes in a title are escaped because it stands in an attribute, while the note's text is
  // passed on as it is, "<3" included.
  expect(buildNoteContextPrompt({ title: "Garden", items })).toMatch(
    /\n\n<context>\n<scope>Garden<\/scope>\n<note title="A &quot;b&quot;" type="note">\nRoses <3\n<\/note>\n<\/context>$/,
  );
  // For a private note the title is still told, but none of the content.
  const secret = buildNoteContextPrompt({ title: "Garden", items, private: true });
  expect(secret).toContain('The user opened a private note ("Garden")');
  expect(secret).not.toContain("Roses");
  expect(buildNoteContextPrompt({ missing: true, items })).toBe(buildNoteContextPrompt(null));
});
