// @vitest-environment happy-dom
import { expect, it } from "vitest";
import { followWindowParts } from "./window-parts";

it("comes back to the files, and not to the line beside them that Tab has passed", () => {
  document.body.innerHTML = `
    <div class="app-frame">
      <aside><div role="treeitem" tabindex="0">Plan</div><div role="separator" tabindex="0"></div></aside>
      <main class="ws-leaf"><button>Page</button></main>
    </div>`;
  const goOn = followWindowParts();
  // Focuses the tree item, the separator and the button in document order, as Tab would. The
  // separator is the last thing focused in the aside, so remembering it would make the step back
  // end there.
  for (const element of document.querySelectorAll<HTMLElement>("[tabindex], button")) element.focus();
  goOn(-1);
  expect(document.activeElement?.textContent).toBe("Plan");
});
