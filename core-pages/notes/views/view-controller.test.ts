/*
 * Runs the view controller on a pane and a map host that write what they are told into one shared
 * log, so tests can check both the view that won and the order of events. The host takes over the
 * map only after a promise called opening has settled, which a test can hold back or let fail.
 */
import { expect, it, vi } from "vitest";
import type { NoteView } from "../../../ui/mindmap/contracts/view-state";
import { createPaneViewController, type MindmapHost } from "./view-controller";

function setUp({ stored = "text" as NoteView, opening = Promise.resolve() as Promise<unknown> } = {}) {
  const log: string[] = [];
  // The stored view is known before the text is open.
  let isTextOpen = stored !== "outline";
  let shown: "text" | "mindmap" = "text";
  const mindmapHost: MindmapHost = {
    ready: Promise.resolve({ mode: stored }),
    getMode: () => shown,
    // The mode is set after the wait, so a failed opening leaves the former one shown.
    async setMode(mode) {
      if (mode === "mindmap") await opening;
      shown = mode;
      return mode;
    },
    // push returns the new length, so the comparison both logs and answers true.
    persistMode: async (mode) => log.push(`kept ${mode}`) > 0,
    cancelPendingRestore: vi.fn(),
  };
  const views = createPaneViewController({
    editorPane: {
      setOutlinePresentation: (on) => log.push(`outline ${on}`) > 0,
      canPresentOutline: () => isTextOpen,
      whenCompositionEnded: () => null,
      focus: () => log.push("focus"),
    },
    mindmapHost,
    // Until this has run, the outline isn't among the available modes, and asking for it would
    // give the text.
    async whenEditorOpens() {
      isTextOpen = true;
    },
    onModeChange: (mode) => log.push(`now ${mode}`),
    onError: (error) => log.push(String(error)),
  });
  return { views, log, getShown: () => shown };
}

it("goes round the views, and remembers the last one", async () => {
  const { views, log } = setUp();
  // From the last of the three views the index wraps, (2 + 1) % 3 = 0, back to the text.
  expect([await views.cycle(), await views.cycle(), await views.cycle()]).toEqual(["outline", "mindmap", "text"]);
  expect(log.filter((entry) => entry.startsWith("kept"))).toEqual(["kept outline", "kept mindmap", "kept text"]);
});

it("shows only the view that was asked for last", async () => {
  let open = () => {};
  const opening = new Promise<void>((resolve) => {
    open = resolve;
  });
  const { views, log } = setUp({ opening });
  const first = views.setMode("mindmap");
  const second = views.setMode("text");
  open();
  // The second request comes while the first still waits for the composition to end. The first
  // then finds its number outdated and returns the current mode, "text".
  expect([await first, await second]).toEqual(["text", "text"]);
  expect(log).not.toContain("now mindmap");
  expect(log).not.toContain("kept mindmap");
});

it("stays in the text, and says why, when the map can't be opened", async () => {
  const opening = Promise.reject(new Error("no map"));
  // Keeps the rejection from counting as unhandled before the host awaits it; the host still sees
  // it.
  opening.catch(() => {});
  const { views, log } = setUp({ opening });
  expect(await views.setMode("mindmap")).toBe("text");
  expect(log).toContain("Error: no map");
  expect(log.some((entry) => entry.startsWith("kept"))).toBe(false);
});

it("restores an outline, unless somebody has chosen another view meanwhile", async () => {
  const restored = setUp({ stored: "outline" });
  expect(await restored.views.ready).toBe("outline");
  const chosen = setUp({ stored: "outline" });
  // The choice raises the switch count before the restore gets to look at it, so the stored
  // outline is dropped.
  await Promise.all([chosen.views.setMode("mindmap"), chosen.views.ready]);
  expect(chosen.views.getMode()).toBe("mindmap");
  expect(await chosen.views.prepareForLineNavigation()).toBe("text");
  expect(chosen.log.at(-1)).toBe("now text");
});
