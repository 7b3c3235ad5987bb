export interface AppInfo {
  readonly version: string;
  /** The operating system, as Node names it. */
  readonly platform: string;
}
