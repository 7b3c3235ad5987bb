/*
 * Turns key presses on the mind map into work for the session and its controller, and answers
 * whether the key was taken. A press with Ctrl or Meta goes its own way; another is tried as an
 * arrow, Escape, fit or zoom, and at last as a key for the selected node. While a command is
 * pending, undo, redo, Enter, Tab and the deleting keys wait frame by frame, and come to nothing
 * if the map closes meanwhile.
 */
import { messageOf } from "../../../shared/error-message";
import { commandKey } from "../../kit/command-key";
import { copyTextToClipboard } from "../../kit/copy-text";
import { keepTyping } from "../../kit/keep-typing";
import type { MindmapArrow } from "../contracts/controller";
import { MINDMAP_ROOT_ID } from "../contracts/ids";
import type { MindmapLayoutNode } from "../contracts/layout";
import type { FrameGestures } from "./frame-gestures";
import { createHeading, createText, shiftHeading } from "./label-actions";
import { toggleSelected } from "./node-selection";
import type { SurfaceSession } from "./surface-session";

const ARROWS: Readonly<Record<string, MindmapArrow>> = {
  ArrowLeft: "left",
  ArrowRight: "right",
  ArrowUp: "up",
  ArrowDown: "down",
};
const ZOOM_STEP = 1.25;

/** The keys of the map, for whoever writes a plan without the mouse. True for a key that it has taken. */
export function runSurfaceKey(session: SurfaceSession, gestures: FrameGestures, event: KeyboardEvent): boolean {
  const { key, shiftKey, altKey } = event;
  const isCommand = event.ctrlKey || event.metaKey;
  // Nothing further down is tried with Ctrl or Meta held, so Ctrl with an arrow or a plus is not
  // taken.
  if (isCommand) return runCommandKey(session, event);
  const arrow = ARROWS[key];
  if (arrow) return runArrow(session, arrow, { shiftKey, altKey });
  if (key === "Escape") return leadOut(session, gestures);
  // The code names the physical key; with Shift held, `key` would be "!" or whatever the layout
  // puts there.
  if (shiftKey && event.code === "Digit1") return done(() => session.fit());
  if (shiftKey && event.code === "Digit2") return done(() => session.fit(selectedNodes(session)));
  const centre = { x: session.state.frame.width / 2, y: session.state.frame.height / 2 };
  if (key === "+" || key === "=") return done(() => session.viewport.zoomAt(centre, ZOOM_STEP));
  // 1 / 1.25 = 0.8, so one step out undoes one step in.
  if (key === "-") return done(() => session.viewport.zoomAt(centre, 1 / ZOOM_STEP));
  const node = session.selected;
  return node ? runNodeKey(session, node, event) : false;
}

function runNodeKey(session: SurfaceSession, node: MindmapLayoutNode, event: KeyboardEvent) {
  const { controller } = session;
  const { key, shiftKey, altKey } = event;
  // The key counts as taken at once, though its work comes later. With Alt it isn't held back:
  // Alt+Enter goes straight on to createText.
  if (isSaving(session) && !altKey && /^(Enter|Tab|Delete|Backspace)$/.test(key)) {
    return done(() => runOnceSaved(session, event));
  }
  const isSeveral = session.snapshot.selectionIds.length > 1;
  switch (key) {
    case "Enter":
      if (altKey) return done(() => createText(session, node));
      if (node.kind === "block") return done(() => editText(session, node));
      return done(() => createHeading(session, node, shiftKey ? "child" : "sibling"));
    case "F2":
      return done(() => (node.kind === "block" ? editText(session, node) : session.editLabel(node.id)));
    case "Tab": {
      const direction = shiftKey ? "outdent" : "indent";
      // In a note that is only read, mayWrite has already said so; nothing is sent, yet the key is
      // still taken.
      if (isSeveral) return done(() => session.mayWrite() && session.report(controller.bulkIndent(direction)));
      if (node.kind !== "heading") return false;
      return done(async () => {
        await shiftHeading(session, node, direction);
        showSelected(session);
      });
    }
    case "Delete":
    case "Backspace":
      return done(() => deleteSelected(session));
    case "F10":
      return shiftKey && done(() => openPalette(session));
    case "ContextMenu":
      return done(() => openPalette(session));
    default:
      return false;
  }
}

