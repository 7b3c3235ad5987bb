/*
 * Lists the note types of a vault in the settings and lets a person create, edit, configure and
 * delete them. The list is drawn from a registry snapshot, which is taken again when the registry
 * reports a change and after a successful write. An edit goes from the editor to a check against
 * what was stored when it opened, then through one shared write that carries the snapshot's
 * revision. If either check finds a foreign change, the person is asked to load it, the draft is
 * put on the new basis, and saving has to be pressed again. Editors and writes need a loaded
 * snapshot, so a failed load closes the editor.
 */
import { countOf } from "../../../shared/count-of";
import { failureMessage } from "../../../shared/error-message";
import { validateNoteTypeDraft } from "../../../ui/editor/pane/note-type-draft";
import { buildElement } from "../../../ui/kit/build-element";
import { createButton, createIconButton } from "../../../ui/kit/controls";
import { showConfirmDialog } from "../../../ui/kit/dialogs";
import { joinTabStops } from "../../../ui/kit/joined-stops";
import { openMenu } from "../../../ui/kit/menu";
import { showToast } from "../../../ui/kit/toast";
import { ownValue } from "../../../ui/note/properties/plain-data";
import { renderIconRef } from "../../../ui/note/types/icons";
import type { NoteTypeRegistrySnapshot, NoteTypeSaveRequest } from "../../../ui/note/types/note-type";
import { getNoteTypeRegistry } from "../../../ui/note/types/shared-registry";
import { foldText } from "../../../ui/search/fold-text";
import type { VaultDataLayer } from "../../../ui/vault/data-layer/vault-data-layer";
import { FOLDER_SETTINGS } from "../../../ui/vault/settings/folder-settings";
import { createManagerFilter, createManagerSort, type ManagerSort, showManager } from "../manager-controls";
import type { MountedTab, SettingsPagePorts, SettingsTabContent } from "../tab";
import { writeSetting } from "../values";
import { describeTypeFolder, labelOfProperty, listCatalogueRows, type TypeCatalogueRow } from "./catalogue";
import { definitionFromDraft, makeNoteTypeDraft, type NoteTypeDraft, overrideFromDraft } from "./draft";
import { runTypeBackfill } from "./type-backfill";
import { TypeEditor } from "./type-editor";
import "../managers.css";
import "./types.css";

/**
 * Mounting waits for the first load. An error while loading is caught in `reloadCatalogue` and
 * shown in the panel, so the manager is still returned and can recover on a later registry notice.
 */
export const typesTab: SettingsTabContent = {
  failure: { title: "Types unavailable", text: "The type catalogue could not be opened." },
  async mount(panel, page) {
    const manager = new TypeManager(panel, page);
    await manager.reloadCatalogue();
    return manager;
  },
};

/**
 * The error code by which `write` tells a conflict, which can be solved by loading the change,
 * from other failures, which only get a toast.
 */
const CONFLICT = "note-type-defs-conflict";

/** Every kind of note that the vault knows, in one list, each with an editor. */
class TypeManager implements MountedTab {
  /**
   * Null until the first load has ended and again after a failed one. The save methods read it
   * without a check, which holds because an editor opens only with a snapshot and is closed when
   * the snapshot goes.
   */
  private snapshot: NoteTypeRegistrySnapshot | null = null;
  private counts: ReadonlyMap<string, number> = new Map();
  private editor: TypeEditor | null = null;
  /** What the vault had of the edited type when the person saw it. */
  private seen = "";
  /**
   * Looked at after waiting, since a load may end when the tab is already gone.
   */
  private isDestroyed = false;
  private readonly stopFollowing: () => void;
  private sort: ManagerSort = "count";
  /**
   * Filtering and sorting redraw from the snapshot already held and read nothing again. Before the
   * first load `renderCatalogue` returns without drawing.
   */
  private readonly filter = createManagerFilter("types", () => this.renderCatalogue());
  private readonly sortButton = createManagerSort(this.sort, (sort) => {
    this.sort = sort;
    this.renderCatalogue();
  });
  private readonly status = buildElement("div", { class: "settings-manager-status type-status", role: "status" });
  private readonly list = buildElement("div", { class: "settings-manager-list", role: "list", "aria-label": "Types" });

