import { isInFolder, joinPath } from "../../../shared/fs/paths";
import type { SafCalls } from "./saf-calls";
import { isSafNotFound, type SafChild, type SafPlace } from "./saf-plugin";

/** The addresses of a vault's documents. Each is asked for once, and again when its document has gone. */
export class SafDocuments {
  private readonly addresses = new Map<string, string>();
  /** The same the other way round. */
  private readonly paths = new Map<string, string>();

  constructor(private readonly calls: SafCalls) {}

  /** Asks the storage, whatever is known. */
  async resolve(path: string, priority?: number): Promise<SafPlace | null> {
    const { plugin, treeUri } = this.calls;
    const resolve = () => plugin.resolvePath({ treeUri, path });
    const { uri } = await this.calls.run(resolve, { metric: "resolve", priority });
    if (uri === undefined) {
      this.forget(path);
      return null;
    }
    return this.remember(path, uri);
  }

  /**
   * Runs a call at a document; null when nothing is at the path. The call answers null for an address that leads
   * nowhere, or fails saying so: another program may have put a new document in the place of the known one.
   */
  async at<T>(path: string, call: (place: SafPlace) => Promise<T | null>, priority?: number): Promise<T | null> {
    const known = this.addresses.get(path);
    const found = known === undefined ? null : await nullIfNotFound(call(this.placeOf(path, known)));
    if (found !== null) return found;
    const place = await this.resolve(path, priority);
    return place && nullIfNotFound(call(place));
  }

  async children(path: string, priority?: number): Promise<readonly SafChild[] | null> {
    const list = async (place: SafPlace) =>
      (await this.calls.run(() => this.calls.plugin.listDir(place), { metric: "list_dir", priority })).entries;
    const entries = await this.at(path, list, priority);
    for (const { name, uri } of entries ?? []) this.remember(joinPath(path, name), uri);
    return entries;
  }

  remember(path: string, uri: string): SafPlace {
    // With some providers, a document that another program has moved keeps its address, as does all below it.
    const before = this.paths.get(uri);
    if (before !== undefined && before !== path) this.forgetFolder(before);
    this.paths.set(uri, path);
    this.addresses.set(path, uri);
    return this.placeOf(path, uri);
  }

  known(path: string): SafPlace | null {
    const uri = this.addresses.get(path);
    return uri === undefined ? null : this.placeOf(path, uri);
  }

  forget(path: string): void {
    const uri = this.addresses.get(path);
    this.addresses.delete(path);
    if (uri !== undefined && this.paths.get(uri) === path) this.paths.delete(uri);
  }

  /** With all below it, whose addresses may hold the folder's name. */
  forgetFolder(folder: string): void {
    for (const path of [...this.addresses.keys()]) if (isInFolder(path, folder)) this.forget(path);
  }

  private placeOf(path: string, uri: string): SafPlace {
    return { uri, treeUri: this.calls.treeUri, path };
  }
}

export async function nullIfNotFound<T>(call: Promise<T>): Promise<T | null> {
  try {
    return await call;
  } catch (error) {
    if (isSafNotFound(error)) return null;
    throw error;
  }
}
