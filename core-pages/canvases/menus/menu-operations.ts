/*
 * Carries out what is chosen in the palettes and menus of a board. Right clicks only write a menu
 * request into the view state; the choice comes back through runCanvasAction, which looks up its
 * id in the ACTIONS table. The entries there make a node, some after asking in a dialog, and pass
 * it to add, which also selects it. Several then start writing in the new node, which has to be on
 * the board first.
 */
import { messageOf } from "../../../shared/error-message";
import { showPromptDialog } from "../../../ui/kit/dialogs";
import { leaveNewNoteClosed } from "../../../ui/kit/new-note-focus";
import { showToast } from "../../../ui/kit/toast";
import { FRAME_NODE } from "../../../ui/records/canvas/constants";
import { fitFrameBoundsToChildren } from "../../../ui/records/canvas/frames";
import {
  makeAggregateWidgetNode,
  makeAnnotationNode,
  makeArrowNode,
  makeFrameNode,
  makeItemCardNode,
  makeLinkCardNode,
  makeSearchWidgetNode,
} from "../../../ui/records/canvas/node-factories";
import type { CanvasNode, CanvasPoint } from "../../../ui/records/canvas/types";
import { shellActions } from "../../../ui/records/workspace/shell-actions";
import { showSearchQueryDialog } from "../../../ui/search/inputs/search-query-dialog";
import { isWithheld } from "../../../ui/vault/index/withheld";
import { getSettings } from "../../../ui/vault/settings/settings";
import type { CanvasEditorInternals, MenuOperations } from "../contracts/editor";
import type { CanvasMouseEvent } from "../contracts/node-data";
import { beginWriting } from "../editor/begin-editing";
import { bringIntoView } from "../editor/bring-into-view";

/** What the palettes and menus of a board do. */
export function createMenuOperations(editor: CanvasEditorInternals): MenuOperations {
  const placeOf = ({ clientX: x, clientY: y }: CanvasMouseEvent) => ({
    x,
    y,
    flowPosition: editor.screenToFlow({ x, y }),
  });
  return {
    onCanvasContextMenu(event) {
      event.preventDefault();
      // The browser's menu is held back even for a reader, who then gets no menu at all here.
      if (!editor.isReadOnly()) editor.view.set({ menu: { kind: "add", ...placeOf(event) } });
    },
    onAnnotationContextMenu(nodeId, event) {
      event.preventDefault();
      // Keeps the event from also reaching the board, whose handler would replace this request
      // with one for adding.
      event.stopPropagation();
      editor.view.set({ menu: { kind: "annotation", ...placeOf(event), nodeId } });
    },
    runCanvasAction(actionId, position) {
      // The table entries don't check this themselves, so this is where a read-only canvas is kept
      // from additions.
      if (editor.isReadOnly()) return;
      const run = ACTIONS[actionId];
      // Nodes get whole numbers as their corner: 12.4 and 80.6 become 12 and 81.
      const corner = { x: Math.round(position.x), y: Math.round(position.y) };
      // An id without an entry does nothing. Entries that ask something first return a promise,
      // and its rejection ends in the toast.
      Promise.resolve(run?.(editor, corner)).catch((error: unknown) => {
        showToast({ message: `Could not add that to the canvas: ${messageOf(error)}` });
      });
    },
    frameCanvasSelection() {
      const selected = new Set(editor.selectedIds());
      // Selected frames are left out, so a frame is not put inside another one; a selection of
      // nothing but frames makes none.
      const children = editor.canvasNodes().filter(({ id, type }) => selected.has(id) && type !== FRAME_NODE);
      if (children.length === 0) return;
      const frame = makeFrameNode(children.map(({ id }) => id));
      // The frame was made without a place, so the bounds worked out from its children are laid
      // over it.
      add(editor, { ...frame, ...fitFrameBoundsToChildren(frame, children) });
      beginWriting(editor, frame.id);
    },
  };
}

/** What each entry of the action table puts on the board, with its top-left corner at the place. */
const ACTIONS: Readonly<Record<string, (editor: CanvasEditorInternals, position: CanvasPoint) => unknown>> = {
  note: (editor, position) =>
    (editor.page.openNewFileDialog ?? shellActions.newNoteFromShell)?.({
      defaultType: "note",
      isPrivate: isWithheld(editor.data.getFile(editor.canvasId) ?? {}),
      // The card is added only once the note exists, at the place chosen before the dialog opened.
      onCreated({ id }) {
        const card = makeItemCardNode({ kind: "meta", id }, position);
        add(editor, card);
        // Who makes a note has something to write.
        if (!beginWriting(editor, card.id)) leaveNewNoteClosed();
      },
    }),
  find: (editor) => editor.view.set({ isFinderOpen: true }),
  async link(editor, position) {
    const address = await showPromptDialog({
      heading: "Add a web link",
      placeholder: "https://",
      confirmText: "Add",
      validate: (value) => (webAddress(value) ? null : "Enter the address of a web page."),
    });
    const url = address && webAddress(address);
    if (url) add(editor, makeLinkCardNode(url, position));
  },
  annotation(editor, position) {
    const text = makeAnnotationNode(position);
    add(editor, text);
    editor.view.set({ tool: "select", editingId: text.id });
  },
  arrow: (editor, position) =>
    add(editor, makeArrowNode([position], { pathStyle: getSettings().general.canvasArrowPathStyle })),
  frame(editor, position) {
    const frame = makeFrameNode([], position);
    add(editor, frame);
    beginWriting(editor, frame.id);
  },
  async search(editor, position) {
    const query = await showSearchQueryDialog({
      vault: () => editor.data,
      heading: "Live search",
      message: "The card shows what the search finds, and keeps up with the vault.",
      defaultValue: "type:note",
      confirmText: "Add",
    });
    // Cancelled, so no card is made.
    if (query === null) return;
    const card = makeSearchWidgetNode(query, position);
    add(editor, card);
    bringIntoView(editor, [card.id]);
  },
  aggregate: (editor, position) => add(editor, makeAggregateWidgetNode(undefined, position)),
};

function add(editor: CanvasEditorInternals, node: CanvasNode): void {
  editor.addNodes([node], { select: true });
}

/** The address of a page as people type it: "example.org" will do. */
export function webAddress(text: string): string | null {
  const typed = text.trim();
  // A scheme is kept as typed, anything else gets https. The second test is for a host with a
  // port: "localhost:3000" looks like a scheme too, but the digit after the colon shows it isn't
  // one.
  const address = /^[a-z][a-z\d+.-]*:/i.test(typed) && !/^[^:/]+:\d/.test(typed) ? typed : `https://${typed}`;
  // Spaces are refused by hand, since the URL parser would accept them in a path and encode them.
  // Asking canParse first keeps the constructor below from throwing.
  if (/\s/.test(typed) || !URL.canParse(address)) return null;
  const { protocol, hostname } = new URL(address);
  const isPage = protocol === "https:" || protocol === "http:";
  // A single word such as "oats" would parse as a host, so a dot is required, except for
  // localhost. Schemes like "mailto:" fail on the protocol.
  return isPage && (hostname.includes(".") || hostname === "localhost") ? address : null;
}
