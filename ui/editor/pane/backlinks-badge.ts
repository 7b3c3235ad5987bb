import { countOf } from "../../../shared/count-of";
import { restAfter } from "../../../shared/slices";
import { buildElement } from "../../kit/build-element";

/** Says how many files refer to the note. Hidden while there are none. */
export function createBacklinksBadge(count: () => Promise<number>, onClick: () => void) {
  const element = buildElement("button", {
    type: "button",
    class: "editor-pane-backlinks-badge",
    hidden: true,
    onClick,
  });
  let isDestroyed = false;
  let isRunning = false;
  let isWanted = false;

  async function refresh(): Promise<void> {
    if (isDestroyed) return;
    isWanted = isRunning;
    if (isRunning) return;
    isRunning = true;
    const start = performance.now();
    const sources = await count().catch(() => 0);
    // Thousands of notes may change one after the other, as when links follow a new title.
    setTimeout(
      () => {
        isRunning = false;
        if (isWanted) void refresh();
      },
      restAfter(performance.now() - start),
    );
    if (isDestroyed) return;
    element.hidden = sources === 0;
    element.textContent = countOf(sources, "backlink");
    element.setAttribute("aria-label", `References from ${countOf(sources, "source")}`);
  }

  return {
    element,
    refresh,
    destroy() {
      isDestroyed = true;
    },
  };
}
