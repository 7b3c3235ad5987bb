/*
 * Shows one canvas, chosen by the first parameters and then by navigation. The page holds the
 * canvas id and the latest wish to bring cards into view; a file path is first turned into an id
 * by the data layer. For each id an editor is created, loaded and, at the end, disposed. The
 * editor's view status then decides between nothing, a failure with a retry, and the board, and a
 * wish for cards is carried out only once the board is shown.
 */
import { useCallback, useDeferredValue, useEffect, useState } from "react";
import { messageOf } from "../../shared/error-message";
import { createButton } from "../../ui/kit/controls";
import { showToast } from "../../ui/kit/toast";
import type { PageParams } from "../../ui/records/workspace/layout";
import type { PageContext } from "../../ui/records/workspace/page-context";
import type { VaultDataLayer } from "../../ui/vault/data-layer/vault-data-layer";
import { CanvasBoard } from "./board/canvas-board";
import { useBoardView } from "./board/use-board";
import type { CanvasEditorInternals } from "./contracts/editor";
import { CanvasEditor } from "./editor/canvas-editor";
import { visibleHolders } from "./finder/finder-results";
import { tellCards } from "./finder/tell-cards";
import { openEarlierVersions } from "./history/earlier-versions";

const UNTITLED = "Untitled Canvas";

/** Asks for cards to be brought into view. A higher number is a new wish, also for the same cards. */
export interface CanvasFocusRequest {
  readonly canvasId: string;
  readonly nodeIds: readonly string[];
  readonly sequence: number;
}

export interface CanvasesPageProps {
  readonly ctx: PageContext;
  readonly data: VaultDataLayer;
  readonly initialCanvasId: string | null;
  readonly initialNodeIds: readonly string[];
  /** A canvas file that no note stands for yet. */
  readonly initialPath: string | null;
}

/** One canvas at a time. */
export function CanvasesPage({ ctx, data, initialCanvasId, initialNodeIds, initialPath }: CanvasesPageProps) {
  const [canvasId, setCanvasId] = useState(initialCanvasId);
  // Made even when no cards are named; the empty list is dropped later, before anything is
  // selected.
  const [request, setRequest] = useState<CanvasFocusRequest | null>(() =>
    initialCanvasId ? { canvasId: initialCanvasId, nodeIds: initialNodeIds, sequence: 1 } : null,
  );
  const title = useCanvasTitle(data, canvasId);

  useEffect(() => {
    ctx.setTitle(canvasId ? title || UNTITLED : "Canvas");
    if (canvasId) ctx.setContext({ docId: canvasId, docType: "canvas", selectedText: "" });
  }, [ctx, canvasId, title]);

  useEffect(() => {
    // A file that opens late must not take the place of what was asked for since.
    let requests = 0;
    const openFile = async (path: string) => {
      // Remembers which navigation this opening belongs to. If the first file is still opening at
      // 0 and a navigation raises the count to 1, its id is ignored when it comes.
      const request = requests;
      try {
        const id = await data.openBoardFile(path);
        if (request !== requests) return;
        ctx.pushNav?.({ canvasId: id });
        setCanvasId(id);
      } catch (error) {
        showToast({ message: `This canvas could not be opened. ${messageOf(error)}` });
      }
    };
    if (initialPath) void openFile(initialPath);
    const stopListening = ctx.onNavigate((params) => {
      // Counted before openFile runs, so that a path in these same parameters takes the new number
      // and isn't taken for outdated.
      requests += 1;
      const { canvasId: nextId, nodeIds, path } = canvasParams(params);
      if (path) void openFile(path);
      // With a path alone, the present canvas stays until the file has its id.
      if (!nextId) return;
      setCanvasId(nextId);
      if (nodeIds.length > 0) {
        // The new object is what makes the effect in ShownCanvas run again, even when the same
        // cards are asked for twice.
        setRequest((last) => ({ canvasId: nextId, nodeIds, sequence: (last?.sequence ?? 0) + 1 }));
      }
    });
    // Raising the count also drops an opening that is still under way when the page goes.
    return () => {
      requests += 1;
      stopListening();
    };
  }, [ctx, data, initialPath]);

  // Must stay the same function between renders: the effect that creates the editor depends on it,
  // and a new one would dispose the editor and load the canvas again.
  const onDeleted = useCallback(() => {
    if (ctx.closeSelf) ctx.closeSelf();
    else setCanvasId(null);
  }, [ctx]);

  if (!canvasId) return <div className="canvas-route-empty">Open a canvas from Files.</div>;
  // The key mounts everything anew for another canvas, so the editor of the last one is never
  // shown under the new id.
  return <OpenCanvas key={canvasId} {...{ ctx, data, canvasId, request, onDeleted }} />;
}

