/*
 * Shows a panel that searches the vault while the board stays in view. Typed text runs through the
 * search hook into result rows, which can be located on the board, added at once or gathered into
 * a selection that is added together. The node ids that hold each target are read from the board,
 * so rows and selection know what is there already. Much of the rest keeps the keyboard focus in
 * the panel, from the query through the rows and back.
 */
import { type KeyboardEvent, useEffect, useMemo, useRef, useState } from "react";
import { countOf } from "../../../shared/count-of";
import { messageOf } from "../../../shared/error-message";
import { keepTyping } from "../../../ui/kit/keep-typing";
import { showToast } from "../../../ui/kit/toast";
import { makeItemCardNode } from "../../../ui/records/canvas/node-factories";
import type { CanvasPoint } from "../../../ui/records/canvas/types";
import { canvasTargetKey } from "../../../ui/records/item-card/targets";
import { layoutArrangement } from "../arrange/layouts";
import { useBoardNodes, useBoardView } from "../board/use-board";
import { cardTargetOf } from "../cards/note-targets";
import type { CanvasEditorInternals, CanvasLayerProps } from "../contracts/editor";
import { bringIntoView } from "../editor/bring-into-view";
import { boundsOf } from "../editor/node-forms";
import { CanvasFinderQuery } from "./finder-query";
import { type CanvasFinderResult, instancesReader, visibleHolders } from "./finder-results";
import { CanvasPickerResultRow } from "./picker-result-row";
import { useFinderSearch } from "./use-finder-search";
import "./finder.css";

/** The panel that finds things of the vault, on the board or to be put there. */
export function CanvasFinder({ editor }: CanvasLayerProps) {
  const isOpen = useBoardView(editor, (view) => view.isFinderOpen);
  // The panel is unmounted while closed, so query, selection and focus state start anew with each
  // opening.
  return isOpen ? <FinderPanel editor={editor} /> : null;
}

function FinderPanel({ editor }: CanvasLayerProps) {
  const [text, setText] = useState("");
  // Keyed by target and holding the whole result, so a choice outlasts a search that no longer
  // shows it.
  const [selected, setSelected] = useState<ReadonlyMap<string, CanvasFinderResult>>(new Map());
  const [lastToggled, setLastToggled] = useState(0);
  const panel = useRef<HTMLElement>(null);
  const hasKeys = useRef(false);
  // There is no dependency list on purpose: any render may remove the focused button, which leaves
  // the focus on the body. The query takes it back only if the panel had it.
  useEffect(() => {
    // A button may go as soon as it is pressed; the next word can be typed at once.
    if (hasKeys.current && document.activeElement === document.body) focusQuery(panel.current);
  });
  const { results, total, isCurrent, problem, retry } = useFinderSearch(text);
  const handOverTyping = useRef<((hasCome: boolean) => void) | null>(null);
  // Completes an Enter or arrow down that was pressed while the results were outdated: once they
  // are current, the first row gets the focus and the held typing is released with true.
  useEffect(() => {
    if (!isCurrent || !handOverTyping.current) return;
    panel.current?.querySelector<HTMLElement>(".canvas-picker-result-main")?.focus();
    handOverTyping.current(true);
    handOverTyping.current = null;
  }, [isCurrent]);
  // If the panel goes before the results come, the typing is still released, with false.
  useEffect(() => () => handOverTyping.current?.(false), []);
  const readInstances = useMemo(() => instancesReader(editor), [editor]);
  const instances = useBoardNodes(editor, readInstances);
  const selectedKeys = useMemo(() => new Set(selected.keys()), [selected]);

  const highlight = (key: string) => {
    const ids = visibleHolders(editor, instances.get(key) ?? []);
    // Skips the update when nothing was highlighted and nothing will be, as when the pointer
    // passes rows that aren't on the board.
    if (ids.length > 0 || editor.view.get().highlightedIds.length > 0) editor.view.set({ highlightedIds: ids });
  };
  const close = () => {
    editor.view.set({ isFinderOpen: false, highlightedIds: [] });
    // The focused element goes with the panel, so the board takes the focus.
    editor.element()?.focus();
  };
  const toggle = (result: CanvasFinderResult, index: number, withRange: boolean) => {
    const next = new Map(selected);
    // The pressed row decides for the whole range: if it was off, all turn on, otherwise all turn
    // off. With row 2 toggled last and a range up to row 5, rows 2 to 5 follow it. Targets that
    // are already on the board are passed over when turning on.
    const isOn = !next.has(canvasTargetKey(result.target));
    const [from, to] = withRange ? [Math.min(lastToggled, index), Math.max(lastToggled, index)] : [index, index];
    for (const each of results?.slice(from, to + 1) ?? []) {
      const key = canvasTargetKey(each.target);
      if (!isOn) next.delete(key);
      else if (!instances.has(key)) next.set(key, each);
    }
    setSelected(next);
    setLastToggled(index);
  };
  const add = async (chosen: readonly CanvasFinderResult[]) => {
    // Emptied before the cards are made, so the footer goes at once and a second press can't add
    // the same selection again.
    setSelected(new Map());
    await addResults(editor, chosen);
  };

  return (
    <section
      ref={panel}
      className="kit-raised canvas-finder nodrag nowheel nopan"
      aria-label="Find items"
      onFocus={() => {
        hasKeys.current = true;
      }}
      onBlur={({ relatedTarget }) => {
        // A missing `relatedTarget` may mean that the focused button was removed, so the panel
        // still counts as having the keys. Only a move to an element outside gives them up.
        if (relatedTarget && !panel.current?.contains(relatedTarget)) hasKeys.current = false;
      }}
      onKeyDown={(event) => {
        // Delete and the letters of tools would act on the board.
        if (!event.ctrlKey && !event.metaKey) event.stopPropagation();
        if (event.key === "Escape") close();
        else if (!isCurrent && leadsToResults(event)) {
          // Whoever has typed a word means what it finds, not what is still shown.
          event.preventDefault();
          // Keeps the function that ends the holding; the effect above calls it when the results
          // are current.
          handOverTyping.current = keepTyping();
        } else moveFocus(event);
      }}
    >
      <header className="canvas-finder-header">
        <CanvasFinderQuery data={editor.data} onChange={setText} />
        <button type="button" className="kit-icon-button kit-glyph" aria-label="Close" title="Close" onClick={close}>
          ×
        </button>
      </header>
      <p className="canvas-finder-status" role="status">
        {problem ?? statusOf(results, total, text)}
        {problem && (
          <button type="button" className="kit-button kit-button--quiet kit-button--small" onClick={retry}>
            Retry
          </button>
        )}
      </p>
      <ul className="canvas-finder-results">
        {results?.map((result, index) => (
          <CanvasPickerResultRow
            key={result.key}
            {...{ result, index, instances, selectedKeys }}
            isSelecting={selected.size > 0}
            onHighlight={highlight}
            onLocate={(ids) => locate(editor, ids)}
            onAdd={(each) => void add([each])}
            onToggle={toggle}
          />
        ))}
      </ul>
      {selected.size > 0 && (
        <footer className="canvas-finder-footer">
          <button
            type="button"
            className="kit-button kit-button--primary"
            onClick={() => void add([...selected.values()])}
          >
            {`Add ${countOf(selected.size, "card")}`}
          </button>
          <button type="button" className="kit-button kit-button--quiet" onClick={() => setSelected(new Map())}>
            Clear selection
          </button>
        </footer>
      )}
    </section>
  );
}

