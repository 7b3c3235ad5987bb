/*
 * Builds the settings section that lists the properties of one note type, one row each, with a
 * button that adds another. Rows are drawn from the draft, the resolved type and the snapshot as
 * they are at the call. No control alters these: each hands `change` an updater that works on the
 * draft of that later moment, so edits made since the drawing are kept. Adding is asynchronous:
 * its promise goes to `waitFor` at the click, and the draft gets the new key only after the
 * definition has been stored and the registry has settled.
 */
import { failureMessage } from "../../../shared/error-message";
import { propertyConfigPanel } from "../../../ui/editor/properties/config/property-config-panel";
import { buildElement } from "../../../ui/kit/build-element";
import { createButton, createIconButton } from "../../../ui/kit/controls";
import { openWhenLoaded } from "../../../ui/kit/keep-typing";
import { createNumberInput, numberIn } from "../../../ui/kit/number-input";
import { createSettingsSection, createSettingsSelect } from "../../../ui/kit/settings/controls";
import { showToast } from "../../../ui/kit/toast";
import { FIELD_KINDS } from "../../../ui/note/properties/field-kinds";
import { propertyKindOf } from "../../../ui/note/properties/kinds";
import { getPropertyDefinitionStore } from "../../../ui/note/properties/services";
import { BUILTIN_PROPERTY_FIELDS } from "../../../ui/note/types/builtins";
import type {
  NoteTypePropertyEntry,
  NoteTypeRegistrySnapshot,
  ResolvedNoteType,
  TypePropertyEntry,
} from "../../../ui/note/types/note-type";
import { getNoteTypeRegistry } from "../../../ui/note/types/shared-registry";
import type { VaultDataLayer } from "../../../ui/vault/data-layer/vault-data-layer";
import { labelOfProperty } from "./catalogue";
import { moveDraftProperty, type NoteTypeDraft, type PropertyPatch, patchDraftProperty } from "./draft";

/**
 * Shown when neither the type nor its inherited entry sets a limit. It reaches the draft only if
 * somebody enters it.
 */
const USUAL_LINES = 4;
/**
 * Bounds the input and is checked again when a number is entered.
 */
const MOST_LINES = 20;
const LONGEST_LABEL = 60;
/** They belong to every note, or to the application. */
const NEVER_OFFERED: readonly string[] = ["id", "title", "type", "created", "updated", "tags", "private"];

export interface TypePropertiesPorts {
  readonly vault: VaultDataLayer | null;
  readonly draft: NoteTypeDraft;
  readonly resolved: ResolvedNoteType;
  readonly snapshot: NoteTypeRegistrySnapshot;
  /** From the draft as it is by then: texts are typed into it without a new drawing. */
  change(update: (draft: NoteTypeDraft) => NoteTypeDraft): void;
  /** A property that is being defined. The type is only saved with it; false when that failed. */
  waitFor(adding: Promise<boolean>): void;
}

