import { messageOf } from "../../shared/error-message";
import { type MenuEntry, openMenu } from "../kit/menu";
import { showToast } from "../kit/toast";

type TextField = HTMLInputElement | HTMLTextAreaElement;

/**
 * Whatever has no menu of its own gets one for its text: a field to write in, or what is selected on the page. The
 * browser's menu speaks of pages. It opens only with Shift, as nobody else knows how a word is spelt.
 */
export function installTextFieldMenu(root: Window = window): () => void {
  const open = (event: MouseEvent) => {
    if (event.defaultPrevented || event.shiftKey) return;
    event.preventDefault();
    const target = event.composedPath()[0];
    const field = target instanceof Element ? target.closest<TextField>("input, textarea") : null;
    const entries = field && isText(field) ? fieldEntries(field) : selectionEntries();
    if (entries.length > 0) openMenu({ anchor: { x: event.clientX, y: event.clientY }, label: "Text", entries });
  };
  root.addEventListener("contextmenu", open);
  root.addEventListener("mousedown", selectWord, true);
  return () => {
    root.removeEventListener("contextmenu", open);
    root.removeEventListener("mousedown", selectWord, true);
  };
}

/**
 * Selects the word under the pointer: only then does the browser's menu tell its spelling. By itself, the browser
 * stretches the selection up to there.
 */
function selectWord(event: MouseEvent): void {
  if (event.button !== 2 || !event.shiftKey) return;
  const { offsetNode: node, offset = 0 } = document.caretPositionFromPoint?.(event.clientX, event.clientY) ?? {};
  const field = node instanceof HTMLInputElement || node instanceof HTMLTextAreaElement ? node : null;
  const written = node instanceof Text && node.parentElement?.isContentEditable ? node.data : null;
  const text = field && isText(field) ? field.value : written;
  if (!node || text === null) return;
  event.preventDefault();
  const from = offset - (/[\p{L}\p{M}'’]*$/u.exec(text.slice(0, offset))?.[0].length ?? 0);
  const to = offset + (/^[\p{L}\p{M}'’]*/u.exec(text.slice(offset))?.[0].length ?? 0);
  if (field) {
    field.focus({ preventScroll: true });
    if (field.selectionStart !== null) field.setSelectionRange(from, to);
  } else getSelection()?.setBaseAndExtent(node, from, node, to);
}

function isText(field: TextField): boolean {
  // Only fields of text tell where their selection is.
  return field.selectionStart !== null || (field instanceof HTMLInputElement && /^(email|number)$/.test(field.type));
}

function fieldEntries(field: TextField): readonly MenuEntry[] {
  const canWrite = !field.readOnly && !field.disabled;
  const isSecret = field instanceof HTMLInputElement && field.type === "password";
  const hasSelection = field.selectionStart !== field.selectionEnd && !isSecret;
  // The commands go through the browser, so that undo takes them back like typing.
  const run = (command: string, value?: string) => () => {
    field.focus({ preventScroll: true });
    document.execCommand(command, false, value);
  };
  const paste = async () => {
    try {
      const text = await navigator.clipboard.readText();
      run("insertText", field instanceof HTMLInputElement ? text.replace(/(?<!\s)\s*[\r\n]+\s*/g, " ") : text)();
    } catch (error) {
      showToast({ message: `Could not paste: ${messageOf(error)}` });
    }
  };
  return [
    { label: "Cut", onSelect: run("cut"), disabled: !canWrite || !hasSelection },
    { label: "Copy", onSelect: run("copy"), disabled: !hasSelection },
    { label: "Paste", onSelect: () => void paste(), disabled: !canWrite },
    "separator",
    { label: "Select all", onSelect: run("selectAll"), disabled: field.value === "" },
  ];
}

function selectionEntries(): readonly MenuEntry[] {
  const text = getSelection()?.toString() ?? "";
  if (text === "") return [];
  return [{ label: "Copy", onSelect: () => void document.execCommand("copy") }];
}
