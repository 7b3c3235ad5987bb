// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { AnswerView } from "./answer-view";

it("lets pictures of the web be dragged into a note only once somebody has seen their addresses", async () => {
  const answer = new AnswerView({ dataModule: null });
  document.body.append(answer.element);
  answer.finish("Plain words\n\n![](https://a.example/?secret)");
  const [plain, picture] = [...document.querySelectorAll(".ai-block-handle")];
  // Gives null if the handle cancelled the drag, otherwise the text it set first.
  const drag = (handle: Element) => {
    const setData = vi.fn();
    const event = Object.assign(new Event("dragstart", { cancelable: true }), { dataTransfer: { setData } });
    handle.dispatchEvent(event);
    return event.defaultPrevented ? null : setData.mock.calls[0]![1];
  };
  expect(drag(plain!)).toBe("Plain words");
  // The refused drag is what opens the dialog, so it has to come before the dialog is looked for.
  expect(drag(picture!)).toBeNull();
  const dialog = document.querySelector('[role="dialog"], [role="alertdialog"]')!;
  expect(dialog.textContent).toContain("https://a.example/?secret");
  document.querySelector<HTMLElement>('[data-testid="confirm-dialog-confirm"]')!.click();
  // The permission takes hold once the dialog's promise has resolved, after the click has
  // returned, so the drag is tried until it passes.
  await vi.waitFor(() => expect(drag(picture!)).toBe("![](https://a.example/?secret)"));
});
