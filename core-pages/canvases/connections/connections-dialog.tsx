/*
 * Shows the links of one card's note in a dialog on the board and lets notes be located, opened or
 * added as cards. The view's connectionsOf names the card and so opens and closes the dialog.
 * OpenConnections holds the selection and reads the links, again after changes of the index, while
 * CanvasConnectionsDialog draws what it is given, keeps just the search text and reports actions
 * through callbacks. Adding first resolves the chosen notes to card targets and then hands them to
 * the editor in one call.
 */
import { type KeyboardEvent, useEffect, useId, useMemo, useRef, useState } from "react";
import { messageOf } from "../../../shared/error-message";
import { canvasTargetKey, type ItemTarget } from "../../../ui/records/item-card/targets";
import type { LinkNeighborhood } from "../../../ui/vault/data-layer/operations/links";
import { useBoardNodes, useBoardView } from "../board/use-board";
import { cardTargetOf } from "../cards/note-targets";
import type { CanvasEditorInternals, CanvasLayerProps } from "../contracts/editor";
import { keepFocusOnBoard } from "../gestures/keep-focus";
import { type ConnectionRow, connectionSections, filterConnectionSections } from "./connection-rows";
import { MAX_ADDED_CONNECTED_NOTES, MAX_NEIGHBORHOOD_ITEMS } from "./constants";
import { canvasLinkSubject } from "./link-subjects";
import "./connections.css";

export interface CanvasConnectionsDialogProps {
  /** What the card shows. */
  readonly title: string;
  /** Null while it is being read. */
  readonly neighborhood: LinkNeighborhood | null;
  /**
   * Empty as long as nothing has failed.
   */
  readonly error: string;
  /** The cards of each target, by `canvasTargetKey`. */
  readonly nodeIdsByTarget: ReadonlyMap<string, readonly string[]>;
  /**
   * May hold notes that the search hides at the moment; the button in the footer counts them too.
   */
  readonly selectedNoteIds: ReadonlySet<string>;
  readonly onToggle: (noteId: string) => void;
  /**
   * Gets all cards that show the note, as one note can lie on the board several times.
   */
  readonly onLocate: (nodeIds: readonly string[]) => void;
  readonly onOpenToRight: (noteId: string) => void;
  readonly onAdd: () => void;
  readonly onClose: () => void;
}

/** Lists the notes that link to a card's note, and those that it links to. */
export function CanvasConnectionsDialog(props: CanvasConnectionsDialogProps) {
  const { title, neighborhood, error, nodeIdsByTarget, selectedNoteIds, onClose } = props;
  const [query, setQuery] = useState("");
  const search = useRef<HTMLInputElement>(null);
  const titleId = useId();
  // Depends on the links alone, so typing in the search filters the rows without building them
  // again.
  const sections = useMemo(() => connectionSections(neighborhood), [neighborhood]);
  const shown = filterConnectionSections(sections, query);
  const isTruncated = neighborhood?.outgoing.truncated || neighborhood?.incoming.truncated;
  // Looks at the rows before the search, to tell a note without links from a search without a hit.
  const hasRows = sections.some(({ rows }) => rows.length > 0);

  // Runs once when the dialog appears. Without preventScroll the browser might scroll the board to
  // bring the field into view.
  useEffect(() => search.current?.focus({ preventScroll: true }), []);

  function pressKey(event: KeyboardEvent): void {
    // Escape closes from anywhere in the dialog, whatever the search holds.
    if (event.key === "Escape") onClose();
    // What is typed here is no command for the board.
    if (!event.ctrlKey && !event.metaKey) event.stopPropagation();
  }

  // The order of the cases matters. A failed reading has no neighborhood either, so with the error
  // second it would seem to go on reading. The note about a cut list comes last, when there are
  // rows to which it can apply.
  const status = error
    ? `Could not read the links: ${error}`
    : !neighborhood
      ? "Reading links…"
      : !hasRows
        ? "No other note links here, and this one links to none."
        : shown.length === 0
          ? "No matching connections."
          : isTruncated
            ? `Only the first ${MAX_NEIGHBORHOOD_ITEMS} links are listed.`
            : "";

  return (
    <div
      className="kit-raised canvas-connections-dialog nodrag nowheel nopan"
      role="dialog"
      aria-labelledby={titleId}
      onKeyDown={pressKey}
      onPointerDown={(event) => event.stopPropagation()}
      onDoubleClick={(event) => event.stopPropagation()}
    >
      <header>
        <h2 id={titleId}>Connections of {title || "Untitled"}</h2>
        <button type="button" className="kit-icon-button" aria-label="Close" data-tooltip="Close" onClick={onClose}>
          <span className="kit-glyph">×</span>
        </button>
      </header>
      <input
        ref={search}
        type="search"
        className="kit-input"
        placeholder="Search connections"
        aria-label="Search connections"
        value={query}
        onChange={(event) => setQuery(event.currentTarget.value)}
      />
      <div className="canvas-connections-list">
        {shown.map(({ key, label, rows }) => (
          <section key={key} aria-label={label}>
            <h3>{label}</h3>
            {rows.map((row) => (
              <ConnectionPanelRow
                key={row.key}
                {...props}
                row={row}
                nodeIds={nodeIdsByTarget.get(canvasTargetKey({ kind: "meta", id: row.note.id })) ?? []}
              />
            ))}
          </section>
        ))}
        {status && (
          <p className="canvas-connections-status" role={error ? "alert" : "status"}>
            {status}
          </p>
        )}
      </div>
      {selectedNoteIds.size > 0 && (
        <footer>
          <button type="button" className="kit-button kit-button--primary" onClick={props.onAdd}>
            {selectedNoteIds.size === 1 ? "Add 1 note" : `Add ${selectedNoteIds.size} notes`}
          </button>
        </footer>
      )}
    </div>
  );
}

