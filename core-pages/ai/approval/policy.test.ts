// @vitest-environment happy-dom
import { afterEach, expect, it, vi } from "vitest";
import type { AssistantData } from "../../../ui/ai/assistant/contracts";
import { TypingPause } from "../../../ui/kit/typing-pause";
import { createToolApprovalPolicy, RememberedApprovals } from "./policy";

afterEach(() => vi.useRealTimers());

it("asks two conversations' questions one after the other, and none under the second press of a double click", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "performance"] });
  const ask = (toolName: string) => {
    const typing = new TypingPause();
    const confirm = createToolApprovalPolicy({
      ...{ getMode: () => "every-time", approvals: new RememberedApprovals(), knowsSharedAlone: false },
      ...{ data: { isShared: () => false } as Partial<AssistantData> as AssistantData, whenQuiet: () => typing.wait() },
    });
    return confirm({ toolName, input: {} });
  };
  const asked = () => [...document.querySelectorAll('[role="dialog"] h2')].map(({ textContent }) => textContent);
  const answers = [ask("first"), ask("second")];
  await vi.advanceTimersByTimeAsync(2000);
  expect(asked()).toEqual(["AI wants to run first"]);
  const approve = document.querySelector<HTMLElement>('[data-testid="confirm-dialog-confirm"]')!;
  approve.dispatchEvent(new Event("pointerdown", { bubbles: true }));
  approve.click();
  await expect(answers[0]).resolves.toBe(true);
  await vi.advanceTimersByTimeAsync(500);
  expect(asked()).toEqual([]);
  await vi.advanceTimersByTimeAsync(500);
  expect(asked()).toEqual(["AI wants to run second"]);
});
