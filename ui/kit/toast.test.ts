// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { showToast } from "./toast";

const toasts = () => [...document.querySelectorAll(".quimbel-toast-message")].map((message) => message.textContent);

beforeEach(() => {
  vi.useFakeTimers();
});
// Pending timers run while they are still fake, so no toast's removal is left over. Emptying the
// body also takes the container away, and the next toast builds a new one.
afterEach(() => {
  vi.runAllTimers();
  vi.useRealTimers();
  document.body.replaceChildren();
});

it("goes by itself, once, in its own time", () => {
  const onDismiss = vi.fn();
  const dismiss = showToast({ message: "Saved.", onDismiss });
  showToast({ message: "Stays.", duration: 0 });
  expect(toasts()).toEqual(["Saved.", "Stays."]);
  vi.advanceTimersByTime(6000);
  // The time has run out already, so this second dismissal must not report "programmatic" as well.
  dismiss();
  expect(onDismiss.mock.calls).toEqual([[{ reason: "timeout" }]]);
  // Long enough for the first toast to finish leaving; one with duration 0 never gets a timer.
  vi.advanceTimersByTime(60_000);
  expect(toasts()).toEqual(["Stays."]);
});

it("is dismissed even when the caller's action fails", () => {
  // The error is caught and logged by `showToast`, so the log is kept quiet here.
  vi.spyOn(console, "error").mockImplementation(() => {});
  const onDismiss = vi.fn();
  const onClick = () => {
    throw new Error("no");
  };
  showToast({ message: "Moved.", action: { label: "Undo", onClick }, onDismiss });
  document.querySelector<HTMLElement>(".quimbel-toast-action")!.click();
  expect(onDismiss).toHaveBeenCalledWith({ reason: "action" });
});

it("acts once, however often its answer is pressed", () => {
  const onClick = vi.fn();
  showToast({ message: "Moved.", action: { label: "Undo", onClick } });
  const undo = document.querySelector<HTMLElement>(".quimbel-toast-action")!;
  // A dismissed toast stays in the document for another 200 ms while it leaves, so the second
  // click still reaches the button.
  for (let press = 0; press < 2; press += 1) undo.click();
  expect(onClick).toHaveBeenCalledOnce();
});

it("shows details on demand, and nothing that is incomplete", () => {
  showToast({ message: "" });
  expect(document.getElementById("quimbel-toast-container")).toBeNull();
  // A detail without text gets no link, and an action without `onClick` no button, so the close
  // button is the only one left.
  showToast({ message: "A", detail: { label: "Why", text: "" }, action: { label: "Go" } as never });
  expect(document.querySelectorAll(".quimbel-toast button")).toHaveLength(1);
  showToast({ message: "B", detail: { label: "Why", text: "<b>disk full</b>" } });
  const link = document.querySelector<HTMLElement>(".quimbel-toast-detail-link")!;
  const detail = document.querySelector<HTMLElement>(".quimbel-toast-detail")!;
  // The tags come back as written, which shows that the detail is set as text and not as markup.
  expect([detail.hidden, detail.textContent]).toEqual([true, "<b>disk full</b>"]);
  link.click();
  expect([detail.hidden, link.getAttribute("aria-expanded")]).toEqual([false, "true"]);
});

it("stands above a control that has the focus, and not on it", () => {
  // Given as x, y, width and height. The button spans 700 to 800 across and 600 to 632 down, the
  // toast 600 to 880 and 610 to 650, so they overlap. The text area overlaps the toast too, but at
  // 640 it is far taller than the 60 up to which a control is kept in sight.
  const rects = { BUTTON: [700, 600, 100, 32], DIV: [600, 610, 280, 40], TEXTAREA: [300, 50, 600, 640] } as const;
  vi.spyOn(HTMLElement.prototype, "getBoundingClientRect").mockImplementation(function (this: HTMLElement) {
    const [x, y, width, height] = rects[this.tagName as keyof typeof rects];
    return new DOMRect(x, y, width, height);
  });
  const [save, text] = ["button", "textarea"].map((name) => document.body.appendChild(document.createElement(name)));
  save!.focus();
  showToast({ message: "Saved.", duration: 0 });
  const { style } = document.getElementById("quimbel-toast-container")!;
  // The messages' lower edge stands 8 pixels above the button's top at 600.
  expect(style.bottom).toBe(`${innerHeight - 600 + 8}px`);
  // Moving the focus is enough to place the messages anew, through the container's `focusin`
  // listener on the document.
  text!.focus();
  expect(style.bottom).toBe("");
  vi.restoreAllMocks();
});
