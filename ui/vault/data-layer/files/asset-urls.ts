import { harmlessPicture } from "../../../../shared/pictures/harmless-picture";
import { checkAssetAdmission } from "../../fs/admission";
import type { DataLayerInternals } from "../internals";

/** In bytes. Whatever has an address stays in memory, and within weeks a window may show all pictures of a vault. */
const KEPT_SIZE = 512 * 1024 * 1024;
/** By then, whoever has asked for an address shows it. */
const TAKEN_AFTER_MS = 60_000;

interface AssetUrl {
  readonly made: Promise<string | null>;
  url: string | null;
  size: number;
  askedAt: number;
}

/** The addresses under which the window shows files. Each holds until its file changes, or others need its room. */
export class AssetUrls {
  /** Those that were asked for last stand last. */
  private readonly urls = new Map<string, AssetUrl>();
  private isFollowing = false;

  constructor(
    private readonly data: DataLayerInternals,
    private readonly keptSize = KEPT_SIZE,
  ) {}

  /**
   * Null for a file that can't be shown in a shared workspace. `type` is that of a file whose content the caller
   * vouches for.
   */
  get(path: string, type?: string): Promise<string | null> {
    this.follow();
    const known = this.urls.get(path);
    if (known) {
      this.urls.delete(path);
      this.urls.set(path, known);
      known.askedAt = performance.now();
      return known.made;
    }
    const made = this.read(path, type).then((blob) => {
      if (!blob) return null;
      entry.size = blob.size;
      entry.url = URL.createObjectURL(blob);
      this.makeRoom();
      return entry.url;
    });
    const entry: AssetUrl = { made, url: null, size: 0, askedAt: performance.now() };
    this.urls.set(path, entry);
    const forget = () => {
      if (this.urls.get(path) === entry) this.urls.delete(path);
    };
    made.then((url) => url ?? forget(), forget);
    return made;
  }

  /** Ends the address of one file, or all. */
  forget(path?: string): void {
    const gone = path === undefined ? [...this.urls] : [[path, this.urls.get(path)] as const];
    for (const [key, entry] of gone) {
      this.urls.delete(key);
      entry?.made.then((address) => address && URL.revokeObjectURL(address)).catch(() => {});
    }
  }

  private makeRoom(): void {
    let size = 0;
    for (const entry of this.urls.values()) size += entry.size;
    if (size <= this.keptSize) return;
    const shown = new Set(Array.from(document.images, ({ src }) => src));
    for (const [path, { url, size: freed, askedAt }] of [...this.urls]) {
      if (size <= this.keptSize || performance.now() - askedAt < TAKEN_AFTER_MS) return;
      if (url === null || shown.has(url)) continue;
      this.forget(path);
      size -= freed;
    }
  }

  private async read(path: string, givenType?: string): Promise<Blob | null> {
    const { data } = this;
    const check = data.workspace.guard();
    const bytes = await data.fs.read(path);
    check();
    if (givenType) return new Blob([bytes], { type: givenType });
    // Without its type the window shows no SVG picture. HTML gets none, so that it never runs as a page of ours.
    const admission = checkAssetAdmission(path, data.workspace.isPersonal ? 0 : bytes);
    if (!admission.ok && !data.workspace.isPersonal) return null;
    const type = admission.ok && admission.mime !== "text/html" ? admission.mime : "";
    return harmlessPicture(bytes, type);
  }

  private follow(): void {
    if (this.isFollowing) return;
    this.isFollowing = true;
    const { index, phases, workspace } = this.data;
    workspace.onReset(() => this.forget());
    phases.onChange((phase) => {
      if (phase === "ended") this.forget();
    });
    index.onIndexedPaths((paths, fullReset) => {
      if (fullReset) return this.forget();
      for (const path of paths) if (this.urls.has(path)) this.forget(path);
    });
  }
}
