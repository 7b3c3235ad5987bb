/*
 * Draws the toolbar that stands beside the selected node, with buttons chosen by the node's kind,
 * its capabilities and whether the session may write. The palette first measures itself, then
 * placePalette finds its place from the node's rectangle on screen, the free pane and the other
 * nodes in view. It stays quiet until the pointer has been on the node for a while or the session
 * asks for it. Commands that go through run are reported, and then the map gets the keyboard back.
 */
import {
  type ReactNode,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
  useSyncExternalStore,
} from "react";
import type { MindmapHeadingNode, MindmapLayoutNode } from "../contracts/layout";
import type { MindmapViewport } from "../contracts/view-state";
import { isWithin, visibleWorldRect } from "../minimap/viewport";
import { Separator } from "../toolbars/bulk-toolbar";
import { keepToItself } from "../toolbars/events";
import { BulkToolbarIcon, MindmapIcon, MindmapToolbarIcon, type MindmapToolbarIconName } from "../toolbars/icons";
import { BranchColorPicker } from "./branch-color-picker";
import { createHeading, createText } from "./label-actions";
import { placePalette, type ScreenRect } from "./place-palette";
import { useSurface, useSurfaceState } from "./surface-context";
import { deleteSelected, editText } from "./surface-keys";
import type { SurfaceSession } from "./surface-session";

/** The pointer must rest on a node for its actions to appear: they cover what lies beside it. */
const SHOW_AFTER_MS = 350;
/**
 * Gives time to cross from the node to the palette: coming back on within this time cancels the
 * hiding.
 */
const HIDE_AFTER_MS = 280;

/** What can be done with the selected node, beside it. */
export function NodePalette({ node }: { readonly node: MindmapLayoutNode }) {
  const { session } = useSurface();
  const element = useRef<HTMLDivElement>(null);
  // Null until the first layout effect has measured the palette. Till then it is rendered with
  // visibility hidden, which keeps its box in the layout and so measurable.
  const [size, setSize] = useState<{ readonly width: number; readonly height: number } | null>(null);
  const viewport = useSyncExternalStore(session.viewport.subscribe, session.viewport.get);
  const frame = useSurfaceState(session, "frame");
  const wantsPalette = useSurfaceState(session, "wantsPalette");
  const isPointed = useRestingPointer(session, node.id, element);

  // biome-ignore lint/correctness/useExhaustiveDependencies: other nodes have other buttons
  useLayoutEffect(() => {
    const { offsetWidth: width, offsetHeight: height } = element.current!;
    // An unchanged size keeps the old object, so React has no new state to render. The effect runs
    // before painting, so the palette isn't seen where it stood before it was measured.
    setSize((now) => (now?.width === width && now.height === height ? now : { width, height }));
  }, [node]);

  // Leaves 8 pixels free on each side: a frame of 800 by 600 gives a pane of 784 by 584.
  const pane = { left: 8, top: 8, width: frame.width - 16, height: frame.height - 16 };
  // The pane has its own corner, but the map's origin is the frame's.
  const anchor = { space: "screen", rect: onScreen(node, viewport) } as const;
  const seen = visibleWorldRect(viewport, frame);
  // The node is left out by identity, so the prop must be the very object from the snapshot's
  // model, or the palette would count its own node as a neighbour.
  const neighbours = session.snapshot.model.nodes
    .filter((one) => one !== node && seen && isWithin(one, seen))
    .map((one) => onScreen(one, viewport));
  const place = size && placePalette({ anchor, palette: size, pane, neighbours });
  return (
    <div
      ref={element}
      className={`canvas-mindmap-overlay-palette nodrag nowheel${isPointed || wantsPalette ? "" : " is-quiet"}`}
      role="toolbar"
      aria-label="Actions for the selected node"
      hidden={size !== null && !place}
      style={place ? { left: place.left, top: place.top } : { visibility: "hidden" }}
      onPointerDown={keepToItself}
      onDoubleClick={keepToItself}
    >
      {node.kind === "root" && <RootActions session={session} node={node} />}
      {node.kind === "heading" && <HeadingActions session={session} node={node} />}
      {node.kind === "block" && <TextActions session={session} node={node} />}
      {node.kind === "more" && <OpenAction session={session} node={node} />}
    </div>
  );
}

