/*
 * Carries out the commands on a search view as a whole and builds the two menus that offer them.
 * Changes to the list of views go out through applyConfigPatch, changes to the active view through
 * editActiveView; the present config is copied and never altered in place. Renaming and deleting
 * read the views again after their dialog, since they may have changed while it was open. The menu
 * entries call back into the same part, so a command behaves alike wherever it is started.
 */
import { messageOf } from "../../shared/error-message";
import { cloneJson } from "../../shared/json/values";
import { openWhenLoaded } from "../kit/keep-typing";
import { type MenuEntry, openMenu } from "../kit/menu";
import type { SearchViewDefinition } from "../records/search/search-config";
import { withSearchQuery } from "../search/query-columns";
import type { ManagementPart } from "./contract/parts";
import type { SearchView } from "./contract/view";
import { cardPropertiesOf, fieldKeyOf, isCardForm } from "./fields/available-fields";
import { loadedLayout, loadLayout, searchLayouts } from "./layouts";
import { typingPlaceOf } from "./typing-place";
import { withOption, withoutOption } from "./view-options";

/** What people do with views as a whole: make, name, arrange and keep them. */
export function createManagementPart(view: SearchView): ManagementPart {
  const definitionOf = (id: string) => view.config.views.find((definition) => definition.id === id);
  const addCopy = (source: SearchViewDefinition, changes: Partial<SearchViewDefinition>, at: number) => {
    // Cloned, so that the two views share no nested options or columns. The id comes last and
    // thereby wins over the one copied from the source.
    const copy = { ...cloneJson(source), ...changes, id: crypto.randomUUID() };
    // The copy and the id that makes it active go in one patch, so the active id doesn't point to
    // a view that isn't there yet.
    view.applyConfigPatch({ views: view.config.views.toSpliced(at, 0, copy), activeView: copy.id });
  };
  // Names the part before it is declared further down. That works because this runs only when a
  // menu is opened.
  const otherLayouts = () =>
    part
      .layouts()
      .filter(({ type }) => type !== view.active.type)
      .map(
        ({ type, title }): MenuEntry => ({ label: `Switch to ${title}`, onSelect: () => void part.switchLayout(type) }),
      );

  const part: ManagementPart = {
    newView() {
      // The new view starts from the active one, but without its "controls" option, so it doesn't
      // inherit hidden controls.
      const copy = withoutOption(view.active, "controls");
      addCopy(copy, { name: "New view" }, view.config.views.length);
    },
    async renameView(viewId) {
      const name = await view.dialogs.prompt({
        heading: "Rename view",
        defaultValue: definitionOf(viewId)?.name ?? "",
        placeholder: "View name",
        confirmText: "Rename",
      });
      // A cancelled dialog or a name of nothing but spaces leaves the old name.
      if (!name?.trim()) return;
      const views = view.config.views.map((one) => (one.id === viewId ? { ...one, name: name.trim() } : one));
      view.applyConfigPatch({ views });
    },
    duplicateView(viewId) {
      // An unknown id gives -1, where the array has no entry, so nothing is copied. With views A,
      // B and C, duplicating B gives A, B, B (copy), C.
      const at = view.config.views.findIndex(({ id }) => id === viewId);
      const source = view.config.views[at];
      if (source) addCopy(source, { name: `${source.name} (copy)` }, at + 1);
    },
    async deleteView(viewId) {
      const { views } = view.config;
      const definition = definitionOf(viewId);
      // One view has to remain, so the last one isn't even asked about.
      if (!definition || views.length < 2) return;
      const isSure = await view.dialogs.confirm({
        heading: "Delete view",
        message: `Delete "${definition.name}"? This cannot be undone.`,
        confirmText: "Delete",
        danger: true,
      });
      if (!isSure) return;
      // Filtered from the views as they are after the answer. If others went away in the meantime,
      // the check below still keeps the list from becoming empty.
      const left = view.config.views.filter(({ id }) => id !== viewId);
      if (left.length === 0) return;
      // Deleting the active view hands over to the first one left; deleting another leaves the
      // active one in place.
      const activeView = view.config.activeView === viewId ? left[0]!.id : view.config.activeView;
      view.applyConfigPatch({ views: left, activeView });
    },
    setDefaultView(viewId) {
      // What a host opens first is the first it finds, unless it remembers another.
      const chosen = definitionOf(viewId);
      if (!chosen) return;
      // The chosen view moves to the front and the others keep their order: choosing C of A, B, C
      // gives C, A, B.
      const views = [chosen, ...view.config.views.filter(({ id }) => id !== viewId)];
      view.options.onDefaultViewChange?.(viewId);
      view.applyConfigPatch({ views, activeView: viewId });
    },
    async switchLayout(type) {
      const entry = searchLayouts().find((known) => known.type === type);
      if (!entry || !view.isEditing) return;
      if (!loadedLayout(entry)) await loadLayout(entry);
      // Loading takes time in which the view may be destroyed, so this is asked before anything of
      // it is touched.
      if (view.isDestroyed) return;
      view.parts.editing.endEdit();
      // A name that only says the layout goes with it.
      const { active } = view;
      const shown = searchLayouts().find((one) => one.type === active.type);
      // With the title "board", a view named "Board" takes the name of the new layout, while one
      // named "Sprint" keeps its own.
      const name = shown && active.name === viewNameOf(shown) ? viewNameOf(entry) : active.name;
      // The grouping is dropped before the new layout sees the definition, which already carries
      // the new type and name.
      const next = { ...withoutOption(active, "groupBy"), type, name };
      try {
        // A layout may adjust the definition; without adopt, or when it returns nothing, the plain
        // one is used. It runs before the edit, so an error in it leaves the view as it was and
        // ends in the toast.
        const adopted = loadedLayout(entry)?.adopt?.(next, view) ?? next;
        view.editActiveView(() => adopted);
      } catch (error) {
        view.showToast(`The view can’t be shown so: ${messageOf(error)}`, 5000);
      }
    },
    layouts: () => searchLayouts().map(({ type, title }) => ({ type, title })),
    setControlsMode(mode) {
      // Outside of editing, the choice is passed to showControls and drawn, while the definition
      // stays untouched.
      if (!view.isEditing) {
        view.showControls(mode === "always");
        view.render();
        return;
      }
      view.showControls(null);
      // Shown controls are stored as the absence of the option; only "hover" is written down.
      view.editActiveView(
        (definition) =>
          mode === "hover" ? withOption(definition, "controls", "hover") : withoutOption(definition, "controls"),
        { presentationOnly: true },
      );
    },
    setConfigurationEditing: (isEditing) => view.setEditing(isEditing),
    async editQuery() {
      if (!view.isEditing || view.options.queryReadOnly) return;
      const answer = await view.dialogs.query({
        heading: "Edit search query",
        message: "Change the saved query for this search node.",
        defaultValue: view.config.query,
        placeholder: "type:note tag:work",
        confirmText: "Apply",
        cancelText: "Cancel",
      });
      const query = answer?.trim();
      // Undefined means cancelled. An emptied field gives an empty string, which goes on as a
      // query like any other.
      if (query === undefined || query === view.config.query) return;
      // The views are brought in line with the new query in the same patch, so the two can't drift
      // apart.
      view.applyConfigPatch({ query, views: withSearchQuery(view.config, query).views });
    },
    async editSource() {
      if (!view.isEditing || view.options.queryReadOnly) return;
      // The source text is handed over as a function, so the editor reads it when it needs it and
      // not before its code has loaded.
      const config = await openWhenLoaded(import("./source-editor"), ({ showEditSourceModal }) =>
        showEditSourceModal(() => view.sourceText, typingPlaceOf(view, "source")),
      );
      if (config && !view.isDestroyed) view.applySource(config);
    },
    async createSavedView() {
      // This asks for no editing, as it makes a new record and leaves the view alone. Without a
      // record, no message appears.
      try {
        const record = await openWhenLoaded(import("./create-saved-view"), ({ showCreateSavedViewDialog }) =>
          showCreateSavedViewDialog({
            data: view.data,
            config: view.config,
            heading: "Create Saved View from this",
            suggestedName: view.active.name,
          }),
        );
        if (record) view.showToast(`Created Saved View “${record.name}”.`, 3000);
      } catch (error) {
        view.showToast(`Could not create Saved View: ${messageOf(error)}`, 5000);
      }
    },
    setVisibleColumns(keys) {
      const wanted = new Set(keys.map(fieldKeyOf));
      view.editActiveView((definition) => {
        // Existing columns keep their places whatever the order of the keys. With a shown and b
        // hidden, the keys b and c hide a, show b and append c.
        const columns = definition.columns.map((column) => {
          const isWanted = wanted.has(fieldKeyOf(column.key));
          // A column without a "visible" member counts as shown and is passed on as the same
          // object.
          if (isWanted) return column.visible === false ? { ...column, visible: true } : column;
          if (column.visible === false) return column;
          // Hiding a column also takes away its pin, so it comes back unpinned when shown again.
          const { pinned: _, ...rest } = column;
          return { ...rest, visible: false };
        });
        const known = new Set(columns.map(({ key }) => fieldKeyOf(key)));
        const added = keys.filter((key) => !known.has(fieldKeyOf(key))).map((key) => ({ key, visible: true }));
        return { ...definition, columns: [...columns, ...added] };
      });
    },
    addViewProperty(key) {
      const { type, columns } = view.active;
      if (!isCardForm({ type })) {
        // setVisibleColumns hides whatever it isn't given, so the columns shown now have to be
        // passed along with the new key.
        const visible = columns.filter((column) => column.visible !== false).map((column) => column.key);
        part.setVisibleColumns([...visible, key]);
        return;
      }
      const field = fieldKeyOf(key);
      const isOther = (shown: string) => fieldKeyOf(shown) !== field;
      const shown = cardPropertiesOf(view.active);
      // A field belongs to one of the two lists, so adding it to the shown ones takes it out of
      // the expanded ones. With "due" shown and "tags" expanded, adding "tags" shows both and
      // removes the expanded list, which would be empty.
      const hidden = cardPropertiesOf(view.active, "expandedCardProperties").filter(isOther);
      view.editActiveView((definition) => {
        const next = withOption(definition, "cardProperties", shown.every(isOther) ? [...shown, field] : shown);
        return hidden.length > 0
          ? withOption(next, "expandedCardProperties", hidden)
          : withoutOption(next, "expandedCardProperties");
      });
    },
    openViewListMenu(event, viewId) {
      // A context menu event at 0, 0 is taken as coming from the keyboard. The menu then opens at
      // the element, since the pointer's place would be the corner of the window.
      const isKeyOrButton = event.type !== "contextmenu" || (event.clientX === 0 && event.clientY === 0);
      const anchor = isKeyOrButton ? (event.currentTarget as Element) : { x: event.clientX, y: event.clientY };
      // Layouts are offered only for the active view, because switchLayout always works on that
      // one.
      const { isEditing } = view;
      openMenu({
        anchor,
        label: `View ${definitionOf(viewId)?.name ?? ""}`,
        entries: [
          { label: "Rename", icon: "edit", disabled: !isEditing, onSelect: () => void part.renameView(viewId) },
          { label: "Duplicate", icon: "copy", disabled: !isEditing, onSelect: () => part.duplicateView(viewId) },
          ...(isEditing && viewId === view.active.id ? otherLayouts() : []),
          { label: "Set as default", disabled: !isEditing, onSelect: () => part.setDefaultView(viewId) },
          "separator",
          {
            label: "Delete",
            icon: "delete",
            danger: true,
            disabled: !isEditing || view.config.views.length < 2,
            onSelect: () => void part.deleteView(viewId),
          },
        ],
      });
    },
    openHiddenControls(event) {
      const { views, activeView } = view.config;
      // Opening a view from here keeps the controls hidden: a target that doesn't hide them yet
      // gets "hover" in the same step as the switch.
      const open = (target: SearchViewDefinition) => {
        const kept = views.map((one) => (one.id === target.id ? withOption(one, "controls", "hover") : one));
        const isHidden = target.options?.["controls"] === "hover";
        view.switchActiveView(target.id, isHidden ? {} : { views: kept });
      };
      const entries: MenuEntry[] = [
        { heading: "Controls" },
        { label: "Show controls", icon: "options", onSelect: () => part.setControlsMode("always") },
      ];
      // The heading appears only if an entry follows: other views to open, or "New view" while
      // editing.
      if (views.length > 1 || view.isEditing) entries.push("separator", { heading: "Views" });
      if (views.length > 1) {
        for (const one of views) {
          const checked = one.id === activeView;
          entries.push({ label: one.name, checked, disabled: checked, onSelect: () => open(one) });
        }
      }
      if (view.isEditing) {
        entries.push({ label: "New view", icon: "add", onSelect: () => part.newView() });
        entries.push("separator", { heading: "Layout" }, ...otherLayouts());
      }
      openMenu({ anchor: event.currentTarget as Element, label: "Hidden controls menu", align: "end", entries });
    },
  };
  return part;
}

/** What a view is called that nobody has named. */
function viewNameOf({ title }: { readonly title: string }): string {
  // "board" becomes "Board", and an empty title stays empty. switchLayout compares names with this
  // exact form to tell whether someone has chosen their own.
  return title.charAt(0).toUpperCase() + title.slice(1);
}
