/*
 * Asks in a modal for the type, title, folder, template, tags and fields of a new note, and
 * resolves a promise with the answers, or with null. The constructor builds the parts and ends in
 * `showType`, which redraws what depends on the type. Input is kept in flags and maps and leads to
 * `replan`, which works out a plan for types the vault defines and refreshes the status, on which
 * the confirm button depends. `create` commits open input and waits for the template, then
 * `finish` plans once more and closes. Both outcomes go through `end`.
 */
import { attachDateMenu } from "../../editor/kit/autocomplete/input-date-menu";
import type { PropertyControlAdapter } from "../../editor/properties/contracts";
import { collectPropertyFieldSchemas } from "../../editor/properties/editing-schemas";
import { createPropertyControlAdapter } from "../../editor/properties/property-control-adapter";
import { buildElement } from "../../kit/build-element";
import { createButton } from "../../kit/controls";
import { keepTyping } from "../../kit/keep-typing";
import { type ModalShellHandle, openModalFrame } from "../../kit/modal-shell";
import { isDerivedPropertyDefinition } from "../../note/properties/derived";
import { ownValue, valueNamed } from "../../note/properties/plain-data";
import { CREATABLE_NOTE_TYPES, UNPICKABLE_TYPE_NAMES } from "../../note/types/builtins";
import { renderIconRef } from "../../note/types/icons";
import type { ResolvedNoteType } from "../../note/types/note-type";
import { type NoteTypePresentation, presentationFromResolved } from "../../note/types/presentation";
import { getNoteTypeRegistry } from "../../note/types/shared-registry";
import type { FolderTreeNode } from "../../vault/index/listings";
import { type NewNotePlan, planNewNote } from "../new-note-plan";
import { FolderPathPicker } from "../places/folder-path-picker";
import { createTypeDetails } from "./new-note-details";
import type { QuickNoteOptions, QuickNoteResult } from "./new-note-request";
import { createRow, createSection } from "./new-note-rows";
import { TemplateChoice } from "./new-note-template";
import "./new-note-dialog.css";

export type { QuickNoteOptions, QuickNoteResult } from "./new-note-request";

/** These are made by their own pages, without a text that a template could fill. */
const WITHOUT_TEMPLATE: ReadonlySet<string> = new Set(["canvas", "drawing", "ink"]);

/** Asks for everything that a new note needs, whatever its type. Null when dismissed; nothing is written here. */
export function showQuickNoteDialog(options: QuickNoteOptions = {}): Promise<QuickNoteResult | null> {
  // Nobody else holds the dialog object: its listeners keep it alive. An error thrown in the
  // constructor rejects the promise.
  return new Promise((resolve) => new NewNoteDialog(options, resolve));
}

/**
 * What the person did is kept apart from what is derived. `edits`, `tags` and the two flags
 * outlive a change of type, while `controls` and `errors` are emptied and built anew for each type
 * shown.
 */
class NewNoteDialog {
  private readonly registry;
  private readonly shell: ModalShellHandle;
  private readonly heading = buildElement("span");
  private readonly headingIcon = buildElement("span", { class: "quick-note-heading-icon", "aria-hidden": "true" });
  private readonly types = buildElement("div", { class: "quick-note-types", role: "radiogroup", "aria-label": "Type" });
  private readonly title: HTMLInputElement;
  private readonly dateMenu;
  private readonly folder: HTMLInputElement;
  private readonly folderPicker: FolderPathPicker | null;
  private readonly others = buildElement("p", { class: "quick-note-others", role: "status", hidden: true });
  /**
   * Checked from the start, but it counts only once its row is shown. Whoever reads it has to look
   * at the row as well.
   */
  private readonly privacy = buildElement("input", { type: "checkbox", checked: true });
  private readonly privacyRow = buildElement(
    "label",
    { class: "kit-check quick-note-privacy", hidden: true },
    this.privacy,
    "Private, like what it is made from",
  );
  private readonly template: TemplateChoice;
  private readonly templateRow: HTMLElement;
  private readonly tagRow: HTMLElement;
  private readonly tagControl: PropertyControlAdapter;
  private readonly details;
  private readonly fieldSection = createSection("Fields", []);
  private readonly fieldRows = buildElement("div", { class: "quick-note-fields" });
  private readonly status = buildElement("p", { class: "quick-note-problem", role: "status", hidden: true });
  private readonly insertLink = buildElement("input", { type: "checkbox", checked: true });
  private readonly confirm: HTMLButtonElement;

