/*
 * Lists the properties of the vault and lets people register, edit, rename and delete them.
 * `reload` reads the usage, drops selections that no longer apply and calls `render`, which
 * filters the result into rows for a virtual list. Changes in notes or note types mark the data as
 * stale and lead to a delayed reload if the tab is in view, or else to one when somebody comes
 * back. Editing, renaming and deleting run through `work`, which reports failures and reloads
 * either way.
 */
import { countOf } from "../../shared/count-of";
import { failureMessage, messageOf } from "../../shared/error-message";
import { usualPropertyConfigPanel } from "../../ui/editor/pane/open-property-config";
import { editProperty } from "../../ui/editor/pane/property-flows";
import type { ImportRoutine } from "../../ui/import/routines/routine";
import { buildElement } from "../../ui/kit/build-element";
import { createButton, createIconButton } from "../../ui/kit/controls";
import { showConfirmDialog, showPromptDialog } from "../../ui/kit/dialogs";
import { isShown } from "../../ui/kit/focus";
import { joinTabStops } from "../../ui/kit/joined-stops";
import { openWhenLoaded } from "../../ui/kit/keep-typing";
import { openMenu } from "../../ui/kit/menu";
import { whenReleased } from "../../ui/kit/pressed";
import { createSettingsSelect } from "../../ui/kit/settings/controls";
import { showToast } from "../../ui/kit/toast";
import type { UnregisteredProperty } from "../../ui/note/properties/infer";
import { inferPropertyDefinition } from "../../ui/note/properties/infer";
import { FILLABLE_TYPES, PROPERTY_KINDS } from "../../ui/note/properties/kinds";
import { getPropertyDefinitionStore } from "../../ui/note/properties/services";
import { findTypeReferencesToProperty } from "../../ui/note/types/family";
import { getNoteTypeRegistry } from "../../ui/note/types/shared-registry";
import {
  propertyRenameProblem,
  renameProperty,
  routinesWithProperty,
} from "../../ui/note-actions/vault-renames/rename-property";
import { keptRenames } from "../../ui/note-actions/vault-renames/unfinished-renames";
import { foldText } from "../../ui/search/fold-text";
import { formulasWithProperty } from "../../ui/search/formulas/holders";
import { quoteQueryValue } from "../../ui/search/language/write";
import { type VirtualRow, VirtualRows } from "../../ui/shell/navigation-drawer/virtual-rows";
import type { StoredQuery } from "../../ui/vault/data-layer/operations/renames";
import type { VaultDataLayer } from "../../ui/vault/data-layer/vault-data-layer";
import type { VaultChange } from "../../ui/vault/index/changes";
import { fileChangesOf } from "../../ui/vault/index/file-changes";
import { createManagerFilter, showManager } from "./manager-controls";
import { type PropertyUsage, readPropertyUsage, type UsedProperty } from "./property-usage";
import type { MountedTab, SettingsPagePorts, SettingsTabContent } from "./tab";
import { describeRest, namesOf, withProgress } from "./work-progress";
import "./managers.css";

export const propertiesTab: SettingsTabContent = {
  failure: { title: "Properties unavailable", text: "The properties could not be read." },
  async mount(panel, page) {
    const manager = new PropertyManager(panel, page);
    await manager.reload();
    return manager;
  },
};

const TYPES = FILLABLE_TYPES.map((value) => ({ value, label: PROPERTY_KINDS[value].label }));

/** Many notes may change in a row. */
const RELOAD_MS = 500;

/**
 * `shape` tells the three kinds apart, and with it which cells `updateRow` draws. Selection is
 * part of the unregistered row, so a change of it reaches the list as new row data.
 */
type Row = VirtualRow &
  (
    | { readonly shape: "heading"; readonly text: string; readonly note: string }
    | { readonly shape: "unregistered"; readonly found: UnregisteredProperty; readonly isSelected: boolean }
    | { readonly shape: "registered"; readonly property: UsedProperty }
  );

/**
 * Stands in until the first reload is done, so that `render` can already run if somebody types
 * into the filter.
 */
const NOTHING: PropertyUsage = { registered: [], unregistered: [] };

/** Each word that somebody writes changes the time of its note. */
function touchesProperties({ kind, changedKeys }: VaultChange): boolean {
  // A change of `["updated"]` alone is ignored, while `["updated", "author"]` counts. An update
  // that doesn't tell its keys counts, too, as it may have touched any property.
  return kind !== "updated" || (changedKeys?.some((key) => key !== "updated") ?? true);
}

