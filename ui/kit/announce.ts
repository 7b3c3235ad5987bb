import { buildElement } from "./build-element";

/** Long enough for a screen reader to notice that the words are new, also when they are those of before. */
const PAUSE_MS = 80;
/** Whoever reads through the window later shall not come across old news. */
const KEPT_MS = 10_000;

let region: HTMLElement | null = null;
let timer: ReturnType<typeof setTimeout> | undefined;

/** Has to be there before its words: what comes into the page together with them is never said. */
export function installAnnouncements(): void {
  region ??= buildElement("div", { class: "visually-hidden", role: "status" });
  document.body.append(region);
}

/** Says an outcome that the eye sees by itself, such as where something was moved to. Messages belong in a toast. */
export function announce(text: string): void {
  if (!region) return;
  const said = region;
  said.textContent = "";
  clearTimeout(timer);
  timer = setTimeout(() => {
    said.textContent = text;
    timer = setTimeout(() => {
      said.textContent = "";
    }, KEPT_MS);
  }, PAUSE_MS);
}
