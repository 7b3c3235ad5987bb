/** `manual` tells that the outcome answers a request of the user, who then hears of it either way. */
export type UpdateState =
  | { readonly status: "none" | "checking" | "error"; readonly manual: boolean }
  | {
      readonly status: "available";
      readonly platform: "win32" | "darwin";
      readonly version: string;
      readonly notes: string | null;
    }
  | { readonly status: "downloading"; readonly version: string; readonly percent: number }
  | { readonly status: "ready"; readonly version: string };

export interface UpdatesBridge {
  getState(): Promise<UpdateState>;
  /** Answers when the check has finished, whatever it found. */
  check(): Promise<void>;
  download(): Promise<void>;
  install(): Promise<void>;
  openDownloadPage(): Promise<void>;
  getAutoDownload(): Promise<boolean>;
  /** Gives the value now stored. */
  setAutoDownload(enabled: boolean): Promise<boolean>;
  onState(listener: (state: UpdateState) => void): () => void;
  /**
   * Runs before the window closes or the host quits. When the listener fails, or is not done by the deadline, in
   * milliseconds since the epoch, the person is asked, and may stay.
   */
  onPrepareToQuit(listener: (deadline: number) => void | Promise<void>): () => void;
}

/** The window's answer when the host asks it to get ready for quitting. */
export interface PreparedToQuit {
  readonly ok: boolean;
}