/** While a heading gets its anchor, or a place is saved, the note takes no other command. */
function isSaving({ snapshot }: SurfaceSession): boolean {
  // A pending "confirm" doesn't count as saving, so no key waits for it.
  return snapshot.pending !== null && snapshot.pending !== "confirm";
}

async function runOnceSaved(session: SurfaceSession, event: KeyboardEvent): Promise<void> {
  // Called before the wait, so that it starts with the very key that was held back. Its result
  // then hears whether the map is still open.
  const handOverTyping = keepTyping({ first: event });
  handOverTyping(await untilSaved(session));
}

/** False when the map was closed meanwhile. */
async function untilSaved(session: SurfaceSession): Promise<boolean> {
  const isOpen = () => session.root?.isConnected === true;
  // The promise hands its resolve function to requestAnimationFrame, so each round lasts one
  // frame. A closed map ends the loop even if the command is still pending.
  while (isOpen() && isSaving(session)) await new Promise(requestAnimationFrame);
  return isOpen();
}

/** Shows the actions of the selected node, and gives them the keys. */
function openPalette(session: SurfaceSession): void {
  session.store.set({ wantsPalette: true });
  // The buttons may be in the document only after the state has been drawn, hence the next frame.
  requestAnimationFrame(() => {
    session.root?.querySelector<HTMLElement>(".canvas-mindmap-overlay-palette button")?.focus({ preventScroll: true });
  });
}

function runCommandKey(session: SurfaceSession, event: KeyboardEvent): boolean {
  const { controller } = session;
  const node = session.selected;
  switch (commandKey(event)) {
    case "z":
      return done(() => stepBack(session, event.shiftKey ? "redo" : "undo"));
    case "y":
      return done(() => stepBack(session, "redo"));
    case "a":
      return done(() =>
        controller.selectMany(
          session.snapshot.model.nodes.filter(({ kind }) => kind === "heading").map(({ id }) => id),
        ),
      );
    case "c":
      // With nothing gathered to copy the key is not taken.
      return controller.bulkSelectionText() !== null && done(() => copySelection(session));
    case "enter":
      return node ? done(() => session.props.onOpenHeading?.(node)) : false;
    default:
      return false;
  }
}

/** Arrows go from node to node; with Shift they gather them, with Alt they carry the node along. */
function runArrow(
  session: SurfaceSession,
  arrow: MindmapArrow,
  { shiftKey, altKey }: { readonly shiftKey: boolean; readonly altKey: boolean },
): boolean {
  const { controller } = session;
  const node = session.selected;
  // Without a selection any arrow, even with Shift or Alt, starts at the root.
  if (!node) return done(() => goTo(session, MINDMAP_ROOT_ID));
  if (altKey) return done(() => carry(session, node, arrow));
  return done(() => {
    // Both are read before moveFocus, as `session.snapshot` asks the controller anew each time.
    const before = session.snapshot.selectedId;
    const { selectionIds } = session.snapshot;
    controller.moveFocus(arrow);
    const { selectedId } = session.snapshot;
    if (selectedId === before) return;
    if (shiftKey && selectedId !== null) {
      // The first Shift+arrow gathers the starting node too: from a to b with nothing gathered, a
      // is selected and then b added. One gathered before is not toggled again.
      if (selectionIds.length === 0 && before !== null) controller.selectMany([before]);
      if (!selectionIds.includes(selectedId)) toggleSelected(session, selectedId);
    } else if (selectionIds.length > 0) controller.selectMany([]);
    showSelected(session);
  });
}

/** Moves a heading or a text up or down among its siblings, or a heading in or out of its parent. */
async function carry(session: SurfaceSession, node: MindmapLayoutNode, arrow: MindmapArrow): Promise<void> {
  if (!session.mayWrite()) return;
  const { controller } = session;
  if (node.kind === "block") {
    if (arrow === "up" || arrow === "down") await session.report(controller.moveBlock(node.id, arrow));
    showSelected(session);
    return;
  }
  if (node.kind !== "heading") return;
  if (arrow === "left" || arrow === "right") {
    // Right of the centre, where side is 0 or more, the right arrow leads deeper; on the left side
    // the left arrow does: false === false gives "indent".
    const isOutwards = (arrow === "right") === node.side >= 0;
    await shiftHeading(session, node, isOutwards ? "indent" : "outdent");
  } else {
    const siblings = session.snapshot.model.nodes
      .filter((one) => one.kind === "heading" && one.parentId === node.parentId && one.side === node.side)
      .sort((a, b) => a.y - b.y);
    // Siblings are in the order seen on the map, on one side only. Past either end there is no
    // neighbour, and nothing is moved.
    const neighbour = siblings[siblings.findIndex(({ id }) => id === node.id) + (arrow === "down" ? 1 : -1)];
    if (!neighbour) return;
    // What stands further down on the map may stand further up in the note, as left of the centre.
    const isLater = "sourceIndex" in neighbour && neighbour.sourceIndex > node.sourceIndex;
    // For example, a node with sourceIndex 5 carried down past one with 3 goes "before" it.
    const placement = isLater ? "after" : "before";
    await session.report(controller.move({ source: node, destination: neighbour, placement }));
  }
  showSelected(session);
}

