/*
 * Shows the dialog in which one note type is edited, and holds its draft beside the type as
 * stored. Handlers replace the draft and never change it in place; a choice that affects other
 * parts draws the whole form anew, while typing only updates the draft. Storing, deleting and
 * opening other types is left to the ports. Unsaved changes are also handed to a keeper, from
 * which the next opening takes them up, unless they were saved or discarded. When the type changes
 * elsewhere, `rebase` carries the person's changes over to the new state, and `render` then shows
 * it.
 */
import { validateNoteTypeDraft } from "../../../ui/editor/pane/note-type-draft";
import { openIconPicker } from "../../../ui/editor/properties/icon-picker";
import { buildElement } from "../../../ui/kit/build-element";
import { createButton } from "../../../ui/kit/controls";
import { showConfirmDialog } from "../../../ui/kit/dialogs";
import { createIcon } from "../../../ui/kit/icons";
import { type ModalShellHandle, openModalFrame } from "../../../ui/kit/modal-shell";
import {
  createSettingsRow,
  createSettingsSection,
  createSettingsSelect,
  createSettingsTextInput,
} from "../../../ui/kit/settings/controls";
import { BUILT_IN_NOTE_TYPES, BUILTIN_TYPE_DECLARATIONS, NOTE_TYPE_LABELS } from "../../../ui/note/types/builtins";
import { noteTypeDescendants } from "../../../ui/note/types/family";
import { parseIconReference } from "../../../ui/note/types/icon-reference";
import { renderIconRef } from "../../../ui/note/types/icons";
import type { NoteTypeRegistrySnapshot, ResolvedNoteType } from "../../../ui/note/types/note-type";
import { resolveNoteType } from "../../../ui/note/types/resolve";
import { HalfTyped } from "../../../ui/note-session/half-typed";
import { createFolderInput } from "../../../ui/shell/settings/folder-input";
import { lastingKeyOf } from "../../../ui/shell/workspace-vault";
import type { VaultDataLayer } from "../../../ui/vault/data-layer/vault-data-layer";
import { listVaultTemplates } from "../template-options";
import { describeInbox, describeTypeFolder } from "./catalogue";
import { definitionFromDraft, isOwnDescendant, type NoteTypeDraft, rebaseDraft, typeNameOf } from "./draft";
import { createPropertiesSection } from "./type-properties";
import "./types.css";

export interface TypeEditorPorts {
  readonly data: VaultDataLayer | null;
  /**
   * A function, because the registry can change while the dialog is open; the drawing code asks
   * for the present state each time.
   */
  snapshot(): NoteTypeRegistrySnapshot;
  /** Opens another type in place of this one. */
  openType(name: string): void;
  /** Answers true when the type was stored. */
  save(draft: NoteTypeDraft): Promise<boolean>;
  /**
   * The dialog closes only on true, so a deletion that was declined or failed leaves it open.
   */
  delete(name: string): Promise<boolean>;
  onClose(): void;
}

/** The dialog in which one type is edited. It changes only its draft until the person saves. */
export class TypeEditor {
  private readonly shell: ModalShellHandle;
  /** The type as it is stored. */
  private first: NoteTypeDraft;
  /**
   * Keeps the stored type together with the draft: only from both can it be told later what the
   * person had changed.
   */
  private readonly half: HalfTyped;
  /**
   * Counts the loads of template options, so that an older one can tell that it was overtaken.
   */
  private loads = 0;
  /**
   * Settles when a property that is being added has arrived in the draft. Saving waits for it, and
   * false stops the save.
   */
  private adding = Promise.resolve(true);