  constructor(
    panel: HTMLElement,
    private readonly page: SettingsPagePorts,
  ) {
    showManager(
      panel,
      {
        title: "Types",
        hint: "What kinds of notes there are: where new ones go, which properties they have, and how they look.",
        tools: [
          this.filter,
          this.sortButton,
          createButton({ label: "New type", icon: "add", kind: "primary", onClick: () => this.openEditor("") }),
        ],
      },
      this.status,
      this.list,
    );
    joinTabStops(this.list, "button");
    // Not marked as lasting, so the first successful load clears it.
    this.say("Loading types…");
    // Another window or program may change the file. An open editor keeps what it has; its save is checked.
    this.stopFollowing = getNoteTypeRegistry().subscribe(() => void this.reloadCatalogue(), { emitCurrent: false });
  }

  /**
   * The flag is set first, so that a load still under way stops at its next check and doesn't draw
   * into a closed tab.
   */
  destroy(): void {
    this.isDestroyed = true;
    this.stopFollowing();
    this.editor?.close();
  }

  async reloadCatalogue(): Promise<void> {
    const registry = getNoteTypeRegistry();
    try {
      await registry.ensureLoaded();
      if (this.isDestroyed) return;
      // Taken after the wait and right before the replacement. Reloads can overlap, and a value
      // from before the wait might skip a snapshot and miss the moment when the edited type
      // vanished.
      const before = this.snapshot;
      const snapshot = registry.getSnapshot();
      this.snapshot = snapshot;
      this.counts = registry.getCounts();
      // A malformed registry is still listed, with its diagnostics above; `write` asks before it
      // replaces such a file. Otherwise the status is emptied, unless it holds a lasting message
      // such as the result of a backfill.
      if (snapshot.state === "malformed") {
        this.say("The type registry needs explicit repair before ordinary saves.", {
          action: listOf(snapshot.diagnostics.map(({ message }) => message)),
        });
      } else if (!this.status.dataset.lasting) this.say("");
      this.renderCatalogue();
      const { editor } = this;
      const name = editor?.draft.name ?? "";
      // The editor keeps what was changed there, and says that the type is gone.
      if (ownValue(before?.definitions, name) && !ownValue(snapshot.definitions, name)) editor?.render();
    } catch (error) {
      if (this.isDestroyed) return;
      this.snapshot = null;
      // An editor left open would call `saveDraft`, which can't work without a snapshot.
      this.editor?.close();
      this.say(failureMessage("Types are unavailable in this workspace.", error), { isError: true });
      const text = "The type catalogue could not be loaded.";
      this.list.replaceChildren(buildElement("p", { class: "settings-hint", text }));
    }
  }

  private renderCatalogue(): void {
    const { snapshot } = this;
    if (!snapshot) return;
    const filter = foldText(this.filter.value.trim());
    // Two types may share a label, so the name settles their order and rows don't jump between
    // redraws.
    const byLabel = (a: TypeCatalogueRow, b: TypeCatalogueRow) =>
      a.label.localeCompare(b.label) || a.name.localeCompare(b.name);
    // The filter looks at both name and label, and an empty one matches all rows. By count, the
    // most used come first and ties go by label: counts of 2, 5 and 2 give the 5, then the two
    // others in label order.
    const rows = listCatalogueRows(snapshot, this.counts, getNoteTypeRegistry().getProblems())
      .filter(({ name, label }) => [name, label].some((text) => foldText(text).includes(filter)))
      .sort((a, b) => (this.sort === "count" ? b.count - a.count || byLabel(a, b) : byLabel(a, b)));
    const text = filter ? "No types match the filter." : "No types found.";
    this.list.replaceChildren(
      ...(rows.length > 0
        ? rows.map((row) => this.createRow(row, snapshot))
        : [buildElement("p", { class: "settings-hint", text })]),
    );
  }

