/*
 * Builds a modal that asks for an alias and a group, suggests known names below the alias field,
 * and resolves with the details that were saved or with null on cancel. Typing refills the
 * suggestions; the arrow keys or the mouse pick one, which copies its name and group into the two
 * controls. The inner functions share the shown names, the highlighted index and the list element,
 * so a change to one has to keep the others in step. Two wrappers open the same modal for a note
 * id or an asset path and turn the outcome into a boolean.
 */
import { compareNames } from "../../../../shared/name-order";
import { buildElement } from "../../../kit/build-element";
import { createButton, createField, createSelect } from "../../../kit/controls";
import { openModalFrame } from "../../../kit/modal-shell";
import { foldText } from "../../../search/fold-text";
import { favouritesStore } from "./favourites-store";
import "./favourites.css";

export interface FavouriteDetails {
  /** As it was typed, without space around it. */
  readonly alias: string;
  readonly groupId: string;
}

export interface KnownSession {
  readonly displayName?: string | null;
  readonly groupId?: string;
}

export interface FavouriteDialogOptions {
  readonly heading: string;
  readonly defaultAlias?: string;
  readonly aliasLabel?: string;
  /**
   * Makes saving with an empty alias show a message instead. Without it, an empty alias is passed
   * on as it is.
   */
  readonly needsName?: boolean;
  /** Names that are suggested while one types, each with the group that it chooses. */
  readonly existingSessions?: readonly KnownSession[];
  /** Writes what was entered. The dialog closes after that; it keeps everything when it fails, or where this gives false. */
  readonly save: (details: FavouriteDetails) => Promise<unknown>;
}

const MOST_SUGGESTIONS = 8;

