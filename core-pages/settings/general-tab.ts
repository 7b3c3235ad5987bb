/*
 * Assembles the general settings from sections built here and sections built by other modules. The
 * rows made here share one pattern: read the stored value by its path, show it in a control, and
 * write changes back under that path at once, so there is no save step. Mounting puts the sections
 * in place first and then waits for the parts that take time, which go into spots kept for them.
 * Pages that are not available take their rows with them.
 */
import { buildElement } from "../../ui/kit/build-element";
import {
  createSettingsNumberInput,
  createSettingsRow,
  createSettingsSection,
  createSettingsSelect,
  createSettingsSwitch,
  numberWriter,
  type SettingsRowOptions,
} from "../../ui/kit/settings/controls";
import { BUILTIN_TYPE_DECLARATIONS } from "../../ui/note/types/builtins";
import { getDesktopPlatform } from "../../ui/platform/desktop/registered-platform";
import { POSTPONE_OPTIONS, resolvePostponePreset } from "../../ui/routines/reminders/reminders";
import { createFolderInput } from "../../ui/shell/settings/folder-input";
import type { VaultDataLayer } from "../../ui/vault/data-layer/vault-data-layer";
import { workspaceKeyOf } from "../../ui/vault/data-layer/workspace-scope";
import {
  DEFAULT_INBOX_FOLDER,
  RECURRING_TASK_HISTORY_LIMIT_MAX,
  RECURRING_TASK_HISTORY_LIMIT_MIN,
  SEARCH_TABLE_PAGE_SIZE_MAX,
  SEARCH_TABLE_PAGE_SIZE_MIN,
  SEARCH_TABLE_PAGE_SIZE_STEP,
} from "../../ui/vault/settings/settings";
import { createAndroidAccessRow } from "./android-access-row";
import { createDateFormatControl } from "./date-format";
import { createDeepLinksSection } from "./deep-links";
import { createExternalOpenRow } from "./external-open-row";
import { createLockedNotesSection } from "./locked-notes-section";
import { createBlockIdRows, createProfileRows, createRetentionRows } from "./maintenance";
import type { SettingsPagePorts, SettingsTabContent } from "./tab";
import { fillTemplatesSection } from "./templates-section";
import { createTrustedFoldersSection } from "./trusted-folders";
import { readSetting, writeSetting } from "./values";

export const generalTab: SettingsTabContent = {
  isEager: true,
  followsSettings: true,
  // The panel is filled before the first await, so it can be used while the slower parts load. The
  // caller gets the object with destroy when those have finished.
  async mount(panel, page) {
    // An empty place between its neighbours. fillTemplatesSection fills it later, and the order of
    // the sections stays the same however long that takes.
    const templates = buildElement("div", { class: "settings-sections" });
    // Kept in a variable because the row for Android access may be added to it after waiting.
    const files = filesSection(page);
    panel.replaceChildren(
      files,
      datesSection(page),
      linksSection(page),
      listsSection(),
      templates,
      createDeepLinksSection(),
      createTrustedFoldersSection(page.data ? workspaceKeyOf(page.data) : ""),
      createLockedNotesSection(),
      createSettingsSection("Version history", ...createRetentionRows(page)),
      createSettingsSection("Import and export", ...createProfileRows(page)),
    );
    // The three run side by side, so the wait is as long as the slowest. If one of them rejects,
    // so does the mount. The third result is waited for but not used, and without a desktop
    // platform the first is undefined.
    const [updates, access] = await Promise.all([
      getDesktopPlatform()?.renderUpdatesSection(panel),
      createAndroidAccessRow(),
      fillTemplatesSection(templates, page),
    ]);
    // Goes to the end of the section's body, below the rows that were there from the start.
    if (access) files.querySelector(".settings-section-body")?.append(access.element);
    return {
      destroy() {
        // Either part may be absent, depending on the platform, hence the optional calls.
        updates?.destroy();
        access?.destroy();
      },
    };
  },
};

/**
 * A missing flashcards page puts false among the rows, and createExternalOpenRow may put null
 * there. Both stand for a row that is left out.
 */
function filesSection(page: SettingsPagePorts): HTMLElement {
  return createSettingsSection(
    "Files & Folders",
    folder(
      page.data,
      "Inbox folder",
      "New notes land here unless their type has a folder of its own.",
      "general.inboxFolder",
      {
        usual: DEFAULT_INBOX_FOLDER,
        keywords: "default location new notes capture where",
      },
    ),
    page.hasPage("flashcards") &&
      folder(page.data, "Flashcard folder", "Where new flashcards are created.", "general.flashcardFolder", {
        usual: BUILTIN_TYPE_DECLARATIONS["flashcard"]?.folder ?? "",
        keywords: "cards learning deck",
      }),
    createExternalOpenRow(),
  );
}

