import type { OwnAccount } from "../sync/account/account-client";
import type { SyncController } from "../sync/runner/sync-controller";
import type { VaultFlows } from "../sync/runner/vault-flows";
import type { DeviceAccount } from "./sync-entry";

/** What the section works with. */
export interface OpenedSync {
  readonly account: DeviceAccount;
  readonly controller: SyncController;
  readonly flows: VaultFlows;
  /** Makes or opens the account's key for shared folders. Whoever has just signed in needn't type the password again. */
  readonly setUpSharingKey: (password: string) => Promise<void>;
}

/** A view's way to what changes while it is shown. */
export interface SyncViewContext extends OpenedSync {
  /** Null until the server has told. */
  record(): OwnAccount | null;
  setRecord(record: OwnAccount): void;
  /** Runs now and after each change. */
  follow(update: () => void): void;
  /** A text that follows what it tells of. */
  live(read: () => string): HTMLElement;
  /** Lets somebody sign in, or make an account. */
  enterAccount(mode: "login" | "register"): Promise<void>;
  serverChanged(): void;
}
