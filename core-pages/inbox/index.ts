/*
 * Shows the notes of the configured Inbox folder as a search view, or a message if there is no
 * vault, the vault isn't personal or no folder is set. An opened vault and a changed setting both
 * lead to the page's show method, which rebuilds only if the vault, its kind or the folder differs
 * from what is shown. The folder's spelling is looked up asynchronously, so the same record also
 * tells whether a late answer is still wanted. The arrangement of the view is kept through
 * InboxPresentation under the key of the vault.
 */
import { joinPath } from "../../shared/fs/paths";
import { buildElement } from "../../ui/kit/build-element";
import { createButton, createEmptyState } from "../../ui/kit/controls";
import { SECOND_PRESS } from "../../ui/kit/second-press";
import type { SearchConfig } from "../../ui/records/search/search-config";
import type { PageContext, PageInstance } from "../../ui/records/workspace/page-context";
import { shellActions } from "../../ui/records/workspace/shell-actions";
import type { SearchViewHandle } from "../../ui/results/contract/options";
import { mountSearchView } from "../../ui/results/mount";
import { queryForFolder } from "../../ui/search/language/folder-query";
import { shellCommands } from "../../ui/shell/commands";
import { pageViewOptions } from "../../ui/shell/page-host";
import { offerVault } from "../../ui/shell/vault-page";
import { whenVaultOpens } from "../../ui/shell/workspace-vault";
import type { VaultDataLayer } from "../../ui/vault/data-layer/vault-data-layer";
import { getSettings, onChange as onSettingsChange } from "../../ui/vault/settings/settings";
import { activeVaultKey } from "../../ui/vault/startup/page-vault";
import { InboxPresentation } from "./presentation";
import "./inbox.css";

const QUICK_CAPTURE = "quick-capture";
/**
 * The key of the vault is appended, so each vault has its own entry.
 */
const COLLAPSE_KEY = "quimbel:inbox-collapse:";

/** What was captured into the vault's Inbox folder, newest first. */
export function mount(container: HTMLElement, ctx: PageContext): PageInstance {
  ctx.setTitle("Inbox");
  const page = new InboxPage(container, ctx);
  return { focus: () => page.focus(), destroy: () => page.destroy() };
}

type FolderListing = Pick<VaultDataLayer, "listFolderChildren">;

class InboxPage {
  private readonly root = buildElement("div", { class: "inbox-page" });
  private data: VaultDataLayer | null = null;
  private view: SearchViewHandle | null = null;
  /** What is shown of which vault, so that other settings leave the page alone. */
  private shown: { readonly data: unknown; readonly what: string } | null = null;
  /**
   * Functions that end the two subscriptions; destroy calls them.
   */
  private readonly endings: readonly (() => void)[];

  constructor(
    container: HTMLElement,
    private readonly ctx: PageContext,
  ) {
    container.append(this.root);
    // No vault has been handed over yet, so this first pass offers one.
    this.show();
    const open = (data: VaultDataLayer) => {
      this.data = data;
      this.show();
      return undefined;
    };
    this.endings = [whenVaultOpens(open), onSettingsChange(() => this.show())];
  }

  focus(): void {
    this.root.querySelector<HTMLElement>('[role="link"][tabindex="0"], button')?.focus({ preventScroll: true });
  }

  destroy(): void {
    // A lookup of the folder may still be running. Clearing the record makes its answer fail the
    // check in show, so no view is mounted into the removed page.
    this.shown = null;
    for (const end of this.endings) end();
    this.view?.destroy();
    this.root.remove();
  }

  private show(): void {
    const { data } = this;
    const folder = usableFolder(getSettings().general.inboxFolder);
    const kind = data?.workspacePolicy.kind ?? "none";
    // Kind and folder become one string that can be compared by value, while the data layer is
    // compared by identity.
    const what = JSON.stringify([kind, folder]);
    if (this.shown?.data === data && this.shown.what === what) return;
    const wanted = { data, what };
    // The record is set before the lookup starts, so a second call with the same values returns
    // early and starts no second lookup.
    this.shown = wanted;
    this.view?.destroy();
    this.view = null;
    if (!data) offerVault(this.root, "Inbox");
    else if (kind !== "personal") {
      this.showState("Inbox is personal-only", "The Inbox page is available in a personal vault.");
    } else if (folder === "") {
      const text = "Select a non-root Inbox folder in Settings before capturing notes.";
      this.showState("Choose an Inbox folder", text);
    } else {
      // Each pass that gets this far makes a new record, so the identity check holds only for the
      // latest one. If the folder changes during a lookup, the older answer is dropped.
      void spelledFolder(data, folder).then((found) => {
        if (this.shown === wanted) this.showFolder(found);
      });
    }
  }