  constructor(
    public draft: NoteTypeDraft,
    private readonly ports: TypeEditorPorts,
  ) {
    // Has to be set before leftovers are taken up, since goOn() rebases them on it.
    this.first = draft;
    // The place is named after the type. New types have the name "" and so share one place.
    this.half = new HalfTyped({ at: `note-type/${draft.name}` }, () => JSON.stringify([this.first, this.draft]));
    const left = this.half.takeLeft();
    // Done before the first drawing, so that the form shows the leftovers straight away.
    if (left !== null) this.goOn(JSON.parse(left));
    this.shell = openModalFrame({
      testIdPrefix: "type-editor",
      // A slip of the pointer beside the card costs nothing that was typed.
      dismissOnPress: false,
      // Cancelling gives up what was typed, whereas close() keeps it for the next opening.
      onCancel: () => {
        this.half.forget();
        this.half.dispose();
        ports.onClose();
      },
      onBeforeEscape: () => {
        // Without changes Escape is left to the shell. With changes a question is put first; its
        // answer comes later, so true is returned at once and the dialog stays until then.
        if (!this.isDirty) return false;
        void this.leave(() => this.closeForGood());
        return true;
      },
    });
    this.shell.card.classList.add("type-editor", "auth-modal-card--growing");
    this.render();
    // Once: a press there ends what is being typed, which draws the form anew before the button hears of its click.
    this.renderFooter();
    // Comes last because the fields exist only once the form is drawn.
    this.shell.body.querySelector<HTMLElement>("input, select, button")?.focus();
  }

  get isDirty(): boolean {
    // The text comparison depends on the order of the keys. Spreading a part over the draft keeps
    // that order, so "Book" changed to "Books" and back counts as unchanged.
    return JSON.stringify(this.draft) !== JSON.stringify(this.first);
  }

  /** Goes on with the type as somebody else has stored it. What was changed here stays. */
  rebase(stored: NoteTypeDraft): void {
    // The old stored state is needed for the comparison and may be replaced only afterwards.
    // Nothing is drawn here; that is up to the caller.
    this.draft = rebaseDraft(this.draft, this.first, stored);
    this.first = stored;
  }

  /** With what somebody was changing as the window ended. */
  private goOn([before, draft]: readonly [NoteTypeDraft, NoteTypeDraft]): void {
    // Nobody else has changed a type that isn't there yet.
    this.draft = draft.name === "" ? draft : rebaseDraft(draft, before, this.first);
  }

  /** What isn't saved is there again when the type is next opened. */
  close(): void {
    // Keeps `onClose` from being called again for a dialog that is closed already.
    if (this.shell.isClosed()) return;
    this.half.dispose();
    this.shell.close();
    this.ports.onClose();
  }

  /** Draws the form anew from the draft; the focus and the place stay. */
  render(): void {
    const { shell, draft } = this;
    // Place and focus are read before the sections are replaced, as the old elements take both
    // with them.
    const { scrollTop } = shell.body;
    const focused = (document.activeElement as HTMLElement | null)?.closest<HTMLElement>("[data-type-field]");
    // A focus outside the body, such as in the footer, is left alone: those elements aren't
    // replaced.
    const field = focused && shell.body.contains(focused) ? focused.dataset.typeField : null;
    const resolved = this.resolve();
    this.renderHeader(resolved);
    const problems = this.problems();
    shell.body.replaceChildren(
      ...(problems.length > 0 ? [createProblems(problems)] : []),
      this.identitySection(resolved),
      ...this.lineage(resolved),
      createPropertiesSection({
        vault: this.ports.data,
        draft,
        resolved,
        snapshot: this.ports.snapshot(),
        // Takes a function rather than a finished draft. An addition that took a while is then
        // applied to the present draft and doesn't undo what was typed meanwhile.
        change: (update) => this.change(update(this.draft)),
        waitFor: (adding) => {
          this.adding = adding;
        },
      }),
      this.creationSection(resolved),
      this.displaySection(),
    );
    shell.body.scrollTop = scrollTop;
    // The field is a new element now and is found by its name; one that the new form no longer has
    // gets no focus.
    if (field) shell.body.querySelector<HTMLElement>(`[data-type-field="${CSS.escape(field)}"]`)?.focus();
  }

