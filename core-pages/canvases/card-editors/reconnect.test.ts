// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import type { BlockPickerHandle, BlockPickerOptions } from "../../../ui/editor/kit/block-links/block-picker";
import type { VaultDataLayer } from "../../../ui/vault/data-layer/vault-data-layer";
import { openReconnectBlockPicker, reconnectCanvasBlockReference } from "./reconnect-picker";

/**
 * The block that the first two tests lead a card to; its three members must all turn up in the
 * stored props.
 */
const FOUND = { noteId: "new", blockId: "k", lastKnownText: "Words" };

/**
 * Has just the members of the data layer that these tests reach, hence the cast through unknown.
 * The canvas stays a member of the object, so a test can read back what the code has stored.
 */
function openData(canvas: unknown) {
  const data = {
    canvas,
    ensureBlockAnchor: vi.fn(async () => "written"),
    getFile: (id: string) => ({ locked: id === "secret" }),
    // The text ends in an anchor comment, yet the last test expects plain "Words" as
    // lastKnownText: the marker must not get into a reference.
    resolveBlock: async () => ({ text: "Words  <!--^=written-anchor-->" }),
    async reviseCanvas(_: string, revise: (stored: unknown) => unknown) {
      // Assigned only after revise has returned, so a revise that throws leaves the old canvas in
      // place.
      data.canvas = revise(data.canvas);
    },
  };
  return data as unknown as VaultDataLayer & {
    canvas: { nodes: object[] };
    ensureBlockAnchor: typeof data.ensureBlockAnchor;
  };
}

// Without a mode in the request, the card keeps the "section" it already holds. A mode that is not
// known, such as "whatever", ends as "paragraph".
it.each([
  [undefined, "section"],
  ["section", "section"],
  ["whatever", "paragraph"],
])("leads a card to another block and keeps the rest of the canvas, with mode %s", async (mode, expected) => {
  const card = { id: "b", type: "block-card", x: 1, y: 2, width: 320, height: 180, later: 1 };
  const data = openData({
    nodes: [
      { ...card, props: { target: { kind: "block", id: "old", blockId: "x" }, mode: "section", own: 1 } },
      { ...card, id: "c" },
    ],
  });
  await reconnectCanvasBlockReference({ canvasId: "canvas", nodeId: "b", mode }, FOUND, data);
  // Members that are not listed here are not compared, but the length of the array is: the second
  // card must still be there, and own: 1 must survive beside the new target.
  expect(data.canvas.nodes).toMatchObject([
    {
      id: "b",
      props: { target: { kind: "block", id: "new", blockId: "k" }, mode: expected, lastKnownText: "Words", own: 1 },
    },
    { id: "c" },
  ]);
});

it("writes nothing for a card that is gone", async () => {
  const data = openData({ nodes: [] });
  const reconnecting = reconnectCanvasBlockReference({ canvasId: "canvas", nodeId: "b" }, FOUND, data);
  await expect(reconnecting).rejects.toThrow("Canvas node not found: b");
  expect(data.canvas).toEqual({ nodes: [] });
});

it("looks in the note first, then in the vault, and anchors the block that was picked", async () => {
  const opened: BlockPickerOptions[] = [];
  // Records the options of each opening and builds the bare dialog that the code under test adds
  // to. Replacing the children of the body leaves one dialog at a time, so the queries cannot hit
  // an earlier one.
  const picker = (options: BlockPickerOptions): BlockPickerHandle => {
    opened.push(options);
    const element = document.createElement("div");
    element.className = "quimbel-block-picker-dialog";
    element.innerHTML = `<input class="quimbel-block-picker-search"><div class="quimbel-block-picker-actions"></div>`;
    document.body.replaceChildren(element);
    return { element, close() {}, teardown() {} };
  };
  const data = openData(null);
  const onReconnect = vi.fn();
  openReconnectBlockPicker({ targetNoteId: "old", lastKnownText: "Old words", data, picker, onReconnect });
  expect(document.body.textContent).toContain("Old words");
  document.querySelector<HTMLElement>(".quimbel-reconnect-vault-search")!.click();
  expect(opened.map(({ scope, noteId }) => [scope, noteId])).toEqual([
    ["note", "old"],
    ["vault", null],
  ]);
  const block = { kind: "paragraph", text: "Words", lineStart: 0, lineEnd: 0 };
  // Picks in the second dialog, the one for the vault. Anchoring is asynchronous, so the pick is
  // awaited before the call is looked at; "written" is what the mocked ensureBlockAnchor gives
  // back.
  await opened[1]!.onPick({ noteId: "new", noteTitle: "New", noteSubdir: "", block } as never);
  expect(onReconnect.mock.calls[0]![0]).toMatchObject({ noteId: "new", blockId: "written", lastKnownText: "Words" });
});