interface ConnectionPanelRowProps
  extends Pick<CanvasConnectionsDialogProps, "selectedNoteIds" | "onToggle" | "onLocate" | "onOpenToRight"> {
  readonly row: ConnectionRow;
  /** The cards that show the note already. */
  readonly nodeIds: readonly string[];
}

/**
 * A note that is on the board has a tick in place of the checkbox, and a click on its title
 * locates its cards. For any other note the title does the same as the checkbox.
 */
function ConnectionPanelRow(props: ConnectionPanelRowProps) {
  const { row, nodeIds, selectedNoteIds, onToggle, onLocate, onOpenToRight } = props;
  const { note, detail } = row;
  const title = note.title || "Untitled";
  const isPresent = nodeIds.length > 0;
  return (
    <div className="canvas-connection-row">
      {isPresent ? (
        <span className="canvas-connection-present" title="On this canvas">
          ✓
        </span>
      ) : (
        <input
          type="checkbox"
          aria-label={`Select ${title}`}
          checked={selectedNoteIds.has(note.id)}
          onChange={() => onToggle(note.id)}
        />
      )}
      <button
        type="button"
        className="canvas-connection-note"
        onClick={() => (isPresent ? onLocate(nodeIds) : onToggle(note.id))}
      >
        <span>{title}</span>
        <small>
          {note.type || "note"} · {detail}
        </small>
      </button>
      {isPresent && (
        <button
          type="button"
          className="kit-button kit-button--quiet kit-button--small"
          onClick={() => onLocate(nodeIds)}
        >
          Locate
        </button>
      )}
      <button
        type="button"
        className="kit-button kit-button--quiet kit-button--small"
        aria-label={`Open ${title} to the right`}
        onClick={() => onOpenToRight(note.id)}
      >
        Open
      </button>
    </div>
  );
}

/** Shows the connections of the card that asked for them. */
export function ConnectionsDialogLayer({ editor }: CanvasLayerProps) {
  const nodeId = useBoardView(editor, (view) => view.connectionsOf);
  // The key makes React build the dialog anew for another card, so neither the selection nor the
  // search text carries over.
  return nodeId === null ? null : <OpenConnections key={nodeId} editor={editor} nodeId={nodeId} />;
}