/**
 * Turns world coordinates into pixels of the frame. With viewport.x 20 and zoom 0.5, a node at x
 * 100 that is 200 wide has its left at 70, a width of 100 and its right at 170.
 */
function onScreen({ x, y, width, height }: MindmapLayoutNode, viewport: MindmapViewport): ScreenRect {
  const { zoom } = viewport;
  const [left, top] = [viewport.x + x * zoom, viewport.y + y * zoom];
  return {
    left,
    top,
    width: width * zoom,
    height: height * zoom,
    right: left + width * zoom,
    bottom: top + height * zoom,
  };
}

/** Whether the pointer is on a node, or on its palette, and has come to rest there. */
function useRestingPointer(session: SurfaceSession, id: string, palette: RefObject<HTMLElement | null>): boolean {
  const [isResting, setResting] = useState(false);
  useEffect(() => {
    const listening = new AbortController();
    let timer: ReturnType<typeof setTimeout> | undefined;
    let isOn = false;
    // Remembers the last aim apart from the shown state, which follows after the delay. Events
    // that don't change the aim return early, so the 350 ms count from entering the node, and
    // moving about in it doesn't start them anew.
    const aim = (next: boolean) => {
      if (next === isOn) return;
      isOn = next;
      clearTimeout(timer);
      timer = setTimeout(() => setResting(next), next ? SHOW_AFTER_MS : HIDE_AFTER_MS);
    };
    // Listening on the document also catches the pointer arriving elsewhere, which means leaving.
    // Node and palette count as one area, so going straight from one to the other changes nothing.
    const hear = ({ target }: Event) => {
      const element = target as Node;
      aim(Boolean(session.meter.elementOf(id)?.contains(element) || palette.current?.contains(element)));
    };
    const { signal } = listening;
    document.addEventListener("pointerover", hear, { signal });
    // The press that selected the node came before this palette.
    if (session.meter.elementOf(id)?.matches(":hover")) aim(true);
    return () => {
      listening.abort();
      // A timer left running would set the state for a node the hook no longer watches.
      clearTimeout(timer);
    };
  }, [session, id, palette]);
  return isResting;
}

interface ActionsProps<Node extends MindmapLayoutNode = MindmapLayoutNode> {
  readonly session: SurfaceSession;
  readonly node: Node;
}

function RootActions({ session, node }: ActionsProps) {
  const { controller, props } = session;
  // The host's handler goes first. The controller steps in when there is none, and also when it
  // answers null or undefined, so a handler that has done the work must return something else. The
  // reset and arrange buttons of a heading follow the same rule.
  const arrange = () => run(session, props.onAutoArrange?.(node) ?? controller.resetPosition("all", node.id));
  const isPlaced = "hasOverriddenDescendant" in node && node.hasOverriddenDescendant;
  return (
    <>
      {node.capabilities.createChild && session.isWritable && (
        <PaletteButton
          icon="addChild"
          label="Add heading"
          keys="Enter"
          onPress={() => createHeading(session, node, "child")}
        />
      )}
      {isPlaced && (
        <PaletteButton label="Arrange the whole map" onPress={arrange}>
          <MindmapIcon className="canvas-mindmap-toolbar-icon" />
        </PaletteButton>
      )}
      <OpenAction session={session} node={node} />
    </>
  );
}

/**
 * Changes to the note need a writable session, but focusing, resetting and arranging are offered
 * without one. Make text is withheld at sourceIndex 0, as the first heading has none above it that
 * could take it as text.
 */
