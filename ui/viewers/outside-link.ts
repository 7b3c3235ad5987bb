import { isWebScheme, readOpeningScheme } from "../../shared/links/link-schemes";
import { openExternalLink } from "../editor/kit/external-links";
import { filterUntrustedAddress, normalizeLinkAddress } from "../note/links/link-addresses";

export interface OutsideLinkOptions {
  /** In a workspace that isn't the person's own, links lead to the web alone. */
  readonly isShared: boolean;
  /** Whether the view that holds the link is still the one shown. */
  isLive(): boolean;
}

/** Makes a link of a file's own address, if it may be opened at all. Nothing is fetched before it is pressed. */
export function activateOutsideLink(
  link: HTMLAnchorElement,
  target: string,
  { isShared, isLive }: OutsideLinkOptions,
): boolean {
  const normalized = normalizeLinkAddress(target);
  const address = isShared ? filterUntrustedAddress(normalized) : normalized;
  if (address === null) return false;
  link.rel = "noopener noreferrer";
  link.dataset["tooltip"] = address;
  const isWeb = isWebScheme(readOpeningScheme(address));
  link.href = isWeb ? address : "#";
  if (isWeb) link.target = "_blank";
  const press = (event: Event) => {
    if (isWeb && isLive()) return;
    event.preventDefault();
    // Another program gets such a link, and only if the person allowed it.
    if (event.type === "click" && isLive()) void openExternalLink(address);
  };
  link.addEventListener("click", press);
  link.addEventListener("auxclick", press);
  return true;
}
