/*
 * Draws a canvas card for one block of a note, with one of three bodies: the rendered text, an
 * editor that writes into the note, or a notice that the block could not be shown. The card's
 * props name the block, and useBlockText reads its text again at each new revision of the note. A
 * missing or failed read comes before editing, and editing before the preview. The editor does not
 * start from the text that was read: it opens a projection of its own on the note, and what it
 * writes there returns to the preview as another revision.
 */
import { type CSSProperties, useEffect, useMemo, useRef, useState, useSyncExternalStore } from "react";
import { createPortal, flushSync } from "react-dom";
import { messageOf } from "../../../shared/error-message";
import { asPlainObject } from "../../../shared/json/values";
import type { HoverCallback } from "../../../ui/editor/kit/contracts/link-hover";
import type { NotePart } from "../../../ui/editor/kit/contracts/note-part";
import { mountMarkdownPreviewSurface } from "../../../ui/editor/surfaces/preview/markdown-preview-surface";
import type { NoteProjection } from "../../../ui/editor/surfaces/projection/contracts";
import { notePartOf } from "../../../ui/editor/surfaces/projection/note-part";
import { openNoteProjection } from "../../../ui/editor/surfaces/projection/open-projection";
import { markInteractiveNoDrag } from "../../../ui/item-card/preview-blocks";
import { keepTyping } from "../../../ui/kit/keep-typing";
import { showToast } from "../../../ui/kit/toast";
import { getReadingMode } from "../../../ui/note-actions/reading-mode";
import { BLOCK_CARD_NODE } from "../../../ui/records/canvas/constants";
import { useCanvasEditor } from "../board/editor-context";
import { useBoardView } from "../board/use-board";
import type { CanvasEditorInternals } from "../contracts/editor";
import type { CanvasNodeComponentProps } from "../contracts/node-data";
import { Icon } from "../palettes/icon";
import { CanvasNodeShell } from "../palettes/node-shell";
import { CanvasBlockCardEditor } from "./block-card-editor";
import { bindCompactBlockPreview, type CompactTooltip } from "./compact-preview";
import { readBlockText } from "./read-block-text";
import { CANVAS_BLOCK_RECONNECT, type ReconnectRequest } from "./reconnect-picker";
import "./card-editors.css";

/** A card as low as this shows whole lines of its text alone. */
const COMPACT_HEIGHT = 120;

/**
 * Either id may be empty when the card's props hold none. useBlockText then answers "missing"
 * without reading.
 */
interface BlockReference {
  readonly noteId: string;
  readonly blockId: string;
  readonly mode: "block" | "section";
}

