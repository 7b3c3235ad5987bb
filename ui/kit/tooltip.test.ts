// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { buildElement } from "./build-element";
import { installTooltips } from "./tooltip";

it("goes on telling what is so, while it is shown", async () => {
  const uninstall = installTooltips();
  const button = buildElement("button", { "data-tooltip": "Syncing" });
  document.body.replaceChildren(button);
  const shown = () => [...document.querySelectorAll(".kit-tooltip")].map(({ textContent }) => textContent);
  // The listener sits on the document, so the event has to bubble. Timers are real here: the
  // tooltip comes after 450 ms, which `waitFor` sits out.
  button.dispatchEvent(new Event("pointerover", { bubbles: true }));
  await vi.waitFor(() => expect(shown()).toEqual(["Syncing"]));
  button.dataset.tooltip = "Synced";
  // A mutation observer reports after the current code has run, hence another wait.
  await vi.waitFor(() => expect(shown()).toEqual(["Synced"]));
  uninstall();
  expect(shown()).toEqual([]);
});
