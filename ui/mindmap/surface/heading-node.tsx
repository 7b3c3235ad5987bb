/*
 * Draws one titled node of the map as a tree item, with its label, the label's editor while an
 * edit is on, the fold and text toggles, and a grip that starts a drag. Input goes to the session
 * from the surface context, while layout effects register the element with the session's meter and
 * ask it to measure again. A module-wide flag carries the keyboard focus from an element that goes
 * away to the selected one that mounts in the same commit.
 */
import { type CSSProperties, memo, useId, useLayoutEffect, useRef } from "react";
import { countOf } from "../../../shared/count-of";
import type { MindmapTitledNode } from "../contracts/surface";
import type { BoxSide } from "../routing/geometry";
import { keepToItself, takeEvent } from "../toolbars/events";
import { TextToggleButton } from "../toolbars/text-toggle";
import { startHierarchyDrag } from "./hierarchy-drag";
import type { LabelEdit } from "./label-edit";
import { pressNode } from "./node-press";
import { sameNodeProps } from "./same-node";
import { useSurface } from "./surface-context";
import { MindmapWikilinkLabel } from "./wikilink-label";

export interface HeadingNodeProps {
  readonly heading: MindmapTitledNode;
  readonly selected: boolean;
  readonly multiSelected: boolean;
  /** It takes the keys when somebody comes to the map with Tab. */
  readonly isEntry: boolean;
  /** The ground that its coloured branch gives it. */
  readonly branchFill: string | undefined;
  /**
   * Null leaves out the fold toggle, and the aria-expanded state of the tree item with it.
   */
  readonly collapseSide: BoxSide | null;
  readonly textSide: BoxSide | null;
  /** Somebody writes in its label. */
  readonly edit: LabelEdit | null;
}

/** The title in the centre, or a heading. */
export const HeadingNode = memo(function HeadingNode(props: HeadingNodeProps) {
  const { heading, selected, multiSelected, isEntry, branchFill, edit } = props;
  const { session, gestures } = useSurface();
  const element = useRef<HTMLDivElement>(null);
  const labelId = useId();
  const { id, label, level, kind } = heading;
  const isFolded = kind === "heading" && heading.collapsed;

  // Layout effects of one component run in the order written, so the element is registered before
  // the request further down asks about it. React calls what register returns as the cleanup
  // before it registers another id.
  useLayoutEffect(() => session.meter.register(id, element.current!), [session, id]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: only a new element can take over the keys
  useLayoutEffect(() => passKeysOn(element.current!, selected), []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each of these changes the room that the label takes
  useLayoutEffect(() => session.meter.request(id), [session, id, label, level, edit]);

  // Entries that are false, null or empty are filtered out before the join. Levels beyond 6 share
  // one class, so level 8 gives is-level-6.
  const classes = [
    "canvas-mindmap-heading",
    `is-level-${Math.min(level, 6)}`,
    selected && "is-selected",
    multiSelected && "is-multi-selected",
    edit && "is-editing",
    branchFill && "is-coloured",
    isFolded && "is-folded",
    heading.side < 0 && "is-on-left",
  ];
  const style: CSSProperties & { "--branch-fill"?: string } = {
    transform: `translate(${heading.x}px, ${heading.y}px)`,
    width: heading.width,
    ...(branchFill && { "--branch-fill": branchFill }),
  };
  return (
    <div
      ref={element}
      className={classes.filter(Boolean).join(" ")}
      data-mindmap-node-id={id}
      style={style}
      role="treeitem"
      aria-level={heading.depth + 1}
      aria-selected={selected || multiSelected}
      aria-expanded={kind === "heading" && props.collapseSide ? !isFolded : undefined}
      aria-labelledby={labelId}
      tabIndex={isEntry ? 0 : -1}
      onPointerDown={(event) => {
        // Only a press for which pressNode returns true ends here; any other bubbles on to the
        // elements around the node.
        if (pressNode({ session, gestures }, event.nativeEvent, id)) event.stopPropagation();
      }}
      onDoubleClick={(event) => {
        event.stopPropagation();
        if (kind === "root") session.props.onOpenHeading?.(heading);
        else session.editLabel(id);
      }}
    >
      <div className="canvas-mindmap-heading-label">
        <MindmapWikilinkLabel text={label || (kind === "root" ? "Untitled" : "")} id={labelId} />
        {edit && <LabelEditorHost edit={edit} />}
      </div>
      {kind === "heading" && !edit && <Toggles {...props} />}
      {kind === "heading" && heading.capabilities.hierarchyDrag && (
        <span
          className="canvas-mindmap-hierarchy-grip"
          aria-hidden="true"
          onPointerDown={(event) => {
            takeEvent(event);
            startHierarchyDrag(session, event.nativeEvent, id);
          }}
        />
      )}
    </div>
  );
}, sameNodeProps<HeadingNodeProps>("heading"));

/**
 * Lives outside the component because the element that loses the focus and the one that takes it
 * over belong to different instances.
 */
let hasLostKeys = false;

/** A heading gets another id with its first anchor, and with it another element. The keys stay with the heading. */
function passKeysOn(element: HTMLElement, isSelected: boolean): () => void {
  // React runs a commit's cleanups before its new layout effects, so a flag set by the old element
  // is already visible here. The focus is taken only if it fell back to the body, which leaves
  // alone a focus that has gone elsewhere.
  if (hasLostKeys && isSelected) {
    if (document.activeElement === document.body) element.focus({ preventScroll: true });
    hasLostKeys = false;
  }
  // Runs as the effect's cleanup while the old element is still in the document, so it can still
  // be found as the active one.
  return () => {
    if (document.activeElement !== element) return;
    hasLostKeys = true;
    // Its successor is drawn with it. Whatever loses the focus later is no concern of the map.
    queueMicrotask(() => {
      // Clears the flag even if no selected heading mounted to use it up, so that a heading drawn
      // later doesn't grab the focus.
      hasLostKeys = false;
    });
  };
}

function LabelEditorHost({ edit }: { readonly edit: LabelEdit }) {
  const host = useRef<HTMLDivElement>(null);
  // Effects of a child run before those of its parent, so the editor is mounted by the time the
  // heading's own effect asks the meter to measure.
  useLayoutEffect(() => edit.mount(host.current!), [edit]);
  return <div ref={host} className="canvas-mindmap-label-editor nodrag nokey" onPointerDown={keepToItself} />;
}

function Toggles({ heading, collapseSide, textSide }: HeadingNodeProps) {
  const { session } = useSurface();
  // The props also admit the root, which this check rules out so that the fold state and the
  // hidden count can be read.
  if (heading.kind !== "heading") return null;
  const { id, collapsed, hiddenCount } = heading;
  const name = collapsed ? `Unfold ${countOf(hiddenCount, "heading")}` : "Fold";
  return (
    <>
      {collapseSide && (
        <button
          type="button"
          className={`canvas-mindmap-collapse-toggle is-${collapseSide}${collapsed ? " is-active" : ""}`}
          aria-label={name}
          data-tooltip={name}
          data-tooltip-keys="Space"
          aria-expanded={!collapsed}
          tabIndex={-1}
          onPointerDown={takeEvent}
          onDoubleClick={keepToItself}
          onClick={(event) => {
            event.stopPropagation();
            session.take(id);
            session.controller.toggleCollapse(id);
          }}
        >
          {collapsed ? hiddenCount : null}
        </button>
      )}
      {textSide && (
        <TextToggleButton
          node={heading}
          side={textSide}
          onSelect={(one) => session.take(one)}
          onToggle={(one) => session.controller.toggleStackText(one.id)}
        />
      )}
    </>
  );
}