function datesSection(page: SettingsPagePorts): HTMLElement {
  // Keys come without "general." here, unlike the paths in other rows, because
  // createDateFormatControl adds it. With the prefix, the setting would be looked up under
  // "general.general.". The pattern is what "Custom" begins with; the journal passes a longer one
  // that names the weekday.
  const format = (label: string, description: string, key: string, customKey: string, pattern = "DD MMM YYYY") =>
    createSettingsRow(label, description, createDateFormatControl(key, customKey, pattern), {
      id: key,
      keywords: "day month year calendar time format relative iso",
    });
  const weekStart = createSettingsSelect(
    [
      { value: "monday", label: "Monday" },
      { value: "sunday", label: "Sunday" },
    ],
    readSetting("general.weekStart"),
    (value) => writeSetting("general.weekStart", value),
  );
  return createSettingsSection(
    "Dates",
    createSettingsRow("Week starts on", "In calendars, and in searches such as “this week”.", weekStart, {
      id: "week-start",
      keywords: "first day of the week monday sunday",
    }),
    format("Date format", "How dates are shown in notes and lists.", "dateFormat", "dateCustomFormat"),
    page.hasPage("tasks") &&
      format("Task dates", "Due dates in lists of tasks.", "taskDateFormat", "taskDateCustomFormat"),
    page.hasPage("journal") &&
      format(
        "Journal headings",
        "The date above each day of the journal.",
        "journalFileHeaderDateFormat",
        "journalFileHeaderDateCustomFormat",
        "dddd D MMMM YYYY",
      ),
  );
}

/**
 * The rows from createBlockIdRows come last, right below the switch for block IDs that they belong
 * with.
 */
function linksSection(page: SettingsPagePorts): HTMLElement {
  return createSettingsSection(
    "Links",
    toggle("Update links when notes are renamed or moved", "", "wikilinks.autoUpdate", {
      keywords: "wikilink rename automatically follow",
    }),
    toggle(
      "Keep links on their note",
      "A link goes on meaning the note it was made for, also when another one gets the same name.",
      "wikilinks.preserveLinkIntent",
      { keywords: "wikilink ambiguous title duplicate" },
    ),
    toggle(
      "Write block IDs as comments",
      "Block IDs like ^id become comments as notes are saved, which other programs don't show.",
      "wikilinks.normalizeBlockIds",
      { keywords: "obsidian block reference anchor normalize" },
    ),
    ...createBlockIdRows(page),
  );
}

/**
 * The limits come from the settings' own constants, so the fields offer the range defined there.
 * The stored postpone choice goes through resolvePostponePreset, and the id of the preset it finds
 * is what the list selects, not the stored text itself.
 */
function listsSection(): HTMLElement {
  return createSettingsSection(
    "Lists and tasks",
    number("Rows per page", "In tables of search results.", "general.searchTablePageSize", {
      min: SEARCH_TABLE_PAGE_SIZE_MIN,
      max: SEARCH_TABLE_PAGE_SIZE_MAX,
      step: SEARCH_TABLE_PAGE_SIZE_STEP,
      keywords: "table page size results search",
    }),
    number("Completions kept", "How many past dates a repeating task remembers.", "general.recurringTaskHistoryLimit", {
      min: RECURRING_TASK_HISTORY_LIMIT_MIN,
      max: RECURRING_TASK_HISTORY_LIMIT_MAX,
      keywords: "recurring repeating task history",
    }),
    createSettingsRow(
      "Postpone reminders",
      "What one press on a reminder's button does.",
      createSettingsSelect(
        POSTPONE_OPTIONS,
        resolvePostponePreset(readSetting("general.reminderPostpone"), Date.now()).id,
        (value) => writeSetting("general.reminderPostpone", value),
      ),
      { id: "reminder-postpone", keywords: "snooze remind later task notification" },
    ),
  );
}

/**
 * The path does three jobs: where to read, where to write, and the row's id. The options are
 * spread after that id, so one given there would replace it.
 */
function toggle(label: string, description: string, path: string, options: SettingsRowOptions): HTMLElement {
  const control = createSettingsSwitch(readSetting<boolean>(path), (value) => writeSetting(path, value));
  return createSettingsRow(label, description, control, { id: path, ...options });
}

/**
 * Adds "folder directory" to the search words, so "cards learning deck" becomes "cards learning
 * deck folder directory" and callers needn't repeat them. `usual` is handed to the input
 * separately from the stored value.
 */
function folder(
  data: VaultDataLayer | null,
  label: string,
  description: string,
  path: string,
  { usual, keywords }: { readonly usual: string; readonly keywords: string },
): HTMLElement {
  // The callback uses the very control being created. That works because it runs on a later
  // change, when the constant has its value; a call during creation would throw.
  const control = createFolderInput(data, readSetting(path), usual, (value) => {
    writeSetting(path, value);
    // What can't be a folder isn't taken, and the field says so by showing what holds.
    control.querySelector("input")!.value = readSetting(path);
  });
  return createSettingsRow(label, description, control, { id: path, keywords: `${keywords} folder directory` });
}

/**
 * Used for whole rows with a number, where the label names both the row and the control inside it.
 */
function number(
  label: string,
  description: string,
  path: string,
  options: { readonly min: number; readonly max: number; readonly step?: number; readonly keywords: string },
): HTMLElement {
  // A function rather than a value, so that numberWriter can ask for the setting as it is at the
  // time of a change. A number read once here would be out of date after the first edit.
  const read = () => readSetting<number>(path);
  const control = createSettingsNumberInput(read(), {
    ...options,
    label,
    onChange: numberWriter((value) => writeSetting(path, value), read),
  });
  return createSettingsRow(label, description, control, { id: path, keywords: options.keywords });
}