/** Each press of Escape leads one step further out: of a gesture, a selection, a focus, and at last of the map. */
function leadOut(session: SurfaceSession, gestures: FrameGestures): boolean {
  const { controller, state, store } = session;
  const { selectionIds, selectedId, focus } = session.snapshot;
  if (gestures.isActive) gestures.abandon();
  else if (state.drag) store.set({ drag: null });
  else if (state.picking) store.set({ picking: false });
  else if (selectionIds.length > 0) controller.selectMany([]);
  else if (state.selectMode) store.set({ selectMode: false });
  else if (focus) {
    // From a path of a, b, c the focus goes to b; a path of one entry has no second last, and null
    // is passed.
    controller.focus(focus.path.at(-2)?.id ?? null);
    showSelected(session);
  } else if (selectedId !== null) {
    session.select(null);
    session.root?.focus({ preventScroll: true });
  } else return false;
  return true;
}

export async function copySelection(session: SurfaceSession): Promise<void> {
  const selection = session.controller.bulkSelectionText();
  if (!selection) return;
  try {
    await copyTextToClipboard(selection.text);
    session.notify("Copied.");
  } catch (error) {
    session.notify(`Could not copy: ${messageOf(error)}`);
  }
}

export function deleteSelected(session: SurfaceSession): void {
  if (!session.mayWrite()) return;
  const { controller, snapshot } = session;
  const isSeveral = snapshot.selectionIds.length > 1;
  const deleted = isSeveral ? controller.bulkDelete() : controller.deleteNode();
  // `report` catches a failure and resolves with null, so the keys come back either way.
  void session.report(deleted).then(() => session.focusSoon());
}

export function editText(session: SurfaceSession, node: MindmapLayoutNode): void {
  // Where the text can't be edited here, its place is opened instead, without a notice.
  if (node.capabilities.editText && session.isWritable) void session.report(session.controller.beginBlockEdit(node.id));
  else session.props.onOpenHeading?.(node);
}

async function stepBack(session: SurfaceSession, direction: "undo" | "redo"): Promise<void> {
  if (!session.mayWrite()) return;
  // Kept from before the wait, as isSaving is false after it.
  const hasToWait = isSaving(session);
  if (hasToWait && !(await untilSaved(session))) return;
  void session.report(session.controller[direction]());
  session.selectNearest();
  // During a wait the person may have gone elsewhere; takeKeysBack then leaves the keys there,
  // while focusSoon wouldn't look.
  if (hasToWait) session.takeKeysBack();
  else session.focusSoon();
}

function goTo(session: SurfaceSession, id: string): void {
  session.select(id);
  showSelected(session);
}

function showSelected(session: SurfaceSession): void {
  session.focusSoon();
  // The selected node is looked up a frame later, so that a layout made meanwhile counts.
  requestAnimationFrame(() => session.reveal(session.selected));
}

export function selectedNodes(session: SurfaceSession): readonly MindmapLayoutNode[] {
  const { selectionIds, selectedId, model } = session.snapshot;
  // Several gathered nodes go before the single selected one. With neither, the set holds only
  // null, no node matches, and the whole map is returned.
  const ids = new Set(selectionIds.length > 0 ? selectionIds : [selectedId]);
  const nodes = model.nodes.filter(({ id }) => ids.has(id));
  return nodes.length > 0 ? nodes : model.nodes;
}

/**
 * Doesn't await: a promise from `work` runs on while the key is already reported as taken.
 */
function done(work: () => unknown): true {
  work();
  return true;
}