function OpenConnections({ editor, nodeId }: CanvasLayerProps & { readonly nodeId: string }) {
  const nodes = useBoardNodes(editor);
  // Follows the nodes of the board, so a note that has just been added turns from a checkbox into
  // a tick while the dialog is open.
  const nodeIdsByTarget = useMemo(() => cardsByTarget(nodes), [nodes]);
  const [selected, setSelected] = useState<ReadonlySet<string>>(new Set());
  const { neighborhood, error } = useCardLinks(editor, nodeId);
  // Taken from the links that were read, not from the card, so the heading says "Untitled" until
  // the first reading is done.
  const noteId = neighborhood?.subject.noteId;
  const title = (noteId && editor.data.getFile(noteId)?.title) || "";
  // The focus lies in the dialog that is about to vanish; handing it to the card keeps the
  // keyboard on the board.
  const close = () => {
    editor.view.set({ connectionsOf: null });
    keepFocusOnBoard(editor, nodeId);
  };
  return (
    <CanvasConnectionsDialog
      title={title}
      neighborhood={neighborhood}
      error={error}
      nodeIdsByTarget={nodeIdsByTarget}
      selectedNoteIds={selected}
      onToggle={(id) => {
        // React needs a new set to notice the change. What delete returns tells whether the id was
        // there: toggling b turns {a, b} into {a}, and {a} into {a, b}.
        const next = new Set(selected);
        if (!next.delete(id)) next.add(id);
        setSelected(next);
      }}
      onLocate={(ids) => {
        // The dialog stays open, so one note after another can be located.
        editor.select(ids);
        editor.fitNodes(ids);
      }}
      onOpenToRight={(id) => {
        // The dialog closes even where the page offers no way to open an item to the right.
        close();
        editor.page.openItemToRight?.({ kind: "meta", id });
      }}
      onAdd={async () => {
        const chosen = [...selected].slice(0, MAX_ADDED_CONNECTED_NOTES);
        // The others stay selected, for the next press.
        setSelected(new Set([...selected].slice(MAX_ADDED_CONNECTED_NOTES)));
        // The targets keep the order in which the notes were selected. The place for the new cards
        // is looked up only after this wait, when addConnectedNotes runs.
        const targets = await Promise.all(
          chosen.map((id) => cardTargetOf(editor.data, { kind: "meta", id }, editor.canvasId)),
        );
        editor.addConnectedNotes(targets);
      }}
      onClose={close}
    />
  );
}

/** The links of a card's subject, read anew when the vault changes. */
function useCardLinks(editor: CanvasEditorInternals, nodeId: string) {
  // Links and error are set together, so they always belong to the same reading. Null with an
  // empty error means that the first reading is still under way.
  const [state, setState] = useState<{ readonly neighborhood: LinkNeighborhood | null; readonly error: string }>({
    neighborhood: null,
    error: "",
  });
  useEffect(() => {
    // Replaced at each reading, so the cleanup aborts the latest one.
    let reading = new AbortController();
    const read = async () => {
      // Ends the reading before this one, or a slow older answer could overwrite a newer one.
      reading.abort();
      reading = new AbortController();
      // Kept in a constant, because "reading" may point to the next controller by the time the
      // answer comes.
      const { signal } = reading;
      const node = editor.node(nodeId);
      const subject = node && canvasLinkSubject(node);
      // The node may have left the board or show nothing that has links. The words complete the
      // sentence that the dialog begins with "Could not read the links:".
      if (!subject) return setState({ neighborhood: null, error: "the card shows no note." });
      try {
        const neighborhood = await editor.data.getLinkNeighborhood(subject, { limit: MAX_NEIGHBORHOOD_ITEMS, signal });
        if (!signal.aborted) setState({ neighborhood, error: "" });
      } catch (error) {
        // An aborted reading may end in an error as well, and that is not one to show.
        if (!signal.aborted) setState({ neighborhood: null, error: messageOf(error) });
      }
    };
    void read();
    // Until the new answer is there, the old list stays in place and does not give way to "Reading
    // links…".
    const stop = editor.data.onVaultChange(({ indexChanged }) => indexChanged && void read());
    return () => {
      stop();
      reading.abort();
    };
  }, [editor, nodeId]);
  return state;
}

/**
 * Groups the ids of the cards by what they show, in the order of the nodes: two cards of one note
 * share an entry with both ids.
 */
function cardsByTarget(nodes: ReturnType<CanvasEditorInternals["nodes"]>): ReadonlyMap<string, readonly string[]> {
  const found = new Map<string, string[]>();
  for (const { id, data } of nodes) {
    const key = canvasTargetKey((data.props["target"] as ItemTarget | undefined) ?? null);
    // Nodes without a target have an empty key and are left out, or they would all be grouped as
    // one.
    if (key) found.set(key, [...(found.get(key) ?? []), id]);
  }
  return found;
}
