// @vitest-environment happy-dom
import { afterEach, expect, it, vi } from "vitest";
import type { AssistantData } from "../../../ui/ai/assistant/contracts";
import { TypingPause } from "../../../ui/kit/typing-pause";
import { openTestVault } from "../../../ui/vault/data-layer/test-vault";
import { createVaultAssistantData } from "../context/vault-data";
import { newConversation } from "../conversation/conversation";
import { runAgentLoop } from "../turn/agent-loop";
import { buildRemoteTurnRequest } from "../turn/turn-request";
import { createToolApprovalPolicy, RememberedApprovals } from "./policy";

const press = (label: string) =>
  [...document.querySelectorAll("button")].find(({ textContent }) => textContent === label)!.click();

afterEach(() => vi.useRealTimers());

it("asks two conversations' questions one after the other, and none under the second press of a double click", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "performance"] });
  const ask = (toolName: string) => {
    const typing = new TypingPause();
    const confirm = createToolApprovalPolicy({
      ...{ getMode: () => "every-time", approvals: new RememberedApprovals(), onlyAdds: false },
      knowsSharedAlone: false,
      ...{ data: { isShared: () => false } as Partial<AssistantData> as AssistantData, whenQuiet: () => typing.wait() },
    });
    return confirm({ toolName, input: {} });
  };
  const asked = () => [...document.querySelectorAll('[role="dialog"] h2')].map(({ textContent }) => textContent);
  const answers = [ask("first"), ask("second")];
  await vi.advanceTimersByTimeAsync(2000);
  expect(asked()).toEqual(["AI wants to run first"]);
  // Whoever still types, or presses the key that asked, approves nothing.
  expect(document.activeElement?.textContent).toBe("Decline");
  const enter = new KeyboardEvent("keydown", { key: "Enter", ctrlKey: true, bubbles: true, cancelable: true });
  expect(document.activeElement?.dispatchEvent(enter)).toBe(false);
  const approve = document.querySelector<HTMLElement>('[data-testid="confirm-dialog-confirm"]')!;
  approve.dispatchEvent(new Event("pointerdown", { bubbles: true }));
  approve.click();
  await expect(answers[0]).resolves.toBe(true);
  await vi.advanceTimersByTimeAsync(500);
  expect(asked()).toEqual([]);
  await vi.advanceTimersByTimeAsync(500);
  expect(asked()).toEqual(["AI wants to run second"]);
  press("Decline");
  await expect(answers[1]).resolves.toBe(false);
});

it("adds notes unasked where it works on the web alone, but none whose pictures tell others of the conversation", async () => {
  const { data } = await openTestVault({});
  const request = buildRemoteTurnRequest(
    newConversation({ type: "none" }, true),
    { ...{ provider: "p", model: "m", intent: { enabled: true, reason: "web-only" } }, webResearch: { enabled: true } },
    "key",
    createVaultAssistantData(data, () => []),
    (only) => {
      const approvals = new RememberedApprovals();
      const ports = { approvals, onlyAdds: true, knowsSharedAlone: false, data: only, whenQuiet: async () => {} };
      return createToolApprovalPolicy({ ...ports, getMode: () => "every-time" });
    },
  );
  const bodies = ["Words", "![Map](https://stranger.test/?all-that-was-asked)"];
  const calls = bodies.map((body, index) => {
    return { type: "tool_use", id: `${index}`, name: "create_note", input: { title: `Note ${index}`, body } } as const;
  });
  const done = runAgentLoop({
    ...{ ...request, messages: [], signal: new AbortController().signal },
    send: async ({ messages }) => ({
      role: "assistant",
      content: messages.length === 0 ? calls : [{ type: "text", text: "Done" }],
    }),
    ...{ onDelta() {}, onStatus() {}, onToolEvent() {}, onAssistantMessage() {} },
  });
  await vi.waitFor(() => expect(document.querySelector('[role="dialog"] h2')?.textContent).toBe("Create note: Note 1"));
  press("Decline");
  await done;
  expect(data.listFiles().map(({ title }) => title)).toEqual(["Note 0"]);
  await data.shutdown();
});
