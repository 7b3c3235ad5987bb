import type { EditorView } from "@codemirror/view";
import { markdownLink } from "../../../../shared/links/markdown-link";
import { buildElement } from "../../../kit/build-element";
import { showPromptDialog } from "../../../kit/dialogs";
import { showToast } from "../../../kit/toast";
import { extractWikilinks } from "../../../note/links/wikilinks";
import { cleanLinkAlias } from "../block-links/link-text";
import type { TextRange } from "../contracts/view-modes";
import { urlRangeAt } from "../formatting/text-ranges";
import { trackRange } from "../tracked-range";

/** A link in the text of an editor. */
export type EditorLinkRange = TextRange & { readonly raw: string; readonly alias: string } & (
    | {
        readonly kind: "wikilink";
        /** What stands before the alias. */
        readonly base: string;
        /** How the alias is set off: inside a table the bar needs a backslash. */
        readonly bar: "|" | "\\|";
      }
    | { readonly kind: "markdown" | "url"; readonly url: string }
  );

/** What is drawn in place of text has links and tags that are not at their place in the document. */
export const DRAWN_BLOCKS = ".cm-table-widget-host, .columns-region-widget";

/** The link that an element of the editor was drawn for. */
export function findLinkAtElement(view: EditorView, element: HTMLElement): EditorLinkRange | null {
  if (element.closest(".cm-editor") !== view.dom || element.closest(DRAWN_BLOCKS)) return null;
  const position = view.posAtDOM(element);
  const { state } = view;
  const line = state.doc.lineAt(position);
  const offset = position - line.from;
  for (const link of extractWikilinks(line.text)) {
    if (link.isTransclusion || offset < link.start || offset > link.end) continue;
    const at = link.raw.indexOf("|");
    const bar = link.escapedAlias || (at < 0 && line.text.trim().startsWith("|")) ? "\\|" : "|";
    return {
      kind: "wikilink",
      from: line.from + link.start,
      to: line.from + link.end,
      raw: line.text.slice(link.start, link.end),
      base: at < 0 ? link.raw : link.raw.slice(0, link.escapedAlias ? at - 1 : at),
      alias: link.alias ?? "",
      bar,
    };
  }
  const address = urlRangeAt(state, position);
  if (!address) return null;
  const raw = state.sliceDoc(address.from, address.to);
  return { kind: raw.startsWith("[") ? "markdown" : "url", raw, ...address };
}

/** Asks for the words that stand for a link, and rewrites it if it is still there. */
export async function editLinkAlias(view: EditorView, link: EditorLinkRange): Promise<void> {
  const { raw, alias } = link;
  const place = trackRange(view, link);
  const full = link.kind === "url" ? link.url : raw;
  try {
    const answer = await showPromptDialog({
      heading: alias ? "Edit link alias" : "Add link alias",
      defaultValue: alias,
      placeholder: "Alias (optional)",
      confirmText: "Save",
      afterInputNode: buildElement("p", { class: "link-alias-source", text: `Full link: ${full}` }),
    });
    const range = place.read();
    if (answer === null || !range || view.state.readOnly) return;
    if (view.state.sliceDoc(range.from, range.to) !== raw) {
      showToast({ message: "The link changed meanwhile. Its alias is as it was." });
      return;
    }
    view.dispatch({ changes: { ...range, insert: withAlias(link, cleanLinkAlias(answer)) }, userEvent: "input.link" });
  } finally {
    place.release();
    view.focus();
  }
}

function withAlias(link: EditorLinkRange, alias: string): string {
  if (link.kind === "wikilink") return `[[${link.base}${alias && link.bar + alias}]]`;
  return alias ? markdownLink(alias, link.url) : link.url;
}
