// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import type { InviteContext } from "./invite-dialog";
import { endOfferNotices } from "./offer-notices";
import { OFFER_POLL_MS, watchSharedOffers } from "./offer-watch";

// Follows one watcher through its first check, two polls and a look on demand. The ids already
// told are kept in the default store, so each message can come from new offers only.
it("tells once of each folder that others offer, until somebody sees the offers", async () => {
  vi.useFakeTimers();
  const offerOf = (name: string) => ({ inviteId: name, ownerEmail: `${name}@example.org` });
  let offers = [offerOf("ada")];
  const context = {
    session: { getSession: async () => ({ userId: "bob" }) },
    recipient: { listOffers: async () => offers },
  };
  const look = watchSharedOffers({
    createContext: async () => context as unknown as InviteContext,
    firstCheckDelayMs: 0,
  });
  const told = () => [...document.querySelectorAll(".quimbel-toast-message")].map(({ textContent }) => textContent);
  await vi.advanceTimersByTimeAsync(1);
  expect(told()).toEqual(["ada@example.org shared a folder with you"]);
  offers = [...offers, offerOf("cleo"), offerOf("dora")];
  // Two polls pass. The first finds cleo and dora new and tells of both in one message. The second
  // finds all three ids stored and adds nothing, so two messages remain.
  await vi.advanceTimersByTimeAsync(2 * OFFER_POLL_MS);
  expect(told()).toEqual(["ada@example.org shared a folder with you", "2 folders were shared with you"]);
  offers = [offerOf("eve")];
  // Looks at once, without waiting for the next poll.
  look();
  await vi.advanceTimersByTimeAsync(1);
  expect(told().at(-1)).toBe("eve@example.org shared a folder with you");
  endOfferNotices();
  await vi.advanceTimersByTimeAsync(1000);
  expect(told()).toEqual([]);
  vi.useRealTimers();
});
