import type { DerivePasswordKey } from "../../records/locked-notes/password-derivation";
import type { SyncBinding } from "../../records/sync/sync-binding";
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
    super(
      "This local folder is already linked to a different synced vault. Choose or create a different local folder, then connect this server vault there.",
    );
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

  async connectVault(vaultId: string, passphrase: string, name?: string): Promise<void> {
    await this.assertCanConnectVault(vaultId);
    await unlockVaultKey(this.keyPorts(), { vaultId, passphrase });
    await this.bindAndStart(vaultId, name ?? null);
  }

  /** Connects by a code that another device shows. Gives the vault's id. */
  async joinVault(pairingCode: string, passphrase: string): Promise<string> {
    const { session, client } = this.controller.deps;
    let name: string | null = null;
    const admit = async (vaultId: string) => {
      await this.assertCanConnectVault(vaultId);
      const vaults = await session.withSession((token) => client.listVaults(token));
      const vault = vaults.find((candidate) => candidate.vaultId === vaultId);
      if (!vault) throw new Error("This code belongs to a vault of another account. Sign in to that account first.");
      name = vault.name;
    };
    const vaultId = await redeemPairingCode(this.keyPorts(), { pairingCode, passphrase, admit });
    await this.bindAndStart(vaultId, name);
    return vaultId;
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
