/*
 * Decides what a press does to a selection of several nodes. The press either acts at once and
 * swallows the event, or leaves a note in pending for the click that follows; click carries it
 * out, and forget drops it when a drag begins instead. So press must come before click, and both
 * before the node's own handlers if swallowing is to keep events from them.
 */
import { MINDMAP_ROOT_ID } from "../contracts/ids";
import type { SurfaceSession } from "./surface-session";

const NODE = "[data-mindmap-node-id]";
const LINKS = "a, .md-wikilink, .md-tag-pill, .md-mention-pill";

/** What a press on a node does to the selection, before the node itself hears of it. */
export class NodeSelection {
  /** What the click after the press still has to do. */
  private pending: "swallow" | { readonly narrowTo: string } | null = null;

  constructor(private readonly session: SurfaceSession) {}

  press(event: PointerEvent): void {
    // A press whose click didn't come must leave nothing for a later click.
    this.pending = null;
    if (event.button !== 0 || !(event.target instanceof Element)) return;
    const { session } = this;
    const { target } = event;
    const id = target.closest<HTMLElement>(NODE)?.dataset["mindmapNodeId"];
    if (id === undefined) {
      const isToolbar = target.closest(".canvas-mindmap-bulk-toolbar") !== null;
      if (session.state.picking && !isToolbar) session.store.set({ picking: false });
      return;
    }
    const node = session.node(id);
    if (!node || target.closest(".cm-editor")) return;
    if (session.state.picking) {
      this.swallow(event);
      this.moveSelectionTo(id);
      return;
    }
    if (target.closest("button:not(.canvas-mindmap-heading-label)")) return;
    const { selectionIds } = session.snapshot;
    // Ctrl or Cmd on a link isn't taken as selecting, so the link can have the press.
    const isCommand = (event.ctrlKey || event.metaKey) && !target.closest(LINKS);
    const isSelectable = node.kind === "heading" || node.kind === "block";
    if (isSelectable && (session.state.selectMode || event.shiftKey || isCommand)) {
      this.swallow(event);
      toggleSelected(session, id);
      return;
    }
    if (selectionIds.length === 0) return;
    // The press may begin a drag, which must find the selection whole, so narrowing it to this
    // node waits for the click.
    if (selectionIds.includes(id)) this.pending = { narrowTo: id };
    else session.controller.selectMany([]);
  }

  click(event: MouseEvent): void {
    const { pending } = this;
    this.pending = null;
    if (pending === "swallow") {
      event.preventDefault();
      event.stopPropagation();
    } else if (pending) {
      this.session.controller.selectMany([]);
      this.session.select(pending.narrowTo);
    }
  }

  /** A drag follows the press, and no click. */
  forget(): void {
    this.pending = null;
  }

  private swallow(event: PointerEvent): void {
    event.preventDefault();
    event.stopPropagation();
    this.pending = "swallow";
  }

  private moveSelectionTo(id: string): void {
    const { session } = this;
    // Picking ends even if writing is refused, so one press is one try.
    session.store.set({ picking: false });
    if (!session.mayWrite()) return;
    const placement = id === MINDMAP_ROOT_ID ? "root" : "child-last";
    void session.report(session.controller.bulkMove({ destination: id, placement }));
  }
}

/** Adds a node to the selection, or takes it out. The first two make a selection of the one selected before. */
export function toggleSelected(session: SurfaceSession, id: string): void {
  // With A selected alone, toggling B gives A and B, with B as the selected one; toggling B again
  // leaves A and selects it. Taking out the last one selects nothing.
  const { selectionIds, selectedId } = session.snapshot;
  const known = selectionIds.length > 0 ? selectionIds : [selectedId].filter((one) => isSelectable(session, one));
  const next = known.includes(id) ? known.filter((one) => one !== id) : [...known, id];
  session.controller.selectMany(next.filter((one) => one !== null));
  session.select(next.includes(id) ? id : (next.at(-1) ?? null));
}

function isSelectable(session: SurfaceSession, id: string | null): boolean {
  const kind = session.node(id)?.kind;
  return kind === "heading" || kind === "block";
}
