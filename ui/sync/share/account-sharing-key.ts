import type { SharingKeyState } from "../../../shared/account/calls";
import type { SharingKeyBundle } from "../../../shared/account/share-records";
import type { AuthSessionStore } from "../../records/sync/auth-session";
import type { AccountApiClient } from "../account/account-client";
import { isAccountError } from "../account/account-error";
import type { DeviceSharingKeys } from "./device-sharing-keys";
import { SharingKeyHandle } from "./key-envelopes";
import { RecipientSharingError } from "./recipient-sharing-error";
import { generateSharingKeyBundle, unlockSharingKeyBundle } from "./sharing-key-bundle";

export interface AccountSharingKeyPorts {
  readonly client: Pick<AccountApiClient, "me" | "login" | "logout" | "shares">;
  readonly session: Pick<AuthSessionStore, "getSession" | "withSession">;
  readonly deviceKeys: Pick<DeviceSharingKeys, "get" | "put" | "delete">;
  readonly generate?: typeof generateSharingKeyBundle;
  readonly unlock?: typeof unlockSharingKeyBundle;
}

export type SharingKeyStatus = "signed-out" | "unverified" | SharingKeyState;

/** The key pair with which the signed-in account takes part in shared folders. Its password opens the private half. */
export class AccountSharingKey {
  private readonly generate: typeof generateSharingKeyBundle;
  private readonly unlock: typeof unlockSharingKeyBundle;

  constructor(private readonly ports: AccountSharingKeyPorts) {
    this.generate = ports.generate ?? generateSharingKeyBundle;
    this.unlock = ports.unlock ?? unlockSharingKeyBundle;
  }

  async status(): Promise<SharingKeyStatus> {
    const { client, session } = this.ports;
    if (!(await session.getSession())) return "signed-out";
    const { emailVerifiedAt, sharingKeyState } = await session.withSession((token) => client.me(token));
    return emailVerifiedAt === null ? "unverified" : sharingKeyState;
  }

  /** Makes the key if there is none yet, and opens it on this device. */
  async setUp(password: string): Promise<void> {
    const status = await this.status();
    if (status === "signed-out") throw new RecipientSharingError("sign-in-required");
    if (status === "unverified") throw new RecipientSharingError("verification-required");
    if (status === "replacement-required") throw new RecipientSharingError("sharing-key-recovery-required");
    const { client, session } = this.ports;
    if (status === "not-registered") {
      await this.checkPassword(password);
      const bundle = await this.generate(password);
      await session.withSession((token) => client.shares.registerAccountSharingKeyBundle(token, bundle));
    }
    const owner = await session.getSession();
    if (!owner) return;
    (await this.open(owner.userId, password)).close();
  }

  /** A new key in place of one that only the account's old password opened. */
  async replace(password: string): Promise<void> {
    const { client, session, deviceKeys } = this.ports;
    if ((await this.status()) !== "replacement-required") {
      throw new RecipientSharingError("sharing-key-recovery-required");
    }
    await this.checkPassword(password);
    const { bundle: old } = await this.fetch();
    const bundle = await this.generate(password, { keyVersion: old.keyVersion + 1 });
    await session.withSession((token) => client.shares.replaceAccountSharingKeyBundle(token, bundle));
    const owner = await session.getSession();
    if (owner) await deviceKeys.delete(owner.userId).catch(() => {});
  }

  async canOpenWithoutPassword(): Promise<boolean> {
    const owner = await this.ports.session.getSession();
    if (!owner || !(await this.onDevice(owner.userId))) return false;
    return (await this.openOnDevice(owner.userId, (await this.fetch()).bundle)) !== null;
  }

  /** Opens the key, which whoever gets it closes after use. Without a password only where this was done before. */
  async open(userId: string, password: string | null): Promise<SharingKeyHandle> {
    const { bundle } = await this.fetch();
    const before = await this.openOnDevice(userId, bundle);
    if (before) return before;
    if (password === null) throw new RecipientSharingError("password-required");
    const opened = await this.unlock(bundle, password).catch((cause: unknown) => {
      throw new RecipientSharingError("unlock-failed", { cause });
    });
    const { keyVersion, fingerprint, publicKeySpkiB64 } = bundle;
    const known = { keyVersion, fingerprint, publicKeySpkiB64, privateKey: opened.deviceHandle() };
    // Without it the password is asked for again.
    await this.ports.deviceKeys.put(userId, known).catch(() => {});
    return opened;
  }

  /** What this device has opened before, whether or not the account has another key by now. */
  async openedBefore(userId: string): Promise<SharingKeyHandle | null> {
    const known = await this.onDevice(userId);
    return known && new SharingKeyHandle(known, known.privateKey);
  }

  private async openOnDevice(userId: string, bundle: SharingKeyBundle): Promise<SharingKeyHandle | null> {
    const known = await this.onDevice(userId);
    const isSame = known?.fingerprint === bundle.fingerprint && known.keyVersion === bundle.keyVersion;
    return isSame ? new SharingKeyHandle(known, known.privateKey) : null;
  }

  private onDevice(userId: string) {
    return this.ports.deviceKeys.get(userId).catch(() => null);
  }

  private fetch() {
    const { client, session } = this.ports;
    return session.withSession((token) => client.shares.fetchAccountSharingKeyBundle(token));
  }

  /** A key that was sealed with a mistyped password would open on no other device. */
  private async checkPassword(password: string): Promise<void> {
    const { client, session } = this.ports;
    // The password is stretched with the address, and the server could name another one than the person did. Whoever
    // signed in before devices remembered it has only the server's word.
    const typed = (await session.getSession())?.email;
    const email = typed ?? (await session.withSession((token) => client.me(token))).email;
    try {
      const { sessionToken } = await client.login({ email, password });
      await client.logout(sessionToken).catch(() => {});
    } catch (cause) {
      if (!isAccountError(cause, "AccountAuthError", "login_failed")) throw cause;
      throw new RecipientSharingError("unlock-failed", { cause });
    }
  }
}