  private type: string;
  private resolved: ResolvedNoteType;
  /**
   * Both flags go from false to true and never back. From then on a change of type leaves that
   * field alone.
   */
  private isTitleEdited = false;
  private isFolderChosen = false;
  private tags: readonly string[] = [];
  /**
   * Values by property key. An emptied field stays in here as "", so that it still counts as
   * edited and no template fills it again.
   */
  private readonly edits = new Map<string, unknown>();
  /**
   * Holds the fields whose input could not be taken. One entry is enough to disable the confirm
   * button.
   */
  private readonly errors = new Map<string, Error>();
  private readonly controls = new Map<string, PropertyControlAdapter>();
  /**
   * Null for a type that the vault does not define. `resultFor` then builds the result from the
   * fields themselves.
   */
  private plan: NewNotePlan | null = null;
  private isCreating = false;
  /**
   * Does nothing until `create` puts the function from `keepTyping` here, so cancelling may call
   * it at any time.
   */
  private handOverTyping = (_hasCome: boolean) => {};

  constructor(
    private readonly options: QuickNoteOptions,
    private readonly resolve: (result: QuickNoteResult | null) => void,
  ) {
    this.registry = options.noteTypeRegistry ?? getNoteTypeRegistry();
    // An empty type falls back to “note” as well, which `??` would not do.
    this.type = options.defaultType || "note";
    this.resolved = this.resolveType(this.type);
    this.shell = openModalFrame({
      testIdPrefix: "quick-note",
      dismissOnPress: false,
      // Cancelling is possible while `create` still waits for a template. `finish` then finds the
      // shell closed and gives no second result.
      onCancel: () => {
        this.handOverTyping(false);
        this.end(null);
      },
      onKey: (event) => this.takeKey(event),
    });
    const { card, titleEl, body, footer } = this.shell;
    card.classList.add("quick-note-dialog", "auth-modal-card--growing");
    titleEl.append(this.headingIcon, this.heading);

    this.title = buildElement("input", {
      type: "text",
      class: "kit-input quick-note-title",
      placeholder: "Title",
      "aria-label": "Title",
      autocomplete: "off",
      value: options.defaultTitle || options.defaultTitleForType?.(this.type),
      // Runs for typing only. Titles that the dialog sets from code fire no event, so they do not
      // count as edited.
      onInput: () => {
        this.isTitleEdited = true;
        this.replan();
      },
    });
    const titleField = buildElement("div", { class: "quick-note-title-field" }, this.title);
    this.dateMenu = attachDateMenu(this.title, { container: titleField });
    body.append(titleField);
    // A field has itself laid out when it is focused, and with it all that is there by then.
    this.title.focus({ preventScroll: true });
    // A suggested title is selected, so that the first key replaces it.
    if (this.title.value !== "") this.title.select();

    // An empty `defaultSubdir` is kept, since `??` passes over null and undefined only. It stands
    // for the vault root.
    this.folder = buildElement("input", {
      type: "text",
      class: "kit-input",
      placeholder: "Vault root",
      "aria-label": "Folder",
      autocomplete: "off",
      spellcheck: "false",
      value: options.defaultSubdir ?? this.folderOf(this.type),
      onInput: () => {
        this.isFolderChosen = true;
        // So Quick Open writes a path. A folder of that name would be a new one.
        if (this.folder.value.includes(" › ")) this.folder.value = this.folder.value.replaceAll(" › ", "/");
        // Comes after the rewriting, so that a pasted “Trips › Rome” is looked up as “Trips/Rome”.
        void this.folderPicker?.refresh(this.folder.value);
        this.takeFolder();
      },
      onFocus: () => this.folder.select(),
      onBlur: () => this.folderPicker?.hide(),
    });
    const folderRow = createRow("Folder", this.folder);
    const { getFolderTree } = options;
    let folderTree: FolderTreeNode | undefined;
    this.folderPicker = getFolderTree
      ? new FolderPathPicker({
          input: this.folder,
          // It is made of the whole vault, which is too much for each key.
          getFolderTree: async () => {
            // Kept for the life of this dialog, so a folder made in the meantime does not turn up
            // in the list.
            folderTree ??= await getFolderTree();
            return folderTree;
          },
          // Setting the value from code fires no `input` event, so what typing would have done is
          // done here.
          onSelect: (path) => {
            this.folder.value = path;
            this.isFolderChosen = true;
            this.takeFolder();
          },
        })
      : null;

    this.template = new TemplateChoice({
      ...options,
      // A function and not a value, as the type and the title go on changing after the template
      // choice has been built.
      subject: () => ({ type: this.type, typeChain: this.typeChain(), title: this.title.value.trim() }),
      isClosed: () => this.shell.isClosed(),
      onChange: () => this.takeTemplate(),
    });
    this.templateRow = createRow("Template", this.template.element);

    const tagCell = buildElement("div");
    this.tagRow = createRow("Tags", tagCell);
    this.tagControl = createPropertyControlAdapter(
      tagCell,
      { key: "tags", label: "Tags", type: "tags" },
      [],
      (_, tags) => {
        // A value that is not a list counts as no tags at all.
        this.tags = Array.isArray(tags) ? tags.map(String) : [];
        this.replan();
      },
      { vault: options.vault ?? null, ariaLabel: "Tags" },
    );

    this.details = createTypeDetails({
      focusTitle: () => this.title.focus(),
      hasTitle: () => this.title.value.trim() !== "",
      // `isTitleEdited` stays false here, so a change of type may still replace a suggested title.
      suggestTitle: (title) => {
        this.title.value = title;
      },
      editHabitSchedule: options.editHabitSchedule,
      given: options.queryDefaults?.values ?? {},
    });
    this.fieldSection.element.append(this.fieldRows);
    // The types stand above the title, but are put there only after the title has received the
    // focus.
    titleField.before(this.types);
    body.append(
      buildElement(
        "div",
        { class: "quick-note-section" },
        folderRow,
        this.privacyRow,
        this.others,
        this.templateRow,
        this.tagRow,
      ),
      ...this.details.elements,
      this.fieldSection.element,
      this.status,
    );
    this.confirm = createButton({
      label: "Create",
      kind: "primary",
      onClick: () => void this.create(),
      attributes: { "data-testid": "quick-note-confirm" },
    });
    if (options.showInsertLinkOption) {
      footer.append(
        buildElement("label", { class: "kit-check quick-note-insert-link" }, this.insertLink, "Insert link"),
      );
    }
    footer.append(createButton({ label: "Cancel", onClick: () => this.shell.cancel() }), this.confirm);
    this.privacy.addEventListener("change", () => this.tellOthers());
    // Has to come after the confirm button is made: `drawFields` ends in `showStatus`, which sets
    // `confirm.disabled`. The details and the template choice must be there too.
    this.showType();
    void this.offerPrivacy();
  }

