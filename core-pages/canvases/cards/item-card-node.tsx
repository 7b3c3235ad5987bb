/*
 * Draws a note or file of the vault as a node on the board and supplies the buttons of its
 * palette. The props of the node are normalized into card settings, and these, together with size,
 * zoom and the editing state of the board, decide whether an editor, a bare title, a mind map or
 * an item card fills the shell. Changes are not kept here: they leave through the callbacks of the
 * node data, and the drawing follows the props it is given. Note cards of early boards are
 * translated into the same props and take the same path.
 */
import { type CSSProperties, type ReactNode, useMemo, useRef } from "react";
import { fileNameOf } from "../../../shared/fs/paths";
import { asPlainObject, isPlainObject } from "../../../shared/json/values";
import type { ItemCardData } from "../../../ui/item-card/contracts";
import { ItemCard } from "../../../ui/item-card/item-card";
import { ITEM_CARD_NODE } from "../../../ui/records/canvas/constants";
import { TYPES_WITH_OWN_FILES } from "../../../ui/records/files/companions";
import { type ItemCardSettings, normalizeItemCard } from "../../../ui/records/item-card/item-card";
import type { ItemTarget } from "../../../ui/records/item-card/targets";
import { useCanvasEditor } from "../board/editor-context";
import { canvasCardPresentationForViewport } from "../board/presentation";
import { useBoardView } from "../board/use-board";
import { useNoteTitle } from "../board/use-note-title";
import { CanvasNoteCardEditor } from "../card-editors/note-card-editor";
import type { CanvasNodeComponentProps, CanvasNodeData } from "../contracts/node-data";
import type { Optional, PaletteAction } from "../contracts/palette";
import { useHoverPreview } from "../drops/hover-preview";
import { Icon } from "../palettes/icon";
import { CanvasNodeShell } from "../palettes/node-shell";
import { itemCardApi } from "./card-api";
import { NoteMap } from "./note-map";

/** A note or file of the vault on the board. */
export function ItemCardNode({ id, data, width = 0, height = 0 }: CanvasNodeComponentProps) {
  const editor = useCanvasEditor();
  // Goes by the identity of the props object: a change must come as a new object, since one made
  // in place would not be noticed.
  const card = useMemo(() => normalizeItemCard(data.props), [data.props]);
  const { titleOnly } = canvasCardPresentationForViewport({ width, height, zoom: data.viewportZoom });
  // The first card that asks has this built, and later calls for the same editor get the same
  // object, so it stays stable from one drawing to the next.
  const api = itemCardApi(editor, data);
  // Taken raw from the props, so its shape is tested before use. The map reads and writes it
  // through the editor instead of this value: a change of { layout } is laid over what the node
  // holds at that moment, and stored overrides stay.
  const mapState = data.props["mindmapState"];
  // Hooks must run in every drawing, so a target that is not a note passes null instead of
  // skipping the call.
  const noteTitle = useNoteTitle(data, card.target?.kind === "meta" ? card.target.id : null);
  const isEditing = useBoardView(editor, (view) => view.editingId === id);
  // A card in "card" mode with 0 preview paragraphs shows no text and may get a hover preview;
  // with 2 paragraphs it shows text and needs none. A card reduced to its title counts as without
  // text, whatever its settings say.
  const showsText = !titleOnly && (card.displayMode === "preview" || card.previewParagraphs > 0);
  const hover = useHoverPreview(data, card.target, !showsText && !isEditing);
  // Null for a file or an empty card. The shell gets the id as an attribute only if text is shown
  // and the note has some; with undefined, React leaves the attribute out.
  const noteId = card.target?.kind === "meta" ? card.target.id : null;
  // What is dropped on a drawing, or written in a map of it, would be where nobody sees it.
  const hasText = !TYPES_WITH_OWN_FILES.has(editor.data.getFile(noteId ?? "")?.type ?? "");
  // The order of the branches matters. Editing comes first, so zooming out does not take the field
  // away from someone who is writing. The bare title comes before the map, so a card too small for
  // its contents does not mount one.
  return (
    <CanvasNodeShell
      nodeType={ITEM_CARD_NODE}
      nodeData={data}
      className={`canvas-item-node${titleOnly ? " is-card-title-only" : ""}`}
      style={card.backgroundColor ? ({ "--canvas-card-color": card.backgroundColor } as CSSProperties) : undefined}
      actions={itemCardActions(id, card, data, hasText)}
      {...hover}
      data-canvas-note-id={showsText && hasText ? (noteId ?? undefined) : undefined}
      onContextMenu={(event) => data.onCanvasFileContextMenu(id, event)}
      onDoubleClick={(event) => data.onCardDoubleClick(id, event)}
    >
      {isEditing && card.target?.kind === "meta" ? (
        <CanvasNoteCardEditor
          noteId={card.target.id}
          title={noteTitle ?? ""}
          onNavigate={({ id: noteId, lineNumber, highlightLine }) =>
            data.onOpenToRight({
              kind: "meta",
              id: noteId,
              highlightLine,
              ...(lineNumber !== undefined && { lineNumber }),
            })
          }
          onLeave={() => data.onCardEditEnd(id)}
        />
      ) : titleOnly ? (
        <div className="canvas-item-card-title">{titleOf(card.target, noteTitle) || "Untitled"}</div>
      ) : card.target?.kind === "meta" && isPlainObject(mapState) ? (
        <div className="canvas-map-card">
          <header className="canvas-map-title">{noteTitle ?? "Missing note"}</header>
          <NoteMap
            nodeId={id}
            noteId={card.target.id}
            data={data}
            read={() => editor.node(id)?.data.props["mindmapState"]}
            write={(change) =>
              data.onNodePropsChange(id, {
                mindmapState: { ...asPlainObject(editor.node(id)?.data.props["mindmapState"]), ...change },
              })
            }
          />
        </div>
      ) : (
        <ItemCard
          card={card}
          api={api}
          onHoverLink={data.onHoverWikilink}
          ink={{
            editable: !data.locked,
            presentation: card["inkPresentation"],
            onPresentationChange: data.locked
              ? undefined
              : (next) => data.onNodePropsChange(id, { inkPresentation: next ?? undefined }),
          }}
          actions={(loaded) => !editor.isReadOnly() && <CardSettingsButton {...{ id, card, data, loaded }} />}
        />
      )}
    </CanvasNodeShell>
  );
}

