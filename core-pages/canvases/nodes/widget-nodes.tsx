/*
 * Hosts two views that are not React components, a search and an aggregate, inside canvas nodes.
 * Each node gives `useWidget` an element, its configuration and a loader; the hook imports the
 * code, mounts the view once and then passes on new configurations. Edits made inside the view
 * travel the other way, through a callback with the node's id. A node marked unavailable loads
 * nothing and shows a notice, as does one whose loading failed.
 */
import { type RefObject, useEffect, useRef, useState } from "react";
import { messageOf } from "../../../shared/error-message";
import { AGGREGATE_WIDGET_NODE, SEARCH_WIDGET_NODE } from "../../../ui/records/canvas/constants";
import { serializeSearchConfig } from "../../../ui/records/search/search-config";
import { pageViewOptions } from "../../../ui/shell/page-host";
import { useCanvasEditor } from "../board/editor-context";
import type { CanvasNodeComponentProps } from "../contracts/node-data";
import { CanvasNodeShell } from "../palettes/node-shell";
import { fitAction, removeAction } from "./node-actions";
import "./nodes.css";

/** A live search on the board. */
export function SearchWidgetNode({ id, data }: CanvasNodeComponentProps) {
  const { page } = useCanvasEditor();
  const { props, canvasId, onSearchConfigChange } = data;
  const { search, title, unavailable } = props;
  const body = useRef<HTMLDivElement>(null);
  // Only `true` counts as unavailable. In that case the host element is not rendered either, so
  // there would be nowhere to mount.
  const problem = useWidget(body, unavailable !== true, search, async () => {
    // Imported on demand, so a board without such a node does not load the search view for it.
    const { mountSearchView } = await import("../../../ui/results/mount");
    return (element, config) => {
      const options = {
        ...pageViewOptions(page),
        noteId: canvasId,
        allowCreateSavedView: true,
        allowDataExport: true,
        rowHandlePlacement: "inline",
        searchNodeId: id,
      } as const;
      // This callback and the options are fixed when the view is mounted; later renders reach it
      // through `update` alone, which carries nothing but the configuration.
      const change = (next: unknown) => onSearchConfigChange(id, next);
      const view = mountSearchView(element, config, change, serializeSearchConfig(config), options);
      // The view takes the serialized form next to the configuration, at mounting and at each
      // update, so the two must be made from the same value.
      return { update: (next) => view.update(next, serializeSearchConfig(next)), destroy: () => view.destroy() };
    };
  });
  return (
    <CanvasNodeShell
      nodeType={SEARCH_WIDGET_NODE}
      nodeData={data}
      className="canvas-search-node"
      actions={[fitAction(data), unavailable !== true && removeAction(data)]}
    >
      <div className="canvas-search-node-header">{typeof title === "string" && title ? title : "Search"}</div>
      {unavailable === true || problem ? (
        <div className="canvas-search-node-body canvas-widget-notice">
          {problem || "Search unavailable in shared workspaces"}
        </div>
      ) : (
        <div ref={body} className="canvas-search-node-body nodrag nowheel" />
      )}
    </CanvasNodeShell>
  );
}

/** Numbers over the notes that a query finds. */
export function AggregateWidgetNode({ id, data }: CanvasNodeComponentProps) {
  const { props, canvasId, onAggregateConfigChange } = data;
  const { aggregate, unavailable } = props;
  const body = useRef<HTMLDivElement>(null);
  const problem = useWidget(body, unavailable !== true, aggregate, async () => {
    const { mountAggregateWidget } = await import("../../../ui/results/aggregate/aggregate-widget");
    // What this mounts already has `update` and `destroy`, so it is returned without a wrapper.
    return (element, config) =>
      mountAggregateWidget(element, {
        config,
        noteId: canvasId,
        widgetId: id,
        hostKind: "canvas",
        onConfigChange: (next) => onAggregateConfigChange(id, next),
      });
  });
  return (
    <CanvasNodeShell
      nodeType={AGGREGATE_WIDGET_NODE}
      nodeData={data}
      className="canvas-aggregate-node"
      actions={[fitAction(data), unavailable !== true && removeAction(data)]}
    >
      {unavailable === true || problem ? (
        <div className="canvas-aggregate-node-body canvas-widget-notice">
          {problem || "Aggregate unavailable in shared workspaces"}
        </div>
      ) : (
        <div ref={body} className="canvas-aggregate-node-body nowheel" />
      )}
    </CanvasNodeShell>
  );
}

/**
 * The little that `useWidget` needs of a view; whoever mounts it must destroy it.
 */
interface Widget {
  update(config: unknown): void;
  destroy(): void;
}

type MountWidget = (element: HTMLElement, config: unknown) => Widget;

/** Keeps one view in an element and hands it each new configuration. The answer says what went wrong. */
function useWidget(
  host: RefObject<HTMLElement | null>,
  isAvailable: boolean,
  config: unknown,
  load: () => Promise<MountWidget>,
): string {
  const widget = useRef<Widget | null>(null);
  // Loading takes time, and the configuration may change meanwhile. If it goes from A to B during
  // the import, the update below finds no widget yet, and the mount then reads B from here.
  const newest = useRef({ config, load });
  newest.current = { config, load };
  const [problem, setProblem] = useState("");
  useEffect(() => {
    if (!isAvailable) return;
    // Turns false on cleanup, so an import that ends after the node has gone neither mounts a view
    // that nobody would destroy nor reports a problem.
    let isWanted = true;
    newest.current.load().then(
      (mount) => {
        if (isWanted && host.current) widget.current = mount(host.current, newest.current.config);
      },
      (error: unknown) => isWanted && setProblem(messageOf(error)),
    );
    return () => {
      isWanted = false;
      widget.current?.destroy();
      widget.current = null;
    };
  }, [isAvailable, host]);
  // Does nothing until a view is mounted.
  useEffect(() => widget.current?.update(config), [config]);
  return problem;
}