  /**
   * Puts messages from outside on top without a new drawing. They last until the next render(),
   * which shows only what problems() finds.
   */
  showProblems(messages: readonly string[]): void {
    this.shell.body.querySelector(".type-editor-problems")?.remove();
    this.shell.body.prepend(createProblems(messages));
    this.shell.body.scrollTop = 0;
  }

  /**
   * For choices on which other parts of the form depend. The draft is set first, since the keeper
   * reads it from `this`.
   */
  private change(next: NoteTypeDraft): void {
    this.draft = next;
    this.half.typed();
    this.render();
  }

  /**
   * For typing and for choices that nothing else shows. A new drawing here would replace the very
   * field in which somebody is typing.
   */
  private set(part: Partial<NoteTypeDraft>): void {
    this.draft = { ...this.draft, ...part };
    this.half.typed();
  }

  /** The type as it would be once saved. */
  private resolve(): ResolvedNoteType {
    const { draft } = this;
    const snapshot = this.ports.snapshot();
    // The draft of a built-in type doesn't go into this result, so its icon and colour have to be
    // put before the resolved ones wherever they are shown.
    if (draft.builtin) return resolveNoteType(draft.name, { snapshot });
    // A type without a name still needs one to be resolved: " Book " gives "book", and an empty
    // field gives "new-type".
    const name = draft.name || draft.slugDraft.trim().toLowerCase() || "new-type";
    // The draft stands in a copy of the definitions, in place of the stored one of that name; the
    // registry itself isn't touched.
    return resolveNoteType(name, {
      snapshot: { ...snapshot, definitions: { ...snapshot.definitions, [name]: definitionFromDraft(draft) } },
    });
  }

  private parentOf({ parent }: NoteTypeDraft): ResolvedNoteType {
    return resolveNoteType(parent || "note", { snapshot: this.ports.snapshot() });
  }

  private problems(): readonly string[] {
    const { draft } = this;
    // A new type isn't checked while it is drawn, so an empty form doesn't open with complaints.
    if (draft.builtin || draft.name === "") return [];
    const { definitions, propertyDefinitions } = this.ports.snapshot();
    const problems = validateNoteTypeDraft(draft.name, draft, { definitions, propertyDefinitions });
    // The dialog stays open when the type is deleted elsewhere; the draft is then all that is left
    // of it here.
    const isGone = !Object.hasOwn(definitions, draft.name);
    return isGone ? ["This type was deleted elsewhere. Saving makes it again.", ...problems] : problems;
  }

  private renderHeader({ icon, color }: ResolvedNoteType): void {
    const { name, label, builtin } = this.draft;
    const mark = buildElement("span", { class: "type-editor-icon", "aria-hidden": "true" });
    // The draft's own look comes first, then the resolved one; "" in the draft means the usual.
    mark.innerHTML = renderIconRef(this.draft.icon || icon, 20, this.draft.color || color);
    const title = builtin ? label : name ? `Edit ${label || name}` : "New type";
    this.shell.titleEl.replaceChildren(mark, title);
  }

