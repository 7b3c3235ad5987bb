/*
 * Offers a text field with a list of the vault's folders below it. Focus and typing load the
 * folders, filter them and show the list; arrow keys, Enter or the mouse choose from it. Typed and
 * chosen paths both pass through `store`, which refuses paths with ".." and writes a value only
 * when it differs from the last one written. The folder lists are shared by all fields of the same
 * data layer until they are reset.
 */
import { buildElement } from "../../kit/build-element";
import { createIcon } from "../../kit/icons";
import type { Writer } from "../../kit/settings/controls";
import { showToast } from "../../kit/toast";
import { folderPathsOf } from "../../note-actions/places/destinations";
import { foldText } from "../../search/fold-text";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import "../../kit/settings/settings.css";

/**
 * Keyed weakly, so the cache doesn't keep a data layer alive that nothing else uses.
 */
let suggestions = new WeakMap<VaultDataLayer, readonly string[]>();

/** Folders that came or went since the last look are found again. */
export function resetFolderSuggestions(): void {
  // A WeakMap can't be emptied, so a new one takes its place.
  suggestions = new WeakMap();
}

/** Every folder of the vault, in the order of its tree. A failure is tried again next time. */
async function loadFolderSuggestions(data: VaultDataLayer | null): Promise<readonly string[]> {
  if (!data) return [];
  try {
    // The empty path is left out of the suggestions. An empty field can still be stored by typing.
    const known = suggestions.get(data) ?? folderPathsOf(await data.listFolderTree()).filter((path) => path !== "");
    suggestions.set(data, known);
    return known;
  } catch {
    return [];
  }
}

/** A folder of the vault, typed or taken from a list of those that exist. */
export function createFolderInput(
  data: VaultDataLayer | null,
  value: string | null | undefined,
  placeholder: string | null | undefined,
  write: Writer,
): HTMLElement {
  let folders: readonly string[] = [];
  // Index into `folders` of the marked item, or -1 when none is marked.
  let active = -1;
  // The last value passed to `write`. Leaving the field can fire both change and blur, and this
  // keeps the second from writing again.
  let written = value ?? "";
  const input = buildElement("input", {
    type: "text",
    class: "settings-input kit-input",
    placeholder: placeholder ?? "",
    autocomplete: "off",
    spellcheck: "false",
    role: "combobox",
    "aria-expanded": "false",
    onFocus: () => void open(),
    onInput: () => void open(),
    onChange: () => store(input.value),
    onBlur() {
      close();
      store(input.value);
    },
    onKeydown: handleKey,
  });
  input.value = value ?? "";
  const dropdown = buildElement("div", {
    class: "kit-dropdown settings-folder-dropdown",
    role: "listbox",
    tabindex: "-1",
    hidden: true,
  });
  return buildElement("div", { class: "settings-folder-wrapper" }, input, dropdown);

  async function open(): Promise<void> {
    const all = await loadFolderSuggestions(data);
    // The focus may have moved on while the folders were loading. Without this check the list
    // would open after blur had closed it.
    if (document.activeElement !== input) return;
    const filter = foldText(input.value.trim());
    // The folder that is set already would hide all others.
    const isSet = all.includes(input.value) && input.value === value;
    folders = isSet ? all : all.filter((path) => foldText(path).includes(filter));
    // The items are replaced, so an earlier mark would point to a different folder.
    active = -1;
    dropdown.replaceChildren(
      ...(folders.length > 0
        ? folders.map(createItem)
        : [buildElement("div", { class: "settings-folder-empty", text: "No matching folders" })]),
    );
    dropdown.hidden = false;
    input.setAttribute("aria-expanded", "true");
  }

  function createItem(path: string): HTMLElement {
    return buildElement(
      "div",
      {
        class: "settings-folder-item",
        role: "option",
        "aria-selected": "false",
        // Acts on mousedown, since a click would come after blur had hidden the list. Preventing
        // the default keeps the focus in the field.
        onMousedown: (event) => {
          event.preventDefault();
          choose(path);
        },
      },
      buildElement("span", { class: "settings-folder-item-icon" }, createIcon("folder", 14)),
      buildElement("span", { class: "settings-folder-item-path", text: path }),
    );
  }

  function choose(path: string): void {
    input.value = path;
    store(path);
    close();
  }

  function store(path: string): void {
    if (path === written) return;
    // Looks at whole segments, split at either kind of slash: "a/../b" is refused, while "a..b"
    // passes. After a refusal `written` stays as it was and the typed text remains in the field.
    if (path.split(/[\\/]/).includes("..")) {
      showToast({ message: `“${path}” lies outside of this vault. Name a folder within it.` });
      return;
    }
    written = path;
    write(path);
  }

  function close(): void {
    dropdown.hidden = true;
    input.setAttribute("aria-expanded", "false");
  }

  function handleKey(event: KeyboardEvent): void {
    // With the list hidden, all keys keep their usual meaning. During composition, Enter and the
    // arrows belong to the input method.
    if (event.isComposing || dropdown.hidden) return;
    const { key } = event;
    const chosen = folders[active];
    if (key === "ArrowDown" || key === "ArrowUp") {
      if (folders.length === 0) return;
      const step = key === "ArrowDown" ? 1 : -1;
      // The mark wraps round. With three folders, the first press down marks 0 and the first press
      // up marks 2; later, down from 2 gives (2 + 1 + 3) % 3 = 0. Adding the length keeps a step
      // up from 0 from going negative.
      active = active < 0 ? (step > 0 ? 0 : folders.length - 1) : (active + step + folders.length) % folders.length;
      for (const [index, item] of [...dropdown.children].entries()) {
        item.setAttribute("aria-selected", String(index === active));
      }
      dropdown.children[active]?.scrollIntoView({ block: "nearest" });
    } else if (key === "Enter" && chosen !== undefined) choose(chosen);
    else if (key === "Escape") {
      close();
      // Escape closes just the list here; what lies around the field doesn't get to see the key.
      event.stopPropagation();
    } else return;
    // Reached only by keys that were used here. Enter without a marked folder returns before this
    // and keeps its default action.
    event.preventDefault();
  }
}
