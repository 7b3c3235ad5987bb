/*
 * Tests how an assistant conversation is kept on a device, switched between modes, tied to notes
 * and folders, and turned into Markdown. The store tests write to a Map behind the methods of
 * browser storage, so each starts with a device of its own and the real one stays untouched. The
 * rest call plain functions on conversations or message lists built in place. Some of those
 * functions change the conversation they are given, so the order of calls within a test matters.
 */
import { expect, it, vi } from "vitest";
import { ConversationStore, shortenOldConversations } from "../../../ui/ai/assistant/conversation-store";
import { withholdNotes } from "../../../ui/ai/assistant/withhold-notes";
import type { ChatMessage } from "../../../ui/records/ai/chat";
import { changeMode, newConversation, proposedTitle, staysInFolder, userMessage, withAttached } from "./conversation";
import { describeCopy, exportAssistantConversationMarkdown, inDollarSigns } from "./markdown";

function openStore() {
  const kept = new Map<string, string>();
  const device = {
    // Gives null for a missing key, as browser storage does, where a Map would give undefined.
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, value: string) => void kept.set(key, value),
    removeItem: (key: string) => void kept.delete(key),
  };
  return new ConversationStore(device, "vault");
}

const none = { type: "none" } as const;

it("keeps the last state of a conversation that fits the device, and says when one doesn't", () => {
  const store = openStore();
  const history = [userMessage("Hello")];
  const short = { ...newConversation(none, false), history, onDeviceModel: "small", isPartial: true };
  expect(store.save("c", short)).toBe(true);
  // One text of a million characters makes the save fail. The read below then has to give the
  // shorter conversation, so a failed save must leave the earlier entry alone.
  expect(store.save("c", { ...short, history: [...history, userMessage("x".repeat(1_000_000))] })).toBe(false);
  expect(store.read("c")).toEqual({
    history,
    scope: none,
    webOnly: false,
    inactiveHistory: [],
    onDeviceModel: "small",
    inactiveOnDeviceModel: null,
    onlyFolder: null,
    isPartial: true,
  });
});

it("takes what tools have read out of the conversations that were left for longest, before they fill the device", () => {
  const kept = new Map([["other", "x".repeat(1_000_000)]]);
  const device = {
    // A getter, so that the count stays right while entries come and go.
    get length() {
      return kept.size;
    },
    key: (index: number) => [...kept.keys()][index] ?? null,
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, value: string) => void kept.set(key, value),
    removeItem: (key: string) => void kept.delete(key),
  } as Storage;
  const store = new ConversationStore(device, "vault");
  // The history is longer than 900,000 characters as JSON only while this result is whole, which
  // is what the check below measures. Five such conversations and the other entry come to about
  // 5.5 million characters.
  const answer = { type: "tool_result" as const, tool_use_id: "1", content: "x".repeat(900_000) };
  const history = [userMessage("What is in it?"), { role: "user" as const, content: [answer] }];
  const conversation = { ...newConversation(none, false), history };
  const ids = ["open", "oldest", "older", "new", "newest"];
  // The clock moves on by a second after each save. Saves within the same millisecond would leave
  // no telling which conversation was left for longest.
  vi.useFakeTimers();
  for (const id of ids) {
    store.save(id, conversation);
    vi.advanceTimersByTime(1000);
  }
  vi.useRealTimers();
  // The open conversation was saved first, so its age alone would make it the first to be
  // shortened. Only this condition spares it.
  shortenOldConversations(device, (id) => id === "open");
  expect(ids.map((id) => JSON.stringify(store.read(id)?.history).length > 900_000)).toEqual([
    ...[true, false, false],
    ...[true, true],
  ]);
  // The question stays word for word: only what the tool had read is taken out.
  expect(store.read("oldest")?.history[0]).toEqual(history[0]);
  expect(kept.has("other")).toBe(true);
});

it("keeps the words of each mode with the model that they were said to", () => {
  const conversation = newConversation(none, false);
  Object.assign(conversation, { history: [userMessage("A secret")], onDeviceModel: "small" });
  changeMode(conversation);
  // The other mode has no words yet, so the model stays "small" instead of becoming the null kept
  // for that mode.
  expect(conversation).toMatchObject({ history: [], onDeviceModel: "small" });
  // A provider's model is chosen for what is asked of the web.
  Object.assign(conversation, { history: [userMessage("The weather?")], onDeviceModel: null });
  changeMode(conversation);
  expect(conversation).toMatchObject({ history: [userMessage("A secret")], onDeviceModel: "small" });
  // Now the web's history has words, so its own null comes back rather than "small".
  changeMode(conversation);
  expect(conversation.onDeviceModel).toBeNull();
});