function HeadingActions({ session, node }: ActionsProps<MindmapHeadingNode>) {
  const { controller, props, isWritable } = session;
  const { capabilities, id } = node;
  const focused = session.snapshot.focus?.id === id;
  return (
    <>
      {isWritable && capabilities.createChild && (
        <PaletteButton
          icon="addChild"
          label="Add below"
          keys="Shift+Enter"
          onPress={() => createHeading(session, node, "child")}
        />
      )}
      {isWritable && capabilities.createSibling && (
        <PaletteButton
          icon="addSibling"
          label="Add beside"
          keys="Enter"
          onPress={() => createHeading(session, node, "sibling")}
        />
      )}
      {isWritable && (
        <>
          <PaletteButton icon="text" label="Add text" keys="Alt+Enter" onPress={() => createText(session, node)} />
          <BranchColorPicker
            heading={node}
            onChange={(heading, color) => session.report(controller.setBranchColor(heading.id, color))}
            onPreview={(colorPreview) => session.store.set({ colorPreview })}
            onPickerOpenChange={(isOpen) => !isOpen && session.takeKeysBack()}
          />
          {node.sourceIndex > 0 && (
            <PaletteButton label="Make text" onPress={() => run(session, controller.makeText(id))}>
              <BulkToolbarIcon name="note" />
            </PaletteButton>
          )}
          <Separator />
        </>
      )}
      <PaletteButton
        icon={focused ? "focusOut" : "focus"}
        label={focused ? "Show the whole map" : "Focus on this branch"}
        onPress={() => run(session, controller.focus(focused ? null : id))}
      />
      {node.overridden && (
        <PaletteButton
          icon="resetPosition"
          label="Reset position"
          onPress={() => run(session, props.onResetPosition?.(node) ?? controller.resetPosition("position", id))}
        />
      )}
      {node.hasOverriddenDescendant && (
        <PaletteButton
          icon="arrange"
          label="Arrange this branch"
          onPress={() => run(session, props.onAutoArrange?.(node) ?? controller.resetPosition("subtree", id))}
        />
      )}
      <OpenAction session={session} node={node} />
      {isWritable && capabilities.delete && <DeleteAction session={session} />}
    </>
  );
}

function TextActions({ session, node }: ActionsProps) {
  const { controller, isWritable } = session;
  return (
    <>
      {isWritable && node.capabilities.editText && (
        <>
          <PaletteButton label="Edit" keys="Enter" onPress={() => editText(session, node)}>
            <BulkToolbarIcon name="edit" />
          </PaletteButton>
          <PaletteButton label="Make heading" onPress={() => run(session, controller.makeHeading(node.id))}>
            <BulkToolbarIcon name="topic" />
          </PaletteButton>
        </>
      )}
      <OpenAction session={session} node={node} />
      {isWritable && node.capabilities.delete && <DeleteAction session={session} />}
    </>
  );
}

/** The button may be gone with what it has changed. The map has the keys again, so that undo is one of them. */
function run(session: SurfaceSession, result: unknown): void {
  // The answer is handed to report as it comes, and the keys are taken back once the promise of
  // report is fulfilled, not at the press.
  void session.report(result).then(() => session.takeKeysBack());
}

function OpenAction({ session, node }: ActionsProps) {
  const { onOpenHeading } = session.props;
  if (!onOpenHeading) return null;
  return <PaletteButton icon="open" label="Open in the note" keys="Ctrl+Enter" onPress={() => onOpenHeading(node)} />;
}

/**
 * Works on the session's selection, not on a node passed in, so the palette must stand for what is
 * selected.
 */
function DeleteAction({ session }: { readonly session: SurfaceSession }) {
  return (
    <PaletteButton label="Delete" keys="Delete" isDanger onPress={() => deleteSelected(session)}>
      <BulkToolbarIcon name="delete" />
    </PaletteButton>
  );
}

export interface PaletteButtonProps {
  readonly icon?: MindmapToolbarIconName;
  readonly label: string;
  readonly keys?: string;
  readonly isDanger?: boolean;
  readonly children?: ReactNode;
  readonly onPress: () => unknown;
}

/**
 * An icon wins over children. The keys are text for the tooltip; the button itself listens for
 * none.
 */
export function PaletteButton({ icon, label, keys, isDanger = false, children, onPress }: PaletteButtonProps) {
  return (
    <button
      type="button"
      className={isDanger ? "is-danger" : undefined}
      aria-label={label}
      data-tooltip={label}
      data-tooltip-keys={keys}
      onClick={(event) => {
        event.stopPropagation();
        onPress();
      }}
    >
      {icon ? <MindmapToolbarIcon name={icon} /> : children}
    </button>
  );
}
