/*
 * Builds a CodeMirror view for one note and wraps it in an object of methods that share the
 * closure's variables. Edits leave through the update listener, which hands the whole text to
 * `onChange`. Text from outside comes in through `setContent`, which either draws it or, while an
 * input method composes in the same place, holds it until the composition ends. Whether the text
 * can be edited is worked out from several sources and swapped in through a compartment. `destroy`
 * has to be the last call, because the other methods use the live view.
 */
import { Compartment, EditorState } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import { buildElement } from "../../kit/build-element";
import { diffTextToEdits } from "../../note/text/diff-text";
import { mergeBodies } from "../../note-session/merge-bodies";
import { hideSoughtSource, showSoughtSource } from "../kit/caret";
import { insertAtCaret } from "../kit/commands/insertions";
import type { ContentFilterSnapshot, TextRange } from "../kit/contracts/view-modes";
import { STRUCTURE_LEVEL_OFF } from "../kit/contracts/view-modes";
import { revealPosition } from "../kit/hidden-ranges";
import { firstCaret } from "../kit/markdown/line-words";
import { programmaticChange } from "../kit/read-only";
import { contentFilterReader, structureLevelReader } from "../kit/state-values";
import { documentText } from "../kit/structure/document-text";
import { focusLine, setFilterCriterion, setStructureLevel } from "../kit/view-effects";
import type { CreateEditorOptions, NoteEditorView } from "./contracts";
import { noteEditorExtensions } from "./extensions";
import { setFindQuery, showsSelectedMatch } from "./find";
import { findInFile } from "./find-in-file";
import { type FoldedHeadings, restoreFoldedHeadings, takeFoldedHeadings } from "./heading-folds";
import { OutlineSwitch } from "./outline/outline";
import { PluginExtensionSlot } from "./plugin-extensions";
import { scrollToLine, topVisibleLine } from "./scrolling";
import { touchesComposed } from "./shared-text-sync";
import { runSlashCommandById } from "./slash-commands";

const FIND_MARGIN = 80;

