import { vaultCredential } from "../../../shared/account/credentials";
import { isHiddenVaultPath } from "../../../shared/fs/paths";
import type { DerivePasswordKey } from "../../records/locked-notes/password-derivation";
import { OWNER_SHARES_PATH } from "../../records/sync/constants";
import type { AskHowToJoin, HowToJoin, SidesToJoin } from "../../records/sync/joining";
import { foldCase, isSynced } from "../../records/sync/path-kinds";
import type { SyncBinding } from "../../records/sync/sync-binding";
import { isAccountError } from "../account/account-error";
import { VAULT_KEY_ENTRY } from "../account/constants";
import { changeVaultPassphrase, createVaultKey, redeemPairingCode, unlockVaultKey } from "../account/vault-keys";
import { readSyncBinding } from "./binding-file";
import type { SyncController } from "./sync-controller";

/** The folder syncs with another vault, and people may still need that. */
export class SyncBindingConflictError extends Error {
  override readonly name = "SyncBindingConflictError";

  constructor(
    readonly existing: SyncBinding,
    readonly requestedVaultId: string | null,
    readonly requestedServerUrl: string,
  ) {
    super("This folder syncs with another vault already. Choose another folder for this one.");
  }
}

/** The ways in which the open folder becomes a synced one. Each leaves the folder as it was when it fails early. */
export class VaultFlows {
  /** The vault that was asked for last. The account may have it although no answer came. */
  private unfinished: { readonly vaultId: string; readonly name: string | undefined; readonly account: string } | null =
    null;

  constructor(
    private readonly controller: SyncController,
    private readonly derive: DerivePasswordKey,
    private readonly askHowToJoin: AskHowToJoin,
  ) {}

  /** Fails when the folder can't take a new vault. */
  assertCanCreateVault(): Promise<void> {
    return this.assertIsFree(null);
  }

  /** Fails when the folder is linked to another vault than this one. */
  assertCanConnectVault(vaultId: string): Promise<void> {
    return this.assertIsFree(vaultId);
  }

  /**
   * Makes a vault on the account for this folder. What the folder holds goes there like every later change. Tried again
   * after a failure, it is still the same vault.
   */
  async createVault(passphrase: string, name?: string): Promise<{ readonly vaultId: string }> {
    await this.assertCanCreateVault();
    const account = (await this.controller.deps.session.getSession())?.userId ?? "";
    const { unfinished } = this;
    const isAgain = unfinished?.name === name && unfinished?.account === account;
    const vaultId = isAgain ? unfinished.vaultId : crypto.randomUUID();
    this.unfinished = { vaultId, name, account };
    const vaultName = name || vaultId;
    await createVaultKey(this.keyPorts(), { vaultId, name: vaultName, passphrase });
    await this.bindAndStart(vaultId, vaultName);
    return { vaultId };
  }

  /** Connects the folder with a vault, unless its owner wants something else once they know what is on both sides. */
  async connectVault(vaultId: string, passphrase: string, name?: string): Promise<HowToJoin> {
    await this.assertCanConnectVault(vaultId);
    const forgetKey = await this.rememberKey(vaultId);
    await unlockVaultKey(this.keyPorts(), { vaultId, passphrase });
    return this.join(vaultId, name ?? null, forgetKey);
  }

  /** The same by a code that another device shows. */
  async joinVault(pairingCode: string, passphrase: string): Promise<HowToJoin> {
    const { session, client } = this.controller.deps;
    let name: string | null = null;
    let forgetKey = async () => {};
    const admit = async (vaultId: string) => {
      await this.assertCanConnectVault(vaultId);
      const vaults = await session.withSession((token) => client.listVaults(token));
      const vault = vaults.find((candidate) => candidate.vaultId === vaultId);
      if (!vault) throw new Error("This code belongs to a vault of another account. Sign in to that account first.");
      name = vault.name;
      forgetKey = await this.rememberKey(vaultId);
    };
    const vaultId = await redeemPairingCode(this.keyPorts(), { pairingCode, passphrase, admit });
    return this.join(vaultId, name, forgetKey);
  }