  private async offerPrivacy(): Promise<void> {
    // Without the option this awaits undefined and returns. The row then stays hidden, and the
    // result says nothing about privacy.
    if (!(await this.options.isPrivate)) return;
    this.privacyRow.hidden = false;
    this.tellOthers();
  }

  /**
   * The box alone would say yes even when privacy was never offered, since it starts out checked.
   */
  private isMadePrivate(): boolean {
    return !this.privacyRow.hidden && this.privacy.checked;
  }

  // Types

  private offeredTypes(): readonly string[] {
    const { excludeTypes = [] } = this.options;
    const own = Object.keys(this.registry.getNoteTypes()).filter((name) => this.registry.isCreatable(name));
    // Built-in types come first. The set drops a name that occurs in both lists and keeps its
    // first place: note, task, then task, meeting gives note, task, meeting.
    return [...new Set([...CREATABLE_NOTE_TYPES, ...own])].filter(
      (name) => !excludeTypes.includes(name) && !UNPICKABLE_TYPE_NAMES.has(name),
    );
  }

  private resolveType(type: string): ResolvedNoteType {
    const { noteTypeSnapshot: snapshot, propertyDefinitions } = this.options;
    if (!snapshot && !propertyDefinitions) return this.registry.resolve(type);
    // Only what the caller gave is passed on, so the registry does not get a key that holds
    // undefined.
    return this.registry.resolve(type, {
      ...(snapshot && { snapshot }),
      ...(propertyDefinitions && { propertyDefinitions }),
    });
  }

