import type { PageId } from "../../ui/records/workspace/core-pages";
import type { PageParams } from "../../ui/records/workspace/layout";
import type { PageContext } from "../../ui/records/workspace/page-context";
import type { VaultDataLayer } from "../../ui/vault/data-layer/vault-data-layer";

/** What the page offers to what stands in its tabs. */
export interface SettingsPagePorts {
  readonly ctx: PageContext;
  /** The open vault; null while there is none. */
  readonly data: VaultDataLayer | null;
  /** Whether this build has a page, whose settings would lead nowhere otherwise. */
  hasPage(id: PageId): boolean;
  openTab(id: string): void;
  /** Builds every tab anew, after all settings were replaced at once. */
  rebuild(): void;
}

export interface MountedTab {
  destroy?(): void;
  /** Hears what a later request to the page asks for. */
  navigate?(params: PageParams): void;
}

/** What fills a tab of the settings page. */
export interface SettingsTabContent {
  /** Filled with the page, so that the search finds its rows. All others are filled when first opened. */
  readonly isEager?: boolean;
  /** Its rows are built anew when the settings change elsewhere. Never while somebody fills in one of them. */
  readonly followsSettings?: boolean;
  /** Shown when `mount` fails: what is missing, and the reason where the error has none. */
  readonly failure?: { readonly title: string; readonly text: string };
  mount(
    panel: HTMLElement,
    page: SettingsPagePorts,
    params: PageParams,
    // biome-ignore lint/suspicious/noConfusingVoidType: a tab without anything to clean up returns nothing
  ): MountedTab | void | Promise<MountedTab | void>;
}
