import { showToast } from "../../kit/toast";

const notices: (() => void)[] = [];

/** Says what others offer to share. It comes only once, and maybe while nobody looks: it stays until somebody does. */
export function tellOfOffers(message: string, onView: () => void): void {
  notices.push(showToast({ message, action: { label: "View", onClick: onView }, duration: 0 }));
}

/** Somebody sees the offers themselves. */
export function endOfferNotices(): void {
  for (const end of notices.splice(0)) end();
}
