import { listNames } from "../../../shared/list-names";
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

/** Tells an owner whose two computers have shared a folder at the same moment, since other people see something of that. */
export function tellInvitedAnew(folder: string, people: readonly string[]): void {
  const [who, have] = [listNames(people), people.length === 1 ? "has" : "have"];
  showToast({
    message: `Two of your computers shared “${folder}” at the same moment. It is shared once now, and ${who} ${have} to accept a new invitation.`,
    duration: 0,
  });
}
