/*
 * Runs whole turns of the agent loop against scripted answers, with one tool that writes and one
 * that reads. The helper collects the events, saved actions, requests and every history handed out
 * on the way, so that a test can compare what the model was sent with what was kept. Besides the
 * plain course, the tests cover refusals, broken connections, empty and cut-off answers, and stops
 * between two writes.
 */
import { expect, it } from "vitest";
import type { AssistantData, AssistantTool, ToolCallEvent } from "../../../ui/ai/assistant/contracts";
import type { StoredAiAction } from "../../../ui/records/ai/actions";
import type { AssistantMessage, ChatMessage, ModelRequest } from "../../../ui/records/ai/chat";
import { DECLINED, runAgentLoop } from "./agent-loop";

/**
 * Bare content is wrapped into a message. A whole message is passed on as it is, which lets a test
 * set `isCut`. An error breaks the connection.
 */
type Answer = AssistantMessage["content"] | AssistantMessage | Error;

const call = (id: string, name: string, input = {}) => ({ type: "tool_use", id, name, input }) as const;
const text = (words: string) => ({ type: "text", text: words }) as const;

const write: AssistantTool = {
  name: "write",
  description: "",
  isWrite: true,
  input_schema: {},
  async execute(input, { actionTracker }) {
    // Fails before anything is recorded, so a failed write adds no note to the action.
    if (input["fail"]) throw new Error("No such note.");
    actionTracker?.recordNote(String(input["id"]), "Title", "update");
    return "written";
  },
};

const read: AssistantTool = {
  ...{ name: "read", description: "", input_schema: {} },
  // Gives back the id just as the model wrote it, so that a test can see the loop replace it.
  execute: async ({ id }) => [{ ids: [String(id)], text: "What it says" }],
};

/** Runs a turn against scripted answers. */
function start(answers: readonly Answer[], confirm: () => Promise<boolean> = async () => true) {
  const events: ToolCallEvent[] = [];
  const saved: StoredAiAction[] = [];
  const requests: ModelRequest[] = [];
  const kept: { history: readonly ChatMessage[]; isPartial: boolean }[] = [];
  const stop = new AbortController();
  const data = {
    saveAiAction: async (action: StoredAiAction) => void saved.push(action),
    // Knows a single note, by its path, and gives it the id "plan".
    getMetaById: (id: string) => (id === "bare:Plan.md" ? { id: "plan" } : null),
  } as unknown as AssistantData;
  const done = runAgentLoop({
    provider: "p",
    model: "m",
    apiKey: "k",
    system: "",
    messages: [{ role: "user", content: [text("Do it")] }],
    tools: [write, read],
    webResearch: { enabled: false },
    toolContext: { data, workspaceContext: { kind: "personal" }, sessionId: "tab", confirm },
    signal: stop.signal,
    async send(request) {
      requests.push(request);
      // The request was just added, so the first one gets the answer at 0. A turn that asks more
      // often than scripted fails here.
      const answer = answers[requests.length - 1]!;
      if ("role" in answer) return answer;
      if (!(answer instanceof Error)) return { role: "assistant", content: answer };
      // Some words arrive before the break, so that there is something partial to keep.
      request.onDelta?.("This is how far");
      throw answer;
    },
    onDelta: () => {},
    onStatus: () => {},
    onToolEvent: (event) => events.push(event),
    onAssistantMessage: () => {},
    onHistory: (history, isPartial) => kept.push({ history, isPartial }),
  });
  return { done, stop, events, saved, requests, kept };
}

it("gives each call its result, and keeps the record of an action after each write", async () => {
  // Three calls in one answer: one that works, one that throws and one for a tool that doesn't
  // exist. Each needs its result, and the failures mustn't end the turn.
  const { done, events, saved } = start([
    [call("1", "write", { id: "a" }), call("2", "write", { fail: true }), call("3", "fly")],
    [text("Done")],
  ]);
  const history = await done;
  // The question, the calls, their results in a single user message, and the closing words.
  expect(history.map(({ role }) => role)).toEqual(["user", "assistant", "user", "assistant"]);
  expect(history[2]?.content).toMatchObject([
    { tool_use_id: "1", content: "written" },
    { tool_use_id: "2", content: "No such note.", is_error: true },
    { tool_use_id: "3", is_error: true },
  ]);
  expect(events.filter(({ id }) => id === "1").map(({ kind }) => kind)).toEqual([
    "start",
    "awaiting-confirm",
    "running",
    "ok",
  ]);
  // The failed second write is missing from the record, while the first one stands in it.
  expect(saved[0]?.notes).toEqual([{ id: "a", title: "Title", op: "update" }]);
  // Groups of letters and digits, joined by single hyphens.
  expect(saved[0]?.id).toMatch(/^[A-Za-z\d]+(-[A-Za-z\d]+)*$/);
});