  private lookOf(type: string): NoteTypePresentation {
    return presentationFromResolved(type, this.resolveType(type));
  }

  /**
   * Never empty: a type without a chain stands for itself.
   */
  private typeChain(): readonly string[] {
    return this.resolved.chain.length > 0 ? this.resolved.chain : [this.type];
  }

  /**
   * The caller's folder for the type wins over the type's own, then come the general folder, the
   * one for “note”, and the root. With defaults for note and task only, a meeting goes to its own
   * “meetings”. An empty string ends the search as well, because `??` goes on only at null or
   * undefined.
   */
  private folderOf(type: string): string {
    const { subdirDefaults, generalNoteFolder } = this.options;
    const own = this.resolveType(type).folder;
    return ownValue(subdirDefaults, type) ?? own ?? generalNoteFolder ?? ownValue(subdirDefaults, "note") ?? "";
  }

  private selectType(type: string): void {
    // Choosing the present type again changes nothing, so its fields are not drawn anew.
    if (this.shell.isClosed() || type === this.type) return;
    // Comes before the change, because `drawFields` destroys these controls, and what was typed
    // but not yet committed would be lost with them.
    this.commitControls();
    this.type = type;
    this.resolved = this.resolveType(type);
    // A folder given by the caller stays too, even an empty one.
    if (!this.isFolderChosen && this.options.defaultSubdir === undefined) this.folder.value = this.folderOf(type);
    // An empty string is a suggestion too. If a task suggests “Review” and a note "", going back
    // to the note empties the title. With no suggestion the title stays.
    const title = this.isTitleEdited ? null : this.options.defaultTitleForType?.(type);
    if (typeof title === "string") this.title.value = title;
    this.showType();
  }

  private showType(): void {
    const look = this.lookOf(this.type);
    this.heading.textContent = `New ${look.label.toLowerCase()}`;
    this.headingIcon.innerHTML = renderIconRef(look.icon, 20, look.color);
    const isPlain = look.color === "" || look.color === "currentColor";
    // Without the removal the card would keep the colour of the type shown before.
    if (isPlain) this.shell.card.style.removeProperty("--quick-note-type-color");
    else this.shell.card.style.setProperty("--quick-note-type-color", look.color);
    this.drawTypes();
    this.details.showFor(this.type);
    this.templateRow.hidden = WITHOUT_TEMPLATE.has(this.type);
    const { defaultTemplates } = this.options;
    const own = ownValue(defaultTemplates, this.type);
    // The check against undefined lets a null from the caller count, where `??` would go on to the
    // type's own template. The call is not awaited: the fields are drawn at once, and the
    // template's values reach them later through `takeTemplate`.
    void this.template.showFor(own !== undefined ? own : this.resolved.template);
    this.drawFields();
    this.tellOthers();
  }

  private drawTypes(): void {
    const names = this.offeredTypes();
    const select = (type: string, focusOption: boolean) => {
      this.selectType(type);
      // `selectType` has replaced all the buttons by now, so the one that was pressed is gone and
      // its successor is looked up by type.
      const option = [...this.types.children].find((child) => (child as HTMLElement).dataset["type"] === type);
      // Arrow keys stay among the types, while a click leads back to the title.
      if (focusOption) (option as HTMLElement | undefined)?.focus();
      else this.title.focus();
    };
    this.types.replaceChildren(
      ...names.map((type, index) => {
        const { label, icon, color } = this.lookOf(type);
        // Tab reaches a single option: the selected one, or the first if the present type is not
        // among those offered.
        const isSelected = type === this.type;
        const picture = buildElement("span", { class: "quick-note-type-icon", "aria-hidden": "true" });
        picture.innerHTML = renderIconRef(icon, 18, color);
        return buildElement(
          "button",
          {
            type: "button",
            class: "quick-note-type-option",
            role: "radio",
            "aria-checked": String(isSelected),
            "aria-label": label,
            title: label,
            "data-type": type,
            tabindex: isSelected || (index === 0 && !names.includes(this.type)) ? "0" : "-1",
            onClick: () => select(type, false),
            onKeydown: (event) => {
              const step = { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 }[event.key];
              if (!step) return;
              event.preventDefault();
              // Adding the length keeps the remainder from being negative. With five types,
              // ArrowLeft on the first gives (0 - 1 + 5) % 5 = 4, the last.
              select(names[(index + step + names.length) % names.length]!, true);
            },
          },
          picture,
          buildElement("span", { class: "quick-note-type-label", text: label }),
        );
      }),
    );
  }