/** One block of a note: a paragraph, or a heading with all below it. */
export function BlockCardNode({ id, data, height, selected }: CanvasNodeComponentProps) {
  const { props } = data;
  const target = asPlainObject(props["target"]);
  const noteId = typeof target["id"] === "string" ? target["id"] : "";
  const blockId = typeof target["blockId"] === "string" ? target["blockId"] : "";
  // Whatever is not "section" counts as "block", also the "paragraph" that reconnectedProps
  // writes.
  const mode = props["mode"] === "section" ? "section" : "block";
  const reference = useMemo(() => ({ noteId, blockId, mode }) as const, [noteId, blockId, mode]);
  const editor = useCanvasEditor();
  const isEditing = useBoardView(editor, (view) => view.editingId === id);
  const block = useBlockText(editor.data, reference, data.invalidationStore);
  const { title = "", locked: isSealed = false } = editor.data.getFile(noteId) ?? {};
  // The last known text of a locked note is dropped here, so that neither the notice nor the
  // request to reconnect carries it.
  const lastKnownText = typeof props["lastKnownText"] === "string" && !isSealed ? props["lastKnownText"] : "";
  const backgroundColor = typeof props["backgroundColor"] === "string" ? props["backgroundColor"] : "";

  const reconnect = () => {
    const detail: ReconnectRequest = {
      canvasId: data.canvasId,
      nodeId: id,
      target: props["target"],
      mode: props["mode"],
      lastKnownText,
    };
    // The listener sits on the document, so the event has to bubble. It is sent from the board's
    // element because the listener compares its target with its own board.
    editor.element()?.dispatchEvent(new CustomEvent(CANVAS_BLOCK_RECONNECT, { detail, bubbles: true }));
  };
  return (
    <CanvasNodeShell
      nodeType={BLOCK_CARD_NODE}
      nodeData={data}
      className="canvas-block-card"
      style={backgroundColor ? ({ "--canvas-card-color": backgroundColor } as CSSProperties) : undefined}
      actions={[
        block.status === "shown" && {
          key: "edit-note",
          title: "Edit text",
          icon: <Icon name="edit" />,
          onClick: () => data.onCardEdit(id),
        },
        noteId !== "" && {
          key: "open",
          title: "Open note",
          icon: <Icon name="note" />,
          onClick: () => data.onOpenToRight({ kind: "meta", id: noteId }),
        },
        {
          key: "connections",
          title: "Connections",
          icon: <Icon name="canvas" />,
          onClick: () => data.onOpenConnections(id),
        },
        { key: "reconnect", title: "Choose another block", icon: <Icon name="link" />, onClick: reconnect },
        {
          kind: "color",
          key: "colour",
          title: "Card colour",
          value: backgroundColor,
          indicator: backgroundColor,
          onChange: (color) => data.onNodePropsChange(id, { backgroundColor: color }),
          // An empty string stands for no colour: the card then sets no custom property, and the
          // palette shows the colour as cleared.
          onClear: () => data.onNodePropsChange(id, { backgroundColor: "" }),
          cleared: !backgroundColor,
        },
        {
          key: "remove",
          title: "Remove from canvas",
          className: "canvas-node-palette-btn--danger",
          icon: <Icon name="delete" />,
          onClick: () => data.onRemoveFromCanvas(id),
        },
      ]}
    >
      {title && <header className="canvas-block-card-title">{title}</header>}
      {block.status === "missing" || block.status === "failed" ? (
        <MissingBlock text={lastKnownText} reason={block.reason} onReconnect={reconnect} />
      ) : isEditing ? (
        <BlockTextEditor reference={reference} onLeave={() => data.onCardEditEnd(id)} />
      ) : (
        // biome-ignore lint/a11y/noStaticElementInteractions: the card's palette edits by keyboard
        <div
          className="canvas-block-card-body"
          onDoubleClick={(event) => {
            // Handlers further up do not get this double click, even while the text is still
            // loading and no editing begins.
            event.stopPropagation();
            if (block.status === "shown") data.onCardEdit(id);
          }}
        >
          <BlockPreview
            text={block.text}
            noteId={noteId}
            onHoverLink={data.onHoverWikilink}
            isCompact={mode === "block" && (height ?? COMPACT_HEIGHT) < COMPACT_HEIGHT}
            canScroll={selected === true}
          />
        </div>
      )}
    </CanvasNodeShell>
  );
}

/**
 * A failed read brings its reason, and a block that was not found brings none. MissingBlock tells
 * the two apart by that alone.
 */
type BlockText =
  | { readonly status: "loading" | "shown" | "missing"; readonly text: string; readonly reason?: string }
  | { readonly status: "failed"; readonly text: string; readonly reason: string };

