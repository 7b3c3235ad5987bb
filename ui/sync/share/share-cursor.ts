import { isPlainObject } from "../../../shared/json/values";
import type { SyncStateStore } from "../../records/sync/state-store";

const CURSOR_KEY = "cursor";

/**
 * How far a device has come in what a share's server has. It counts once all folders have what came before it, and only
 * while it is those folders: a new one needs everything from the beginning.
 */
export class ShareCursor {
  private pages = new Map<string, { readonly cursor: string | null; left: number }>();
  private count = 0;
  private isWhole = true;

  constructor(
    private readonly state: SyncStateStore,
    private readonly scope: string,
    private readonly roots: readonly string[],
  ) {}

  /** Null when nobody knows it: then the server is told of each file. */
  async read(): Promise<string | null> {
    const stored = await this.state.get(this.scope, CURSOR_KEY).catch(() => null);
    if (!isPlainObject(stored)) return null;
    const { cursor, roots } = stored;
    const isComplete = Array.isArray(roots) && this.roots.every((root) => roots.includes(root));
    return typeof cursor === "string" && isComplete ? cursor : null;
  }

  /** The next line brings whatever this device doesn't have. */
  async forget(): Promise<void> {
    this.pages.clear();
    await this.state.write(this.scope, new Map([[CURSOR_KEY, undefined]]));
  }

  /** A new line begins where the last stored cursor is. */
  restart(): void {
    this.pages.clear();
    this.isWhole = true;
  }

  /** Gives the name under which the folders tell that they have the page. */
  begin(cursor: string | null): string {
    this.count += 1;
    const page = String(this.count);
    this.pages.set(page, { cursor, left: this.roots.length });
    return page;
  }

  /** Whatever was passed over comes again only if the cursor stays before it. */
  async taken(name: string, isWhole: boolean): Promise<void> {
    const page = this.pages.get(name);
    this.isWhole &&= isWhole;
    if (!page) return;
    page.left -= 1;
    if (page.left > 0) return;
    this.pages.delete(name);
    if (!this.isWhole || page.cursor === null) return;
    await this.state.write(this.scope, new Map([[CURSOR_KEY, { cursor: page.cursor, roots: this.roots }]]));
  }
}
