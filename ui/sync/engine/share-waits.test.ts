/*
 * Asks holdsNew about two new files while a stubbed share reports every path as changing.
 */
import { expect, it } from "vitest";
import { OWNER_SHARES_PATH } from "../../records/sync/constants";
import { newManifestEntry } from "../safety/manifest-entry";
import { ShareWaits } from "./share-waits";

it("has new files wait for a shared folder that opens, but for the one that tells other devices of it", () => {
  const share = {
    isChangingInShare: () => true,
    isSecretInShare: () => false,
    // With this and isUndecidedInShare false, only isChangingInShare can cause a wait.
    underwayInShare: () => null,
    isUndecidedInShare: () => false,
    placeInShare: () => null,
    isHandedOver: () => true,
  };
  const waits = new ShareWaits(
    share,
    undefined,
    Date.now,
    () => {},
    () => {},
    () => false,
  );
  const isHeld = (path: string) => waits.holdsNew({ ...newManifestEntry(path), path, contentHash: "a" });
  // Plan.md has waited about 0 of 60,000 ms; the other is a hidden path, let through before the
  // share is asked.
  expect(["Plan.md", OWNER_SHARES_PATH].map(isHeld)).toEqual([true, false]);
});