/** The properties of the vault: those with a definition, and those that notes hold without one. */
class PropertyManager implements MountedTab {
  private readonly filter = createManagerFilter("properties", () => this.render());
  private readonly selectAll = buildElement("input", {
    type: "checkbox",
    // Covers every unregistered property, also those that the filter hides; `render` measures the
    // state of this box by the same total.
    onChange: () => {
      this.selected = new Set(this.selectAll.checked ? this.usage.unregistered.map(({ key }) => key) : []);
      this.render();
    },
  });
  private readonly register = createButton({ label: "Register selected", onClick: () => void this.registerSelected() });
  private readonly unregisteredTools = buildElement(
    "div",
    { class: "settings-manager-tools settings-manager-register", hidden: true },
    buildElement(
      "label",
      { class: "kit-check" },
      this.selectAll,
      buildElement("span", { text: "Select all of these" }),
    ),
    this.register,
  );
  private readonly status = buildElement("p", { class: "settings-manager-status", role: "status" });
  private readonly list = buildElement("div", {
    class: "settings-manager-list",
    role: "list",
    "aria-label": "Properties",
  });
  private readonly virtual: VirtualRows<Row>;
  /**
   * The row that an element showed last, by which `updateRow` decides whether it can keep the
   * cells. The weak map doesn't hold on to elements that the list has dropped.
   */
  private readonly rowOf = new WeakMap<HTMLElement, Row>();
  private usage = NOTHING;
  private selected = new Set<string>();
  /**
   * Types picked by hand, by property key. They live outside the rows, so a choice is still there
   * when its row is drawn again.
   */
  private readonly chosenTypes = new Map<string, string>();
  private isDestroyed = false;
  /** Notes or definitions changed since they were counted. */
  private isStale = false;
  private reloading: ReturnType<typeof setTimeout> | undefined;
  private readonly stopFollowing: readonly (() => void)[];
  private readonly data: VaultDataLayer;

  constructor(
    panel: HTMLElement,
    private readonly page: SettingsPagePorts,
  ) {
    // Thrown before anything is drawn or subscribed to, so there is nothing to clean up.
    if (!page.data) throw new Error("No vault is open.");
    this.data = page.data;
    showManager(
      panel,
      {
        title: "Properties",
        hint: "What your notes can tell of themselves, such as a date or an author, and how it is shown. Click a property to find the notes that have it.",
        tools: [
          this.filter,
          createIconButton({ label: "Refresh property data", icon: "refresh", onClick: () => void this.reload() }),
        ],
      },
      this.unregisteredTools,
      this.status,
      this.list,
    );
    joinTabStops(this.list, "button, input, select");
    this.virtual = new VirtualRows<Row>({
      container: this.list,
      createRow: (row) => this.createRow(row),
      updateRow: (element, row) => this.updateRow(element, row),
    });
    this.status.textContent = "Loading properties…";
    // `emitCurrent: false` leaves out the first call, as the tab loads its data by itself right
    // after this constructor.
    this.stopFollowing = [
      getNoteTypeRegistry().subscribe(() => this.changed(), { emitCurrent: false }),
      page.data.onVaultChange((event) => {
        // A full reset counts without a look at single files.
        if (event.fullReset || fileChangesOf(event).some(touchesProperties)) this.changed();
      }),
    ];
  }

  /** Somebody comes back to the tab. */
  navigate(): void {
    // Makes up for changes that came while the list was out of sight, and costs nothing if there
    // were none.
    if (this.isStale) void this.reload();
  }

  private changed(): void {
    this.isStale = true;
    // Each change starts the wait anew: with changes at 0, 300 and 600 ms there is one reload, at
    // about 1100 ms.
    clearTimeout(this.reloading);
    this.reloading = setTimeout(async () => {
      await whenReleased(this.list);
      // Asked again after the wait, since another reload may have cleared the mark meanwhile. If
      // the list isn't shown, the mark stays for `navigate`.
      if (this.isStale && isShown(this.list.parentElement!)) void this.reload();
    }, RELOAD_MS);
  }

  destroy(): void {
    // Clearing the timer can't stop a reload that is already reading, so that one finds this flag
    // after its wait and leaves the disposed list alone.
    this.isDestroyed = true;
    clearTimeout(this.reloading);
    for (const stop of this.stopFollowing) stop();
    this.virtual.dispose();
  }

  async reload(): Promise<void> {
    // Cleared before the reading starts. A change that arrives during it sets the mark again, and
    // would be lost if this came afterwards.
    this.isStale = false;
    const usage = await readPropertyUsage(this.data);
    if (this.isDestroyed) return;
    this.usage = usage;
    const known = new Set(usage.unregistered.map(({ key }) => key));
    // A selected property may have been registered or have vanished from the notes since. Keeping
    // its key would make the count on the button too high.
    this.selected = new Set([...this.selected].filter((key) => known.has(key)));
    this.render();
  }