  // The plan of a note whose type the vault defines.

  private replan(): void {
    // The first template is asked for while the dialog is being built.
    if (!this.confirm || this.shell.isClosed()) return;
    // A plan is made only for types that the vault defines. The status is refreshed either way, as
    // field errors can occur without a plan.
    this.plan = this.resolved.custom ? this.makePlan() : null;
    this.showStatus();
  }

  private takeFolder(): void {
    this.replan();
    this.tellOthers();
  }

  /** A folder may be shared without its name telling. */
  private tellOthers(): void {
    // Remembers the folder that was asked about. Each key in the folder field asks again, and an
    // answer that comes after the text has changed is dropped.
    const folder = this.folder.value;
    const show = (text: string | null) => {
      if (folder !== this.folder.value) return;
      this.others.textContent = text;
      // The privacy box is read when the answer comes, not when it was asked for, so a click in
      // between still counts.
      this.others.hidden = !text || this.isMadePrivate();
    };
    // Without `whoGets` the whole chain is skipped and the line stays hidden. A failure is logged
    // and leaves the line as it was.
    this.options
      .whoGets?.(this.folderPath())
      .then(show, (error: unknown) => console.warn("Nobody knows who else gets the new note", error));
  }

  /** A template comes at any moment, so the fields stay under the person's hands and only take its values. */
  private takeTemplate(): void {
    // First of all, because `fieldValue` reads from the plan, which has to know the new template
    // by then.
    this.replan();
    for (const [key, control] of this.controls) {
      // Input that could not be taken is known only through its error, so that has to be asked as
      // well. With a template that says 2, an untouched field shows 2 and one with a typed 4 keeps
      // its 4.
      if (!this.edits.has(key) && !this.errors.has(key)) control.update(this.fieldValue(key));
    }
  }

  private makePlan(): NewNotePlan {
    const { options, template } = this;
    const { resolution } = template;
    // Undefined as long as neither the person nor the caller named a folder. The planner is then
    // free to settle it, although the field already shows a suggestion.
    const folder = this.isFolderChosen || options.defaultSubdir !== undefined ? this.folderPath() : undefined;
    // Parts without content are left out and not passed as undefined. A null template id alone
    // does not say why there is none, so `templateMode` is added when the person chose to have
    // none.
    return planNewNote({
      selectedType: this.type,
      resolvedType: this.resolved,
      noteTypeRegistry: this.registry,
      ...(options.propertyDefinitions && { propertyDefinitions: options.propertyDefinitions }),
      title: this.title.value.trim(),
      userEdits: Object.fromEntries(this.edits),
      templateId: template.id,
      // While it loads there is nothing to apply yet.
      templateResolution: template.isLoading ? { status: "none" } : resolution,
      ...(template.isChosen && template.id === null && { templateMode: "none" }),
      ...(options.queryDefaults && { queryDefaults: options.queryDefaults }),
      ...(options.confirmTypeMismatch && { confirmTypeMismatch: true }),
      ...(this.tags.length > 0 && { baseDefaults: { tags: this.tags } }),
      ...(folder !== undefined && { dialogFolder: folder }),
      generalNoteFolder: options.generalNoteFolder ?? ownValue(options.subdirDefaults, "note") ?? "",
      typeChain: this.typeChain(),
    });
  }

  /**
   * Tidies the text, so that “ a / /b/” becomes “a/b”. An empty field gives "", the vault root.
   */
  private folderPath(): string {
    return this.folder.value
      .split("/")
      .map((part) => part.trim())
      .filter(Boolean)
      .join("/");
  }

