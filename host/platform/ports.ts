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