/** The block's text, read again when its note changes. */
function useBlockText(
  vault: CanvasEditorInternals["data"],
  { noteId, blockId, mode }: BlockReference,
  hub: CanvasNodeComponentProps["data"]["invalidationStore"],
): BlockText {
  const note = useMemo(() => ({ kind: "meta", id: noteId }) as const, [noteId]);
  // The revision is used only as a dependency of the effect below: a new one renders the card and
  // starts another read.
  const revision = useSyncExternalStore(
    (listener) => hub.subscribe(note, listener),
    () => hub.getRevision(note),
  );
  // "loading" stands only before the first answer. During later reads the former state stays, so
  // the preview keeps its text and an open editor is not taken down at each change of the note.
  const [block, setBlock] = useState<BlockText>({ status: "loading", text: "" });
  // biome-ignore lint/correctness/useExhaustiveDependencies: another revision means another text
  useEffect(() => {
    // A slow read can end after a newer one has begun. The cleanup turns this off, and the late
    // answer is dropped instead of replacing the newer text.
    let isCurrent = true;
    const show = (next: BlockText) => isCurrent && setBlock(next);
    if (!noteId || !blockId) show({ status: "missing", text: "" });
    else {
      readBlockText(vault, noteId, blockId, mode).then(
        (found) => show(found ? { status: "shown", text: found.text } : { status: "missing", text: "" }),
        (error: unknown) => show({ status: "failed", text: "", reason: messageOf(error) }),
      );
    }
    return () => {
      isCurrent = false;
    };
  }, [vault, noteId, blockId, mode, revision]);
  return block;
}

interface MissingBlockProps {
  readonly text: string;
  readonly reason: string | undefined;
  readonly onReconnect: () => void;
}

/**
 * A reason means that the read failed, which does not tell whether the block is gone. The button
 * to reconnect is therefore shown only without one.
 */
function MissingBlock({ text, reason, onReconnect }: MissingBlockProps) {
  return (
    <div className="canvas-block-card-missing">
      <p role="status">{reason ?? "This block is no longer in its note."}</p>
      {text && <blockquote>{text}</blockquote>}
      {!reason && (
        <button
          type="button"
          className="kit-button kit-button--secondary kit-button--small nodrag"
          onClick={onReconnect}
        >
          Reconnect
        </button>
      )}
    </div>
  );
}

interface BlockPreviewProps {
  readonly text: string;
  readonly noteId: string;
  readonly onHoverLink: HoverCallback;
  /**
   * True in mode "block" below a height of 120: a card of 119 is compact, one of 120 is not. A
   * card without a height counts as 120 and is not compact either.
   */
  readonly isCompact: boolean;
  /** The wheel turns the board until a card is chosen. */
  readonly canScroll: boolean;
}

function BlockPreview({ text, noteId, onHoverLink, isCompact, canScroll }: BlockPreviewProps) {
  const card = useRef<HTMLDivElement>(null);
  const preview = useRef<HTMLDivElement>(null);
  const { data } = useCanvasEditor();
  // Its place is measured in the window, not in the card, and it is drawn into the document's
  // body.
  const [tooltip, setTooltip] = useState<CompactTooltip | null>(null);
  // Another text mounts a new surface after the old one is destroyed. The surface fills the inner
  // element, which React leaves without children of its own.
  useEffect(() => {
    if (!preview.current) return;
    const mounted = mountMarkdownPreviewSurface(preview.current, {
      content: text,
      sourceNoteId: noteId,
      hideBlockAnchors: true,
      onHoverWikilink: onHoverLink,
      data,
      onRendered: ({ container }) => markInteractiveNoDrag(container),
    });
    return () => mounted.destroy();
  }, [text, noteId, data, onHoverLink]);
  // The text is no dependency, because the binding itself watches the card for changed content.
  // When the card grows out of the compact size, the cleanup also takes the tooltip away.
  useEffect(
    () => (isCompact && card.current ? bindCompactBlockPreview(card.current, setTooltip) : undefined),
    [isCompact],
  );
  return (
    <div ref={card} className={`canvas-block-card-text${isCompact ? " is-compact" : ""}${canScroll ? " nowheel" : ""}`}>
      <div ref={preview} className="canvas-block-card-preview" />
      {tooltip &&
        createPortal(
          <div
            className="canvas-block-preview-tooltip"
            style={{ left: tooltip.left, top: tooltip.top, bottom: tooltip.bottom }}
            aria-hidden="true"
          >
            {tooltip.text}
          </div>,
          document.body,
        )}
    </div>
  );
}