  private identitySection(resolved: ResolvedNoteType): HTMLElement {
    const { draft } = this;
    const look = this.createLookButton(resolved);
    const lookRow = createSettingsRow(
      "Icon and colour",
      "Shown in tabs, the file browser, search and favourites.",
      look,
    );
    // Name, label and parent of a built-in type can't be changed, so only its look is offered.
    if (draft.builtin) return createSettingsSection("Name and look", lookRow);
    const slug = createSettingsTextInput(draft.name || draft.slugDraft, "e.g. book", () => {});
    // Notes refer to their type by this name, so it can be typed only until the type exists.
    slug.disabled = draft.name !== "";
    slug.dataset.typeField = "slug";
    slug.spellcheck = false;
    slug.addEventListener("input", () => this.set({ slugDraft: slug.value }));
    const label = createSettingsTextInput(draft.label, "e.g. Book", () => {});
    label.dataset.typeField = "label";
    // Reads `this.draft`, because typing doesn't draw anew and `draft` soon lags behind. With
    // "Boo" and "boo", typing "Book" makes the name "book"; once the name is "tome", it stays.
    label.addEventListener("input", () => {
      // The name follows the words until the person gives it others.
      const follows = draft.name === "" && this.draft.slugDraft === typeNameOf(this.draft.label);
      if (follows) slug.value = typeNameOf(label.value);
      this.set({ label: label.value, ...(follows && { slugDraft: slug.value }) });
    });
    return createSettingsSection(
      "Name and look",
      createSettingsRow("Display name", "Shown in menus, headers and the catalogue.", label),
      createSettingsRow(
        "Name",
        draft.name
          ? "Fixed once the type is created."
          : "Lower-case letters, digits and hyphens. Written to each note’s type property and used in type: searches.",
        slug,
      ),
      lookRow,
      createSettingsRow(
        "Based on",
        "It has the properties of that type, too. They stand below.",
        this.createParentSelect(),
      ),
    );
  }

  private createLookButton(resolved: ResolvedNoteType): HTMLButtonElement {
    const { draft } = this;
    const reference = parseIconReference(draft.icon || resolved.icon);
    // An icon named "book-open" reads "book open". Without one in the draft, the name is that of
    // the resolved icon.
    const name = reference && "name" in reference ? String(reference.name).replaceAll("-", " ") : draft.icon;
    const text = `${name || "Default"}${draft.color ? ` · ${draft.color}` : ""}`;
    const button = createButton({
      label: text,
      onClick: () => {
        button.setAttribute("aria-expanded", "true");
        openIconPicker({
          anchor: button,
          label: draft.label || draft.name || "New type",
          icon: draft.icon,
          color: draft.color,
          defaultIcon: resolved.icon,
          onApply: ({ icon, color }) => {
            // The picker can answer after the dialog has closed, and then nothing may be changed.
            // A cleared icon or colour becomes "", the draft's sign for the usual one.
            if (!this.shell.isClosed()) this.change({ ...this.draft, icon: icon ?? "", color: color ?? "" });
          },
          onClose: () => button.setAttribute("aria-expanded", "false"),
        });
      },
      attributes: {
        "aria-label": `Icon and colour: ${text}`,
        "aria-haspopup": "dialog",
        "data-type-field": "appearance",
      },
    });
    const mark = buildElement("span", { class: "type-editor-icon", "aria-hidden": "true" });
    mark.innerHTML = renderIconRef(draft.icon || resolved.icon, 16, draft.color || resolved.color);
    button.prepend(mark);
    return button;
  }

  private createParentSelect(): HTMLSelectElement {
    const { draft } = this;
    const { definitions } = this.ports.snapshot();
    const others = Object.entries(definitions)
      .filter(([name]) => name !== draft.name)
      .sort(([a], [b]) => a.localeCompare(b));
    const option = (value: string, text: string, problem?: string) =>
      buildElement("option", { value, text, disabled: problem !== undefined, title: problem });
    // A redraw is needed, since the parent decides the properties, the folder and other defaults
    // shown below.
    const select = createSettingsSelect([], "", (parent) => this.change({ ...this.draft, parent }));
    select.dataset.typeField = "extends";
    select.append(
      option("note", "Note"),
      ...others.map(([name, { label }]) => {
        // If "novel" is based on "book", then "book" can't be based on "novel", or the chain would
        // never end. Such a type is listed but disabled, with the reason as its title.
        const isBelow = draft.name !== "" && isOwnDescendant(draft.name, name, definitions);
        const problem = isBelow ? "That type is based on this one." : undefined;
        return option(name, `${label} (${name})`, problem);
      }),
      ...BUILT_IN_NOTE_TYPES.filter(({ type }) => type !== "note").map(({ type, label }) =>
        option(type, `${label} (built-in)`, "Built-in types cannot be extended yet."),
      ),
    );
    // A select can only show a value that it has an option for. A parent that was deleted gets a
    // disabled one, so the form shows what the draft really holds.
    const isKnown = [...select.options].some(({ value }) => value === draft.parent);
    if (!isKnown) select.append(option(draft.parent, `${draft.parent} (gone)`, "This type is gone."));
    select.value = draft.parent;
    return select;
  }

