import { createHash, timingSafeEqual } from "node:crypto";
import type {
  NewVault,
  NewWrapping,
  PairedVault,
  VaultKeyWrapping,
  VaultPathsPage,
  VaultSummary,
} from "../../shared/account/calls";
import { vaultKeyHash } from "../../shared/account/credentials";
import { LIFETIMES, PAIRING_CODE_USES } from "../../shared/account/limits";
import { CallError } from "../call-error";
import type { World } from "../ports";
import type { StreamRecords } from "../records/stream-records";
import type { StoredVault, StoredWrapping, VaultRecords } from "../records/vault-records";
import { Tries } from "./tries";

/** More than anybody keeps, and too few to fill a disk with. */
const MAX_VAULTS = 200;
/** For accounts that nobody has confirmed, of which there may be very many. */
const MAX_UNCONFIRMED_VAULTS = 5;

/** Without letters and digits that look alike. */
const CODE_ALPHABET = "ABCDEFGHJKLMNPQRSTUVWXYZ23456789";
/** Of five random bits each. */
const CODE_LENGTH = 16;

/** Of the longest paths, a few megabytes. */
const PATHS_AT_ONCE = 2000;

export interface VaultsOptions {
  readonly records: VaultRecords;
  readonly streams: StreamRecords;
  readonly world: World;
}

/** The vaults of each account, and their keys as only a passphrase opens them. */
export class Vaults {
  private readonly records: VaultRecords;
  private readonly streams: StreamRecords;
  private readonly world: World;
  private readonly codesFrom: Tries;

  constructor(options: VaultsOptions) {
    this.records = options.records;
    this.streams = options.streams;
    this.world = options.world;
    this.codesFrom = new Tries({ most: 10, withinMs: 15 * 60_000 }, this.world);
  }

  list(userId: string): readonly VaultSummary[] {
    return this.records.vaultsOf(userId).map(({ vaultId, name, createdAt }) => ({ vaultId, name, createdAt }));
  }

  create(userId: string, vault: NewVault): void {
    const { vaultId, name, vaultKeyHash: keyHash } = vault;
    const existing = this.records.vault(vaultId);
    if (existing?.userId === userId && existing.keyHash === keyHash) {
      throw new CallError("vault_exists", "This vault is here already.");
    }
    // Not `vault_exists`: the client's key wouldn't open this one.
    if (existing) throw new CallError("forbidden", "This vault's id is taken.");
    const others = this.records.vaultsOf(userId);
    if (others.length >= MAX_VAULTS) {
      throw new CallError("forbidden", `An account has room for ${MAX_VAULTS} vaults.`);
    }
    const isUnconfirmed = others.some(({ streamId }) => this.streams.awaitsConfirmation(streamId));
    if (isUnconfirmed && others.length >= MAX_UNCONFIRMED_VAULTS) {
      throw new CallError("email_unverified", "Confirm your e-mail address first, and you can make more vaults.");
    }
    this.streams.transaction(() => {
      const streamId = this.streams.createStream(userId);
      const createdAt = this.world.now();
      this.records.addVault({ vaultId, userId, name, keyHash, ...toStored(vault), streamId, createdAt });
    });
  }

  /** Whether the account has the vault. Another's is as good as none. */
  has(userId: string, vaultId: string): boolean {
    return this.records.vault(vaultId)?.userId === userId;
  }

  /** The vault's account; null when there is no such vault. */
  ownerOf(vaultId: string): string | null {
    return this.records.vault(vaultId)?.userId ?? null;
  }

  /** The account's own vault. */
  own(userId: string, vaultId: string): StoredVault {
    const vault = this.records.vault(vaultId);
    if (vault?.userId !== userId) throw new CallError("not_found", "There is no such vault.");
    return vault;
  }

  /** The vault, for whoever has its key. */
  open(userId: string, vaultId: string, credential: string): StoredVault {
    const vault = this.own(userId, vaultId);
    if (!timingSafeEqual(Buffer.from(vaultKeyHash(credential)), Buffer.from(vault.keyHash))) {
      throw new CallError("forbidden", "This isn't the vault's key.");
    }
    return vault;
  }

  rename(userId: string, vaultId: string, name: string): void {
    this.own(userId, vaultId);
    this.records.rename(vaultId, name);
  }

  /** What the vault held is taken away bit by bit later on. */
  remove(userId: string, vaultId: string): void {
    const { streamId } = this.own(userId, vaultId);
    this.streams.transaction(() => {
      this.records.removeVault(vaultId);
      this.streams.disown(streamId);
    });
  }

  removeAll(userId: string): void {
    for (const { vaultId } of this.records.vaultsOf(userId)) this.remove(userId, vaultId);
  }

  wrapping(userId: string, vaultId: string): VaultKeyWrapping {
    return toWire(this.own(userId, vaultId));
  }

  replaceWrapping(userId: string, vaultId: string, wrapping: NewWrapping): void {
    this.open(userId, vaultId, wrapping.vaultKey);
    this.records.setWrapping(vaultId, toStored(wrapping));
  }

  /** The files of a vault after one of them, for whoever is about to connect a folder with it. */
  paths(userId: string, vaultId: string, { vaultKey, after }: VaultPathsPage): readonly string[] {
    const { streamId } = this.open(userId, vaultId, vaultKey);
    return this.streams.livePaths(streamId, after, PATHS_AT_ONCE);
  }

  /** A code that brings the sealed key to another device. Its passphrase is asked for there. */
  mintPairingCode(userId: string, vaultId: string): string {
    this.own(userId, vaultId);
    const letters = [...this.world.randomBytes(CODE_LENGTH)].map((byte) => CODE_ALPHABET[byte % CODE_ALPHABET.length]);
    const code = letters.join("");
    this.records.addPairingCode(hashOf(code), vaultId, PAIRING_CODE_USES, this.world.now() + LIFETIMES.pairingCode);
    return code.replace(/.{4}(?=.)/g, "$&-");
  }

  redeemPairingCode(text: string, from: string): PairedVault {
    this.codesFrom.check(from);
    const code = text.toUpperCase().replace(/[^A-Z0-9]/g, "");
    const vaultId = this.records.spendPairingCode(hashOf(code), this.world.now());
    const vault = vaultId === undefined ? undefined : this.records.vault(vaultId);
    if (!vault) {
      this.codesFrom.count(from);
      throw new CallError("not_found", "This code isn't valid, or no longer.");
    }
    return { vaultId: vault.vaultId, ...toWire(vault) };
  }

  /** Codes that somebody else may have made end with the old password. */
  endPairing(userId: string): void {
    for (const { vaultId } of this.records.vaultsOf(userId)) this.records.removePairingCodes(vaultId);
  }
}

function hashOf(code: string): Buffer {
  return createHash("sha256").update(code).digest();
}

function toStored(wrapping: VaultKeyWrapping): StoredWrapping {
  const { wrappedVaultKeyB64: wrappedKey, kdfParamsJson: kdfParams, saltB64: salt } = wrapping;
  return { wrappedKey, kdfParams, salt };
}

function toWire({ wrappedKey, kdfParams, salt }: StoredWrapping): VaultKeyWrapping {
  return { wrappedVaultKeyB64: wrappedKey, kdfParamsJson: kdfParams, saltB64: salt };
}
