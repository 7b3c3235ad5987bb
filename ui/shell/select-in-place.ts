import { TEXT_FIELDS } from "../kit/focus-place";

const LISTS = '[role="grid"], [role="tree"], [role="listbox"], [role="menu"]';
const READ = '[role="dialog"], [role="tabpanel"]';

/**
 * "Select all" means what somebody reads or works in. The browser would take the whole window: its buttons, the tree and
 * the names of the tabs.
 */
export function keepSelectionInPlace(root: Window = window): () => void {
  const select = (event: KeyboardEvent) => {
    const { key, ctrlKey, metaKey, altKey, shiftKey, defaultPrevented, target } = event;
    if (defaultPrevented || key.toLowerCase() !== "a" || ctrlKey === metaKey || altKey || shiftKey) return;
    if (!(target instanceof Element) || target.closest(TEXT_FIELDS)) return;
    event.preventDefault();
    const selection = root.getSelection();
    // A press on a text that nobody can write in leaves the focus nowhere.
    const place = target === root.document.body ? selection?.anchorNode?.parentElement : target;
    const read = place?.closest(LISTS) ? null : place?.closest(READ);
    if (read) selection?.selectAllChildren(read);
  };
  root.addEventListener("keydown", select);
  return () => root.removeEventListener("keydown", select);
}