  private commitControls(): void {
    this.tagControl.commit();
    // Goes over a copy, so that a change to the map during a commit does not disturb the loop.
    for (const control of [...this.controls.values()]) control.commit();
  }

  private drawFields(): void {
    // Errors belong to the controls that go away now. `edits` stays, so a value comes back when a
    // later type has the same key.
    this.errors.clear();
    for (const control of this.controls.values()) control.destroy();
    this.controls.clear();
    this.fieldRows.replaceChildren();
    // Definitions given by the caller win over those of the registry.
    const definitions = this.options.propertyDefinitions ?? this.registry.getPropertyDefinitions();
    const context = { noteTypeRegistry: this.registry, propertyDefinitions: definitions };
    const schemas = collectPropertyFieldSchemas(context, this.type, this.resolved);
    for (const { key } of this.resolved.createFields) {
      const field = schemas.get(key);
      // A field that nobody could fill in is left out: one without a schema, a read-only one, or
      // one whose value is derived.
      if (!field || field.readOnly || isDerivedPropertyDefinition(valueNamed(definitions, key))) continue;
      const label = field.label || key;
      const cell = buildElement("div", { class: "quick-note-custom-field-control" });
      const row = createRow(label, cell, "quick-note-custom-field");
      row.dataset["propertyKey"] = key;
      this.fieldRows.append(row);
      const control = createPropertyControlAdapter(
        cell,
        field,
        this.fieldValue(key),
        (_, value) => {
          if (this.shell.isClosed()) return;
          // An emptied field is kept as "" and so remains an edit. Without an entry, the next
          // template would write its value into it.
          this.edits.set(key, value ?? "");
          this.errors.delete(key);
          this.replan();
        },
        {
          vault: this.options.vault ?? null,
          renderer: "creation",
          ariaLabel: label,
          // Enter takes the value, and another one makes the note.
          onCommit: () => this.title.focus(),
          onError: (error) => {
            // An error does not touch `edits`, so the last value that was taken is still there.
            // Until the error goes, the note cannot be made.
            if (error) this.errors.set(key, error);
            else this.errors.delete(key);
            this.showStatus();
          },
        },
      );
      this.controls.set(key, control);
    }
    const count = this.controls.size;
    this.fieldSection.element.hidden = count === 0;
    this.fieldSection.setLabel(`${this.lookOf(this.type).label} fields`);
    this.showStatus();
  }

  private fieldValue(key: string): unknown {
    // The plan was given the edits, the template and the defaults, so its value is used as it is.
    // Without a plan, an edit comes before the value from the list.
    if (this.plan) return this.plan.fields[key];
    return this.edits.has(key) ? this.edits.get(key) : ownValue(this.options.queryDefaults?.values, key);
  }

  private problems(): readonly string[] {
    const faults = (this.plan?.diagnostics ?? []).filter(({ severity }) => severity === "error");
    // The set shows a message once, even if the plan and a field both report it.
    return [...new Set([...faults, ...this.errors.values()].map(({ message }) => message))];
  }

  private showStatus(): void {
    // A built-in type does not wait for its template here, since its result carries the template's
    // id and no text.
    const isWaiting = this.template.isLoading && this.resolved.custom;
    const messages = [...(isWaiting ? ["Loading template…"] : []), ...this.problems()];
    this.status.textContent = messages.join(" ");
    this.status.hidden = messages.length === 0;
    // Any message bars the button, and `finish` relies on this flag too. Enter in the title still
    // gets as far as `create`, which waits for the template, so it also works during “Loading
    // template…”.
    this.confirm.disabled = messages.length > 0;
  }

  // The end

