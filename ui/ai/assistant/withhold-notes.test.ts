import { expect, it } from "vitest";
import type { ChatMessage } from "../../records/ai/chat";
import type { ToolAnswer } from "./contracts";
import { joinToolAnswer, WITHHELD, withholdNotes } from "./withhold-notes";

const call = (id: string, name: string, input: Record<string, unknown>): ChatMessage => ({
  role: "assistant",
  content: [{ type: "tool_use", id, name, input }],
  providerMetadata: { gemini: { content: { parts: [{ functionCall: { name, args: input } }] } } },
});
const result = (id: string, answer: ToolAnswer, isWrite = false): ChatMessage => ({
  role: "user",
  content: [{ type: "tool_result", tool_use_id: id, isWrite, ...joinToolAnswer(answer) }],
});
const textOf = ({ content }: ChatMessage) => (Array.isArray(content) ? content[0].content : content);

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
  const kept = withholdNotes(history, (id) => id === "diary" || id === "map");
  expect(JSON.stringify(kept.slice(1))).not.toMatch(/treasure (lies|,)|oak|drawn/);
  expect(textOf(kept[2]!).split("\n")).toHaveLength(4);
  expect(textOf(kept[4]!)).toBe(WITHHELD);
  expect([kept[0], kept[7]]).toEqual([question, other]);
  expect(withholdNotes(kept, (id) => id === "diary" || id === "map")).toBe(kept);
  expect(textOf(withholdNotes(kept, (id) => id === "garden")[2]!)).not.toContain("roses");
  expect(withholdNotes(history, () => false)).toBe(history);
});