/** Opens an editor on one note's text inside an element. */
export function createEditor(options: CreateEditorOptions): NoteEditorView {
  const { onChange, columnsController, readingMode } = options;
  const statusEl = buildElement("span", { class: "note-status", role: "status", text: options.initialStatus ?? "" });
  // A compartment lets the read-only extensions be replaced later without rebuilding the state, so
  // text, selection and undo history survive the switch.
  const readOnlySlot = new Compartment();
  const outline = new OutlineSwitch(options.initialOutline === true);
  const { pluginExtensionContext, noteId } = options;
  let callerReadOnly = options.initialReadOnly === true;
  // True while `setContent` dispatches with `suppressOnChange`. Update listeners run synchronously
  // within the dispatch, so a plain flag is enough to tell such a change from a typed one.
  let isSilent = false;
  /**
   * What the note has since others wrote in a line in which an input method composes a word, and what stood here as `text` was
   * made. Drawn then, the word would stand there twice.
   */
  let held: { readonly base: string; readonly text: string } | null = null;
  // While something is held, the document alone lacks what others wrote, so both are merged over
  // their common base. It reads `view`, which is declared further down, and so can't be called
  // before the view exists.
  const getContent = () => {
    const shown = documentText(view.state.doc);
    return held ? mergeBodies(held.base, shown, held.text) : shown;
  };
  // The structure level and folds from before the first filter, or null when there is nothing to
  // bring back.
  let beforeFilter: { readonly structureLevel: number; readonly folded: FoldedHeadings } | null = null;
  // The match that was last selected by `revealBodyFindRange`, kept so that `clearFindSelection`
  // can tell it from a selection the user made since.
  let foundRange: TextRange | null = null;

  // One reason is enough to lock the text. The result is computed anew at each call, since the
  // caller's wish and the reading mode can change while the editor is open.
  const isReadOnly = () =>
    callerReadOnly ||
    options.presentationMode === true ||
    (options.followReadingMode === true && readingMode?.get() === true);

  const pluginExtensions = new PluginExtensionSlot(
    pluginExtensionContext && noteId ? { ...pluginExtensionContext, noteId, readOnly: isReadOnly() } : null,
  );
  // With shared text, `content` is ignored.
  const doc = options.ytext ? options.ytext.toString() : (options.content ?? "");
  // A document that was built ahead is used only if its text still equals the shared text.
  // Otherwise the editor starts from the current string.
  const { textAhead } = options;
  const view = new EditorView({
    parent: options.el,
    state: EditorState.create({
      doc: options.ytext && textAhead?.text === doc ? textAhead.doc : doc,
      selection: { anchor: firstCaret(doc) },
      extensions: [
        readOnlySlot.of(readOnlyExtensions(isReadOnly())),
        outline.extension,
        EditorView.editorAttributes.of({ class: options.autoHeight ? "note-text--grows" : "note-text--scrolls" }),
        noteEditorExtensions(options),
        pluginExtensions.extension,
        EditorView.updateListener.of(({ docChanged, state, transactions }) => {
          if (docChanged && !isSilent) {
            // The merge has to be read before `held` is replaced, because it needs the old base.
            // Afterwards the shown document is the new base and the merged text the new target, so
            // the next merge counts only what is typed from here on.
            const text = getContent();
            if (held) held = { base: documentText(state.doc), text };
            onChange?.(text);
          }
          if (!options.onFocusNode) return;
          // Checked for updates without a text change too, since focusing a line is an effect and
          // changes no text.
          for (const { effects } of transactions) {
            for (const effect of effects) {
              if (effect.is(focusLine)) options.onFocusNode({ lineStart: effect.value.lineNumber });
            }
          }
        }),
      ],
    }),
  });
  pluginExtensions.open(view);
  // The editor reads what was composed once this event is over.
  const drawHeld = () => {
    // `held` is looked at when the timer runs, as a `setContent` in between may have cleared it.
    // `onChange` stays quiet because the held text came from the caller or was already reported by
    // the listener.
    setTimeout(() => held && editor.setContent(held.text, { suppressOnChange: true, minimalChange: true }));
  };
  view.contentDOM.addEventListener("compositionend", drawHeld);
  const stopFollowing = options.followReadingMode ? readingMode?.subscribe(applyReadOnly) : undefined;

  function applyReadOnly(): void {
    const readOnly = isReadOnly();
    // Compares with what the editor really has, so a change in one source that leaves the result
    // the same neither reconfigures nor takes the focus away.
    if (readOnly === view.state.readOnly) return;
    view.dispatch({ effects: readOnlySlot.reconfigure(readOnlyExtensions(readOnly)) });
    pluginExtensions.updateContext({ readOnly });
    if (readOnly) view.contentDOM.blur();
  }

  // Has to run after the dispatch that changes the filter, because `view.state` is a new object
  // then. The columns get the same snapshot as the caller.
  function readFilter(): ContentFilterSnapshot {
    const snapshot = view.state.facet(contentFilterReader)(view.state);
    columnsController?.setContentFilterState(snapshot);
    return snapshot;
  }

  const editor: NoteEditorView = {
    statusEl,
    getView: () => view,
    getContent,

    setContent(text, { preserveHeadingFolds = false, suppressOnChange = false, minimalChange = false } = {}) {
      // Folds are read before the change, as replacing the whole text leaves no old positions to
      // carry them over.
      const folded = preserveHeadingFolds ? takeFoldedHeadings(view.state) : null;
      const current = documentText(view.state.doc);
      // CodeMirror breaks lines at "\r\n", "\r" and "\n" alike, so "a\r\nb" is compared as "a\nb"
      // and doesn't count as a difference. Shared text is split at "\n" only and keeps its "\r".
      const wanted = options.ytext ? text : text.replace(/\r\n?/g, "\n");
      const changes = minimalChange ? smallChanges(current, wanted) : { from: 0, to: current.length, insert: wanted };
      const isComposed = view.composing && touchesComposed(view.state, view.state.changes(changes));
      // Only a minimal change can wait. Any other call sets `held` to null, since its text
      // replaces what was waiting.
      held = minimalChange && isComposed ? { base: current, text: wanted } : null;
      if (held) return;
      // The former value is put back even if the dispatch throws, so a silent call inside another
      // doesn't end the outer one's silence early.
      const wasSilent = isSilent;
      isSilent = wasSilent || suppressOnChange;
      try {
        // Equal texts cause no transaction, and so no `onChange`.
        if (current !== wanted) view.dispatch({ changes, annotations: programmaticChange.of(true) });
      } finally {
        isSilent = wasSilent;
      }
      if (folded) restoreFoldedHeadings(view, folded);
    },

    // Changes only the caller's own wish: `setReadOnly(false)` leaves the text locked in
    // presentation mode or while a followed reading mode is on.
    setReadOnly(readOnly) {
      callerReadOnly = readOnly === true;
      applyReadOnly();
    },

    focus: () => view.focus(),

    focusAtCoords(x, y) {
      const position = view.posAtCoords({ x, y });
      // Where no position is found, the selection stays as it is and the text still gets the
      // focus.
      if (position !== null) view.dispatch({ selection: { anchor: position } });
      view.contentDOM.focus({ preventScroll: true });
    },

    getSelectionPositions() {
      const { anchor, head } = view.state.selection.main;
      return { anchor, head };
    },

    setSelectionPositions({ anchor, head }) {
      // NaN and fractions are refused. Whole numbers outside the text are moved to its edges,
      // because CodeMirror throws on a selection beyond the document: with 10 characters, -3 and
      // 25 become 0 and 10.
      if (!Number.isSafeInteger(anchor) || !Number.isSafeInteger(head)) return false;
      const clamp = (position: number) => Math.max(0, Math.min(position, view.state.doc.length));
      view.dispatch({ selection: { anchor: clamp(anchor), head: clamp(head) } });
      return true;
    },

    insertAtCursor(text) {
      if (view.state.readOnly || text === "") return false;
      // A caret in a column takes precedence over the one in the main text.
      if (columnsController?.insertAtActiveColumnCursor(text)) return true;
      insertAtCaret(view, text);
      return true;
    },

    insertBlankLineAtStart() {
      // One is enough, however often the title is confirmed.
      const hasOne = view.state.doc.line(1).text.trim() === "";
      // The anchor counts in the new document: "Plan" becomes "\nPlan" with the caret on the blank
      // first line. If that line is already blank, only the caret moves.
      view.dispatch({
        ...(!hasOne && { changes: { from: 0, insert: "\n" } }),
        selection: { anchor: 0 },
        scrollIntoView: true,
        userEvent: "input",
      });
      view.focus();
    },

    getTopVisibleLine: () => topVisibleLine(view),
    scrollToLine: (line, scrollOptions) => scrollToLine(view, line, scrollOptions),
    // Null tells the caller that there is nothing to wait for.
    whenCompositionEnded: (signal) => (view.composing ? compositionEnd(view.contentDOM, signal) : null),
    setOutlinePresentation: (on) => outline.set(view, on),

    setContentFilter(filter) {
      if (!filter) return editor.clearContentFilter();
      // A second filter that replaces the first must not overwrite this, or clearing would bring
      // back the state that the filter itself had set.
      if (!beforeFilter) {
        beforeFilter = { structureLevel: structureLevel(view.state), folded: takeFoldedHeadings(view.state) };
        // What the filter finds is to be seen.
        restoreFoldedHeadings(view, new Set());
      }
      view.dispatch({ effects: [setStructureLevel.of(STRUCTURE_LEVEL_OFF), setFilterCriterion.of(filter)] });
      return readFilter();
    },

    clearContentFilter() {
      if (!view.state.facet(contentFilterReader)(view.state).active) return readFilter();
      const before = beforeFilter;
      // Emptied before the dispatch, so that the next filter records a fresh state.
      beforeFilter = null;
      view.dispatch({
        effects: [setFilterCriterion.of(null), ...(before ? [setStructureLevel.of(before.structureLevel)] : [])],
      });
      // Folds come back last, when the filter is gone and the structure level is restored.
      if (before) restoreFoldedHeadings(view, before.folded);
      return readFilter();
    },

    // The effect also passes through the update listener above, which reports the line to
    // `onFocusNode`.
    focusNode: ({ lineStart }) => view.dispatch({ effects: focusLine.of({ lineNumber: lineStart }) }),

    setFindQuery(query) {
      view.dispatch({ effects: setFindQuery.of(query) });
      columnsController?.setFindQuery?.(query);
    },
    clearFindQuery() {
      view.dispatch({ effects: [setFindQuery.of(""), hideSoughtSource] });
      columnsController?.setFindQuery?.("");
    },
    findBodyMatches: (query) => findInFile(documentText(view.state.doc), query).matches,

    revealBodyFindRange(range) {
      if (typeof range?.from !== "number" || typeof range.to !== "number") return;
      const from = Math.max(0, Math.min(range.from, view.state.doc.length));
      // The end is kept at or after the start: in a text of 100 characters, 120 to 130 becomes 100
      // to 100, and 40 to 30 becomes 40 to 40.
      const to = Math.max(from, Math.min(range.to, view.state.doc.length));
      revealPosition(view, from);
      // If the columns show the match themselves, the selection of the main text and `foundRange`
      // are left alone.
      if (columnsController?.revealFindRange?.({ from, to })) return;
      foundRange = { from, to };
      const scroll = EditorView.scrollIntoView(from, { y: "center", yMargin: FIND_MARGIN });
      view.dispatch({ selection: { anchor: from, head: to }, effects: scroll, userEvent: "select.search" });
      // The address of a link, a formula or a diagram is drawn as something else.
      if (!showsSelectedMatch(view)) view.dispatch({ effects: [showSoughtSource, scroll] });
      view.focus();
    },

    clearFindSelection() {
      columnsController?.clearFindSelection?.();
      const { from, to } = view.state.selection.main;
      if (foundRange?.from === from && foundRange.to === to) view.dispatch({ selection: { anchor: from } });
      foundRange = null;
    },

    getSelectedTextForFind() {
      const { from, to } = view.state.selection.main;
      // A selection that reaches past the end of its first line gives an empty string, so only
      // text within one line is offered as a query.
      return view.state.doc.lineAt(from).to < to ? "" : view.state.sliceDoc(from, to);
    },

    setPluginExtensionContext: (context) => pluginExtensions.updateContext(context),

    runSlashCommand: (id) => runSlashCommandById(view, id),

    destroy() {
      // What is typed in a table's cell, or in another field within the text, goes into the text while it still can.
      const focused = document.activeElement;
      if (focused instanceof HTMLElement && view.contentDOM.contains(focused)) focused.blur();
      // The subscription and the listener are removed before the view goes, so that neither
      // reaches a destroyed editor.
      stopFollowing?.();
      view.contentDOM.removeEventListener("compositionend", drawHeld);
      pluginExtensions.close();
      view.destroy();
      statusEl.remove();
    },
  };
  return editor;
}