it("remembers by its id whose words a tool has read, also where the model knows only a path", async () => {
  const history = await start([[call("1", "read", { id: "bare:Plan.md" })], [text("Done")]]).done;
  // The tool gave "bare:Plan.md"; the history holds "plan" in its place.
  expect(history[2]?.content).toMatchObject([{ notes: [{ ids: ["plan"] }] }]);
});

it("writes nothing that was declined", async () => {
  const { done, saved, requests } = start([[call("1", "write", { id: "a" })], [text("All right")]], async () => false);
  await done;
  expect(saved).toEqual([]);
  // The refusal goes to the model as a failed result, and the turn goes on to a second request.
  expect(requests[1]?.messages.at(-1)?.content).toMatchObject([{ content: DECLINED, is_error: true }]);
});

it("keeps what was done and said when the connection breaks", async () => {
  // The first request succeeds and its write is done; the second one breaks off.
  const { done, kept } = start([[call("1", "write", { id: "a" })], new Error("gone")]);
  await expect(done).rejects.toThrow("gone");
  const { history, isPartial } = kept.at(-1)!;
  expect(isPartial).toBe(true);
  // In the last history kept, the result of the write is at 2 and the words that had arrived are
  // at 3.
  expect(history[2]?.content).toMatchObject([{ tool_use_id: "1", content: "written" }]);
  expect(history[3]?.content).toEqual([text("This is how far")]);
});

it("knows what was done when the window closes between two changes", async () => {
  // The type is written out because the callback refers to the turn within its own initializer,
  // where it can't be inferred.
  const turn: ReturnType<typeof start> = start(
    [[text("Both"), call("1", "write", { id: "a" }), call("2", "write", { id: "b" })], [text("Done")]],
    async () => {
      // Looks at what was kept last at the moment each write asks for consent. The list is
      // declared below, but the first question comes after an awaited answer, when it exists.
      seen.push(turn.kept.at(-1)!.history.at(-1)!.content);
      return true;
    },
  );
  const seen: unknown[] = [];
  await turn.done;
  // At the second question the first write has its real result, and the second already has one
  // that calls it interrupted. A history kept at that moment is therefore complete.
  expect(seen[1]).toMatchObject([
    { tool_use_id: "1", content: "written" },
    { tool_use_id: "2", content: expect.stringContaining("Interrupted"), is_error: true },
  ]);
});

it("keeps no answer without words, and says that there was none", async () => {
  const { done, kept } = start([[call("1", "write", { id: "a" })], [text(" \n")]]);
  await expect(done).rejects.toThrow("The model gave no answer.");
  // The question, the call and its result remain; the blank answer isn't added as a fourth
  // message.
  expect(kept.at(-1)?.history).toHaveLength(3);
});

it("says that an answer was cut off, and keeps what there is of it", async () => {
  const { done, kept } = start([{ role: "assistant", content: [text("The first half")], isCut: true }]);
  await expect(done).rejects.toThrow("cut off");
  // The turn fails, yet the shortened answer is kept as a message and not marked as partial.
  expect(kept.at(-1)).toMatchObject({ isPartial: false, history: [{}, { content: [text("The first half")] }] });
});

it("leaves no call without a result after a stop", async () => {
  const turn: ReturnType<typeof start> = start(
    [[call("1", "write", { id: "a" }), call("2", "write", { id: "b" })]],
    async () => {
      // The stop comes while the question is open. The yes that follows it must not lead to a
      // write.
      turn.stop.abort();
      return true;
    },
  );
  await expect(turn.done).rejects.toMatchObject({ name: "AbortError" });
  expect(turn.saved).toEqual([]);
  // Both calls get a failed result, also the second, which was never asked about.
  expect(turn.kept.at(-1)?.history.at(-1)?.content).toMatchObject([
    { tool_use_id: "1", is_error: true },
    { tool_use_id: "2", is_error: true },
  ]);
});
