import { expect, it, vi } from "vitest";
import { LeaveGuard } from "./leave-guard";
import type { PageSession } from "./page-session";

it("asks the browser again to close a window when it was too busy to hear", async () => {
  vi.useFakeTimers();
  const listeners = new Map<string, (params: unknown) => void>();
  const emit = (event: string, params: unknown) => listeners.get(event)?.(params);
  const question = () => emit("Page.javascriptDialogOpening", { type: "beforeunload", hasBrowserHandler: true });
  const answers: boolean[] = [];
  let attempts = 0;
  const page = {
    targetId: "page",
    on: (event: string, listener: (params: unknown) => void) => listeners.set(event, listener),
    async send(method: string, { accept }: { accept?: boolean } = {}) {
      if (method === "Page.close" && ++attempts === 3) question();
      if (accept === undefined) return;
      answers.push(accept);
      emit("Page.javascriptDialogClosed", { result: accept });
    },
  };
  const saved = vi.fn(async () => true);
  new LeaveGuard(page as unknown as PageSession, () => {}).onAsk(saved);

  question();
  await vi.advanceTimersByTimeAsync(10_000);
  vi.useRealTimers();
  expect(answers).toEqual([false, true]);
  expect([attempts, saved.mock.calls.length]).toEqual([3, 1]);
});