  private createRow(row: TypeCatalogueRow, snapshot: NoteTypeRegistrySnapshot): HTMLElement {
    const { name, label, builtin, count, resolved, problems } = row;
    const icon = buildElement("span", { class: "type-icon", "aria-hidden": "true" });
    icon.innerHTML = renderIconRef(resolved.icon, 18, resolved.color);
    const properties = resolved.properties.map(({ key }) => labelOfProperty(key, snapshot)).join(", ");
    const folder = `Default folder: ${describeTypeFolder(name, resolved, { trailingSlash: false })}`;
    // The handler refers to the button that is being made here. That works because it runs on a
    // later click, when `more` is set, and the menu can then be anchored to it.
    const more = createIconButton({
      label: `Actions for ${label}`,
      icon: "more",
      onClick: () => this.openRowMenu(more, row),
      attributes: { "aria-haspopup": "menu" },
    });
    // Built-in types get a Configure button in place of the menu, so this list offers no deletion
    // or backfill for them.
    return buildElement(
      "div",
      { class: `type-row${builtin ? " type-row--builtin" : ""}`, role: "listitem", "data-type-slug": name },
      icon,
      buildElement(
        "div",
        { class: "type-row-text" },
        buildElement(
          "div",
          { class: "type-row-title" },
          buildElement("button", {
            type: "button",
            class: "settings-manager-name",
            title: `Search for type:${name}`,
            text: label,
            // Searches by name and not by label, because the label is free text that can change or
            // occur twice.
            onClick: () => this.page.ctx.navigate("search", { searchQuery: `type:${name}` }),
          }),
          builtin && buildElement("span", { class: "kit-chip", text: "Built-in" }),
          problems.length > 0 &&
            buildElement("span", {
              class: "kit-chip type-problems",
              title: problems.map(({ message }) => message).join("\n"),
              text: countOf(problems.length, "problem"),
            }),
        ),
        buildElement("div", {
          class: "type-row-meta",
          title: `${folder}\n${properties ? `Properties: ${properties}` : "No properties"}`,
          text: `${folder} · ${properties || "No properties"}`,
        }),
      ),
      buildElement("span", {
        class: "settings-manager-count",
        title: `${count.toLocaleString()} ${count === 1 ? "note" : "notes"}`,
        text: count.toLocaleString(),
      }),
      builtin
        ? createButton({
            label: "Configure",
            small: true,
            onClick: () => this.openEditor(name),
            attributes: { title: `Configure ${label}`, "aria-label": `Configure ${label}` },
          })
        : more,
    );
  }

  /**
   * Deleting from here needs no editor. The boolean that `deleteCustomType` gives is of use to the
   * editor and is dropped here.
   */
  private openRowMenu(anchor: HTMLElement, { name, label }: TypeCatalogueRow): void {
    openMenu({
      anchor,
      align: "end",
      label: `Actions for ${label}`,
      entries: [
        { label: "Edit", icon: "edit", onSelect: () => this.openEditor(name) },
        { label: "Add missing properties to notes…", icon: "add", onSelect: () => this.backfill(name) },
        "separator",
        { label: "Delete", icon: "delete", danger: true, onSelect: () => void this.deleteCustomType(name) },
      ],
    });
  }

  /**
   * Serves new types, rows, and links from one type to another. An editor that is already open is
   * closed first, so one at most is in use.
   */
  private openEditor(name: string): void {
    const { snapshot } = this;
    if (!snapshot) return;
    this.editor?.close();
    const definition = ownValue(snapshot.definitions, name) ?? null;
    // The third argument says whether the type is built-in: it has a name but no definition of its
    // own. "book" with a stored definition gives false, a new type without a name gives false, and
    // a listed name that isn't in `definitions` gives true.
    const draft = makeNoteTypeDraft(name, definition, name !== "" && !definition, snapshot.builtinOverrides);
    // Must come from the same snapshot as the draft. A later one could hide a change that the
    // person never saw.
    this.seen = this.storedText(name);
    const editor = new TypeEditor(draft, {
      data: this.page.data,
      // A function, so that the editor sees the newest snapshot after a reload and not the one it
      // was opened with.
      snapshot: () => this.snapshot ?? snapshot,
      openType: (other) => this.openEditor(other),
      save: (edited) => this.saveDraft(edited),
      delete: (type) => this.deleteCustomType(type),
      onClose: () => {
        // An older editor may report its closing when a newer one has taken its place; the
        // comparison keeps the newer one.
        if (this.editor === editor) this.editor = null;
      },
    });
    this.editor = editor;
  }

  /** The catalogue follows the file while the editor is open, so its revision alone doesn't tell of a change. */
  private async saveDraft(draft: NoteTypeDraft): Promise<boolean> {
    // Compares the edited type alone. If another device adds "film" while "book" is edited, the
    // save goes on and keeps "film", as it builds on the newer snapshot. If "book" itself got
    // another colour, the person is asked first.
    if (this.storedText(draft.name) !== this.seen) {
      await this.tellOfConflict("you save");
      return false;
    }
    return draft.builtin ? this.saveBuiltinDefaults(draft) : this.saveCustomType(draft);
  }

  /**
   * Covers the definition and the built-in override, as either may be what the editor changes.
   * Missing ones become null, so a type not yet stored gives "[null,null]". Being a comparison of
   * text, it also takes another order of keys for a change.
   */
  private storedText(name: string): string {
    const { definitions, builtinOverrides } = this.snapshot!;
    return JSON.stringify([ownValue(definitions, name), ownValue(builtinOverrides, name)]);
  }

