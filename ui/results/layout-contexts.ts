/*
 * Turns a search view into what a layout of a given kind may read and call. Table layouts get the
 * view itself, while cards and lists get a common set of members with their own added on top.
 * Plain values such as selectionMode are fixed when the context is built, whereas the callbacks
 * ask the view's parts at the time of the call. A list may also get a way to reorder its rows by
 * hand, which goes either to the host's ranks or to the view's own manual order.
 */
import { messageOf } from "../../shared/error-message";
import { asPlainObject } from "../../shared/json/values";
import { loadNotePreviewTexts, peekPreviewText } from "../search/index/previews";
import { shownDate } from "./columns/value-text";
import { TOAST_REORDER_FAILURE_MS } from "./constants";
import type { CardLayoutContext, LayoutContext, LayoutContexts, ListLayoutContext } from "./contract/layouts";
import type { SearchView } from "./contract/view";
import { groupSeedValues, manualOrderKey } from "./group-values";

/** What a layout is given for one render. */
export function layoutContextOf<Kind extends keyof LayoutContexts>(view: SearchView, kind: Kind): LayoutContexts[Kind] {
  // Each entry is a function, so only the context that is asked for gets built. The mapped type
  // makes the compiler demand an entry for each kind in LayoutContexts.
  const contexts: { readonly [K in keyof LayoutContexts]: () => LayoutContexts[K] } = {
    table: () => view,
    cards: () => cardContext(view),
    list: () => listContext(view),
  };
  return contexts[kind]();
}

function commonContext(view: SearchView): LayoutContext {
  const { parts, options, active } = view;
  const settings = asPlainObject(active.options);
  const sizes = asPlainObject(settings["booleanImageSizes"]);
  return {
    openNote: (id) => {
      // A layout may still hold the id of a row that the view no longer has, and then nothing
      // opens.
      const row = view.rowOf(id);
      if (row) view.openRow(row);
    },
    createOpenButton: (row, choice) => parts.table.createOpenButton(row, choice),
    dataApi: view.data,
    resolveCardImage: (row) => parts.cards?.resolveCardImage(row, settings["cardImage"]) ?? null,
    resolveCardProperty(row, key) {
      const { editing } = parts;
      const column = parts.columns.resolve(key);
      const canToggle = editing.isCellEditable(row, column) ?? false;
      // The toggle handler is left out altogether where the cell can't be edited, so its presence
      // tells whether the value can be switched.
      return parts.columns.resolveCardProperty(row, key, {
        booleanImageSize: asPlainObject(sizes[key]),
        ...(canToggle && {
          onToggleBooleanValue: (value) => {
            void editing.replaceValue(row.id, key, value);
            view.updateRows();
          },
        }),
      });
    },
    canToggleTaskStatus: (row) => view.canToggleTaskStatus(row),
    onToggleTaskStatus: (row, isDone) => view.toggleTaskStatus(row, isDone),
    selectionMode: parts.selection?.isSelecting ?? false,
    // Asked anew on each call, unlike selectionMode, so a layout sees selections made after the
    // context was built.
    isSelected: (id) => parts.selection?.selectedIds.has(id) ?? false,
    onToggleSelection: (id) => parts.selection?.toggle(id),
    onContextMenu(event, row) {
      const { bulk } = parts;
      // These checks come before preventDefault, so an event that isn't taken here keeps its
      // default handling. When offerFileContextMenu returns true, the row menu stays closed.
      if (!bulk || bulk.offerFileContextMenu(event, row) || view.isRowReadOnly(row) || !bulk.hasRowActions(row)) return;
      event.preventDefault();
      event.stopPropagation();
      bulk.openRowContextMenu({ x: event.clientX, y: event.clientY }, row);
    },
    dateContext: view.dateContext,
    onHoverWikilink: options.onHoverWikilink,
    groupRows: () => view.groups(),
  };
}

