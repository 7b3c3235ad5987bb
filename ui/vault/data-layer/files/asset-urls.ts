import { harmlessPicture } from "../../../../shared/pictures/harmless-picture";
import { checkAssetAdmission } from "../../fs/admission";
import type { DataLayerInternals } from "../internals";

/** The addresses under which the window shows files. Each holds until its file changes. */
export class AssetUrls {
  private readonly urls = new Map<string, Promise<string | null>>();
  private isFollowing = false;

  constructor(private readonly data: DataLayerInternals) {}

  /**
   * Null for a file that can't be shown in a shared workspace. `type` is that of a file whose content the caller
   * vouches for.
   */
  get(path: string, type?: string): Promise<string | null> {
    this.follow();
    const known = this.urls.get(path);
    if (known) return known;
    const made = this.create(path, type);
    this.urls.set(path, made);
    const forget = () => {
      if (this.urls.get(path) === made) this.urls.delete(path);
    };
    made.then((url) => url ?? forget(), forget);
    return made;
  }

  /** Ends the address of one file, or all. */
  forget(path?: string): void {
    const gone = path === undefined ? [...this.urls] : [[path, this.urls.get(path)] as const];
    for (const [key, url] of gone) {
      this.urls.delete(key);
      url?.then((address) => address && URL.revokeObjectURL(address)).catch(() => {});
    }
  }

  private async create(path: string, givenType?: string): Promise<string | null> {
    const { data } = this;
    const check = data.workspace.guard();
    const bytes = await data.fs.read(path);
    check();
    if (givenType) return URL.createObjectURL(new Blob([bytes], { type: givenType }));
    // Without its type the window shows no SVG picture. HTML gets none, so that it never runs as a page of ours.
    const admission = checkAssetAdmission(path, data.workspace.isPersonal ? 0 : bytes);
    if (!admission.ok && !data.workspace.isPersonal) return null;
    return URL.createObjectURL(await harmlessPicture(bytes, admission.ok ? admission.mime : ""));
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