/** A note card of early boards. */
export function NoteCardNode({ data, ...node }: CanvasNodeComponentProps) {
  const { noteId } = data.props;
  // Kept while data and noteId are the same. A new props object in each drawing would make
  // ItemCardNode normalize the card again every time. Without a usable id, the data goes through
  // unchanged.
  const shown = useMemo((): CanvasNodeData => {
    if (typeof noteId !== "string" || !noteId) return data;
    return { ...data, props: { target: { kind: "meta", id: noteId }, displayMode: "card", cardProperties: [] } };
  }, [data, noteId]);
  return <ItemCardNode {...node} data={shown} />;
}

/**
 * Entries that do not apply stay in the list as false or null, which the Optional type allows.
 */
function itemCardActions(
  id: string,
  card: ItemCardSettings,
  data: CanvasNodeData,
  hasText: boolean,
): Optional<PaletteAction>[] {
  const { target, backgroundColor } = card;
  // The same test that picks the map for drawing. It also keeps the map button on a card that is
  // already a map although its note has no text, so that there is a way back to the card.
  const isMap = isPlainObject(data.props["mindmapState"]);
  // Only notes and files can be opened; with any other target, or none, the entry drops out.
  const opens = target?.kind === "meta" || target?.kind === "asset" ? target : null;
  return [
    { key: "fit", title: "Centre and fit", icon: <Icon name="maximize" />, onClick: () => data.onFitNode(id) },
    opens && {
      key: "open",
      title: "Open to the right",
      icon: <Icon name="panel-right" />,
      onClick: () => data.onOpenToRight(opens),
    },
    target?.kind === "meta" &&
      (hasText || isMap) && {
        key: "map",
        title: isMap ? "Show as card" : "Show as mind map",
        icon: <Icon name="canvas" />,
        pressed: isMap,
        onClick: () => (isMap ? data.onCollapseMindmap(id) : data.onExpandAsMindmap(id)),
      },
    target?.kind === "meta" && {
      key: "connections",
      title: "Connections",
      icon: <Icon name="link" />,
      onClick: () => data.onOpenConnections(id),
    },
    {
      kind: "color",
      key: "colour",
      title: "Card colour",
      value: backgroundColor || "#ffffff",
      ...(backgroundColor && { indicator: backgroundColor }),
      cleared: !backgroundColor,
      clearLabel: "Default colour",
      onChange: (color) => data.onNodePropsChange(id, { backgroundColor: color }),
      // Clearing stores an empty colour instead of removing the member. A falsy colour counts as
      // cleared: the picker then starts from white, without an indicator, and the shell gets no
      // colour variable.
      onClear: () => data.onNodePropsChange(id, { backgroundColor: "" }),
    },
    {
      key: "remove",
      title: "Remove from canvas",
      icon: <Icon name="close" />,
      onClick: () => data.onRemoveFromCanvas(id),
    },
  ];
}

interface CardSettingsButtonProps {
  readonly id: string;
  readonly card: ItemCardSettings;
  readonly data: CanvasNodeData;
  /**
   * What ItemCard has loaded for the card; the settings dialog gets its note and meta from here.
   */
  readonly loaded: ItemCardData;
}

function CardSettingsButton({ id, card, data, loaded }: CardSettingsButtonProps): ReactNode {
  const button = useRef<HTMLButtonElement>(null);
  const open = () => {
    const { cardProperties, displayMode, showFieldLabels, previewParagraphs, target } = card;
    // Picked by name, so that other members of the card, such as its colour, do not go along to
    // the dialog.
    const look = { cardProperties, displayMode, showFieldLabels, previewParagraphs, target };
    // The button is certainly there: this runs only from its own click.
    data.onOpenCardSettings(id, { trigger: button.current!, ...look, note: loaded.note, meta: loaded.meta });
  };
  return (
    <button
      ref={button}
      type="button"
      className="kit-icon-button kit-icon-button--small canvas-card-settings nodrag"
      data-tooltip="Card settings"
      aria-label="Card settings"
      aria-haspopup="dialog"
      onClick={(event) => {
        // Keeps the click from the handlers of the node and the board around it. The class nodrag
        // does the same for dragging, as React Flow starts no drag on such an element.
        event.stopPropagation();
        open();
      }}
    >
      <Icon name="options" size={14} />
    </button>
  );
}

/** All that can be read of a small card. */
function titleOf(target: ItemTarget | null, noteTitle: string | null): string {
  // A file shows its name without the folders. For a note, only a null title becomes "Missing
  // note"; an empty one passes through, and the caller turns it into "Untitled", as it does for a
  // card without a target.
  if (target?.kind === "asset") return fileNameOf(target.path);
  return target?.kind === "meta" ? (noteTitle ?? "Missing note") : "";
}
