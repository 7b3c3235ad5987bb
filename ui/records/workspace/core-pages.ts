/** What there is to know of a page that ships with the application, beside what it does. */
interface CorePage {
  readonly title: string;
  /** A name of the icon set. */
  readonly icon: string;
  /** Its place among the icons at the window's edge; null for what people open by other ways. */
  readonly sidebar: SidebarPlace | null;
  /** The chapters of the guide that tell of it. A build without the page leaves them out. */
  readonly guide: readonly string[];
  /** How it is told which item to show. */
  readonly item?: PageItem;
  /** Nobody goes there by its name: it has nothing to show by itself, or is there when it is due. */
  readonly isUnlisted?: true;
  /** One writes there at once: what is typed before it has a caret waits for it. */
  readonly takesText?: true;
  /** It can be used before a vault is open. */
  readonly needsNoVault?: true;
}

interface SidebarPlace {
  readonly group: "top" | "bottom";
  /** Orders the icons of a group. The lists of files, favourites and recent items stand among them (`PANELS`). */
  readonly place: number;
  /** Where it isn't the page's title. */
  readonly label?: string;
}

interface PageItem {
  /** The parameter that names the item. */
  readonly param: string;
  /** Notes and canvases have keys, other files are named by their paths, and saved views are settings of a search. */
  readonly kind: "note" | "path" | "view";
  /** Notes of this type have this page in place of the one for notes. */
  readonly noteType?: string;
  /** Visits are listed among the recent items. */
  readonly isRemembered: boolean;
  /** Another parameter under which earlier versions named it. */
  readonly formerParam?: string;
}

/** Every page, in the order in which lists show them. */
const PAGES = {
  canvases: {
    title: "Canvases",
    icon: "canvas",
    sidebar: null,
    guide: ["canvases"],
    item: { param: "canvasId", kind: "note", noteType: "canvas", isRemembered: true },
  },
  drawing: {
    title: "Drawing",
    icon: "drawing",
    sidebar: null,
    guide: ["drawings"],
    item: { param: "drawingId", kind: "note", noteType: "drawing", isRemembered: true },
  },
  ink: {
    title: "Ink",
    icon: "ink",
    sidebar: null,
    guide: ["ink"],
    item: { param: "inkId", kind: "note", noteType: "ink", isRemembered: true },
  },
  notes: {
    title: "Notes",
    icon: "note",
    sidebar: null,
    guide: [],
    item: { param: "noteId", kind: "note", isRemembered: true },
    takesText: true,
  },
  journal: {
    title: "Journal",
    icon: "journal",
    sidebar: { group: "top", place: 10 },
    guide: ["journal"],
    takesText: true,
  },
  inbox: { title: "Inbox", icon: "inbox", sidebar: { group: "top", place: 30 }, guide: ["inbox"] },
  tasks: {
    title: "Tasks",
    icon: "tasks",
    sidebar: { group: "top", place: 40 },
    guide: ["tasks"],
    item: { param: "taskId", kind: "note", isRemembered: false },
  },
  calendar: {
    title: "Calendar",
    icon: "calendar",
    sidebar: { group: "top", place: 20 },
    guide: ["calendar"],
  },
  habits: { title: "Habits", icon: "habits", sidebar: { group: "top", place: 50 }, guide: ["habits"] },
  meals: { title: "Meals", icon: "meals", sidebar: { group: "top", place: 60 }, guide: ["meals"] },
  flashcards: {
    title: "Flashcards",
    icon: "flashcards",
    sidebar: { group: "top", place: 70 },
    guide: ["flashcards"],
  },
  pdf: {
    title: "PDF",
    icon: "file",
    sidebar: null,
    guide: [],
    item: { param: "pdfPath", kind: "path", isRemembered: true, formerParam: "path" },
    isUnlisted: true,
  },
  "file-preview": {
    title: "File Preview",
    icon: "file",
    sidebar: null,
    guide: [],
    item: { param: "path", kind: "path", isRemembered: true },
    isUnlisted: true,
  },
  search: {
    title: "Search",
    icon: "search",
    sidebar: { group: "top", place: 110 },
    guide: ["search"],
    takesText: true,
  },
  "import-routines": {
    title: "Import Routines",
    icon: "import-routines",
    sidebar: null,
    guide: ["import-routines"],
  },
  "saved-views": {
    title: "Saved View",
    icon: "filter",
    sidebar: null,
    guide: [],
    item: { param: "savedViewId", kind: "view", isRemembered: false },
    isUnlisted: true,
  },
  ai: {
    title: "AI",
    icon: "ai",
    sidebar: { group: "top", place: 120, label: "Assistant" },
    guide: ["assistant"],
    takesText: true,
  },
  trash: { title: "Trash", icon: "delete", sidebar: { group: "top", place: 130 }, guide: [] },
  settings: {
    title: "Settings",
    icon: "settings",
    sidebar: { group: "bottom", place: 20 },
    guide: ["sync", "sharing", "settings", "plugins"],
    takesText: true,
    needsNoVault: true,
  },
  help: {
    title: "Help",
    icon: "help",
    sidebar: { group: "bottom", place: 10 },
    guide: [],
    takesText: true,
    needsNoVault: true,
  },
  welcome: { title: "Welcome", icon: "folder-open", sidebar: null, guide: [], isUnlisted: true },
} as const satisfies Readonly<Record<string, CorePage>>;

export type CorePageId = keyof typeof PAGES;
type Pages = (typeof PAGES)[CorePageId];
/** The icons and the chapters that there have to be. */
export type PageIcon = Pages["icon"];
export type PageChapter = Pages["guide"][number];

/** Names a page of the application, or a view of a plug-in by that plug-in's id, a colon, and the view's own. */
export type PageId = CorePageId | `${string}:${string}`;

/** An id that was stored. This version may lack the page, so whoever shows it looks it up among the pages. */
export function storedPageId(id: string): PageId {
  return id as PageId;
}

/** A page that ships with the application. */
export interface CorePageEntry extends CorePage {
  /** Also the `pageId` of tabs, requests and recent items. */
  readonly id: CorePageId;
  readonly icon: PageIcon;
  readonly guide: readonly PageChapter[];
  /** The key of the page's module in the build manifest. */
  readonly entry: string;
  /** Marks the entry as a page of the application: `entry` under the interface's base path. */
  readonly module: string;
}

export const CORE_PAGES: readonly CorePageEntry[] = (Object.keys(PAGES) as CorePageId[]).map((id) => {
  const entry = `core-pages/${id}/index.ts`;
  return { id, ...PAGES[id], entry, module: `/${entry}` };
});

const BY_ID: ReadonlyMap<string, CorePageEntry> = new Map(CORE_PAGES.map((page) => [page.id, page]));

/** Undefined for a view of a plug-in, and for what no version of this one has. */
export function corePageOf(id: string): CorePageEntry | undefined {
  return BY_ID.get(id);
}

/** A view that a plug-in contributes. It has no `module`; whoever mounts plug-in views takes it. */
export interface PluginPageEntry {
  readonly id: PageId;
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
