/** A page that ships with the application. */
export interface CorePageEntry {
  /** Also the `pageId` of tabs, requests and recent items. */
  readonly id: string;
  readonly title: string;
  /** The key of the page's module in the build manifest. */
  readonly entry: string;
  /** Marks the entry as a page of the application: `entry` under the interface's base path. */
  readonly module: string;
}

/** A view that a plug-in contributes. It has no `module`; whoever mounts plug-in views takes it. */
export interface PluginPageEntry {
  /** The plug-in's id, a colon, and the view's own id. */
  readonly id: string;
  readonly title: string;
  readonly icon?: string;
  readonly pluginView: true;
  readonly pluginId: string;
  readonly generationId?: string;
  readonly [field: string]: unknown;
}

/** An entry of the page list: something the workspace can show. */
export type PageEntry = CorePageEntry | PluginPageEntry;

export function isPluginPage(page: PageEntry): page is PluginPageEntry {
  return "pluginView" in page && page.pluginView === true;
}

const page = (id: string, title: string): CorePageEntry => {
  const entry = `core-pages/${id}/index.ts`;
  return { id, title, entry, module: `/${entry}` };
};

/** Every page of the application, in the order in which lists show them. */
export const CORE_PAGES: readonly CorePageEntry[] = [
  page("canvases", "Canvases"),
  page("drawing", "Drawing"),
  page("ink", "Ink"),
  page("notes", "Notes"),
  page("journal", "Journal"),
  page("inbox", "Inbox"),
  page("tasks", "Tasks"),
  page("calendar", "Calendar"),
  page("habits", "Habits"),
  page("meals", "Meals"),
  page("flashcards", "Flashcards"),
  page("pdf", "PDF"),
  page("file-preview", "File Preview"),
  page("search", "Search"),
  page("import-routines", "Import Routines"),
  page("saved-views", "Saved View"),
  page("ai", "AI"),
  page("trash", "Trash"),
  page("settings", "Settings"),
  page("help", "Help"),
  page("welcome", "Welcome"),
];