  private takeKey(event: KeyboardEvent): boolean {
    // The order decides who gets a key: an open list of folders or tags comes first, then the date
    // menu, and making the note last. True means that the key was dealt with here.
    const { key, target } = event;
    const inTitle = target === this.title;
    if (target === this.folder && this.folderPicker?.handleKeyDown(event)) return true;
    // The list of tags under its field takes these keys itself.
    const list = this.tagRow.querySelector(".typeahead-results:not([hidden])");
    // These two keys are claimed but not stopped, so that the list still receives them.
    if (list && this.tagRow.contains(target as Node)) return key === "Escape" || key === "Enter";
    // The first Escape closes only the date menu. With no menu to close, the key goes on and false
    // is returned.
    if (key === "Escape" && this.dateMenu.dismiss()) return stop(event);
    if (inTitle && key === "ArrowDown" && this.dateMenu.enter()) return stop(event);
    if (!inTitle || event.shiftKey || (key !== "Enter" && key !== "Tab")) return false;
    // A date may simply be a part of the title: Enter makes the note, unless somebody moved into the menu.
    if ((key === "Tab" || this.dateMenu.isEntered()) && this.dateMenu.accept()) {
      // Taking a date changes the title, so it counts as the person's own from now on.
      this.isTitleEdited = true;
      this.replan();
      return stop(event);
    }
    // Tab leads on to the other fields.
    if (key === "Tab") return false;
    void this.create();
    return stop(event);
  }

  private async create(): Promise<void> {
    // The template may take a while, and a second Enter in that time must not start another round.
    if (this.shell.isClosed() || this.isCreating) return;
    this.isCreating = true;
    // What follows the Enter is no part of the title, however long the template takes.
    this.handOverTyping = keepTyping();
    try {
      // Typed values have to be in `edits` and `tags` before the template is awaited and the last
      // plan is made.
      this.commitControls();
      // The template may have been read for an earlier title. Only a planned note carries its
      // text, so other types need not wait.
      if (this.resolved.custom) await this.template.followTitle();
      this.finish();
    } finally {
      // `finish` may refuse and leave the dialog open, for example without a title. A new try must
      // then be possible, and the keyboard has to be given back.
      this.isCreating = false;
      this.handOverTyping(true);
    }
  }

  private finish(): void {
    // The dialog may have been cancelled while the template was awaited, and its promise is then
    // settled already.
    if (this.shell.isClosed()) return;
    // Brings the plan and `confirm.disabled` up to date with the committed values and the
    // template, before either is read below.
    this.replan();
    const title = this.title.value.trim();
    if (this.confirm.disabled) return;
    if (title === "") {
      this.title.focus();
      return;
    }
    if (!this.details.reportValidity(this.type)) return;
    // Read before `end` destroys the controls.
    const result = this.resultFor(title);
    this.shell.close();
    this.end(result);
  }

  private resultFor(title: string): QuickNoteResult {
    const { plan, type } = this;
    // Edits made under an earlier type are left out if the present one has no such field, and so
    // are emptied ones. A 0 or a false is kept, as only "", null and undefined count as empty.
    const filled = [...this.edits].filter(
      ([key, value]) => this.controls.has(key) && value !== "" && value !== null && value !== undefined,
    );
    // Keys that do not apply are missing from the result, such as `isPrivate` when it was not
    // offered. With a plan, the folder and the fields come from it. The details of the type are
    // spread last and so win over a key of the same name.
    return {
      title,
      type,
      subdir: plan ? plan.folder : this.folderPath(),
      templateId: WITHOUT_TEMPLATE.has(type) ? null : this.template.id,
      insertLink: this.options.showInsertLinkOption === true && this.insertLink.checked,
      ...(!this.privacyRow.hidden && { isPrivate: this.privacy.checked }),
      ...(this.tags.length > 0 && { tags: this.tags }),
      ...(plan && {
        creationDraft: plan,
        values: plan.values,
        fields: plan.fields,
        editedKeys: plan.editedKeys,
        provenance: plan.provenance,
        body: plan.body,
        cursorOffset: plan.cursorOffset,
        templateStatus: plan.templateStatus,
      }),
      ...(!plan && filled.length > 0 && { extraFields: Object.fromEntries(filled) }),
      ...this.details.read(type),
    };
  }

  /**
   * The one way out, for a made note as well as for a dismissed dialog. The controls are freed
   * before the caller goes on.
   */
  private end(result: QuickNoteResult | null): void {
    this.folderPicker?.destroy();
    this.tagControl.destroy();
    for (const control of this.controls.values()) control.destroy();
    this.resolve(result);
  }
}

/**
 * Keeps the browser and the handlers further along from acting on the key. The result is true, so
 * that callers can stop and return in one step.
 */
function stop(event: KeyboardEvent): true {
  event.preventDefault();
  event.stopPropagation();
  return true;
}
