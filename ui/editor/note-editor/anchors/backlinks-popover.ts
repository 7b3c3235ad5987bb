/*
 * Shows a popover with the links that lead to one block and, when there are none, offers to take
 * the block's anchor out of the text. It opens with the count already known, then loads the
 * entries and fills its body with buttons; a click on one closes the popover and hands the place
 * to the caller. Removal asks first and ends in removeBlockAnchor, which works on the document
 * alone and needs no popover.
 */
import type { EditorView } from "@codemirror/view";
import { messageOf } from "../../../../shared/error-message";
import { buildElement } from "../../../kit/build-element";
import { createButton } from "../../../kit/controls";
import { showConfirmDialog } from "../../../kit/dialogs";
import { openPopover } from "../../../kit/popover";
import type { BacklinkEntry, LinkLocation } from "../../../note/links/records";
import type { VaultDataLayer } from "../../../vault/data-layer/vault-data-layer";
import type { BacklinkTarget } from "../../kit/contracts/block-backlinks";
import { renderInlineMarkdown } from "../../kit/preview/render-markdown";
import { editorBlockBacklinks, editorVault } from "../../kit/state-values";
import { listBlockAnchors } from "./anchor-entries";

export interface BacklinksPopoverOptions {
  readonly view: EditorView;
  readonly anchor: HTMLElement;
  readonly noteId: string;
  readonly blockId: string;
}

/** Lists the notes that link to a block. The answer closes the list. */
export function openBlockBacklinksPopover(
  { view, anchor, noteId, blockId }: BacklinksPopoverOptions,
  openBacklink?: (target: BacklinkTarget) => void,
): () => void {
  const backlinks = view.state.facet(editorBlockBacklinks);
  // Asks anew at each call, so links that came in since the popover opened are counted; without a
  // source of backlinks the list is empty.
  const known = () => backlinks?.list(noteId, blockId) ?? [];
  const count = buildElement("span", { class: "cm-block-backlinks-count", text: String(countLinks(known())) });
  const body = buildElement("div", { class: "cm-block-backlinks-body", text: "Loading…" });
  const header = buildElement(
    "header",
    { class: "cm-block-backlinks-header" },
    buildElement("strong", { text: "Links to this block" }),
    count,
    buildElement("button", {
      type: "button",
      class: "cm-block-backlinks-close kit-glyph",
      "aria-label": "Close block backlinks",
      text: "×",
      // The popover is assigned further down, which is in time because no click can come before it
      // is open.
      onClick: () => popover.close(),
    }),
  );
  const popover = openPopover(
    { anchor, label: "Links to this block", class: "cm-block-backlinks-popover", align: "end" },
    header,
    body,
  );

  // New content can change the popover's size, so it is placed again each time.
  function show(...content: (HTMLElement | string)[]): void {
    body.replaceChildren(...content);
    popover.reposition();
  }

  function showEntries(entries: readonly BacklinkEntry[]): void {
    count.textContent = String(countLinks(entries));
    if (entries.length === 0) {
      showNone();
      return;
    }
    show(
      ...entries.flatMap(({ source, occurrences }) =>
        (occurrences.length > 0 ? occurrences : [null]).map((occurrence) =>
          createItem(view.state.facet(editorVault), source, occurrence, () => {
            popover.close();
            openBacklink?.({
              ...source,
              ...(occurrence && { lineNumber: Math.max((occurrence.line || 1) - 1, 0) }),
              highlightLine: occurrence !== null,
            });
          }),
        ),
      ),
    );
    body.querySelector("button")?.focus();
  }

  function showNone(): void {
    const remove = createButton({ label: "Remove block link ID", kind: "quiet", onClick: () => void removeAnchor() });
    remove.classList.add("cm-block-backlinks-remove");
    remove.disabled = view.state.readOnly;
    show(buildElement("p", { class: "cm-block-backlinks-empty", text: "No links to this block" }), remove);
  }

  /** Links can come while the question is open, so they are counted before and after it. */
  async function removeAnchor(): Promise<void> {
    const total = countLinks(known());
    if (total > 0) {
      count.textContent = String(total);
      show("This block now has incoming links, so its ID was not removed.");
      return;
    }
    const agreed = await showConfirmDialog({
      heading: "Remove block link ID?",
      message: "This block has no indexed incoming links. External links to this ID will stop resolving.",
      confirmText: "Remove ID",
      danger: true,
    });
    // False from removeBlockAnchor, when the anchor is gone or the editor is read-only, leaves the
    // popover open.
    if (agreed === true && countLinks(known()) === 0 && removeBlockAnchor(view, blockId)) popover.close();
  }

  // Runs on its own so that the caller gets the close function at once. The popover may be closed
  // by the time the answer or an error arrives, hence the checks. Without a load method the known
  // entries are shown.
  void (async () => {
    try {
      const entries = (await backlinks?.load?.(noteId, blockId)) ?? known();
      if (!popover.isClosed()) showEntries(entries);
    } catch (error) {
      const reason = messageOf(error);
      if (!popover.isClosed()) show(`Could not load block links: ${reason}`);
    }
  })();
  return popover.close;
}

/** Takes a block's anchor out of the text, with the blanks before it. */
export function removeBlockAnchor(view: EditorView, blockId: string): boolean {
  const { state } = view;
  const entry = listBlockAnchors(state).find(({ anchorId }) => anchorId === blockId);
  if (!entry || state.readOnly) return false;
  // Looks no further than the anchor's own line, so a line break before it stays.
  const before = state.sliceDoc(state.doc.lineAt(entry.from).from, entry.from);
  // With "one  " before the anchor this is 5 - 3 = 2. The lookbehind lets a match start only at
  // the first blank of a run, so a long run inside the line isn't tried again from each of its
  // blanks.
  const blanks = before.length - before.replace(/(?<![ \t])[ \t]+$/, "").length;
  // Blanks before the start of the block are kept. The edit carries no user event, like the
  // application's removal in the tests, which the protection lets through.
  view.dispatch({ changes: { from: Math.max(entry.from - blanks, entry.blockFrom), to: entry.to } });
  return true;
}

/**
 * Adds up links, not notes: entries with counts of 2 and 3 make 5.
 */
function countLinks(entries: readonly BacklinkEntry[]): number {
  return entries.reduce((total, { count }) => total + count, 0);
}

function createItem(
  vault: VaultDataLayer | null,
  source: BacklinkEntry["source"],
  occurrence: LinkLocation | null,
  onClick: () => void,
): HTMLElement {
  const snippet = buildElement("span", { class: "cm-block-backlink-snippet" });
  // Undefined without a place and empty for a blank line; both lead to the fixed words below.
  // Links are not rendered as such because the whole item is a button, which may not contain any.
  const text = occurrence?.lineText.trim();
  if (text)
    renderInlineMarkdown(snippet, text, {
      dataModule: vault,
      sourceNoteId: source.id,
      renderLinks: false,
      hideBlockAnchors: true,
    });
  else snippet.textContent = "Open linked note";
  return buildElement(
    "button",
    { type: "button", class: "cm-block-backlink-item", onClick },
    buildElement("span", { class: "cm-block-backlink-title", text: source.title || "Untitled" }),
    snippet,
  );
}
