/*
 * Checks how `withholdNotes` takes hidden notes out of a conversation, and how `isQuoteOf` finds
 * borrowed words. The first test follows text through tool answers, tool inputs and the provider's
 * record. The second follows it through what the model said afterwards. Both run a cleaned list
 * through once more and expect the very same array, so a caller can tell by identity that nothing
 * had to go.
 */
import { expect, it } from "vitest";
import type { ChatMessage } from "../../records/ai/chat";
import type { ToolAnswer } from "./contracts";
import { isQuoteOf, joinToolAnswer, WITHHELD, WITHHELD_ANSWER, withholdNotes } from "./withhold-notes";

/**
 * The input stands here twice, as block and as the provider's record, so text that is left behind
 * in either place shows up once a test turns the history into JSON.
 */
const call = (id: string, name: string, input: Record<string, unknown>): ChatMessage => ({
  role: "assistant",
  content: [{ type: "tool_use", id, name, input }],
  providerMetadata: { gemini: { content: { parts: [{ functionCall: { name, args: input } }] } } },
});
/**
 * `joinToolAnswer` supplies the text together with the `from` and `to` of each note's lines.
 * Without those ranges nothing could be cut out of the answer.
 */
const result = (id: string, answer: ToolAnswer, isWrite = false): ChatMessage => ({
  role: "user",
  content: [{ type: "tool_result", tool_use_id: id, isWrite, ...joinToolAnswer(answer) }],
});
const textOf = ({ content }: ChatMessage) => (Array.isArray(content) ? content[0].content : content);

// Call 2 names its note by `id`, but call 3 creates one and has no id in its input. That "map" was
// written there shows only in the write result that follows, so inputs can't be judged before the
// results are known.
it("takes out what tools read and wrote of notes that are hidden by now, and leaves the rest as it is", () => {
  const question: ChatMessage = { role: "user", content: [{ type: "text", text: "Where is the treasure?" }] };
  const other = call("4", "read_note", { id: "garden" });
  const history = [
    question,
    call("1", "search_notes", { query: "treasure" }),
    result("1", [
      "3 found:",
      { ids: ["diary"], text: "- Diary: the treasure lies here" },
      { ids: ["garden"], text: "- Garden: roses" },
      { ids: ["monday", "map"], text: "- Monday: the treasure, drawn" },
    ]),
    call("2", "update_note", { id: "diary", body: "The treasure lies under the oak" }),
    result("2", [{ ids: ["diary"], text: 'Updated "Diary".' }], true),
    call("3", "create_note", { title: "Map", body: "The treasure, drawn" }),
    result("3", [{ ids: ["map"], text: 'Created "Map".' }], true),
    other,
    result("4", [{ ids: ["garden"], text: "title: Garden\n\nText:\nRoses" }]),
  ];
  // The Monday lines belong to "monday" and "map". One hidden id among several is enough to take
  // them out.
  const kept = withholdNotes(history, (id) => id === "diary" || id === "map");
  expect(JSON.stringify(kept.slice(1))).not.toMatch(/treasure (lies|,)|oak|drawn/);
  expect(textOf(kept[2]!).split("\n")).toHaveLength(4);
  // Here the note's range is the whole answer, which gets the full sentence and not the list line.
  expect(textOf(kept[4]!)).toBe(WITHHELD);
  // For the garden call just the content is compared. Hidden lines make up 60 of the 86 characters
  // of the search answer, at least half, so provider records are dropped from there until the next
  // question.
  expect([kept[0], kept[7]?.content]).toEqual([question, other.content]);
  expect(withholdNotes(kept, (id) => id === "diary" || id === "map")).toBe(kept);
  // Garden's lines moved when Diary's were replaced. This holds only if the kept ranges were
  // counted anew for the shortened text.
  expect(textOf(withholdNotes(kept, (id) => id === "garden")[2]!)).not.toContain("roses");
  expect(withholdNotes(history, () => false)).toBe(history);
});

