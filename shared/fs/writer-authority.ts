import type { VaultWriterGrant } from "./types";
import {
  type VaultWriterAuthority,
  type VaultWriterState,
  VaultWriterUnavailableError,
} from "./writer-authority-types";

/** Wraps whatever grants a vault's single writer; without it, the authority stays "unavailable". */
export function createVaultWriterAuthority(
  acquireGrant?: () => Promise<VaultWriterGrant | null>,
): VaultWriterAuthority {
  let state: VaultWriterState = acquireGrant ? "idle" : "unavailable";
  let grant: VaultWriterGrant | null = null;
  let acquisition: Promise<boolean> | null = null;
  let revocation: Promise<void> | null = null;
  let departure: Promise<void> | null = null;
  const running = new Set<Promise<unknown>>();
  const listeners = new Set<(state: VaultWriterState) => void>();

  function enter(next: VaultWriterState) {
    state = next;
    for (const listener of [...listeners]) {
      try {
        listener(next);
      } catch {
        // An observer must not be able to break the exclusion.
      }
    }
  }

  function assertCurrent() {
    if (state !== "owned" || !grant) throw new VaultWriterUnavailableError(state);
  }

  async function requestGrant(acquire: () => Promise<VaultWriterGrant | null>): Promise<boolean> {
    // On a later turn, so that the state is "acquiring" before the acquirer runs.
    await null;
    try {
      grant = await acquire();
    } catch (error) {
      acquisition = null;
      if (!revocation) enter("idle");
      throw error;
    }
    acquisition = null;
    // A grant that comes too late is kept for the revocation to release.
    if (revocation) return false;
    enter(grant ? "owned" : "busy");
    return grant !== null;
  }

  async function release() {
    await null;
    await Promise.allSettled([acquisition, departure, ...running]);
    try {
      await grant?.release();
    } catch (error) {
      // An uncertain release is no sign that another writer is safe.
      enter("release-failed");
      throw error;
    }
    grant = null;
    enter("revoked");
  }

  async function depart(held: VaultWriterGrant) {
    grant = null;
    enter("busy");
    await Promise.allSettled([...running]);
    try {
      await (held.letGo ? held.letGo() : held.release());
    } catch (error) {
      // Nobody else can have the vault, so this writer goes on.
      grant = held;
      if (!revocation) enter("owned");
      throw error;
    } finally {
      departure = null;
    }
  }

  return {
    state: () => state,
    subscribe(listener) {
      // A wrapper of its own lets the same function subscribe twice.
      const entry = (next: VaultWriterState) => listener(next);
      listeners.add(entry);
      return () => listeners.delete(entry);
    },
    async acquire() {
      if (state === "owned") return true;
      if (revocation || !acquireGrant) return false;
      if (!acquisition) {
        acquisition = requestGrant(acquireGrant);
        enter("acquiring");
      }
      return acquisition;
    },
    async run(operation) {
      assertCurrent();
      // Registered before the operation's own code runs, so that a revocation called from inside waits for it.
      const task = Promise.resolve().then(() => {
        assertCurrent();
        return operation(assertCurrent);
      });
      running.add(task);
      try {
        return await task;
      } finally {
        running.delete(task);
      }
    },
    assertCurrent,
    async letGo() {
      if (state === "owned" && grant) departure = depart(grant);
      await departure;
    },
    revoke() {
      if (!revocation) {
        revocation = release();
        enter("revoking");
      }
      return revocation;
    },
  };
}
