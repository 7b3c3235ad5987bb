/*
 * Runs `OwnerShares` against a test vault whose stored document mixes sound entries, damaged ones
 * and unknown fields, and compares what reads return with what the file itself holds.
 */
import { expect, it } from "vitest";
import { OWNER_SHARES_PATH } from "../../records/sync/constants";
import { openTestVault } from "../../vault/data-layer/test-vault";
import { OwnerShares } from "./owner-shares";

it("changes what it knows of a share, and keeps what another device or version has written beside it", async () => {
  const root = { sourcePath: "Projects", name: "Projects", route: "moving-in" } as const;
  // Reading drops `broken` for a path that climbs out of the vault, `b` for a name that is a
  // number, and Bob's key for not being a SHA-256.
  const stored = {
    later: 1,
    spaces: {
      a: { name: "Projects", roots: { r: root, broken: { ...root, sourcePath: "../x" } }, later: 2 },
      b: { name: 7 },
    },
    trustedKeys: { "bob@example.org": "no fingerprint" },
  };
  const { data, text } = await openTestVault({ [OWNER_SHARES_PATH]: JSON.stringify(stored) });
  const shares = new OwnerShares(data);
  expect(await shares.read()).toEqual({
    spaces: { a: { name: "Projects", roots: { r: root }, people: {}, later: 2 } },
    trustedKeys: {},
  });

  await shares.updateShare("a", (entry) => ({ ...entry!, people: { "eve@example.org": { message: "Hi" } } }));
  await shares.trustKey(" Bob@Example.org", "a".repeat(64));
  expect(await shares.find("a")).toMatchObject({ people: { "eve@example.org": {} }, roots: { r: root } });
  // The raw text is parsed here because `read` would hide `b` and the outer `later`, which a write
  // has to leave in place.
  expect(JSON.parse((await text(OWNER_SHARES_PATH))!)).toMatchObject({
    later: 1,
    spaces: { a: { later: 2 }, b: { name: 7 } },
    trustedKeys: { "bob@example.org": "a".repeat(64) },
  });
  await shares.updateShare("a", () => null);
  expect(await shares.find("a")).toBeNull();
});
