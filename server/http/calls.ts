/*
 * Holds the table from the name of a call to what it does, and finds the name that fits a method
 * and path. The request listener looks up the name first, checks the body, and then runs the
 * handler of that name. Handlers call caller() themselves, so those that leave it out, such as
 * login, work without a session. Those that end sessions or take away a vault call core.recheck()
 * as their last step.
 */
import { ACCOUNT_CALLS, type AccountCallName } from "../../shared/account/calls";
import { CallError } from "../call-error";
import type { ServerCore } from "../server-core";
import { createCalendarCallHandlers } from "./calendar-calls";
import type { Handlers } from "./call-request";
import { createShareCallHandlers } from "./share-calls";

/** What each call does. */
export function createCallHandlers(core: ServerCore): Handlers {
  const { accounts, vaults, sharingKeys, shares, streams } = core;
  return {
    register: ({ body, from }) => accounts.register(body, from),
    login: ({ body, from }) => accounts.login(body, from),
    refresh: ({ body, from }) => accounts.refresh(body.refreshToken, from),
    logout: ({ caller }) => {
      accounts.logout(caller());
      core.recheck();
    },
    me: ({ caller }) => ({ ...accounts.me(caller()), sharingKeyState: sharingKeys.state(caller().userId) }),
    requestReset: ({ body, from }) => accounts.requestReset(body.email, from),
    // Resetting comes first because it yields the user id that the next two steps need. The
    // recheck waits until the transaction is over, and is skipped if one of the steps throws.
    resetPassword: ({ body, from }) => {
      streams.transaction(() => {
        const userId = accounts.resetPassword(body.resetToken, body.newPassword, from);
        vaults.endPairing(userId);
        sharingKeys.markLost(userId);
      });
      core.recheck();
    },
    requestVerification: ({ caller }) => accounts.requestVerification(caller()),
    verifyEmail: ({ body }) => accounts.verifyEmail(body.token),

    listVaults: ({ caller }) => vaults.list(caller().userId),
    createVault: ({ caller, body }) => {
      accounts.requireSync(caller());
      vaults.create(caller().userId, body);
    },
    renameVault: ({ caller, ids, body }) => vaults.rename(caller().userId, ids.vaultId, body.name),
    // Shares of the vault go before the vault itself, within one transaction.
    deleteVault: ({ caller, ids }) => {
      const { userId } = caller();
      streams.transaction(() => {
        shares.removeAllOf(userId, ids.vaultId);
        vaults.remove(userId, ids.vaultId);
      });
      core.recheck();
    },
    getVaultWrapping: ({ caller, ids }) => vaults.wrapping(caller().userId, ids.vaultId),
    replaceVaultWrapping: ({ caller, ids, body }) => vaults.replaceWrapping(caller().userId, ids.vaultId, body),
    listVaultPaths: ({ caller, ids, body }) => ({ paths: vaults.paths(caller().userId, ids.vaultId, body) }),
    mintPairingCode: ({ caller, ids }) => ({ code: vaults.mintPairingCode(caller().userId, ids.vaultId) }),
    adoptSnapshot: () => {
      throw new CallError("gone", "Files are sent one by one, and sealed.");
    },
    redeemPairingCode: ({ body, from }) => vaults.redeemPairingCode(body.token, from),

    ...createShareCallHandlers(core),
    ...createCalendarCallHandlers(core),
  };
}

export interface FoundCall {
  readonly name: AccountCallName;
  readonly ids: Readonly<Record<string, string>>;
}

/** Which call a request is, with the ids in its path. */
export function findCall(method: string, path: string): FoundCall | null {
  const parts = path.split("/");
  for (const [name, call] of Object.entries(ACCOUNT_CALLS)) {
    const expected = call.path.split("/");
    if (call.method !== method || expected.length !== parts.length) continue;
    // Ids are decoded after the split, so an encoded slash ("%2F") stays inside its id. This runs
    // before the fixed segments are compared, so decode must not throw for a path that may belong
    // to another call.
    const ids = expected.flatMap((part, at) => (part.startsWith(":") ? [[part.slice(1), decode(parts[at]!)]] : []));
    if (expected.every((part, at) => part.startsWith(":") || part === parts[at])) {
      return { name: name as AccountCallName, ids: Object.fromEntries(ids) };
    }
  }
  return null;
}

/**
 * A malformed escape such as "%zz" becomes an empty id, and the handler decides about it, instead
 * of a URIError ending the search.
 */
function decode(part: string): string {
  try {
    return decodeURIComponent(part);
  } catch {
    return "";
  }
}
