import { createHash, randomUUID } from "node:crypto";
import { realpath, stat } from "node:fs/promises";
import path from "node:path";
import type { OpenReply, RecentVault, VaultSelection } from "../../shared/bridge/vault";
import { isMissingEntryError, isVaultFolderGoneError } from "../../shared/fs/errors";
import type { VaultWriterGrant } from "../../shared/fs/types";
import type { Shell } from "../platform/ports";
import { openDistantFiles } from "./distant-files";
import { isDistant } from "./distant-folder";
import type { FilesProcess } from "./files-process";
import { Operations } from "./operations";
import { SelectionFile, type StoredVault } from "./selection-file";
import { type OpenOptions, realFolder } from "./serve-files";
import { type ServedFiles, VaultFiles, type VaultFilesPorts } from "./vault-files";

/** The longest label of a vault, in UTF-16 units. */
export const VAULT_NAME_MAX = 100;
/** How long the vault of the last time may take to answer: a disk has to spin up first. */
const PATIENCE_MS = 15_000;

export interface VaultHostOptions extends VaultFilesPorts {
  /** Where the open and recent vaults are remembered; without it, nowhere. */
  readonly stateFile?: string;
  readonly shell?: Pick<Shell, "showItemInFolder">;
  /** Records a fixed event name. */
  readonly log?: (event: string) => void;
  /** Starts a process for the files of a folder that may stop to answer. Without it, they are served here. */
  readonly startFilesProcess?: () => FilesProcess;
}

interface OpenVaultOptions extends OpenOptions {
  /** Has the next start open it too, as it does without a word. */
  readonly persist?: boolean;
  /** Counts this as the vault's last use, as it does without a word. */
  readonly touchRecent?: boolean;
}

interface OpenVault {
  readonly selection: VaultSelection;
  readonly files: ServedFiles;
}

/** By identity, in the order in which the vaults were first opened. */
type RecentVaults = ReadonlyMap<string, StoredVault>;

/**
 * Decides which folder is the open vault, and lets only calls that name this vault reach its files. A switch to
 * another vault waits until every accepted operation has ended, and refuses new ones meanwhile.
 */
export class VaultHost {
  private vault: OpenVault | null = null;
  private recentVaults: RecentVaults = new Map();
  /** The vault that the next start opens. */
  private activeRoot = "";
  private readonly selectionFile: SelectionFile | null;
  /** Changes of the recent vaults, one after another: each starts from what the one before has left. */
  private recentChanges: Promise<unknown> = Promise.resolve();

  private switching = false;
  private writerReset: Promise<void> | null = null;
  private readonly writerGrants = new Map<string, VaultWriterGrant>();
  private operations = new Operations();
  /** Those of the open vault, or of the last one. */
  private files: ServedFiles | null = null;
  /** Writes what the window could not save, when it leaves a vault that doesn't answer. */
  writeLastWords: (withFiles: VaultHost["withIdentity"]) => Promise<void> = async () => {};

  constructor(private readonly options: VaultHostOptions = {}) {
    this.selectionFile = options.stateFile === undefined ? null : new SelectionFile(options.stateFile);
  }

  status(): VaultSelection | null {
    return this.vault?.selection ?? null;
  }

  /** Opens the vault of the last time; `null` when there was none or it can't be opened. */
  async restore(): Promise<VaultSelection | null> {
    const stored = await this.selectionFile?.read();
    if (!stored) return null;
    if (stored.recentVaults) {
      const recentVaults = new Map<string, StoredVault>();
      for (const { root, lastOpened, customName, inode } of stored.recentVaults) {
        const vault = { root: path.resolve(root), lastOpened, ...(typeof inode === "number" && { inode }) };
        recentVaults.set(identityForRoot(vault.root), labelled(vault, customName));
      }
      this.recentVaults = recentVaults;
    }
    this.activeRoot = stored.activeRoot;
    if (stored.activeRoot === "") return null;
    try {
      const lastInode = this.recentVaults.get(identityForRoot(stored.activeRoot))?.inode;
      await this.open(stored.activeRoot, { lastInode, persist: false, touchRecent: !stored.recentVaults });
      // Without it, the window reads the notes itself, and meets what went wrong.
      this.vault?.files.summarizeAhead().catch(() => {});
      if (!stored.recentVaults) await this.persistSelection(this.activeRoot, this.recentVaults);
    } catch {
      // The window asks for a vault then.
    }
    return this.status();
  }