export interface CanvasParams {
  readonly canvasId: string | null;
  /** What is to be brought into view. */
  readonly nodeIds: readonly string[];
  readonly path: string | null;
}

/**
 * Navigation parameters are unchecked values, so anything but a non-empty string counts as absent.
 * A canvasNodeId of "a" gives ["a"], ["a", "", 3] gives ["a"] too, and undefined gives an empty
 * list.
 */
export function canvasParams({ canvasId, canvasNodeId, path }: PageParams): CanvasParams {
  const textOf = (value: unknown) => (typeof value === "string" && value ? value : null);
  // One id, or a list of them.
  const nodeIds = [canvasNodeId].flat().flatMap((id) => textOf(id) ?? []);
  return { canvasId: textOf(canvasId), nodeIds, path: textOf(path) };
}

function useCanvasTitle(data: VaultDataLayer, canvasId: string | null): string {
  const read = () => (canvasId && data.getFile(canvasId)?.title) || "";
  const [title, setTitle] = useState(read);
  // biome-ignore lint/correctness/useExhaustiveDependencies: it reads of these two alone
  useEffect(() => {
    // The state's initial value is read only at mounting, so another canvas id needs this reading
    // before any change is reported.
    setTitle(read());
    return canvasId === null ? undefined : data.onVaultChange(() => setTitle(read()));
  }, [data, canvasId]);
  return title;
}

interface OpenCanvasProps {
  readonly ctx: PageContext;
  readonly data: VaultDataLayer;
  readonly canvasId: string;
  readonly request: CanvasFocusRequest | null;
  readonly onDeleted: () => void;
}

function OpenCanvas({ ctx, data, canvasId, request, onDeleted }: OpenCanvasProps) {
  // Null until the effect has run. Creating the editor there and not while rendering pairs each
  // one with its dispose.
  const [editor, setEditor] = useState<(CanvasEditor & CanvasEditorInternals) | null>(null);
  useEffect(() => {
    const opened = CanvasEditor.create({ canvasId, page: ctx, data, onDeleted });
    setEditor(opened);
    void opened.loadCanvasIntoEditor();
    return () => opened.dispose();
  }, [canvasId, ctx, data, onDeleted]);
  return editor && <ShownCanvas editor={editor} request={request} />;
}

interface ShownCanvasProps {
  readonly editor: CanvasEditor & CanvasEditorInternals;
  readonly request: CanvasFocusRequest | null;
}

function ShownCanvas({ editor, request }: ShownCanvasProps) {
  // The whole board appears with it. Deferred, React builds it in slices, between which the window answers.
  const status = useDeferredValue(useBoardView(editor, (view) => view.status));
  const problem = useBoardView(editor, (view) => view.problem);
  // Follows the deferred status, so the effects below wait until the board itself has been
  // rendered.
  const isShown = status === "ready" || status === "read-only";
  useEffect(() => (isShown ? tellCards(editor) : undefined), [editor, isShown]);
  useEffect(() => {
    // A wish outlives its canvas: going on to another one without naming cards leaves the old wish
    // in the page's state.
    if (!isShown || request?.canvasId !== editor.canvasId) return;
    // What is selected and fitted are the ids this gives back, which may be none.
    const nodeIds = visibleHolders(editor, request.nodeIds);
    if (nodeIds.length === 0) return;
    editor.select(nodeIds);
    // After the view in which the canvas was left.
    const frame = requestAnimationFrame(() => requestAnimationFrame(() => editor.fitNodes(nodeIds)));
    return () => cancelAnimationFrame(frame);
  }, [editor, request, isShown]);

  if (status === "loading") return null;
  if (status === "failed") return <FailedCanvas editor={editor} problem={problem} />;
  return (
    <>
      {problem && (
        <p className="kit-notice kit-notice--warning canvas-problem" role="status">
          {problem} It is shown as far as it can be read, and stays as it is.
        </p>
      )}
      <CanvasBoard editor={editor} />
    </>
  );
}

function FailedCanvas({ editor, problem }: Pick<ShownCanvasProps, "editor"> & { readonly problem: string }) {
  // A new function at each render, so React calls the old one with null and this one with the
  // element. Replacing the children keeps the buttons from piling up.
  const offerRetry = (host: HTMLElement | null) => {
    const versions = createButton({
      label: "History…",
      onClick: () => void openEarlierVersions(editor, versions),
    });
    const retry = createButton({ label: "Try again", onClick: () => void editor.loadCanvasIntoEditor() });
    host?.replaceChildren(retry, versions);
  };
  return (
    <div className="canvas-route-empty" role="alert">
      <p>This canvas can't be shown: {problem}</p>
      <span ref={offerRetry} className="canvas-route-actions" />
    </div>
  );
}