function cardContext(view: SearchView): CardLayoutContext {
  const { parts, can, active } = view;
  // Either right is enough here, because a card may show both values and the note's name.
  const mayEdit = can.editValues || can.rename;
  const allowCreate = parts.newRows.canCreate();
  const { dateBuckets } = asPlainObject(active.group);
  const seedValues = (groupBy: string, groupKey: string) =>
    groupSeedValues(groupBy, groupKey, view.dateContext, { dateBuckets });
  const createNote = (groupBy: string, groupKey: string) => {
    // Groups without seed values, such as "Overdue", still open the dialog, just with no defaults.
    // Whether a note can start in the group is a separate question, which canStartInGroup answers
    // by the same seed values being null or not.
    if (allowCreate) void parts.newRows.openDialog({ groupDefaults: seedValues(groupBy, groupKey) ?? {} });
  };
  return {
    ...commonContext(view),
    commitCellValue: async (id, key, value) => {
      if (mayEdit) await parts.editing.commitCellValue(id, key, value);
    },
    patchLocalRow: (id, key, value) => {
      if (mayEdit) parts.editing.patchLocalRow(id, key, value);
    },
    canStartInGroup: (groupBy, groupKey) => allowCreate && seedValues(groupBy, groupKey) !== null,
    createNote,
    createInGroup: allowCreate ? (groupBy, group) => createNote(groupBy, group.key) : null,
    canCreateInGroup: (groupBy, groupKey) => parts.selection?.canCreateInGroup(groupBy, groupKey) ?? false,
    canMoveToGroup: (groupBy, groupKey) => parts.selection?.canMoveToGroup(groupBy, groupKey) ?? false,
    isRowReadOnly: (row) => view.isRowReadOnly(row),
    // Moving changes a property, so the right to rename isn't enough. The answer is false when
    // editing isn't allowed or there is no selection part.
    moveRowsToGroup: async (...move) =>
      can.editValues ? ((await parts.selection?.moveRowsToGroup(...move)) ?? false) : false,
    showToast: (text) => view.showToast(text),
    dismissToast: (delay) => view.dismissToast(delay),
    container: view.container,
    stickyScroller: view.findScrollContainer(),
    readOnly: view.active.type === "board" ? !mayEdit : !can.editValues,
    expandedCardIds: view.expandedCardIds,
    onCardExpansionChange: () => parts.cards?.syncExpandAllToggle(),
    hiddenGroupKeys: view.hiddenGroupKeys(),
    openColumnMenu: (event, group) => parts.toolbar.openColumnMenu(event, group),
    openHiddenGroupsMenu: (event) => parts.toolbar.openHiddenGroupsMenu(event),
  };
}

function listContext(view: SearchView): ListLayoutContext {
  const { options, active } = view;
  const { topFiles, manualRanks, listFolderBase, listKeyboard = {}, listActions = {} } = options;
  // Any sort rules out ordering by hand. Ranks from the host are then sufficient on their own,
  // while the view's own order also needs an ungrouped view that is being edited.
  const isManual = active.sort.length === 0 && (manualRanks !== undefined || (view.groupBy === null && view.isEditing));
  const move = async (movingIds: readonly string[], orderedIds: readonly string[], index: number) => {
    // Without host ranks the list is ungrouped, so manualOrderKey(null, null) gives the key for
    // all rows. The whole new order is stored, not just the move.
    if (!manualRanks)
      return view.parts.selection?.setManualOrder(manualOrderKey(null, null), moved(movingIds, orderedIds, index));
    try {
      // The host gets the raw move and works out the order itself. A failure ends in a toast and
      // isn't passed on, so the caller's promise resolves either way.
      await manualRanks.move(movingIds, orderedIds, index);
    } catch (error) {
      view.showToast(`Could not reorder: ${messageOf(error)}`, TOAST_REORDER_FAILURE_MS);
    }
  };
  return {
    ...commonContext(view),
    ...(isManual && { manual: { move } }),
    ...(topFiles && { isAtTop: (row) => topFiles.isAtTop(row) }),
    folderPathBase: () => listFolderBase?.() ?? null,
    loadPreviewTexts: (ids) =>
      loadNotePreviewTexts(view.data, ids, { includePrivate: options.includePrivate === true }),
    peekPreviewText: (id) => peekPreviewText(view.data, id),
    formatDate: (value) => shownDate(value),
    openOnRowClick: listKeyboard.openOnRowClick === true,
    ...pick(listKeyboard, ["onKeyboardSelect", "onKeyboardLeave", "getSelectedId"]),
    ...pick(listActions, ["onSelectionChange", "onSelectionContextMenu", "onDragStart", "onDragEnd"]),
  };
}

/** The ids in order, once some of them have moved to a place among the others. */
export function moved(movingIds: readonly string[], orderedIds: readonly string[], index: number): readonly string[] {
  const moving = new Set(movingIds);
  // The index counts places among the ids that stay, not in the full list. Moving "b" of a, b, c,
  // d to index 2 leaves a, c, d and gives a, c, b, d.
  const others = orderedIds.filter((id) => !moving.has(id));
  // An index beyond either end is drawn in: with three others, 9 becomes 3 and -1 becomes 0.
  const at = Math.min(others.length, Math.max(0, index));
  // The moved ids keep the order they have in orderedIds, whatever the order of movingIds, and ids
  // that orderedIds lacks are dropped. Moving "d" and "a" of a, b, c, d to index 1 gives b, a, d,
  // c.
  return [...others.slice(0, at), ...orderedIds.filter((id) => moving.has(id)), ...others.slice(at)];
}

/** The hooks that a host gives, bound to the record they come from. */
function pick<T extends object, K extends keyof T>(
  record: T,
  names: readonly K[],
): { [Name in K]?: NonNullable<T[Name]> } {
  // Binding keeps "this" right when a hook is called from the context instead of the host's
  // record. It also makes a new function for each context, so hooks can't be compared by identity
  // between renders. Names without a function are left out.
  const hooks = names.flatMap((name) => {
    const hook = record[name];
    return typeof hook === "function" ? [[name, hook.bind(record)] as const] : [];
  });
  return Object.fromEntries(hooks) as { [Name in K]?: NonNullable<T[Name]> };
}