  /** Makes a folder the open vault. */
  async open(root: string, options: OpenVaultOptions = {}): Promise<VaultSelection> {
    if (typeof root !== "string" || !path.isAbsolute(root)) throw new TypeError("Vault root must be an absolute path.");
    if (this.switching) throw new Error("A vault selection is already in progress.");
    this.switching = true;
    try {
      await this.operationsToDrain();
      const { persist = true, touchRecent = true, ...rest } = options;
      const files = await this.openFiles(path.resolve(root), rest);
      try {
        return await this.changeRecents(() => this.install(files, persist, touchRecent));
      } catch (error) {
        files.close();
        throw error;
      }
    } finally {
      this.switching = false;
    }
  }

  /** A host that serves folders in the same way, and remembers none. */
  another(): VaultHost {
    const { stateFile, ...options } = this.options;
    return new VaultHost(options);
  }

  /** The one used last comes first. */
  listRecent(): RecentVault[] {
    return [...this.recentVaults]
      .map(([identity, vault]) => ({
        identity,
        displayName: displayName(vault),
        lastOpened: vault.lastOpened,
        folderName: folderName(vault),
      }))
      .sort((a, b) => b.lastOpened - a.lastOpened);
  }

  /** For the clipboard: it must not reach the interface. */
  recentPath(identity: unknown): Promise<string> {
    return this.recentRoot(identity, {
      gone: "That folder is no longer available.",
      moved: "That folder no longer has the same vault identity.",
    });
  }

  async revealRecent(identity: unknown): Promise<OpenReply> {
    const root = await this.recentPath(identity);
    if (!this.options.shell) throw new Error("Folders cannot be shown here.");
    // The answer of the system may name the folder, which must not reach the window.
    const problem = await this.options.shell.showItemInFolder(root);
    return { status: problem === "" ? "opened" : "failed" };
  }

  async activateRecent(identity: unknown): Promise<VaultSelection> {
    const root = await this.recentRoot(identity, {
      gone: "That folder is no longer available. Choose it again or pick another folder.",
      moved: "That folder no longer has the same vault identity. Choose it again to add its current location.",
    });
    try {
      return await this.open(root, { lastInode: this.recentVaults.get(String(identity))?.inode });
    } catch {
      throw new Error("That vault could not be reopened. Choose it again or pick another folder.");
    }
  }

  /** Whether its folder can be opened where it was. */
  async hasRecent(identity: unknown): Promise<boolean> {
    const root = await this.recentPath(identity).catch(() => null);
    if (root === null) return false;
    try {
      const files = await this.openFiles(root, { lastInode: this.recentVaults.get(String(identity))?.inode });
      files.close();
      return true;
    } catch (error) {
      // A disk that doesn't answer may still have it, and nobody else gets what was typed there.
      return !(isMissingEntryError(error) || isVaultFolderGoneError(error) || error instanceof TypeError);
    }
  }

  async forgetRecent(identity: unknown): Promise<void> {
    requireIdentity(identity);
    await this.changeRecents(async () => {
      if (identity === this.status()?.identity) throw new Error("The currently open vault cannot be forgotten.");
      const forgotten = this.recentVaults.get(identity);
      if (!forgotten) return;
      const recentVaults = new Map(this.recentVaults);
      recentVaults.delete(identity);
      // Opening it at the next start would bring it back into the list.
      const activeRoot = forgotten.root === this.activeRoot ? "" : this.activeRoot;
      await this.persistSelection(activeRoot, recentVaults);
      this.recentVaults = recentVaults;
    });
  }

