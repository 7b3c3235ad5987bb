/*
 * Takes a writer authority through its states, with acquirers that answer with a grant, with null
 * or with a failure. `grantOf` makes grants that record their releases, so that the tests can tell
 * whether and how often the vault was given up. Where order matters, a promise is left pending, so
 * that `letGo` or `revoke` begins while an acquisition or an operation is still under way.
 */
import { describe, expect, it, vi } from "vitest";
import type { VaultWriterGrant } from "./types";
import { createVaultWriterAuthority } from "./writer-authority";
import type { VaultWriterState } from "./writer-authority-types";

function grantOf(release = async () => {}): VaultWriterGrant {
  return { release: vi.fn(release) };
}

describe("the writer authority", () => {
  it("asks once for two acquisitions and tells every step, whatever an observer does", async () => {
    const acquire = vi.fn(async () => grantOf());
    const authority = createVaultWriterAuthority(acquire);
    const seen: VaultWriterState[] = [];
    // Subscribed first, so its error would keep the second listener from hearing anything if it
    // weren't contained.
    authority.subscribe(() => {
      throw new Error("observer");
    });
    authority.subscribe((state) => seen.push(state));
    expect(await Promise.all([authority.acquire(), authority.acquire()])).toEqual([true, true]);
    expect(acquire).toHaveBeenCalledTimes(1);
    expect(seen).toEqual(["acquiring", "owned"]);
  });

  it("can try again after another writer or a failure", async () => {
    const grant = grantOf();
    // Functions rather than promises, so that the rejection comes into being only when the second
    // `acquire` asks for it. Each call takes the next answer: null leaves the state "busy", the
    // failure leads back to "idle", and the grant succeeds.
    const answers = [async () => null, () => Promise.reject(new Error("disk")), async () => grant];
    const authority = createVaultWriterAuthority(() => answers.shift()!());
    expect(await authority.acquire()).toBe(false);
    const operation = vi.fn();
    await expect(authority.run(operation)).rejects.toThrow("Exclusive vault writer is busy");
    expect(operation).not.toHaveBeenCalled();
    await expect(authority.acquire()).rejects.toThrow("disk");
    expect(authority.state()).toBe("idle");
    expect(await authority.acquire()).toBe(true);
  });

  it("lets another writer have the vault once what runs has ended, and can have it back", async () => {
    const grants = [grantOf(), grantOf()];
    const authority = createVaultWriterAuthority(async () => grants.shift()!);
    // Taken out before `acquire` shifts it off the array.
    const [first] = grants;
    await authority.acquire();
    let end = () => {};
    const running = authority.run(() => new Promise<void>((resolve) => (end = resolve)));
    // The operation must have started before `end()` is called: until then `end` is the empty
    // function, and `running` would never settle.
    await Promise.resolve();
    const gone = authority.letGo();
    // New operations are turned away as soon as `letGo` is called, though the grant is still held
    // for the running one.
    await expect(authority.run(() => {})).rejects.toThrow("Exclusive vault writer is busy");
    expect(first!.release).not.toHaveBeenCalled();
    end();
    await Promise.all([running, gone]);
    expect(first!.release).toHaveBeenCalledTimes(1);
    // The elements are evaluated from left to right, so the state is read after the second grant
    // has arrived.
    expect([await authority.acquire(), authority.state()]).toEqual([true, "owned"]);
  });

  it("releases a grant that arrives during the revocation", async () => {
    const grant = grantOf();
    const authority = createVaultWriterAuthority(async () => grant);
    const acquired = authority.acquire();
    // Called while the acquisition is still pending. Its grant comes too late to be owned, so
    // `acquire` answers false, but it still has to be released once.
    const revoked = authority.revoke();
    expect(await acquired).toBe(false);
    expect(authority.state()).toBe("revoking");
    await revoked;
    expect(authority.state()).toBe("revoked");
    expect(grant.release).toHaveBeenCalledTimes(1);
    expect(await authority.acquire()).toBe(false);
  });

  it("never releases under an operation, which learns at its next step that it must stop", async () => {
    const steps: string[] = [];
    const authority = createVaultWriterAuthority(async () =>
      grantOf(async () => {
        steps.push("released");
      }),
    );
    await authority.acquire();
    let revoked: Promise<void> | undefined;
    const run = authority.run(async (assertCurrent) => {
      // Kept, not awaited: the revocation waits for this very operation, so awaiting it here would
      // never end.
      revoked = authority.revoke();
      // Twenty turns of the microtask queue give a release that came too early the time to be
      // recorded before "still running".
      for (let turn = 0; turn < 20; turn++) await null;
      steps.push("still running");
      assertCurrent();
    });
    await expect(run).rejects.toThrow("Exclusive vault writer is revoking");
    await revoked;
    expect(steps).toEqual(["still running", "released"]);
  });

  it("stays closed when the release fails", async () => {
    const grant = grantOf(async () => Promise.reject(new Error("rollback")));
    const authority = createVaultWriterAuthority(async () => grant);
    await authority.acquire();
    await expect(authority.revoke()).rejects.toThrow("rollback");
    // The second call gives the same failure without another attempt at the release, as the count
    // below shows.
    await expect(authority.revoke()).rejects.toThrow("rollback");
    expect(grant.release).toHaveBeenCalledTimes(1);
    expect(authority.state()).toBe("release-failed");
  });

  it("has nothing to give without an acquirer", async () => {
    const authority = createVaultWriterAuthority();
    expect(authority.state()).toBe("unavailable");
    expect(await authority.acquire()).toBe(false);
    // Even with no grant to release, a revocation succeeds and moves the state from "unavailable"
    // to the final "revoked".
    await authority.revoke();
    expect(authority.state()).toBe("revoked");
  });
});
