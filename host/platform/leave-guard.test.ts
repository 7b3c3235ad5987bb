import { expect, it, vi } from "vitest";
import { LeaveGuard } from "./leave-guard";
import { BROWSER_ORIGIN } from "./origin";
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
      // The first two attempts to close go unheard; the third brings the question from within the
      // call, by which time the guard is already listening for it.
      if (method === "Page.close" && ++attempts === 3) question();
      if (accept === undefined) return;
      answers.push(accept);
      emit("Page.javascriptDialogClosed", { result: accept });
    },
  };
  const saved = vi.fn(async () => true);
  new LeaveGuard(page as unknown as PageSession, () => {}).onAsk(saved);

  question();
  // Room for 20 reminders of 500 ms, so exactly three attempts prove that the guard stopped once
  // it was heard.
  await vi.advanceTimersByTimeAsync(10_000);
  vi.useRealTimers();
  expect(answers).toEqual([false, true]);
  expect([attempts, saved.mock.calls.length]).toEqual([3, 1]);
});

function guardPage() {
  const listeners = new Map<string, (params: unknown) => void>();
  const emit = (event: string, params: unknown) => listeners.get(event)?.(params);
  const sent: string[] = [];
  const page = {
    targetId: "page",
    on: (event: string, listener: (params: unknown) => void) => listeners.set(event, listener),
    send: async (method: string) => void sent.push(method),
  };
  return {
    guard: new LeaveGuard(page as unknown as PageSession, () => {}),
    sent,
    reload: () =>
      emit("Page.frameRequestedNavigation", { frameId: "page", url: `${BROWSER_ORIGIN}/`, reason: "reload" }),
    /** The browser's question, which ends with "stay". */
    async ask() {
      // Opening comes first: the guard's answer sets up the promise that the closing event
      // resolves.
      emit("Page.javascriptDialogOpening", { type: "beforeunload", hasBrowserHandler: true });
      emit("Page.javascriptDialogClosed", { result: false });
      await vi.advanceTimersByTimeAsync(0);
    },
  };
}

it("reloads, and doesn't close, a page that was slow to come out with its question", async () => {
  vi.useFakeTimers();
  const { sent, reload, ask } = guardPage();
  reload();
  // Well past the 500 ms after which a request that is no reload would be forgotten.
  await vi.advanceTimersByTimeAsync(3_000);
  await ask();
  vi.useRealTimers();
  expect(sent).toEqual(["Page.handleJavaScriptDialog", "Page.reload"]);
});

it("closes, and doesn't reload, a window whose user has called off a reload", async () => {
  vi.useFakeTimers();
  const { guard, sent, reload, ask } = guardPage();
  guard.onAsk(async () => false);
  await guard.leave(async () => reload());
  // The save failed, so this question is left to the user and nothing is sent; "stay" then resets
  // the guard.
  await ask();
  await vi.advanceTimersByTimeAsync(3_000);
  await ask();
  vi.useRealTimers();
  expect(sent).toEqual(["Page.handleJavaScriptDialog", "Page.close"]);
});
