import { type Extension, Prec } from "@codemirror/state";
import { EditorView, ViewPlugin } from "@codemirror/view";
import { FencedCodeTracker } from "../../../note/text/code-blocks";

/** Holds the text with its marks, beside the plain one that other programs take. */
const MARKED_TEXT = "application/x-quimbel-marked-text";
/** The anchors that links lead to, and the ties of headings to the mind map. */
const MARK = /(?<![ \t])[ \t]*<!--(?:\^=[\w-]{8,}|mm:[A-Za-z\d]{2,16}(?: bg=#[\da-fA-F]{6})?)-->/g;

/** What was copied last. The menu reads and writes only plain text. */
let last = { plain: "", marked: "" };

/** A text as others read it. Pasted here again, it has its hidden marks, so that links go on leading to its blocks. */
export function hideMarks(marked: string): string {
  if (!marked.includes("<!--")) return marked;
  const fences = new FencedCodeTracker();
  const lines = marked.split("\n").flatMap((line) => {
    const shown = fences.isCode(line) ? line : line.replace(MARK, "");
    return shown === "" && line !== "" ? [] : [shown];
  });
  const plain = lines.join("\n");
  if (plain === marked || plain === "") return marked;
  last = { plain, marked };
  return plain;
}

function findMarked(data: DataTransfer): string | null {
  const marked = data.getData(MARKED_TEXT);
  if (marked !== "") return marked;
  const plain = data.getData("text/plain").replace(/\r\n/g, "\n");
  return plain !== "" && plain === last.plain ? last.marked : null;
}

/** Hides the marks once the editor has written what the keys copy or cut. */
function hideCopiedMarks({ clipboardData }: ClipboardEvent): void {
  const marked = clipboardData?.getData("text/plain") ?? "";
  const plain = hideMarks(marked);
  if (!clipboardData || plain === marked) return;
  clipboardData.setData("text/plain", plain);
  clipboardData.setData(MARKED_TEXT, marked);
}

function pasteMarked(event: ClipboardEvent, view: EditorView): boolean {
  const marked = event.clipboardData && findMarked(event.clipboardData);
  if (!marked || view.state.readOnly) return false;
  event.stopPropagation();
  // As if it had been copied so, for all that looks at what is pasted.
  const clipboardData = new DataTransfer();
  clipboardData.setData("text/plain", marked);
  view.contentDOM.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
  return true;
}

export const copiedMarks: Extension = [
  ViewPlugin.define(({ dom }) => {
    dom.addEventListener("copy", hideCopiedMarks);
    dom.addEventListener("cut", hideCopiedMarks);
    return {
      destroy() {
        dom.removeEventListener("copy", hideCopiedMarks);
        dom.removeEventListener("cut", hideCopiedMarks);
      },
    };
  }),
  Prec.highest(EditorView.domEventHandlers({ paste: pasteMarked })),
];