function statusOf(results: readonly CanvasFinderResult[] | null, total: number, text: string): string {
  // Null means that no results have come yet, unlike a search that found nothing.
  if (!results) return "Searching…";
  if (total === 0) return "No matching items.";
  if (text.trim() === "") return "Changed last";
  const count = `${total.toLocaleString()} ${total === 1 ? "item" : "items"}`;
  // With 50 rows shown out of 70 found, this reads "The first 50 of 70 items".
  return results.length < total ? `The first ${results.length} of ${count}` : count;
}

function locate(editor: CanvasEditorInternals, ids: readonly string[]): void {
  const holders = visibleHolders(editor, ids);
  editor.select(holders);
  editor.fitNodes(holders);
}

/** Puts cards for what was chosen in the middle of the view, side by side. */
async function addResults(editor: CanvasEditorInternals, chosen: readonly CanvasFinderResult[]): Promise<void> {
  try {
    // One target that fails rejects them all, before anything is added, so the board never gets a
    // part of the choice.
    const targets = await Promise.all(chosen.map(({ target }) => cardTargetOf(editor.data, target, editor.canvasId)));
    const cards = targets.map((target) => makeItemCardNode(target));
    // Called twice: first without an origin, only to measure the bounds of the grid, then with the
    // insertion point that was found for those bounds.
    const placed = (origin?: CanvasPoint) => {
      const places = layoutArrangement(cards, "grid", undefined, origin);
      return cards.map((card, index) => ({ ...card, x: places[index]!.x, y: places[index]!.y }));
    };
    editor.addNodes(placed(editor.insertionPoint(boundsOf(placed()), cards.length > 1)), { select: true });
    bringIntoView(
      editor,
      cards.map(({ id }) => id),
    );
    editor.announce(cards.length === 1 ? "Card added" : `${cards.length} cards added`);
  } catch (error) {
    showToast({ message: `Could not add that to the canvas: ${messageOf(error)}` });
  }
}

function focusQuery(panel: HTMLElement | null): void {
  panel?.querySelector<HTMLElement>('[contenteditable="true"]')?.focus();
}

function leadsToResults({ key, target, nativeEvent }: KeyboardEvent<HTMLElement>): boolean {
  const isInField = target instanceof Element && target.closest('[contenteditable="true"]') !== null;
  // While an input method composes a word, Enter and the arrow belong to it and must not leave the
  // field.
  return isInField && !nativeEvent.isComposing && (key === "Enter" || key === "ArrowDown");
}

/** Arrows go from the field through the results, and Enter from the field to the first, where it acts. */
function moveFocus(event: KeyboardEvent<HTMLElement>): void {
  const { key, target } = event;
  // Enter counts only in the field. On a row's button it falls through to the return below, so the
  // button's own action still runs.
  const isDone = key === "Enter" && leadsToResults(event);
  const by = key === "ArrowDown" || isDone ? 1 : key === "ArrowUp" ? -1 : 0;
  if (by === 0) return;
  const rows = [...event.currentTarget.querySelectorAll<HTMLElement>(".canvas-picker-result-main")];
  const row = target instanceof Element ? target.closest(".canvas-picker-result") : null;
  // Any element within a row stands for that row. In the query field this is -1, so a step down
  // lands on row 0.
  const at = rows.findIndex((button) => row?.contains(button));
  const next = rows[at + by];
  // Up from row 0 finds no row and returns to the query. Down from the last row leaves the focus
  // where it is.
  if (next) next.focus();
  else if (at === 0) focusQuery(event.currentTarget);
  // Also stops the key's default when no row was found, so an arrow at the end of the list doesn't
  // scroll.
  event.preventDefault();
}