  /** Labels a recent vault. Its folder keeps its name, and a label of nothing but spaces gives that back. */
  async renameRecent(identity: unknown, name: unknown): Promise<void> {
    requireIdentity(identity);
    if (typeof name !== "string") throw new TypeError("Vault name must be a string.");
    await this.changeRecents(async () => {
      const vault = this.recentVaults.get(identity);
      if (!vault) throw new Error(NOT_RECENT);
      const renamed = labelled(vault, name);
      const recentVaults = new Map(this.recentVaults).set(identity, renamed);
      await this.persistSelection(this.activeRoot, recentVaults);
      this.recentVaults = recentVaults;
      if (this.vault?.selection.identity === identity) {
        this.vault = { ...this.vault, selection: Object.freeze({ identity, displayName: displayName(renamed) }) };
      }
    });
  }

  /**
   * Runs an operation on the files of the open vault, for a caller that names it. A caller that held a writer grant
   * names that too, and is refused once the grant is gone.
   */
  async withIdentity<T>(identity: unknown, operation: (files: ServedFiles) => Promise<T>): Promise<T> {
    if (this.switching || this.writerReset) throw new Error("The vault selection is changing.");
    const { files } = this.assertIdentity(identity);
    return this.operations.run(() => operation(files));
  }

  /** The new grant's id; `null` while another writer holds the vault. */
  async acquireWriterGrant(): Promise<string | null> {
    if (this.writerReset) throw new Error("The native writer is resetting");
    const grant = await this.vault?.files.acquireWriterGrant();
    if (!grant) return null;
    const id = randomUUID();
    this.writerGrants.set(id, grant);
    return id;
  }

  /** A grant that can't be released stays held: letting a second writer in would be worse. */
  async releaseWriterGrant(id: unknown): Promise<void> {
    if (typeof id !== "string") throw new TypeError("Invalid writer grant.");
    await this.writerGrants.get(id)?.release();
    this.writerGrants.delete(id);
  }

  /** Takes every grant back, once the operations that were accepted under them have ended. */
  resetWriterGrants(): Promise<void> {
    this.writerReset ??= (async () => {
      try {
        await this.operationsToDrain();
        for (const id of [...this.writerGrants.keys()]) await this.releaseWriterGrant(id);
      } finally {
        this.writerReset = null;
      }
    })();
    return this.writerReset;
  }

  close(): void {
    this.end();
    this.resetWriterGrants().catch(() => this.options.log?.("vault_writer_release_failed"));
  }

  /**
   * Closes with the process, once every accepted operation has ended. The writer grants end by themselves then: to
   * release one waits for the vault's folder, which may lie on a server that is gone.
   */
  async end(): Promise<void> {
    this.vault?.files.close();
    this.vault = null;
    await this.operationsToDrain();
  }

  /** Has `end` settle all the same if the folder doesn't answer any more. Until then it may still come back. */
  async endUnanswered(): Promise<void> {
    if (this.files instanceof VaultFiles && !(await answers(this.files.root))) this.operations.endWait();
  }

  private assertIdentity(identity: unknown): OpenVault {
    if (typeof identity !== "string") throw new TypeError("Invalid vault identity");
    const [vault, grant, ...rest] = identity.split("#writer:");
    const isCurrent = this.vault?.selection.identity === vault && rest.length === 0;
    if (!this.vault || !isCurrent || (grant !== undefined && !this.writerGrants.has(grant))) {
      throw new Error("The vault selection changed; discard this stale filesystem session.");
    }
    return this.vault;
  }

  /** Those of a folder that has stopped to answer end in its process, also when this one is gone by then. */
  private async operationsToDrain(): Promise<void> {
    if (!this.files?.isSilent) await this.operations.toEnd();
  }

  private async isServedElsewhere(root: string): Promise<boolean> {
    return this.options.startFilesProcess !== undefined && (await isDistant(root));
  }

  private async openFiles(given: string, options: OpenOptions): Promise<ServedFiles> {
    const { startFilesProcess } = this.options;
    const notAnswering = () => this.options.log?.("vault_not_answering");
    let root = given;
    if (!(await this.isServedElsewhere(given))) {
      // A link may lead to another computer.
      if (!(await answers(given))) {
        notAnswering();
        throw new Error("That folder doesn't answer.");
      }
      root = await realFolder(given, options);
    }
    if (!startFilesProcess || !(await isDistant(root))) return new VaultFiles(root, this.options);
    const onSilence = () => {
      notAnswering();
      if (this.files?.isSilent) this.operations.endWait();
    };
    return openDistantFiles(root, startFilesProcess, onSilence, options);
  }

