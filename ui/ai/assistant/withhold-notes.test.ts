import { expect, it } from "vitest";
import type { ChatMessage } from "../records/chat";
import { WITHHELD, withholdNotes } from "./withhold-notes";

const call = (id: string, name: string, input: Record<string, unknown>): ChatMessage => ({
  role: "assistant",
  content: [{ type: "tool_use", id, name, input }],
  providerMetadata: { gemini: { content: { parts: [{ functionCall: { name, args: input } }] } } },
});
const result = (id: string, content: string): ChatMessage => ({
  role: "user",
  content: [{ type: "tool_result", tool_use_id: id, content }],
});

it("takes out what tools read and wrote of notes that are hidden by now, and leaves the rest as it is", () => {
  const question: ChatMessage = { role: "user", content: [{ type: "text", text: "Where is the treasure?" }] };
  const other = call("4", "read_note", { id: "garden" });
  const history = [
    question,
    call("1", "search_notes", { query: "treasure" }),
    result(
      "1",
      "2 found, 1 to 2:\n- Diary (id: diary; note): the treasure lies here\n- Garden (id: garden; note): roses",
    ),
    call("2", "update_note", { id: "diary", body: "The treasure lies under the oak" }),
    result("2", 'Updated "Diary" (id: diary).'),
    call("3", "create_note", { title: "Map", body: "The treasure, drawn" }),
    result("3", 'Created "Map" (id: map).'),
    other,
    result("4", "title: Garden\n\nText:\nRoses"),
  ];
  const kept = withholdNotes(history, (id) => id === "diary" || id === "map");
  expect(JSON.stringify(kept.slice(1))).not.toMatch(/treasure (lies|,)|oak|drawn/);
  expect(JSON.stringify(kept)).toContain("- Garden (id: garden; note): roses");
  expect(kept[4]).toEqual(result("2", WITHHELD));
  expect([kept[0], kept[7]]).toEqual([question, other]);
  expect(withholdNotes(kept, (id) => id === "diary" || id === "map")).toBe(kept);
  expect(withholdNotes(history, () => false)).toBe(history);
});
