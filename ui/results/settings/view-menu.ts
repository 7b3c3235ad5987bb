/*
 * Builds the menus in which a view is set up and hands them out as one part of the view. For the
 * view menu, viewMenuSections works out from the view's type, rights and options which items
 * apply, openViewMenu drops the sections left empty, and openSettingsMenu draws the rest as a
 * dropdown. Items carry their own action, which runs after the dropdown has closed and gets the
 * menu's button as its event target. The sections are worked out anew at each opening, so an open
 * menu doesn't follow later changes of the view.
 */
import { asPlainObject } from "../../../shared/json/values";
import { buildElement } from "../../kit/build-element";
import type { MenuPart } from "../contract/parts";
import type { SearchView } from "../contract/view";
import { copyViewToImportRoutine } from "../exports/import-routine-seed";
import { isCardForm } from "../fields/available-fields";
import { openFieldsPicker } from "../fields/fields-picker";
import { dropdownItem, dropdownSeparator, openDropdown } from "../menus/dropdown";
import { openCalendarSettingsMenu } from "./calendar-settings";
import { openTableColumnMenu } from "./column-menu";
import { openLayoutMenu } from "./layout-menu";

/** The menus in which a view is set up. */
export function createMenuPart(view: SearchView): MenuPart {
  // Each function is bound to this one view, so callers pass just the event and, for a column
  // menu, the column.
  return {
    openViewMenu: (event) => openViewMenu(view, event),
    openFieldsPicker: (event) => openFieldsPicker(view, event),
    openTableColumnMenu: (event, column) => openTableColumnMenu(view, event, column),
    openLayoutMenu: (event) => openLayoutMenu(view, event),
  };
}

/**
 * One line of a settings menu. The id ends up in the data-settings-item attribute, by which the
 * line can be found in the page.
 */
export interface SettingsMenuItem {
  readonly id: string;
  readonly label: string;
  /** Called with the menu's button, where a further menu can hang. */
  readonly action: (event: MouseEvent) => unknown;
  /**
   * Left out, it counts as false.
   */
  readonly disabled?: boolean;
}

/**
 * A heading with its items. openSettingsMenu draws the heading even when there are no items, so
 * callers have to leave empty sections out.
 */
export interface SettingsMenuSection {
  readonly heading: string;
  readonly items: readonly SettingsMenuItem[];
}

/** Everything that can be done with the shown view. */
export function openViewMenu(view: SearchView, event: MouseEvent): void {
  // While a view isn't being edited, "View", "Quick controls" and "Advanced" have no items, and at
  // most "Actions" is left.
  const sections = viewMenuSections(view).filter(({ items }) => items.length > 0);
  // The button is taken from the event at once, since currentTarget is set only while the event is
  // being dispatched.
  openSettingsMenu(view, event.currentTarget as HTMLElement, "View menu", sections);
}

/** Opens a menu in sections. The trigger has the focus again when an item acts. */
export function openSettingsMenu(
  view: SearchView,
  trigger: HTMLElement,
  label: string,
  sections: readonly SettingsMenuSection[],
): void {
  openDropdown(view, { anchor: trigger, label, align: "end", class: "quimbel-search-settings-menu" }, (menu) =>
    sections.map(({ heading, items }, index) => [
      index > 0 && dropdownSeparator(),
      buildElement("div", { class: "quimbel-search-dropdown-heading", text: heading }),
      items.map(({ id, label: text, action, disabled = false }) =>
        dropdownItem({
          text,
          disabled,
          attributes: { "data-settings-item": id },
          onClick: (event) => {
            // The press ends here, and the menu closes before the action runs, so a further menu
            // is opened after this one has gone.
            event.stopPropagation();
            menu.close();
            // The action gets an object with nothing but the two targets, both naming the trigger,
            // so that a further menu hangs on the button and not on the pressed item. Actions must
            // not read coordinates or call event methods on it. A returned promise is not waited
            // for.
            void action({ currentTarget: trigger, target: trigger } as unknown as MouseEvent);
          },
        }),
      ),
    ]),
  );
}