  private async install(files: ServedFiles, persist: boolean, touchRecent: boolean): Promise<VaultSelection> {
    const { root } = files;
    const identity = identityForRoot(root);
    const known = this.recentVaults.get(identity);
    const lastOpened = known && !touchRecent ? known.lastOpened : Date.now();
    const vault: StoredVault = { ...known, root, lastOpened, inode: files.inode };
    const recentVaults = new Map(this.recentVaults).set(identity, vault);

    const next = {
      selection: Object.freeze({ identity, displayName: displayName(vault) }),
      files,
    };
    const undo = persist ? await this.persistSelection(root, recentVaults) : null;
    try {
      await this.resetWriterGrants();
    } catch (error) {
      // Otherwise the next start would open a vault that this person never got to see.
      await undo?.();
      throw error;
    }
    this.leave();
    this.vault = next;
    this.files = files;
    this.operations = new Operations();
    this.recentVaults = recentVaults;
    return next.selection;
  }

  private leave(): void {
    const files = this.vault?.files;
    if (files?.isSilent) {
      const written = this.writeLastWords((_, operation) => operation(files));
      written.catch(() => this.options.log?.("last_words_not_written"));
    }
    files?.close();
  }

  private changeRecents<T>(change: () => Promise<T>): Promise<T> {
    const changed = this.recentChanges.then(change);
    this.recentChanges = changed.catch(() => {});
    return changed;
  }

  /** Remembers the vaults for the next start; the answer undoes that. */
  private async persistSelection(activeRoot: string, recentVaults: RecentVaults): Promise<() => Promise<void>> {
    const before = this.activeRoot;
    const undo = await this.selectionFile?.write({ activeRoot, recentVaults: [...recentVaults.values()] });
    this.activeRoot = activeRoot;
    return async () => {
      this.activeRoot = before;
      await undo?.();
    };
  }

  /** Where a recent vault lies, if its folder is still the same. */
  private async recentRoot(identity: unknown, problems: { gone: string; moved: string }): Promise<string> {
    requireIdentity(identity);
    const vault = this.recentVaults.get(identity);
    if (!vault) throw new Error(NOT_RECENT);
    // Whoever opens it learns whether it answers.
    if (await this.isServedElsewhere(vault.root)) return vault.root;
    const root = await realpath(vault.root).catch(() => {
      throw new Error(problems.gone);
    });
    if (identityForRoot(root) !== identity) throw new Error(problems.moved);
    return root;
  }
}

/** A folder on a server that is gone may never do so. The window waits for this, and must be able to offer another. */
async function answers(root: string): Promise<boolean> {
  const looked = stat(root).then(
    () => true,
    () => true,
  );
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<boolean>((resolve) => {
    timer = setTimeout(() => resolve(false), PATIENCE_MS);
  });
  return Promise.race([looked, late]).finally(() => clearTimeout(timer));
}

const NOT_RECENT = "That vault is no longer in the recent list.";

/** Names a vault by its place without telling it. `root` is a real path, exactly as the system reports it. */
export function identityForRoot(root: string): string {
  return `desktop:${createHash("sha256").update(root, "utf8").digest("hex")}`;
}

/** The vault with that label, or without one when there is nothing to show. */
function labelled({ customName: _, ...vault }: StoredVault, name: unknown): StoredVault {
  const customName = typeof name === "string" ? name.trim().slice(0, VAULT_NAME_MAX) : "";
  return customName === "" ? vault : { ...vault, customName };
}

function displayName(vault: StoredVault): string {
  return vault.customName ?? folderName(vault);
}

/** A whole disk has nothing but its letter. */
function folderName({ root }: StoredVault): string {
  return path.basename(root) || root;
}

function requireIdentity(identity: unknown): asserts identity is string {
  if (typeof identity !== "string" || identity === "") throw new TypeError("Invalid recent vault identity.");
}