/** Edits the block in its note: what is typed stands in the open note at once. */
function BlockTextEditor({ reference, onLeave }: { readonly reference: BlockReference; readonly onLeave: () => void }) {
  const { noteId, blockId, mode } = reference;
  const { data: vault } = useCanvasEditor();
  const projection = useRef<NoteProjection | null>(null);
  const notePart = useRef<NotePart | null>(null);
  /** The blank lines that part the block from the next one. A card shows none. */
  const linesBehind = useRef("");
  /** Gives the editor what is typed before it has the block. */
  const handOverTyping = useRef<ReturnType<typeof keepTyping>>(() => {});
  // Null until the projection delivers its first text, and the editor is not drawn before that.
  const [content, setContent] = useState<{ readonly text: string } | null>(null);
  const [error, setError] = useState("");
  useEffect(() => {
    // Starts before the note is opened, since the person may type while that takes its time. It
    // ends with true once the editor is drawn, or with false when opening fails or this component
    // goes away.
    handOverTyping.current = keepTyping();
    const opening = new AbortController();
    const { signal } = opening;
    let letGo = () => {};
    // A new object for each opening, compared by identity: a change that carries it was made
    // through this editor.
    const own = {};
    openNoteProjection(noteId, { kind: "anchor", blockId, extent: mode }, { signal, origin: own }).then(
      (opened) => {
        projection.current = opened;
        // Has to be set before the first text arrives, because the render which that text causes
        // passes notePart.current to the editor. Setting a ref alone would not render again.
        notePart.current = notePartOf(opened, { origin: own, isReadOnly: getReadingMode });
        letGo = opened.holdRange();
        // The first text comes this way too, as the content is set nowhere else.
        opened.subscribe(({ text: found, origin }) => {
          // What was typed here stands in the editor already, with the blanks that the note puts before its anchor.
          if (found === undefined || origin === own) return;
          const text = found.trimEnd();
          // With "Buy milk\n\n" the editor gets "Buy milk" and "\n\n" is kept here; typing "Buy
          // tea" then writes "Buy tea\n\n". The pattern also matches nothing at the end, so exec
          // does not return null.
          linesBehind.current = /(?:\n[ \t]*)*$/.exec(found)![0];
          // The next letter comes into this text, and the caret goes along with what undo changes.
          flushSync(() => setContent({ text }));
        });
      },
      (failure: unknown) => {
        // The cleanup aborts the opening, and a rejection after that is no failure to report.
        if (signal.aborted) return;
        handOverTyping.current(false);
        setError(messageOf(failure));
      },
    );
    // Also runs while the note is still being opened, when letGo does nothing yet. With the
    // projection set to null, a late call of write changes nothing.
    return () => {
      handOverTyping.current(false);
      letGo();
      projection.current = null;
      opening.abort();
    };
  }, [noteId, blockId, mode]);
  const isOpen = content !== null;
  // Depends on whether there is a text, not on which: later changes from elsewhere must not hand
  // the typing over again.
  useEffect(() => {
    if (!isOpen) return;
    // The editor hears its first words once it has been drawn.
    const frame = requestAnimationFrame(() => handOverTyping.current(true));
    return () => cancelAnimationFrame(frame);
  }, [isOpen]);

  // Puts back the blank lines that the editor was not given, as the projection's range includes
  // them. A replacement that throws ends in a toast, and the editor stays open with what was
  // typed.
  const write = (typed: string) => {
    try {
      projection.current?.replace(typed + linesBehind.current, { intent: "user" });
    } catch (failure) {
      showToast({ message: `The block could not be changed: ${messageOf(failure)}` });
    }
  };
  if (error) {
    return (
      <p className="canvas-card-editor-error" role="alert">
        Live editing is unavailable: {error}
      </p>
    );
  }
  if (!content) return <p className="canvas-card-editor-waiting">Preparing live editing…</p>;
  return (
    <CanvasBlockCardEditor
      vault={vault}
      content={content}
      noteId={noteId}
      notePart={notePart.current}
      onContentChange={write}
      onLeave={onLeave}
    />
  );
}
