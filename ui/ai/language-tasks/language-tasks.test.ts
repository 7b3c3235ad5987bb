/*
 * Runs the language tasks against a scripted model, from the request that is sent to the value
 * that is read. Plain tasks and the two parsers are tested alone, then `explainTranslation` with
 * its choice of model, its keys and its second request for verb forms. The refusals also check
 * that the model was never called, since an error that comes after sending would be too late.
 */
import { describe, expect, it, vi } from "vitest";
import type { AssistantMessage, ModelRequest } from "../../records/ai/chat";
import type { OnDeviceModelEntry } from "../../records/ai/providers";
import { setOnDeviceState } from "../selected-model/on-device/state";
import { parseExplainAnswer, parseTranslateAnswer } from "./answers";
import { explainTranslation } from "./explain-translation";
import { runModelTask } from "./run-model-task";

/** A model that says these things, one after the other. */
function createModel(...answers: (string | Error)[]) {
  // Each call uses up one answer, so the order of the arguments is the order of requests. An
  // `Error` makes that call fail, and once the answers run out the model says "{}".
  return vi.fn(async (request: ModelRequest): Promise<AssistantMessage> => {
    const answer = answers.shift() ?? "{}";
    if (answer instanceof Error) throw answer;
    // The answer arrives in two pieces, which lets a test see whether progress is reported once or
    // for each piece.
    request.onDelta?.(answer.slice(0, 3));
    request.onDelta?.(answer.slice(3));
    return { role: "assistant", content: [{ type: "text", text: answer }] };
  });
}

/**
 * The double blank in the sentence is deliberate: the prompt is expected to hold it as a single
 * one.
 */
const input = { text: "dom", sentence: "To mój  dom.", from: "pl", to: "en" };
const selection = { provider: "openai", model: "gpt-5-mini" };
/**
 * The key carries the provider's name, so a request shows for whom it was read.
 */
const readApiKey = (name: string) => `key-${name}`;

describe("a task for a model", () => {
  it("is put as a short question, and its answer read", async () => {
    const send = createModel('{"translation":"house"}');
    const progress = vi.fn();
    const result = await runModelTask(
      { task: "translate", input, selection, onProgress: progress },
      { send, readApiKey },
    );
    expect(result.value).toEqual({ translation: "house" });
    // Two pieces arrived, yet "generating" is reported a single time.
    expect(progress.mock.calls).toEqual([[{ phase: "generating" }]]);
    const request = send.mock.calls[0]![0];
    // The selection has no key of its own, so this one must have come from `readApiKey`.
    expect(request).toMatchObject({ ...selection, apiKey: "key-openai" });
    expect(request).not.toHaveProperty("constraint");
    expect(request.messages[0]?.content).toContain('Text: "dom"\nSentence context: "To mój dom."\n');
  });

  // Each row changes one thing about a request that would otherwise pass, and names the error code
  // for it. The long text has 12,000 characters.
  it.each([
    ["a private text", { input: { ...input, private: true } }, "private"],
    ["no model", { selection: { provider: "", model: "" } }, "missing"],
    ["a model elsewhere", { localOnly: true }, "local-only"],
    ["a long text", { input: { ...input, text: "dom ".repeat(3000) } }, "too-long"],
    ["an unknown task", { task: "sing" as "translate" }, "unknown"],
  ])("never reaches a model with %s", async (_, differences, code) => {
    const send = createModel();
    const request = { task: "translate" as const, input, selection, ...differences };
    await expect(runModelTask(request, { send, readApiKey })).rejects.toMatchObject({ code });
    expect(send).not.toHaveBeenCalled();
  });
});

// The rows cover a fence with an upper-case tag and a stray brace after it, an empty
// `partOfSpeech` that keeps `pos` from being read, and a null one that lets `part_of_speech` take
// its place.
it.each([
  ['Here: ```JSON\n{"translation":" house ","pos":"noun"}\n``` {', { translation: "house", partOfSpeech: "noun" }],
  ['{"translation":"house","partOfSpeech":"","pos":"noun","lemma":"dom"}', { translation: "house", lemma: "dom" }],
  [
    '{"translation":"house","partOfSpeech":null,"part_of_speech":"noun"}',
    { translation: "house", partOfSpeech: "noun" },
  ],
])("reads the translation in %s", (answer, value) => {
  expect(parseTranslateAnswer(answer)).toEqual(value);
});

// One has no braces, one has a translation that is blank once trimmed, and one has its last
// closing brace before the first opening one.
it.each(["house", '{"translation":" "}', "}{"])("refuses %s as a translation", (answer) => {
  expect(() => parseTranslateAnswer(answer)).toThrow("could not be read");
});