  private async saveCustomType(draft: NoteTypeDraft): Promise<boolean> {
    const { definitions, propertyDefinitions } = this.snapshot!;
    // An existing type keeps its name, whatever its label becomes, since notes and child types
    // refer to it. A new one takes the typed slug: " Book " becomes "book".
    const slug = draft.name || draft.slugDraft.trim().toLowerCase();
    const problems = validateNoteTypeDraft(slug, draft, { definitions, propertyDefinitions });
    // Without this check a new type would silently replace the one of the same name in the spread
    // below. Asking for own keys keeps inherited names such as "constructor" from counting as
    // taken.
    if (draft.name === "" && Object.hasOwn(definitions, slug)) {
      problems.push(`A type called “${slug}” already exists.`);
    }
    if (problems.length > 0) {
      this.editor?.showProblems(problems);
      return false;
    }
    // `next` is the whole set of definitions, so the others must be carried along or the write
    // would drop them.
    const next = { ...definitions, [slug]: definitionFromDraft(draft) };
    return this.write(
      { next },
      { verb: "you save", done: `Type “${slug}” saved.`, failed: "The type could not be saved." },
    );
  }

  private async saveBuiltinDefaults(draft: NoteTypeDraft): Promise<boolean> {
    const { definitions, builtinOverrides } = this.snapshot!;
    // Takes the old override out first. If the draft yields none, the entry stays out and the type
    // is back to its built-in defaults.
    const { [draft.name]: _, ...others } = builtinOverrides;
    const override = overrideFromDraft(draft);
    const isSaved = await this.write(
      { next: definitions, builtinOverrides: override ? { ...others, [draft.name]: override } : others },
      {
        verb: "you save",
        done: `Defaults for ${draft.label} saved.`,
        failed: "The type defaults could not be saved.",
      },
    );
    // A folder that was chosen elsewhere would go before this one.
    const setting = ownValue(FOLDER_SETTINGS, draft.name);
    // `builtinOverrides` still holds the state before the write, so this compares the old folder
    // with the new one. A save that changes only a colour, say, leaves the separate folder setting
    // alone.
    const isOther = ownValue(builtinOverrides, draft.name)?.folder !== override?.folder;
    if (isSaved && isOther && setting !== undefined) {
      writeSetting(setting, "");
      // The reload inside `write` drew the rows before the setting was emptied, so the folder they
      // show may be out of date.
      this.renderCatalogue();
    }
    return isSaved;
  }

  private async deleteCustomType(name: string): Promise<boolean> {
    const { definitions } = this.snapshot!;
    const label = definitions[name]?.label || name;
    // A type that others extend isn't deleted, as they would be left with a parent that doesn't
    // exist. The dialog lists these children instead, with a link to each.
    const children = Object.entries(definitions).filter(([, definition]) => definition.extends === name);
    if (children.length > 0) {
      const leaving = new AbortController();
      const links = children.map(([child, definition]) =>
        buildElement("button", {
          type: "button",
          class: "settings-link",
          text: `${definition.label || child} (${child})`,
          onClick: () => {
            // Closes the dialog before the child's editor opens; otherwise the question would
            // still stand over it.
            leaving.abort();
            this.openEditor(child);
          },
        }),
      );
      await showConfirmDialog({
        heading: `${label} can't be deleted yet`,
        message: "The type is a parent of other custom types.",
        bodyNode: buildElement("div", null, "Base them on another type first:", listOf(links)),
        confirmText: "OK",
        signal: leaving.signal,
      });
      return false;
    }
    const count = getNoteTypeRegistry().getUsageCount(name);
    const isSure = await showConfirmDialog({
      heading: `Delete ${label}?`,
      message:
        count === 0
          ? "No note has this type."
          : `${countOf(count, "note")} of this type ${count === 1 ? "stays" : "stay"} as ${count === 1 ? "it is" : "they are"}, with all properties.`,
      confirmText: "Delete definition",
      danger: true,
    });
    // A reload may have failed while the question was open, which leaves no snapshot to build on.
    if (!isSure || !this.snapshot) return false;
    // Another device may have added types while the question stood.
    const { [name]: _, ...next } = this.snapshot.definitions;
    return this.write(
      { next },
      {
        verb: "you delete",
        done: `Type “${name}” deleted. Its notes stay as they were.`,
        failed: "The type could not be deleted.",
        isDeletion: true,
      },
    );
  }