  private lineage({ chain, name }: ResolvedNoteType): readonly HTMLElement[] {
    const { snapshot, openType } = this.ports;
    const { definitions } = snapshot();
    // Neither a built-in type nor one still to be created can have others based on it.
    const below = this.draft.name && !this.draft.builtin ? noteTypeDescendants(this.draft.name, { definitions }) : [];
    // A chain of one is the type alone, which isn't worth a line.
    if (chain.length <= 1 && below.length === 0) return [];
    const labelOf = (type: string) =>
      (type === name && this.draft.label) || definitions[type]?.label || NOTE_TYPE_LABELS[type] || type;
    // The type itself and "note" are plain text. The others lead away from this dialog, so they go
    // through leave(), which asks before changes are lost.
    const link = (type: string) =>
      type === "note" || type === name
        ? buildElement("span", { "aria-current": type === name ? "true" : undefined, text: labelOf(type) })
        : buildElement("button", {
            type: "button",
            class: "settings-link",
            text: labelOf(type),
            onClick: () => void this.leave(() => openType(type)),
          });
    // Puts the sign between the entries only: two types and ", " give the first, the comma, the
    // second.
    const list = (types: readonly string[], sign: string) =>
      types.flatMap((type, index) => (index > 0 ? [sign, link(type)] : [link(type)]));
    return [
      buildElement(
        "div",
        { class: "type-editor-lineage" },
        chain.length > 1 && buildElement("p", null, list(chain, " › ")),
        below.length > 0 && buildElement("p", null, "Types based on it: ", list(below, ", ")),
      ),
    ];
  }

  private creationSection(resolved: ResolvedNoteType): HTMLElement {
    return createSettingsSection("Creation defaults", ...this.folderRows(resolved), ...this.templateRows(resolved));
  }

  private folderRows(resolved: ResolvedNoteType): readonly HTMLElement[] {
    const { draft } = this;
    // Nothing can be chosen here, so the row shows the folder as text and has no select.
    if (draft.folderMode === "fixed") {
      const hint =
        draft.name === "event"
          ? "Calendar synchronisation owns this folder."
          : "This built-in type uses the general fallback folder.";
      return [
        createSettingsRow("Folder", hint, buildElement("span", { text: describeTypeFolder(draft.name, resolved) })),
      ];
    }
    // Resolved by itself, because the "As in" choice names what the parent gives, not what this
    // type has now.
    const parent = this.parentOf(draft);
    const usual = draft.builtin
      ? {
          value: "builtin",
          label: `Use built-in default (${describeTypeFolder(draft.name, resolved, { builtinDefault: true })})`,
        }
      : { value: "inherit", label: `As in ${parent.label}: ${describeTypeFolder(draft.parent, parent)}` };
    // Drawn anew on a change, as "choose" brings a second row. The typed path stays in the draft
    // under the other modes, and is stored only under "choose".
    const mode = createSettingsSelect(
      [usual, { value: "general", label: describeInbox() }, { value: "choose", label: "Choose folder…" }],
      draft.folderMode,
      (folderMode) => this.change({ ...this.draft, folderMode: folderMode as NoteTypeDraft["folderMode"] }),
    );
    mode.dataset.typeField = "folderMode";
    const rows = [createSettingsRow("Folder", "Where new notes of this type go.", mode)];
    if (draft.folderMode === "choose") {
      // Typing a path changes nothing else in the form, so the draft is set without a new drawing.
      const path = createFolderInput(this.ports.data, draft.folderValue, "Vault root", (folderValue) =>
        this.set({ folderValue }),
      );
      rows.push(createSettingsRow("Folder path", "Relative to the vault root.", path));
    }
    return rows;
  }

