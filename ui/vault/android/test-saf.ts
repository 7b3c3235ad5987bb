/*
 * Imitates a folder that Android has granted, on top of another file system. Documents are known
 * by content addresses: documentUri makes them from paths and pathOf turns them back, so the two
 * must change together. Calls that need a document check for it first and throw, while stat and
 * resolvePath answer with an empty object. The listeners are only collected here, so whoever holds
 * the object has to call them to report a change.
 */
import { fileNameOf, folderOf, joinPath } from "../../../shared/fs/paths";
import type { IVaultFs, VaultFsStat } from "../../../shared/fs/types";
import type { SafChange, SafPlugin } from "./saf-plugin";

/**
 * The escaped colon makes the tree's ID "primary:Notes", which the document addresses below start
 * with as well.
 */
export const TREE_URI = "content://com.android.externalstorage.documents/tree/primary%3ANotes";
const DOCUMENTS = `${TREE_URI}/document/`;

/** The files behind the native side. */
export type TestDisk = IVaultFs & Required<Pick<IVaultFs, "rawWrite">>;

export interface TestSaf extends SafPlugin {
  readonly listeners: Set<(change: SafChange) => void>;
  /** Whether the tree is observed. */
  isObserved: boolean;
  /** What the provider makes of the names it is given. */
  nameOf: (name: string) => string;
}

/** What an older shell answers to calls that it doesn't know. */
export const unimplemented = () =>
  Promise.reject(Object.assign(new Error("This shell can't do that."), { code: "UNIMPLEMENTED" }));

/** The address of a document in the granted folder. */
export function documentUri(path: string): string {
  // The whole ID becomes one segment, slashes included: "a/b.md" ends in
  // "primary%3ANotes%2Fa%2Fb.md". A slash at the end is cut first, so the folder itself has a
  // single address.
  return DOCUMENTS + encodeURIComponent(joinPath("primary:Notes", path).replace(/\/$/, ""));
}

/** What Android does with a granted folder, over other files: it writes in place, and replaces nothing on a rename. */
export function createTestSaf(disk: TestDisk): TestSaf {
  // The prefix is cut by length, without a comparison. TREE_URI is shorter than the prefix, so it
  // leaves an empty string and stands for the root, as does the root's own document address.
  const pathOf = (uri: string) => decodeURIComponent(uri.slice(DOCUMENTS.length)).replace(/^primary:Notes\/?/, "");
  const documentOf = ({ kind, size, modifiedAt }: VaultFsStat) => ({
    isDirectory: kind === "dir",
    size,
    lastModified: modifiedAt,
  });
  const mustExist = async (path: string) => {
    const stat = await disk.stat(path);
    if (!stat) throw new Error(`Document not found: ${path}`);
    return stat;
  };
  const listeners: TestSaf["listeners"] = new Set();
  return {
    listeners,
    isObserved: false,
    nameOf: (name) => name,
    pickTree: async () => ({ uri: TREE_URI }),
    async ensureDirs({ path }) {
      await disk.mkdir(path);
      return { uri: documentUri(path), path };
    },
    resolvePath: async ({ path }) => ((await disk.stat(path)) ? { uri: documentUri(path) } : {}),
    async listDir({ uri }) {
      // Makes a missing folder an error here, whatever the disk's own listing does with one.
      await mustExist(pathOf(uri));
      const entries = [];
      for await (const entry of disk.list(pathOf(uri))) {
        entries.push({ name: fileNameOf(entry.path), uri: documentUri(entry.path), ...documentOf(entry) });
      }
      return { entries };
    },
    async stat({ uri }) {
      const stat = await disk.stat(pathOf(uri));
      return stat ? { entry: documentOf(stat) } : {};
    },
    async readFile({ uri }) {
      await mustExist(pathOf(uri));
      return { data: Buffer.from(await disk.read(pathOf(uri))).toString("base64") };
    },
    // This method and some others use "this" to reach nameOf and isObserved, so they have to be
    // called on the object and not as loose functions.
    async writeFile({ parentUri, name, data, createOnly }) {
      await mustExist(pathOf(parentUri));
      const stored = this.nameOf(name);
      const path = joinPath(pathOf(parentUri), stored);
      // The check looks for the stored name, which nameOf may have changed, and not for the one
      // asked for. Without createOnly, the write goes to that path even if a document is there.
      if (createOnly && (await disk.stat(path))) {
        throw Object.assign(new Error("There is a document already"), { code: "already-exists" });
      }
      await disk.rawWrite(path, Buffer.from(data, "base64"));
      return { uri: documentUri(path), name: stored };
    },
    async deleteFile({ uri }) {
      const path = pathOf(uri);
      const stat = await mustExist(path);
      await (stat.kind === "dir" ? disk.deleteDir(path, { recursive: true }) : disk.delete(path));
    },
    async rename({ uri, newName }) {
      const path = pathOf(uri);
      // Where letter case doesn't count, Android finds the document itself in its way.
      const isTaken = newName.toLowerCase() === fileNameOf(path).toLowerCase();
      // "note.md" renamed to "Note.md" becomes "Note.md (1)", and so does a rename to the very
      // same name. nameOf then has the last word, so a caller has to go by the name returned.
      const stored = this.nameOf(isTaken ? `${newName} (1)` : newName);
      const renamed = joinPath(folderOf(path), stored);
      const stat = await mustExist(path);
      await (stat.kind === "dir" ? disk.renameDir(path, renamed) : disk.rename(path, renamed, { isNew: true }));
      return { uri: documentUri(renamed), name: stored };
    },
    addListener(_event, listener) {
      // The event's name plays no part. The listeners are a set, so a function added twice is held
      // once, and either handle removes it.
      listeners.add(listener);
      return { remove: () => listeners.delete(listener) };
    },
    async startObserving() {
      this.isObserved = true;
    },
    async stopObserving() {
      this.isObserved = false;
    },
  };
}
