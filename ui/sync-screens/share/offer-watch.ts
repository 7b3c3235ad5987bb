import type { SharedOffer } from "../../sync/share/recipient-sharing-manager";
import { type DeviceStore, readDeviceKey, TOLD_OFFERS_KEY, writeDeviceKey } from "../../vault/startup/device-keys";
import type { InviteContext } from "./invite-dialog";
import { tellOfOffers } from "./offer-notices";

export const OFFER_POLL_MS = 15 * 60_000;
/** Whoever comes back to the window hears of news at once, but the server isn't asked with each look at it. */
const FOCUS_MS = 60_000;

export interface OfferWatchOptions {
  /** Asked anew each time: the account may be another one. */
  createContext(): Promise<InviteContext>;
  readonly store?: DeviceStore;
  readonly firstCheckDelayMs?: number;
}

/**
 * Tells once of each folder that others offer to share, for as long as the window is there. Gives a function that looks for offers
 * at once.
 */
export function watchSharedOffers({
  createContext,
  store = localStorage,
  firstCheckDelayMs = 5000,
}: OfferWatchOptions): () => void {
  let lastCheck = 0;

  const open = async () => {
    const { openSharedWithMeDialog } = await import("./shared-with-me");
    openSharedWithMeDialog(await createContext());
  };

  const check = async () => {
    lastCheck = Date.now();
    const { session, recipient } = await createContext();
    // Also for the next start: without an account, nobody has to ask.
    if (!(await session.getSession())) return writeDeviceKey(store, TOLD_OFFERS_KEY, null);
    const offers = await recipient.listOffers();
    const told = new Set((readDeviceKey(store, TOLD_OFFERS_KEY) ?? "").split(" "));
    const news = offers.filter(({ inviteId }) => !told.has(inviteId));
    writeDeviceKey(store, TOLD_OFFERS_KEY, offers.map(({ inviteId }) => inviteId).join(" "));
    if (news.length > 0) tellOfOffers(describe(news), () => void open());
  };
  const checkQuietly = () =>
    void check().catch((error: unknown) => console.debug("[sync] nobody knows what others offer to share", error));

  setTimeout(checkQuietly, firstCheckDelayMs);
  setInterval(checkQuietly, OFFER_POLL_MS);
  window.addEventListener("focus", () => {
    if (Date.now() - lastCheck > FOCUS_MS) checkQuietly();
  });
  return checkQuietly;
}

function describe(news: readonly SharedOffer[]): string {
  return news.length === 1
    ? `${news[0]!.ownerEmail} shared a folder with you`
    : `${news.length} folders were shared with you`;
}