/** Which properties notes of a type carry, and how each shows in their header. */
export function createPropertiesSection({
  vault,
  draft,
  resolved,
  snapshot,
  change,
  waitFor,
}: TypePropertiesPorts): HTMLElement {
  // An entry counts as inherited when it comes from a type of another name than the resolved one.
  const inherited = resolved.properties.filter(({ from }) => from !== resolved.name);
  const inheritedKeys = new Set(inherited.map(({ key }) => key));
  // The draft may hold an entry for an inherited or fixed key, which then only carries options for
  // that row. With `status` inherited and `status` and `due` in the draft, only `due` is local, so
  // `status` isn't listed a second time.
  const local = draft.properties.filter(({ key }) => !inheritedKeys.has(key) && !draft.fixedProperties.includes(key));
  const localKeys = local.map(({ key }) => key);
  // The keys of inherited properties are those of this drawing, while the draft that is patched is
  // the current one.
  const patch = (key: string, options: PropertyPatch) =>
    change((now) => patchDraftProperty(now, key, options, inheritedKeys));

  // Only the last group, the local ones, can be moved, removed or asked for at creation. The
  // others offer just their header options.
  const rows = [
    ...draft.fixedProperties.map((key) => createRow(key, "Belongs to the type", null)),
    ...inherited.map((entry) => createRow(entry.key, `From ${labelOfType(entry)}`, entry)),
    ...local.map(({ key }) => createRow(key, "", null)),
  ];
  const add = createButton({
    label: "Add property…",
    icon: "add",
    small: true,
    // The promise is handed over before the panel is answered, so whoever saves the type can wait
    // for the outcome.
    onClick: () => waitFor(addDraftProperty()),
  });
  return createSettingsSection(
    "Properties",
    ...(rows.length > 0
      ? rows
      : [
          buildElement("p", {
            class: "settings-hint",
            text: "Notes of this type have no properties of their own yet.",
          }),
        ]),
    buildElement("div", null, add),
  );

  function labelOfType({ from }: NoteTypePropertyEntry): string {
    // An empty label falls back to the name of the type too, which `??` would not do.
    return snapshot.definitions[from]?.label || from;
  }

  function createRow(key: string, origin: string, inheritedEntry: NoteTypePropertyEntry | null): HTMLElement {
    // A fixed or inherited property without an entry in the draft gets a bare one, so all its
    // options read as undefined, which means default.
    const own = draft.properties.find((entry) => entry.key === key) ?? { key };
    const label = labelOfProperty(key, snapshot);
    const isLocal = localKeys.includes(key);
    // The display controls at the end need a header value of exactly true. The own value goes
    // before the inherited one: an own false leaves them out although the inherited one is true,
    // and so do two undefined ones.
    const row = buildElement(
      "div",
      { class: "type-property", "data-key": key },
      isLocal && createGrip(key, label),
      buildElement(
        "span",
        { class: "type-property-name" },
        label,
        origin && buildElement("span", { class: "settings-label-desc", text: origin }),
      ),
      isLocal && createAskBox(own, label),
      createVisibility(own, label),
      isLocal &&
        createIconButton({
          label: `Remove ${label}`,
          icon: "close",
          // Takes the key out of the draft only; the stored definition of the property is not
          // touched here.
          onClick: () => change((now) => ({ ...now, properties: now.properties.filter((entry) => entry.key !== key) })),
        }),
      (own.header ?? inheritedEntry?.header) === true && createDisplayControls(own, label, inheritedEntry),
    );
    if (isLocal) {
      // Browsers refuse a drop on an element unless its dragover is cancelled.
      row.addEventListener("dragover", (event) => event.preventDefault());
      row.addEventListener("drop", (event) => {
        event.preventDefault();
        const dragged = event.dataTransfer?.getData("text/plain");
        if (dragged) change((now) => moveDraftProperty(now, localKeys, dragged, key));
      });
    }
    return row;
  }

  function createGrip(key: string, label: string): HTMLElement {
    return buildElement("button", {
      type: "button",
      class: "settings-chip-grip kit-glyph",
      draggable: "true",
      "aria-label": `Move ${label}: arrow up or down`,
      "data-type-field": `move-${key}`,
      text: "⋮⋮",
      // The drop handler of the target row reads this key back to learn which property is moved.
      onDragstart: (event) => event.dataTransfer?.setData("text/plain", key),
      onKeydown: (event) => {
        const step = event.key === "ArrowUp" ? -1 : event.key === "ArrowDown" ? 1 : 0;
        // With keys a, b, c, arrow down on b gives index 2, so c is the target. Arrow up on a
        // gives index -1, which is undefined, and nothing moves. Other keys have step 0 and would
        // find the row itself, hence the separate check for it.
        const target = localKeys[localKeys.indexOf(key) + step];
        if (step === 0 || target === undefined) return;
        // Comes after the check, so that an arrow at either end and all other keys keep their
        // usual effect.
        event.preventDefault();
        change((now) => moveDraftProperty(now, localKeys, key, target));
      },
    });
  }

  function createAskBox({ key, create }: TypePropertyEntry, label: string): HTMLElement {
    const input = buildElement("input", {
      type: "checkbox",
      "data-type-field": `create-${key}`,
      "aria-label": `Ask for ${label} when a note is created`,
      // Unticked is kept as undefined, not as false, so the option counts as not set.
      onChange: () => patch(key, { create: input.checked || undefined }),
    });
    input.checked = create === true;
    return buildElement(
      "label",
      { class: "kit-check" },
      input,
      buildElement("span", { text: "Ask when creating a note" }),
    );
  }

  function createVisibility({ key, header }: TypePropertyEntry, label: string): HTMLElement {
    // Three choices stand for an optional boolean: undefined is "default", true is "show" and
    // false is "hide". The callback maps them back the same way.
    const select = createSettingsSelect(
      [
        { value: "default", label: "Header: default" },
        { value: "show", label: "Show" },
        { value: "hide", label: "Hide" },
      ],
      header === undefined ? "default" : header ? "show" : "hide",
      (value) => patch(key, { header: value === "default" ? undefined : value === "show" }),
    );
    select.setAttribute("aria-label", `Note header for ${label}`);
    select.dataset.typeField = `header-${key}`;
    return select;
  }

  function createDisplayControls(
    own: TypePropertyEntry,
    label: string,
    inheritedEntry: NoteTypePropertyEntry | null,
  ): HTMLElement {
    const { key } = own;
    const text = buildElement("input", {
      type: "text",
      class: "kit-input",
      maxlength: LONGEST_LABEL,
      placeholder: label,
      "aria-label": `Header label for ${label}`,
      "data-type-field": `label-${key}`,
      // Spaces alone become undefined. The next drawing then fills in the inherited label, if
      // there is one, and otherwise leaves the placeholder to be seen.
      onChange: () => patch(key, { headerLabel: text.value.trim() || undefined }),
    });
    text.value = own.headerLabel ?? inheritedEntry?.headerLabel ?? "";
    const shows = own.headerShowLabel;
    // Values of a select are strings, so undefined, true and false travel as "", "true" and
    // "false".
    const showLabel = createSettingsSelect(
      [
        { value: "", label: "Default label" },
        { value: "true", label: "Show label" },
        { value: "false", label: "Hide label" },
      ],
      shows === undefined ? "" : String(shows),
      (value) => patch(key, { headerShowLabel: value === "" ? undefined : value === "true" }),
    );
    showLabel.setAttribute("aria-label", `Show header label for ${label}`);
    showLabel.dataset.typeField = `show-${key}`;
    const controls: HTMLElement[] = [text, showLabel];
    // The own-property check keeps a key such as "constructor" from finding a member of the
    // prototype.
    const definition = Object.hasOwn(snapshot.propertyDefinitions, key) ? snapshot.propertyDefinitions[key] : null;
    const display = own.headerDisplay ?? inheritedEntry?.headerDisplay ?? "chip";
    const { source, field } = propertyKindOf(definition);
    // Only text properties whose source is "notes" may choose between chip and block. A property
    // without a definition gets no choice.
    if (definition && source === "notes" && FIELD_KINDS[field].isText) {
      const select = createSettingsSelect(
        [
          { value: "chip", label: "Chip" },
          { value: "block", label: "Block" },
        ],
        display,
        (value) => patch(key, { headerDisplay: value as "chip" | "block" }),
      );
      select.setAttribute("aria-label", `Header display for ${label}`);
      select.dataset.typeField = `display-${key}`;
      controls.push(select);
      // The line limit has a meaning for blocks only, and whether it is there is settled when the
      // row is drawn.
      if (display === "block") controls.push(createLineLimit(own, label, inheritedEntry));
    }
    return buildElement("div", { class: "type-property-display" }, controls);
  }

  function createLineLimit(
    { key, headerMaxLines }: TypePropertyEntry,
    label: string,
    inheritedEntry: NoteTypePropertyEntry | null,
  ): HTMLElement {
    const input = createNumberInput(
      { value: headerMaxLines ?? inheritedEntry?.headerMaxLines ?? USUAL_LINES, min: 1, max: MOST_LINES },
      {
        class: "kit-input settings-input--narrow",
        "aria-label": `Header line limit for ${label}`,
        "data-type-field": `lines-${key}`,
        onChange: () => {
          // No number counts as 0, which fails the range check like any other misfit.
          const lines = numberIn(input) ?? 0;
          const isFit = Number.isInteger(lines) && lines >= 1 && lines <= MOST_LINES;
          // With 12 the limit is stored; 0, 21 or 2.5 clear the own limit, so the inherited one or
          // the usual 4 applies at the next drawing.
          patch(key, { headerMaxLines: isFit ? lines : undefined });
        },
      },
    );
    return buildElement("span", { class: "settings-with-unit" }, input, "lines");
  }

  async function addDraftProperty(): Promise<boolean> {
    // Whatever fails below, a missing vault included, ends as a toast and false. The caller gets
    // no rejection from these steps.
    try {
      if (!vault) throw new Error("No vault is open.");
      const store = getPropertyDefinitionStore();
      const taken = new Set([...draft.properties.map(({ key }) => key), ...draft.fixedProperties, ...NEVER_OFFERED]);
      // Leaves out built-in fields that are read-only, hidden or already taken; the rest are
      // offered in the panel.
      const builtins = Object.entries(BUILTIN_PROPERTY_FIELDS).flatMap(([key, def]) =>
        def.readOnly || def.hidden || taken.has(key) ? [] : [{ key, def }],
      );
      const chosen = await openWhenLoaded(store.loadDefs(), () =>
        propertyConfigPanel(vault)(taken, { initialName: "", builtins }),
      );
      // Closing the panel without a choice is no failure, so whoever waits may go on.
      if (!chosen) return true;
      // A built-in field needs no stored definition. For others this comes first: if it fails, the
      // draft never names a property that nobody has defined.
      if (!chosen.builtin) await store.savePropertyDefinition(chosen.name, chosen.def);
      await chosen.afterStoring?.();
      // A type is only stored with properties that are known.
      await getNoteTypeRegistry().settle();
      // Appends to the current draft, since it may have changed while the panel was open.
      change((now) => ({ ...now, properties: [...now.properties, { key: chosen.name }] }));
      return true;
    } catch (error) {
      showToast({ message: failureMessage("The property could not be added.", error) });
      return false;
    }
  }
}
