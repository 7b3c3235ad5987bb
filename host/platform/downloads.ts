import type { BrowserPipe } from "./browser-pipe";
import type { Downloads } from "./ports";

/** A page that has handed over a file hears nothing of it for this long, if the browser doesn't take it at all. */
const START_MS = 10_000;

interface Download {
  readonly isSaved: Promise<boolean>;
  readonly end: (isSaved: boolean) => void;
  hasBegun: boolean;
}

/** Follows the files that pages hand over: the browser asks where they are to go, and tells pages nothing. */
export class BrowserDownloads implements Downloads {
  /** By the address of what is saved. The page may ask before the browser has told, or long after. */
  private readonly all = new Map<string, Download>();
  private canTell = true;

  follow(browser: BrowserPipe): void {
    this.all.clear();
    const addresses = new Map<string, string>();
    browser.on("Browser.downloadWillBegin", ({ guid, url }) => {
      // Others are saved by the person, and no page waits for them.
      if (!String(url).startsWith("blob:")) return;
      addresses.set(guid, url);
      this.of(url).hasBegun = true;
    });
    browser.on("Browser.downloadProgress", ({ guid, state }) => {
      const address = addresses.get(guid);
      if (address === undefined || state === "inProgress") return;
      addresses.delete(guid);
      this.of(address).end(state === "completed");
    });
    browser.send("Browser.setDownloadBehavior", { behavior: "default", eventsEnabled: true }).then(
      () => {
        this.canTell = true;
      },
      () => {
        this.canTell = false;
      },
    );
  }

  async isSaved(address: string): Promise<boolean> {
    if (!this.canTell) return true;
    const download = this.of(address);
    let timer: NodeJS.Timeout | undefined;
    const refusal = new Promise<never>((_, reject) => {
      const refuse = () => download.hasBegun || reject(new Error("The file could not be handed over to be saved."));
      timer = setTimeout(refuse, START_MS);
    });
    try {
      return await Promise.race([download.isSaved, refusal]);
    } finally {
      clearTimeout(timer);
      this.all.delete(address);
    }
  }

  private of(address: string): Download {
    const known = this.all.get(address);
    if (known) return known;
    let end: Download["end"] = () => {};
    const isSaved = new Promise<boolean>((resolve) => {
      end = resolve;
    });
    const download = { isSaved, end, hasBegun: false };
    this.all.set(address, download);
    return download;
  }
}
