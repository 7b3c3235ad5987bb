/*
 * Tests the parts of the backend that need no engine: how messages become turns, and which code a
 * failed load gets.
 */
import { expect, it } from "vitest";
import type { NeutralMessage } from "../../shared/ai/local/ports";
import { classifyLoadError, toChatHistory } from "./local-llm-backend";

const user = (content: NeutralMessage["content"]): NeutralMessage => ({ role: "user", content });
const assistant = (content: string): NeutralMessage => ({ role: "assistant", content });

// A row holds a title, the system prompt, the messages and the turns expected, each as its type
// and text. A final "model " is the open turn that the model is to write.
it.each<[string, string | undefined, readonly NeutralMessage[], readonly string[]]>([
  ["opens the answer", undefined, [user("Hi")], ["user Hi", "model "]],
  [
    "joins turns of one side",
    undefined,
    [user("Hi"), user("there"), assistant("Yes")],
    ["user Hi\n\nthere", "model Yes"],
  ],
  ["starts with the person", "Be kind.", [assistant("Welcome"), user("Hi")], ["system Be kind.", "user Hi", "model "]],
  [
    "reads the text of blocks",
    "",
    [
      user([
        { type: "text", text: "a" },
        { type: "text", text: "b" },
      ]),
    ],
    ["user ab", "model "],
  ],
])("a conversation %s", (_, system, messages, expected) => {
  const lines = toChatHistory(system, messages).map((item) =>
    item.type === "model" ? `model ${item.response.join()}` : `${item.type} ${item.text}`,
  );
  expect(lines).toEqual(expected);
});

// The first message contains "unsupported" as well as "memory", so it also pins down which of the
// two is looked for first.
it.each([
  ["Unsupported: too little memory", "insufficient-memory"],
  ["Failed to allocate buffer", "insufficient-memory"],
  ["Unknown model architecture: 'x'", "unsupported-model"],
  ["Failed to load model", "load-failed"],
])("an engine that says '%s' means %s", (message, code) => {
  expect(classifyLoadError(new Error(message))).toMatchObject({ code });
});