  private templateRows(resolved: ResolvedNoteType): readonly HTMLElement[] {
    const { draft } = this;
    const usesTemplates = !draft.builtin || BUILTIN_TYPE_DECLARATIONS[draft.name]?.overridesTemplate === true;
    const mode = createSettingsSelect(
      [
        { value: "inherit", label: draft.builtin ? "As usual" : `As in ${this.parentOf(draft).label}` },
        { value: "none", label: "None" },
        { value: "choose", label: "Choose template…" },
      ],
      draft.templateMode,
      (templateMode) => this.change({ ...this.draft, templateMode: templateMode as NoteTypeDraft["templateMode"] }),
    );
    // Where a built-in type takes no templates the row stays visible but disabled, and its hint
    // says why.
    mode.disabled = !usesTemplates;
    mode.dataset.typeField = "templateMode";
    const hint = usesTemplates
      ? "Templates targeted at this type or an ancestor are eligible."
      : "This built-in type does not use templates.";
    const rows = [createSettingsRow("Template", hint, mode)];
    if (draft.templateMode === "choose") {
      // Starts without options; they arrive once the templates are listed.
      const select = createSettingsSelect([], "", (id) => void this.chooseTemplate(id));
      // The description is filled with a hint later. The blank holds its place, since the element
      // is looked up right below.
      const row = createSettingsRow("Template note", " ", select);
      void this.loadTemplateOptions(select, resolved.chain, row.querySelector<HTMLElement>(".settings-label-desc")!);
      rows.push(row);
    }
    return rows;
  }

  private async chooseTemplate(templateValue: string): Promise<void> {
    // The choice is kept at once and replaced by its lasting key when that is known.
    this.set({ templateValue });
    const id = await lastingKeyOf(this.ports.data, templateValue);
    // If another template was chosen in the meantime, the late key belongs to the old choice and
    // is dropped.
    if (this.draft.templateValue === templateValue) this.set({ templateValue: id });
  }

  private async loadTemplateOptions(
    select: HTMLSelectElement,
    chain: readonly string[],
    hint: HTMLElement,
  ): Promise<void> {
    const load = ++this.loads;
    const savedId = this.draft.templateValue;
    select.replaceChildren(buildElement("option", { text: "Loading templates…" }));
    select.disabled = true;
    const all = await listVaultTemplates(this.ports.data);
    // Gives up when a newer load has begun or a new drawing has taken the select out of the page.
    // Rows are inserted before this wait ends, so a current select is connected by now.
    if (load !== this.loads || !select.isConnected) return;
    // A template without a target suits all types; others have to be for this type or one in its
    // chain.
    const eligible = all.filter(({ targetType }) => !targetType || chain.includes(targetType));
    // Searched among all templates, so that one for another type can be told from one that is
    // gone.
    const saved = all.find(({ id }) => id === savedId);
    const option = (value: string, text: string) => buildElement("option", { value, text });
    const options = [option("", "None")];
    hint.textContent = "";
    // A saved template that no longer fits stays as an option, so the select shows it with the
    // reason and doesn't silently fall to "None".
    if (savedId && !eligible.some(({ id }) => id === savedId)) {
      const target = labelOfType(saved?.targetType);
      options.push(option(savedId, saved ? `(for ${target} — choose another one)` : "(deleted — choose another one)"));
      hint.classList.add("type-editor-error");
      hint.textContent = saved
        ? `The template is for ${target}. Choose another one, or none.`
        : "The saved template no longer exists. Choose a replacement or None.";
    }
    options.push(
      ...eligible.map(({ id, title, targetType }) =>
        option(id, `${title} (${targetType ? labelOfType(targetType) : "any"})`),
      ),
    );
    select.replaceChildren(...options);
    // Works only after the options are in place.
    select.value = savedId;
    select.disabled = false;
  }