/** Asks under which name, and in which group, something is kept. Null when cancelled. */
export function showFavouriteDetailsDialog(options: FavouriteDialogOptions): Promise<FavouriteDetails | null> {
  const { heading, defaultAlias = "", aliasLabel = "Alias", existingSessions = [] } = options;
  return new Promise((resolve) => {
    const shell = openModalFrame({
      testIdPrefix: "favourite-details-dialog",
      onCancel: () => resolve(null),
      onKey: (event) => handleKey(event),
    });
    shell.titleEl.textContent = heading;
    const known = uniqueSessions(existingSessions);
    // In the same order as the list's children, so that one index fits both.
    let names: readonly string[] = [];
    // Index of the highlighted suggestion. At -1 nothing is highlighted, and Enter saves instead
    // of choosing.
    let active = -1;
    const list = buildElement("div", {
      id: "favourite-details-dialog-suggestions",
      class: "favourite-suggestions",
      role: "listbox",
      tabindex: "-1",
      "aria-label": "Existing sessions",
      hidden: true,
    });
    const input = buildElement("input", {
      type: "text",
      class: "kit-input",
      placeholder: aliasLabel,
      "aria-label": aliasLabel,
      autocomplete: "off",
      onInput: suggest,
      onBlur: () => setTimeout(closeList, 150),
    });
    // With nothing to suggest, the field isn't given the combobox role.
    if (known.size > 0) {
      const combobox = { role: "combobox", "aria-autocomplete": "list", "aria-controls": list.id };
      for (const [name, value] of Object.entries(combobox)) input.setAttribute(name, value);
      input.setAttribute("aria-expanded", "false");
    }
    input.value = defaultAlias;
    // The store falls back to the general group when the last used one is gone, so the preselected
    // value has a matching choice.
    const group = createSelect({
      choices: favouritesStore.listFavouriteGroups().map(({ id, name }) => [id, name]),
      value: favouritesStore.lastUsedFavouriteGroup(),
    });
    const status = buildElement("p", { class: "quimbel-dialog-status", "data-kind": "error", role: "status" });
    shell.body.append(
      buildElement("div", { class: "favourite-name" }, input, list),
      createField("Group", group),
      status,
    );
    shell.footer.append(
      createButton({ label: "Cancel", onClick: () => shell.cancel() }),
      createButton({ label: "Save", kind: "primary", onClick: () => void save() }),
    );
    input.focus();
    input.select();

    async function save(): Promise<void> {
      const answer = { alias: input.value.trim(), groupId: group.value };
      if (options.needsName && answer.alias === "") {
        status.textContent = "Give it a name first.";
        input.focus();
        return;
      }
      status.textContent = "";
      // When the save doesn't go through, the promise stays pending and the dialog open, so that
      // the person can save again or cancel.
      if (await shell.closeAfter(() => options.save(answer))) resolve(answer);
    }

    function suggest(): void {
      const text = foldText(input.value.trim());
      // An empty text is handled apart because every string includes it, and all names would be
      // offered.
      const found = text === "" ? [] : [...known.keys()].filter((name) => foldText(name).includes(text));
      // Gives 0 for names that start with the text and 1 for the rest, so the former sort first.
      // Typing "de" over "model", "desk" and "code" lists desk, code, model.
      const isAfter = (name: string) => Number(!foldText(name).startsWith(text));
      names = found.sort((a, b) => isAfter(a) - isAfter(b) || compareNames(a, b)).slice(0, MOST_SUGGESTIONS);
      list.replaceChildren(
        ...names.map((name, index) =>
          buildElement("div", {
            id: `favourite-details-dialog-suggestion-${index}`,
            class: "kit-row",
            role: "option",
            "aria-selected": "false",
            text: name,
            onMousedown: (event) => {
              // Without this the press would take the focus out of the field and start the blur
              // timer.
              event.preventDefault();
              choose(name);
            },
          }),
        ),
      );
      list.hidden = names.length === 0;
      input.setAttribute("aria-expanded", String(!list.hidden));
      activate(-1);
    }

    function choose(name: string): void {
      input.value = name;
      const groupId = known.get(name);
      // A select that gets a value without an option goes blank, so a group that no longer exists
      // leaves the selection as it was.
      if (groupId && [...group.options].some(({ value }) => value === groupId)) group.value = groupId;
      closeList();
      input.focus();
      input.setSelectionRange(name.length, name.length);
    }

    function closeList(): void {
      list.hidden = true;
      input.setAttribute("aria-expanded", "false");
      activate(-1);
    }

    // The focus stays in the text field; aria-activedescendant tells assistive technology which
    // option is meant. Index -1 finds no child, which removes the attribute and clears each
    // selection.
    function activate(index: number): void {
      active = index;
      for (const [at, option] of [...list.children].entries()) {
        option.setAttribute("aria-selected", String(at === index));
      }
      const option = list.children[index];
      if (option) input.setAttribute("aria-activedescendant", option.id);
      else input.removeAttribute("aria-activedescendant");
      option?.scrollIntoView({ block: "nearest" });
    }

    function handleKey(event: KeyboardEvent): boolean {
      const { key, target } = event;
      // Enter and the arrows belong to the input method while it composes a character.
      if (event.isComposing) return false;
      const name = names[active];
      // The list is visible only while it has names, so the modulo below can't divide by zero.
      // With three names, ArrowDown runs from -1 to 0, 1, 2 and back to 0, and ArrowUp goes from
      // -1 or 0 to 2. Escape closes just the list here.
      if (!list.hidden && target === input) {
        const { length } = names;
        if (key === "ArrowDown") activate((active + 1) % length);
        else if (key === "ArrowUp") activate(active <= 0 ? length - 1 : active - 1);
        else if ((key === "Enter" || key === "Tab") && name !== undefined) choose(name);
        else if (key === "Escape") closeList();
        else return saveOn(event);
        event.preventDefault();
        return true;
      }
      return saveOn(event);
    }

    function saveOn(event: KeyboardEvent): boolean {
      // On a button, Enter presses that button.
      const isElsewhere = event.target === group || event.target instanceof HTMLButtonElement;
      if (event.key !== "Enter" || isElsewhere) return false;
      event.preventDefault();
      void save();
      return true;
    }
  });
}

/** False when cancelled. */
export function addFavouriteWithDialog(noteId: string, name: string): Promise<boolean> {
  return askForDetails(name, ({ alias, groupId }) => favouritesStore.addFavourite(noteId, alias, groupId));
}

export function addAssetFavouriteWithDialog(path: string, name: string): Promise<boolean> {
  return askForDetails(name, ({ alias, groupId }) => favouritesStore.addAssetFavourite(path, alias, groupId));
}

/**
 * Only a cancel leads to false. A save that fails leaves the dialog open and this still waiting.
 */
async function askForDetails(defaultAlias: string, save: FavouriteDialogOptions["save"]): Promise<boolean> {
  return (await showFavouriteDetailsDialog({ heading: "Add to Favourites", defaultAlias, save })) !== null;
}

/** Names with their groups. Of two that differ only in case, the first one counts. */
function uniqueSessions(sessions: readonly KnownSession[]): ReadonlyMap<string, string | undefined> {
  // A map keeps the order of insertion. "Desk" followed by "desk " leaves one entry, "Desk" with
  // its own group; blank and absent names are skipped.
  const names = new Map<string, string | undefined>();
  const seen = new Set<string>();
  for (const { displayName, groupId } of sessions) {
    const name = displayName?.trim() ?? "";
    if (name === "" || seen.has(name.toLowerCase())) continue;
    seen.add(name.toLowerCase());
    names.set(name, groupId);
  }
  return names;
}