/** Only the words that differ, so that the caret stays in a line that others write in. */
function smallChanges(before: string, after: string) {
  // All positions refer to the text before the change, as CodeMirror expects of a list of changes.
  // Position 2 with "b" removed and "x" inserted becomes from 2, to 3, insert "x".
  return diffTextToEdits(before, after).map(({ position, removed, inserted }) => {
    return { from: position, to: position + removed.length, insert: inserted };
  });
}

function readOnlyExtensions(readOnly: boolean) {
  return [
    EditorState.readOnly.of(readOnly),
    EditorView.editable.of(!readOnly),
    // Text that can't be edited can still be reached and read by keyboard.
    readOnly ? EditorView.contentAttributes.of({ tabindex: "0", "aria-readonly": "true" }) : [],
  ];
}

function structureLevel(state: EditorState): number {
  return state.facet(structureLevelReader)(state);
}

/** Settles once an input method has finished, or nobody waits any longer. */
function compositionEnd(element: HTMLElement, signal?: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    // A signal that is already aborted fires no further event, so waiting for one would never
    // settle.
    if (signal?.aborted) return resolve();
    // Whichever event comes first removes both listeners, so a long-lived signal doesn't keep the
    // element.
    const finish = () => {
      element.removeEventListener("compositionend", finish);
      signal?.removeEventListener("abort", finish);
      resolve();
    };
    element.addEventListener("compositionend", finish);
    signal?.addEventListener("abort", finish);
  });
}