  private showState(heading: string, text: string): void {
    const state = createEmptyState({ icon: "inbox", title: heading, text });
    state.setAttribute("role", "status");
    this.root.replaceChildren(state);
  }

  private showFolder(folder: string): void {
    const vaultKey = activeVaultKey() || "default";
    const presentation = new InboxPresentation(localStorage, vaultKey);
    const query = queryForFolder(folder);
    // This variable always holds the newest arrangement. The handlers below build on it, so a
    // later change doesn't bring back the state from the time of mounting.
    let config = presentation.configFor(query);
    const keep = (changed: SearchConfig) => {
      // The folder's query is put back over whatever the view reports, so arranging the view can't
      // change which folder it lists.
      config = { ...changed, query };
      presentation.keep(config);
    };
    const results = buildElement("div", { class: "inbox-search-view" });
    const create = createButton({
      label: "New",
      icon: "add",
      kind: "primary",
      onClick: () => this.capture(folder),
      attributes: { "data-tooltip": "New inbox item", [SECOND_PRESS]: "none" },
    });
    create.classList.add("inbox-new");
    this.root.replaceChildren(
      buildElement("header", { class: "inbox-header" }, buildElement("h1", { text: "Inbox" }), create),
      results,
    );
    this.view = mountSearchView(results, config, keep, null, {
      ...pageViewOptions(this.ctx),
      source: "inbox",
      emptyState: {
        icon: "inbox",
        title: "Your Inbox is empty",
        text: "What you capture waits here until you sort it.",
      },
      queryReadOnly: true,
      includePrivate: true,
      allowCreate: false,
      persistActiveView: false,
      presentationLocal: true,
      onPresentationChange: keep,
      // Only the id of the view arrives here, so it is merged into the newest arrangement before
      // that is kept.
      onActiveViewChange: (activeView) => keep({ ...config, activeView }),
      viewStateStorageKey: COLLAPSE_KEY + vaultKey,
    });
  }

  /** Whoever captures in another way may take the request. Else a new note is made at once, to be written in. */
  private capture(folder: string): void {
    // A listener takes the request by calling preventDefault, which makes dispatchEvent return
    // false and ends the capture here.
    const request = new CustomEvent("quimbel:quickCapture", { cancelable: true });
    if (!document.dispatchEvent(request)) return;
    // The quick-capture command isn't told the folder; only the plain new note is given it.
    if (shellCommands.isAvailable(QUICK_CAPTURE)) shellCommands.get(QUICK_CAPTURE)?.run({ target: null });
    else shellActions.newNoteFromShell?.({ subdir: folder });
  }
}

/** The folder as the vault spells it: new notes go to "Inbox" too when the settings say "inbox". */
async function spelledFolder(data: FolderListing, wanted: string): Promise<string> {
  // Grows by one level per turn, and each listing is of the folder found so far. With folders
  // “Inbox” and “New” inside it, “inbox/new” becomes first “Inbox” and then “Inbox/New”.
  let found = "";
  try {
    for (const name of wanted.split("/")) {
      const names = (await data.listFolderChildren(found)).children.map((child) => child.name);
      // An exact name wins over one that differs only in case, so with both “Inbox” and “inbox” in
      // a vault the setting still picks the one it spells.
      const same = names.find((other) => other === name) ?? names.find((other) => foldName(other) === foldName(name));
      // If one level is missing, the whole wanted path is returned as it was configured, and not a
      // mixture of both spellings.
      if (same === undefined) return wanted;
      found = joinPath(found, same);
    }
    return found;
  } catch {
    // No such folder yet.
    return wanted;
  }
}

/**
 * An accented letter can be stored as one character or as a letter plus its accent. Normalizing
 * makes the two equal before case is dropped.
 */
function foldName(name: string): string {
  return name.normalize("NFC").toLowerCase();
}

/** Everything lies in the vault's root, so that would be no Inbox. */
function usableFolder(folder: unknown): string {
  // “/Inbox//” becomes “Inbox”, and “/” becomes empty, as does a setting that isn't a string. The
  // lookbehind lets a run of slashes be tried only from its first one, so a long run inside the
  // path isn't scanned again from each slash.
  return typeof folder === "string" ? folder.replace(/^\/+|(?<!\/)\/+$/g, "") : "";
}