  /** A code by which another device of the account gets to this vault, with the passphrase. */
  async mintPairingCode(): Promise<string> {
    const { session, client } = this.controller.deps;
    const vaultId = this.requireVaultId();
    return (await session.withSession((token) => client.mintPairingCode(token, vaultId))).code;
  }

  /** Has another passphrase open this vault. Devices that sync it already go on. */
  async changePassphrase(current: string, next: string): Promise<void> {
    await changeVaultPassphrase(this.keyPorts(), { vaultId: this.requireVaultId(), current, next });
  }

  private async join(vaultId: string, name: string | null, forgetKey: () => Promise<void>): Promise<HowToJoin> {
    try {
      const sides = await this.compareSides(vaultId, name ?? "");
      const answer = sides ? await this.askHowToJoin(sides) : "together";
      if (answer !== "together") {
        await forgetKey();
        return answer;
      }
    } catch (error) {
      await forgetKey();
      throw error;
    }
    await this.bindAndStart(vaultId, name);
    return "together";
  }

  /** Takes a key away again that this device didn't have until now. */
  private async rememberKey(vaultId: string): Promise<() => Promise<void>> {
    const { secrets } = this.controller.deps;
    const key = await secrets.get(VAULT_KEY_ENTRY + vaultId);
    key?.fill(0);
    return async () => {
      if (!key) await secrets.delete(VAULT_KEY_ENTRY + vaultId);
    };
  }

  /** Null where nothing can get mixed up: one side has no files, or the folder is one of that very vault. */
  private async compareSides(vaultId: string, vaultName: string): Promise<SidesToJoin | null> {
    const { storage } = this.controller.deps;
    const here: string[] = [];
    for await (const { path, kind } of (storage.fs.createBackgroundIoScope?.() ?? storage.fs).walk("")) {
      if (kind === "file" && isSynced(path) && !isHiddenVaultPath(path)) here.push(foldCase(path));
    }
    if (here.length === 0 || (await this.controller.isFolderOf(vaultId))) return null;
    const all = await this.listPaths(vaultId);
    if (all === null) return { vaultName, here: here.length, there: null, sameNames: 0 };
    const there = new Set(all.filter((path) => !isHiddenVaultPath(path)).map(foldCase));
    // What is in shared folders, the vault doesn't have itself.
    if (there.size === 0 && !all.includes(OWNER_SHARES_PATH)) return null;
    const sameNames = here.filter((path) => there.has(path)).length;
    return { vaultName, here: here.length, there: there.size, sameNames };
  }

  /** Null on a server that can't tell yet. */
  private async listPaths(vaultId: string): Promise<readonly string[] | null> {
    const { secrets, session, client } = this.controller.deps;
    const key = (await secrets.get(VAULT_KEY_ENTRY + vaultId))!;
    const credential = vaultCredential(key);
    key.fill(0);
    return session
      .withSession((token) => client.listVaultPaths(token, vaultId, credential))
      .catch((error: unknown) => {
        if (isAccountError(error, "AccountNotFoundError")) return null;
        throw error;
      });
  }

  private async bindAndStart(vaultId: string, name: string | null): Promise<void> {
    await this.controller.bindAndStart(vaultId, name);
    this.unfinished = null;
  }

  private requireVaultId(): string {
    const vaultId = this.controller.currentVaultId();
    if (vaultId === null) throw new Error("No synced vault is active");
    return vaultId;
  }

  private keyPorts() {
    return { ...this.controller.deps, derive: this.derive };
  }

  private async assertIsFree(vaultId: string | null): Promise<void> {
    const read = await readSyncBinding(this.controller.deps.storage.fs);
    if (read.kind === "missing") return;
    if (read.kind === "error") {
      throw new Error("This folder’s sync settings can’t be read. Disconnect it first, under Settings → Sync.");
    }
    const { binding } = read;
    if (!binding.active && binding.kind === "personal") return;
    const isSame = binding.kind === "personal" && binding.vaultId === vaultId;
    if (!isSame) throw new SyncBindingConflictError(binding, vaultId, this.controller.serverUrl);
  }
}