it("keeps of an explanation what is short and new", () => {
  // "Dom" is the word itself, "House " repeats "house", 3 has no letter, and the sentence has
  // seven words where one word allows six. "d" passes every check but would be the sixth.
  const alternatives = [
    "Dom",
    "house",
    "House ",
    "home",
    3,
    "it is where somebody lives and sleeps",
    "a",
    "b",
    "c",
    "d",
  ];
  // "house" is the meaning in context as well as an alternative, and must still appear once, in
  // first place.
  const answer = JSON.stringify({ explanation: "x".repeat(1500), meaningInContext: "house", alternatives });
  const parsed = parseExplainAnswer(answer, "dom");
  expect(parsed.explanation).toHaveLength(1200);
  expect(parsed.alternatives).toEqual(["house", "home", "a", "b", "c"]);
});

describe("an explanation", () => {
  // There is no conjugation in this answer, which is what makes a second request possible.
  const explained = JSON.stringify({ explanation: "A building.", alternatives: ["home"] });
  // The empty form at the end is there to be dropped, so the expected result has one form less.
  const forms = { infinitive: "iść", tenses: [{ tense: "Present", forms: [{ person: "ja", form: "idę" }, {}] }] };
  // `readChoice` gives null so that the assistant's model is used and no stored choice matters.
  const ports = { readApiKey, readChoice: () => null, selectModel: () => ({ ...selection, apiKey: "k" }) };
  const startKeys = () => Promise.reject(new Error("damaged"));

  it("comes from the assistant's model, with the forms of a verb", async () => {
    const send = createModel(explained, JSON.stringify(forms));
    expect(await explainTranslation({ ...input, conjugate: true }, { ...ports, send })).toEqual({
      explanation: "A building.",
      alternatives: ["home"],
      conjugation: { infinitive: "iść", tenses: [{ tense: "Present", forms: [{ person: "ja", form: "idę" }] }] },
      ...selection,
    });
  });

  it("comes from a model of this device also where no keys can be read", async () => {
    // `startKeys` rejects in this test, and the explanation must come all the same, because a
    // local model is never asked for a key.
    const choice = { provider: "local", model: "small" };
    setOnDeviceState({ models: [{ id: "small", contextTokens: 8192 } as OnDeviceModelEntry] });
    const send = createModel(explained);
    const explanation = await explainTranslation(input, { ...ports, readChoice: () => choice, startKeys, send });
    expect(explanation).toMatchObject({ explanation: "A building.", ...choice });
    // The list of installed models is shared state, so it is emptied again for the tests that
    // follow.
    setOnDeviceState({ models: [] });
  });

  it("stands without the forms when those fail, and asks for none of a phrase", async () => {
    // The first call takes two answers, the explanation and the failure of its forms. The third is
    // for the phrase.
    const send = createModel(explained, new Error("busy"), explained);
    expect(await explainTranslation({ ...input, conjugate: true }, { ...ports, send })).toMatchObject({
      conjugation: null,
    });
    await explainTranslation({ ...input, text: "mój dom", conjugate: true }, { ...ports, send });
    // "mój dom" is two words and gets no request for forms. If it did, there would be four calls.
    expect(send).toHaveBeenCalledTimes(3);
  });

  // Two rows differ only in `startKeys`: when keys load but none is there, the message says so,
  // and when loading fails, that failure comes through instead. The key "k" from `selectModel`
  // helps in neither, as the key is read anew. The last two rows tell a model that is no longer
  // offered from a local one that isn't installed.
  it.each([
    ["a private note", { private: true }, {}, "disabled for private notes"],
    ["no key", {}, { readApiKey: (): null => null }, "No API key configured for the selected assistant."],
    ["keys that can't be read", {}, { readApiKey: (): null => null, startKeys }, "damaged"],
    [
      "no key for its own model",
      {},
      { readApiKey: (): null => null, readChoice: () => selection },
      "the model chosen for Explain.",
    ],
    ["a model that is gone", {}, { readChoice: () => ({ provider: "openai", model: "gpt-1" }) }, "no longer offered"],
    ["one that was deleted", {}, { readChoice: () => ({ provider: "local", model: "x" }) }, "not installed"],
  ])("isn't given for %s", async (_, differences, otherPorts, message) => {
    const send = createModel();
    await expect(explainTranslation({ ...input, ...differences }, { ...ports, ...otherPorts, send })).rejects.toThrow(
      message,
    );
    expect(send).not.toHaveBeenCalled();
  });
});