  private render(): void {
    // Both sides of the comparison are folded, so the filter doesn't depend on how either is
    // written. An empty filter lets everything through.
    const filter = foldText(this.filter.value.trim());
    const { registered, unregistered } = this.usage;
    const found = unregistered
      .filter(({ key }) => foldText(key).includes(filter))
      .map((property): Row => {
        const isSelected = this.selected.has(property.key);
        // The prefix gives the row a key other than that of a registered property with the same
        // name.
        return { key: `new:${property.key}`, shape: "unregistered", found: property, isSelected };
      });
    // Built-in properties come last, because false becomes 0 and true becomes 1; within both
    // groups the key decides. The sort works on the array that `filter` made, so `usage` keeps its
    // order.
    const known = registered
      .filter(({ key, label }) => foldText(key).includes(filter) || foldText(label).includes(filter))
      .sort((a, b) => Number(a.isBuiltin) - Number(b.isBuiltin) || a.key.localeCompare(b.key))
      .map((property): Row => ({ key: property.key, shape: "registered", property }));
    const heading = (text: string, note: string): Row => ({ key: `heading:${text}`, shape: "heading", text, note });
    // A heading is added only along with rows of its own, so a filter that empties a group takes
    // its heading away, too.
    this.virtual.setRows([
      ...(found.length > 0
        ? [heading("Unregistered properties", "Found in notes, without a definition"), ...found]
        : []),
      ...(known.length > 0 ? [heading("Registered properties", ""), ...known] : []),
    ]);
    const isEmpty = found.length + known.length === 0;
    this.list.hidden = isEmpty;
    this.status.textContent = !isEmpty ? "" : filter ? "No properties match the filter." : "No properties found.";
    const count = this.selected.size;
    this.unregisteredTools.hidden = unregistered.length === 0;
    // Of three unregistered properties, none selected leaves the box empty, two make it
    // indeterminate and three check it. `count > 0` keeps it unchecked when there are none at all.
    this.selectAll.checked = count > 0 && count === unregistered.length;
    this.selectAll.indeterminate = count > 0 && count < unregistered.length;
    this.register.disabled = count === 0;
    this.register.querySelector("span")!.textContent =
      count === 0 ? "Register selected" : `Register selected (${count})`;
  }

  private createRow(row: Row): HTMLElement {
    const element = buildElement("div", { class: "settings-manager-row", role: "listitem" });
    if (row.shape === "heading") element.classList.add("settings-manager-row--heading");
    this.updateRow(element, row);
    return element;
  }

  /** Few rows are in view, and each is drawn anew. */
  private updateRow(element: HTMLElement, row: Row): void {
    // Read before the map is overwritten on the next line, since the old row is needed for the
    // comparison below.
    const before = this.rowOf.get(element);
    this.rowOf.set(element, row);
    if (row.shape === "heading") {
      element.replaceChildren(buildElement("strong", { text: row.text }), buildElement("span", { text: row.note }));
    } else if (row.shape === "registered") element.replaceChildren(...this.registeredCells(row.property));
    else if (before?.shape === "unregistered" && before.found === row.found) {
      // As long as `found` is the same object, only the tick can differ. Keeping the cells leaves
      // focus in the checkbox or type list that somebody is using, although each tick calls
      // `render`.
      element.querySelector("input")!.checked = row.isSelected;
    } else element.replaceChildren(...this.unregisteredCells(row.found, row.isSelected));
  }

  private unregisteredCells({ key, count, suggestedType }: UnregisteredProperty, isSelected: boolean): HTMLElement[] {
    const check = buildElement("input", {
      type: "checkbox",
      "aria-label": `Select ${key}`,
      onChange: () => {
        if (check.checked) this.selected.add(key);
        else this.selected.delete(key);
        // Drawing again brings the button's count and the “select all” box in line with the new
        // selection.
        this.render();
      },
    });
    check.checked = isSelected;
    // A type picked earlier goes before the suggested one. The choice is only noted here and takes
    // effect on registration.
    const type = createSettingsSelect(TYPES, this.chosenTypes.get(key) ?? suggestedType, (value) =>
      this.chosenTypes.set(key, value),
    );
    type.setAttribute("aria-label", `Property type for ${key}`);
    return [
      check,
      this.createName(key, key),
      type,
      createCount(count),
      buildElement("span", { class: "settings-manager-action" }),
    ];
  }

