/*
 * Writes a chosen link into the text and, where a note is meant, records which one. The inner text
 * is worked out first, for a note by the link policy or else with the vault, and wikilinkInsertion
 * makes one transaction of it. Plain targets go in at once. A heading or block may have to wait
 * for its link text, so its place is tracked and typing is held until then.
 */
import type { TransactionSpec } from "@codemirror/state";
import type { EditorView } from "@codemirror/view";
import { keepTyping } from "../../../kit/keep-typing";
import { parseWikilinkTarget } from "../../../note/links/wikilinks";
import { linkForLine } from "../block-links/link-placement";
import {
  buildBlockWikilinkInner,
  linkInnerForFile,
  linkInnerForNote,
  linkTargetForNote,
} from "../block-links/link-text";
import type { LinkCandidate } from "../contracts/link-policy";
import { editorLinkPolicy, editorSourceNoteId, editorVault } from "../state-values";
import { trackRange } from "../tracked-range";
import type { FragmentItem } from "./fragment-items";
import { assetLinkText } from "./wikilink-candidates";

/**
 * Puts a whole link in place of what was typed since "[[", and the caret behind the blank that follows it. `marker` goes
 * before the link.
 */
export function wikilinkInsertion(
  view: EditorView,
  from: number,
  caret: number,
  inner: string,
  marker = "",
): TransactionSpec {
  const { state } = view;
  // The closing brackets are left out, for they may stand in the text already. The caret adds 3
  // for them and the blank: with `from` at 10 and "[[Plan" as text, the brackets take 16 and 17,
  // the blank 18, and the caret lands on 19. A blank that was there before counts the same.
  const text = `${marker}[[${linkForLine(state, from, inner)}`;
  const isClosed = state.sliceDoc(caret, caret + 2) === "]]";
  const behind = isClosed ? caret + 2 : caret;
  const blank = state.sliceDoc(behind, behind + 1) === " " ? "" : " ";
  // Both changes give positions in the old document, while the selection is one in the new
  // document.
  return {
    changes: isClosed
      ? [
          { from, to: caret, insert: text },
          { from: behind, insert: blank },
        ]
      : { from, to: caret, insert: `${text}]]${blank}` },
    selection: { anchor: from + text.length + 3 },
    scrollIntoView: true,
    userEvent: "input.complete",
  };
}

/** Links to a note, a drawing or a file. */
export function insertWikilinkCandidate(
  view: EditorView,
  candidate: LinkCandidate,
  from: number,
  candidates: readonly LinkCandidate[],
): void {
  const isAsset = candidate.kind === "asset";
  const hasPolicy = view.state.facet(editorLinkPolicy) !== null;
  const inner = isAsset
    ? linkInnerForFile(assetLinkText(candidate, candidates))
    : hasPolicy
      ? noteLinkText(view, candidate)
      : linkInnerForNote(candidate, view.state.facet(editorVault));
  insertTyped(view, from, inner);
  // Files get no binding; their link is found by name and folder alone.
  if (!isAsset) bindInsertedWikilink(view, inner, candidate.id);
}

/** Links to a heading or a block, which may get its anchor first. */
export async function insertFragmentWikilink(
  view: EditorView,
  note: LinkCandidate,
  item: FragmentItem,
  from: number,
  labelled = false,
): Promise<void> {
  const noteTarget = noteLinkText(view, note);
  const { head } = view.state.selection.main;
  const typed = view.state.sliceDoc(from, head);
  // The document can change during the await below, so plain offsets would go stale.
  const place = trackRange(view, { from, to: head });
  // What is typed meanwhile stands behind the link.
  const handOverTyping = keepTyping();
  try {
    const inner = item.inkBookmark
      ? `${noteTarget}^${item.inkBookmark.id}`
      : await buildBlockWikilinkInner({
          ...{ noteId: item.noteId, noteTarget, block: item.block, labelled },
          dataModule: view.state.facet(editorVault),
        });
    const range = place.read();
    // Whoever typed on meanwhile keeps what they typed.
    if (!range || view.state.readOnly || view.state.sliceDoc(range.from, range.to) !== typed) return;
    // Bound only after the checks above, so that a link that is given up leaves no binding behind.
    bindInsertedWikilink(view, inner, item.noteId);
    view.dispatch(wikilinkInsertion(view, range.from, range.to, inner));
    view.focus();
  } finally {
    // Runs on every way out, also after an error or an early return. Otherwise the range would
    // stay tracked and the held typing would never be handed over.
    place.release();
    handOverTyping(view.hasFocus);
  }
}

/**
 * Replaces everything from `from` to where the caret is now, so it must run before the caret moves
 * elsewhere.
 */
export function insertTyped(view: EditorView, from: number, inner: string): void {
  view.dispatch(wikilinkInsertion(view, from, view.state.selection.main.head, inner));
  view.focus();
}

function noteLinkText(view: EditorView, note: LinkCandidate): string {
  const policy = view.state.facet(editorLinkPolicy);
  if (policy) return policy.getWikilinkTarget(view.state.facet(editorSourceNoteId) ?? "", note);
  return linkTargetForNote(note, view.state.facet(editorVault));
}

/** Remembers which note the link means. The link stands in the text, whatever becomes of that. */
export function bindInsertedWikilink(view: EditorView, inner: string, noteId: string | null): void {
  // A binding belongs to a pair of notes, so without the id of either there is nothing to store.
  const sourceNoteId = view.state.facet(editorSourceNoteId);
  if (!noteId || !sourceNoteId) return;
  const policy = view.state.facet(editorLinkPolicy);
  const target = parseWikilinkTarget(inner);
  // The async wrapper turns an error thrown at once into a rejection too, so the catch below gets
  // both kinds and the caller none.
  const bind = async () =>
    policy
      ? policy.bindTarget(sourceNoteId, target, noteId)
      : view.state.facet(editorVault)?.setLinkBindingNoteTarget(sourceNoteId, target, noteId);
  bind().catch((error: unknown) => {
    if (!policy) console.warn("Could not preserve the selected wikilink target binding", error);
  });
}
