export interface AppInfo {
  readonly version: string;
  /** The operating system, as Node names it. */
  readonly platform: string;
  /** In development, the local server that stands in for the web. */
  readonly standIn?: string;
  /** The window before this one crashed, or was ended while it didn't answer. */
  readonly failedBefore?: true;
  /** The host has a service that updates the application. */
  readonly hasUpdates?: true;
  /** The address of the account server that whoever started the application has chosen. */
  readonly accountServer?: string;
}