  private registeredCells(property: UsedProperty): HTMLElement[] {
    const { key, label, type, isBuiltin, canConfigure, count } = property;
    // A label that differs from the key is followed by it: “Due date” for `due` becomes “Due date
    // (due)”.
    const name = label === key ? key : `${label} (${key})`;
    const more = createIconButton({
      label: `Actions for ${label}`,
      icon: "more",
      onClick: () => this.openActions(property, more),
      attributes: { "aria-haspopup": "menu" },
    });
    const configure = createButton({
      label: "Configure",
      small: true,
      kind: "quiet",
      onClick: () => void this.edit(key),
      attributes: { "aria-label": `Configure ${label}` },
    });
    // Built-in properties offer “Configure” at most, and that only if they can be configured. The
    // others get the menu, which can also rename and delete.
    return [
      this.createName(key, name),
      buildElement("span", {
        class: "settings-manager-type",
        text: isBuiltin ? "Built-in" : type,
        title: isBuiltin ? "Its kind can't be changed" : undefined,
      }),
      createCount(count),
      buildElement("span", { class: "settings-manager-action" }, isBuiltin ? canConfigure && configure : more),
    ];
  }

  private createName(key: string, text: string): HTMLElement {
    // The key is quoted for the query language, so that one with a space, say, still reads as a
    // single value.
    const search = () => this.page.ctx.navigate("search", { searchQuery: `has:${quoteQueryValue(key)}` });
    return buildElement("button", { type: "button", class: "settings-manager-name", text, onClick: search });
  }

  private openActions(property: UsedProperty, anchor: HTMLElement): void {
    openMenu({
      anchor,
      align: "end",
      label: property.label,
      entries: [
        { label: "Edit", icon: "edit", onSelect: () => void this.edit(property.key) },
        { label: "Rename", icon: "tag", onSelect: () => void this.rename(property) },
        "separator",
        { label: "Delete", icon: "delete", danger: true, onSelect: () => void this.delete(property) },
      ],
    });
  }

  private async edit(key: string): Promise<void> {
    await this.work(() => editProperty(key, usualPropertyConfigPanel(this.data)));
  }

  private async rename({ key, count }: UsedProperty): Promise<void> {
    const { data } = this;
    const store = getPropertyDefinitionStore();
    // Maps old names to the new names of renames that didn't finish. The same map offers the
    // default name, takes part in the validation and goes on to `renameProperty`.
    const unfinished = keptRenames(localStorage);
    const references = countReferences(key);
    const rest =
      references === 0
        ? ""
        : references === 1
          ? " One type has it, too, and keeps the old name: change it there."
          : ` ${references} types have it, too, and keep the old name: change it there.`;
    // Names the formulas that a rename leaves as they are, from property definitions as well as
    // stored queries, so that the dialog can warn about them.
    const inFormulas = (queries: readonly StoredQuery[]) => {
      const holders = formulasWithProperty(store.getPropertyDefinitionsSnapshot(), queries, key);
      return holders.length > 0
        ? ` ${namesOf(holders)} will go on reading “${key}”, and find nothing, until you change that there.`
        : "";
    };
    // A list that can't be read counts as empty: the dialog then lacks its warning, but the rename
    // itself stays possible.
    const affected = Promise.all([data.listSearchQueries().catch(() => []), data.listImportRoutines().catch(() => [])]);
    const typed = await openWhenLoaded(affected, ([queries, routines]) =>
      showPromptDialog({
        heading: `Rename property "${key}"`,
        message: `This will update ${countOf(count, "note")}.${rest}${inFormulas(queries)}${inRoutines(routines, key)}`,
        // A rename that was stopped goes on where it was.
        defaultValue: unfinished.get(key) ?? key,
        confirmText: "Rename",
        validate: (text) => propertyRenameProblem(data, store, { from: key, to: text.trim() }, unfinished),
      }),
    );
    // Trimmed as in the validation, so the name that was checked is the one used. A cancelled
    // dialog ends up empty and stops below, as does an unchanged name.
    const to = typed?.trim() ?? "";
    if (to === "" || to === key) return;
    await this.work(async () => {
      const result = await withProgress(`Renaming “${key}” to “${to}”`, (options) =>
        renameProperty(data, store, { from: key, to }, { ...options, unfinished }),
      );
      const { conflicts } = result;
      // Two conflicts give “2 notes have both properties. ”. The space at the end joins it to the
      // next sentence, and `trim` removes it where none follows.
      const both = conflicts > 0 ? `${conflicts} ${conflicts === 1 ? "note has" : "notes have"} both properties. ` : "";
      const stopped =
        result.stoppedRoutines.length > 0
          ? `${namesOf(result.stoppedRoutines)} could not follow: choose the property there again. `
          : "";
      const left = result.isComplete ? "" : ` Searches go on asking for “${key}”, too.`;
      const message = (both + stopped + (describeRest(result, data) ?? "")).trim() + left;
      // Without conflicts, stopped routines or anything left over the message is empty, and a
      // complete rename passes without a toast.
      if (message) showToast({ message, duration: 15_000 });
    });
  }