  /** Writes over what this tab has read and nothing newer. A damaged file is only replaced when the person says so. */
  private async write(
    change: Omit<NoteTypeSaveRequest, "baseRevision">,
    words: { readonly verb: string; readonly done: string; readonly failed: string; readonly isDeletion?: boolean },
  ): Promise<boolean> {
    // Callers build `next` from the snapshot and call this without waiting in between, so content
    // and revision belong together. An `await` between the two could pair old content with a newer
    // revision and overwrite a foreign change.
    const { state, sourceRevision, diagnostics } = this.snapshot!;
    const data = this.vault();
    // Put together before the repair question, so a reload while that is open doesn't change the
    // revision of the request.
    const request = { baseRevision: sourceRevision, ...change };
    if (state === "malformed") {
      const isSure = await showConfirmDialog({
        heading: "Repair malformed type registry?",
        message: "Types that can't be read any more are left out. A copy of the file as it is now goes to Trash.",
        bodyNode: listOf(diagnostics.map(({ message }) => message)),
        confirmText: words.isDeletion ? "Repair and delete" : "Repair and save",
        danger: true,
      });
      if (!isSure) return false;
    }
    try {
      await (state === "malformed" ? data.repairNoteTypeDefs(request) : data.putNoteTypeDefs(request));
    } catch (error) {
      // Either way the result is false, which tells the caller that nothing was saved. After a
      // conflict the write isn't repeated by itself.
      if ((error as { code?: unknown }).code === CONFLICT) await this.tellOfConflict(words.verb);
      else showToast({ message: failureMessage(words.failed, error) });
      return false;
    }
    const registry = getNoteTypeRegistry();
    registry.refresh();
    // The registry has to finish reading before the snapshot is taken. With the old revision still
    // in hand, the next save from this tab would conflict with its own last one.
    await registry.settle();
    await this.reloadCatalogue();
    showToast({ message: words.done });
    return true;
  }

  private async tellOfConflict(verb: string): Promise<void> {
    const reloads = await showConfirmDialog({
      heading: "The types were changed elsewhere",
      message: `Somebody else, or another device, has saved a change meanwhile. Load it before ${verb}: what you typed stays.`,
      confirmText: "Load the change",
      cancelText: "Not now",
    });
    // Declining changes neither the draft nor `seen`, so the next attempt to save asks again.
    if (!reloads) return;
    // What was typed stays in the editor, now over the new definitions.
    const registry = getNoteTypeRegistry();
    registry.refresh();
    await registry.settle();
    await this.reloadCatalogue();
    // Read only after the waits: the editor may have been closed meanwhile, the load may have
    // failed, and a deletion from the row menu may have had no editor at all.
    const { editor, snapshot } = this;
    if (!editor || !snapshot) return;
    const { name, builtin } = editor.draft;
    const definition = ownValue(snapshot.definitions, name) ?? null;
    // With a definition or a built-in type there is a new basis for the draft: a label typed here
    // and a colour set elsewhere both remain. A custom type that was deleted elsewhere has none,
    // so the draft stays as it is and the next save creates the type again.
    if (definition || builtin) editor.rebase(makeNoteTypeDraft(name, definition, builtin, snapshot.builtinOverrides));
    // Now the person has been shown the newer state, so the next save passes the check in
    // `saveDraft`. Before the reload this would still record the old text.
    this.seen = this.storedText(name);
    editor.render();
  }

  /**
   * Its messages are marked as lasting, because the reload after a commit empties the status and
   * would wipe out the result at once.
   */
  private backfill(name: string): void {
    void runTypeBackfill(name, {
      data: this.vault(),
      labelOf: (type) => this.snapshot?.definitions[type]?.label || type,
      say: (text, options) => this.say(text, { ...options, isLasting: true }),
      isDestroyed: () => this.isDestroyed,
      onCommitted: () => this.reloadCatalogue(),
    });
  }

  /**
   * The page may come without a data layer, and then changing anything fails here with a readable
   * message.
   */
  private vault(): VaultDataLayer {
    const { data } = this.page;
    if (!data) throw new Error("Types are unavailable in this workspace.");
    return data;
  }

  /**
   * Replaces the status as a whole: text, action, error look and the lasting mark. A later
   * ordinary message therefore also ends the protection of a lasting one, and an empty text
   * without an action clears the line.
   */
  private say(
    text: string,
    options: { readonly isError?: boolean; readonly action?: HTMLElement; readonly isLasting?: boolean } = {},
  ): void {
    this.status.classList.toggle("type-editor-error", options.isError === true);
    this.status.dataset.lasting = options.isLasting ? "true" : "";
    this.status.replaceChildren(...(text ? [text] : []), ...(options.action ? [options.action] : []));
  }
}

/**
 * Takes plain texts, as for diagnostics, as well as ready elements, as for the links to child
 * types.
 */
function listOf(items: readonly (string | HTMLElement)[]): HTMLElement {
  return buildElement(
    "ul",
    { class: "type-list" },
    items.map((item) => buildElement("li", null, item)),
  );
}