  private displaySection(): HTMLElement {
    const { draft } = this;
    const parent = this.parentOf(draft);
    // Null says that the parent's chain settles nothing, so there is nothing to take over and the
    // last use decides.
    const inherits = !draft.builtin && draft.parent !== "note" && parent.propertiesOpen !== null;
    const usual = inherits
      ? `As in ${parent.label} (${parent.propertiesOpen ? "expanded" : "collapsed"})`
      : "Remember last used";
    const mode = createSettingsSelect(
      [
        { value: "default", label: usual },
        { value: "open", label: "Expanded" },
        { value: "closed", label: "Collapsed" },
      ],
      draft.propertiesMode,
      (propertiesMode) => this.set({ propertiesMode: propertiesMode as NoteTypeDraft["propertiesMode"] }),
    );
    mode.dataset.typeField = "propertiesMode";
    return createSettingsSection(
      "Editor",
      createSettingsRow(
        "Properties section",
        "“Remember last used” follows whatever you last chose on a note of this type (closed until you open it).",
        mode,
      ),
    );
  }

  /**
   * Label and buttons follow from the name and kind at opening, neither of which changes while the
   * dialog is open.
   */
  private renderFooter(): void {
    const { name, builtin } = this.draft;
    const save = createButton({
      label: builtin ? "Save defaults" : name ? "Save type" : "Create type",
      kind: "primary",
      onClick: async () => {
        // Keeps a second press from starting another save while this one runs.
        save.disabled = true;
        // The property being added has to reach the draft first; `this.draft` is therefore read
        // only after this wait.
        const isComplete = await this.adding;
        // An addition that failed stops just this press, not the following ones.
        this.adding = Promise.resolve(true);
        // When the type wasn't stored the dialog stays open with the draft as it was.
        if (isComplete && (await this.ports.save(this.draft))) this.closeForGood();
        save.disabled = false;
      },
      attributes: { "data-type-action": "save" },
    });
    const remove = createButton({
      label: "Delete type",
      kind: "quiet",
      onClick: async () => {
        if (await this.ports.delete(name)) this.closeForGood();
      },
      attributes: { "data-type-action": "delete", class: "kit-button kit-button--quiet type-editor-delete" },
    });
    const cancel = createButton({
      label: "Cancel",
      onClick: () => this.shell.cancel(),
      attributes: { "data-type-action": "cancel" },
    });
    // There is nothing to delete of a type that is built in or not created yet.
    this.shell.footer.replaceChildren(...(builtin || name === "" ? [] : [remove]), cancel, save);
  }

  private closeForGood(): void {
    // Must come before close(), which by itself leaves unsaved changes for the next opening.
    this.half.forget();
    this.close();
  }

  /**
   * Asks only when something was changed. `go` runs after a yes, with the kept changes already
   * forgotten, so they don't come back at the next opening.
   */
  private async leave(go: () => void): Promise<void> {
    const isSure =
      !this.isDirty ||
      (await showConfirmDialog({
        heading: "Discard your changes?",
        message: "This type was changed and not saved.",
        confirmText: "Discard",
        cancelText: "Keep editing",
        danger: true,
      }));
    if (!isSure) return;
    this.half.forget();
    go();
  }
}

function labelOfType(type: string | null | undefined): string {
  return type ? resolveNoteType(type).label : "any";
}

/**
 * The same message can come from several checks, so repeated ones are shown once, in the order of
 * their first mention.
 */
function createProblems(messages: readonly string[]): HTMLElement {
  return buildElement(
    "section",
    { class: "type-editor-problems kit-notice kit-notice--danger", role: "alert" },
    createIcon("error"),
    buildElement(
      "ul",
      { "aria-label": "Problems" },
      [...new Set(messages)].map((text) => buildElement("li", { text })),
    ),
  );
}
