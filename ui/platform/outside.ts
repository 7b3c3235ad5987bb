import { outsideAddress } from "../../shared/stand-in";

let standIn: string | null = null;

/** Sends requests to a local server that stands in for the web; null sends them to the web. */
export function setStandIn(origin: string | null): void {
  standIn = origin;
}

/** Where a page of the web is asked for. Everything that the interface itself fetches from outside goes through it. */
export function outsideUrl(url: string | URL): string {
  return outsideAddress(url, standIn);
}