// A folder counts only if the first question was about it, and once lost it doesn't come back.
// With Team, null, Team, the null clears the folder, and the last Team differs from null and
// leaves it cleared.
it.each([
  [["Team", "Team"], true],
  [["Team", null, "Team"], false],
  [[null, "Team"], false],
  [["Team", "Plans"], false],
  [[null], false],
])("knows whether the model has seen one shared folder alone: %j", (folders, expected) => {
  const conversation = newConversation(none, false);
  const answers = folders.map((folder) => {
    // The question is added before the call, because a history of one message at most is taken for
    // the start.
    conversation.history = [...conversation.history, userMessage("And now?")];
    return staysInFolder(conversation, folder);
  });
  expect(answers.at(-1)).toBe(expected);
});

it("takes back what was asked of the web about a note's words, once the note is locked", () => {
  const plan = { id: "plan", content: "Buy the old orchard from Ann.\n" };
  // The conversation has no notes in its context, so the plan is tied to the question only if the
  // question quotes it.
  const ask = (text: string) => withAttached({ ...newConversation(none, true), history: [userMessage(text)] }, plan);
  const answer = { role: "assistant" as const, content: [{ type: "text" as const, text: "Ann sells it." }] };
  const kept = (text: string) => JSON.stringify(withholdNotes([...ask(text), answer], (id) => id === "plan"));
  expect(kept("Buy the old orchard from Ann.")).not.toMatch(/Ann/);
  // This question shares a subject with the note but quotes none of it, so the answer stays even
  // though it names Ann.
  expect(kept("Who sells orchards?")).toMatch(/Who sells.*Ann/);
});

it("asks the question of a tab once", () => {
  const store = openStore();
  expect([store.takeQuestion("c"), store.takeQuestion("c"), store.takeQuestion("d")]).toEqual([true, false, true]);
});

/**
 * Shared by the tests of the export and of the title. The first text has outer spaces and a line
 * break: the export trims it and keeps the break, while the title makes the break a space.
 */
const history: readonly ChatMessage[] = [
  userMessage("  When does\nit bloom? "),
  { role: "assistant", content: [{ type: "tool_use", id: "1", name: "read_note", input: {} }] },
  { role: "user", content: [{ type: "tool_result", tool_use_id: "1", content: "Secret" }] },
  { role: "assistant", content: [{ type: "text", text: "In May." }] },
];

it("saves what was said, without what tools were told", () => {
  const text = exportAssistantConversationMarkdown(history, { type: "file", fileId: "garden" });
  expect(text).toBe(
    "# Assistant conversation\n\n_Source file: garden_\n\n## You\n\nWhen does\nit bloom?\n\n## Assistant\n\nIn May.\n",
  );
});

it.each([
  [history, "AI — When does it bloom?"],
  [[userMessage("a".repeat(70))], `AI — ${"a".repeat(60)}`],
  [[], "AI — conversation"],
])("proposes a title", (messages, title) => {
  expect(proposedTitle(messages)).toBe(title);
});

// In the first case the formula holds a line break of its own, whose backslash and bracket mustn't
// be taken for another opening. Code, an empty formula and an opening without its closing stay as
// they were.
it.each([
  ["\\( x_1 \\) and \\[\na\\\\[1em]b\n\\] and $y$", "$x_1$ and $$a\\\\[1em]b$$ and $y$"],
  ["`\\(x\\)` and\n```\n\\[x\\]\n```", "`\\(x\\)` and\n```\n\\[x\\]\n```"],
  ["a \\[ \\] b \\( c", "a \\[ \\] b \\( c"],
])("has formulas of answers between dollar signs: %j", (answer, shown) => {
  expect(inDollarSigns(answer)).toBe(shown);
});

it("names the pictures that a saved answer would load from the web, and none that the person wrote", () => {
  const answer = (text: string): ChatMessage => ({ role: "assistant", content: [{ type: "text", text }] });
  const own = userMessage("![](https://mine.example/a.png)");
  // Neither address may appear: the picture is in the person's own message, and the answer has a
  // mere link.
  expect(describeCopy([own, answer("[A link](https://b.example)")])).not.toContain("example");
  expect(describeCopy([own, answer("![Apple](https://b.example/?words)")])).toMatch(
    /load .*:\nhttps:\/\/b\.example\/\?words$/,
  );
});
