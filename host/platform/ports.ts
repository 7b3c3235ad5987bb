/** What the host's own modules ask of the desktop. Only this folder knows how it is done. */

/** The page inside a window, as the host addresses it. */
export interface WindowContents {
  readonly id: number;
  /** Pushes a message to the page; dropped when the page is gone. */
  send(channel: string, ...args: unknown[]): void;
  /** Whether the page hears what is sent on a channel. */
  isListening(channel: string): boolean;
  isDestroyed(): boolean;
}

/** Who made a call: the page, and the frame in it that called. */
export interface ChannelEvent {
  readonly sender: WindowContents;
  readonly frame: { readonly url: string; readonly isTopLevel: boolean };
}

export interface HostPort {
  postMessage(message: unknown): void;
  onMessage(listener: (message: unknown) => void): () => void;
  onClose(listener: () => void): () => void;
  close(): void;
}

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
  pickFolder(options: { title: string; buttonLabel?: string; defaultPath?: string }): Promise<string | null>;
}

/** The system's file manager and default applications. An answer that isn't empty says what went wrong. */
export interface Shell {
  openPath(path: string): Promise<string>;
  showItemInFolder(path: string): Promise<string>;
  openExternal(url: string): Promise<void>;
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

export interface WindowOptions {
  readonly title: string;
  readonly backgroundColor: string;
  /** Where the window stood last; `null` leaves the place to the system. */
  readonly bounds: Rectangle | null;
  readonly defaultSize: { readonly width: number; readonly height: number };
  readonly minimumSize: { readonly width: number; readonly height: number };
  /** Whether the wanted place can be seen on the screens that are there now. */
  readonly isVisible: (bounds: Rectangle, displays: readonly Rectangle[]) => boolean;
}

export interface AppWindowEvents {
  /** The page has loaded for the first time. */
  readyToShow: () => void;
  /** A page has replaced the one before, a reload included. */
  navigated: () => void;
  loadFailed: () => void;
  /** The process that ran the page has died. */
  processGone: () => void;
  unresponsive: () => void;
  closed: () => void;
}

export interface AppWindow {
  readonly contents: WindowContents;
  load(url: string): Promise<void>;
  /** Brings the window to the front and gives it the focus. */
  show(): Promise<void>;
  bounds(): Promise<Rectangle | null>;
  /** Asked before the window closes; the window stays while the answer is out, and for good on `false`. */
  onCloseRequest(handler: () => Promise<boolean>): void;
  on<Name extends keyof AppWindowEvents>(event: Name, listener: AppWindowEvents[Name]): () => void;
  /** Closes as if the user had asked for it. */
  requestClose(): Promise<void>;
  /** Closes without asking. */
  close(): Promise<void>;
}