it("takes out what the model said of a note, in the answers that it gave with the note's text, and where it says it again", () => {
  const say = (role: "user" | "assistant", text: string, more: object = {}): ChatMessage => ({
    role,
    content: [{ type: "text", text }],
    ...more,
  });
  // Reading the diary makes the next answer suspect as a whole. The question "Thanks" ends that,
  // since nothing is attached to it. Later answers go only for what they repeat: five words in a
  // row from "Harrow says that my heart", or the number 47110 with its five digits.
  const history = [
    say("user", "What do roses need?", { attached: [] }),
    say("assistant", "Sun and water."),
    say("user", "And my diary?", { attached: [] }),
    call("1", "read_note", { id: "diary" }),
    result("1", [{ ids: ["diary"], text: "Harrow says that my heart is weak. Code 47110." }]),
    say("assistant", "You have a weak heart."),
    say("user", "Thanks. Again, please", { attached: [] }),
    say("assistant", "Dr. Harrow says that my heart is weak, you wrote."),
    say("user", "Which code?", { attached: [] }),
    say("assistant", "It is 47110."),
    say("user", "And roses?", { attached: [] }),
    say("assistant", "Water them."),
  ];
  // A tool call has no text in its first block and adds nothing here, so the list holds spoken
  // answers alone.
  const answersIn = (kept: readonly ChatMessage[]) =>
    kept.flatMap(({ role, content }) =>
      role === "assistant" && Array.isArray(content) ? (content[0].text ?? []) : [],
    );
  const isDiary = (id: string) => id === "diary";
  const kept = withholdNotes(history, isDiary);
  const out = WITHHELD_ANSWER;
  expect(answersIn(kept)).toEqual(["Sun and water.", out, out, out, "Water them."]);
  expect(withholdNotes(kept, isDiary)).toBe(kept);

  // The text of a note that a conversation is about goes along with each question.
  const about = [say("user", "Sum it up", { attached: ["diary"] }), say("assistant", "A weak heart.")];
  expect(answersIn(withholdNotes(about, isDiary))).toEqual([out]);
  // Four words are too few for a run of five. The question goes because `quoted` names the hidden
  // note.
  const asks = [say("user", "my heart is weak", { attached: ["diary"], quoted: ["diary"] })];
  expect(JSON.stringify(withholdNotes(asks, isDiary))).not.toContain("heart");
  const diary = "My heart is weak. So says Dr. Harrow. Code 47110.";
  const isQuoted = ["is weak.", "HEART is weak so says who?", "47110?", "What of it?", "Art is weak so says nobody"];
  // In order: a literal piece, a run of five words in other case, a long number, nothing shared,
  // and four shared words. "Art" doesn't match inside "heart", as whole words are compared.
  expect(isQuoted.map((question) => isQuoteOf(question, diary))).toEqual([true, true, true, false, false]);
  const inChinese = "昨天，医生说我的心脏很弱需要马上做手术。这是什么意思？";
  const areQuoted = ["翻译医生说我的心脏很弱需要马上做手术这句话", "这首诗到底是什么意思？"];
  // Chinese text is compared in pieces of six signs. The first question repeats 16 signs in a row,
  // which gives 11 pieces. The second shares just five signs, 是什么意思, which is less than one piece.
  expect(areQuoted.map((question) => isQuoteOf(question, inChinese))).toEqual([true, false]);
  const older = [say("user", "Sum it up"), say("assistant", "A weak heart.")];
  // These messages don't say what was attached, so the file in `scope` is taken to have gone along
  // with the question.
  expect(answersIn(withholdNotes(older, isDiary, { type: "file", fileId: "diary" }))).toEqual([out]);
  // It was private all the time, and the model never had it.
  const asked = [say("user", "Sum it up", { attached: [] }), say("assistant", "I can't read it.")];
  // An empty `attached` is a statement of its own and keeps the scope from standing in.
  expect(withholdNotes(asked, isDiary, { type: "file", fileId: "diary" })).toBe(asked);
});
