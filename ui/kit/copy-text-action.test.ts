// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { copyTextAction } from "./copy-text-action";

it("keeps offering words that the clipboard refuses", async () => {
  // The first copy is refused and later ones succeed, so the press on the message's button doesn't
  // bring up another message.
  const writeText = vi.fn().mockRejectedValueOnce(new Error("denied")).mockResolvedValue(undefined);
  vi.stubGlobal("navigator", { clipboard: { writeText } });
  copyTextAction(() => "my words").onClick();
  const again = () => document.querySelector<HTMLElement>(".quimbel-toast-action");
  await vi.waitFor(() => expect(again()?.textContent).toBe("Copy text"));
  expect(document.querySelector(".quimbel-toast-detail")?.textContent).toBe("my words");
  again()!.click();
  // No waiting is needed here, since the copy reaches `writeText` before its first await.
  expect(writeText.mock.calls).toEqual([["my words"], ["my words"]]);
  vi.unstubAllGlobals();
});
