import type { BridgePort } from "../../shared/bridge/transport";
import type { Updater } from "../updates/update-service";
/** What the host's own modules ask of the desktop. Only this folder knows how it is done. */

/** The page inside a window, as the host addresses it. */
export interface WindowContents {
  readonly id: number;
  /** Pushes a message to the page; dropped when the page is gone. */
  send(channel: string, ...args: unknown[]): void;
  isDestroyed(): boolean;
}

/** Who made a call: the page, and the frame in it that called. */
export interface ChannelEvent {
  readonly sender: WindowContents;
  readonly frame: { readonly url: string; readonly isTopLevel: boolean };
}

/** The host's end of a port that the page has opened. */
export type HostPort = BridgePort;

export type ChannelHandler = (event: ChannelEvent, ...args: unknown[]) => unknown;

/** The named channels to the interface. A channel has one handler; registering a second one throws. */
export interface HostChannels {
  handle(channel: string, handler: ChannelHandler): void;
  removeHandler(channel: string): void;
  /** Hears one-way messages. */
  on(channel: string, listener: (event: ChannelEvent, ...args: unknown[]) => void): () => void;
  /** Hears messages that carry a port. */
  onPort(channel: string, listener: (event: ChannelEvent, message: unknown, port: HostPort) => void): () => void;
}

export interface Rectangle {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

export interface FolderPicker {
  /** Asks the user for a folder; `null` when the dialog was dismissed. */
  pickFolder(options: FolderQuestion): Promise<string | null>;
}

export interface FolderQuestion {
  readonly title: string;
  /** Says more than the title does, where the system's dialog has room for it. */
  readonly message?: string;
  readonly buttonLabel?: string;
  readonly defaultPath?: string;
}

/** The system's file manager and default applications. An answer that isn't empty says what went wrong. */
export interface Shell {
  openPath(path: string): Promise<string>;
  showItemInFolder(path: string): Promise<string>;
  /** The application that opens files of a type: empty when there is none, null where the system doesn't tell. */
  applicationFor(mimeType: string): Promise<string | null>;
  openExternal(url: string): Promise<void>;
}

/** The files that the page hands to the person. */
export interface Downloads {
  /** Answers once the file of a `blob:` address is saved, or, with false, once the person has decided against it. */
  isSaved(address: string): Promise<boolean>;
}

export interface SchemeRequest {
  readonly method: string;
  /** The address as it was sent, not yet normalised. */
  readonly url: string;
}

export type SchemeHandler = (request: SchemeRequest) => Promise<Response>;

/** Answers every request for an address of the application's own scheme. */
export interface PrivateScheme {
  handle(handler: SchemeHandler): void;
}

/** Decides where the window's page may go. */
export interface NavigationPolicy {
  /** Whether the window may load `url`; a refused address is the policy's to deal with. */
  mayNavigate(url: string): boolean;
  /** Whether a new window may open as a restricted popup; a refused address is the policy's to deal with. */
  mayOpenPopup(url: string, frameName: string): boolean;
  /** Whether an open popup may load `url`. */
  mayPopupNavigate(url: string): boolean;
  /** Hears which window a popup asked for. It never gets one. */
  popupAskedForWindow(url: string): void;
}

export interface WindowOptions {
  /** Where the window stood last; `null` leaves the place to the system. */
  readonly bounds: Rectangle | null;
  readonly defaultSize: { readonly width: number; readonly height: number };
  readonly minimumSize: { readonly width: number; readonly height: number };
  /** Whether `bounds` can be reached on the work areas that are there now; asked once the system knows them. */
  isVisible(bounds: Rectangle, displays: readonly Rectangle[]): boolean;
}

/** What the page of a window gets. */
export interface PageOptions {
  /** The bridges to models of this device. */
  readonly hasLocalModels?: boolean;
  /** The local server that stands in for the web, whose sign-in pages may open. */
  readonly standIn?: string | null;
}

export interface AppWindowEvents {
  /** The first page has loaded. */
  readyToShow: () => void;
  /** A page has replaced the one before; a reload counts. */
  navigated: () => void;
  loadFailed: () => void;
  /** The process that ran the page has died. */
  processGone: () => void;
  /** The page hasn't answered for seconds. */
  unresponsive: () => void;
  /** It answers again. */
  responsive: () => void;
  /** The window is gone; `crashed` tells that nobody had closed it. */
  closed: (crashed: boolean) => void;
}

export interface AppWindow {
  readonly contents: WindowContents;
  setNavigationPolicy(policy: NavigationPolicy): void;
  load(url: string): Promise<void>;
  /** Empties the browser's own store of strings, also of what was deleted there before. */
  clearStore(): Promise<void>;
  /** Brings the window to the front and gives it the focus. */
  show(): Promise<void>;
  isFocused(): boolean;
  /** Whether it saves to close or to load anew. */
  isLeaving(): boolean;
  /** Whether the page hears what is sent to it on a channel. */
  hears(channel: string): boolean;
  /** Where the window stands, or stood when it closed. */
  bounds(): Rectangle | null;
  on<Name extends keyof AppWindowEvents>(event: Name, listener: AppWindowEvents[Name]): () => void;
  /**
   * Asked when the user closes or reloads the window, so that its page can save. After `false` the user decides
   * whether to leave all the same.
   */
  beforeLeave(handler: () => Promise<boolean>): void;
}

export interface SystemNotification {
  close(): void;
}

export interface Notifier {
  isSupported(): boolean;
  show(options: { title: string; body: string; onClick: () => void }): SystemNotification;
}

/** What a menu item does of itself, with the system's usual label and keys. */
export type MenuRole =
  | "quit"
  | "undo"
  | "redo"
  | "cut"
  | "copy"
  | "paste"
  | "selectAll"
  | "reload"
  | "forceReload"
  | "resetZoom"
  | "zoomIn"
  | "zoomOut"
  | "fullScreen"
  | "minimize"
  | "close";

export type MenuItem =
  | { readonly role: MenuRole }
  | { readonly separator: true }
  | { readonly label: string; readonly enabled: boolean; readonly click: () => void };

export interface Menu {
  readonly label: string;
  readonly items: readonly MenuItem[];
}

export interface ApplicationMenu {
  set(menus: readonly Menu[]): void;
}

export interface DeveloperTools {
  /** Opens or closes the tools of the window; nothing without a window. */
  toggle(): Promise<void>;
}

export interface PowerEvents {
  /** The machine has woken from sleep. */
  onResume(listener: () => void): () => void;
}

/** Rewrites request headers of the windows that are created afterwards. */
export interface RequestHeaders {
  /** Sets a header on every request whose address matches one of the patterns, with `*` for any text. */
  set(urlPatterns: readonly string[], name: string, value: string): void;
}

/** The desktop as the host sees it. */
export interface Desktop {
  /** Replaces the application by its next version, on systems that can. */
  readonly updater?: Updater;
  readonly channels: HostChannels;
  readonly scheme: PrivateScheme;
  readonly requestHeaders: RequestHeaders;
  readonly folderPicker: FolderPicker;
  readonly downloads: Downloads;
  readonly shell: Shell;
  readonly notifier: Notifier;
  readonly menu: ApplicationMenu;
  readonly developerTools: DeveloperTools;
  readonly power: PowerEvents;
  createWindow(options: WindowOptions & PageOptions): Promise<AppWindow>;
  /** The user started the application while it was running. `false` has the other start go on once this one has ended. */
  onActivate(listener: () => boolean): () => void;
  /** Closes the window without asking. */
  closeWindow(): Promise<void>;
  /** Closes the window without asking, and ends everything else that runs for the application. */
  close(): Promise<void>;
}