function viewMenuSections(view: SearchView): SettingsMenuSection[] {
  const { active, isEditing, options, parts, can } = view;
  const { type } = active;
  const { toolbar, filters, management, exports, menus } = parts;
  const isCalendar = type === "calendar";
  const viewOptions = asPlainObject(active.options);
  // Gives the items one shape, with disabled filled in as false unless it is passed.
  const item = (id: string, label: string, action: SettingsMenuItem["action"], disabled = false) => ({
    id,
    label,
    action,
    disabled,
  });
  // Built once because it has two possible places: under "View" while editing, and otherwise under
  // "Actions", provided the controls aren't hidden already.
  const hideControls = item("controls", "Hide controls", () => management.setControlsMode("hover"));
  // Wraps a call into another part as an item's action. The arrows passed to it look the method up
  // when the item is pressed, not when the menu is built.
  const open = (action: ((event: MouseEvent) => void) | undefined) => (event: MouseEvent) => action?.(event);

  const settings: SettingsMenuItem[] = [];
  const quick: SettingsMenuItem[] = [];
  if (isEditing) {
    if (type === "table") settings.push(item("fields", "Fields / columns", (event) => openFieldsPicker(view, event)));
    // The same fields picker serves tables and card forms. It goes by "Properties" for a list and
    // "Card properties" for the other card forms.
    if (isCardForm(active)) {
      settings.push(
        item("card-properties", type === "list" ? "Properties" : "Card properties", (event) =>
          openFieldsPicker(view, event),
        ),
        item(
          "layout",
          "Layout",
          open((event) => menus.openLayoutMenu(event)),
        ),
      );
    }
    if (isCalendar)
      settings.push(item("calendar", "Calendar fields", (event) => openCalendarSettingsMenu(view, event)));
    // A table has search settings even where no notes can be created.
    if (can.create || type === "table") {
      settings.push(item("search-settings", "Search settings", () => parts.newRows.openSettings()));
    }
    settings.push(hideControls);

    quick.push(
      item(
        "filter",
        "Filter",
        open((event) => filters.openFilterMenu(event)),
      ),
    );
    // A calendar is offered neither sorting nor grouping, only the filter.
    if (!isCalendar) {
      quick.push(
        item(
          "sort",
          "Sort",
          open((event) => toolbar.openSortMenu(event)),
        ),
        item(
          "group",
          "Group by",
          open((event) => toolbar.openGroupMenu(event)),
        ),
      );
    }
    // Day groups make sense only while the rows are grouped by "due". The grouping is read from
    // the view itself, not from the stored options.
    if (!isCalendar && view.groupBy === "due") {
      quick.push(
        item(
          "day-groups",
          "Day groups",
          open((event) => toolbar.openDayGroupsMenu(event)),
        ),
      );
    }
    if (type === "bento") {
      // A feed has no sizes to choose. Any layout value other than "feed" counts as the grid, just
      // as in the layout menu, and colour is offered for both.
      if (viewOptions["layout"] !== "feed") {
        quick.push(
          item(
            "size",
            "Size",
            open((event) => toolbar.openSizeByMenu(event)),
          ),
        );
      }
      quick.push(
        item(
          "colour",
          "Colour",
          open((event) => toolbar.openColourByMenu(event)),
        ),
      );
    }
  }

  const actions: SettingsMenuItem[] = [];
  if (!isEditing && !view.hidesControls) actions.push(hideControls);
  if (options.allowCreateSavedView) {
    actions.push(item("save-view", "Save view to file browser", () => management.createSavedView()));
  }
  if (options.allowDataExport && type === "table") {
    // While an export runs, both formats are disabled. The state is the one at the time the menu
    // was opened.
    const { isRunning } = exports;
    actions.push(
      item("export-csv", "Export CSV", () => exports.run("csv"), isRunning),
      item("export-xlsx", "Export Excel (.xlsx)", () => exports.run("xlsx"), isRunning),
    );
  }
  if (options.actions?.importRoutine) {
    actions.push(item("import-routine", "New import routine for these notes", () => copyViewToImportRoutine(view)));
  }
  // Editing the view is not enough here: a query marked as read-only keeps its text and source out
  // of the menu.
  const canEditSource = isEditing && !options.queryReadOnly;
  // All four sections are returned, empty or not, and openViewMenu filters them.
  return [
    { heading: "View", items: settings },
    { heading: "Quick controls", items: quick },
    { heading: "Actions", items: actions },
    {
      heading: "Advanced",
      items: canEditSource
        ? [
            item("edit-query", "Edit search query", () => management.editQuery()),
            item("edit-source", "Edit source", () => management.editSource()),
          ]
        : [],
    },
  ];
}