  private async delete({ key, count }: UsedProperty): Promise<void> {
    // Counted for the warning alone: types that list the property don't keep it from being
    // deleted, and only its definition is handed to the store for that.
    const references = countReferences(key);
    const values =
      count > 0
        ? `It goes from this list. ${countOf(count, "note")} ${count === 1 ? "keeps its value" : "keep their values"}.`
        : "This unused property definition will be removed.";
    const rest =
      references === 0
        ? ""
        : ` ${references === 1 ? "One type still lists it, and shows" : `${references} types still list it, and show`} a problem until you take it out there.`;
    const isSure = await showConfirmDialog({
      heading: `Delete property "${key}"`,
      message: values + rest,
      confirmText: "Delete",
      danger: true,
    });
    if (isSure) await this.work(() => getPropertyDefinitionStore().deletePropertyDefinition(key));
  }

  private async registerSelected(): Promise<void> {
    // Prevents a second registration during the first. After success the reload draws the button
    // by the emptied selection; after a failure it is enabled by hand.
    this.register.disabled = true;
    const chosen = this.usage.unregistered.filter(({ key }) => this.selected.has(key));
    // Pairs of key and definition, turned into one object below so that the store gets them in a
    // single call. The definition is inferred from the values found in notes and the type in
    // force.
    const definitions = chosen.map(({ key, values, suggestedType }) => [
      key,
      inferPropertyDefinition(key, values, this.chosenTypes.get(key) ?? suggestedType),
    ]);
    try {
      const added = await getPropertyDefinitionStore().registerPropertyDefinitions(Object.fromEntries(definitions));
      // Emptied only after the store has accepted the definitions, so a failed registration keeps
      // the selection and the chosen types for another try.
      this.selected.clear();
      this.chosenTypes.clear();
      // Counts what the store says it added, which need not be as many as were selected.
      showToast({ message: `${countOf(added.length, "property", "properties")} set up.` });
      await this.reload();
    } catch (error) {
      showToast({ message: failureMessage("The selected properties could not be registered.", error) });
      this.register.disabled = false;
    }
  }

  private async work(change: () => Promise<unknown>): Promise<void> {
    try {
      await change();
    } catch (error) {
      showToast({ message: `The property could not be changed: ${messageOf(error)}` });
    }
    // Runs after a failure, too, since a change may have stopped halfway and the list should show
    // what is there now. If reading fails as well, that is only logged, so callers don't have to
    // handle it.
    await this.reload().catch((error: unknown) => console.warn("[settings]", error));
  }
}

function countReferences(key: string): number {
  // Asks the registry at the time of the call, so the dialogs tell of the note types as they are
  // then.
  return findTypeReferencesToProperty(key, { definitions: getNoteTypeRegistry().getNoteTypes() }).length;
}

function createCount(count: number): HTMLElement {
  // The title writes the number out with its unit, “1 file” or “2 files”; both texts group digits
  // as the locale does.
  const title = `${count.toLocaleString()} ${count === 1 ? "file" : "files"}`;
  return buildElement("span", { class: "settings-manager-count", title, text: count.toLocaleString() });
}

/** What becomes of the imports that write the property. */
function inRoutines(routines: readonly ImportRoutine[], key: string): string {
  const following = routinesWithProperty(routines, key);
  if (following.length === 0) return "";
  // Routines that apply by themselves are named a second time, as the rename makes them wait for a
  // new permission. With two routines of which one has `autoApply`, both are said to follow and
  // that one is said to wait.
  const waiting = following.filter(({ automation }) => automation.autoApply);
  const names = `${following.length === 1 ? "The import" : "The imports"} ${namesOf(following.map(({ name }) => name))}`;
  const rest =
    waiting.length === 0
      ? ""
      : ` ${namesOf(waiting.map(({ name }) => name))} won’t run by ${waiting.length === 1 ? "itself" : "themselves"} again until you allow that anew.`;
  return ` ${names} will follow.${rest}`;
}
